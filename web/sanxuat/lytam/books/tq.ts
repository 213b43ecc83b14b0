// The overview: feed tanks that wait for the centrifuges, those that run today, and what the books still lack.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { WorkbookDay } from '#records/latex-workbook'
import { showRounded, fmtKg } from '#sanxuat/lytam/core/numbers'
import { bookHeading } from '#sanxuat/lytam/cells'
import { readDays } from '#sanxuat/lytam/days'
import { type FeedTank, feedTanks, type Task } from '#sanxuat/lytam/reports'
import { tenLoai } from '#sanxuat/lytam/specification'
import { addToWorkbook, chonBuoc, chooseDay, TabLyTam } from '#sanxuat/lytam/workbook'
import { addDays, showDay } from '#utils/dates'
import { sum } from '#utils/numbers'

/** The days before the chosen one, back to some days before its month. */
interface Window {
  /**
   * The chosen day, to which the whole window belongs. Its own book is not among the docs; view
   * adds it.
   */
  den: string
  dau: string
  docs: Record<string, WorkbookDay>
  dang: boolean
  /**
   * Set only when all the days have been read. After a failure it stays false while dang turns
   * false, too.
   */
  xong: boolean
  problem?: string
}
/**
 * The window of the latest read. Each read puts a new object here, and an older one that ends late
 * sees by the identity that it has been replaced.
 */
let seen: Window | undefined

export async function readOverview() {
  const to = TabLyTam._ngay
  const dau = `${to.slice(0, 7)}-01`
  const mine: Window = { den: to, dau, docs: {}, dang: true, xong: false }
  // Set before the wait, so that the redraw shows the loading text and not the figures of the read
  // before.
  seen = mine
  redraw()
  try {
    // For 2026-03-02 this reads 2026-02-23 to 2026-03-01. The six days before the month mean that
    // there is something to read on the first of a month as well.
    mine.docs = await readDays(addDays(dau, -6), addDays(to, -1))
    mine.xong = true
  } catch (error) {
    // Without some of the days, tanks that are long empty would seem to wait.
    console.error('[LyTam] overview', error)
    mine.problem = reasonOf(error)
    // A read that has been replaced keeps its failure to itself, as the screen already waits for
    // another one.
    if (seen === mine) showToast(`Lỗi tải sổ: ${mine.problem}`, 'error')
  }
  mine.dang = false
  if (seen === mine) redraw()
}

/** Also when it comes to the front again: other days may have been changed meanwhile. */
export const open = () => readOverview()

/**
 * A task carries its own day, which may differ from the one on screen, so the day is chosen along
 * with the step.
 */
const goTo = ({ so, ngay }: Task) => {
  chooseDay(ngay)
  chonBuoc(so)
}

const columns: PlainColumn<FeedTank>[] = [
  { label: 'Hồ', show: ({ hoSo }) => `Hồ ${hoSo}` },
  { label: 'Ngày về', show: ({ ngay }) => showDay(ngay) },
  { label: 'Loại', phone: 'bare', show: ({ loai }) => tenLoai(loai) },
  { label: 'Ngày ly tâm', show: ({ ngayLT }) => showDay(ngayLT) },
  { label: 'Mủ nước (kg)', number: true, phone: 'first', show: ({ kg }) => showRounded(kg) },
  { label: 'Quy khô (kg)', number: true, show: ({ qk }) => showRounded(qk) },
  { label: 'Lắng (giờ)', number: true, show: ({ tgLang }) => showRounded(tgLang, 1) },
  {
    label: 'Tình trạng',
    phone: 'bare',
    // The flag only picks the colour; the text is the same field in both cases.
    show: ({ loi, tt }) => html`<span class=${loi ? 'k-st bad text-wrap' : 'k-st info text-wrap'}>${tt}</span>`,
  },
]

/**
 * The head gets count and sums only if there are tanks; otherwise the table shows the given text.
 */
const tankCard = (title: string, tanks: readonly FeedTank[], none: string) =>
  html`<section class="card">
    <h3 class="card-header h6 m-0">
      ${title}${
        tanks.length
          ? html` <span class="fw-normal text-secondary"
              >${tanks.length} hồ · ${fmtKg(sum(tanks.map(({ kg }) => kg)))} kg · quy khô
              ${showRounded(sum(tanks.map(({ qk }) => qk)))} kg</span
            >`
          : nothing
      }
    </h3>
    ${table({ columns, rows: tanks, none: html`<p class="card-body m-0 text-secondary">${none}</p>` })}
  </section>`

export function view() {
  const day = TabLyTam._ngay
  const title = bookHeading(`📊 Tổng quan ngày ${showDay(day)}`)
  // Comes before the loading text, since a failed window is not finished either and would seem to
  // load for ever. A failure of another day does not count.
  if (seen?.problem && seen.den === day)
    return [title, failure('Không tải được sổ các ngày trước.', seen.problem, readOverview)]
  // Waits for three things: a window of this very day, all its days read, and the chosen day's own
  // book loaded. view starts no read itself.
  if (seen?.den !== day || !seen.xong || !TabLyTam._docOk)
    return [title, html`<p class="text-secondary m-0" role="status">Đang tải sổ các ngày trước…</p>`]
  // The chosen day comes from the loaded book and not from the window, so a change in it shows at
  // the next redraw without reading the other days again.
  const { cho, dang, viec } = feedTanks({ ...seen.docs, [day]: TabLyTam._doc }, day)
  return html`${title} ${tankCard('Đang ly tâm', dang, 'Chưa có hồ nào có mủ ra bồn trung chuyển hôm nay.')}
    ${tankCard('Chờ ly tâm', cho, 'Không có hồ nào đang chờ.')}
    <section class="card">
      <h3 class="card-header h6 m-0">Việc cần làm</h3>
      ${
        viec.length
          ? html`<div class="list-group list-group-flush">
              ${viec.map((task) =>
                button(html`${task.text} →`, () => goTo(task), {
                  look: 'list-group-item list-group-item-action text-start',
                }),
              )}
            </div>`
          : html`<p class="card-body m-0 text-secondary">Các sổ đã ghi đủ.</p>`
      }
    </section>`
}

addToWorkbook({ _taiTQ: readOverview })
