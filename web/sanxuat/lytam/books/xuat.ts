// The export slips of the month: what leaves the storage tanks, truck by truck.
import { usageNote } from '#components/page/narrow'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices, suggestions } from '#components/choices'
import { ask, askOnce } from '#components/dialog'
import { settleNumber, typedNumber } from '#components/fields/number-field'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { EXPORT_SLIPS, type ExportSlip, type SlipRow } from '#records/latex-workbook'
import { SLIP_FIELDS, SLIP_ROW_FIELDS } from '#records/latex-workbook-fields'
import { fmtKg, toNumber, showRounded } from '#sanxuat/lytam/core/numbers'
import { firstDayOf, tonLo } from '#sanxuat/lytam/core/stock'
import { gioChuan } from '#sanxuat/lytam/core/times'
import { showDay } from '#utils/dates'
import {
  rowButtons,
  printButton,
  addButton,
  formCell,
  noRows,
  textIn,
  bookHeading,
  valueIn,
  moModal,
  refuse,
} from '#sanxuat/lytam/cells'
import { backBeside, checkRows, gateOf, isFilled, slipDoubts, TOLERANCE } from '#sanxuat/lytam/exports'
import { notKnown, askAndRemove, saySaved } from '#sanxuat/lytam/parts'
import { BAO_BI } from '#sanxuat/lytam/specification'
import { newCode } from '#utils/codes'
import { addToWorkbook, mayOrRefuse, loById, TabLyTam } from '#sanxuat/lytam/workbook'
import { codeIn } from '#utils/documents/declared'
import { lostRows } from '#utils/documents/lost-numbers'
import { sum } from '#utils/numbers'
import { removeSlip, saveSlip, type SlipFields } from '#sanxuat/lytam/slips'

// ---- the book

const codesOf = ({ rows = [] }: ExportSlip) =>
  [...new Set(rows.flatMap(({ loId }) => (loId ? (loById(loId)?.code ?? '?') : [])))].join(', ')

/**
 * The cell and the column total of the book both take their weight from here, so a slip without
 * rows counts as an empty list in both.
 */
const kgOf = ({ rows = [] }: ExportSlip) => sum(rows.map(({ kg }) => kg))

const columns: PlainColumn<ExportSlip>[] = [
  { label: 'Số phiếu', show: ({ so: number }) => html`<b>${number}</b>` },
  { label: 'Ngày', phone: 'bare', show: ({ ngay }) => showDay(ngay) },
  { label: 'Chỉ thị GH', show: ({ chiThi }) => chiThi },
  { label: 'Khách hàng', long: true, phone: 'bare', show: ({ khachHang }) => khachHang },
  { label: 'Lô', show: codesOf },
  { label: 'Số xe', number: true, show: ({ rows }) => rows?.length ?? 0 },
  {
    label: 'KL tươi (kg)',
    number: true,
    phone: 'first',
    // Only the cell goes through showRounded. The column total is given kgOf itself, so it adds
    // the unrounded weights and need not equal the sum of the figures on screen.
    show: (slip) => html`<b>${showRounded(kgOf(slip))}</b>`,
    sum: kgOf,
  },
  {
    label: '',
    end: true,
    show: ({ id }) => [
      printButton('inXuat', '🖨', { mini: true, args: [id], title: 'In phiếu' }),
      rowButtons('Xuat', id),
    ],
  },
]

/**
 * The month is the first seven characters of the chosen day: "2026-12-05" gives "2026-12", and a
 * slip belongs to it when its own day starts with that. Whatever notKnown('slips') returns, unless
 * null or undefined, takes the place of both the table and the empty-month notice.
 */
export function view() {
  const month = TabLyTam._ngay.slice(0, 7)
  const slips = TabLyTam._xuat.filter(({ ngay }) => ngay.startsWith(month))
  // This counts the slips of all months, but it is read only when the chosen month has none, so by
  // then each one counted does lie in another month.
  const others = TabLyTam._xuat.length
  return html`${bookHeading(
    '🚚 Phiếu kiểm tra xuất hàng latex',
    'Phụ lục 3h',
    addButton(() => moXuat(), '+ Lập phiếu xuất'),
  )}
  ${usageNote(
    html`<p class="text-secondary m-0">
      Kiểm tra bao bì trước khi nạp (vật lạ, mùi, lỗ thủng, cách nhiệt, khóa – van). Phuy 220 lít ≈ 200–205 kg; Flexibag
      23.000 lít ≈ 20.000–21.500 kg; bồn 23.000–40.000 lít ≈ 20.000–37.000 kg. Mỗi container lấy 1 mẫu tham chiếu 1 lít,
      lưu 6 tháng.
    </p>`,
  )}
  ${
    notKnown('slips') ??
    (slips.length
      ? html`<div class="card">${table({ columns, rows: slips, count: 'phiếu' })}</div>`
      : noRows(
          `Tháng ${showDay(TabLyTam._ngay).slice(3)} chưa có phiếu xuất hàng.${
            others ? ` (Có ${others} phiếu ở các tháng khác — đổi ngày ở trên để xem.)` : ''
          }`,
        ))
  }`
}

