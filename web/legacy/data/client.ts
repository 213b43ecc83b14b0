// The back end's client as the modules of this page use it: documents, sign-in, server functions.
import '#utils/account/read-only-guard'
import { Config } from './config'
import { callFunction } from '#utils/server/functions'

export { onAuthStateChanged, signInWithEmailAndPassword, type User } from 'firebase/auth'
export { auth } from '#utils/server/backend'
export * from '#utils/db'
export { narrowed } from '#utils/documents/firestore-service'

export const serverFunctions = {
  region: Config.API.region,
  /** Fails with the bare code of the refusal, such as `unavailable`. */
  async call(name: string, data: unknown, timeout: number): Promise<unknown> {
    try {
      return await callFunction(name, data, serverFunctions.region || undefined, timeout)
    } catch (error) {
      const { code } = error as { code?: unknown }
      throw typeof code === 'string' ? Object.assign(error as Error, { code: code.replace(/^functions\//, '') }) : error
    }
  },
}
