// Runs on the portal and on every application page, behind their start: looks at the device's clock and at the connection
// to the documents, keeps the page for days without a network, and brings the AI assistant.
import { holdNetwork, whenIdle, whenOthersRest } from '#utils/page/idle'

/** Whoever came by a link, not through the portal, has no worker yet: it is told what this page has loaded without it. */
async function keepPage() {
  const { serviceWorker } = navigator
  if (!import.meta.env.PROD || !serviceWorker || serviceWorker.controller) return
  const taken = new Promise((done) => serviceWorker.addEventListener('controllerchange', done, { once: true }))
  await serviceWorker.register('/firebase-messaging-sw.js')
  await taken
  const worker = (await serviceWorker.ready).active
  // Also of those that were on their way when it came.
  new PerformanceObserver((loaded) => {
    const files = loaded.getEntries().map(({ name }) => name)
    worker?.postMessage({ keep: location.href, files })
  }).observe({ type: 'resource', buffered: true })
}

// Behind its first rows a page reads more, which others of its tabs wait for.
holdNetwork(new Promise((done) => setTimeout(done, 10_000)).then(whenOthersRest))

// A page inside another one leaves it to the outer one.
if (top === self) {
  void whenIdle(3000)
    .then(whenOthersRest)
    .then(keepPage)
    .catch(() => {})
  import('./reload-banner').then(({ watchDocuments }) => watchDocuments()).catch(() => {})
  import('./clock').then(({ watchClock }) => watchClock()).catch(() => {})
  void whenIdle(8000)
    // Who waited long for the page has a slow network, and that belongs to the first tab now.
    .then(() => new Promise((done) => setTimeout(done, Math.min(performance.now(), 10_000))))
    .then(whenOthersRest)
    .then(() => import('#components/assistant/start'))
    .then(({ startAssistant }) => startAssistant())
    .catch(() => {}) // without a network the page works on
}