// ---- a slip

/** Kilograms stay as they are typed until somebody reckons with them. */
type Draft = Omit<SlipRow, 'kg'> & { kg: string }
/** The rows of the open dialog, the slip that it shows ('' for a new one), and what was answered with yes there. */
const draft = { id: '', rows: [] as Draft[], sure: '' }

/** The rows that differ from those which the form first showed, and those that are out. */
function rowsTyped(first: readonly Draft[]) {
  // Rows are compared as JSON text, so an added row, which has no earlier text, counts as changed.
  // So does a row where a field that was absent has been typed and cleared again: it now holds ''
  // instead of nothing.
  const before = new Map(first.map((row) => [row.id, JSON.stringify(row)]))
  return {
    rows: draft.rows.filter((row) => before.get(row.id) !== JSON.stringify(row)),
    out: first.flatMap(({ id }) => (draft.rows.some((row) => row.id === id) ? [] : id)),
  }
}
/**
 * Puts back what rowsTyped returned, on top of the rows that the form shows now. With a and b on
 * screen, b changed, c added and a removed, all three ids are taken out, then b and c are
 * appended. Untouched rows keep their place ahead of the restored ones, except those with neither
 * lot nor weight: the blank row of a fresh form disappears that way.
 */
function putRows({ rows, out }: ReturnType<typeof rowsTyped>) {
  const gone = new Set([...out, ...rows.map(({ id }) => id)])
  draft.rows = [...draft.rows.filter(({ id, loId, kg }) => !gone.has(id) && (loId || kg)), ...rows]
}

/**
 * Each row needs an id of its own from the start: drawing, removing and restoring all tell rows
 * apart by it, never by position.
 */
const emptyRow = (): Draft => ({ id: newCode('d'), baoBi: 'flexi', kg: '' })
/**
 * Both the check on screen and the saving read the rows through here. The numbers go into copies,
 * so the draft keeps the text just as it was typed.
 */
const rowsNow = (): SlipRow[] => draft.rows.map((row) => ({ ...row, kg: toNumber(row.kg, true) }))

function addRow() {
  draft.rows.push(emptyRow())
  redraw()
}
/**
 * The last row may go too. The form then stands without rows, and luuXuat refuses to save it.
 */
function removeRow(id: string) {
  draft.rows = draft.rows.filter((row) => row.id !== id)
  redraw()
}
/**
 * Makes the handler for one field of one row. It writes straight into the object that draft.rows
 * holds, and the redraw then brings the lot labels and the verdict up to date with each keystroke
 * or choice.
 */
const takeField =
  (row: Draft, field: 'soXe' | 'loId' | 'kg' | 'baoBi' | 'moTa' | 'mau') =>
  ({ target }: Event) => {
    row[field] = (target as HTMLInputElement).value
    redraw()
  }

/** Full and shipping lots, and those that a row names already. */
function lotChoices() {
  // A slip may name a lot whose status is neither of the two offered. Without this set that lot
  // would be missing from the list, and its row could not show what it refers to.
  const chosen = new Set(draft.rows.map(({ loId }) => loId))
  return TabLyTam._lots
    .filter(({ id, status }) => status === 'day' || status === 'xuat' || chosen.has(id))
    .map((lot) => {
      // The gate is asked about this slip and the delivery order as typed at this moment, so a
      // label can change while the form is open. A lot that does not pass is marked but can still
      // be chosen; the refusal comes from checkRows.
      const { ok, con } = gateOf(lot, draft.id, textIn('x_chiThi'))
      const label = `Bồn ${lot.bon} · lô ${lot.code} · ${lot.loai} · tồn ${fmtKg(con)} kg${ok ? '' : ' ⛔'}`
      return { value: lot.id, label }
    })
}
/** Deliveries whose containers wait for their slip. */
const packedFor = () => [
  ...new Set(TabLyTam._lots.flatMap(({ packed = [] }) => packed.flatMap(({ delivery }) => delivery ?? []))),
]
const packings = Object.entries(BAO_BI).map(([value, label]) => ({ value, label }))

