// The group's signing service: the hosted one, or a stand-in on this machine.
import type { Backend, Data } from '#backend/services'
import { currentEndpoint, SIGNING_SETTINGS, type SigningSettings } from '#records/signing'
import { type SigningAnswer, type SigningOperation, signingOperations } from './signing-contract'
import { localSigning } from './signing-local'

type Credentials = Pick<SigningSettings, 'apiKey' | 'clientPassword'>
/** No access rule names it: no page reaches it. */
const CREDENTIALS = 'signingCredentials/service'

/** Every page reads the settings. Credentials that an older document or a backup brings go where only the server reads. */
export function takeOverCredentials({ documents }: Pick<Backend, 'documents'>) {
  const { apiKey, clientPassword } = documents.get<SigningSettings>(SIGNING_SETTINGS) ?? {}
  if (!apiKey && !clientPassword) return
  const found = { ...(apiKey && { apiKey }), ...(clientPassword && { clientPassword }) }
  documents.commit([
    { set: CREDENTIALS, data: { ...documents.get<Credentials>(CREDENTIALS), ...found } },
    { update: SIGNING_SETTINGS, data: { apiKey: '', clientPassword: '' } },
  ])
}

export interface SigningService {
  ask: (operation: SigningOperation, input: Data) => Promise<SigningAnswer>
}

/**
 * `SIGNING_KEY` and `SIGNING_PASSWORD` are the suite's credentials at the hosted service; without them the stand-in signs.
 * `base` is the address of the functions, for the stand-in's files.
 */
export function signingService(backend: Backend, base: string): SigningService {
  const stored = backend.documents.get<SigningSettings>(SIGNING_SETTINGS) ?? {}
  const kept = backend.documents.get<Credentials>(CREDENTIALS)
  const key = process.env.SIGNING_KEY || kept?.apiKey
  const clientPassword = process.env.SIGNING_PASSWORD || kept?.clientPassword
  return key && clientPassword
    ? hostedSigning(stored, key, clientPassword)
    : { ask: (operation, input) => localSigning(backend, base)[operation](input) }
}

function hostedSigning({ endpoint = '', clientUsername }: SigningSettings, key: string, password: string) {
  return {
    async ask(operation: SigningOperation, input: Data): Promise<SigningAnswer> {
      const address = new URL(currentEndpoint(endpoint).replace(/openApiSign$/, operation))
      if (address.protocol !== 'https:') throw new Error('The signing service needs an https address')
      const method = signingOperations[operation]
      const sent = { ...input, clientUsername, clientPassword: password }
      if (method === 'GET')
        for (const [name, value] of Object.entries(sent)) address.searchParams.set(name, String(value))
      const response = await fetch(address, {
        method,
        headers: { 'x-api-key': key, 'content-type': 'application/json' },
        body: method === 'POST' ? JSON.stringify(sent) : undefined,
      })
      return { status: response.status, answer: (await response.json().catch(() => ({}))) as Data }
    },
  }
}
