// The control sheets, and a new one for a device and a sample.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, openDialog } from '#components/dialog'
import { empty } from '#components/screens'
import { showToast } from '#components/toast'
import type { ControlSample, ControlSheet } from '#records/laboratory-registers'
import {
  controlCode,
  controlEnded,
  controlLimits,
  showValue,
  snapshotOf,
  stepOf,
  warningCounts,
} from '#src/chatluong/core/stability'
import { _tbTim, deviceChoices } from '#src/chatluong/equipment'
import { tenMay } from '#src/chatluong/next-steps/shared'
import { personChoices } from '#src/chatluong/organisation'
import type { Stored } from '#src/chatluong/register/book'
import { draft, registerFields } from '#src/chatluong/register/form'
import { followBadge, followUp, oldCopy } from '#src/chatluong/register/list'
import { userName } from '#utils/current-user'
import { daysBetween, showDay, today } from '#utils/dates'
import { compareText } from '#utils/text'
import { createdNow, openControlSheet } from './sheet'
import { failed, isRefused, mayWrite } from '#src/chatluong/register/readings'
import { samples, sheets } from './store'

/**
 * Lists the control sheets, creates new ones and deletes old ones. A row leads to its sheet or to
 * the question before deletion. A new sheet starts from a sample, which narrows the choice of
 * devices; the form is then checked, the sheets are loaded again to look for one still open, and
 * the new one is saved and shown. The sheet keeps the sample's parameters in its ts, and the list
 * reads them from there, not from the sample. Creating and deleting both stop at once when writing
 * is refused.
 */
