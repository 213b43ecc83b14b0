// Accounts and sign-in. An account by itself gives no rights: those come from the person's records.
import { openAccounts } from './accounts'
import { type Identity, IdentityError, type IdentityOptions } from './contract'
import { answerIdentity } from './endpoints'

export type * from './contract'
export { IdentityError } from './contract'

export function openIdentity(options: IdentityOptions): Identity {
  const accounts = openAccounts(options)
  return {
    handle: (request, response, url) => answerIdentity(accounts, request, response, url),
    verify(token) {
      if (!token) return null
      try {
        const { account } = accounts.open(token.replace(/^(Bearer|Firebase) /, ''))
        return { uid: account.uid, email: account.email, claims: account.claims }
      } catch (error) {
        if (error instanceof IdentityError) return null
        throw error
      }
    },
    createUser: accounts.create,
    updateUser: accounts.update,
    deleteUser: accounts.remove,
    getUser: accounts.get,
    getUserByEmail: accounts.getByEmail,
    listUsers: accounts.list,
    makerOf: accounts.makerOf,
    followStanding: accounts.followStanding,
    guard: accounts.guard,
    isGuarded: accounts.isGuarded,
    checkPassword: accounts.check,
    tryPassword: accounts.tryPassword,
    expectAccount: accounts.expectAccount,
    revokeSessions: accounts.revoke,
    tokenFor: (uid) => accounts.tokens(uid).idToken,
    clear: accounts.clear,
    close: accounts.close,
  }
}
