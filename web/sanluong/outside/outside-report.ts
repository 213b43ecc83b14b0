// The month of the outside gardens on the screen and as an Excel file. The contractor is paid on the factory's dry weight.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { HANDOVERS, type Handover } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { WEIGHINGS, type Weighing } from '#records/weighings'
import {
  daysUntil,
  weightDifference,
  gardenMonths,
  judgeDifference,
  totalGardenKg,
  type DayRecords,
  type GardenDay,
  type GardenKg,
  type GardenMonth,
} from '#sanluong/outside/core/outside-month'
import { formerHolders, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import { showDay, thisMonth, today, thisYear } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { round, showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { loadRegister, gardenRegister } from './outside-state'

/**
 * The result of one reading, used for both the table and the Excel file. Here `declared` says
 * whether the register held a garden at all and only picks the wording when there are no groups;
 * each group carries a `declared` of its own.
 */
interface MonthData {
  month: string
  /** Days that were read, and records. */
  days: number
  records: number
  groups: GardenMonth[]
  declared: boolean
}

const MAX_AGE_MS = 2 * 60_000
/**
 * Days read at the same time. A day takes two queries plus one for each 30 codes, so 45 codes make
 * four queries a day and 16 in one batch.
 */
const BATCH_SIZE = 4
/** Values that one membership filter takes. */
const MOST_CODES = 30

/**
 * Shared by the selects, the table and the export. `month` is what the selects show, while
 * `data.month` is the month that was really read; the export goes by the latter.
 */
const state = {
  month: '',
  reading: false,
  problem: '',
  data: undefined as MonthData | undefined,
}
/**
 * Finished months by month key. `gardens` is the very array that the month was grouped with, and
 * is compared by identity.
 */
const kept = new Map<string, { at: number; gardens: unknown; data: MonthData }>()

// ---- reading

async function readDay(day: string, codes: readonly string[]): Promise<DayRecords> {
  // Cuts the codes to fit the membership filter: 65 codes give parts of 30, 30 and 5. Without
  // codes there are no parts and so no handover query, which matters because Firestore refuses an
  // `in` filter with an empty list.
  const parts = Array.from({ length: Math.ceil(codes.length / MOST_CODES) }, (_, part) =>
    codes.slice(part * MOST_CODES, (part + 1) * MOST_CODES),
  )
  // The first two results are the weighings and the harvest; what follows is one snapshot per
  // part. A handover cannot come back twice, since the codes are unique and each document has one
  // `ma_vuon`.
  const [weighings, harvest, ...handovers] = await Promise.all([
    readMany<Weighing>(collection(db, WEIGHINGS), [
      ['ngay', '==', day],
      ['nguon', '==', 'vuonngoai'],
    ]),
    readMany<HarvestRecord>(collection(db, HARVEST), [
      ['importDate', '==', day],
      ['source', '==', 'WEX'],
    ]),
    ...parts.map((part) =>
      getDocsFromServer(query(collection(db, HANDOVERS), where('ngay', '==', day), where('ma_vuon', 'in', part))),
    ),
  ])
  return {
    ngay: day,
    weighings: weighings.map(({ data }) => data),
    harvest: harvest.map(({ data }) => data),
    handovers: handovers.flatMap(({ docs }) => docs.map((one) => one.data() as Handover)),
  }
}

/** The whole month or nothing: a day that cannot be read fails all. */
async function _taiThang(month: string, gardens: readonly RegisteredGarden[]): Promise<MonthData> {
  // loadRegister makes a new array each time, so a reloaded register makes the kept month useless
  // at once, even within the two minutes. That is needed because the grouping depends on the
  // gardens' codes.
  const known = kept.get(month)
  if (known?.gardens === gardens && Date.now() - known.at < MAX_AGE_MS) return known.data
  // Asks for the code as written, its normalised form and the garden's further WEX codes, as a
  // handover may carry one or the other. The set drops the repeat when normalising changes
  // nothing.
  const codes = [...new Set(gardens.flatMap(({ ma, maWexKhac }) => [ma, normCode(ma), ...maWexKhac]))]
  // With no days the loop below does not run, and the table answers that the month has not come
  // yet.
  const days = daysUntil(month, today())
  const read: DayRecords[] = []
  // Batches run one after another and the days within a batch together: 31 days make seven batches
  // of four and one of three. Promise.all keeps the order of its input, so `read` stays in the
  // order of `days`.
  for (let from = 0; from < days.length; from += BATCH_SIZE)
    read.push(...(await Promise.all(days.slice(from, from + BATCH_SIZE).map((day) => readDay(day, codes)))))
  const data: MonthData = {
    month,
    days: days.length,
    records: read.reduce(
      (sum, { weighings, handovers, harvest }) => sum + weighings.length + handovers.length + harvest.length,
      0,
    ),
    groups: gardenMonths(read, gardens),
    declared: gardens.length > 0,
  }
  // Reached only when every day was read, so a failed or partial month is not kept and the next
  // press reads again.
  kept.set(month, { at: Date.now(), gardens, data })
  return data
}

export async function xemBaoCao() {
  // One reading at a time. The two selects are disabled meanwhile, so the chosen month cannot
  // change under a running reading.
  if (state.reading) return
  const month = state.month || thisMonth()
  // The old data goes before the new reading starts. Otherwise a failure would leave another
  // month's figures in place for the export.
  Object.assign(state, { month, reading: true, data: undefined, problem: '' })
  redraw()
  try {
    // The register may not have been read yet, or its reading may have failed; then it is loaded
    // here, and an error from it ends in the same message as one from the records.
    state.data = await _taiThang(month, gardenRegister.gardens ?? (await loadRegister()))
  } catch (error) {
    // A refusal is looked for in both the error's code and its message, because an error without a
    // code can still name the permission in its text.
    const text = `${(error as { code?: string }).code ?? ''} ${(error as Error).message}`
    const refused = /permission|insufficient/i.test(text)
      ? ' — tài khoản chưa có quyền đọc phiếu cân / phiếu giao / WEX.'
      : ''
    state.problem = `Không đọc được số liệu: ${reasonOf(error)}${refused}`
  }
  // The catch does not throw on, so this runs after success and failure alike. It has to come
  // before the redraw, or the screen would stay at the reading notice.
  state.reading = false
  redraw()
}

// ---- on the screen

const nameOfMonth = (month: string) => `${Number(month.slice(5))}/${month.slice(0, 4)}`
/**
 * Tests the rounded value, so 0.04 kg shows a dash and not 0, while 0.06 shows as 0.1.
 */
const kg = (value: number) => (round(value, 1) ? showNumber(value, 1) : '–')
const looks = { good: 'text-success', doubtful: '', bad: 'text-danger' }

/**
 * A null percentage means that there is nothing to compare, and gives a dash instead of 0 %. The
 * doubtful judgement has no class in `looks`, so its colour comes from the style. The plus is
 * added by hand, for zero too.
 */
function differenceCell(line: GardenKg) {
  const percent = weightDifference(line)
  if (percent === null) return html`<td class="k-num">–</td>`
  const judgement = judgeDifference(percent)
  return html`<td class="k-num ${looks[judgement]}" style=${judgement === 'doubtful' ? 'color:var(--k-warn)' : nothing}>
    ${percent < 0 ? '' : '+'}${showNumber(percent, 1)}%
  </td>`
}
/**
 * Five cells in the order of the table's header. Day rows, garden sums and the month's total all
 * go through here, so the percentage in a sum row is worked out from the summed weights and is no
 * average of the days.
 */
const figures = (line: GardenKg) =>
  html`<td class="k-num">${kg(line.vuon)}</td>
    <td class="k-num">${kg(line.giao)}</td>
    <td class="k-num">${kg(line.tuoi)}</td>
    ${differenceCell(line)}
    <td class="k-num">${kg(line.kho)}</td>`

const titleOf = ({ ma, ten }: GardenMonth) => (ten ? `${ma} – ${ten}` : ma)

/**
 * A code found in the records but not in the register still gets its block, with a warning, so
 * that its weight is not lost from the month. The title spans seven columns: the day, the five
 * figures and the WEX lines.
 */
const group = (garden: GardenMonth) =>
  html`<tr class="table-active">
      <td colspan="7">
        <strong>${titleOf(garden)}</strong>
        ${
          garden.declared
            ? nothing
            : html`<span style="color:var(--k-warn)">⚠ đuôi WEX chưa khai trong danh mục vườn ngoài</span>`
        }
      </td>
    </tr>
    ${garden.days.map(
      (day: GardenDay) =>
        html`<tr>
          <td>${showDay(day.ngay)}</td>
          ${figures(day)}
          <td class="k-wrap">${day.xe.join(', ')}</td>
        </tr>`,
    )}
    <tr class="fw-bold">
      <td>Cộng ${garden.ma}</td>
      ${figures(garden)}
      <td></td>
    </tr>`

function _bangBaoCao({ month, days, records, groups, declared }: MonthData) {
  const period = `tháng ${nameOfMonth(month)}`
  // Tested before the groups, because a month still to come has no groups either and would
  // otherwise be reported as one without records.
  if (!days) return html`<p class="m-0">${period} chưa tới — chọn tháng hiện tại hoặc tháng trước.</p>`
  // The number of records read is given even here, so that the user can tell an empty month from
  // one whose records matched no garden.
  if (!groups.length)
    return html`<p class="m-0">
      Không có số liệu vườn ngoài ${period} (đã đọc ${showNumber(records)} dòng):
      ${declared ? '' : 'chưa khai danh mục vườn ngoài ở bảng trên; '}Zid Oze chưa có phiếu cân nguồn vườn ngoài, chưa
      có phiếu giao xe mang mã vườn, và nhà máy (WEX) không có dòng nào có đuôi mã vườn (vd 1-9A-2-TLL). Vườn ngoài chỉ
      có số khi Zid Oze bản mới đã nhập "1 cục" theo vườn.
    </p>`
  return html`<p class="mb-2">
      Đã đọc ${showNumber(records)} dòng (${days} ngày). Lệch = kg tươi nhà máy so với kg giao xe. Ngày không có số thì
      không hiện.
    </p>
    <div class="k-scroll" style="max-height:70vh">
      <table class="table table-hover k-table" id="vnBaoCaoBang">
        <thead>
          <tr>
            <th>Ngày</th>
            <th class="k-num">Kg nhập tại vườn</th>
            <th class="k-num">Kg giao xe</th>
            <th class="k-num">Kg tươi nhà máy</th>
            <th class="k-num">Lệch</th>
            <th class="k-num">Quy khô nhà máy</th>
            <th>Dòng WEX</th>
          </tr>
        </thead>
        <tbody>
          ${groups.map(group)}
        </tbody>
        <tfoot>
          <tr>
            <td>TỔNG THÁNG</td>
            ${figures(totalGardenKg(groups))}
            <td></td>
          </tr>
        </tfoot>
      </table>
    </div>`
}

function content() {
  // The order matters: a running reading hides the rest, then a problem, then the data. The prompt
  // to choose a month is left for the time before the first reading.
  const { reading, problem, data, month } = state
  if (reading) return html`<p class="m-0" role="status">Đang đọc số liệu tháng ${nameOfMonth(month)}…</p>`
  if (problem) return html`<p class="m-0 text-danger" role="alert">${problem}</p>`
  return data ? _bangBaoCao(data) : html`<p class="m-0">Chọn tháng rồi bấm Xem.</p>`
}

export function reportFrame() {
  // Set on the first drawing, so that the split below has a year and a month to work with.
  state.month ||= thisMonth()
  const [year, month] = state.month.split('-') as [string, string]
  const now = thisYear()
  // Replaces one half of the month and keeps the other: from 2025-03, choosing 07 gives 2025-07.
  // The kept half is the one of the last drawing, so without the redraw a change of year would
  // bring back the month chosen before. Nothing is read until Xem is pressed.
  const choose = (change: (value: string) => string) => (event: Event) => {
    state.month = change((event.target as HTMLSelectElement).value)
    redraw()
  }
  // The values have two digits, since they are put straight into the month key and compared with
  // its second half.
  const months = Array.from({ length: 12 }, (_, at) => ({
    value: String(at + 1).padStart(2, '0'),
    label: `Tháng ${at + 1}`,
  }))
  return html`<div class="card mt-3">
    <h2 class="card-header h5 m-0">📊 Báo cáo tháng — kg nhập tại vườn · kg giao xe · quy khô nhà máy (WEX)</h2>
    <div class="card-body">
      <div class="k-bar align-items-center mb-3">
        <select
          class="form-select w-auto"
          id="vnThang"
          aria-label="Tháng"
          ?disabled=${state.reading}
          @change=${choose((value) => `${year}-${value}`)}
        >
          ${choices(months, month)}
        </select>
        <select
          class="form-select w-auto"
          id="vnNam"
          aria-label="Năm"
          ?disabled=${state.reading}
          @change=${choose((value) => `${value}-${month}`)}
        >
          ${choices(
            [0, 1, 2].map((back) => String(now - back)),
            year,
          )}
        </select>
        ${busyButton('Xem', xemBaoCao, { id: 'vnXem', busy: 'Đang đọc…' })}
        ${busyButton('⬇ Xuất Excel', xuatExcel, {
          id: 'vnXuat',
          look: 'btn btn-outline-secondary',
          busy: 'Đang xuất…',
          disabled: !state.data,
        })}
        <span class="text-secondary"
          >Tiền người cạo tính theo quy khô nhà máy (dòng WEX đuôi = mã vườn, vd 1-9A-2-TLL).</span
        >
      </div>
      ${content()}
    </div>
  </div>`
}

// ---- the file

export async function xuatExcel() {
  // Writes what was read last and reads nothing itself, so the file agrees with the table on the
  // screen even if another month has been chosen since.
  const { data } = state
  if (!data) return showToast('Bấm Xem trước rồi mới xuất Excel.', 'error')
  const { month, groups } = data
  if (!groups.length) return showToast('Tháng này không có số liệu vườn ngoài để xuất.', 'error')
  // Five values in the order of the five figure columns below, rounded to one decimal as on the
  // screen. A missing percentage stays null, so that it is not written as a difference of 0 %.
  const cells = (line: GardenKg) => {
    const percent = weightDifference(line)
    const [vuon, giao, tuoi, kho] = [line.vuon, line.giao, line.tuoi, line.kho].map((value) => round(value, 1))
    return [vuon, giao, tuoi, percent === null ? null : round(percent, 1), kho]
  }
  // Fills the eight columns of a sum row: two blanks for the number and the day, five figures, and
  // a blank for the WEX lines. A change to `cot` must be followed here and in the day rows.
  const sum = (line: GardenKg) => [null, null, ...cells(line), null]
  // Runs on through all gardens: if the first has three days, the second starts at 4.
  let number = 0
  const fresh = 'KG TƯƠI'
  await BaoCaoExcel.xuat({
    tenTep: `Vuon_ngoai_${month}.xlsx`,
    sheet: `VuonNgoai_${month}`,
    huong: 'ngang',
    tieuDe: `BÁO CÁO SẢN LƯỢNG VƯỜN NGOÀI (THANH LÝ / VÀNH ĐAI) — THÁNG ${nameOfMonth(month)}`,
    phuDe: 'Kg nhập tại vườn (Zid Oze) · kg giao xe · kg tươi và quy khô nhà máy (WEX, dòng có đuôi mã vườn)',
    donVi: 'Đơn vị tính: kg',
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày', rong: 11, kieu: 'ma' },
      { nhom: fresh, ten: 'Nhập tại vườn', rong: 12, kieu: 'so1' },
      { nhom: fresh, ten: 'Giao xe', rong: 12, kieu: 'so1' },
      { nhom: fresh, ten: 'Nhà máy cân', rong: 12, kieu: 'so1' },
      { ten: 'Lệch NM / giao', rong: 10, kieu: 'pt' },
      { ten: 'Quy khô nhà máy', rong: 13, kieu: 'so1' },
      { ten: 'Dòng WEX', rong: 26, kieu: 'chu', xuong: true },
    ],
    dong: groups.flatMap((garden) => [
      { cong: `${titleOf(garden)}${garden.declared ? '' : ' (chưa khai danh mục)'}` },
      ...garden.days.map((day) => [++number, showDay(day.ngay), ...cells(day), day.xe.join(', ')]),
      { cong: `Cộng ${garden.ma}`, gia: sum(garden) },
    ]),
    tong: { nhan: `TỔNG THÁNG ${nameOfMonth(month)}`, gia: sum(totalGardenKg(groups)) },
    ghiChu: [
      'Tiền người nhận khoán tính theo cột Quy khô nhà máy. Lệch = (kg tươi nhà máy − kg giao xe) ÷ kg giao xe.',
      ...groups.flatMap(({ ma }) => {
        // Former holders come from the register as it is held now and not from the month's data.
        // An undeclared code finds no garden and adds no note.
        const garden = gardenRegister.gardens?.find((one) => one.ma === ma)
        return garden ? formerHolders(garden).map((former) => `${ma}: ${former}.`) : []
      }),
    ],
    ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
  })
}
