// What of the page is on the device: the badge at the top, its dialog, and the talk with the page's offline worker.
import { html, nothing } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { badgeLooks } from '#diemdanh/badge'
import { addToHeader } from '#diemdanh/page'
import { publish } from '#utils/modules'

/**
 * Shows how much of the page the device holds and lets the person fetch the face models before the
 * network is gone. Messages from the service worker land in `hear`, which replaces the shared
 * status, redraws the badge and frees the download button; the dialog reads that same status.
 * Requests go the other way through `ownWorker`, which gives nothing until `startOfflineWorker`
 * has set the registration.
 */
interface CacheStatus {
  offlineReady?: boolean
  modelsReady?: boolean
  modelFilesCached?: number
  totalModelsRequired?: number
  appFilesCached?: number
}
type Message =
  | ({ type: 'CACHE_STATUS' } & CacheStatus)
  | { type: 'MODELS_CACHED'; cached: number; total: number; success: boolean }
  | { type: 'SYNC_CHECKINS' }

let offlineCacheStatus: CacheStatus = {}
const models = () => `${offlineCacheStatus.modelFilesCached ?? 0}/${offlineCacheStatus.totalModelsRequired ?? 8}`

// ---- the badge

let badge = { look: badgeLooks.none, icon: '📡', text: 'Online', title: 'Trạng thái Offline' }

/**
 * The first match wins: without network the badge says so even when all is cached, and a finished
 * cache hides the count. With 3 files cached and `offlineReady` unset, the badge takes the loading
 * look and reads 3/8.
 */
function updateOfflineBadgeUI() {
  if (!navigator.onLine)
    badge = { look: badgeLooks.error, icon: '📴', text: 'Offline', title: 'Không có mạng - Sử dụng cache' }
  else if (offlineCacheStatus.offlineReady)
    badge = { look: badgeLooks.ready, icon: '✅', text: 'Sẵn sàng', title: 'Offline Ready - Face models đã cache' }
  else if (offlineCacheStatus.modelFilesCached)
    badge = { look: badgeLooks.loading, icon: '⏳', text: models(), title: 'Đang cache models...' }
  else badge = { look: badgeLooks.none, icon: '📡', text: 'Online', title: 'Online - Click để cache offline' }
  redraw()
}

addToHeader(
  20,
  () =>
    html`<button type="button" id="offlineBadge" class=${badge.look} title=${badge.title} @click=${showOfflineStatus}>
      <span id="offlineIcon">${badge.icon}</span> <span id="offlineText" class="d-none d-md-inline">${badge.text}</span>
    </button>`,
)

// ---- the dialog

const OFFER = '📥 Tải Face Models cho Offline (~5MB)'
const button = { label: OFFER, busy: false }
let dialog: Dialog | undefined

const row = (name: string, value: unknown) =>
  html`<dt>${name}</dt>
    <dd>${value}</dd>`

function showOfflineStatus() {
  // These facts are taken once at opening, while `models()` and `button` are read each time the
  // body is drawn. A new status reaches them only when the dialog is opened again.
  const { offlineReady, modelsReady, appFilesCached = 0 } = offlineCacheStatus
  const { onLine } = navigator
  dialog = openDialog({
    id: 'offlineModal',
    title: '📡 Trạng thái Offline',
    leaveOutside: true,
    body: () =>
      html`<dl class="k-facts">
          ${row('Kết nối mạng', onLine ? html`<span class="text-success">✅ Online</span>` : html`<span class="text-danger">❌ Offline</span>`)}
          ${row('App files cached', `${appFilesCached} files`)}
          ${row('Face models cached', html`<span class=${modelsReady ? 'k-st ok' : 'k-st warn'}>${models()}</span>`)}
          ${row(
            'Offline Face Recognition',
            offlineReady
              ? html`<span class="text-success">✅ Sẵn sàng</span>`
              : html`<span class="text-warning-emphasis">⚠️ Chưa sẵn sàng</span>`,
          )}
        </dl>
        ${
          !offlineReady && onLine
            ? html`<button
                type="button"
                id="downloadModelsBtn"
                class="btn btn-primary w-100"
                ?disabled=${button.busy}
                @click=${cacheFaceModels}
              >
                ${button.label}
              </button>`
            : nothing
        }`,
    closed: () => (dialog = undefined),
  })
}
const closeOfflineModal = () => dialog?.close()

