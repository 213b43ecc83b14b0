// The frame of the centrifuge workbook: the day, the chain of books and the book in front.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { dayInAddress, partInAddress } from '#components/page/place'
import { failure, redraw, show } from '#components/screens'
import { newDayButton } from '#sanxuat/new-day'
import { followDay } from '#sanxuat/reception/reception-day'
import { showDay, weekday } from '#utils/dates'
import { moCauHinh } from './parameters'
import {
  listenToSettings,
  listenToLots,
  listenToDay,
  listenToSlips,
  type BookKey,
  chonBuoc,
  chooseDay,
  mayDo,
  daySync,
  TabLyTam,
  isDayUnread,
} from './workbook'

/** A file of `books/`. The one that is named by a book's key draws it. */
interface BookFile {
  /**
   * What stands below the chain. A key whose file has no view gets no chip.
   */
  view?: () => unknown
  /** Runs whenever the book comes to the front, and for another day. */
  open?: () => unknown
}
/**
 * Loaded eagerly, so that views and hooks can be called at once while drawing. Test files are kept
 * out of the record.
 */
const files: Record<string, BookFile> = import.meta.glob(['./books/*.ts', '!**/*.test.ts'], { eager: true })
const file = (key: BookKey) => files[`./books/${key}.ts`]

/** The steps of the process have numbers, by which texts of the books call them. */
const chain: readonly (readonly [BookKey, string])[] = [
  ['tq', 'Tổng quan'],
  ['pl1', '1 · Triển khai SX'],
  ['xe', '2 · Cân xe'],
  ['ho', '3 · Hồ tiếp liệu'],
  ['may', '4 · Máy ly tâm'],
  ['tc', '5 · Bồn trung chuyển'],
  ['ptn', '6 · Phòng KN'],
  ['cl', '7 · Chất lượng ngày'],
  ['bon', '8 · Bồn tồn trữ'],
  ['xuat', '9 · Xuất hàng'],
  ['nxt', 'Nhập – xuất – tồn'],
  ['cd', 'Cân đối'],
  ['truy', 'Truy xuất lô'],
]

// Runs while the module loads. When partInAddress gives null or undefined, the step that the tab
// already has stays.
TabLyTam._buoc =
  partInAddress({
    of: 'lytam',
    name: 'so',
    keys: chain.map(([key]) => key),
    read: () => TabLyTam._buoc,
    open: chonBuoc,
  }) ?? TabLyTam._buoc
// An empty answer counts as none here too, so the day is not overwritten with an empty text.
TabLyTam._ngay = dayInAddress('lytam', () => TabLyTam._ngay, chooseDay) || TabLyTam._ngay

/**
 * A step is offered only when its file draws something and mayDo lets the person view it. It is
 * asked anew at each call, so the chain follows changed rights at the next drawing.
 */
const offered = () => chain.filter(([key]) => file(key)?.view && mayDo('view', key))

const chip = ([key, label]: (typeof chain)[number]) =>
  html`<button
    type="button"
    class=${key === TabLyTam._buoc ? 'nav-link lt-chip on active' : 'nav-link lt-chip'}
    aria-current=${key === TabLyTam._buoc ? 'step' : nothing}
    data-k=${key}
    @click=${() => chonBuoc(key)}
  >
    ${label}
  </button>`

/** On narrow screens the chosen step stands in the middle of the chain. */
function centre() {
  // Does nothing when the strip is not there, no chip is chosen, or all chips fit to within 4
  // pixels.
  const strip = document.querySelector<HTMLElement>('.lt-chain')
  const chosen = strip?.querySelector<HTMLElement>('.on')
  if (!strip || !chosen || strip.scrollWidth <= strip.clientWidth + 4) return
  // With a strip 360 wide and a chosen chip 100 wide that begins 500 into it, the strip scrolls to
  // 500 - 130 = 370. A chip that begins at 50 would give -80, which becomes 0.
  strip.scrollLeft = Math.max(0, chosen.offsetLeft - strip.offsetLeft - (strip.clientWidth - chosen.offsetWidth) / 2)
}

