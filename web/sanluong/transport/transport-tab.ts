// "Vận chuyển mủ theo xe": what each team's vehicles carried in a month, and to which factory.
import { areas } from '#records/factories'
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import {
  addUpKg,
  type CarriedKg,
  type TeamVehicles,
  type Vehicle,
  type VehicleDay,
} from '#sanluong/transport/core/transport-rules'
import { SanluongVanChuyen, transportTab } from './transport'
import { showShortDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'

/**
 * An amount that `round` turns into 0 is handed on as null, not as 0. The totals in `cells` add
 * `|| 0` for when no text comes back.
 */
const kg = (value: number) => showNumber(round(value) || null, 0)

// ---- columns

interface Place {
  /**
   * The field that the column shows; `cells` and `total` read the amount through it.
   */
  key: keyof CarriedKg
  label: string
}
const LATEX: Place[] = [
  { key: 'bMn', label: areas.A01 },
  { key: 'lMn', label: 'Ly Tâm' },
  { key: 'pMn', label: areas.A02 },
]
/**
 * Kept apart from LATEX because its column comes and goes with `hasUnallocated`, while its kg
 * count in the latex total either way.
 */
const IN_NO_TANK: Place = { key: 'uMn', label: 'Chưa vào hồ' }
const MIXED: Place[] = [
  { key: 'bMt', label: areas.A01 },
  { key: 'pMt', label: areas.A02 },
]
/**
 * Head, cells and `columns` all ask here at each drawing, so their widths agree. The flag covers
 * team vehicles and others together, so both tables have the same columns.
 */
const latexPlaces = () => (transportTab.summary?.hasUnallocated ? [...LATEX, IN_NO_TANK] : LATEX)
/**
 * The 4 are the name, the two subtotals and the grand total: 3 + 2 + 4 = 9 columns, or 10 when
 * latex in no tank is shown.
 */
const columns = () => latexPlaces().length + MIXED.length + 4

const total = (carried: CarriedKg, places: readonly Place[]) => places.reduce((sum, { key }) => sum + carried[key], 0)

/**
 * The figures of a day, a vehicle, a team or a whole table. The latex total takes in `uMn` even
 * when its column is hidden: 1200 to A1, 300 to the centrifuge and 0.4 in no tank add up to
 * 1500.4, not 1500.
 */
function cells(carried: CarriedKg) {
  const [latex, mixed] = [total(carried, [...LATEX, IN_NO_TANK]), total(carried, MIXED)]
  return html`${latexPlaces().map(
      ({ key }) =>
        html`<td class=${key === 'uMn' ? 'k-num k-off text-danger' : 'k-num k-off'}>${kg(carried[key])}</td>`,
    )}
    <td class="k-num" data-label="Mủ nước"><strong>${kg(latex) || 0}</strong></td>
    ${MIXED.map(({ key }) => html`<td class="k-num k-off">${kg(carried[key])}</td>`)}
    <td class="k-num" data-label="Mủ tạp"><strong>${kg(mixed) || 0}</strong></td>
    <td class="k-num k-lead" data-label="kg"><strong>${kg(latex + mixed)}</strong></td>`
}

/**
 * Each colspan has one more for its "Cộng" column, normally 3 + 1 and 2 + 1. The first and last
 * headings span both rows, so the second row leaves them out.
 */
const head = () =>
  html`<thead>
    <tr>
      <th rowspan="2">Đội · xe</th>
      <th colspan=${latexPlaces().length + 1} class="text-center">Mủ nước (kg tươi)</th>
      <th colspan=${MIXED.length + 1} class="text-center">Mủ tạp (kg tươi)</th>
      <th rowspan="2" class="k-num">Tổng (kg)</th>
    </tr>
    <tr>
      ${latexPlaces().map(({ label }) => html`<th class="k-num">${label}</th>`)}
      <th class="k-num">Cộng</th>
      ${MIXED.map(({ label }) => html`<th class="k-num">${label}</th>`)}
      <th class="k-num" style="padding-right:.6rem">Cộng</th>
    </tr>
  </thead>`

// ---- rows

const dayRow = (day: VehicleDay) =>
  html`<tr class="text-secondary">
    <td class="ps-4" style="min-width:9rem;white-space:normal">
      ${showShortDay(day.ngay)} <small>phiếu ${day.tickets.join(', ')}</small>
    </td>
    ${cells(day)}
  </tr>`

/**
 * The key tells in `transportTab.open` whether the days are shown, so it must be unique over both
 * tables. A finished load replaces that set, which closes the rows again.
 */
function vehicleRow(vehicle: Vehicle, key: string, label: unknown = vehicle.plate) {
  const open = transportTab.open.has(key)
  const turn = () => {
    // `delete` tells whether the key was there: true means the row was open and is now closed,
    // false that it has to be opened.
    if (!transportTab.open.delete(key)) transportTab.open.add(key)
    redraw()
  }
  return html`<tr>
      <td>
        <button type="button" class="btn btn-link text-start" aria-expanded=${open} @click=${turn}>
          ${open ? '▾' : '▸'} ${label}
        </button>
        <small class="text-secondary">${vehicle.days.length} ngày</small>
      </td>
      ${cells(vehicle)}
    </tr>
    ${open ? vehicle.days.map(dayRow) : nothing}`
}

/**
 * The team's own row is summed from its vehicles at each drawing. The key holds the team too, as
 * one plate can have carried for two teams in a month and then has a row under each.
 */
const groupRows = ({ key, name, vehicles }: TeamVehicles) =>
  html`<tr class="table-active">
      <td><strong>${name}</strong></td>
      ${cells(addUpKg(vehicles))}
    </tr>
    ${vehicles.map((vehicle) => vehicleRow(vehicle, `${key}|${vehicle.plate}`))}`

/**
 * Without a sum the table has no foot; `content` uses that for a month with no team vehicles.
 */
const table = (body: unknown, sum: CarriedKg | undefined, id: string) =>
  html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led" id=${id}>
        ${head()}
        <tbody>
          ${body}
        </tbody>
        ${
          sum
            ? html`<tfoot>
                <tr>
                  <td>TỔNG CỘNG</td>
                  ${cells(sum)}
                </tr>
              </tfoot>`
            : nothing
        }
      </table>
    </div>
  </div>`

// ---- what the figures leave open

function notes() {
  // Only `content` calls this, after it has made sure that there is a summary.
  const { lostKg, lostCount, noPlate, noArea, unallocated } = transportTab.summary!
  // Days are compared as text, which for year-month-day is their order in time.
  const days = Object.entries(unallocated).sort(([a], [b]) => (a < b ? -1 : 1))
  // A count of 0 stands in the list as 0 and is filtered out, so a note appears only when it has
  // something to tell.
  const lines = [
    lostCount &&
      html`⚠ ${lostCount} lượt đổ hồ (${kg(lostKg)} kg) không tìm thấy phiếu cân cùng ngày, cùng xe: chưa tính vào bảng.`,
    days.length &&
      html`⚠ Mủ nước của xe đội chưa vào hồ nào:
      ${days.map(([day, amount]) => `${showShortDay(day)} ${kg(amount)} kg`).join(' · ')}.`,
    noPlate && html`${noPlate} phiếu cân không có số xe: xem ở danh sách xe khác.`,
    noArea && html`${noArea} phiếu cân không ghi khu vực nhận: tính như khu vực ${areas.A01}.`,
  ].filter(Boolean)
  return lines.length
    ? html`<ul class="m-0 ps-4">
        ${lines.map((line) => html`<li>${line}</li>`)}
      </ul>`
    : nothing
}

function content() {
  // The problem is looked at first: a failed load also empties the summary, and the skeleton would
  // otherwise hide the message. While another month is loading, the former summary stays on screen
  // under its own title.
  const { summary, problem, title } = transportTab
  if (problem) return html`<div class="alert alert-danger m-0" role="alert">${problem}</div>`
  if (!summary) return html`<div class="card">${skeleton()}</div>`
  const { groups, others } = summary
  const none = html`<tr>
    <td colspan=${columns()} class="text-center py-4">Tháng này chưa có phiếu cân nào của xe đội.</td>
  </tr>`
  // The foot of the first table adds up team vehicles only; the others have their own table and
  // sum, and tickets without a plate are among them. The "+" keeps their keys apart from those of
  // the first table.
  return html`<h2 class="h5 m-0 text-center" id="vcxeTieuDe">${title}</h2>
    ${table(
      groups.length ? groups.map(groupRows) : none,
      groups.length ? addUpKg(groups.flatMap(({ vehicles }) => vehicles)) : undefined,
      'vcxeBang',
    )}
    ${notes()}
    ${
      others.length
        ? html`<h3 class="h6 mt-2 mb-0">Xe khác (không phải xe đội)</h3>
            ${table(
              others.map((vehicle) =>
                vehicleRow(vehicle, `+${vehicle.team}|${vehicle.plate}`, `${vehicle.plate} · ${vehicle.team}`),
              ),
              addUpKg(others),
              'vcxeKhac',
            )}`
        : nothing
    }`
}

export const open = () => SanluongVanChuyen.init()

/**
 * The month must be set before `load`, which reads it from `transportTab`. Choosing a month may
 * show figures kept for up to ten minutes; the button passes true and so reads them again.
 */
export const view = () =>
  html`<div class="k-bar align-items-end">
      ${selectField(
        'vcxeThang',
        'Tháng',
        choices(SanluongVanChuyen.monthOptions().options, transportTab.month),
        (value) => {
          transportTab.month = value
          void SanluongVanChuyen.load()
        },
      )}
      ${busyButton('🔄 Tải lại', () => SanluongVanChuyen.load(true), { look: 'btn btn-outline-secondary', busy: 'Đang tải…' })}
      <span class="pb-2 text-secondary" role="status" id="vcxeInfo">${transportTab.info}</span>
    </div>
    ${drawLater(content)}`
