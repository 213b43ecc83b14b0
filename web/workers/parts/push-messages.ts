// Push messages that arrive while no page is in front: the SDK shows those with a notification part.
import { initializeApp, type FirebaseOptions } from 'firebase/app'
import { getMessaging, onBackgroundMessage } from 'firebase/messaging/sw'

declare const self: ServiceWorkerGlobalScope

interface Shown {
  FCM_MSG?: { notification?: { click_action?: string }; fcmOptions?: { link?: string } }
}

/** A press brings the suite to the front. Messages with a link of their own are the SDK's, which listens after this. */
self.addEventListener('notificationclick', (event) => {
  const { FCM_MSG: message } = (event.notification.data ?? {}) as Shown
  if (message?.fcmOptions?.link || message?.notification?.click_action) return
  event.notification.close()
  event.waitUntil(
    self.clients
      .matchAll({ type: 'window', includeUncontrolled: true })
      .then(([open]) => (open ? open.focus() : self.clients.openWindow('/'))),
  )
})

const hosted = import.meta.env.VITE_BACKEND
const options = hosted ? (JSON.parse(hosted) as FirebaseOptions) : {}
if (options.messagingSenderId)
  onBackgroundMessage(getMessaging(initializeApp(options)), ({ notification, data: { title, body } = {} }) => {
    if (!notification && title) return self.registration.showNotification(title, { body })
  })
