// How the form of a storage compartment looks, with its intakes and the trucks of the one that is opened.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import type { Fill, TankStatus, VehicleRef } from '#records/blending'
import { COMPARTMENTS } from '#eudr/constants'
import { categoryNames } from '#eudr/blending/core/compartments'
import { findTruck, type RefState, stateOfRef } from '#eudr/blending/core/fill-trucks'
import { SUBTYPE, sumsOf } from '#eudr/blending/core/fills'
import { plateOfTruck, compartmentTotals, drcOf } from '#eudr/blending/core/tanks'
import { EudrToll } from '#eudr/toll/toll'
import { showDay } from '#utils/dates'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import {
  bin as state,
  binCode,
  type CompartmentForm,
  compartmentForm as act,
  binFills,
  mayBeUntraced,
  picksPartner,
} from './compartment-form'
import { fillForm } from './fill-form'
import { fillList, kgOfRef, shownFill, truckSources as at } from './fill-list'
import { compartmentSources, isPurchase, materialSources } from './tank-sources'

export { fillForm } from './fill-form-view'

/**
 * Two fields share a row of a narrow screen and six one of a wider screen. A wide field takes the
 * whole row on the narrow one and a quarter of it on the wider.
 */
const choice = (id: string, label: string, options: unknown, change: (value: string) => void, wide = false) =>
  selectField(id, label, options, change, { look: wide ? 'col-12 col-md-3' : 'col-6 col-md-2' })

/**
 * Draws from the working copy. A pick goes to a handler of the form module, which also settles
 * what depends on it (the number sets the cycle, the source sets origin and partner) and redraws.
 * Only the status is written here directly, as nothing else follows from it.
 */
function heading(form: CompartmentForm) {
  // The numbers are text because form.number is text: the strict comparison of includes() would
  // not find '3' among numbers.
  const numbers = Array.from({ length: COMPARTMENTS }, (_, nth) => String(nth + 1))
  // A stored compartment may bear a number beyond the list. Were COMPARTMENTS 20, number 25 would
  // be added as the last option; without that the field could not show it.
  if (!numbers.includes(form.number)) numbers.push(form.number)
  // Once the compartment is being processed or done, the status field is not drawn, so nobody can
  // set it back to filling or full here. The form still holds the status and sends it when saving.
  const moved = form.status === 'processing' || form.status === 'done'
  // Undefined when nothing conflicts. It knows only the tanks this page holds, so saving can still
  // find the number taken when no warning stood here.
  const [conflict] = act.checkConflicts()
  return html`<div class="row g-2">
      <input type="hidden" id="blendingId" .value=${form.loaded?.id ?? ''} />
      <input type="hidden" id="blendingOrigin" .value=${form.origin} />
      ${choice('blendingBinNumber', 'Ngăn số *', choices(numbers, form.number), (number) =>
        act.onBinNumberChange(number),
      )}
      <div class="col-6 col-md-2">
        <label class="form-label" for="blendingCycle">Lần chứa</label>
        <input class="form-control" id="blendingCycle" readonly .value="Lần ${form.cycle} · ${form.year}" />
      </div>
      ${choice(
        'blendingBinCategory',
        'Loại mủ',
        choices(
          Object.entries(categoryNames).map(([value, label]) => ({ value, label })),
          form.category,
        ),
        (category) => act.onBinCategoryChange(category),
        true,
      )}
      ${choice(
        'blendingCoagSource',
        'Nguồn nguyên liệu',
        choices(compartmentSources(form.source), form.source),
        (source) => act.onCoagSourceChange(source),
        true,
      )}
      ${
        moved
          ? nothing
          : choice(
              'blendingStatus',
              'Tình trạng',
              choices(
                [
                  { value: 'filling', label: 'Đang nhập mủ' },
                  { value: 'full', label: 'Ngăn đầy' },
                ],
                form.status,
              ),
              (value) => {
                form.status = value as TankStatus
                redraw()
              },
            )
      }
      ${
        picksPartner()
          ? choice(
              'blendingPartner',
              'Đối tác gia công *',
              choices(
                EudrToll.getPartners().map(({ id, name }) => ({ value: id, label: name })),
                form.partner,
                '— Chọn đối tác —',
              ),
              (partner) => act.onOriginChange(partner),
              true,
            )
          : nothing
      }
    </div>
    <div class="k-bar my-2 text-secondary" style="column-gap:1.5rem">
      <span>Mã ngăn <strong class="text-body" id="blendingCode">${binCode()}</strong></span>
      <span id="blendingOriginHint">${hint(form)}</span>
      ${conflict ? html`<span class="text-danger" role="alert">⚠ ${conflict}</span>` : nothing}
    </div>
    ${mayBeUntraced() ? untraced(form) : nothing}`
}

