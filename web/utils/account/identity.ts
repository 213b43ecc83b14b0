// Who is signed in on this device: the account of a user name, the device's copies, the note of each sign-in.
// The portal loads this before any document is read, so documents are reached only when they are needed.
import { DELIVERY_NOTES } from '#records/delivery-notes'
import { BELL_KEY } from '#records/push'
import { SESSIONS, type Session } from '#records/sessions'
import { SUPPLIER_GARDENS } from '#records/supplier-gardens'
import { newCode } from '#utils/codes'
import type { CurrentUser } from '#utils/current-user'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { settings } from '#utils/settings'

/** The sign-in e-mail of a user name. Some people type the whole address, as their profile shows it. */
export function accountEmail(typed: string) {
  const [name, end] = [typed.trim().toLowerCase(), `@${settings.mailDomain}`]
  return name.endsWith(end.toLowerCase()) ? name : name + end
}

/** The cached current user: a fallback where the record cannot be read. Undefined when absent or broken. */
export function deviceUser(): Partial<CurrentUser> | undefined {
  const user = deviceValue<Partial<CurrentUser> | null>('currentUser')
  return user && typeof user === 'object' ? user : undefined
}

/** `undefined` removes the copy, as every sign-out does. */
export const keepDeviceUser = (user: Partial<CurrentUser> | undefined) => keepOnDevice('currentUser', user)

/** On the device: what the person may do, as the server last said. */
export const MY_RIGHTS = 'myRights'

const IDENTITY_KEYS = [
  'currentUser',
  'userRole',
  'userDept',
  'tovu_user',
  'sessionToken',
  'authUid',
  'diemdanh_user',
  MY_RIGHTS,
]

/** Names and telephones, and what was meant for one person. */
export const PERSONAL = [DELIVERY_NOTES, SUPPLIER_GARDENS, BELL_KEY]

export function forgetIdentity() {
  for (const key of [...IDENTITY_KEYS, ...PERSONAL]) keepOnDevice(key, undefined)
}

/** "Chrome on Android", from the user-agent text. */
export function deviceName(agent = navigator.userAgent): string {
  const browsers: [string, boolean][] = [
    ['Chrome', /Chrome/.test(agent) && !/Chromium|Edg/.test(agent)],
    ['Safari', /Safari/.test(agent) && !/Chrome/.test(agent)],
    ['Firefox', /Firefox/.test(agent)],
    ['Edge', /Edg/.test(agent)],
  ]
  const devices: [string, RegExp][] = [
    ['iOS', /iPhone|iPad|iPod/],
    ['Android', /Android/],
    ['Windows', /Windows/],
    ['Mac', /Mac/],
    ['Linux', /Linux/],
  ]
  const browser = browsers.find(([, found]) => found)?.[0] ?? 'Unknown'
  return `${browser} on ${devices.find(([, sign]) => sign.test(agent))?.[0] ?? 'Unknown'}`
}

async function saveSession(uid: string, session: Session) {
  const { db, doc, setDoc } = await import('#utils/db')
  await setDoc.later(doc(db, SESSIONS, uid), session, { merge: true })
}

/** Notes the sign-in. A failure is only logged: it must not keep anybody out. */
export async function noteSignIn(uid: string, username: string) {
  try {
    const { serverTimestamp } = await import('#utils/db')
    const loginTime = serverTimestamp() as unknown as Date
    await saveSession(uid, { userId: uid, username, loginTime, device: deviceName(), status: 'online' })
  } catch (error) {
    console.warn('[identity]', error)
  }
}

export async function noteSignOut(uid: string) {
  try {
    const { serverTimestamp } = await import('#utils/db')
    await saveSession(uid, { logoutTime: serverTimestamp() as unknown as Date, status: 'offline' })
  } catch (error) {
    console.warn('[identity]', error)
  }
}

/** After a sign-in: this device takes the account over, where only one may have it. */
export async function takeAccountOver(uid: string) {
  if (!settings.oneDeviceSignIn) return
  const sessionToken = newCode()
  await saveSession(uid, { sessionToken })
  keepOnDevice('sessionToken', sessionToken)
}
