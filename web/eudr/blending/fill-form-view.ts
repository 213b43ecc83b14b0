// How the form of an intake looks.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { empty, failure, skeleton, valueOf } from '#components/screens'
import { TANK_FIELDS } from '#records/blending'
import { bounds } from '#components/forms/stands'
import { selectField } from '#components/fields/select-field'
import { isUnusual, isWhole, readTyped, SUBTYPE, sumsOf, type TypedTruck } from '#eudr/blending/core/fills'
import { drcOf } from '#eudr/blending/core/tanks'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { bin } from './compartment-form'
import {
  fill as state,
  type FillForm,
  fillForm as act,
  fillKinds,
  formParts,
  openShipments,
  openTrucks,
  type ShipmentRow,
  shipmentRows,
  tickedShipments,
  tollDrc,
  tollSums,
  type TruckRow,
  truckRows,
} from './fill-form'

const noEnter = (event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault() // it would add the intake
/**
 * The row that carries the listener is handed over, whichever of its cells was clicked; the event
 * still tells which element that was.
 */
const toggle = (event: Event) => act._toggleRow(event.currentTarget as HTMLElement, event)

/** A row that is not for choosing now. */
const QUIET = '--bs-table-color:var(--k-edge)'

/**
 * A head gets the number class by its wording, case included: "Tươi (kg)" matches through "kg",
 * "KL tươi" through "tươi", "Biển số" not at all. A new numeric column therefore needs one of
 * these words or signs in its head, besides the class on its cells. The id sits on the scrolling
 * card, not on the table.
 */
const table = (id: string, heads: readonly string[], rows: unknown) =>
  html`<div class="card k-scroll" style="max-height:21rem" id=${id}>
    <table class="table table-hover k-table k-stack">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${/kg|khô|tươi|%/.test(head) ? 'k-num' : ''}>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows}
      </tbody>
    </table>
  </div>`

/**
 * Ticked only when everything that can be chosen is chosen: 5 of 5 ticks it, 3 of 5 does not. An
 * empty list needs the check for more than 0, since 0 of 0 would count as complete. `live`
 * compares with the box as it stands in the page, so a click that did not change the choice is set
 * back at the next drawing.
 */
const selectAll = (id: string, count: string, all: number, ticked: number, press: (on: boolean) => void) =>
  html`<label class="k-bar align-items-center mb-2">
    <input
      class="form-check-input m-0"
      type="checkbox"
      id=${id}
      .checked=${live(all > 0 && ticked === all)}
      ?disabled=${!all}
      @change=${(event: Event) => press((event.target as HTMLInputElement).checked)}
    />
    Chọn tất cả <span class="text-secondary" id=${count}>${ticked}/${all}</span>
  </label>`

/**
 * Trucks and partner vehicles share this box and the one set `form.ticked`, in which the value is
 * the id of the record. The set decides what is shown, not the box: `live` corrects a box that the
 * browser has already switched. A click on it also bubbles up to the row, whose own handler gets
 * the same event.
 */
const box = (look: string, value: string, label: string, form: FillForm) =>
  html`<input
    class="form-check-input ${look}"
    type="checkbox"
    value=${value}
    aria-label=${label}
    .checked=${live(form.ticked.has(value))}
    @change=${(event: Event) => act.onTick(event.target as HTMLInputElement)}
  />`

const held = (where: string) => html`<span class="text-secondary"> đã vào ${where}</span>`

// ---- trucks of the weighbridge

const truck =
  (form: FillForm) =>
  ({ truck: one, fresh, dry, held: where }: TruckRow) =>
    html`<tr
      class=${form.ticked.has(one.id) ? 'table-active' : ''}
      style=${where || !fresh ? QUIET : ''}
      @click=${where ? nothing : toggle}
    >
      <td style="flex:none">${where ? '🔒' : box('fill-veh-cb', one.id, `Chọn xe ${one.soXe}`, form)}</td>
      <td class="k-wrap" style="flex:1;min-width:12rem">
        <strong>${one.soXe || '(không số xe)'}</strong>${where ? held(where) : nothing}
      </td>
      <td>${one.donVi}</td>
      <td class="k-num" data-label="Tươi (kg)">${fresh ? showNumber(fresh) : '—'}</td>
      <td class="k-num" data-label="Quy khô">${dry ? showNumber(dry) : '—'}</td>
      <td class="k-num" data-label="DRC%">${fresh ? showNumber(drcOf(fresh, dry), 1) : '—'}</td>
    </tr>`

/**
 * Draws from three lists: `rows` is what the table shows, `open` what the select-all box counts
 * against, `chosen` what the summary adds up. Rows held elsewhere stay visible with a lock, so the
 * table can be longer than the number behind the slash.
 */
function trucks(form: FillForm) {
  const rows = truckRows()
  const open = openTrucks()
  // Ticks are counted only among the open trucks. An id that is still in `form.ticked` but no
  // longer open adds neither to the count nor to the kg, and the count cannot exceed
  // `open.length`.
  const chosen = open.filter(({ truck: one }) => form.ticked.has(one.id))
  const { fresh, dry } = sumsOf(chosen)
  // Stands in for the table while there are no rows. The order matters: a problem comes first with
  // its button to try again, then loading, and only when neither holds is the day called empty.
  // Rows that are already there stay in view during a reload.
  const list = form.problem
    ? failure('Không tải được danh sách xe.', form.problem, () => void act.readAgain())
    : form.busy && !rows.length
      ? skeleton('Đang nạp danh sách xe…')
      : rows.length
        ? nothing
        : empty('Không có phiếu xe khớp ngày này.', nothing, '🚛')
  // Rows are keyed by record id, so that a reload which reorders them moves each row with its
  // truck. The average DRC is weighted, as it is taken from the sums: 1000 kg with 300 dry and
  // 3000 kg with 1500 dry give 1800 / 4000 = 45%, where the mean of 30% and 50% would be 40%. Both
  // branches carry the id `fillVehicleList`, so it can be found with or without rows.
  return html`<div id="fillCompanySection" class="mb-3">
    <div class="k-bar align-items-center">
      ${selectAll('fillSelectAll', 'fillSelCount', open.length, chosen.length, (on) => act.toggleAllFillVehicles(on))}
      <span class="k-push mb-2"
        >${busyButton('↻ Nạp lại danh sách xe', act.readAgain, { look: 'btn btn-outline-secondary', busy: 'Đang nạp…' })}</span
      >
    </div>
    ${
      rows.length
        ? table(
            'fillVehicleList',
            ['✓', 'Biển số', 'Đội', 'Tươi (kg)', 'Quy khô', 'DRC%'],
            repeat(rows, ({ truck: one }) => one.id, truck(form)),
          )
        : html`<div class="card" id="fillVehicleList">${list}</div>`
    }
    <p class="mt-2 mb-0" id="fillSummary">
      ${
        chosen.length
          ? html`Đã chọn <strong>${chosen.length} xe</strong> → ${showNumber(fresh)} kg tươi · ${showNumber(dry)} kg khô
              · DRC bình quân ${showNumber(drcOf(fresh, dry), 1)}%`
          : 'Chưa chọn xe nào'
      }
    </p>
  </div>`
}

// ---- a partner's vehicles

const shipment =
  (form: FillForm) =>
  ({ vehicle, held: where }: ShipmentRow) =>
    html`<tr
      class=${form.ticked.has(vehicle.id) ? 'table-active' : ''}
      style=${where || !vehicle.accepted ? QUIET : ''}
      @click=${where || !vehicle.accepted ? nothing : toggle}
    >
      <td style="flex:none">
        ${where ? '🔒' : !vehicle.accepted ? '⏳' : box('toll-plot-cb', vehicle.id, `Chọn xe ${vehicle.vehicleNo}`, form)}
      </td>
      <td class="k-wrap" style="flex:1;min-width:12rem">
        <strong>${vehicle.vehicleNo || '—'}</strong>${
          where ? held(where) : vehicle.accepted ? nothing : html` <span class="k-st warn">chưa nghiệm thu</span>`
        }
      </td>
      <td>${showDay(vehicle.ngay)}</td>
      <td class="k-num" data-label="KL tươi">${vehicle.accepted ? showNumber(vehicle.freshKg) : '—'}</td>
      <td>
        ${vehicle.loadedFrom.length ? `từ xe ${vehicle.loadedFrom.join(', ')} · ` : ''}${vehicle.receiptRefs.length}
        phiếu · ${vehicle.plotCodes.length} lô
      </td>
    </tr>`

/**
 * The counterpart of `trucks` for a partner's vehicles. The difference is the DRC: trucks bring
 * their own dry weight, while here one percentage in a single field applies to the whole choice,
 * and `tollSums` supplies the figures that go with it.
 */
function shipments(form: FillForm) {
  const rows = shipmentRows()
  const { chosen, fresh, dry, drc, receipts, plotCodes } = tollSums()
  // Same order as for the trucks: problem, loading, then the hint that no vehicle of this kind has
  // been entered.
  const list = form.problem
    ? failure('Không tải được chuyến xe của đối tác.', form.problem, () => void act.renderTollPlots())
    : form.busy && !rows.length
      ? skeleton('Đang nạp chuyến xe…')
      : html`<p class="text-danger p-3 m-0">
          Chưa có chuyến xe loại này cho đối tác. Bên gia công tạo chuyến xe ở tab "📥 Nhập liệu GC".
        </p>`
  // The field shows the text of `tollDrc()`, while the summary uses the number from `tollSums()`.
  // Without a DRC above 0 the summary leaves out the dry weight and the percentage instead of
  // showing 0 kg.
  return html`<div id="fillTollSection">
    ${selectAll('fillTollSelectAll', 'fillTollSelCount', openShipments().length, tickedShipments().length, (on) =>
      act.toggleAllTollPlots(on),
    )}
    ${
      rows.length
        ? table(
            'fillTollPlotList',
            ['✓', 'Số xe', 'Ngày giao', 'KL tươi', 'Gồm'],
            repeat(rows, ({ vehicle }) => vehicle.id, shipment(form)),
          )
        : html`<div class="card" id="fillTollPlotList">${list}</div>`
    }
    <div class="k-bar align-items-center mt-2">
      <label class="form-label m-0" for="fillTollDrc">DRC (%)</label>
      <input
        class="form-control text-end"
        style="width:7rem"
        id="fillTollDrc"
        inputmode="decimal"
        autocomplete="off"
        .value=${live(tollDrc())}
        @input=${(event: Event) => act.onTollDrc(valueOf(event))}
        @keydown=${noEnter}
      />
      <span id="fillTollSummary"
        >${
          chosen.length
            ? html`Đã chọn <strong>${chosen.length} chuyến xe</strong> → ${showNumber(fresh)} kg
                tươi${drc > 0 ? ` · ${showNumber(dry)} kg khô @${showNumber(drc)}%` : ''} · ${receipts} phiếu ·
                ${plotCodes.length} lô`
            : 'Chưa chọn chuyến xe nào'
        }</span
      >
    </div>
  </div>`
}

// ---- typed trucks

const typed = (alone: boolean) => (row: TypedTruck, index: number) => {
  // The row keeps the text as typed and the numbers are read from it at each drawing, so a
  // half-written decimal is not rewritten under the cursor. What is missing or unreadable counts
  // as 0.
  const read = readTyped(row)
  // An empty DRC reads as 0 and is not marked; the limits themselves still count as usual. The
  // range in the title below is fixed text, so a change of `COAGULUM_DRC.usual` has to be carried
  // over to it.
  const odd = isUnusual(read)
  // One input for one field of the row: `name` picks the text to show and tells `onManualEdit`
  // where to put the new one. `nothing` leaves out the id or title altogether instead of writing
  // an empty one. `inputmode` only suggests a keyboard, so letters can still arrive in the number
  // fields.
  const field = (name: keyof TypedTruck, label: string, hint: string, more: { id?: string; warn?: boolean } = {}) =>
    html`<input
      class=${more.warn ? 'form-control form-control-sm border-warning bg-warning-subtle' : 'form-control form-control-sm'}
      id=${more.id ?? nothing}
      inputmode=${name === 'vehicleNo' ? 'text' : 'decimal'}
      autocomplete="off"
      placeholder=${hint}
      aria-label="${label}, dòng ${index + 1}"
      title=${more.warn ? 'DRC ngoài dải thường gặp 25–75% — kiểm lại' : nothing}
      .value=${live(row[name])}
      @input=${(event: Event) => act.onManualEdit(index, name, valueOf(event))}
      @keydown=${noEnter}
    />`
  // Edits and deletion address the row by its position, while people see it counted from 1. The
  // dry weight appears as soon as kg and DRC are there, even without a plate, though the total
  // below waits for the plate too. The only row has no delete button, so the table cannot be
  // emptied from here.
  return html`<tr>
    <td class="k-num">${index + 1}</td>
    <td data-label="Biển số xe">${field('vehicleNo', 'Biển số xe', 'VD: 61K-17657')}</td>
    <td data-label="KL tươi (kg)">${field('freshKg', 'KL tươi', 'kg')}</td>
    <td data-label="DRC (%)">${field('drc', 'DRC', '%', { id: `mDrc${index}`, warn: odd })}</td>
    <td class="k-num" id="mDry${index}" data-label="Quy khô">
      ${read.fresh > 0 && read.drc > 0 ? showNumber(read.dry) : '—'}
    </td>
    <td>
      ${alone ? nothing : button('🗑', () => act.delManualRow(index), { look: 'btn btn-link', title: 'Xoá dòng' })}
    </td>
  </tr>`
}

function rows(form: FillForm) {
  const { company } = formParts()
  // Unfinished rows are left out of the totals: with one complete truck and one that lacks its
  // plate, the summary says 1 xe and shows the kg of the first alone.
  const whole = form.rows.map(readTyped).filter(isWhole)
  const { fresh, dry } = sumsOf(whole)
  // Counted among complete rows only: a DRC of 20% colours its field at once, but enters this
  // warning when plate and kg are there as well.
  const odd = whole.filter(isUnusual).length
  // The rows have no id, so the row object itself is the key. An edit has to change that object in
  // place: a new one would get new inputs, and the cursor would be lost while typing. For the same
  // reason one object must not stand in the list twice.
  return html`<div id="fillManualSection">
    <p class="text-secondary mb-2" id="fillManualNote">
      ${
        company
          ? html`Xe nhập tay: <b>không có phiếu cân WEX</b> và <b>không có lô vườn nguồn</b> — phần KL này không truy
              xuất EUDR được. Gõ đúng <b>KL tươi</b> và <b>DRC</b> từng xe; các xe này thành một đợt nhập riêng, sửa lại
              được bằng nút ✏️.`
          : html`Nhập tay: không có phiếu cân WEX để đối chiếu, cũng không có lô vườn nguồn. Gõ đúng <b>KL tươi</b> và
              <b>DRC</b> từng xe — hai số này quyết định quy khô của cả ngăn.`
      }
    </p>
    <div class="card k-scroll" id="fillManualList">
      <table class="table k-table k-edit k-stack">
        <thead>
          <tr>
            ${['#', 'Biển số xe', 'KL tươi (kg)', 'DRC (%)', 'Quy khô', ''].map(
              (head) => html`<th class=${/#|khô/.test(head) ? 'k-num' : ''}>${head}</th>`,
            )}
          </tr>
        </thead>
        <tbody>
          ${repeat(form.rows, (row) => row, typed(form.rows.length < 2))}
        </tbody>
      </table>
    </div>
    <div class="k-bar align-items-center mt-2">
      <button type="button" class="btn btn-outline-secondary" @click=${() => act.addManualRow()}>➕ Thêm xe</button>
      <span id="fillManualSummary"
        >${
          whole.length
            ? html`<strong>${whole.length} xe</strong> → ${showNumber(fresh)} kg tươi · ${showNumber(dry)} kg khô · DRC
                bình quân
                ${showNumber(drcOf(fresh, dry), 1)}%${
                  odd
                    ? html`<br /><span class="text-warning-emphasis"
                          >⚠ ${odd} xe có DRC ngoài dải 25–75% — kiểm lại trước khi lưu</span
                        >`
                    : nothing
                }`
            : html`Chưa nhập xe nào <span class="text-secondary">(mỗi xe cần đủ biển số + KL tươi + DRC)</span>`
        }</span
      >
    </div>
  </div>`
}

/**
 * Puts the form together from the current state; not to be confused with the imported `fillForm`,
 * which holds the actions and is called `act` here.
 */
export function fillForm() {
  // Both are imported bindings that are read anew at each call, so the form appears once an intake
  // and its compartment are set and vanishes when either is cleared.
  if (!state || !bin) return nothing
  const shown = formParts()
  // `formParts` alone decides which sections appear, each by its own flag. The switch to typing by
  // hand is offered for the company's own intakes only, and not while a stored one is being
  // corrected. Each kind from `fillKinds` needs its entry in `SUBTYPE`, or its choice would have
  // no label.
  return html`<div class="k-bar mb-3">
      <div>
        <label class="form-label k-req" for="fillDate" id="fillDateLabel"
          >${shown.toll ? 'Ngày nhận vào ngăn' : 'Ngày tiếp nhận'}</label
        >
        ${dateField({ id: 'fillDate', value: state.date, ...bounds(TANK_FIELDS, 'date'), change: (date) => act.onFillDateChange(date) })}
      </div>
      ${
        shown.kinds
          ? html`<div id="fillSubtypeGroup">
              ${selectField(
                'fillSubtype',
                'Loại mủ',
                choices(
                  fillKinds().map((value) => ({ value, label: SUBTYPE[value]! })),
                  state.kind,
                ),
                (value) => act.onFillSubtypeChange(value),
              )}
            </div>`
          : nothing
      }
      ${
        shown.company && !shown.correcting
          ? button(
              state.byHand ? '✖ Bỏ nhập tay' : '✍️ Nhập tay xe (không có phiếu WEX)',
              () => act.toggleCompanyManual(),
              { look: 'btn btn-outline-secondary k-push', id: 'fillCompanyManualBtn' },
            )
          : nothing
      }
    </div>
    ${shown.trucks ? trucks(state) : nothing} ${shown.toll ? shipments(state) : nothing}
    ${shown.rows ? rows(state) : nothing}`
}
