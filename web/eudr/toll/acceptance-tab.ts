// The factory weighs each vehicle that brings a partner's rubber, and measures its DRC.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { askOnce } from '#components/dialog'
import { readTyped, slipFrom, typedNumber } from '#components/fields/number-field'
import type { PlainColumn } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { beyondLoad, dryKgOf } from '#eudr/toll/core/toll-flow'
import { me } from '#utils/me'
import { EudrTollDelivery } from './toll-delivery'
import { openPartner, partnerNow, partnerTable, trySave } from './toll-parts'
import { acceptVehicle, categoryLabel } from './toll-saves'
import { type CompanyVehicle, TRANSSHIPMENT_FIELDS } from '#records/toll'
import { showDay } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import { askBeforeLeaving } from '#utils/page/leaving'
import { modules } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'

export const open = openPartner

/**
 * How each field is read and written. Typing, display and the check for slips use the same entry,
 * so a number is read by the rules it was written with.
 */
const forms = { weighedKg: { amount: true, label: 'Sản lượng' }, drc: { counts: true, label: 'DRC' } }
type Field = keyof typeof forms
const names = Object.keys(forms) as Field[]

/** Typed and not saved yet, by vehicle and field. */
const typing = new Map<string, string>()
// Entries have to leave `typing` once they are saved or undone, or the page would go on asking
// before it is left.
askBeforeLeaving(() => typing.size > 0)
function type(vehicle: CompanyVehicle, name: Field, text: string) {
  const key = `${vehicle.id} ${name}`
  // Text equal to the stored number as the field writes it is no change, so typing the old value
  // back clears the entry. The text itself is kept, not its number: a half-typed "12," survives
  // the redraw.
  if (text === typedNumber(vehicle[name], forms[name])) typing.delete(key)
  else typing.set(key, text)
  redraw()
}
/**
 * `??` and not `||`: a field that was emptied holds '', and must stay empty instead of springing
 * back to the stored number.
 */
const textOf = (vehicle: CompanyVehicle, name: Field) =>
  typing.get(`${vehicle.id} ${name}`) ?? typedNumber(vehicle[name], forms[name])
const numberOf = (vehicle: CompanyVehicle, name: Field) => readTyped(textOf(vehicle, name), forms[name])

/**
 * Puts the new weight in place of this vehicle's own and holds all vehicles of the transshipment
 * against what was loaded. With shipments of 10 000 and 8 000 kg and a second vehicle now typed as
 * 9 500, `beyondLoad` gets the outputs with 9 500 in the second place, and 18 000.
 */
function moreThanLoaded({ transshipId, outIndex }: CompanyVehicle, weighedKg: number) {
  const { inputShipmentIds = [], outputs = [] } = EudrTollDelivery.getTransshipById(transshipId) ?? {}
  // A shipment that is not found, or has no fresh weight, counts as 0 and so lowers the load.
  const loaded = sum(inputShipmentIds.map((id) => EudrTollDelivery.getShipmentById(id)?.freshKg ?? 0))
  return beyondLoad(
    outputs.map((output, at) => (at === outIndex ? { ...output, weighedKg } : output)),
    loaded,
  )
}

async function saveAcceptance(vehicle: CompanyVehicle) {
  // A copy of what is typed now: the person can go on typing while the question is open or the
  // save is under way.
  const sent = new Map(typing)
  const [kg, drc] = [numberOf(vehicle, 'weighedKg'), numberOf(vehicle, 'drc')]
  if (!kg || kg < 0) return showToast('Nhập sản lượng (kg)', 'error')
  // DRC may be left empty, and null is then saved; only text that cannot be read as a number is
  // refused. The weight is required, and 0 is refused as well.
  if (textOf(vehicle, 'drc').trim() && drc === null) return showToast('DRC phải là số từ 0 đến 100%', 'error')
  const faults = faultsOf(TRANSSHIPMENT_FIELDS, { outputs: [{ weighedKg: kg, drc }] })
  // Faults marked `unlikely` do not stop the save; they join the doubts that the person is asked
  // about below.
  const impossible = faults.find(({ unlikely }) => !unlikely)
  // The first part of the fault's text is cut off and the vehicle's number stands in its place:
  // "a, b, c" becomes "b, c".
  if (impossible)
    return showToast(`Xe ${vehicle.vehicleNo}: ${impossible.text.split(', ').slice(1).join(', ')}`, 'error')
  const slips = names.flatMap(
    (name) =>
      slipFrom(typedNumber(vehicle[name], forms[name]), textOf(vehicle, name), forms[name], forms[name].label) ?? [],
  )
  const doubts = [moreThanLoaded(vehicle, kg), ...[...faults, ...slips].map(({ text }) => text)]
  // All doubts go into one question. A refusal ends here, and what was typed stays in the fields.
  if (!(await askOnce(doubts.filter(Boolean), vehicle))) return undefined
  await trySave(async () => {
    await acceptVehicle(vehicle.id, kg, drc, vehicle)
    for (const name of names) {
      const key = `${vehicle.id} ${name}`
      // Only text that is still what was sent is forgotten. If 9500 was sent and the field was
      // changed to 9600 meanwhile, 9600 stays as not yet saved.
      if (typing.get(key) === sent.get(key)) typing.delete(key)
    }
    showToast(`Đã nghiệm thu xe ${vehicle.vehicleNo} → đã trả về đối tác`, 'success')
    redraw()
  })
}

