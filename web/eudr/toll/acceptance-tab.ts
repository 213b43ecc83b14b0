// The factory weighs each vehicle that brings a partner's rubber, and measures its DRC.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { live } from 'lit-html/directives/live.js'
import { askOnce, busyButton } from '#components/dialog'
import { readTyped, typedNumber } from '#components/number-field'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { dryKgOf } from '#eudr/toll/core/toll-flow'
import { EudrTollDelivery } from './toll-delivery'
import { heads, mayEdit, noRows, onlyRow, openPartner, partnerNow, saving } from './toll-parts'
import { _acceptVehicle, categoryLabel } from './toll-saves'
import { type CompanyVehicle, TRANSSHIPMENT_HELD } from '#records/toll'
import { showDay } from '#utils/dates'
import { faultsOf } from '#utils/declared'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'

const MOST_ROWS = 200

export const open = openPartner

const forms = { weighedKg: { amount: true }, drc: {} }
type Field = keyof typeof forms

/** Typed and not saved yet, by vehicle and field. */
const typing = new Map<string, string>()
const textOf = (vehicle: CompanyVehicle, name: Field) =>
  typing.get(`${vehicle.id} ${name}`) ?? typedNumber(vehicle[name], forms[name])
const numberOf = (vehicle: CompanyVehicle, name: Field) => readTyped(textOf(vehicle, name), forms[name])

/** Rubber loses water on the way, and gains nothing. */
function moreThanLoaded({ transshipId, outIndex }: CompanyVehicle, kg: number) {
  const { inputShipmentIds = [], outputs = [] } = EudrTollDelivery.getTransshipById(transshipId) ?? {}
  const sum = (list: readonly (number | null | undefined)[]) => list.reduce<number>((all, one) => all + (one ?? 0), 0)
  const loaded = sum(inputShipmentIds.map((id) => EudrTollDelivery.getShipmentById(id)?.freshKg))
  const others = sum(outputs.map(({ weighedKg }, at) => (at === outIndex ? 0 : weighedKg)))
  return loaded && others + kg > loaded * 1.1
    ? `${showNumber(kg)} kg cân được, mà chuyến này chỉ bốc ${showNumber(loaded)} kg${others ? `, các xe kia đã ${showNumber(others)} kg` : ''}.`
    : ''
}

async function saveAcceptance(vehicle: CompanyVehicle) {
  const sent = new Map(typing)
  const [kg, drc] = [numberOf(vehicle, 'weighedKg'), numberOf(vehicle, 'drc')]
  if (!kg || kg < 0) return showToast('Nhập sản lượng (kg)', 'error')
  if (textOf(vehicle, 'drc').trim() && drc === null) return showToast('DRC phải là số từ 0 đến 100%', 'error')
  const faults = faultsOf(TRANSSHIPMENT_HELD, { outputs: [{ weighedKg: kg, drc }] })
  const impossible = faults.find(({ unlikely }) => !unlikely)
  if (impossible)
    return showToast(`Xe ${vehicle.vehicleNo}: ${impossible.text.split(', ').slice(1).join(', ')}`, 'error')
  const doubts = [...faults.map(({ text }) => text), moreThanLoaded(vehicle, kg)].filter(Boolean)
  if (!(await askOnce(doubts, vehicle))) return undefined
  await saving(async () => {
    await _acceptVehicle(vehicle.id, kg, drc, vehicle.vehicleNo)
    for (const name of Object.keys(forms)) {
      const key = `${vehicle.id} ${name}`
      if (typing.get(key) === sent.get(key)) typing.delete(key)
    }
    showToast(`Đã nghiệm thu xe ${vehicle.vehicleNo} → đã trả về đối tác`)
    redraw()
  })
}

const field = (vehicle: CompanyVehicle, name: Field, placeholder: string) =>
  html`<input
    class="form-control form-control-sm text-end ms-auto"
    style="width:7rem"
    inputmode="decimal"
    autocomplete="off"
    aria-label="${placeholder}, xe ${vehicle.vehicleNo}"
    placeholder=${placeholder}
    .value=${live(textOf(vehicle, name))}
    @input=${({ target }: Event) => {
      typing.set(`${vehicle.id} ${name}`, (target as HTMLInputElement).value)
      redraw()
    }}
  />`

const row = (vehicle: CompanyVehicle) => {
  // The partner sees what the factory found, and changes nothing of it.
  const accepts = mayEdit() && !modules.eudrIsPartner
  return html`<tr>
    <td>${showDay(vehicle.ngay)}</td>
    <td><b>${vehicle.vehicleNo}</b></td>
    <td>${categoryLabel(vehicle.category)}</td>
    <td class="k-num">${accepts ? field(vehicle, 'weighedKg', 'kg') : showNumber(vehicle.weighedKg)}</td>
    <td class="k-num">${accepts ? field(vehicle, 'drc', 'DRC%') : showNumber(vehicle.drc)}</td>
    <td class="k-num">${showNumber(dryKgOf(numberOf(vehicle, 'weighedKg'), numberOf(vehicle, 'drc')), 2) || '—'}</td>
    <td>
      ${vehicle.accepted ? html`<span class="k-st ok">Đã NT</span>` : html`<span class="k-st warn">Chờ NT</span>`}
    </td>
    <td>
      ${
        accepts
          ? html`<span title="Lưu nghiệm thu → trả về đối tác"
              >${busyButton('💾', () => saveAcceptance(vehicle), { look: 'btn btn-outline-secondary btn-sm', busy: '' })}</span
            >`
          : ''
      }
    </td>
  </tr>`
}

export function view() {
  const partner = partnerNow()
  const found = partner ? EudrTollDelivery.getCompanyVehicles(partner) : []
  const rest = found.length - MOST_ROWS
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table">
        ${heads('Ngày', 'Số xe', 'Loại', 'Sản lượng (kg)', 'DRC (%)', 'Quy khô (kg)', 'Trạng thái', '')}
        <tbody>
          ${
            !partner
              ? onlyRow('Chọn đối tác.', 8)
              : found.length
                ? repeat(found.slice(0, MOST_ROWS), ({ id }) => id, row)
                : noRows('Chưa có xe về công ty. Tạo "Sang xe tại khẩu" trước.', 8)
          }
          ${rest > 0 ? onlyRow(`… và ${rest} xe cũ hơn`, 8) : ''}
        </tbody>
      </table>
    </div>
  </div>`
}