/**
 * Empty for the company's own material. For a partner's, the name of the source comes first, then
 * that of the chosen partner, and last a request to choose one, without which save() refuses a
 * toll compartment.
 */
function hint({ origin, source, partner }: CompartmentForm) {
  if (origin !== 'toll') return ''
  const known = materialSources().find(({ id }) => id === source)
  if (known) return `🤝 Gia công: ${known.name || known.id}`
  return partner ? `🤝 Gia công: ${EudrToll.nameOf(partner)}` : '🤝 Gia công (chọn đối tác)'
}

/**
 * The tick is refused while the compartment has intakes: form.noTrace then stays false although
 * the browser has already ticked the box. live() compares with the box itself and unticks it; a
 * plain binding would see false after false and leave the tick standing. The text differs for
 * purchases and for partners, the two kinds of material that bring this box up.
 */
const untraced = (form: CompartmentForm) =>
  html`<label class="k-tick mb-3" id="blendingNoTraceRow">
    <input
      class="form-check-input"
      type="checkbox"
      id="blendingNoTrace"
      .checked=${live(form.noTrace)}
      @change=${(event: Event) => act.onNoTraceChange((event.target as HTMLInputElement).checked)}
    />
    ${
      isPurchase(form.source)
        ? html`<span
            ><strong>Mủ THU MUA — nhập tay xe / KL / DRC</strong><br />Mủ thu mua gom từ tiểu điền,
            <b>không có lô vườn nguồn</b> nên không truy xuất EUDR được. Gõ thẳng biển số, KL tươi và DRC từng xe. Lô
            thành phẩm sinh ra mang kênh <b>Thường (Non-EUDR)</b>.</span
          >`
        : html`<span
            ><strong>Đối tác CHƯA truy xuất EUDR — nhập tay theo xe</strong><br />Ngăn này không có lô vườn nguồn. Mủ
            trong ngăn <b>không dùng cho hợp đồng EUDR</b> — lô thành phẩm sinh ra sẽ mang kênh
            <b>Thường (Non-EUDR)</b>.</span
          >`
    }
  </label>`

// ---- intakes

const origin = ({ entryMode, shipmentRefs, transportVehicle, vehicleRefs = [] }: Fill) =>
  entryMode === 'manual'
    ? `✍️ ${vehicleRefs.length} xe nhập tay`
    : shipmentRefs?.length
      ? `🚚 ${transportVehicle || '?'} · ${shipmentRefs.length} chuyến`
      : `${vehicleRefs.length} xe`

/**
 * One line of the list, with its trucks below when it is opened. The index is the place of the
 * intake among the entries of the form, and editing, viewing and removing go by it, so the list
 * must be drawn in that order and unfiltered. Intakes typed by hand open in their own form instead
 * of unfolding here.
 */
const intake = (fill: Fill, index: number) => {
  // Compares the object, not the place: when an earlier intake goes and this one moves from place
  // 2 to 1, it is still the open one. That works because binFills() hands out the same objects at
  // each drawing, not copies.
  const open = shownFill.fill === fill
  const trucks = fill.vehicleRefs?.length ?? 0
  return html`<div class=${open ? 'border-bottom bg-success-subtle' : 'border-bottom'}>
    <div class="k-bar align-items-center px-3 py-1">
      <span class="flex-fill" style="flex-basis:14rem"
        >${showDay(fill.date)} · ${SUBTYPE[fill.subtype] ?? fill.subtype} ·
        <strong>${showNumber(fill.freshKg)} kg</strong>${
          fill.dryKg ? html` <span class="text-success">(${showNumber(fill.dryKg)} QK)</span>` : nothing
        }
        · ${origin(fill)} · ${fill.plotCodes?.length ?? 0} lô</span
      >
      ${
        fill.entryMode === 'manual'
          ? button('✏️', () => fillForm.editFill(index), {
              look: 'btn btn-link',
              title: `Xem / sửa ${trucks} xe đã nhập`,
            })
          : html`<button
              type="button"
              class="btn btn-link"
              title="Xem các xe của đợt nhập này"
              aria-label="Xem các xe của đợt nhập này"
              aria-expanded=${open}
              @click=${() => fillList.viewFill(index)}
            >
              ${open ? '🔽' : '👁️'}
            </button>`
      }
      <button
        type="button"
        class="btn btn-link text-danger"
        title="Xóa đợt nhập"
        aria-label="Xóa đợt nhập"
        data-action="EudrBlending.removeFill"
        @click=${() => fillList.removeFill(index)}
      >
        🗑️
      </button>
    </div>
    ${open ? detail(fill, index) : nothing}
  </div>`
}

