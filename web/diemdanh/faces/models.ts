// Loads what recognises faces once per page, and says at the top whether it is there.
import { html, nothing } from 'lit-html'
import { drawNow, redraw, show } from '#components/screens'
import { badgeLooks } from '#diemdanh/badge'
import { addToHeader } from '#diemdanh/page'
import { whenNetworkReturns } from '#utils/network'
import { publish } from '#utils/modules'
import { faceEngine, type Model } from './engine'

export const faceModels = {
  ready: false,
  loading: false,
}

// ---- the badge

const badges = {
  loading: ['⏳', 'AI Loading...', 'Trạng thái AI Face Recognition'],
  ready: ['✅', 'Face ID Ready', 'AI Face Recognition đã sẵn sàng - Nhận diện offline'],
  error: ['⚠️', 'AI Error', 'Không thể tải AI models - Vui lòng tải lại trang'],
} as const
type BadgeState = keyof typeof badges
let badge: BadgeState = 'loading'

export function updateFaceIdBadge(status: string) {
  if (status in badges) badge = status as BadgeState
  redraw()
}
addToHeader(10, () => {
  const [icon, text, title] = badges[badge]
  return html`<span id="faceIdBadge" class=${badgeLooks[badge]} title=${title}>
    <span id="faceIdIcon">${icon}</span> <span id="faceIdText" class="d-none d-md-inline">${text}</span>
  </span>`
})

// ---- the progress, over the whole page

const TIMEOUT_MS = 8000
const HINT = 'Đang tải models để nhận diện offline...'
const progress = { shown: false, percent: 0, text: HINT }
let late: ReturnType<typeof setTimeout> | undefined

export function updateAIProgress(percent: number, text?: string) {
  Object.assign(progress, { percent, text: text || progress.text })
  redraw()
}
function showAILoadingModal() {
  Object.assign(progress, { shown: true, percent: 0, text: HINT })
  if (!document.getElementById('aiLoadingModal')) {
    document.body.prepend(Object.assign(document.createElement('div'), { id: 'aiLoadingModal' })) // below every dialog
    show('aiLoadingModal', modal)
  }
  late = setTimeout(hideAILoadingModal, TIMEOUT_MS) // a slow network goes on behind the page, and the badge says so
  drawNow()
}
function hideAILoadingModal() {
  clearTimeout(late)
  progress.shown = false
  redraw()
}
const modal = () =>
  progress.shown
    ? html`<div class="modal-backdrop show"></div>
        <div class="modal d-block" role="status">
          <div class="modal-dialog modal-dialog-centered">
            <div class="modal-content">
              <div class="modal-body p-4 text-center">
                <div class="display-5" aria-hidden="true">🤖</div>
                <h2 class="h5">Khởi tạo AI Face Recognition</h2>
                <p>${progress.text}</p>
                <div class="progress">
                  <div id="aiProgressBar" class="progress-bar" style="width:${progress.percent}%"></div>
                </div>
                <b id="aiProgressText">${progress.percent}%</b>
              </div>
            </div>
          </div>
        </div>`
    : nothing

// ---- loading

const steps: [percent: number, text: string, model: Model][] = [
  [25, 'Đang tải Tiny Face Detector...', 'tinyFaceDetector'],
  [50, 'Đang tải Face Landmarks Model...', 'faceLandmark68Net'],
  [75, 'Đang tải Face Recognition Model...', 'faceRecognitionNet'],
  [90, 'Đang tải Face Expression Model...', 'faceExpressionNet'],
]

async function load() {
  faceModels.loading = true
  try {
    updateAIProgress(10, 'Đang tải thư viện face-api...')
    const engine = await faceEngine()
    await engine.start()
    for (const [percent, text, model] of steps) {
      updateAIProgress(percent, text)
      await engine.load(model)
    }
    updateAIProgress(100, 'Hoàn tất! AI sẵn sàng nhận diện.')
    faceModels.ready = true
    updateFaceIdBadge('ready')
  } catch (error) {
    console.error('[faces]', error)
    updateFaceIdBadge('error')
  }
  faceModels.loading = false
  return faceModels.ready
}

let run: Promise<boolean> | undefined

/** At the start of the page. A second call while it runs does nothing. */
export async function initFaceModels() {
  if (faceModels.ready || faceModels.loading) return
  showAILoadingModal()
  run = load()
  if (await run) await new Promise((done) => setTimeout(done, 500)) // to be read
  hideAILoadingModal()
}

/** Waits for them; false when they cannot be had. After a failure it tries again, behind the page. */
export async function faceModelsReady() {
  if (faceModels.ready) return true
  if (!faceModels.loading) run = load()
  return run!
}

whenNetworkReturns(() => badge === 'error' && faceModelsReady())

publish({ initFaceModels, faceModelsReady, updateAIProgress, updateFaceIdBadge })
