// What stands between page and server (a proxy, the sign-in of a guest network) answers with pages of its own. The SDK
// would wait behind such an answer for ever, with everything that is saved after it; so it counts as none.
import { ErrorCode, XhrIo } from '@firebase/webchannel-wrapper/webchannel-blob'

const { prototype } = XhrIo
const errorOf = (request: XhrIo) => Reflect.apply(known, request, []) as number
const known = Reflect.get(prototype, 'getLastErrorCode') as () => number

prototype.getLastErrorCode = function (this: XhrIo) {
  const text = this.getStatus() > 0 && this.getResponseText()
  try {
    if (text) JSON.parse(text)
  } catch {
    return ErrorCode.TIMEOUT
  }
  return errorOf(this)
}