/**
 * The type demands an entry for each state but the empty one, so a new state does not compile
 * until it has its texts. The order here is also the order of the counts above the table. Keep
 * 'chuaTai' and 'moCoi' apart: the first tells the user that the slips of the day could not be
 * read yet, the second that they were read and none fits.
 */
const marks: Record<Exclude<RefState, ''>, { label: string; look: string; why: string }> = {
  khopLai: {
    label: '↺ khớp lại',
    look: 'text-info-emphasis',
    why: 'Mã phiếu đã lưu không còn dùng được (WEX đồng bộ lại cấp mã mới), app đã khớp lại theo BIỂN SỐ + NGÀY nên số liệu bên phải vẫn đúng. Không cần làm gì.',
  },
  chuaTai: {
    label: '⏳ chưa tải phiếu ngày này',
    look: 'text-info-emphasis bg-info-subtle',
    why: 'Máy chưa đọc được phiếu cân của ngày này. Phiếu vẫn còn trên máy chủ — đóng rồi mở lại bảng, hoặc kiểm tra mạng.',
  },
  khongMa: {
    label: 'ⓘ không lưu mã phiếu',
    look: 'text-secondary',
    why: 'Đợt nhập tạo bằng bản cũ, không ghi mã phiếu cân nên không tra ngược được KL. Dữ liệu của đợt vẫn nguyên — số tổng bên trên là số đã chốt lúc gom.',
  },
  moCoi: {
    label: '⚠ mất phiếu',
    look: 'text-warning-emphasis bg-warning-subtle',
    why: 'ĐÃ đọc hết phiếu cân của đúng ngày này mà không có phiếu nào mang mã đã lưu, cũng không có phiếu nào trùng biển số + ngày.',
  },
}

/**
 * The order of the exits matters. An intake without truck references shows its shipments at once,
 * whether or not slips are loading; one with references waits for the slips, since weights and
 * marks are worked out from them.
 */