/**
 * `live` compares with what the input really holds, not with what was last drawn, because both the
 * user and settleNumber alter it between draws. On leaving a weight, settleNumber may rewrite the
 * text, so the value is read back into the row afterwards; otherwise the draft would keep the
 * older text. The element id ends in the position of the row and shifts when a row above is
 * removed.
 */
const cell = (row: Draft, field: 'soXe' | 'kg' | 'moTa' | 'mau', at: number, label: string, placeholder = '') =>
  html`<input
    class=${field === 'kg' ? 'form-control form-control-sm text-end' : 'form-control form-control-sm'}
    style="min-width:7rem"
    id="x_${field}${at}"
    data-row
    aria-label="${label}, dòng ${at + 1}"
    inputmode=${field === 'kg' ? 'decimal' : nothing}
    placeholder=${placeholder || nothing}
    autocomplete="off"
    .value=${live(row[field] ?? '')}
    @input=${takeField(row, field)}
    @change=${({ target }: Event) => {
      if (field !== 'kg') return
      settleNumber(target as HTMLInputElement, { amount: true, ...bounds(SLIP_ROW_FIELDS, 'kg') })
      row.kg = (target as HTMLInputElement).value
    }}
  />`

/**
 * A row without a packing is shown as 'khac', but that is display only: nothing is written to the
 * row until somebody chooses. New rows start with 'flexi' instead.
 */
const draftLine = (row: Draft, at: number, lots: ReturnType<typeof lotChoices>) =>
  html`<tr>
    <td data-label="Số xe">${cell(row, 'soXe', at, 'Số xe')}</td>
    <td>
      <select
        class="form-select form-select-sm"
        style="min-width:15rem"
        id="x_lo${at}"
        data-row
        aria-label="Lô, dòng ${at + 1}"
        @change=${takeField(row, 'loId')}
      >
        ${choices(lots, row.loId ?? '', '— chọn lô —')}
      </select>
    </td>
    <td data-label="KL tươi (kg)">${cell(row, 'kg', at, 'Khối lượng tươi')}</td>
    <td>
      <select
        class="form-select form-select-sm"
        style="min-width:7rem"
        aria-label="Bao bì, dòng ${at + 1}"
        @change=${takeField(row, 'baoBi')}
      >
        ${choices(packings, row.baoBi ?? 'khac')}
      </select>
    </td>
    <td>${cell(row, 'moTa', at, 'Mô tả chi tiết', 'số phuy, số seal, container…')}</td>
    <td>${cell(row, 'mau', at, 'Mẫu tham chiếu', 'mã mẫu 1 lít')}</td>
    <td>
      <button
        type="button"
        class="btn btn-link"
        title="Bỏ dòng"
        aria-label="Bỏ dòng ${at + 1}"
        @click=${() => removeRow(row.id)}
      >
        ×
      </button>
    </td>
  </tr>`

/** Whether the rows may leave as they stand. */
function verdictView() {
  // Makes the same check as luuXuat, on all rows, blank ones included. Here every complaint is
  // listed, while saving stops at the first one.
  const { loi, tong } = checkRows(rowsNow(), loById, draft.id, textIn('x_chiThi'))
  return html`<p class="m-0 ${loi.length ? 'text-danger' : 'text-success'}" id="xChk" role="status">
    ${loi.length ? `⛔ ${loi.join(' · ')}` : '✓ Hợp lệ'} · Tổng <b>${fmtKg(tong)}</b> kg
  </p>`
}

function rowsView() {
  // Built once for each draw and shared by all rows, since every label needs its own call of
  // gateOf.
  const lots = lotChoices()
  return html`<div class="col-12 d-grid gap-2" style="grid-template-columns:minmax(0,1fr)">
    <h3 class="h6 mt-3 mb-0">Chi tiết từng xe / container</h3>
    <div class="k-scroll">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            <th>Số xe</th>
            <th>Lô</th>
            <th class="k-num">KL tươi (kg)</th>
            <th>Bao bì</th>
            <th>Mô tả chi tiết</th>
            <th>Mẫu tham chiếu</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${repeat(
            draft.rows,
            ({ id }) => id,
            (row, at) => draftLine(row, at, lots),
          )}
        </tbody>
      </table>
    </div>
    <div><button type="button" class="btn btn-outline-secondary" @click=${addRow}>+ Thêm xe</button></div>
    <div><span class="form-label">Kiểm tra</span>${verdictView()}</div>
  </div>`
}

