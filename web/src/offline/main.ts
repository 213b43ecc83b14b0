// Shown in place of a page that cannot be loaded. It imports nothing: all of it must lie on the device.
export {} // a module, or the type check would take its names for everybody's

const STORE = 'tovu-api-v1.0.0' // kept by the site's worker
const INTERVAL_MS = 30_000

const element = (id: string) => document.getElementById(id)!
const retry = element('retry') as HTMLButtonElement

function say(message: string, online = false) {
  const line = element('status')
  line.textContent = message
  line.className = online ? 'online alert alert-success m-0' : 'alert alert-secondary m-0'
  line.hidden = false
}

function goHome(after: number) {
  say('Đã kết nối! Đang tải lại...', true)
  setTimeout(() => location.assign('/'), after)
}

const reached = (method: string) =>
  fetch('/', { method, cache: 'no-store' }).then(
    ({ ok }) => ok,
    () => false,
  )

async function retryConnection() {
  retry.disabled = true
  retry.setAttribute('aria-busy', 'true')
  if (await reached('GET')) return goHome(500)
  say('Vẫn chưa có kết nối. Vui lòng thử lại sau.')
  retry.disabled = false
  retry.removeAttribute('aria-busy')
}

const viewCachedData = () => location.assign('/?offline=true')

Object.assign(globalThis, { retryConnection, viewCachedData })
retry.addEventListener('click', () => void retryConnection())
element('viewCached').addEventListener('click', viewCachedData)
addEventListener('online', () => goHome(1000))
addEventListener('offline', () => say('Mất kết nối mạng'))
setInterval(async () => {
  if (navigator.onLine && (await reached('HEAD'))) goHome(1000)
}, INTERVAL_MS)
globalThis.caches?.has(STORE).then(
  (kept) => (element('cachedData').hidden = !kept),
  () => {},
)
