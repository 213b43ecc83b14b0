// What the assistant brings by itself: the news bulletin, the reminder bubbles beside the button, the count of open work.
import { html, nothing, render } from 'lit-html'
import { narrow } from '#components/page/narrow'
import type { Bulletin, NewItems, WorkList } from '#utils/assistant/protocol'
import { daysBetween, showDay } from '#utils/dates'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { settings } from '#utils/settings'
import { recogniser } from '#utils/page/speech-recognition'
import { callFn } from './calls'
import { topBar } from './button'
import { buttonWasMoved, converse, panel, chat } from './state'

/** On the device: the bulletin that was opened last, the news reminded of last, the day of the last invitation. */
const NEWS_SEEN_KEY = 'hoiai_tinxem_v1'
const NEWS_REMINDED_KEY = 'hoiai_tinnhac_v1'
const INVITED_KEY = 'hoiai_moi_v1'
const INTRODUCED_KEY = 'hoiai_danhac_v1'

// ---- the bulletin

export async function moBanTin() {
  if (chat.isBusy) return
  panel.open()
  removeBubble()
  chat.view = 'chat'
  const slow = setTimeout(() => notify('Đang soạn bản tin cho nhóm của anh/chị — lần đầu mất khoảng 30–90 giây.'), 4000)
  await converse(async () => {
    const { access } = chat
    const { coBanTin, ly, ngay, nhom, khung, noiDung, khoa } = await callFn<Bulletin>('hoiAI', { banTinNhom: true })
    if (!coBanTin) return { vai: 'assistant', noi: ly || 'Chưa có bản tin.', chao: true }
    if (khoa && chat.access === access) {
      keepOnDevice(NEWS_SEEN_KEY, khoa)
      countUnseenNews()
    }
    const heading = `### 📰 Bản tin ${nhom ?? ''}${khung ? ` — ${khung}` : ''} ${showDay(ngay)}`
    return { vai: 'assistant', noi: `${heading}\n${noiDung ?? ''}` }
  }, 'Không tải được bản tin.').finally(() => clearTimeout(slow))
}

const hasUnseenNews = () => !!chat.news?.so && chat.news.khoa !== deviceText(NEWS_SEEN_KEY)

function countUnseenNews() {
  chat.unseenNews = hasUnseenNews() ? chat.news!.so : 0
  panel.draw()
}

/** The check for new items: the badges, and perhaps a bubble. What fails changes nothing. */
export async function hoiTinMoi() {
  const { access } = chat
  const found = await callFn<NewItems>('hoiAI', { tinMoi: true }).catch(() => undefined)
  if (!found || !access || chat.access !== access) return
  chat.news = found.tin
  countUnseenNews()
  remindOfNews()
  invite(found.moi)
}

// ---- the bubbles: one at a time

let bubble: { element: HTMLElement; timer?: ReturnType<typeof setTimeout> } | undefined

/** Takes away the bubble on the screen. */
export function removeBubble() {
  clearTimeout(bubble?.timer)
  bubble?.element.remove()
  bubble = undefined
}

const WIDTH = 330

interface Bubble {
  content: unknown
  seconds: number
  /** What a press on it does, and on its ✕. */
  press?: () => unknown
  leave?: () => void
  leaveLabel: string
  /** It stands above the button where the person has put that. */
  follows?: boolean
}

/**
 * It never lies over what people read or press: it stands in the free part of the top bar, or above the button where somebody
 * has put that. Else it waits as a mark on the button, and the panel says the rest.
 */
function showBubble({ content, seconds, press, leave, leaveLabel, follows }: Bubble) {
  const button = follows && buttonWasMoved() ? document.querySelector('.hoiai-nut') : null
  const bar = button ? undefined : topBar()
  const place = button ? above(button) : bar && freeIn(bar)
  if (narrow.matches || !place) {
    chat.isInviting = true
    return panel.draw()
  }
  const element = document.createElement('div')
  element.className = bar ? 'hoiai-bong hoiai-dai' : 'hoiai-bong'
  element.setAttribute('role', 'status')
  Object.assign(element.style, place)
  const go = () => {
    removeBubble()
    press?.()
  }
  render(
    html`${press ? html`<button type="button" @click=${go}>${content}</button>` : html`<div>${content}</div>`}
      <button
        type="button"
        class="btn-close"
        aria-label=${leaveLabel}
        @click=${() => {
          removeBubble()
          leave?.()
        }}
      ></button>`,
    element,
  )
  ;(bar ?? document.body).append(element)
  bubble = { element, timer: setTimeout(removeBubble, seconds * 1000) }
}

function above(button: Element) {
  const { left, top } = button.getBoundingClientRect()
  return {
    left: `${Math.max(8, Math.min(left, innerWidth - WIDTH))}px`,
    bottom: `${Math.max(8, innerHeight - top + 10)}px`,
  }
}

