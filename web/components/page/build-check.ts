// Field pages stay open for days: they notice a newly deployed build and move to it without losing what is being typed.
import { html, render } from 'lit-html'
import { isUnsaved } from '#utils/page/leaving'
import { pageBuild } from '#utils/network'

const GAP_MS = 60_000 // between unforced checks
const INTERVAL_MS = 15 * 60_000
const COUNTDOWN_SECONDS = 20 // seconds
const SNOOZE_MS = 30 * 60_000
/** The build for which this tab was reloaded: a stale copy on the way must not make it reload again and again. */
const RELOADED = 'buildReloaded'
const WAITING = 'Nạp lại khi bạn xong việc đang làm.'

let own = document.querySelector<HTMLMetaElement>('meta[name=app-build]')?.content ?? ''
let checkedAt = 0
let snoozedUntil = 0
let reloading = false
let bar: HTMLElement | undefined
let ticking: ReturnType<typeof setInterval> | undefined

/** Something is half-done: a field is being edited, a dialog is open, or the page says so itself. */
function isBusy() {
  const field = document.activeElement
  const typing = field?.matches('textarea, select, [contenteditable=true], input:not([type=button], [type=submit])')
  return !!typing || isUnsaved() || !!document.querySelector('[role=dialog], [aria-busy=true]')
}

async function deployed(): Promise<string> {
  try {
    const response = await fetch(`/version.json?t=${Date.now()}`, { cache: 'no-store', credentials: 'omit' })
    const { build, version } = response.ok ? ((await response.json()) as Record<string, unknown>) : {}
    return String(build ?? version ?? '')
  } catch {
    return ''
  }
}

function reload(stamp: string) {
  reloading = true
  closeBar()
  sessionStorage.setItem(RELOADED, stamp)
  location.reload()
}

const tried = (stamp: string) => sessionStorage.getItem(RELOADED) === stamp

function closeBar() {
  clearInterval(ticking)
  bar?.remove()
  bar = undefined
}

function showBar(stamp: string) {
  let left = COUNTDOWN_SECONDS
  const draw = (text: string) =>
    render(
      html`<span><b>Đã có bản cập nhật mới</b> ${text}</span>
        <button type="button" class="btn btn-sm btn-primary" @click=${() => reload(stamp)}>Nạp lại ngay</button>
        <button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          @click=${() => {
            snoozedUntil = Date.now() + SNOOZE_MS
            closeBar()
          }}
        >
          Để sau
        </button>`,
      bar!,
    )
  bar = document.createElement('div')
  bar.id = 'app-update-bar'
  bar.setAttribute('role', 'status')
  bar.className = 'alert alert-info position-fixed bottom-0 start-0 end-0 m-2 d-flex flex-wrap align-items-center gap-2'
  bar.style.zIndex = '1090'
  document.body.append(bar)
  if (isBusy() || tried(stamp)) return draw(WAITING)
  const countdown = () => draw(`Tự nạp lại sau ${left} giây.`)
  countdown()
  ticking = setInterval(() => {
    if (isBusy()) {
      clearInterval(ticking)
      return draw(WAITING)
    }
    left--
    countdown()
    if (left > 0) return
    reload(stamp)
  }, 1000)
}

/** Gives the stamp of a newer build, else ''. */
export async function newerBuild(force = false): Promise<string> {
  if ((!force && Date.now() - checkedAt < GAP_MS) || !navigator.onLine) return ''
  checkedAt = Date.now()
  const workers = await (navigator.serviceWorker?.getRegistrations() ?? Promise.resolve([])).catch(() => [])
  for (const worker of workers) worker.update().catch(() => {})
  const stamp = await deployed()
  if (!stamp || stamp === own) return ''
  if (!own) {
    own = stamp
    return ''
  }
  if (bar || reloading || Date.now() < snoozedUntil) return stamp
  if (document.hidden && !isBusy() && !tried(stamp)) reload(stamp)
  else showBar(stamp)
  return stamp
}

/** Looks at the opening, now and then, when the page comes to the front or goes behind, and when the network returns. */
export function watchBuild() {
  pageBuild.stamp = undefined // other pages leave it to the person
  document.getElementById('outdated')?.remove() // told already, before this page came so far
  const look = () => void newerBuild()
  look()
  setInterval(look, INTERVAL_MS)
  document.addEventListener('visibilitychange', look)
  addEventListener('online', look)
}