export function controlSheetsView() {
  const may = mayWrite()
  const now = today()
  // Sorts a copy, because sort would reorder the book's own rows. A running sheet counts 0 and an
  // ended one 1, so running sheets come first; then the later start, then the code.
  const rows = [...sheets.rows].sort(
    (a, b) =>
      Number(controlEnded(a, now)) - Number(controlEnded(b, now)) ||
      compareText(b.ngayBatDau, a.ngayBatDau) ||
      compareText(a.maPhieu, b.maPhieu),
  )
  return html`<div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">📋 Phiếu kiểm tra độ ổn định</h2>
      ${
        may
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => createControlSheet()}>
              + Tạo phiếu
            </button>`
          : nothing
      }
    </div>
    ${oldCopy(sheets)} ${followUp('ondinh', rows, 'phiếu')}
    ${
      rows.length
        ? html`<div class="card k-scroll">
            <table class="table table-hover k-table mb-0">
              <thead>
                <tr>
                  <th>Thiết bị</th>
                  <th>Chỉ tiêu</th>
                  <th>Hôm nay</th>
                  <th>Phiếu</th>
                  <th>Thời gian</th>
                  <th class="k-num">Lần đo</th>
                  <th>Cảnh báo</th>
                  ${may ? html`<th></th>` : nothing}
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  rows,
                  ({ id }) => id,
                  (row) => sheetRow(row, now, may),
                )}
              </tbody>
            </table>
          </div>`
        : empty('Chưa có phiếu kiểm tra nào')
    }`
}

function sheetRow(sheet: Stored<ControlSheet>, now: string, may: boolean) {
  const { id, ts, maPhieu, dongDo, thietBiId, ngayBatDau } = sheet
  const counts = warningCounts(sheet)
  const done = dongDo.some(({ ngay }) => ngay === now)
  // The end of the period goes before today's reading: a sheet that has ended says so even if it
  // was measured today.
  const state = controlEnded(sheet, now)
    ? html`<span class="k-st">đã hết kỳ</span>`
    : done
      ? html`<span class="k-st ok">đã đo</span>`
      : html`<span class="k-st warn">chưa đo</span>`
  // A click anywhere on the row opens the sheet, except inside a button. Otherwise the delete
  // button would also open the sheet, and the name's button would open it twice.
  return html`<tr
    style="cursor:pointer"
    @click=${({ target }: Event) => (target as Element).closest('button') || openControlSheet(id)}
  >
    <td>
      <button type="button" class="btn btn-link p-0 text-start" @click=${() => openControlSheet(id)}>
        ${tenMay(thietBiId) || maPhieu}
      </button>
      ${followBadge('ondinh', sheet)}
    </td>
    <td>${ts.chiTieuTen}</td>
    <td>${state}</td>
    <td>${maPhieu}</td>
    <td>${[ngayBatDau, ts.hanDung].filter(Boolean).map(showDay).join(' – ')}</td>
    <td class="k-num">${counts.total}</td>
    <td>
      ${counts.do ? html`<span class="k-st bad">${counts.do} ngừng dùng</span>` : nothing}
      ${counts.vang ? html`<span class="k-st warn">${counts.vang} báo bảo trì</span>` : nothing}
      ${counts.chuoi ? html`<span class="k-st bad">${counts.chuoi} vi phạm chuỗi</span>` : nothing}
    </td>
    ${
      may
        ? html`<td>
            <button
              type="button"
              class="btn btn-link"
              aria-label="Xóa phiếu ${maPhieu}"
              title="Xóa"
              @click=${() => deleteControlSheet(id)}
            >
              🗑️
            </button>
          </td>`
        : nothing
    }
  </tr>`
}

/**
 * Sums up what a sheet made from this sample would be judged by, so that it can be checked before
 * the sheet is created.
 */
function parameters(sample: ControlSample) {
  const limits = controlLimits(sample)
  // Missing limits are only a warning here; they don't stop the sheet from being created.
  if (!limits) return html`<span class="text-danger">Mẫu này chưa có Mean và SD: phiếu sẽ không kết luận được.</span>`
  const { mean, low, high, min, max, shc, u } = limits
  const value = (number: number) => showValue(number, sample)
  // Parts that are 0 or empty drop out when joined: with shc 0, u 0.05 and no expiry, only the
  // rounding and the U are shown.
  const more = [
    `Làm tròn ${stepOf(sample)}`,
    shc && `số hiệu chính ${shc}`,
    u && `U của chuẩn ${u}`,
    sample.hanDung && `HSD ${showDay(sample.hanDung)}`,
  ]
  return html`Mean ${value(mean)} ${sample.donVi} · ±SD ${value(low)} – ${value(high)} · Max–Min ${value(min)} –
    ${value(max)}<br />${more.filter(Boolean).join(' · ')}`
}

/**
 * Without an expiry the period has no end. A start on the expiry day itself still passes, as it
 * does in the check before saving.
 */
function period(day: string, { hanDung }: ControlSample) {
  if (!hanDung) return html`Phiếu kiểm soát từ <b>${showDay(day)}</b>`
  return html`Phiếu kiểm soát từ <b>${showDay(day)}</b> đến <b>${showDay(hanDung)}</b> — hết hạn mẫu là hết
    phiếu${
      hanDung < day
        ? html`<span class="text-danger"> — ngày bắt đầu đã quá hạn mẫu</span>`
        : ` (${daysBetween(day, hanDung)} ngày)`
    }`
}

/**
 * The argument presets the device. As a click handler it needs a function around it, or the event
 * would be taken for the device's id.
 */
export function createControlSheet(thietBiId = '') {
  if (isRefused()) return
  const row = { mauId: '', thietBiId, ngayBatDau: today(), nguoiLap: userName() }
  // Looked up at each call, so it follows the choice in the form; undefined until a sample is
  // chosen.
  const sample = () => samples.byId(row.mauId)
  /** Those that the sample is for; all when it names none. */
  const devices = () => {
    const own = deviceChoices().filter(({ value }) => sample()?.thietBiIds?.includes(value))
    // The full list also returns when the sample names devices but none of them is among the
    // choices, so the field is never left empty by the sample alone.
    return own.length ? own : deviceChoices()
  }
  // Runs after a field changes, and only a new sample matters. A single device on offer is taken
  // at once. Otherwise the chosen one stays if it is still offered and is cleared if not: with T1
  // chosen, a sample for T2 and T3 empties the field, so a device no longer on the list can't be
  // saved.
  const form = draft('odPhieu', row, (field) => {
    if (field !== 'mauId') return
    const offered = devices()
    if (offered.length === 1) row.thietBiId = offered[0]!.value
    else if (!offered.some(({ value }) => value === row.thietBiId)) row.thietBiId = ''
  })
  // Returns false so that a check in run can warn and stop in one statement.
  const warn = (message: string): false => {
    showToast(message, 'warning')
    return false
  }
  openDialog({
    title: '📋 Tạo phiếu kiểm tra',
    body() {
      const chosen = sample()
      const offered = devices()
      return html`${registerFields(form, [
        {
          name: 'mauId',
          label: 'Chuẩn kiểm soát',
          required: true,
          options: [
            { value: '', label: '— chọn chuẩn —' },
            ...samples.rows.map(({ id, maMau, chiTieuTen }) => ({
              value: id,
              label: [maMau, chiTieuTen].filter(Boolean).join(' — '),
            })),
          ],
          width: 'full',
        },
        {
          name: 'thietBiId',
          label: 'Thiết bị cần kiểm tra',
          required: true,
          options: offered.length === 1 ? offered : [{ value: '', label: '— chọn thiết bị —' }, ...offered],
          width: 'full',
        },
        { name: 'ngayBatDau', label: 'Thời gian bắt đầu kiểm soát', kind: 'date', required: true, width: 'half' },
        { name: 'nguoiLap', label: 'Người lập', suggest: personChoices().map(({ label }) => label), width: 'half' },
      ])}
      ${
        chosen
          ? html`<div class="border rounded p-2 mt-3">${parameters(chosen)}</div>
              ${row.ngayBatDau ? html`<p class="mt-2 mb-0">${period(row.ngayBatDau, chosen)}</p>` : nothing}`
          : nothing
      }`
    },
    save: {
      label: '💾 Tạo phiếu',
      async run(dialog) {
        const chosen = sample()
        // Taken out before the wait below, so the checks and the saved sheet use the same device
        // and day even if the form changes meanwhile.
        const { thietBiId, ngayBatDau } = row
        if (!chosen) return warn('Chọn mẫu kiểm soát')
        if (!thietBiId) return warn('Chọn thiết bị cần kiểm tra')
        if (!ngayBatDau) return warn('Chọn thời gian bắt đầu kiểm soát')
        if (chosen.hanDung && ngayBatDau > chosen.hanDung)
          return warn(`Ngày bắt đầu đã quá hạn sử dụng của mẫu (${showDay(chosen.hanDung)})`)
        // Somebody else may have begun one since this page was opened.
        if (!(await sheets.load())) return failed(new Error(`Không đọc được các phiếu đã có. ${sheets.problem}`))
        // Only a sheet with the same device and the same sample that is still running today stands
        // in the way. An ended one doesn't, nor does one for another sample on this device.
        const open = sheets.rows.some(
          (one) => one.thietBiId === thietBiId && one.ts.mauId === chosen.id && !controlEnded(one, today()),
        )
        if (open) return warn(`Máy này đang có phiếu mở với mẫu ${chosen.maMau} — mở phiếu đó ra nhập tiếp`)
        // A device that isn't found, or has no code, gives an empty code here and doesn't stop the
        // creation.
        const maPhieu = controlCode(ngayBatDau, _tbTim(thietBiId)?.code ?? '')
        try {
          const { entry } = await sheets.save({
            maPhieu,
            thietBiId,
            ngayBatDau,
            nguoiLap: row.nguoiLap.trim(),
            ts: snapshotOf(chosen),
            dongDo: [],
          })
          dialog.close()
          showToast(`Đã tạo phiếu ${maPhieu}`)
          // Must be set before the sheet's dialog is closed, because closing compares this id with
          // its own to decide on the next steps.
          createdNow(entry.id)
          openControlSheet(entry.id)
        } catch (error) {
          return failed(error)
        }
      },
    },
  })
}

export async function deleteControlSheet(id: string) {
  const sheet = sheets.byId(id)
  if (!sheet || isRefused()) return
  // Names the number of readings that would go with the sheet, and warns that a gap in the series
  // of periods will be questioned.
  const text = `Xóa phiếu ${sheet.maPhieu} (${sheet.dongDo.length} lần đo)?

Phiếu là hồ sơ theo kỳ — thiếu một kỳ giữa dãy sẽ bị hỏi.`
  if (!(await ask({ title: 'Xóa phiếu kiểm tra', text, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    // Reached only after a yes; an error from the removal goes to failed and not to the caller.
    await sheets.remove(id)
  } catch (error) {
    failed(error)
  }
}
