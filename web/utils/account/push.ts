// Push messages on this browser: one messaging client for all pages, the token records, and `FCMHandler`.
import type { Messaging } from 'firebase/messaging'
import {
  ALL_TOKENS,
  type AllTokens,
  LAST_TOKEN,
  type LastToken,
  PUSH_INBOX,
  PUSH_TOKEN,
  type PushInbox,
} from '#records/push'
import type { PushMessage } from '#records/push'
import { backendApp, auth } from '#utils/server/backend'
import {
  arrayRemove,
  arrayUnion,
  db as documents,
  deleteField,
  doc,
  type Firestore,
  getDoc,
  onSnapshot,
  serverTimestamp,
  setDoc,
  updateDoc,
} from '#utils/db'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { settings } from '#utils/settings'
import { whenSaved } from '#utils/documents/when-saved'

export type { PushMessage }

export interface PushClient {
  getToken: (registration?: ServiceWorkerRegistration) => Promise<string>
  deleteToken: () => Promise<unknown>
  /** Messages that arrive while the page is open; answers the way to stop. */
  onMessage: (take: (message: PushMessage) => void) => () => void
}

export const pushSupported = () => 'Notification' in globalThis && !!globalThis.navigator?.serviceWorker

const SEEN = 'pushSeen'

async function hostedClient(): Promise<PushClient | null> {
  const sdk = await import('firebase/messaging')
  if (!settings.pushKey || !(await sdk.isSupported())) return null
  const messaging: Messaging = sdk.getMessaging(backendApp)
  return {
    getToken: (serviceWorkerRegistration) =>
      sdk.getToken(messaging, { vapidKey: settings.pushKey, serviceWorkerRegistration }),
    deleteToken: () => sdk.deleteToken(messaging),
    onMessage: (take) => sdk.onMessage(messaging, take),
  }
}

/** The embedded back end puts messages where the page can listen; the page itself shows those that come behind it. */
const embeddedClient = (): PushClient => ({
  getToken: async () => deviceText(PUSH_TOKEN) || `embedded-${crypto.getRandomValues(new Uint32Array(4)).join('-')}`,
  deleteToken: async () => {},
  onMessage(take) {
    let stop = () => {}
    const change = auth.onAuthStateChanged((account) => {
      stop()
      stop = () => {}
      if (!account) return
      const seen = `${SEEN}:${account.uid}`
      let last = deviceValue<number>(seen) ?? rightNow()
      stop = onSnapshot(
        doc(documents, PUSH_INBOX, account.uid),
        (snapshot) => {
          const { messages = [] } = (snapshot.data() as PushInbox | undefined) ?? {}
          for (const { id, at, ...message } of messages.filter((one) => one.at > last)) {
            last = at
            if (document.hidden) void showBehind(id, message)
            take(message)
          }
          keepOnDevice(seen, last)
        },
        (error) => console.warn('[FCM]', error),
      )
    })
    return () => {
      change()
      stop()
    }
  },
})

async function showBehind(tag: string, { notification: { title = '', body } = {} }: PushMessage) {
  if (Notification.permission !== 'granted') return
  const registration = await navigator.serviceWorker.getRegistration()
  await registration?.showNotification(title, { body, tag }) // one, however many pages are open
}

let client: Promise<PushClient | null> | undefined

/** The messaging client, one for the page; null where push cannot work. */
export function openPush(): Promise<PushClient | null> {
  if (!pushSupported()) return Promise.resolve(null)
  client ??= (backendApp.options.messagingSenderId ? hostedClient() : Promise.resolve(embeddedClient())).catch(
    (error) => {
      client = undefined
      throw error
    },
  )
  return client
}

/** The one worker of the whole site, ready for messages. */
export async function registerPushWorker(): Promise<ServiceWorkerRegistration> {
  await navigator.serviceWorker.register('/firebase-messaging-sw.js', { scope: '/' })
  return navigator.serviceWorker.ready
}

/** This browser's token; an old registration that cannot be cancelled is dropped first. The permission must be there. */
export async function takePushToken({ getToken, deleteToken }: PushClient): Promise<string> {
  const registration = await registerPushWorker().catch((error: unknown) => {
    console.warn('[FCM] đăng ký SW:', error)
    return undefined
  })
  let token: string
  try {
    token = await getToken(registration)
  } catch (error) {
    if ((error as { code?: string }).code !== 'messaging/token-unsubscribe-failed') throw error
    await deleteToken().catch(() => {})
    token = await getToken(registration)
  }
  keepOnDevice(PUSH_TOKEN, token)
  return token
}