/** Behind the words of the page's title. */
function freeIn(bar: Element) {
  const title = bar.querySelector('.k-title')
  if (!title) return undefined
  const words = document.createRange()
  words.selectNodeContents(title)
  const { right } = title.getBoundingClientRect()
  const width = Math.min(right - words.getBoundingClientRect().right - 16, 480)
  if (width < 240) return undefined
  const edges = bar.getBoundingClientRect()
  return { left: `${right - edges.left - width}px`, right: `${edges.right - right}px` }
}

const shortened = (text: string) => (text.length > 110 ? `${text.slice(0, 108)}…` : text)

/** Each set of news reminds once on a device. */
function remindOfNews() {
  const { news } = chat
  if (!news || !hasUnseenNews() || chat.isOpen || bubble || deviceText(NEWS_REMINDED_KEY) === news.khoa) return
  keepOnDevice(NEWS_REMINDED_KEY, news.khoa)
  const { so, nhom, khung, diem } = news
  showBubble({
    seconds: 60,
    follows: true,
    leaveLabel: 'Đóng nhắc',
    press: moBanTin,
    content: html`<b>📰 ${so} tin mới · ${nhom}${khung ? ` (${khung})` : ''}</b>
      <ul>
        ${diem.slice(0, 3).map(({ chu, muc }) => html`<li>${muc === 'cao' ? '⚠ ' : ''}${shortened(chu)}</li>`)}
      </ul>
      <small>Bấm để xem bản tin →</small>`,
  })
}

const PAUSE_DAYS = 3 // days since the last question

function invite(fresh: NewItems['moi']) {
  if (!fresh || chat.isOpen || bubble || !chat.access) return
  const { homNay, lanHoiCuoi, soCauCaiThien } = fresh
  const { goiY } = chat.access
  if (lanHoiCuoi && daysBetween(lanHoiCuoi, homNay) < PAUSE_DAYS) return
  if (deviceText(INVITED_KEY) === homNay || !goiY.length) return
  keepOnDevice(INVITED_KEY, homNay)
  const question = goiY[Math.floor(Math.random() * Math.min(4, goiY.length))]!
  const better = soCauCaiThien ? ` (đã cải thiện ${soCauCaiThien} câu nhờ góp ý)` : ''
  showBubble({
    seconds: 45,
    follows: true,
    leaveLabel: 'Đóng',
    press() {
      panel.open()
      void panel.ask(question)
    },
    content: html`<b
        >🌱 ${lanHoiCuoi ? 'Mời anh/chị thử lại Trợ lý AI' : `Mời anh/chị thử Trợ lý AI ${settings.shortName}`}</b
      >
      <q>${question}</q>
      <small
        >Trợ lý đang hoàn thiện — mỗi câu hỏi và góp ý 👍 / 👎 giúp trợ lý chính xác hơn${better}. Bấm để hỏi ngay
        →</small
      >`,
  })
}

/** The panel is open, and greets with the same words. */
export function noteNewsSeen() {
  if (!chat.isInviting) return
  chat.isInviting = false
  keepOnDevice(INTRODUCED_KEY, '1')
}

/** The introduction, until somebody dismisses it. */
export function introduce(): void {
  if (deviceText(INTRODUCED_KEY) || bubble || chat.isOpen) return
  showBubble({
    seconds: 15,
    leaveLabel: 'Đóng nhắc',
    leave: () => keepOnDevice(INTRODUCED_KEY, '1'),
    // The bar has room for the heading: a press on it shows the rest.
    content: html`<details>
      <summary><b>Mới: Trợ lý AI ${settings.shortName} (đang hoàn thiện)</b></summary>
      <p>
        Hỏi số liệu công ty bằng lời hoặc giọng nói — vd "Tình hình sản xuất hôm qua có gì đáng chú ý?".
        ${recogniser() ? 'Bấm nút mic trong khung để nói. ' : nothing}Mỗi câu hỏi của anh/chị giúp trợ lý chính xác hơn.
      </p>
    </details>`,
  })
}

// ---- the work items

/** Reads the list; the badge follows, and other parts of the page hear of it. */
export async function taiViec(): Promise<WorkList> {
  const { access } = chat
  const list = (await callFn<WorkList | undefined>('hoiAI', { viec: { lenh: 'ds' } })) ?? { ds: [] }
  if (chat.access !== access) return { ds: [] } // another person sits here now
  chat.openWorkItems = list.ds.filter(({ trangThai }) => trangThai === 'mo').length
  panel.draw()
  document.dispatchEvent(new CustomEvent('hoiai:viec', { detail: list }))
  return list
}

/** Counts the open work items into `chat.openWorkItems`. */
export async function demViec() {
  await taiViec().catch(() => {})
}

/** Opens the dialog of work items or of the dictionary. */
export async function moViec(view: 'viec' | 'tudien') {
  try {
    if (!modules.HoiAIViec) await import('./work-items')
    modules.HoiAIViec!.mo(view)
  } catch (error) {
    console.warn('[Trợ lý AI]', error)
    notify('Không tải được — kiểm tra mạng rồi thử lại.', 'error')
  }
}
