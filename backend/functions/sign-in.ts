// What pages ask around the sign-in: how many tries are left, and room for a new account.
import { senderOf } from '#backend/http'
import { isEmail } from '#backend/identity/contract'
import { mayWrite } from '#backend/rules/people'
import { settings } from '#utils/settings'
import { callable, everybody, only, plain, text } from './registry'

export const emailOf = (username: string) => {
  const name = username.trim().toLowerCase()
  return name.endsWith(`@${settings.mailDomain}`) ? name : `${name}@${settings.mailDomain}`
}

plain('trackFailedLoginHttp', everybody, ({ data, backend, request }) => {
  const username = text(data.username, 200)
  if (!username || typeof data.password !== 'string' || !data.password) return {}
  return backend.identity.tryPassword(emailOf(username), data.password, senderOf(request))
})

/** The identity service does not learn who makes an account for somebody else: a colleague says so here before. */
const makesAccounts = only(
  (ask) => mayWrite(ask) && (ask.may('people.keep:*') || ask.may('factory')),
  'Bạn không có quyền lập tài khoản cho người khác.',
)
callable('expectAccount', makesAccounts, ({ data, caller, backend }) => {
  const email = text(data.email, 254)
  // What is wrong with another one the identity service says.
  if (isEmail(email)) backend.identity.expectAccount(email, caller.uid)
  return {}
})