// ---- the worker

const workers = () => (navigator as Partial<Navigator>).serviceWorker

let registered: Promise<ServiceWorkerRegistration> | undefined
/** This page's own, once it works: until then `ready` may name the portal's, which knows nothing of faces. */
async function ownWorker() {
  const registration = await registered
  const coming = registration?.installing ?? registration?.waiting
  if (registration && !registration.active && coming)
    await new Promise<void>((done) => {
      // A worker whose installation fails ends as redundant and never activates, so that state
      // ends the wait as well; the caller then gets no worker.
      const look = () => /activated|redundant/.test(coming.state) && done()
      coming.addEventListener('statechange', look)
      look()
    })
  return registration?.active
}

const checkOfflineCacheStatus = async () => (await ownWorker())?.postMessage({ type: 'CHECK_CACHE_STATUS' })

export async function cacheFaceModels() {
  Object.assign(button, { busy: true, label: '⏳ Đang tải...' })
  redraw()
  try {
    // An installation can keep `ownWorker` waiting. After 15 seconds this resolves to undefined,
    // which takes the same path as having no worker: an error toast, and the button on offer
    // again.
    const late = new Promise<undefined>((done) => setTimeout(done, 15_000))
    const worker = await Promise.race([ownWorker(), late])
    if (!worker) throw new Error('Service Worker không hoạt động')
    showToast('Đang tải face models (~5MB)...', 'info')
    worker.postMessage({ type: 'CACHE_FACE_MODELS' })
    // Posting does not end the busy state: the button is freed when MODELS_CACHED arrives in
    // `hear`.
    button.label = '⏳ Đang tải face models...'
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    Object.assign(button, { busy: false, label: OFFER })
  }
  redraw()
}

const syncs: (() => unknown)[] = []
/** When the worker asks for it, check-ins that wait are sent. */
export const whenAskedToSync = (run: () => unknown) => void syncs.push(run)

function hear({ data }: MessageEvent<Message | null>) {
  if (data?.type === 'CACHE_STATUS') {
    const { type: _, ...status } = data
    // Replaced, not merged: a field the worker leaves out falls back to its default instead of
    // keeping the old value.
    offlineCacheStatus = status
    updateOfflineBadgeUI()
  } else if (data?.type === 'MODELS_CACHED') {
    const { cached, total, success } = data
    showToast(`✅ Face models đã tải: ${cached}/${total}`, success ? 'success' : 'warning')
    // 8 of 8 gives the ready label, 5 of 8 the offer again; the button can be pressed in both
    // cases.
    Object.assign(button, { busy: false, label: cached >= total ? '✅ Face Models đã sẵn sàng' : OFFER })
    void checkOfflineCacheStatus()
    redraw()
    if (!dialog) return
    closeOfflineModal()
    // The half second gives the reply to the status request above time to come in, since the
    // dialog copies its facts as it opens.
    setTimeout(showOfflineStatus, 500)
  } else if (data?.type === 'SYNC_CHECKINS') for (const run of syncs) void run()
}

/** Called once by the page's start. */
export async function startOfflineWorker() {
  const container = workers()
  if (!container) return
  container.addEventListener('message', hear)
  // The event itself does not touch the badge; the worker's status reply makes `hear` look at
  // `navigator.onLine` again.
  for (const change of ['online', 'offline']) addEventListener(change, () => void checkOfflineCacheStatus())
  try {
    // The promise is stored before it settles, so `ownWorker` can wait for it; a refused
    // registration reaches the catch below through the check that awaits it.
    registered = container.register('/sw-diemdanh.js', { scope: '/app-diemdanh' })
    await checkOfflineCacheStatus()
  } catch (error) {
    console.warn('[offline]', error)
  }
}

publish({ showOfflineStatus, closeOfflineModal, cacheFaceModels, checkOfflineCacheStatus, updateOfflineBadgeUI })