/**
 * The order decides: a problem hides a save that is still waiting, and the tick appears only when
 * neither is there. Before the first answer the label is empty.
 */
const syncLabel = () =>
  daySync.problem ? `⚠ ${daySync.problem}` : daySync.waiting ? '⏳ đang lưu…' : daySync.answered ? '✓ đã đồng bộ' : ''

/**
 * The body stays empty here; `open` hands `book` to `show` under its id `ltBody`.
 */
export const view = () =>
  html`<div class="k-bar align-items-center">
      ${dateField({ id: 'ltNgay', label: 'Ngày sản xuất', value: TabLyTam._ngay, change: chooseDay })}
      <b id="ltNgayTxt">${weekday(TabLyTam._ngay)}, ${showDay(TabLyTam._ngay)}</b>
      ${newDayButton(TabLyTam._ngay, since, open)}
      <span id="ltSync" class="text-secondary" role="status">${syncLabel()}</span>
      <button type="button" class="btn btn-outline-secondary k-push" @click=${moCauHinh}>⚙ Thông số QTCN</button>
    </div>
    <nav class="k-tabs nav nav-pills lt-chain position-relative" aria-label="Các sổ">${offered().map(chip)}</nav>
    <div id="ltBody" class="d-grid gap-3" style="grid-template-columns:minmax(0,1fr)"></div>`

/**
 * Step and day for which the hook of the book ran last. Other redraws find the same text and leave
 * the hook alone.
 */
let drawn = ''
function book() {
  const { _buoc: key, _ngay: day } = TabLyTam
  // Also for a book that another one has chosen, and for another day.
  if (drawn !== `${key} ${day}`) {
    // Noted before the hook runs, so that a redraw caused by the hook does not start it again.
    drawn = `${key} ${day}`
    // Waits until the current drawing is done, because `centre` looks for the chip that has the
    // class `on` in the page.
    setTimeout(centre)
    // The async wrapper also turns an error thrown at once into a rejection. Either way it is only
    // logged, and the book is still drawn.
    void (async () => file(key)?.open?.())().catch((error: unknown) => console.error(`[LyTam] ${key}`, error))
  }
  // A view that throws gives a message in the body; the chain stays usable, so another step can be
  // chosen.
  try {
    return [
      daySync.problem
        ? failure('Không tải được sổ của ngày này.', 'Kiểm tra mạng rồi thử lại.', () => listenToDay(day))
        : nothing,
      isDayUnread()
        ? html`<div class="alert alert-warning m-0" role="status">
            Chưa có mạng, và máy này chưa có sổ ngày ${showDay(day)}: những gì người khác đã ghi chưa hiện ở đây. Vẫn
            ghi thêm được.
          </div>`
        : nothing,
      TabLyTam._lots.map(({ status, eudr }) =>
        eudr?.loi && status !== 'het'
          ? html`<div class="alert alert-warning m-0" role="status">Chưa sang truy xuất nguồn gốc. ${eudr.loi}</div>`
          : nothing,
      ),
      file(key)?.view?.(),
    ]
  } catch (error) {
    // Thrown errors are logged whole, since the message on the page shows only their text.
    console.error('[LyTam]', error)
    return html`<div class="alert alert-warning m-0" role="alert">Lỗi hiển thị: ${(error as Error).message}</div>`
  }
}

/** The day on which the tab was opened last. */
let since: string | undefined

export function open() {
  // `followDay` gets an object because it answers through it: `since` is read back in any case,
  // the day only when the answer is truthy.
  const shown = { day: TabLyTam._ngay, since }
  if (followDay(shown)) TabLyTam._ngay = shown.day
  since = shown.since
  const books = offered()
  // The step from the address or from last time may not be offered to this person. Then the first
  // offered one is taken, or `tq` when there is none.
  if (!books.some(([key]) => key === TabLyTam._buoc)) TabLyTam._buoc = books[0]?.[0] ?? 'tq'
  listenToSettings()
  listenToLots()
  listenToSlips()
  // Comes after `followDay`, so that the listener is set on the day that is shown.
  listenToDay(TabLyTam._ngay)
  show('ltBody', book)
  redraw()
}
