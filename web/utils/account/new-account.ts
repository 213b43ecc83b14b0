// A sign-in account for somebody else, made without signing the person at this device out.
import { deleteApp, initializeApp } from 'firebase/app'
import {
  type Auth,
  connectAuthEmulator,
  createUserWithEmailAndPassword,
  deleteUser,
  inMemoryPersistence,
  initializeAuth,
} from 'firebase/auth'
import { backendApp, whenEmbedded } from '#utils/server/backend'
import { callFunction } from '#utils/server/functions'

/** A sign-in of its own beside the page's. It ends with `deleteApp`, or with the page. */
export function secondSignIn() {
  const second = initializeApp(backendApp.options, `account ${crypto.randomUUID()}`)
  const auth = initializeAuth(second, { persistence: inMemoryPersistence })
  whenEmbedded(({ origin }) => connectAuthEmulator(auth, origin, { disableWarnings: true }))
  return auth
}

/** Signs the new account in at `auth`. Nobody makes one by himself: who is signed in at this page says first for whom. */
export async function newAccount(auth: Auth, email: string, password: string) {
  await callFunction('expectAccount', { email })
  return createUserWithEmailAndPassword(auth, email, password)
}

/**
 * `store` writes the record that belongs to the account, by its id. When that fails the account goes again, so that the
 * user name stays free.
 */
export async function createAccount(email: string, password: string, store: (uid: string) => Promise<unknown>) {
  const auth = secondSignIn()
  try {
    const { user } = await newAccount(auth, email, password)
    try {
      await store(user.uid)
    } catch (error) {
      await deleteUser(user).catch((failed: unknown) => console.error('[account]', email, failed))
      throw error
    }
    await auth.signOut()
    return user.uid
  } finally {
    void deleteApp(auth.app).catch(console.warn)
  }
}

const reasons: Record<string, string> = {
  'auth/email-already-in-use': 'Username đã tồn tại trong hệ thống!',
  'auth/weak-password': 'Mật khẩu này quá dễ đoán, hãy chọn cụm từ khác (ít nhất 8 ký tự)',
  'auth/invalid-email': 'Username không hợp lệ (không dùng ký tự đặc biệt)',
}
/** What went wrong with the account itself, in words, and at which field; undefined for any other failure. */
export function accountProblem(error: unknown) {
  const { code = '' } = error as { code?: string }
  const text = reasons[code]
  return text ? { field: code === 'auth/weak-password' ? 'password' : 'username', text } : undefined
}
