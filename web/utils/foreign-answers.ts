// What stands between page and server (a proxy, the sign-in of a guest network) answers with pages of its own, and a server
// that gives up a request whose bytes stayed away says nothing but a number. The SDK would wait behind such an answer for
// ever, with everything that is saved after it; so it counts as none.
import { ErrorCode, XhrIo } from '@firebase/webchannel-wrapper/webchannel-blob'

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
