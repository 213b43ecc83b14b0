// Reception points of a partner, and which plots are tapped in each session there.
import { html } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog, showConfirm } from '#components/dialog'
import { failure, redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { viewSwitch } from '#components/tables/view-switch'
import type { PartnerPlot } from '#records/plots'
import { type Phase, PHASES, TOLL_POINTS, type TollPoint } from '#records/toll'
import { me } from '#utils/me'
import { EudrToll } from './toll'
import { EudrTollDelivery, refreshPartner } from './toll-delivery'
import { FirestoreService } from '#utils/documents/firestore-service'
import { plotChips, chosenPartner, tableHead, messageRow, rowButton, trySave } from './toll-parts'

/**
 * Shows the reception points of the chosen partner in a dialog and lets those who may write add,
 * correct and delete them. The form keeps the plots tapped in each session in a working copy,
 * which the chips change and saving writes together with the other fields. After a write
 * refreshPartner is awaited, since renderPoints takes its points from EudrTollDelivery. The
 * sessions stored here are the ones that assign plots to a receipt in the intake dialog.
 */
export function openPoints() {
  const partner = chosenPartner()
  if (!partner) return
  openDialog({
    title: `📍 Điểm tiếp nhận — ${EudrToll.nameOf(partner)}`,
    size: 'lg',
    body: () => renderPoints(partner),
    buttons: () => (me.writes ? button('+ Thêm điểm', () => openPointForm(), { look: 'btn btn-primary' }) : ''),
  })
}

function renderPoints(partner: string) {
  const points = EudrTollDelivery.pointsForPartner(partner)
  return html`<div class="k-scroll">
    <table class="table table-hover k-table">
      ${tableHead('Mã', 'Tên điểm', 'Địa điểm', 'Thao tác')}
      <tbody>
        ${
          points.length
            ? points.map(
                ({ id, code, name, active, location }) =>
                  html`<tr>
                    <td>${code || '—'}</td>
                    <td class="k-wrap">
                      ${name} ${active === false ? html`<span class="text-secondary">(ẩn)</span>` : ''}
                    </td>
                    <td class="k-wrap">${location}</td>
                    <td>
                      ${
                        me.writes
                          ? [
                              rowButton('✏️', 'Sửa điểm', () => openPointForm(id)),
                              rowButton('🗑️', 'Xóa điểm', () => removePoint(id)),
                            ]
                          : ''
                      }
                    </td>
                  </tr>`,
              )
            : messageRow('Chưa có điểm tiếp nhận. Bấm "+ Thêm điểm".', 4)
        }
      </tbody>
    </table>
  </div>`
}

/**
 * The order matters: saving unpacks the typed values by place as code, name, location and note.
 * The names also make the input ids, such as point-code.
 */
const fields: [name: 'code' | 'name' | 'location' | 'note', label: string][] = [
  ['code', 'Mã điểm'],
  ['name', 'Tên điểm'],
  ['location', 'Địa điểm'],
  ['note', 'Ghi chú'],
]

/**
 * Gives each session a new array, empty when the point has none. togglePhasePlot changes these
 * arrays in place, so without the copies it would alter the loaded point, which saving still needs
 * as the earlier state.
 */
const phasesOf = (point?: TollPoint) =>
  Object.fromEntries(PHASES.map((phase) => [phase, [...(point?.phases?.[phase] ?? [])]])) as Record<Phase, string[]>

function openPointForm(id?: string) {
  const partner = chosenPartner()
  if (!partner) return
  // Without an id, or with one that is gone, point is undefined and saving creates a new point.
  const point = EudrTollDelivery.pointsForPartner(partner).find((one) => one.id === id)
  const phases = phasesOf(point)
  // The session whose plots are on show. It decides which list a chip changes; saving writes the
  // lists of all sessions.
  let active: Phase = 'A'
  let plots: readonly PartnerPlot[] | 'loading' | 'failed' = 'loading'

  async function loadPlots() {
    plots = 'loading'
    redraw()
    // A failed read becomes a value, so grid can show the failure and offer loadPlots again.
    plots = await EudrToll.getPlots(partner).catch(() => 'failed' as const)
    redraw()
  }

  function togglePhasePlot(code: string, dialog: Dialog) {
    const codes = phases[active]
    // Codes keep the order of choosing: from L1, L2 a click on L1 leaves L2, and a second click
    // gives L2, L1.
    if (codes.includes(code)) codes.splice(codes.indexOf(code), 1)
    else codes.push(code)
    dialog.changed = true
    redraw()
  }

  const grid = (dialog: Dialog) => {
    if (plots === 'loading') return html`<p class="text-secondary m-0">Đang tải lô đối tác...</p>`
    if (plots === 'failed') return failure('Không tải được lô của đối tác.', 'Kiểm tra mạng rồi thử lại.', loadPlots)
    if (!plots.length)
      return html`<p class="alert alert-warning m-0">Đối tác chưa có GeoJSON. Upload ở Cài đặt → Gia công.</p>`
    return plotChips(plots, new Set(phases[active]), (code) => togglePhasePlot(code, dialog))
  }

  openDialog({
    title: point ? 'Sửa điểm tiếp nhận' : 'Thêm điểm tiếp nhận',
    size: 'lg',
    // Redraws come while the form is being filled, when plots arrive or a chip is clicked; hence
    // unlessTyped around the stored values.
    body: (dialog) =>
      html`<div class="row g-3">
        ${fields.map(
          ([name, label]) =>
            html`<div class="col-md-6">
              <label class=${name === 'name' ? 'form-label k-req' : 'form-label'} for="point-${name}">${label}</label>
              <input
                class="form-control"
                id="point-${name}"
                autocomplete="off"
                .value=${unlessTyped(point?.[name] ?? '')}
              />
            </div>`,
        )}
        <label class="form-check col-12 ms-2">
          <input
            class="form-check-input"
            type="checkbox"
            id="point-active"
            .checked=${unlessTyped(point?.active !== false)}
          />
          Đang hoạt động
        </label>
        <div class="col-12">
          <div class="form-label">Lô cạo của từng phiên</div>
          ${viewSwitch(
            'Phiên cạo',
            PHASES.map((phase) => [phase, `Phiên ${phase} (${phases[phase].length})`] as const),
            active,
            (phase) => {
              active = phase
              redraw()
            },
          )}
          <div class="mt-2">${grid(dialog)}</div>
        </div>
      </div>`,
    save: {
      label: 'Lưu điểm',
      run: () =>
        trySave(async () => {
          const [code, name, location, note] = fields.map(([one]) => typed(`point-${one}`)) as [
            string,
            string,
            string,
            string,
          ]
          // The name is the one required field; without it the save ends here, before anything is
          // written.
          if (!name) {
            showToast('Nhập tên điểm tiếp nhận', 'error')
            return false
          }
          const shown = (document.getElementById('point-active') as HTMLInputElement).checked
          const data = { code, name, location, note, active: shown }
          // The last argument brings the stored point to the shape of the form: a missing active
          // becomes true and missing sessions become empty lists, so fields nobody touched are
          // equal on both sides.
          await (point
            ? FirestoreService.updateDoc(
                TOLL_POINTS,
                point.id,
                { ...data, phases },
                { ...point, active: point.active !== false, phases: phasesOf(point) },
              )
            : FirestoreService.createDoc(TOLL_POINTS, { tollPartnerId: partner, ...data, phases }))
          await refreshPartner(partner)
          showToast('Đã lưu điểm tiếp nhận', 'success')
        }),
    },
  })
  // Runs after the dialog is opened, since loadPlots redraws at once to show the loading text. Its
  // read failures are caught inside, so the promise can be dropped.
  void loadPlots()
}

async function removePoint(id: string) {
  const point = EudrTollDelivery.pointsForPartner(chosenPartner()).find((one) => one.id === id) as TollPoint
  // Receipts and shipments that name the point: 3 receipts and 1 shipment make 4. They don't block
  // the deletion, they change the question; nothing here touches their receptionPointId.
  const used = [
    ...EudrTollDelivery.forPartner(point.tollPartnerId),
    ...EudrTollDelivery.forShipments(point.tollPartnerId),
  ].filter(({ receptionPointId }) => receptionPointId === id).length
  const question = used
    ? `⚠ Điểm này đang gắn ${used} phiếu/chuyến. Xóa điểm sẽ làm các phiếu đó MẤT tham chiếu điểm tiếp nhận. Vẫn xóa?`
    : 'Xóa điểm tiếp nhận này?'
  if (!(await showConfirm(question))) return
  await trySave(async () => {
    await FirestoreService.deleteDoc(TOLL_POINTS, id)
    await refreshPartner(point.tollPartnerId)
    showToast('Đã xóa', 'success')
    redraw()
  }, 'Lỗi xóa')
}
