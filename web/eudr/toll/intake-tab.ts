// What a partner weighed in at its reception points.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog, showAlert, showConfirm } from '#components/dialog'
import { numberField, readTyped } from '#components/fields/number-field'
import type { PlainColumn } from '#components/tables/plain-table'
import { failure, redraw, typed } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { filterSearch } from '#components/fields/search-field'
import { showToast } from '#components/toast'
import { me } from '#utils/me'
import { EudrToll } from './toll'
import { EudrTollDelivery } from './toll-delivery'
import {
  plotChips,
  chosenPartner,
  formButton,
  openPartner,
  partnerLine,
  partnerNow,
  partnerTable,
  pointLabel,
  rowButton,
  trySave,
} from './toll-parts'
import { openPoints } from './partner-points'
import { declaredBefore, newReceiptNo, removeReceipt, saveReceipt } from './toll-saves'
import type { PartnerPlot } from '#records/plots'
import { RECEIPT_FIELDS, type Phase, PHASES, SUBTYPE, type TollKind, type TollReceipt } from '#records/toll'
import { showDay, today } from '#utils/dates'
import { whenSent } from '#utils/network'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { matchesQuery } from '#utils/text'

/**
 * Lists the receipts of the chosen partner and opens a dialog that adds or corrects one. view()
 * filters the receipts by receipt or vehicle number and hands them to the partner table, whose row
 * buttons lead to openModal and remove. In the dialog, day and weight stay in their inputs until
 * save reads them by id, while point, session, picked plots and the loaded plot list live in
 * variables of openModal, so the screen follows them only after redraw. The plots of a receipt
 * come from the chosen session or, without one, from a manual choice.
 */
const kilograms = { amount: true }

export const open = openPartner

const columns: PlainColumn<TollReceipt>[] = [
  { label: 'Ngày', show: ({ ngay }) => showDay(ngay) },
  {
    label: 'Phiên',
    show: ({ phase }) => (phase ? html`<span class="badge text-bg-light border">${phase}</span>` : '—'),
  },
  {
    label: 'Điểm tiếp nhận',
    long: true,
    phone: 'bare',
    // The name written into the receipt comes first, so renaming a point doesn't change such rows;
    // the lookup by id serves receipts stored without a name.
    show: ({ receptionPointName, receptionPointId }) =>
      receptionPointName || EudrTollDelivery.pointName(receptionPointId) || '—',
  },
  { label: 'Loại', phone: 'bare', show: ({ subtype }) => EudrTollDelivery.SUBTYPE[subtype] ?? subtype },
  { label: 'KL tươi (kg)', number: true, phone: 'first', show: ({ freshKg }) => showNumber(freshKg) },
  { label: 'Lô nguồn', phone: 'bare', show: ({ plotCodes }) => `${plotCodes?.length ?? 0} lô` },
  {
    label: '',
    end: true,
    show: (receipt) =>
      me.writes
        ? [
            rowButton('✏️', 'Sửa phiếu', () => openModal(receipt.id)),
            rowButton('🗑️', 'Xóa phiếu', () => remove(receipt)),
          ]
        : nothing,
  },
]

export function view() {
  const partner = partnerNow()
  const all = partner ? EudrTollDelivery.forPartner(partner) : []
  const search = typed('tollReceiptSearch').toLowerCase()
  // Both values are searched as one lowercase string, and ?? '' keeps a missing one from being
  // searched as the word undefined. An empty search matches each receipt, as includes('') is true.
  const found = all.filter(({ receiptNo, vehicleNo }) =>
    `${receiptNo ?? ''} ${vehicleNo ?? ''}`.toLowerCase().includes(search),
  )
  const points = EudrTollDelivery.pointsForPartner(partner).length
  return html`<div class="k-bar align-items-center">
      <span role="status"> ${partnerLine(`${points} điểm · ${all.length} phiếu`, 'Chưa chọn đối tác')} </span>
      ${filterSearch('tollReceiptSearch', 'Tìm số phiếu, số xe', 'Số phiếu, số xe…')}
      <span class="k-push d-flex flex-wrap gap-2">
        ${formButton('📍 Điểm tiếp nhận', openPoints, 'btn btn-outline-secondary')}
        ${me.writes ? formButton('+ Thêm phiếu', () => openModal()) : ''}
      </span>
    </div>
    ${partnerTable({
      columns,
      found,
      unit: 'phiếu',
      none: 'Chưa có phiếu nhập. Bấm "+ Thêm phiếu".',
      noPartner: 'Chọn đối tác ở header (hoặc bấm ➕ tạo đối tác).',
    })}`
}

