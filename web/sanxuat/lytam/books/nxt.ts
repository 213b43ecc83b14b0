// The stock movement of a centrifuge day: made, shipped and in stock, with the latex that it was made of.
import { html } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { reasonOf } from '#utils/reason'
import { redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import type { EnteredAmount, WorkbookDay } from '#records/latex-workbook'
import { fmtKg, showRounded } from '#sanxuat/lytam/core/numbers'
import { printButton, bookHeading } from '#sanxuat/lytam/cells'
import { notKnown } from '#sanxuat/lytam/parts'
import { numberColumn, printTable } from '#sanxuat/lytam/print/columns'
import { printForm } from '#sanxuat/lytam/print/paper'
import { type Movement, PRODUCTS, stockMovement } from '#sanxuat/lytam/reports'
import { type ScreenColumn, type ScreenColumnGroup, screenTable } from '#sanxuat/lytam/screen-table'
import { readDay, addToWorkbook, mayDo, TabLyTam } from '#sanxuat/lytam/workbook'
import { addDays, showDay } from '#utils/dates'
import { sum } from '#utils/numbers'

/** The day on which the latex of a centrifuge day arrived, and its book. */
interface Arrival {
  /**
   * The centrifuge day that was open when the reading began; current() compares it with the open
   * day, so figures read for one day are not shown under another.
   */
  lt: string
  /**
   * The day the latex came in, by default the one before `lt`; the date field can set another.
   */
  ve: string
  /**
   * Undefined while the reading runs and after it failed; an empty book means that the day was
   * read and holds nothing.
   */
  d?: WorkbookDay
  /**
   * Why the reading failed; the view then offers a button that reads the same day again.
   */
  problem?: string
}
/**
 * One reading at a time is the valid one. Each call of readArrival puts a new object here, and an
 * older call notices by identity that it has been overtaken.
 */
let arrivalShown: Arrival | undefined

/**
 * The new object is put in place and drawn before the wait, so the page shows that it is loading
 * instead of the previous figures. Without `day` the arrival is the day before: for centrifuge day
 * 2 March it is 1 March.
 */
export async function readArrival(day?: string) {
  const lt = TabLyTam._ngay
  const mine: Arrival = { lt, ve: day || addDays(lt, -1) }
  arrivalShown = mine
  redraw()
  try {
    // A day without a book becomes an empty object, because the view and the print take a missing
    // `d` for a reading that is not finished.
    mine.d = (await readDay(mine.ve)) ?? {}
  } catch (error) {
    console.error('[LyTam] arrival', error)
    mine.problem = reasonOf(error)
    // A reading that was overtaken fails without a message, as its day is no longer the one on the
    // page.
    if (arrivalShown === mine) showToast(`Lỗi tải sổ: ${mine.problem}`, 'error')
  }
  if (arrivalShown === mine) redraw()
}

/**
 * Coming back to this book on the same centrifuge day keeps the arrival day that was picked, but
 * reads it again. On another centrifuge day the choice lapses and the day before applies.
 */
export const open = () => readArrival(arrivalShown?.lt === TabLyTam._ngay ? arrivalShown.ve : undefined)

const current = () => (arrivalShown?.lt === TabLyTam._ngay ? arrivalShown : undefined)

/**
 * Screen and paper both calculate through here, so they agree. The book and the arrival are passed
 * in, while lots and slips come from the shared workbook state and must be loaded first, which
 * notYet checks.
 */
export const movementWith = (book: WorkbookDay, arrival: WorkbookDay) =>
  stockMovement({ day: TabLyTam._ngay, book, arrival, lots: TabLyTam._lots, slips: TabLyTam._xuat })

type Field = keyof Movement
/** Fresh kg, DRC, dry kg; the stock has no DRC of its own. */
const groups: readonly (readonly [string, readonly Field[]])[] = [
  ['NHẬP (sản xuất)', ['nKg', 'nDrc', 'nQk']],
  ['XUẤT', ['xKg', 'xDrc', 'xQk']],
  ['TỒN', ['tKg', 'tQk']],
]
/**
 * The endings of the field names carry meaning here: Drc, Qk and Kg decide the heading, the
 * decimals and whether a column has a total.
 */
const isDrc = (field: Field) => field.endsWith('Drc')
const headOf = (field: Field) =>
  isDrc(field) ? 'DRC\n%' : field.endsWith('Qk') ? 'Quy khô\n(kg)' : 'K/lượng\ntươi (kg)'

/** Dry kg of all products are known when each that has latex has them. */
function totalOf(movement: ReturnType<typeof movementWith>, field: Field): EnteredAmount {
  const products = PRODUCTS.map(([key]) => movement[key])
  // The fresh weight that belongs to a dry one: tQk gives tKg. A field that is itself a fresh
  // weight stays as it is, and so is never held back by the test below.
  const fresh = field.replace('Qk', 'Kg') as Field
  // With 500 kg fresh and a dry weight of null in one product, the dry total is left open, since a
  // sum of the others would look complete. A product without fresh latex does not hold it back.
  const open = field !== fresh && products.some((one) => one[fresh] && one[field] === null)
  // Percentages are not added up, so a DRC column has no total.
  return isDrc(field) || open ? null : sum(products.map((one) => one[field]))
}

interface Line {
  name: string
  values: Movement
}

/** What the figures rest on; without it there would seem to be nothing. */
const notYet = () => notKnown('lots') ?? notKnown('slips') ?? (TabLyTam._docOk ? undefined : skeleton())

const linesOf = (movement: ReturnType<typeof movementWith>) =>
  PRODUCTS.map(([key, name]): Line => ({ name, values: movement[key] }))

/**
 * The same columns serve the screen table and the printed one; `phone` and `short` are the
 * additions for the screen. The movement is needed here already because the totals are worked out
 * per column.
 */
function columns(movement: ReturnType<typeof movementWith>): (ScreenColumn<Line> | ScreenColumnGroup<Line>)[] {
  const column = (field: Field): ScreenColumn<Line> => {
    const value = ({ values }: Line) => values[field]
    // The first letter of the field names the direction, so xQk becomes “Xuất quy khô” in the
    // short label.
    const way = { n: 'Nhập', x: 'Xuất', t: 'Tồn' }[field[0] as 'n' | 'x' | 't']
    if (isDrc(field)) return { ...numberColumn(headOf(field), value, 2), short: `${way} DRC` }
    const column = numberColumn(headOf(field), value, 0, totalOf(movement, field))
    if (field === 'tKg') return { ...column, phone: 'first', short: 'kg tồn' }
    return { ...column, short: `${way} ${field.endsWith('Qk') ? 'quy khô' : 'tươi'}` }
  }
  return [
    { head: 'LOẠI\nSẢN PHẨM', phone: 'name', cell: ({ name }) => name },
    ...groups.map(([head, own]) => ({ head, columns: own.map(column) })),
  ]
}

/**
 * The text starts with a separator of three characters, space, dot, space. inNXT cuts off exactly
 * these three to use it as a note of its own, so both must change together.
 */
const untested = ({ chuaDRC }: ReturnType<typeof movementWith>['nl']) =>
  chuaDRC ? ` · ${chuaDRC} xe chưa có DRC, chưa tính quy khô` : ''

export function view() {
  const arrival = current()
  // Until the arrival is read an empty book stands in for it; the latex line shows its loading
  // text or the retry button meanwhile, not zeros.
  const movement = movementWith(TabLyTam._doc, arrival?.d ?? {})
  const { nl } = movement
  return html`${bookHeading('📦 Phiếu báo thành phẩm nhập – xuất – tồn kho', 'Phụ lục 8', [
      mayDo('edit') && TabLyTam.moPP ? button('Mủ skim / mủ đông', () => TabLyTam.moPP?.(), { writes: true }) : '',
      printButton('inNXT'),
    ])}
    ${notYet() ?? screenTable(columns(movement), linesOf(movement), { last: 'CỘNG' })}
    <section class="card">
      <h3 class="card-header h6 m-0">Nguyên liệu mủ nước</h3>
      <div class="card-body k-bar align-items-center">
        <label for="ltNgayVe">Ngày về:</label>
        ${dateField({ id: 'ltNgayVe', value: arrival?.ve, change: (day) => void readArrival(day) })}
        <span role="status"
          >${
            arrival?.d
              ? `${nl.n} xe · ${fmtKg(nl.lit)} lít · ${fmtKg(nl.kg)} kg · DRC ${showRounded(nl.drc, 2) || '–'}% · quy khô ${fmtKg(nl.qk)} kg${untested(nl)}`
              : arrival?.problem
                ? html`<button
                    type="button"
                    class="btn btn-outline-secondary"
                    data-again
                    @click=${() => readArrival(arrival.ve)}
                  >
                    ↻ Thử lại
                  </button>`
                : 'Đang tải…'
          }</span
        >
      </div>
    </section>`
}

// ---- the paper

export function inNXT() {
  // Paper can't be corrected afterwards as the screen is by a redraw, so nothing is printed until
  // the arrival, the lots, the slips and the day itself are there.
  const arrival = current()
  if (!arrival?.d || notYet()) {
    showToast('Đang tải số liệu — thử lại sau giây lát', 'error')
    return
  }
  const movement = movementWith(TabLyTam._doc, arrival.d)
  const { nl } = movement
  return printForm(
    'Phụ lục 8',
    'PHIẾU BÁO THÀNH PHẨM NHẬP - XUẤT - TỒN KHO',
    `Ngày ly tâm: ${showDay(TabLyTam._ngay)}`,
    [
      printTable(columns(movement), linesOf(movement), ['CỘNG', 1]),
      html`<div class="text">
        <b>NGUYÊN LIỆU MỦ NƯỚC</b> &emsp;&emsp;&emsp; <b>Ngày về: ${showDay(arrival.ve)}</b>
      </div>`,
      printTable<typeof nl>(
        [
          numberColumn('Thể tích mủ (lít)', ({ lit }) => lit || null, 0),
          numberColumn('Kh/lượng mủ (kg)', ({ kg }) => kg, 0),
          numberColumn('DRC', ({ drc }) => drc, 2),
          numberColumn('Quy khô (kg)', ({ qk }) => qk, 0),
        ],
        [nl],
      ),
      nl.chuaDRC ? html`<div class="note">${untested(nl).slice(3)}</div>` : '',
    ],
    ['', 'NHÂN VIÊN KỸ THUẬT'],
    true,
  )
}

addToWorkbook({ _tinhNXT: movementWith, _nxtVe: readArrival, inNXT })