function detail(fill: Fill, index: number) {
  const refs = fill.vehicleRefs ?? []
  if (!refs.length) return shipments(fill)
  if (shownFill.loading) return html`<p class="px-3 py-2 m-0" role="status">⏳ Đang tải phiếu cân của đợt nhập…</p>`
  // In the order of refs, so that the row of a truck finds its state at the same place.
  const states = refs.map((ref) => stateOfRef(ref, fill, at))
  // A truck without a known weight adds an empty list, which flatMap drops. The length of the
  // result is therefore the number of trucks that were found.
  const known = refs.flatMap((ref) => kgOfRef(ref, fill) ?? [])
  // Sums only the trucks that were found, so it can be below the weight in the line of the intake.
  // Of three trucks with 100 kg, 200 kg and unknown, the text says 3 trucks, 2 found, 300 kg.
  const { fresh, dry } = sumsOf(known)
  // Trucks with an empty state are counted nowhere, and a mark that no truck has is left out. The
  // states '', 'moCoi', 'moCoi' give a single text, ending in 2.
  const counts = (Object.keys(marks) as (keyof typeof marks)[]).flatMap((mark) => {
    const count = states.filter((one) => one === mark).length
    return count ? [`${marks[mark].label}: ${count}`] : []
  })
  // Must keep the order of the cells in truck(), which repeats some of these texts as data-label.
  // The empty head stands over the button that removes the truck. Heads with kg, % or # get the
  // class of number columns, so a new number column needs one of these in its name or a change of
  // the pattern.
  const heads = ['#', 'Biển số', 'Đội', 'Ngày', 'Chuyến', 'Tươi (kg)', 'Quy khô (kg)', 'DRC%', '']
  return html`<div class="px-3 pb-2">
    <p class="m-0 py-1 text-secondary">
      ${refs.length} xe · tra được ${known.length} xe: ${showNumber(fresh)} kg tươi · ${showNumber(dry)} kg
      khô${counts.length ? ` · ${counts.join(' · ')}` : ''}
    </p>
    <div class="card k-scroll" style="max-height:18rem">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            ${heads.map((head) => html`<th class=${!head ? 'k-end' : /kg|%|#/.test(head) ? 'k-num' : ''}>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${refs.map((ref, nth) => truck(fill, ref, states[nth]!, [index, nth]))}
        </tbody>
      </table>
    </div>
  </div>`
}

/**
 * What the intake itself stored goes before what the slip says, so a truck whose slip is not found
 * still shows its plate, team and day. The pair at the end is the place of the intake and that of
 * the truck in it, as removeFillVehicle takes them.
 */
function truck(fill: Fill, ref: VehicleRef, mark: RefState, [index, nth]: [number, number]) {
  const { d } = findTruck(ref, fill, at)
  // An unknown weight shows as a dash, not as 0, which would read as a truck weighed empty.
  const kg = kgOfRef(ref, fill)
  // Stays undefined without a weight. A content of 0 is shown as a dash too, as the cell tests for
  // truth.
  const drc = kg && drcOf(kg.fresh, kg.dry)
  // Only two of the four marks colour the whole row; the others show just their label beside the
  // plate.
  return html`<tr class=${mark === 'moCoi' ? 'table-warning' : mark === 'chuaTai' ? 'table-info' : ''}>
    <td class="k-num" style="flex:none">${nth + 1}</td>
    <td style="flex:1 0 75%">
      <strong>${plateOfTruck(ref) || d?.soXe || '—'}</strong>
      ${
        mark
          ? html`<span class="px-1 rounded ${marks[mark].look}" title=${marks[mark].why}>${marks[mark].label}</span>`
          : nothing
      }
    </td>
    <td>${ref.doi || ref.donVi || d?.donVi}</td>
    <td>${showDay(ref.ngay || d?.ngay || '')}</td>
    <td data-label="Chuyến">${ref.tripNo || '—'}</td>
    <td class="k-num" data-label="Tươi (kg)">${kg ? showNumber(kg.fresh) : '—'}</td>
    <td class="k-num" data-label="Quy khô (kg)">${kg ? showNumber(kg.dry) : '—'}</td>
    <td class="k-num" data-label="DRC%">${drc ? showNumber(drc, 1) : '—'}</td>
    <td class="k-end">
      ${button('🗑️', () => fillList.removeFillVehicle(index, nth), {
        look: 'btn btn-link text-danger',
        title: 'Gỡ xe này khỏi đợt nhập',
        writes: true,
      })}
    </td>
  </tr>`
}

/** A partner's vehicles were weighed whole: nothing of them can be taken out. */
const shipments = ({ shipmentRefs = [] }: Fill) =>
  html`<ul class="px-5 pb-2 m-0">
    ${shipmentRefs.map((id) => {
      const found = modules.EudrTollDelivery?.getShipmentById(id)
      return html`<li>
        ${
          found
            ? `${found.vehicleNo} · ${showDay(found.ngay)} · ${showNumber(found.freshKg)} kg · ${found.plotCodes.length} lô`
            : 'Chuyến xe không còn trong danh sách'
        }
      </li>`
    })}
  </ul>`

function intakes() {
  const all = binFills()
  // Worked out anew at each drawing from the working copy, so the footer follows intakes that are
  // not saved yet.
  const { totalWeight, inputDryKg, plotCodes, vehicleRefs } = compartmentTotals(all)
  // Trucks and partner shipments are kept in separate lists and both count as vehicles in the
  // footer: three trucks in one intake and two shipments in another make 5. The footer stays in
  // the page when there are no intakes and is only hidden.
  return html`<div class="card">
    <div class="card-header k-bar align-items-center">
      <strong>Đợt nhập (<span id="blendFillCount">${all.length}</span>)</strong>
      <span class="k-push">
        ${busyButton('➕ Thêm đợt nhập', () => fillForm.openFillModal(), { look: 'btn btn-outline-secondary' })}
      </span>
    </div>
    <div id="blendFillList">${all.length ? all.map(intake) : empty('Chưa có đợt nhập. Bấm "➕ Thêm đợt nhập".')}</div>
    <div class="card-footer" id="blendBinSummary" ?hidden=${!all.length}>
      <strong>Tổng ngăn:</strong> ${showNumber(totalWeight)} kg tươi · ${showNumber(inputDryKg)} kg khô ·
      ${plotCodes.length} lô nguồn ·
      ${vehicleRefs.length + all.flatMap(({ shipmentRefs }) => shipmentRefs ?? []).length} xe
    </div>
  </div>`
}

/**
 * The body of the dialog, called again at each redraw. The imported form is a live binding, so
 * this sees the form that is open now, and draws nothing once closing has cleared it.
 */
export const compartmentForm = () => (state ? html`${heading(state)}${intakes()}` : nothing)
