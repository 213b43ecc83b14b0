// Trucks that leave a partner's reception points, for the company or for other buyers.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { openDialog, showConfirm } from '#components/dialog'
import { numberField, readTyped } from '#components/fields/number-field'
import type { PlainColumn } from '#components/tables/plain-table'
import { redraw, typed } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { me } from '#utils/me'
import { EudrToll } from './toll'
import { EudrTollDelivery } from './toll-delivery'
import {
  chosenPartner,
  formButton,
  messageRow,
  openPartner,
  partnerLine,
  partnerNow,
  partnerTable,
  pointLabel,
  rowButton,
  trySave,
} from './toll-parts'
import { categoryLabel, planShipment, removeShipment, saveShipment } from './toll-saves'
import { SHIPMENT_FIELDS, TOLL_CATEGORIES, SUBTYPE, type TollCategory, type TollShipment } from '#records/toll'
import { showDay, thisMoment, today } from '#utils/dates'
import { round, showNumber, sum } from '#utils/numbers'
import { saveFile } from '#utils/papers/save-file'
import { codeKey, normCode } from '#utils/text'

/**
 * Given both to the field and to readTyped, so that what is typed is read under the same option as
 * it is shown.
 */
const kilograms = { amount: true }

export const open = openPartner

const columns: PlainColumn<TollShipment>[] = [
  { label: 'Ngày', phone: 'bare', show: ({ ngay }) => showDay(ngay) },
  {
    label: 'Số xe',
    phone: 'name',
    // Any destination other than 'khac', a missing one too, is shown as the company.
    show: ({ vehicleNo, exportType, receptionPointName }) =>
      html`<b>${vehicleNo || '—'}</b>
        <span class="badge text-bg-light border ms-1">${exportType === 'khac' ? '📤 Ngoài' : '🏭 Cty'}</span>
        ${receptionPointName ? html`<div class="text-secondary">${receptionPointName}</div>` : ''}`,
  },
  { label: 'Loại', phone: 'bare', show: ({ category }) => categoryLabel(category) },
  { label: 'KL tươi (kg)', number: true, phone: 'first', show: ({ freshKg }) => showNumber(freshKg) },
  {
    label: 'Nguồn',
    phone: 'bare',
    // A shipment without allocations took its receipts whole, so its receiptRefs are counted
    // instead.
    show: ({ allocations, receiptRefs, plotCodes }) =>
      `${(allocations ?? receiptRefs ?? []).length} phiếu · ${plotCodes?.length ?? 0} lô`,
  },
  {
    label: '',
    end: true,
    // Users who may not write get an empty cell here, just as view() leaves out the button for a
    // new shipment.
    show: (shipment) =>
      me.writes
        ? [
            rowButton('✏️', 'Sửa chuyến xe', () => openShipModal(shipment.id)),
            rowButton('🗑️', 'Xóa chuyến xe', () => removeShip(shipment)),
          ]
        : nothing,
  },
]

/**
 * Without a partner the list is empty, so the count and the table still draw.
 */
export function view() {
  const partner = partnerNow()
  const found = partner ? EudrTollDelivery.forShipments(partner) : []
  return html`<div class="k-bar align-items-center">
      <span role="status">${partnerLine(`${found.length} chuyến xe`)}</span>
      ${me.writes ? html`<span class="k-push">${formButton('+ Tạo chuyến xe', () => openShipModal())}</span>` : ''}
    </div>
    ${partnerTable({
      columns,
      found,
      unit: 'chuyến xe',
      none: 'Chưa có chuyến xe. Bấm "+ Tạo chuyến xe".',
    })}`
}

/**
 * takenKg works out what receipts have given from the list of shipments, so a receipt holds its
 * kilograms again once the shipment is off that list. If removeShipment throws, neither the toast
 * nor the redraw is reached.
 */
