// The list of trucks of a day as the factory recorded them, with its columns; each with a check of the garden lots that its latex came from.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/date-field'
import { busyButton } from '#components/dialog'
import { empty, failure, redraw } from '#components/screens'
import { codeOfHandover, type Truck } from '#eudr/trucks/core/truck-days'
import { EudrFactories } from '#eudr/factories'
import { EudrSanLuongXe, tracedTrucks } from './trucks'
import { addDays, following, showDay, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'

let day = ''
let busy = false
let failed = false

export async function turnTo(date: string) {
  day = date
  busy = true
  failed = false
  redraw()
  try {
    await EudrSanLuongXe.ensureDate(date)
  } catch (error) {
    console.warn('[EUDR] nạp xe theo ngày lỗi:', (error as Error).message)
    failed = true
  }
  busy = false
  redraw()
}

const follow = following(today)
export const open = () => turnTo(follow(day || today()))

const both = (fresh: number, dry: number) =>
  fresh || dry ? html`${showNumber(fresh)} <small class="text-secondary">/ ${showNumber(dry)}</small>` : '—'

const coagulum = () => EudrFactories.material(modules.getEudrFactory?.() ?? '') === 'TAP'

const row = (out: boolean) => (truck: Truck) =>
  html`<tr class=${out ? 'table-danger' : ''}>
    <td>${showDay(truck.ngay)}</td>
    <td>
      <strong>${truck.soXe || codeOfHandover(truck) || '(không số xe)'}</strong>${
        truck._tripNo ? ` · chuyến ${truck._tripNo}` : ''
      }
      ${
        out
          ? html`<span class="k-st bad">⚠ đã loại</span>`
          : truck._noCanSL
            ? html`<span class="k-st warn" title="Có biển số nhưng chưa có phiếu Cân Sản Lượng"
                >⚠ chưa có phiếu cân SL</span
              >`
            : nothing
      }
      ${
        out
          ? nothing
          : busyButton('🔍 Lô', () => EudrSanLuongXe.showPlots(truck.id), { look: 'btn btn-link', busy: '🔍' })
      }
    </td>
    <td class=${out ? 'text-danger' : ''}>${truck.donVi}</td>
    ${
      coagulum()
        ? html`<td class="k-num">${both(truck.muChen, truck.qkMuChen)}</td>
            <td class="k-num">${both(truck.muDay, truck.qkMuDay)}</td>
            <td class="k-num">${both(truck.muDong, truck.qkMuDong)}</td>
            <td class="k-num">
              <strong>${showNumber(round(truck.qkMuChen + truck.qkMuDay + truck.qkMuDong, 2))}</strong>
            </td>`
        : html`<td class="k-num">${showNumber(truck.muNuoc)}</td>
            <td class="k-num">${truck.drc ? showNumber(truck.drc, 1) : '—'}</td>
            <td class="k-num"><strong>${showNumber(truck.qkMuNuoc)}</strong></td>`
    }
  </tr>`

function list() {
  if (failed) return failure('Không tải được xe của ngày này.', 'Kiểm tra mạng rồi thử lại.', () => void turnTo(day))
  const { rows, excluded } = tracedTrucks(day)
  if (!busy && !rows.length && !excluded.length)
    return empty(
      `Chưa có xe nào ngày ${showDay(day)}.`,
      html`<button type="button" class="btn btn-outline-secondary" @click=${() => turnTo(addDays(day, -1))}>
        ← Xem ngày trước
      </button>`,
      '🚛',
    )
  const kinds = coagulum()
    ? ['Mủ chén (tươi / khô)', 'Mủ dây (tươi / khô)', 'Mủ đông (tươi / khô)', 'Quy khô (kg)']
    : ['Mủ nước (kg)', 'DRC %', 'Quy khô (kg)']
  return html`<div class="k-scroll">
    <table class="table table-hover k-table">
      <thead>
        <tr>
          ${['Ngày', 'Xe', 'Đội'].map((head) => html`<th>${head}</th>`)}
          ${kinds.map((head) => html`<th class="k-num">${head}</th>`)}
        </tr>
      </thead>
      <tbody id="slxeBody">
        ${
          busy && !rows.length
            ? html`<tr>
                <td colspan="7" class="text-center text-secondary py-4">Đang nạp xe ngày ${showDay(day)}…</td>
              </tr>`
            : [repeat(rows, ({ id }) => id, row(false)), repeat(excluded, ({ id }) => id, row(true))]
        }
      </tbody>
    </table>
  </div>`
}

export const view = () =>
  html`<div class="k-bar align-items-center mb-2">
      <span
        >${dateField({ id: 'slxeDate', label: 'Ngày', value: day, change: (date) => void turnTo(date || today()) })}</span
      >
      <span class="text-secondary" role="status">${tracedTrucks(day).rows.length} xe</span>
    </div>
    <div class="card">${list()}</div>`
