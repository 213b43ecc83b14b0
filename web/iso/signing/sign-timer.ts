// Where a signing run spends its time, stage by stage, as a report that can be copied into a message.
import { html, render } from 'lit-html'
import { isIsoAdmin } from '#iso/page'
import { copyText } from '#utils/page/clipboard'
import { thisMoment } from '#utils/dates'
import { deviceText } from '#utils/device-store'
import { publish } from '#utils/modules'

/**
 * What is known about the run besides its stages. Every field may be missing: the report then
 * leaves the line out or shows a placeholder.
 */
interface Meta {
  docCode?: string
  /** The signer's role. */
  flowType?: string
  pdfKB?: number
  /** How the file went to the service. */
  guiBang?: string
  /** Status questions. */
  soLanHoi?: number
  batDau?: Date
  /**
   * Unset while the run goes on. Only false counts as a failure.
   */
  ok?: boolean
  /** Milliseconds. */
  tong?: number
}
/**
 * Times are in milliseconds: dur since the previous mark, at since the start. Marks after 2 s and
 * 5 s give dur 2000 and at 2000, then dur 3000 and at 5000.
 */
interface Stage {
  label: string
  dur: number
  at: number
  note: string
}

/**
 * performance.now does not jump when the system clock is set. Its zero point differs from that of
 * Date.now, so only differences between two readings mean anything.
 */
const clock = () => globalThis.performance?.now() ?? Date.now()
const PANEL = 'signTimerPanel'
const LIVE = 'signTimerLive'

/**
 * One run at a time: begin throws away the stages of the run before. After end they stay, so the
 * report can still be read and copied.
 */
let start = 0
let last = 0
let stages: Stage[] = []
let meta: Meta = {}
let running = false
let tick: ReturnType<typeof setInterval> | undefined

/**
 * From one second up it shows seconds with two decimals, below that whole milliseconds: 1534 gives
 * "1.53s", 240 gives "240ms".
 */
export const duration = (ms: number) => (ms >= 1000 ? `${(ms / 1000).toFixed(2)}s` : `${Math.round(ms)}ms`)

function text() {
  const { docCode, flowType, batDau, guiBang, pdfKB, soLanHoi, tong = 0, ok } = meta
  // Sorts a copy, because sort works in place and would upset the order of the stages listed
  // below.
  const longest = [...stages].sort((a, b) => b.dur - a.dur).slice(0, 3)
  return [
    '=== ĐO THỜI GIAN KÝ SỐ ===',
    `${docCode || '(không rõ tài liệu)'} · vai: ${flowType || '?'}`,
    ...(batDau ? [`${batDau.toLocaleTimeString('vi-VN')} ${batDau.toLocaleDateString('vi-VN')}`] : []),
    `Gửi file bằng: ${guiBang || '?'}${pdfKB ? `  ·  PDF ${pdfKB} KB` : ''}`,
    ...(soLanHoi ? [`Số lần hỏi trạng thái: ${soLanHoi}`] : []),
    '',
    '   mất       cộng dồn   chặng',
    ...stages.map(
      ({ label, dur, at, note }) =>
        `  ${duration(dur).padEnd(9)} ${duration(at).padEnd(10)} ${label}${note ? `  [${note}]` : ''}`,
    ),
    '',
    running
      ? `ĐANG CHẠY — tới lúc này: ${duration(clock() - start)}`
      : `TỔNG: ${duration(tong)}${ok === false ? '  (THẤT BẠI)' : ''}`,
    ...(longest.length
      ? ['CHẶNG LÂU NHẤT:', ...longest.map(({ label, dur }, at) => `  ${at + 1}. ${duration(dur)}  ${label}`)]
      : []),
  ].join('\n')
}

const state = () => (running ? 'đang chạy…' : meta.ok === false ? 'đã dừng (thất bại)' : 'xong')

/**
 * The button is taken from the event before the await; currentTarget is null once the event has
 * been handled.
 */
async function copy({ currentTarget }: Event) {
  if (await copyText(text())) (currentTarget as HTMLElement).textContent = 'Đã chép ✓'
}

/**
 * Builds the panel anew at each stage instead of updating it, so there is at most one, and carries
 * the scroll position over.
 */
function draw() {
  const before = document.getElementById(PANEL)
  const scrolled = before?.scrollTop ?? 0
  before?.remove()
  const panel = document.createElement('div')
  panel.id = PANEL
  panel.className = 'card shadow position-fixed bottom-0 end-0 p-3 overflow-auto'
  panel.style.cssText = 'z-index:2147483647;width:min(560px,94vw);max-height:70vh'
  render(
    html`<div class="d-flex align-items-center gap-2 flex-wrap">
        <b>⏱️ Đo thời gian ký số</b><span class="text-secondary flex-grow-1" id=${LIVE}>${state()}</span>
        <button type="button" class="btn btn-sm btn-outline-secondary" @click=${copy}>Sao chép</button>
        <button type="button" class="btn btn-sm btn-outline-secondary" @click=${() => panel.remove()}>Đóng</button>
      </div>
      <pre class="mb-0 mt-2" style="white-space:pre-wrap">${text()}</pre>`,
    panel,
  )
  document.body.append(panel)
  // Only after the panel is in the page: a detached element has no layout and cannot be scrolled.
  panel.scrollTop = scrolled
}

/** Everybody is measured; the panel is for technical staff. */
function drawForStaff() {
  if (deviceText('debug') === '1' || isIsoAdmin()) draw()
}

export const SignTimer = {
  begin(info: Meta = {}) {
    start = last = clock()
    stages = []
    meta = { ...info, batDau: thisMoment() }
    running = true
    drawForStaff()
    clearInterval(tick)
    // Between stages only the label is refreshed. If there is none, because the panel was closed
    // or this person does not see it, the interval ends itself.
    tick = setInterval(() => {
      const label = document.getElementById(LIVE)
      if (label) label.textContent = `đang chạy · ${duration(clock() - start)}`
      else clearInterval(tick)
    }, 200)
  },
  mark(label: string, note = '') {
    // Marks before begin or after end are ignored, so late calls cannot alter a finished report.
    if (!running) return
    const now = clock()
    stages.push({ label, dur: now - last, at: now - start, note })
    last = now
    drawForStaff()
  },
  // Stores the value without drawing; it appears when the panel is next drawn.
  info<Key extends keyof Meta>(key: Key, value: Meta[Key]) {
    meta[key] = value
  },
  // Called without an argument it means success; only end(false) reports a failure. A second call
  // changes nothing, so the first total stands.
  end(ok?: boolean) {
    if (!running) return
    meta.ok = ok !== false
    meta.tong = clock() - start
    running = false
    clearInterval(tick)
    drawForStaff()
  },
  show: draw,
  /** Beside the next dialog it would lie over the main button. */
  hide: () => document.getElementById(PANEL)?.remove(),
  text,
}

publish({ SignTimer })