async function removeShip({ id, tollPartnerId }: TollShipment) {
  if (!(await showConfirm('Xóa chuyến xe này? (các phiếu trong xe được giải phóng)'))) return
  await trySave(async () => {
    await removeShipment(tollPartnerId, id)
    showToast('Đã xóa chuyến xe', 'success')
    redraw()
  }, 'Lỗi xóa')
}

/** Without an id for a new shipment. */
export function openShipModal(id?: string) {
  // Everything below closes over this one partner, and over `form`, which the fields change in
  // place. Preview, export and save all start from that object, so a new input has to write to it
  // or be read in typedForm().
  const partner = chosenPartner()
  if (!partner) return
  const shipment = id ? EudrTollDelivery.forShipments(partner).find((one) => one.id === id) : undefined
  // Also hidden points: what still lies there has to leave.
  const points = EudrTollDelivery.pointsInUse(partner)
  // Holds each choice but the plate, which stays in its input until typedForm() reads it. A new
  // shipment starts at the first point in use; an edited one keeps its own, even an empty one. The
  // 0 kg of a new shipment is refused by save() until a weight is typed.
  const form = {
    ngay: shipment?.ngay ?? today(),
    category: shipment?.category ?? ('dongchen' as TollCategory),
    exportType: shipment?.exportType || ('congty' as const),
    receptionPointId: shipment ? shipment.receptionPointId : (points[0]?.id ?? ''),
    kg: shipment?.freshKg ?? 0,
  }
  // Computed anew at each call, because `form` changes under it. A kept result would show or
  // export the load of earlier choices.
  const plan = () => planShipment(partner, form, id)
  let showSpent = false

  // Rows are all receipts the truck could draw on, while entries are those it does draw on.
  // Without rows the point has no receipt of this kind; receipts that are all spent still give
  // rows, and a shortage.
  function preview() {
    const { rows, entries, short } = plan()
    const none = 'Điểm tiếp nhận này chưa có phiếu nhập loại này.'
    if (!rows.length) return html`<p class="text-secondary m-0">${none}</p>`
    // Summing decimals leaves binary noise, so the total is rounded to the two places that stock
    // is kept in.
    const total = round(sum(rows.map(({ left }) => left)), 2)
    // Counts the spent receipts at the top only. With 0, 0, 49.5 and 0 left it is 2: those two
    // fold behind the button, while the last stays in view, greyed. When nothing is left in any
    // row, findIndex gives -1 and all rows fold.
    const rest = rows.findIndex(({ left }) => left > 0.01)
    const spent = rest < 0 ? rows.length : rest
    // Looked up for each row below; a receipt that this truck leaves alone has no entry and shows
    // a dash.
    const taken = new Map(entries.map(({ receiptId, kg }) => [receiptId, kg]))
    return html`<p class="mb-2" role="status">
        ${
          short > 0
            ? html`⚠ Tổng tồn của điểm tiếp nhận: <b>${showNumber(total)}</b> kg —
                <b class="text-danger">THIẾU ${showNumber(short)} kg</b> so với KL xuất.`
            : html`Tổng tồn: <b>${showNumber(total)}</b> kg · Xuất: <b>${showNumber(form.kg)}</b> kg · Còn lại sau xuất:
                <b>${showNumber(total - form.kg)}</b> kg · ${entries.length} phiếu tham gia.`
        }
      </p>
      <div class="k-scroll" style="max-height:16rem">
        <table class="table k-table">
          <thead>
            <tr>
              ${['Ngày', 'Loại', 'KL tươi', 'Đã xuất', 'Còn lại', 'Xuất chuyến này'].map(
                (name, at) => html`<th class=${at > 1 ? 'k-num' : ''}>${name}</th>`,
              )}
            </tr>
          </thead>
          <tbody>
            ${
              spent > 0 && !showSpent
                ? messageRow(
                    html`<button
                      type="button"
                      class="btn btn-link p-0"
                      @click=${() => {
                        showSpent = true
                        redraw()
                      }}
                    >
                      ▸ ${spent} phiếu cũ đã xuất hết
                    </button>`,
                    6,
                  )
                : ''
            }
            ${rows.slice(showSpent ? 0 : spent).map(({ receipt, left }) => {
              const kg = taken.get(receipt.id)
              return html`<tr class=${kg ? 'table-active' : left <= 0.01 ? 'text-secondary' : ''}>
                <td>${showDay(receipt.ngay)}</td>
                <td>${SUBTYPE[receipt.subtype] ?? ''}</td>
                <td class="k-num">${showNumber(receipt.freshKg)}</td>
                <td class="k-num">${showNumber(receipt.freshKg - left)}</td>
                <td class="k-num">${showNumber(left)}</td>
                <td class="k-num">${kg ? html`<b>${showNumber(kg)}</b>` : '—'}</td>
              </tr>`
            })}
          </tbody>
        </table>
      </div>`
  }

  // The plate is read from the input at the moment of the call and put in one spelling by codeKey,
  // so " 61c-3" becomes "61C-3".
  const typedForm = () => ({ ...form, vehicleNo: codeKey(typed('tollShipVehicle')) })

  // Gives false for whatever stops the save and true once it is stored, so each check can return
  // complain() directly. The checks run from top to bottom, and only the first gap is reported.
  async function save() {
    const complain = (text: string) => {
      showToast(text, 'error')
      return false
    }
    const fields = typedForm()
    if (!fields.vehicleNo) return complain('Nhập số xe vận chuyển')
    if (!fields.ngay) return complain('Chọn ngày xuất')
    // Demanded only if the partner has points in use; otherwise there would be nothing to choose
    // and no shipment could be saved.
    if (points.length && !form.receptionPointId) return complain('Chọn điểm tiếp nhận')
    // Written as a negation so that NaN is refused along with zero and negative weights.
    if (!(form.kg > 0)) return complain('Nhập KL xuất xe')
    // Passes the record as it was found when the dialog opened, next to the new fields. A falsy
    // answer ends the save without the success message.
    const saved = await saveShipment(partner, fields, id, shipment)
    if (!saved) return false
    const { freshKg, entries, plotCodes } = saved
    // Reports the figures that saveShipment returned, not those of the form or the last preview.
    showToast(
      `Đã lưu chuyến xe ${fields.vehicleNo} (${showNumber(freshKg)} kg · ${entries.length} phiếu · ${plotCodes.length} lô)`,
      'success',
    )
    return true
  }

  /** What a buyer outside the company needs for its own due diligence: the plots of this load. */
  async function exportShipGeojson() {
    // Taken from the form as it stands, so the file can be made before the shipment is saved, and
    // follows changes not yet saved.
    const { entries, plotCodes, freshKg } = plan()
    if (!entries.length) return showToast('Nhập KL xuất + chọn điểm tiếp nhận để có lô nguồn', 'warning')
    showToast('Đang dựng GeoJSON…', 'info')
    // Both this map and the lookup below go through normCode, so spellings that it makes equal
    // still meet. If two plots share a code, the later one wins.
    const plots = new Map((await EudrToll.getPlots(partner)).map((plot) => [normCode(plot.code), plot]))
    const { name: producer = '', country = '' } = EudrToll.getById(partner) ?? {}
    // Codes without a plot, or whose plot has no geometry, are left out. The file may thus hold
    // fewer plots than the load has, and the closing message counts the features, not the codes.
    const features = plotCodes.flatMap((code) => {
      const { geometry, code: plotCode, area, year, certificate } = plots.get(normCode(code)) ?? {}
      if (!geometry) return []
      // A missing year or certificate is written as an empty string, whereas an undefined area
      // disappears from the file, since JSON.stringify drops such keys.
      const properties = {
        plotCode,
        area,
        plantingYear: year ?? '',
        certificate: certificate || '',
        producer,
        country,
      }
      return [{ type: 'Feature', geometry, properties }]
    })
    if (!features.length) return showToast('Không có lô nào có tọa độ trong GeoJSON đối tác', 'warning')
    const { vehicleNo: vehicle, ngay } = typedForm()
    // The export type is fixed because the button for this file is offered only when the form says
    // 'khac'.
    const file = {
      type: 'FeatureCollection',
      generatedAt: thisMoment().toISOString(),
      vehicle,
      exportType: 'external_sale',
      netMassKg: freshKg,
      features,
    }
    // Only save() insists on a plate, so it can be empty here, and "xe" then takes its place in
    // the name.
    const name = `GeoJSON_xuatngoai_${vehicle || 'xe'}_${ngay}.geojson`
    saveFile(name, JSON.stringify(file, null, 2), 'application/geo+json')
    showToast(`Đã tải GeoJSON: ${features.length} lô tham gia`, 'success')
  }

  // The key names both the field's id and the property of `form` that it sets, so 'category' gives
  // "tollShip-category". Object.assign is not type-checked against the property, so the options
  // must offer only values that it allows.
  const select = (name: keyof typeof form, label: string, options: unknown) =>
    selectField(`tollShip-${name}`, label, options, (value) => Object.assign(form, { [name]: value }), {
      look: 'col-md-4',
      required: true,
    })

  openDialog({
    title: `${shipment ? 'Sửa' : 'Tạo'} Chuyến Xe Gửi Công Ty`,
    size: 'lg',
    // A function, so each call reads `form` afresh and the preview follows the redraw() after a
    // change of day or weight. Input events bubble from the weight field to the div around it,
    // which stores the number; an emptied field counts as 0.
    body: () =>
      html`<div class="row g-3">
        <div class="col-6 col-md-4">
          <label class="form-label k-req" for="tollShipDay">Ngày xuất</label>
          ${dateField({
            id: 'tollShipDay',
            value: form.ngay,
            ...bounds(SHIPMENT_FIELDS, 'ngay'),
            change(day) {
              form.ngay = day
              redraw()
            },
          })}
        </div>
        <div class="col-6 col-md-4">
          <label class="form-label k-req" for="tollShipVehicle">Số xe</label>
          <input
            class="form-control"
            id="tollShipVehicle"
            autocomplete="off"
            .value=${unlessTyped(shipment?.vehicleNo ?? '')}
          />
        </div>
        ${select(
          'exportType',
          'Gửi đến',
          choices(
            [
              { value: 'congty', label: '🏭 Về công ty' },
              { value: 'khac', label: '📤 Bán ra ngoài' },
            ],
            form.exportType,
          ),
        )}
        ${select(
          'receptionPointId',
          'Điểm tiếp nhận',
          choices(
            points.map((point) => ({ value: point.id, label: pointLabel(point) })),
            form.receptionPointId,
            '— Chọn điểm tiếp nhận —',
          ),
        )}
        ${select(
          'category',
          'Loại mủ',
          choices(
            Object.entries(TOLL_CATEGORIES).map(([value, { label }]) => ({ value, label })),
            form.category,
          ),
        )}
        <div
          class="col-md-4"
          @input=${({ target }: Event) => {
            form.kg = readTyped((target as HTMLInputElement).value, kilograms) ?? 0
            redraw()
          }}
        >
          <label class="form-label k-req" for="tollShipKg">KL xuất</label>
          ${numberField({ id: 'tollShipKg', value: shipment?.freshKg, unit: 'kg', ...kilograms, ...bounds(SHIPMENT_FIELDS, 'freshKg') })}
        </div>
        <div class="col-12">${preview()}</div>
      </div>`,
    // Reads the destination at each call, so the button depends on the current choice and not on
    // the stored shipment.
    buttons: () =>
      form.exportType === 'khac' ? button('⬇️ Tải GeoJSON', () => trySave(exportShipGeojson, 'Lỗi GeoJSON')) : '',
    save: { label: 'Lưu chuyến xe', run: () => trySave(save) },
  })
}
