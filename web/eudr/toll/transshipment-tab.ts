// At the border gate partners' trucks are unloaded onto the vehicles that go on to the company.
import { html } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { openDialog, showConfirm } from '#components/dialog'
import type { PlainColumn } from '#components/tables/plain-table'
import { redraw, typed } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { isAccepted } from '#eudr/toll/core/toll-flow'
import { me } from '#utils/me'
import { EudrTollDelivery } from './toll-delivery'
import { printAcceptReport } from '#eudr/toll/accept-report'
import {
  chosenPartner,
  formButton,
  tableHead,
  openPartner,
  partnerLine,
  partnerNow,
  partnerTable,
  rowButton,
  trySave,
} from './toll-parts'
import { categoryLabel, reloadable, removeTransshipment, saveTransshipment } from './toll-saves'
import {
  TRANSSHIPMENT_FIELDS,
  TOLL_CATEGORIES,
  type TollCategory,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import { showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'

/**
 * The tab has no opening step of its own and uses the one shared through toll-parts.
 */
export const open = openPartner

/**
 * The result follows the order of the partner's shipments, not that of the ids, and an id without
 * a shipment simply drops out.
 */
const inputsOf = (partner: string, ids: readonly string[]) =>
  EudrTollDelivery.forShipments(partner).filter(({ id }) => ids.includes(id))
const freshKg = (shipments: readonly TollShipment[]) => sum(shipments.map((one) => one.freshKg))

/**
 * Each cell is worked out from the record when the table is drawn, so accepted counts and weights
 * follow the data without any state kept here.
 */
const columns: PlainColumn<TollTransshipment>[] = [
  { label: 'Ngày', show: ({ ngay }) => showDay(ngay) },
  { label: 'Loại', phone: 'bare', show: ({ category }) => categoryLabel(category) },
  {
    label: 'Xe đầu vào',
    // The vehicle count comes from the stored ids, the weight from the shipments found under them.
    // Two inputs of 5000 and 4200 kg read "2 xe · 9.200 kg".
    show: ({ tollPartnerId, inputShipmentIds }) =>
      `${inputShipmentIds.length} xe · ${showNumber(freshKg(inputsOf(tollPartnerId, inputShipmentIds)))} kg`,
  },
  {
    label: 'Xe về công ty',
    long: true,
    // A vehicle not yet weighed counts as 0 kg. With one of two vehicles accepted the cell ends in
    // "(NT 1/2)" in the warning colour; it turns green only at 2/2. Without outputs the bracket is
    // left out, because 0 of 0 would otherwise pass as complete.
    show({ outputs }) {
      const accepted = outputs.filter(isAccepted).length
      return html`<b>${outputs.map(({ vehicleNo }) => vehicleNo).join(', ')}</b> ·
        ${showNumber(sum(outputs.map(({ weighedKg }) => Number(weighedKg) || 0)))} kg
        ${
          outputs.length
            ? html`<span class=${accepted === outputs.length ? 'text-success' : 'text-warning-emphasis'}
                >(NT ${accepted}/${outputs.length})</span
              >`
            : ''
        }`
    },
  },
  { label: 'Lô nguồn', phone: 'bare', show: ({ plotCodes }) => `${plotCodes?.length ?? 0} lô` },
  {
    label: '',
    end: true,
    // The report can be printed by everyone who sees the row; editing and removing are added only
    // for users who may write.
    show: (transship) => [
      rowButton('📄', 'Báo cáo nghiệm thu gửi đối tác', () => printAcceptReport(transship.id)),
      ...(me.writes
        ? [
            rowButton('✏️', 'Sửa sang xe', () => openTransshipModal(transship.id)),
            rowButton('🗑️', 'Xóa sang xe', () => remove(transship)),
          ]
        : []),
    ],
  },
]

export function view() {
  // Read again at each drawing, so a redraw after a change is enough to refresh both the count and
  // the table. Without a partner the list is empty rather than undefined.
  const partner = partnerNow()
  const found = partner ? EudrTollDelivery.forTransships(partner) : []
  return html`<div class="k-bar align-items-center">
      <span role="status">${partnerLine(`${found.length} lần sang xe`)}</span>
      ${
        me.writes
          ? html`<span class="k-push">${formButton('+ Sang xe tại khẩu', () => openTransshipModal())}</span>`
          : ''
      }
    </div>
    ${partnerTable({
      columns,
      found,
      stack: true,
      unit: 'lần sang xe',
      none: 'Chưa có sang xe. Bấm "+ Sang xe tại khẩu".',
    })}`
}

async function remove({ id, tollPartnerId, outputs }: TollTransshipment) {
  const accepted = outputs.filter(isAccepted).length
  // Accepted vehicles call for the stronger question, since their acceptance figures go with the
  // transshipment. With none accepted the question only mentions that the input vehicles are
  // released.
  const question = accepted
    ? `⚠ Nhà máy đã nghiệm thu ${accepted} xe của chuyến này. Xóa chuyến sang xe là xóa cả số liệu nghiệm thu. Vẫn xóa?`
    : 'Xóa chuyến sang xe này? (các xe đầu vào được giải phóng)'
  if (!(await showConfirm(question))) return
  // The toast and the redraw stand after the awaited removal, so they are reached only once it has
  // gone through.
  await trySave(async () => {
    await removeTransshipment(tollPartnerId, id)
    showToast('Đã xóa chuyến sang xe', 'success')
    redraw()
  }, 'Lỗi xóa')
}

/** Without an id for a new transshipment. */
export function openTransshipModal(id?: string) {
  // Shipments are read and the record is saved under this partner, so without one no dialog opens.
  const partner = chosenPartner()
  if (!partner) return
  const transship = id ? EudrTollDelivery.getTransshipById(id) : undefined
  // A set of its own: ticking changes nothing in the stored record before saving. For a new
  // transshipment it starts empty.
  const ticked = new Set(transship?.inputShipmentIds)
  let category: TollCategory = transship?.category ?? 'dongchen'
  /** Objects, so that a removed row takes its own text along. */
  const vehicles = transship?.outputs.map((output) => ({
    vehicleNo: output.vehicleNo,
    fixed: isAccepted(output),
  })) ?? [{ vehicleNo: '', fixed: false }]
  /** Vehicles are known by their position: one in front of an accepted vehicle cannot go. */
  const mayGo = (at: number) => !vehicles.slice(at).some(({ fixed }) => fixed)

  // Worked out anew at each call, and narrower than the ticks: a shipment counts only while it is
  // listed for the current category and not locked. Ticks made under another category stay in the
  // set, so they count again when the user switches back. The totals at the foot and the saved ids
  // both come from here and therefore agree.
  const chosen = () =>
    reloadable(partner, category, id).filter(({ shipment, locked }) => !locked && ticked.has(shipment.id))

  const inputs = () => {
    // Passes the id of the edited transshipment like chosen() does; both must ask with the same
    // arguments, or the boxes shown and the vehicles counted would differ.
    const rows = reloadable(partner, category, id)
    if (!rows.length)
      return html`<p class="text-secondary m-0">
        Chưa có xe đầu vào (chuyến "về công ty") loại này. Tạo ở mục "Xe đầu vào" trước.
      </p>`
    // A locked row shows a padlock instead of a box, so it cannot be ticked. Each change of a box
    // redraws, because the count and kilograms at the foot depend on it.
    return html`<div class="k-scroll" style="max-height:16rem">
      <table class="table k-table k-stack k-led k-named">
        ${tableHead('', 'Ngày', 'Số xe', 'KL', 'Lô')}
        <tbody>
          ${rows.map(
            ({ shipment, locked }) =>
              html`<tr class=${locked ? 'text-secondary' : ''}>
                <td class="k-tickbox">
                  ${
                    locked
                      ? '🔒'
                      : html`<input
                          class="form-check-input"
                          type="checkbox"
                          aria-label="Xe ${shipment.vehicleNo}"
                          .checked=${ticked.has(shipment.id)}
                          @change=${({ target }: Event) => {
                            if ((target as HTMLInputElement).checked) ticked.add(shipment.id)
                            else ticked.delete(shipment.id)
                            redraw()
                          }}
                        />`
                  }
                </td>
                <td><b>${showDay(shipment.ngay)}</b></td>
                <td class="k-called">${shipment.vehicleNo || '—'} ${locked ? 'đã sang xe khác' : ''}</td>
                <td class="k-lead">${showNumber(shipment.freshKg)} kg</td>
                <td data-label="Lô">${shipment.plotCodes?.length ?? 0}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  }

  // Gives false after a complaint and true after saving; the dialog receives this through trySave.
  // The checks run in order and stop at the first that fails, so only one message appears.
  async function save() {
    // Taken from chosen(), not from the ticks, so that shipments of another category or locked
    // ones are not sent along.
    const inputShipmentIds = chosen().map(({ shipment }) => shipment.id)
    // The day is kept in no variable: it is read from the field by its id, which must stay the
    // same as that of the date field in the body.
    const ngay = typed('tollTransDay')
    const complain = (text: string) => {
      showToast(text, 'error')
      return false
    }
    if (!ngay) return complain('Chọn ngày sang xe')
    if (!inputShipmentIds.length) return complain('Chọn ít nhất 1 xe đầu vào')
    // Blank rows are passed on too, since leaving one out here would shift the positions by which
    // the later vehicles are known. The check below needs just one filled row: ['A', ''] passes,
    // ['', ' '] does not.
    const numbers = vehicles.map(({ vehicleNo }) => vehicleNo)
    if (!numbers.some((one) => one.trim())) return complain('Thêm ít nhất 1 xe về công ty (nhập số xe)')
    // The record as it stood when the dialog opened goes along with the id; for a new
    // transshipment both are undefined.
    const saved = await saveTransshipment(
      partner,
      { ngay, category, inputShipmentIds, vehicles: numbers },
      id,
      transship,
    )
    // Both counts come from the record that was saved, not from the rows of the form.
    showToast(`Đã lưu sang xe (${saved.outputs.length} xe về công ty · ${saved.plotCodes.length} lô)`, 'success')
    return true
  }

  openDialog({
    title: `${transship ? 'Sửa' : 'Tạo'} Sang Xe Tại Khẩu`,
    size: 'lg',
    // A function, so that each redraw reads the current ticks, category and rows. The rows are
    // keyed by the vehicle object: removing the first of three keeps the other two inputs with
    // their text. With vehicles A, B accepted and C, only C gets a remove button. Removing a row
    // sets dialog.changed by hand, as the click types nothing into a field. The foot counts all
    // rows, blank ones included.
    body: (dialog) =>
      html`<div class="row g-3">
        <div class="col-6">
          <label class="form-label k-req" for="tollTransDay">Ngày sang xe</label>
          ${dateField({ id: 'tollTransDay', value: transship?.ngay ?? today(), ...bounds(TRANSSHIPMENT_FIELDS, 'ngay') })}
        </div>
        ${selectField(
          'tollTransCategory',
          'Loại mủ',
          choices(
            Object.entries(TOLL_CATEGORIES).map(([value, { label }]) => ({ value, label })),
            category,
          ),
          (value) => (category = value as TollCategory),
          { look: 'col-6', required: true },
        )}
        <div class="col-12">
          <div class="form-label k-req">Xe đầu vào</div>
          ${inputs()}
        </div>
        <div class="col-12">
          <div class="form-label k-req">Xe về công ty</div>
          ${repeat(
            vehicles,
            (vehicle) => vehicle,
            (vehicle, at) =>
              html`<div class="input-group mb-2">
                <input
                  class="form-control"
                  autocomplete="off"
                  aria-label="Xe về công ty ${at + 1}"
                  placeholder="Số xe về công ty (nhà máy sẽ cân + đo DRC)"
                  .value=${vehicle.vehicleNo}
                  @input=${({ target }: Event) => (vehicle.vehicleNo = (target as HTMLInputElement).value)}
                />
                ${vehicle.fixed ? html`<span class="input-group-text text-success">✓ Đã NT</span>` : ''}
                ${
                  mayGo(at)
                    ? html`<button
                        type="button"
                        class="btn btn-outline-secondary"
                        aria-label="Bỏ xe này"
                        @click=${() => {
                          vehicles.splice(at, 1)
                          dialog.changed = true
                          redraw()
                        }}
                      >
                        ✕
                      </button>`
                    : ''
                }
              </div>`,
          )}
          ${button('+ Thêm xe', () => {
            vehicles.push({ vehicleNo: '', fixed: false })
            redraw()
          })}
        </div>
        <p class="col-12 m-0" role="status">
          Đầu vào: <b>${chosen().length}</b> xe ·
          <b>${showNumber(freshKg(chosen().map(({ shipment }) => shipment)))}</b> kg → ra <b>${vehicles.length}</b> xe
          về công ty. <span class="text-secondary">Khối lượng/DRC từng xe do nhà máy nghiệm thu sau.</span>
        </p>
      </div>`,
    save: { label: 'Lưu sang xe', run: () => trySave(save) },
  })
}