async function remove({ id, tollPartnerId, receiptNo }: TollReceipt) {
  if (!(await showConfirm(`Xóa phiếu nhập ${receiptNo}?`))) return
  await trySave(async () => {
    await removeReceipt(tollPartnerId, id)
    showToast('Đã xóa phiếu nhập', 'success')
    redraw()
  }, 'Lỗi xóa')
}

/** Without an id for a new receipt. */
export function openModal(id?: string) {
  const partner = chosenPartner()
  if (!partner) return
  // An id that finds nothing leaves receipt undefined, and the dialog then works as for a new
  // receipt.
  const receipt = id ? EudrTollDelivery.getById(id) : undefined
  // Hidden points take no new receipts; one that was weighed in there keeps its point.
  const points = EudrTollDelivery.pointsInUse(partner).filter(
    (point) => point.active !== false || point.id === receipt?.receptionPointId,
  )
  // Values of the selects, kept here because the options and the plot area are drawn from them.
  // The point falls back to the first one offered, or to '' when there is none. The session starts
  // empty and is settled by the last lines of openModal, once the dialog is open.
  const form = {
    subtype: receipt?.subtype ?? ('chen' as TollKind),
    point: receipt?.receptionPointId || points[0]?.id || '',
    phase: '' as Phase | '',
  }
  // Codes chosen by hand, starting with those of the receipt. They stay in the set while the
  // search hides their chips or a session takes over, so going back to manual choice finds them
  // again.
  const picked = new Set(receipt?.plotCodes)
  // undefined means not loaded yet or still loading, 'failed' offers a retry, and a list, even an
  // empty one, means the answer came.
  let plots: readonly PartnerPlot[] | undefined | 'failed'

  const phasesOf = () => points.find((point) => point.id === form.point)?.phases
  // A session counts only when the current point has at least one plot in it, so the select
  // doesn't offer one that would leave the receipt without sources.
  const phases = () => PHASES.filter((phase) => phasesOf()?.[phase]?.length)
  const phasePlots = () => (form.phase && phasesOf()?.[form.phase]) || []

  async function loadPlots() {
    plots = undefined
    redraw()
    plots = await EudrToll.getPlots(partner).catch(() => 'failed' as const)
    redraw()
  }
  function onPhaseChange(phase: Phase | '') {
    form.phase = phase
    // The partner's plots are read only when manual choice needs them; a session with its own
    // codes does without. An earlier failure is not an array, so a change of session tries again.
    if (!phasePlots().length && !Array.isArray(plots)) void loadPlots()
    redraw()
  }
  function onPointChange(point: string) {
    form.point = point
    // Another point may lack the session in use. The receipt's own session is preferred if the new
    // point has it, then the first one configured there, then '', which leads to the plot picker.
    onPhaseChange(phases().find((phase) => phase === receipt?.phase) ?? phases()[0] ?? '')
  }

  function picker(dialog: Dialog) {
    if (!plots) return html`<p class="text-secondary m-0">Đang tải lô đối tác...</p>`
    if (plots === 'failed') return failure('Không tải được lô của đối tác.', 'Kiểm tra mạng rồi thử lại.', loadPlots)
    if (!plots.length)
      return html`<p class="alert alert-warning m-0">Đối tác chưa có GeoJSON. Upload ở Cài đặt → Đối tác gia công.</p>`
    const search = typed('tollPlotSearch')
    const shown = plots.filter(({ code, name }) => matchesQuery(search, code, name))
    // every() is true for an empty list, so the length check keeps "select all" unticked when the
    // search finds nothing.
    const every = shown.length > 0 && shown.every(({ code }) => picked.has(code))
    const set = (codes: string[], on: boolean) => {
      for (const code of codes)
        if (on) picked.add(code)
        else picked.delete(code)
      dialog.changed = true
      redraw()
    }
    // "Select all" touches just the plots the search shows, while the count covers the whole list:
    // with 3 of 40 plots shown and ticked and 5 others picked before, it reads 8/40.
    return html`<div class="k-bar align-items-center mb-2">
        ${filterSearch('tollPlotSearch', 'Tìm lô', 'Tìm lô…')}
        <label class="form-check m-0">
          <input
            class="form-check-input"
            type="checkbox"
            .checked=${every}
            @change=${({ target }: Event) =>
              set(
                shown.map(({ code }) => code),
                (target as HTMLInputElement).checked,
              )}
          />
          Chọn tất cả
        </label>
        <span class="k-push" role="status">${plots.filter(({ code }) => picked.has(code)).length}/${plots.length}</span>
      </div>
      ${plotChips(
        shown.map(({ code, area, year }) => ({
          code,
          hint: [area ? `${showNumber(area)} ha` : '', year].filter(Boolean).join(' · '),
        })),
        picked,
        (code) => set([code], !picked.has(code)),
      )}`
  }

  const sources = (dialog: Dialog) => {
    // Plots of a session are shown without a click handler and with an empty selection: they come
    // from the settings of the reception point and can't be changed here.
    const codes = phasePlots()
    if (codes.length)
      return html`<div class="alert alert-success m-0">
        <p class="mb-2">
          🌿 Phiên ${form.phase}: <b>${codes.length}</b> lô nguồn (tự gán) — sản lượng nhập sẽ ghi vào các lô này:
        </p>
        ${plotChips(
          codes.map((code) => ({ code })),
          new Set(),
        )}
      </div>`
    return html`${
      phases().length
        ? html`<p class="mb-2">Lô nguồn của phiếu này được chọn thủ công. Chọn phiên cạo để lấy lô của phiên.</p>`
        : html`<p class="alert alert-warning mb-2">
            ⚠ Điểm này chưa cấu hình phiên cạo — chọn lô thủ công bên dưới (hoặc thiết lập ở 📍 Điểm tiếp nhận).
          </p>`
    }
    ${picker(dialog)}`
  }

  const select = (name: string, options: unknown, change: (value: string) => void) =>
    html`<select
      class="form-select"
      id=${name}
      @change=${({ target }: Event) => change((target as HTMLSelectElement).value)}
    >
      ${options}
    </select>`

  async function save() {
    const day = typed('tollReceiptDay')
    const freshKg = readTyped(typed('tollFreshKg'), kilograms)
    const complain = (text: string) => {
      showToast(text, 'error')
      return false
    }
    if (!day) return complain('Chọn ngày nhập')
    if (!freshKg || freshKg < 0) return complain('Nhập khối lượng tươi')
    // A partner without points can still record a receipt; it is stored with an empty point id and
    // name.
    if (points.length && !form.point) return complain('Chọn điểm tiếp nhận')
    // While the list is loading, or after it failed, no plot is known, so a manual choice can't be
    // saved then.
    const known = Array.isArray(plots) ? (plots as PartnerPlot[]) : []
    const fromPhase = phasePlots()
    // A session's plots win over manual picks. Manual picks are taken in the order of the
    // partner's list and only if it still has them: with plots L1, L2, L3 and picks L3, L1, L9 the
    // receipt gets L1, L3.
    const plotCodes = fromPhase.length
      ? [...fromPhase]
      : known.map(({ code }) => code).filter((code) => picked.has(code))
    if (!plotCodes.length) return complain('Chọn phiên cạo (hoặc lô nguồn) trước')
    // Only an existing receipt can have moved. The lists are compared as comma-joined text, so
    // order counts: L1,L2 and L2,L1 differ. If declaredBefore fails, '' lets the save go on
    // without the notice.
    const isMoved = !!receipt && String(receipt.plotCodes) !== String(plotCodes)
    // Its trucks may let go of it with the save.
    const declared = isMoved && !modules.eudrIsPartner ? await declaredBefore(partner, receipt.id).catch(() => '') : ''
    // An existing number is kept even when the day changes. The session is written only if its
    // plots were used, so a receipt with manual picks carries none. The result tells whether the
    // receipt was sent or waits on this device.
    const arrived = await saveReceipt(
      partner,
      {
        ngay: day,
        receiptNo: receipt?.receiptNo || newReceiptNo(day),
        subtype: form.subtype,
        receptionPointId: form.point,
        receptionPointName: points.find(({ id: point }) => point === form.point)?.name ?? '',
        phase: fromPhase.length ? form.phase : '',
        freshKg,
        drc: 0,
        dryKg: 0,
        plotCodes,
      },
      receipt?.id,
      receipt,
    )
    if (declared)
      await showAlert(
        `Đã lưu. Mủ của phiếu đã vào ${declared}, còn khai lô vườn cũ. Muốn khai lại: rút tờ khai, “Cập nhật lô nguồn”, rồi lập tờ mới.`,
      )
    else if (arrived) showToast(`Đã lưu phiếu nhập (${plotCodes.length} lô nguồn)`, 'success')
    else showToast(`Chưa gửi được: phiếu được giữ trên máy và gửi ${whenSent()}.`, 'warning')
    return true
  }

  openDialog({
    title: `${receipt ? 'Sửa' : 'Thêm'} Phiếu Nhập NL Gia Công`,
    size: 'lg',
    // Drawn again on redraw, so the options follow the form. After opening, a stored receipt keeps
    // its session if the point still has it, otherwise its own plots stay picked for manual
    // choice; a new receipt takes the first session of its point.
    body: (dialog) =>
      html`<div class="row g-3">
        <div class="col-6 col-md-4">
          <label class="form-label k-req" for="tollReceiptDay">Ngày nhập</label>
          ${dateField({ id: 'tollReceiptDay', value: receipt?.ngay ?? today(), ...bounds(RECEIPT_FIELDS, 'ngay') })}
        </div>
        <div class="col-6 col-md-4">
          <label class="form-label k-req" for="tollSubtype">Loại mủ</label>
          ${select(
            'tollSubtype',
            choices(
              Object.entries(SUBTYPE).map(([value, label]) => ({ value, label })),
              form.subtype,
            ),
            (value) => (form.subtype = value as TollKind),
          )}
        </div>
        <div class="col-md-4">
          <label class="form-label k-req" for="tollFreshKg">Khối lượng tươi</label>
          ${numberField({ id: 'tollFreshKg', value: receipt?.freshKg, unit: 'kg', ...kilograms, ...bounds(RECEIPT_FIELDS, 'freshKg') })}
        </div>
        <div class="col-md-6">
          <label class="form-label k-req" for="tollPoint">Điểm tiếp nhận</label>
          ${select(
            'tollPoint',
            points.length
              ? choices(
                  points.map((point) => ({ value: point.id, label: pointLabel(point) })),
                  form.point,
                )
              : html`<option value="">(chưa có điểm — bấm 📍 Điểm tiếp nhận)</option>`,
            onPointChange,
          )}
        </div>
        <div class="col-md-6">
          <label class="form-label" for="tollPhase">Phiên cạo</label>
          ${select(
            'tollPhase',
            phases().length
              ? choices(
                  phases().map((phase) => ({
                    value: phase,
                    label: `Phiên ${phase} (${phasesOf()![phase].length} lô)`,
                  })),
                  form.phase,
                  form.phase ? undefined : '— Chọn lô thủ công —',
                )
              : html`<option value="">— Chưa cấu hình phiên —</option>`,
            (value) => onPhaseChange(value as Phase | ''),
          )}
        </div>
        <div class="col-12">${sources(dialog)}</div>
      </div>`,
    save: { label: 'Lưu phiếu', run: () => trySave(save) },
  })
  // The gardens of a receipt stay its own until somebody chooses a session or another point.
  if (receipt) onPhaseChange(phases().find((phase) => phase === receipt.phase) ?? '')
  else onPointChange(form.point)
}
