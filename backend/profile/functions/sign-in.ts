// What pages ask around the sign-in: how many tries are left, and room for a new account.
import { senderOf } from '#backend/http'
import { isEmail } from '#backend/identity/contract'
import { isAdmin } from '#backend/rules/people'
import { DRIVERS } from '#records/drivers'
import { accountEmail } from '#utils/account/identity'
import { isDocumentId } from '#utils/text'
import {
  askerOf,
  type Call,
  callable,
  everybody,
  FunctionError,
  only,
  plainRequest,
  sentText,
} from '#backend/functions/registry'

plainRequest('trackFailedLoginHttp', everybody, ({ data, backend, request }) => {
  const username = sentText(data.username, 200)
  if (!username || typeof data.password !== 'string' || !data.password) return {}
  return backend.identity.tryPassword(accountEmail(username), data.password, senderOf(request))
})

/** Whoever has the account of a driver's address signs for the latex. */
export function checkNoDriver(call: Call, email: string, what = 'cấp tài khoản') {
  const address = email.toLowerCase()
  if (isDocumentId(address) && call.backend.documents.get(`${DRIVERS}/${address}`) && !isAdmin(askerOf(call)))
    throw new FunctionError('PERMISSION_DENIED', `Địa chỉ này là của một tài xế: nhờ quản trị viên ${what}.`)
}

/** The identity service does not learn who makes an account for somebody else: a colleague says so here before. */
const makesAccounts = only(
  (ask) => ask.may('people.keep:*') || ask.may('factory'),
  'Bạn không có quyền lập tài khoản cho người khác.',
)
callable('expectAccount', makesAccounts, (call) => {
  const email = sentText(call.data.email, 254)
  checkNoDriver(call, email)
  // What is wrong with another one the identity service says.
  if (isEmail(email)) call.backend.identity.expectAccount(email, call.caller.uid)
  return {}
})