const lost = lostRows<ExportSlip>(EXPORT_SLIPS)

/** "XH2612-03": one more than the month has slips, or the next that none of them bears. */
function nextNumber(day: string) {
  const month = TabLyTam._xuat.filter(({ ngay }) => ngay.startsWith(day.slice(0, 7)))
  // Numbers can be typed by hand, so those of all months are compared, along with those of the
  // lost rows.
  const numbers = new Set([...TabLyTam._xuat, ...lost].map(({ so: number }) => number))
  // For a day in December 2026 with two slips in that month, the search starts at 3 and tries
  // "XH2612-03", then "XH2612-04" if that is taken. Gaps are not filled: with 01 and 03 in use the
  // count is two, 03 is taken, and 04 is the result. From 100 on the number simply grows to three
  // digits.
  for (let next = month.length + 1; ; next++) {
    const number = `XH${day.slice(2, 7).replace('-', '')}-${String(next).padStart(2, '0')}`
    if (!numbers.has(number)) return number
  }
}

/**
 * Opens the form for a new slip, or for the one with this id. An id that no loaded slip bears ends
 * quietly, before the draft of the dialog is touched.
 */
export function moXuat(id = '') {
  if (!mayOrRefuse(id ? 'edit' : 'create', 'xuat')) return
  const shown = TabLyTam._xuat.find((slip) => slip.id === id)
  if (id && !shown) return
  const day = TabLyTam._ngay
  const rows = (shown?.rows ?? []).map((row) => ({ ...row, kg: typedNumber(row.kg, { amount: true }) }))
  const first = rows.length ? rows : [emptyRow()]
  // The rows are copied because takeField changes them in place. If `first` and the draft shared
  // their objects, rowsTyped would compare each row with itself and find nothing typed. Emptying
  // `sure` makes every opening ask its question afresh.
  Object.assign(draft, { id, rows: first.map((row) => ({ ...row })), sure: '' })
  const body = () => [
    // The slips may still be on their way, and colleagues write some meanwhile.
    formCell('x_so', 'Số phiếu', shown?.so ?? nextNumber(valueIn('x_ngay') || day)),
    formCell('x_ngay', 'Ngày xuất', shown?.ngay ?? day, { type: 'date', ...bounds(SLIP_FIELDS, 'ngay') }),
    formCell('x_chiThi', 'Theo chỉ thị giao hàng số', shown?.chiThi, { list: 'xChiThiGoiY' }),
    html`<datalist id="xChiThiGoiY">${suggestions(packedFor())}</datalist>`,
    formCell('x_khach', 'Chuẩn bị cho khách hàng', shown?.khachHang, { wide: true }),
    formCell('x_hanGio', 'Hoàn tất trước (giờ)', shown?.hanGio, { type: 'time' }),
    formCell('x_hanNgay', 'ngày', shown?.hanNgay, { type: 'date', ...bounds(SLIP_FIELDS, 'hanNgay') }),
    formCell('x_congNhan', 'Công nhân thực hiện', shown?.congNhan, { wide: true }),
    formCell('x_kyMaHieu', 'Nội dung ký mã hiệu (nếu có)', shown?.kyMaHieu, { type: 'textarea', wide: true }),
    rowsView(),
  ]
  // `shown` is the slip as it was on opening, and saving gets that same object to compare with.
  // The body is passed as a function, so the suggested number and the rows are worked out anew
  // when it is called.
  moModal(`${id ? 'Sửa' : 'Lập'} phiếu kiểm tra xuất hàng latex`, body, {
    save: () => luuXuat(id, shown),
    size: 'xl',
    failed: 'Lỗi lưu phiếu: ',
    kept: `xuat/${id}`,
    rows: { read: () => rowsTyped(first), restore: putRows },
  })
}

/**
 * The steps go from hard to soft: permission, required fields and faults of the rows refuse
 * outright, then come the questions that can be answered with yes, and only then is anything
 * written. Each refusal or "no" leaves before saveSlip.
 */
