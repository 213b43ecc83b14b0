// The trucks of the day: what the team declared, the two weighings, the readings of the sample, the feed tank.
import { usageNote } from '#components/page/narrow'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask } from '#components/dialog'
import { bounds } from '#components/forms/stands'
import type { TruckRow } from '#records/latex-workbook'
import { TRUCK_FIELDS } from '#records/latex-workbook-fields'
import { teams } from '#records/teams'
import { sum } from '#utils/numbers'
import { truckMass, truckTotals } from '#sanxuat/lytam/core/masses'
import { pointLabel } from '#utils/map/reception-points'
import { showDay } from '#utils/dates'
import { showRounded } from '#sanxuat/lytam/core/numbers'
import {
  amountIn,
  numberIn,
  rowButtons,
  printButton,
  addButton,
  formCell,
  noRows,
  textIn,
  bookHeading,
  moModal,
  refuse,
  Refused,
  type CellOptions,
} from '#sanxuat/lytam/cells'
import { computedCell, askAndRemove, saySaved } from '#sanxuat/lytam/parts'
import { numberColumn } from '#sanxuat/lytam/print/columns'
import { type ScreenColumn, screenTable } from '#sanxuat/lytam/screen-table'
import { N_HO } from '#sanxuat/lytam/specification'
import { saveRows, derivedFigures, deleteRow } from '#sanxuat/lytam/rows'
import { newCode } from '#utils/codes'
import {
  addToWorkbook,
  mayOrRefuse,
  findRow,
  bookRows,
  mayRemove,
  mayDo,
  type Row,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { otherPartsOf, problemOf, questionsOf, weighingFault, wholeTruck } from '#sanxuat/lytam/truck-rules'

/** Teams by their code, as suggestions. */
const DOI_GOI_Y = Object.entries(teams)

/**
 * With `first` the list begins with an empty choice under that label; without it a tank has to be
 * one of the numbered ones.
 */
export const feedTankOptions = (first?: string): CellOptions => ({
  type: 'select',
  options: [
    ...(first === undefined ? [] : [['', first] as const]),
    ...Array.from({ length: N_HO }, (_, at) => [at + 1, `Hồ tiếp liệu số ${at + 1}`] as const),
  ],
})

// ---- the book

const inOrder = () => bookRows('xe').sort((a, b) => (a.stt ?? 0) - (b.stt ?? 0))

/**
 * Tells three cases apart: a row typed by hand, a taken-over truck with its plot codes, and a
 * taken-over truck without any, which is marked as a warning.
 */
function gardens({ wex, plotCodes = [] }: TruckRow) {
  if (!wex) return html`<span class="text-secondary">nhập tay</span>`
  return plotCodes.length
    ? html`<span title=${plotCodes.join(', ')}>WEX · ${plotCodes.length} lô</span>`
    : html`<span class="k-st warn">WEX · 0 lô</span>`
}

function columns(rows: readonly TruckRow[]): ScreenColumn<Row<'xe'>>[] {
  const { kg, qk: dry, drc } = truckTotals(rows)
  // A sum of 0 becomes null, so a column in which no team declared anything has no total instead
  // of a zero.
  const sums = (field: 'lit' | 'kgGiao') => sum(rows.map((row) => row[field])) || null
  // The number shown is the place in the list, not the stored `stt`, which just sets the order.
  // Rows stored as 1, 2 and 5 are shown as 1, 2 and 3.
  return [
    { head: 'STT', look: 'r', phone: 'none', cell: (_, place) => place + 1 },
    { head: 'Đội S.xuất', breaks: true, phone: 'bare', cell: ({ doi }) => doi },
    { head: 'Điểm tiếp nhận', breaks: true, phone: 'bare', cell: ({ to }) => pointLabel(to) },
    { head: 'Xe số', phone: 'name', cell: ({ xe }) => xe },
    { ...numberColumn('Đội giao\n(lít)', ({ lit }) => lit, 0, sums('lit')), short: 'Giao (lít)' },
    { ...numberColumn('Đội giao\n(kg)', ({ kgGiao }) => kgGiao, 0, sums('kgGiao')), short: 'Giao (kg)' },
    numberColumn('Cân\nlần 1', ({ can1 }) => can1, 0),
    numberColumn('Cân\nlần 2', ({ can2 }) => can2, 0),
    { ...numberColumn('Nhà máy\nnhận', (row) => truckMass(row).nhan, 0, kg), phone: 'first', short: 'kg' },
    numberColumn('TSC', ({ tsc }) => tsc, 2),
    numberColumn('DRC', ({ drc: share }) => share, 2, drc),
    numberColumn('NH₃', ({ nh3 }) => nh3, 3),
    numberColumn('VFA', ({ vfa }) => vfa, 3),
    numberColumn('pH', ({ ph }) => ph, 2),
    numberColumn('KOH*', ({ koh }) => koh, 2),
    numberColumn('Mg*', ({ mg }) => mg, 0),
    { head: 'Hồ', phone: 'bare', cell: ({ ho }) => (ho ? `Hồ ${ho}` : '–') },
    numberColumn('Quy khô', (row) => truckMass(row).qk, 0, dry),
    { head: 'Lô vườn\n(EUDR)', phone: 'bare', cell: gardens },
    { head: 'Ghi chú', long: true, phone: 'bare', cell: ({ ghiChu }) => ghiChu },
  ]
}

/**
 * The line above the table and the table's last row both take their figures from truckTotals, so
 * they agree. Trucks without a DRC are counted in a warning of their own.
 */
function table(rows: Row<'xe'>[]) {
  const { kg, qk: dry, drc, chuaDRC } = truckTotals(rows)
  return html`<p class="m-0">
      <b>${rows.length}</b> xe · Nhà máy nhận <b>${showRounded(kg)}</b> kg · Quy khô <b>${showRounded(dry)}</b> kg · DRC
      bình quân
      <b>${showRounded(drc, 2) || '–'}</b
      >%${chuaDRC ? html` <span class="k-st warn">${chuaDRC} xe chưa có DRC</span>` : nothing}
    </p>
    ${screenTable(columns(rows), rows, { last: 'Cộng', said: true, buttons: ({ id }) => rowButtons('Xe', id) })}`
}

export function view() {
  const day = showDay(TabLyTam._ngay)
  const rows = inOrder()
  // The takeover is called with `?.` because another book registers it; until that has happened
  // the button does nothing.
  return html`${bookHeading('🚛 Sổ theo dõi cân xe – chất lượng theo xe', 'Phụ lục 3b', [
    mayDo('create') ? button('⇩ Nạp xe từ WEX', () => TabLyTam.moWex?.(), { writes: true }) : nothing,
    addButton(() => moXe(), '+ Thêm xe'),
    printButton('inXe'),
  ])}
  ${usageNote(
    html`<p class="text-secondary m-0">
      Mỗi xe lấy 300–600 ml mẫu: cảm quan, DRC (HD-QLCL-02), NH₃ (HD-QLCL-30), pH (HD-QLCL-39), VFA (HD-QLCL-37); KOH*
      và Mg* không kiểm thường xuyên. Nhà máy nhận = Cân lần 1 − Cân lần 2. Cột “Hồ” dùng để truy xuất lô.
    </p>`,
  )}
  ${
    rows.length
      ? table(rows)
      : noRows(
          `Ngày ${day} chưa có xe nào được ghi.${mayDo('create') ? ' Bấm + Thêm xe khi xe mủ nước về đến nhà máy.' : ''}`,
          `Đang tải dữ liệu ngày ${day}…`,
        )
  }`
}

// ---- a truck

const held = (field: keyof TruckRow) => bounds(TRUCK_FIELDS, field)

/** Received kg by the cells: null while a weighing is missing. */
const weighed = () => {
  // Second weighing taken off the first: 12000 and 7000 give 5000. The result may be negative
  // while someone is typing, and moXe then warns in the cell.
  const [first, second] = [amountIn('xCan1'), amountIn('xCan2')]
  return first === null || second === null ? null : first - second
}

/**
 * Two weighings win over the kilograms of the slip, which are looked at just for taken-over
 * trucks. Dry mass is received kilograms times DRC: 5000 kg at 30 % give 1500. It stays null while
 * either is missing. `net` is returned by itself so that the slip's weight does not pass for a
 * weighing.
 */
function computedWeights(imported: boolean) {
  const net = weighed()
  const received = net ?? (imported ? amountIn('xNhanWex') : null)
  const drc = numberIn('xDrc')
  return { net, qk: received === null || drc === null ? null : (received * drc) / 100 }
}

/**
 * With an id it edits that row, without one it adds a truck. The right asked for differs
 * accordingly.
 */
export function moXe(id?: string) {
  if (!mayOrRefuse(id ? 'edit' : 'create')) return
  // Kept for the title, the save and the draft key, so that the row goes into the day for which
  // the form was opened.
  const day = TabLyTam._ngay
  const shown = findRow('xe', id)
  // The id was given but its row is no longer in the book, so there is nothing to edit.
  if (id && !shown) return
  const next = () => bookRows('xe').length + 1 // the day may still be loading
  const num = { type: 'num' } as const
  const kg = { type: 'kg' } as const
  // Handed over as a function: each call reads the cells again, so the computed weights follow
  // what has been typed.
  const body = () => {
    const { net, qk } = computedWeights(!!shown?.wex)
    // Equal weighings give 0 and no warning; just a second weighing above the first is marked.
    const wrong = net !== null && net < 0
    // Just a taken-over truck gets a cell for the received kilograms, as its weight comes from the
    // slip. For other trucks the figure is computed and can't be typed.
    return [
      formCell('xStt', 'STT', shown?.stt ?? next(), { ...num, ...held('stt') }),
      formCell('xDoi', 'Đội sản xuất', shown?.doi, { list: 'xDoiGoiY', placeholder: 'VA, UB, SV…' }),
      html`<datalist id="xDoiGoiY">
        ${DOI_GOI_Y.map(([code, name]) => html`<option value=${code}>${name}</option>`)}
      </datalist>`,
      formCell('xTo', 'Điểm tiếp nhận', shown?.to),
      formCell('xXe', 'Xe số', shown?.xe),
      formCell('xLit', 'Đội giao (lít)', shown?.lit, { ...kg, ...held('lit') }),
      formCell('xKgGiao', 'Đội giao (kg)', shown?.kgGiao, { ...kg, ...held('kgGiao') }),
      formCell('xCan1', 'Cân lần 1 (kg)', shown?.can1, { ...kg, ...held('can1') }),
      formCell('xCan2', 'Cân lần 2 (kg)', shown?.can2, { ...kg, ...held('can2') }),
      shown?.wex
        ? formCell('xNhanWex', 'Nhà máy nhận (kg) — WEX', shown.nhan, {
            ...kg,
            ...held('nhan'),
            hint: `xe WEX ${shown.wex.soXe}`,
          })
        : computedCell(
            'xNhanTxt',
            'Nhà máy nhận (kg)',
            net === null ? 'nhập 2 lần cân' : `${showRounded(net)}${wrong ? ' — cân lần 2 lớn hơn lần 1?' : ''}`,
            { warn: wrong },
          ),
      formCell('xTsc', 'TSC (%)', shown?.tsc, { ...num, ...held('tsc') }),
      formCell('xDrc', 'DRC (%)', shown?.drc, { ...num, ...held('drc') }),
      formCell('xNh3', 'NH₃ (%)', shown?.nh3, { ...num, ...held('nh3') }),
      formCell('xVfa', 'VFA', shown?.vfa, { ...num, ...held('vfa') }),
      formCell('xPh', 'pH', shown?.ph, { ...num, ...held('ph') }),
      formCell('xKoh', 'KOH*', shown?.koh, { ...num, ...held('koh') }),
      formCell('xMg', 'Mg* (ppm)', shown?.mg, { ...num, ...held('mg') }),
      formCell('xHo', 'Đổ vào hồ tiếp liệu', shown?.ho, feedTankOptions('— chưa xác định —')),
      computedCell('xQkTxt', 'Quy khô (kg)', showRounded(qk)),
      formCell('xGhi', 'Ghi chú', shown?.ghiChu, { wide: true }),
    ]
  }
  // The key under which the form is kept holds the day and the id, so a new truck and an edited
  // one do not share it; for a new truck the last part is empty.
  moModal(`${id ? 'Sửa' : 'Thêm'} xe — ${showDay(day)}`, body, {
    save: () => luuXe(id, shown, day),
    kept: `xe/${day}/${id ?? ''}`,
  })
}

// Works the received kilograms out of the row to be saved, independently of the form. A fault in
// the weighings throws, which stops the work there. With a weighing missing nothing is derived, so
// the slip's kilograms in `nhan` are not replaced from here.
derivedFigures.xe = (row) => {
  const { can1, can2 } = row
  const fault = weighingFault(row, row)
  if (fault) throw new Refused(fault)
  return can1 == null || can2 == null ? {} : { nhan: can1 - can2 }
}

/**
 * Reads the form into a row. It has neither `wex` nor `plotCodes`, so whatever needs the link has
 * to take it from the row as shown. For `nhan` a net weight of 0 still counts as weighed; just a
 * missing weighing falls back on the slip's cell.
 */
const typedRow = (): TruckRow => ({
  stt: numberIn('xStt'),
  doi: textIn('xDoi'),
  to: textIn('xTo'),
  xe: textIn('xXe'),
  lit: amountIn('xLit'),
  kgGiao: amountIn('xKgGiao'),
  can1: amountIn('xCan1'),
  can2: amountIn('xCan2'),
  tsc: numberIn('xTsc'),
  drc: numberIn('xDrc'),
  nh3: numberIn('xNh3'),
  vfa: numberIn('xVfa'),
  ph: numberIn('xPh'),
  koh: numberIn('xKoh'),
  mg: numberIn('xMg'),
  ho: textIn('xHo'),
  ghiChu: textIn('xGhi'),
  nhan: weighed() ?? amountIn('xNhanWex'),
})

/**
 * Goes from what refuses to what merely asks: right, faults of the row, questions, other parts of
 * the same truck. Nothing is written before all of them are answered.
 */
async function luuXe(id?: string, shown?: TruckRow, day = TabLyTam._ngay) {
  if (!mayOrRefuse(id ? 'edit' : 'create')) return false
  const row = typedRow()
  const problem = problemOf(row, shown)
  if (problem) return refuse(problem)

  // bookRows gives the rows of the open day. If that is no longer the form's day, the list stays
  // empty rather than comparing the truck with rows of another day.
  const others = day === TabLyTam._ngay ? bookRows('xe').filter((one) => one.id !== id) : []
  // Just a taken-over truck whose received kilograms go up can exceed its slip: 3000 to 3500 is
  // looked into, 3500 to 3000 is not. This spares the network reading on other saves.
  const grows = shown?.wex && (row.nhan ?? 0) > (shown.nhan ?? 0)
  const more = grows ? await TabLyTam.excessInWords?.(id!, shown, row) : ''
  // Asked one after another; the first no ends the save with nothing written.
  for (const question of questionsOf(row, shown, others, more)) if (!(await ask(question))) return false
  const parts = otherPartsOf(others, shown, row)
  // Asked just when the truck has other rows. Here a no does not stop the save: the own row is
  // written and the other parts stay as they are.
  const isWhole = !!parts.length && (await ask(wholeTruck(row, parts)))

  const own = id ?? newCode('x')
  const rest = isWhole ? parts : []
  // The own row goes in whole, the other parts with just their readings. All are handed to
  // saveRows in one call.
  const rows = { [own]: row, ...Object.fromEntries(rest.map(({ one, readings }) => [one.id, readings])) }
  // The rows as they were before, under the same ids. A new truck has no entry here.
  const before = { ...(shown && { [own]: shown }), ...Object.fromEntries(rest.map(({ one }) => [one.id, one])) }
  const sent = await saveRows('xe', rows, day, before)

  saySaved(sent, `Đã lưu xe ${row.xe}`)
  return true
}

/**
 * The day is taken before the question, so the removal hits the day named in it even if another is
 * opened meanwhile. The general right to delete is asked for just when mayRemove does not already
 * allow this row.
 */
async function xoaXe(id: string) {
  const day = TabLyTam._ngay
  const row = findRow('xe', id)
  if (!row || !(mayRemove(row) || mayOrRefuse('delete'))) return
  await askAndRemove(`Xoá xe ${row.xe ?? ''} khỏi sổ ngày ${showDay(day)}?`, () => deleteRow('xe', id, day))
}

addToWorkbook({ moXe, luuXe, xoaXe })
/**
 * Adds the two functions that xe-wex.ts registers to the workbook's type, so this book can call
 * them without importing that one. They are optional, hence the `?.` at the calls.
 */
declare module '#sanxuat/lytam/workbook' {
  interface LyTam {
    /** Lists the day's trucks at the weighbridge, to take them over. */
    moWex?: () => unknown
    /** Why a row may not take so much of its truck; '' when it may. */
    excessInWords?: (id: string, shown: TruckRow, row: TruckRow) => Promise<string>
  }
}