/**
 * `live` compares with what the input really holds, so the field follows `typing` even when the
 * person has changed it since the last drawing. Leaving the field rewrites a readable number in
 * its usual form; unreadable text stays to be corrected.
 */
const field = (vehicle: CompanyVehicle, name: Field, placeholder: string) =>
  html`<input
    class="form-control form-control-sm text-end ms-auto"
    style="width:7rem"
    inputmode="decimal"
    autocomplete="off"
    aria-label="${placeholder}, xe ${vehicle.vehicleNo}"
    placeholder=${placeholder}
    .value=${live(textOf(vehicle, name))}
    @input=${({ target }: Event) => type(vehicle, name, (target as HTMLInputElement).value)}
    @change=${() => {
      const number = numberOf(vehicle, name)
      if (number !== null) type(vehicle, name, typedNumber(number, forms[name]))
    }}
  />`

/** The partner sees what the factory found, and changes nothing of it. */
const accepts = () => me.writes && !modules.eudrIsPartner

/** Two trips of one vehicle on a day look alike but for what they carried. */
const vehicleName = ({ vehicleNo, loadedFrom }: CompanyVehicle) =>
  html`<b>${vehicleNo}</b>
    ${loadedFrom.length ? html`<small class="d-block text-secondary">từ xe ${loadedFrom.join(', ')}</small>` : nothing}`

const columns: PlainColumn<CompanyVehicle>[] = [
  { label: 'Ngày', phone: 'bare', show: ({ ngay }) => showDay(ngay) },
  { label: 'Số xe', phone: 'name', show: vehicleName },
  { label: 'Loại', phone: 'bare', show: ({ category }) => categoryLabel(category) },
  {
    label: 'Sản lượng (kg)',
    number: true,
    phone: 'first',
    show: (vehicle) => (accepts() ? field(vehicle, 'weighedKg', 'kg') : showNumber(vehicle.weighedKg)),
  },
  {
    label: 'DRC (%)',
    number: true,
    show: (vehicle) => (accepts() ? field(vehicle, 'drc', 'DRC%') : showNumber(vehicle.drc)),
  },
  {
    label: 'Quy khô (kg)',
    number: true,
    // Reckoned from the fields as they stand, so the dry weight follows the typing before anything
    // is saved.
    show: (vehicle) => showNumber(dryKgOf(numberOf(vehicle, 'weighedKg'), numberOf(vehicle, 'drc')), 2) || '—',
  },
  {
    label: 'Trạng thái',
    phone: 'bare',
    // Follows the vehicle's record, unlike the dry weight: typing alone does not change it.
    show: ({ accepted }) =>
      accepted ? html`<span class="k-st ok">Đã NT</span>` : html`<span class="k-st warn">Chờ NT</span>`,
  },
  {
    label: '',
    end: true,
    show: (vehicle) =>
      accepts()
        ? html`<span title="Lưu nghiệm thu → trả về đối tác"
            >${busyButton('💾', () => saveAcceptance(vehicle), { look: 'btn btn-outline-secondary btn-sm', busy: '' })}</span
          >`
        : nothing,
  },
]

export const view = () =>
  partnerTable({
    columns,
    found: EudrTollDelivery.getCompanyVehicles(partnerNow()),
    key: ({ id }) => id, // made anew at each drawing: what is typed stays in its row
    unit: 'xe',
    none: 'Chưa có xe về công ty. Tạo "Sang xe tại khẩu" trước.',
  })
