// What stands between page and server (a proxy, the sign-in of a guest network) answers with pages of its own, and a server
// that gives up a request whose bytes stayed away says nothing but a number. The SDK would wait behind such an answer for
// ever, with everything that is saved after it; so it counts as none.
import { FirebaseError } from 'firebase/app'
import { ErrorCode, XhrIo } from '@firebase/webchannel-wrapper/webchannel-blob'
import { backendApp } from './backend'

const { prototype } = XhrIo
const errorOf = (request: XhrIo) => Reflect.apply(known, request, []) as number
const known = Reflect.get(prototype, 'getLastErrorCode') as () => number

prototype.getLastErrorCode = function (this: XhrIo) {
  const error = errorOf(this)
  if (this.getStatus() <= 0) return error
  const text = this.getResponseText()
  try {
    // A channel's answers may be empty where all is well.
    if (text || error === ErrorCode.HTTP_ERROR) JSON.parse(text)
  } catch {
    return ErrorCode.TIMEOUT
  }
  return error
}

// A sign-in that has run out is renewed with the next save. Of a failure there the documents' client knows no code: where a
// commit met one, it stored and read nothing more until the page was loaded anew.
interface SignIn {
  getToken: (isForced?: boolean) => Promise<unknown>
}
const { container } = backendApp as unknown as {
  container: { getProvider: (name: string) => { getImmediate: () => SignIn } }
}
const signIn = container.getProvider('auth-internal').getImmediate()
const getToken = signIn.getToken.bind(signIn)
signIn.getToken = (isForced) =>
  getToken(isForced).catch(({ code, message }: FirebaseError) => {
    throw new FirebaseError(code === 'auth/network-request-failed' ? 'unavailable' : 'unauthenticated', message)
  })
