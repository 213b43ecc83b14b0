// The list of trucks of a day as the factory recorded them, with its columns; each with a check of the garden lots that its latex came from.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { keptOverReload } from '#components/page/place'
import { empty, failure, skeleton } from '#components/screens'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { readerOf } from '#components/tables/reading'
import { codeOfHandover, type Truck, type TruckList } from '#eudr/trucks/core/truck-days'
import { EudrFactories } from '#eudr/factories'
import { EudrSanLuongXe, tracedTrucks } from './trucks'
import { addDays, followCurrent, showDay, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'

const state = { day: '', loading: false, problem: '' }
const read = readerOf(state)
export function turnTo(day: string) {
  // Set before the read starts, so that the page already names the new day while its trucks are on
  // their way.
  state.day = day
  return read(async () => {
    // Reads only a day that has no rows yet; one that was found empty is therefore read again at
    // each visit.
    await EudrSanLuongXe.ensureDate(day)
  })
}

const follow = followCurrent(today)
export const open = () => turnTo(follow(state.day || today()))

/**
 * The dash needs both weights to be 0: fresh latex without a dry weight still shows the pair.
 */
const both = (fresh: number, dry: number) =>
  fresh || dry ? html`${showNumber(fresh)} <small class="text-secondary">/ ${showNumber(dry)}</small>` : '—'

const coagulum = () => EudrFactories.material(modules.getEudrFactory?.() ?? '') === 'TAP'

/** Trucks of the day that count for nothing. */
let leftOut: ReadonlySet<Truck> = new Set()

/**
 * The name falls back from the weighbridge's vehicle to the hand-over's code, then to a fixed
 * text. A truck left out gets no button for lots: bought latex has none, and showPlots looks ids
 * up in a list where small purchases stand merged under another id.
 */
const truckCell = (truck: Truck) => {
  const isOut = leftOut.has(truck)
  return html`<strong>${truck.soXe || codeOfHandover(truck) || '(không số xe)'}</strong>${
      truck._tripNo ? ` · chuyến ${truck._tripNo}` : ''
    }
    ${
      isOut
        ? html`<span class="k-st bad">⚠ đã loại</span>`
        : truck._noCanSL
          ? html`<span class="k-st warn" title="Có biển số nhưng chưa có phiếu Cân Sản Lượng"
              >⚠ chưa có phiếu cân SL</span
            >`
          : nothing
    }
    ${isOut ? nothing : busyButton('🔍 Lô', () => EudrSanLuongXe.showPlots(truck.id), { look: 'btn btn-link', busy: '🔍' })}`
}

const columns: PlainColumn<Truck>[] = [
  { label: 'Ngày', phone: 'none', show: ({ ngay }) => showDay(ngay) },
  { label: 'Xe', phone: 'name', show: truckCell },
  { label: 'Đội', phone: 'bare', show: ({ donVi }) => donVi },
]
const ofCoagulum: PlainColumn<Truck>[] = [
  { label: 'Mủ chén (tươi / khô)', number: true, show: ({ muChen, qkMuChen }) => both(muChen, qkMuChen) },
  { label: 'Mủ dây (tươi / khô)', number: true, show: ({ muDay, qkMuDay }) => both(muDay, qkMuDay) },
  { label: 'Mủ đông (tươi / khô)', number: true, show: ({ muDong, qkMuDong }) => both(muDong, qkMuDong) },
  {
    label: 'Quy khô (kg)',
    number: true,
    phone: 'first',
    // Rounded because sums of fractions drift: 0.1 + 0.2 gives 0.30000000000000004, which becomes
    // 0.3.
    show: ({ qkMuChen, qkMuDay, qkMuDong }) =>
      html`<strong>${showNumber(round(qkMuChen + qkMuDay + qkMuDong, 2))}</strong>`,
  },
]
/**
 * A DRC of 0 shows as a dash, since readTruck also makes 0 of a missing one.
 */
const ofLatex: PlainColumn<Truck>[] = [
  { label: 'Mủ nước (kg)', number: true, show: ({ muNuoc }) => showNumber(muNuoc) },
  { label: 'DRC %', number: true, show: ({ drc }) => (drc ? showNumber(drc, 1) : '—') },
  {
    label: 'Quy khô (kg)',
    number: true,
    phone: 'first',
    show: ({ qkMuNuoc }) => html`<strong>${showNumber(qkMuNuoc)}</strong>`,
  },
]

/**
 * The order of the checks matters: a failed read comes before "no trucks", which would otherwise
 * be claimed of a day that nobody could read. Trucks left out count as something to show, so a day
 * that has only these still gets its table.
 */
function list({ rows, excluded }: TruckList) {
  const { day, loading, problem } = state
  if (problem) return failure('Không tải được xe của ngày này.', 'Kiểm tra mạng rồi thử lại.', () => void turnTo(day))
  if (!loading && !rows.length && !excluded.length)
    return empty(
      `Chưa có xe nào ngày ${showDay(day)}.`,
      button('← Xem ngày trước', () => turnTo(addDays(day, -1))),
      '🚛',
    )
  // With nothing to show, this is reached only while loading; trucks that are already there stay
  // visible during a new read.
  if (!rows.length && !excluded.length) return skeleton(`Đang nạp xe ngày ${showDay(day)}…`)
  return table({
    columns: [...columns, ...(coagulum() ? ofCoagulum : ofLatex)],
    rows: [...rows, ...excluded],
    key: ({ id }) => id,
    // Compares objects, not ids: rows and leftOut must come from the same TruckList.
    rowClass: (truck) => (leftOut.has(truck) ? 'table-danger' : ''),
    bodyId: 'slxeBody',
  })
}

export function view() {
  const { day, loading, problem } = state
  const found = tracedTrucks(day)
  // Must be filled before list draws the cells. Each call of tracedTrucks builds new Truck
  // objects, so a set kept from the last drawing would match none of them, and no row would be
  // marked.
  leftOut = new Set(found.excluded)
  return html`<div class="k-bar align-items-center mb-2">
      <span
        >${dateField(keptOverReload({ id: 'slxeDate', label: 'Ngày', value: day, change: (date) => void turnTo(date || today()) }))}</span
      >
      <span class="text-secondary" role="status">${found.rows.length || (loading || problem ? '–' : 0)} xe</span>
    </div>
    <div class="card">${list(found)}</div>`
}