async function luuXuat(id = '', shown?: ExportSlip) {
  if (!mayOrRefuse(id ? 'edit' : 'create', 'xuat')) return false
  const fields: SlipFields = {
    so: codeIn(SLIP_FIELDS, 'so', valueIn('x_so'), shown?.so),
    ngay: valueIn('x_ngay'),
    chiThi: textIn('x_chiThi'),
    khachHang: textIn('x_khach'),
    hanGio: gioChuan(valueIn('x_hanGio')) || null,
    hanNgay: textIn('x_hanNgay'),
    congNhan: textIn('x_congNhan'),
    kyMaHieu: textIn('x_kyMaHieu'),
  }
  if (!fields.so || !fields.ngay) return refuse('Nhập số phiếu và ngày xuất')
  const rows = rowsNow().filter(isFilled)
  if (!rows.length) return refuse('Phiếu chưa có dòng xuất nào')
  // The check gets all rows, not the filtered ones that are saved, so it also sees those that
  // isFilled leaves out.
  const { loi, theoLo } = checkRows(rowsNow(), loById, id, fields.chiThi)
  if (loi[0]) return refuse(loi[0])
  // Days are compared as `YYYY-MM-DD` text, which sorts by date: "2026-12-04" is before
  // "2026-12-05". An empty first day blocks nothing, as no text is smaller than ''.
  const unborn = [...theoLo.keys()].map(loById).find((lot) => lot && fields.ngay < firstDayOf(lot))
  // A slip that already bore this day may keep it, so its other fields can still be corrected.
  if (unborn && fields.ngay !== shown?.ngay)
    return refuse(
      `Ngày xuất ${showDay(fields.ngay)} trước ngày lô ${unborn.code} bắt đầu nạp (${showDay(firstDayOf(unborn))})`,
    )
  // Lots that already carry a shipment under this slip's id are passed over: editing the slip does
  // not ask about them again.
  const partly = [...theoLo.keys()].flatMap((lot) => {
    const { lo, thieu } = gateOf(loById(lot), id, fields.chiThi)
    return lo && thieu.length && !lo.xuat?.[id] ? `Lô ${lo.code} từ lần nạp cuối chưa kiểm ${thieu.join(', ')}` : []
  })
  const question = `${partly.join('. ')}. TCVN 6314:2013 cần đủ các chỉ tiêu này. Vẫn lập phiếu xuất?`
  // The question itself serves as the key to the answer. Saving again with the same lots and the
  // same missing indicators does not ask twice, but another lot or indicator changes the text and
  // so asks anew.
  if (partly.length && draft.sure !== question) {
    if (!(await ask({ title: question, yes: 'Vẫn xuất', no: 'Để kiểm đủ' }))) return false
    draft.sure = question
  }
  const doubts = [
    ...slipDoubts({ id, ngay: fields.ngay, rows }, TabLyTam._xuat, loById, shown),
    ...backBeside(id, rows, TabLyTam._lots),
  ]
  if (!(await askOnce(doubts, draft.rows))) return false
  const lots = await saveSlip(id, fields, rows, shown)
  saySaved(!!lots, `Đã lưu phiếu ${fields.so}`)
  // The absolute value lets a remainder slightly below zero count as empty, like one slightly
  // above. Lots that are already finished get no reminder, and without a result from saveSlip
  // there is nothing to go through.
  for (const lot of lots ?? [])
    if (lot.status !== 'het' && Math.abs(tonLo(lot).ton) <= TOLERANCE)
      showToast(
        `Lô ${lot.code} đã xuất hết — vào Bồn tồn trữ bấm "Kết thúc lô" để giải phóng bồn ${lot.bon}`,
        'success',
      )
  return true
}

async function xoaXuat(id: string) {
  const slip = TabLyTam._xuat.find((one) => one.id === id)
  if (!slip || !mayOrRefuse('delete', 'xuat')) return
  // The empty list stands for the slip's rows after removal, so backBeside judges the lots as if
  // this slip shipped nothing. What it returns is added to the question, and removeSlip is handed
  // over as a callback for askAndRemove to run.
  const question = [`Xoá phiếu xuất ${slip.so}? Tồn các lô sẽ được cộng lại.`, ...backBeside(id, [], TabLyTam._lots)]
  await askAndRemove(question.join(' '), () => removeSlip(slip), { done: 'Đã xoá phiếu' })
}

addToWorkbook({ moXuat, luuXuat, xoaXuat })