/** The token that a person's messages go to from now on. Pages add what they say about themselves. */
export const saveLastToken = (uid: string, fields: LastToken & { token: string }) =>
  setDoc.later(
    doc(documents, LAST_TOKEN, uid),
    { userId: uid, ...fields, updatedAt: serverTimestamp() },
    { merge: true },
  )

function detectPlatform(): NonNullable<AllTokens['platform']> {
  const { userAgent } = navigator
  if (/android/i.test(userAgent)) return 'android'
  if (/iPad|iPhone|iPod/.test(userAgent)) return 'ios'
  if (userAgent.includes('Windows')) return 'windows'
  return userAgent.includes('Mac') ? 'macos' : 'web'
}

export const FCMHandler = {
  messaging: null as PushClient | null,
  currentToken: null as string | null,
  db: null as Firestore | null,
  VAPID_KEY: settings.pushKey as string,

  /** False where push cannot work. */
  async init(_app: unknown = backendApp, db: Firestore = documents): Promise<boolean> {
    try {
      FCMHandler.messaging = await openPush()
    } catch (error) {
      console.warn('[FCM] init:', error)
    }
    if (!FCMHandler.messaging) {
      console.warn('[FCM] Trình duyệt không hỗ trợ thông báo đẩy')
      return false
    }
    FCMHandler.db = db
    return true
  },

  async registerServiceWorker(): Promise<ServiceWorkerRegistration | null> {
    try {
      return await registerPushWorker()
    } catch (error) {
      console.warn('[FCM] đăng ký SW:', error)
      return null
    }
  },

  async requestPermissionAndGetToken(uid: string): Promise<string | null> {
    try {
      if ((await Notification.requestPermission()) !== 'granted' || !FCMHandler.messaging) return null
      const token = await takePushToken(FCMHandler.messaging)
      if (!token) return null
      FCMHandler.currentToken = token
      await FCMHandler.saveTokenToFirestore(uid, token)
      return token
    } catch (error) {
      console.warn('[FCM]', error)
      return null
    }
  },

  async saveTokenToFirestore(uid: string, token: string): Promise<void> {
    const { db } = FCMHandler
    if (!db || !uid || !token) return
    const record = { platform: detectPlatform(), userAgent: navigator.userAgent, updatedAt: serverTimestamp() }
    try {
      await whenSaved(setDoc.later(doc(db, ALL_TOKENS, uid), { tokens: arrayUnion(token), ...record }, { merge: true }))
    } catch (error) {
      console.warn('[FCM]', error)
    }
  },

  /** For the sign-out: the next person on this device gets none of this one's messages. */
  async removeToken(uid: string): Promise<void> {
    const token = FCMHandler.currentToken ?? deviceText(PUSH_TOKEN)
    if (!uid || !token) return
    const db = documents
    const change = { updatedAt: serverTimestamp() }
    try {
      await forgetSubscription()
      keepOnDevice(PUSH_TOKEN, undefined) // the next person takes one of his own, also where this network is dead
      const all = { tokens: arrayRemove(token), ...change }
      await whenSaved(setDoc.later(doc(db, ALL_TOKENS, uid), all, { merge: true }))
      const last = doc(db, LAST_TOKEN, uid)
      if ((await getDoc(last)).get('token') === token)
        await whenSaved(updateDoc.later(last, { token: deleteField(), ...change }))
      FCMHandler.currentToken = null
    } catch (error) {
      console.warn('[FCM]', error)
    }
  },

  /** Shows nothing by itself: the browser does. */
  onForegroundMessage(take: (message: PushMessage) => void) {
    FCMHandler.messaging?.onMessage(take)
  },

  detectPlatform,
  isSupported: pushSupported,
  getPermissionStatus: (): NotificationPermission | 'unsupported' =>
    'Notification' in globalThis ? Notification.permission : 'unsupported',
}

/** Works without a network, when the records cannot be reached. */
async function forgetSubscription() {
  const registration = await globalThis.navigator?.serviceWorker?.getRegistration()
  await (await registration?.pushManager?.getSubscription())?.unsubscribe()
}

publish({ FCMHandler })
