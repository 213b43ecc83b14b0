// A chart over the whole screen of a phone: drawn again at a large size, in steps, by pinching, and lying.
import type { Chart } from 'chart.js'
import { html, render } from 'lit-html'
import { onBack } from '#components/page/back-button'
import { drawChart, type ChartConfig } from './chart'
import { placeBeside } from '#components/page/mount'

export interface ChartZoom {
  title: string
  config: ChartConfig
  /** Element ids begin with it: `bdfWrap`, `bdfScroll`, `bdfInner`, `bdfCanvas`, `bdfLv`, `bdfTip`. */
  prefix?: string
  /** The tip once the device lies. */
  lying?: string
  opened?: (chart: Chart | undefined) => void
  closed?: () => void
}

const TURN = 'Xoay ngang máy để xem trọn · chụm/xoè hai ngón để phóng to · vuốt để kéo xem'
const LYING = 'Chạm ✕ để đóng · chụm/xoè hai ngón để phóng to · vuốt để kéo xem'
const ZOOM_STEP = 1.35

let closeLast: (() => void) | undefined

/** Call it inside the tap: browsers refuse full screen later. Answers what closes it. */
export function openChartZoom({ title, config, prefix = 'bdf', lying = LYING, opened, closed }: ChartZoom) {
  closeLast?.()
  const holder = document.createElement('div')
  const opener = document.activeElement as HTMLElement | null
  const state = { level: 1, width: 0, height: 0, apart: 0, from: 1 }
  let chart: Chart | undefined
  const part = (name: string) => holder.querySelector<HTMLElement>(`#${prefix}${name}`)!

  const zoom = (wanted: number) => {
    const [scroll, inner, before] = [part('Scroll'), part('Inner'), state.level]
    state.level = Math.min(4, Math.max(1, wanted))
    if (state.level === 1 || !state.width) {
      state.width = Math.max(760, scroll.clientWidth)
      state.height = Math.max(200, scroll.clientHeight)
    }
    const centre = [scroll.scrollLeft + scroll.clientWidth / 2, scroll.scrollTop + scroll.clientHeight / 2] as const
    inner.style.width = `${Math.round(state.width * state.level)}px`
    inner.style.height = `${Math.round(state.height * state.level)}px`
    part('Lv').textContent = `${Math.round(100 * state.level)}%`
    chart?.resize()
    const ratio = state.level / before
    scroll.scrollLeft = centre[0] * ratio - scroll.clientWidth / 2
    scroll.scrollTop = centre[1] * ratio - scroll.clientHeight / 2
  }
  const fit = () => zoom(1)
  const keys = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    close()
  }
  const apart = ({ touches: [a, b] }: TouchEvent) =>
    a && b ? Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) : 0
  const touch = (event: TouchEvent) => {
    state.apart = apart(event)
    state.from = state.level
  }
  const pinch = (event: TouchEvent) => {
    const now = apart(event)
    if (!now || !state.apart) return // one finger scrolls
    event.preventDefault()
    zoom((state.from * now) / state.apart)
  }
  const close = () => {
    release()
    closeLast = undefined
    chart?.destroy()
    document.removeEventListener('keydown', keys, true)
    removeEventListener('resize', fit)
    holder.remove()
    try {
      screen.orientation.unlock()
      if (document.fullscreenElement) void document.exitFullscreen().catch(() => {})
    } catch {
      // the device has neither
    }
    opener?.focus()
    closed?.()
  }
  const beside = (event: Event) => event.target === event.currentTarget && close()
  const button = (text: string, name: string, run: () => void) =>
    html`<button type="button" class="btn btn-outline-secondary" title=${name} aria-label=${name} @click=${run}>
      ${text}
    </button>`
  const release = onBack(close)
  placeBeside('dialogs').append(holder)
  render(
    html`<div class="k-zoom" id="${prefix}Wrap" role="dialog" aria-modal="true" aria-label=${title} @click=${beside}>
      <div class="d-flex align-items-center gap-2 p-2">
        <b class="flex-fill text-truncate">${title}</b>
        <div class="btn-group align-items-center">
          ${button('−', 'Thu nhỏ', () => zoom(state.level / ZOOM_STEP))}
          <span class="px-2" id="${prefix}Lv">100%</span>
          ${button('＋', 'Phóng to', () => zoom(state.level * ZOOM_STEP))} ${button('⟲', 'Về khổ vừa màn', fit)}
        </div>
        ${button('✕', 'Đóng', close)}
      </div>
      <div class="k-scroll flex-fill" id="${prefix}Scroll" @touchstart=${touch} @touchmove=${pinch}>
        <div class="position-relative" id="${prefix}Inner"><canvas id="${prefix}Canvas"></canvas></div>
      </div>
      <div class="p-1 text-center text-secondary small" id="${prefix}Tip">${TURN}</div>
    </div>`,
    holder,
  )
  document.addEventListener('keydown', keys, true)
  addEventListener('resize', fit)
  closeLast = close
  void lie(part('Wrap')).then((lies) => lies && holder.isConnected && (part('Tip').textContent = lying))
  void begin()
  return close

  async function begin() {
    const options = { ...(config.options as object), responsive: true, maintainAspectRatio: false }
    try {
      await new Promise((done) => setTimeout(done, 30)) // the layout has settled
      if (!holder.isConnected) return
      fit()
      chart = await drawChart(part('Canvas') as HTMLCanvasElement, { ...config, options } as ChartConfig)
      opened?.(chart)
    } catch (error) {
      console.error('[BieuDoFull] vẽ lại lỗi:', (error as Error).message)
    }
  }
}

/** Full screen and lying, where the device allows both. */
async function lie(element: HTMLElement) {
  try {
    await element.requestFullscreen()
    await (screen.orientation as unknown as { lock: (way: string) => Promise<void> }).lock('landscape')
    return true
  } catch {
    return false
  }
}
