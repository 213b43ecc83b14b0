// The monitoring sheets: which areas are watched, what is still missing today, and a new sheet for an area.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, openDialog } from '#components/dialog'
import { empty } from '#components/screens'
import { showToast } from '#components/toast'
import type { EnvArea, EnvSheet } from '#records/laboratory-registers'
import {
  copyOfArea,
  correctionsOf,
  effectiveRange,
  figure,
  hasEnded,
  judged,
  prescribedRange,
  sheetCode,
  startOf,
  watcherOf,
} from '#src/chatluong/core/environment'
import { _tbTim } from '#src/chatluong/equipment'
import { tenMay } from '#src/chatluong/next-steps/shared'
import { personnelList } from '#src/chatluong/page'
import type { Stored } from '#src/chatluong/register/book'
import { draft, registerFields } from '#src/chatluong/register/form'
import { followBadge, followUp, oldCopy } from '#src/chatluong/register/list'
import { showDay, today } from '#utils/dates'
import { compareText } from '#utils/text'
import { periodOf } from './head'
import { createdNow, openSheet } from './sheet'
import { failed, isRefused, mayWrite } from '#src/chatluong/register/readings'
import { areas, sheets } from './store'

export function sheetsView() {
  const may = mayWrite()
  // One day for the sorting and for every row, so the order and the states shown can't disagree
  // around midnight. Sheets still running come first, then those begun later, then by the area's
  // name.
  const now = today()
  // What is being written comes first.
  const rows = [...sheets.rows].sort(
    (a, b) =>
      Number(hasEnded(a, now)) - Number(hasEnded(b, now)) ||
      compareText(startOf(b), startOf(a)) ||
      compareText(a.ts.tenKhuVuc, b.ts.tenKhuVuc),
  )
  return html`<div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">📋 Phiếu theo dõi nhiệt độ, độ ẩm</h2>
      ${
        may
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => createSheet()}>
              + Tạo phiếu theo dõi
            </button>`
          : nothing
      }
    </div>
    ${oldCopy(sheets)} ${followUp('moitruong', rows, 'phiếu')}
    ${
      rows.length
        ? html`<div class="card k-scroll">
            <table class="table table-hover k-table mb-0">
              <thead>
                <tr>
                  <th>Khu vực</th>
                  <th>Hôm nay</th>
                  <th>Phiếu</th>
                  <th>Thời gian</th>
                  <th class="k-num">Lần ghi</th>
                  <th>Ngoài ngưỡng</th>
                  <th>Tình trạng</th>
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
        : empty('Chưa có phiếu theo dõi nào')
    }`
}

function sheetRow(sheet: Stored<EnvSheet>, now: string, may: boolean) {
  const { ts, maPhieu, id, dongDo } = sheet
  // Counts readings and not violations: one with both temperature and humidity out of range counts
  // once.
  const outside = judged(sheet).filter(({ vp }) => vp.length).length
  const ended = hasEnded(sheet, now)
  const done = dongDo.filter(({ ngay }) => ngay === now).length
  // Without a set frequency one reading a day is enough. With two wanted and one made, the cell
  // warns with '1/2 lần'; with none set, the same reading shows '1 lần' and is in order.
  const wanted = ts.soLanNgay || 1
  const progress = ts.soLanNgay ? `${done}/${wanted} lần` : `${done} lần`
  const open = ({ target }: Event) => {
    // The row opens the sheet wherever it is clicked, except on its buttons. Otherwise the name
    // would open it twice, and the bin would open the sheet it is about to delete.
    if (!(target as Element).closest('button')) openSheet(id)
  }
  return html`<tr style="cursor:pointer" @click=${open}>
    <td>
      <button type="button" class="btn btn-link p-0 text-start" @click=${() => openSheet(id)}>
        ${ts.tenKhuVuc || maPhieu}
      </button>
      ${followBadge('moitruong', sheet)}
    </td>
    <td>${ended ? nothing : html`<span class=${done < wanted ? 'k-st warn' : 'k-st ok'}>${progress}</span>`}</td>
    <td>${maPhieu}</td>
    <td>${periodOf(sheet)}</td>
    <td class="k-num">${dongDo.length}</td>
    <td>${outside ? html`<span class="k-st bad">${outside} lần</span>` : nothing}</td>
    <td>${ended ? html`<span class="k-st">đã hết kỳ</span>` : html`<span class="k-st ok">đang ghi</span>`}</td>
    ${
      may
        ? html`<td>
            <button
              type="button"
              class="btn btn-link"
              aria-label="Xóa phiếu ${maPhieu}"
              title="Xóa"
              @click=${() => deleteSheet(id)}
            >
              🗑️
            </button>
          </td>`
        : nothing
    }
  </tr>`
}

const bold = (text: unknown) => html`<b>${text}</b>`
/**
 * For figures that may be unset; `figure` decides how they are written.
 */
const known = (value: unknown) => bold(figure(value))

/** What the sheet will copy from the area. */
function preview(area: Stored<EnvArea>) {
  // The day comes from the record of the measuring device as it is now. Without one, the remark on
  // validity is left out.
  const due = _tbTim(area.thietBiId)?.nextCalibDate
  const set = correctionsOf(area)
  return html`<div class="border rounded p-2">
    <div>Quy định ${bold(prescribedRange(area) || 'chưa đặt ngưỡng')}</div>
    <div>Hiệu dụng sau khi thu hẹp theo U: ${bold(effectiveRange(area))}</div>
    <div>
      Thiết bị đo: ${bold(tenMay(area.thietBiId) || 'chưa chọn')}${due ? ` (hiệu lực ${showDay(due)})` : nothing} · SHC
      ${known(set.shcNhiet)} / ${known(set.shcAm)} · U ${known(set.uNhiet)} / ${known(set.uAm)}
    </div>
    ${area.soLanNgay ? html`<div>Tần suất bắt buộc: ${bold(`${area.soLanNgay} lần/ngày`)}</div>` : nothing}
  </div>`
}

function period(day: string, due: string | undefined) {
  // Stays undefined when the day isn't known, and lit-html then draws nothing in its place.
  const end = due && ` đến ${showDay(due)}`
  // The sheet runs to the day the calibration of its device ends. Beginning on that very day is
  // still allowed; the red remark appears from the day after, by the same comparison as at saving.
  return html`<p class="mt-3 mb-0">
    Phiếu theo dõi <b>từ ${showDay(day)}${end}</b>${
      due ? ' — hết hiệu lực hiệu chuẩn của nhiệt ẩm kế là hết phiếu' : ' — chưa biết hạn hiệu chuẩn của nhiệt ẩm kế'
    }
    ${due && day > due ? html`<b class="text-danger">— ngày bắt đầu đã quá hạn hiệu chuẩn</b>` : nothing}
  </p>`
}

/** For the area that is named, or any other. */
export function createSheet(khuVucId?: string) {
  if (isRefused()) return
  // Areas that are no longer watched get no new sheets, even when one of them is named by the
  // caller.
  const offered = areas.rows.filter(({ ngungTheoDoi }) => !ngungTheoDoi)
  if (!offered.length) return showToast('Khai khu vực theo dõi trước', 'warning')
  // A missing or unknown id, or that of an area not offered, falls back to the first one on offer.
  const first = offered.find(({ id }) => id === khuVucId) ?? offered[0]!
  // The form changes this object in place; the functions below read the chosen area from it at
  // each call.
  const row = { khuVucId: first.id, ngayBatDau: today(), nguoiTheoDoi: watcherOf(first) }
  // A function, because another area may be chosen while the dialog is open; `due` depends on it
  // and follows.
  const area = () => areas.byId(row.khuVucId)
  const due = () => _tbTim(area()?.thietBiId)?.nextCalibDate
  // Another area brings its own watcher, replacing whatever stood in the field. Changes of the
  // other fields leave the name alone.
  const form = draft('mtPhieu', row, (field) => {
    if (field === 'khuVucId') row.nguoiTheoDoi = watcherOf(area())
  })
  const people = personnelList.map(({ hoTen, name }) => hoTen || name || '').filter(Boolean)
  // Shows the reason and returns false, so that each check in `run` can end with one statement.
  const warn = (message: string): false => {
    showToast(message, 'warning')
    return false
  }
  openDialog({
    title: '📋 Tạo phiếu theo dõi',
    // Drawn from the area chosen at the moment: the preview shows its limits and device, and the
    // line at the end shows how long the sheet would run.
    body: () =>
      html`${registerFields(form, [
          {
            name: 'khuVucId',
            label: 'Khu vực',
            required: true,
            options: offered.map(({ id, ten }) => ({ value: id, label: ten })),
            width: 'full',
          },
        ])}
        <div class="my-3">${area() && preview(area()!)}</div>
        ${registerFields(form, [
          {
            name: 'ngayBatDau',
            label: 'Thời gian bắt đầu theo dõi',
            kind: 'date',
            required: true,
            width: 'full',
          },
          { name: 'nguoiTheoDoi', label: 'Người theo dõi', suggest: people, width: 'full' },
        ])}
        ${area() && row.ngayBatDau ? period(row.ngayBatDau, due()) : nothing}`,
    save: {
      label: '💾 Tạo phiếu',
      // The cheap checks on the form come first, then the sheets are loaded afresh, and only on
      // that list is an open sheet for the area looked for. The dialog closes after the save has
      // succeeded.
      async run(dialog) {
        const chosen = area()
        const { ngayBatDau } = row
        if (!chosen) return warn('Chọn khu vực')
        if (!ngayBatDau) return warn('Chọn thời gian bắt đầu theo dõi')
        // Read once, so the check and the stored copy use the same day even though loading lies
        // between them.
        const last = due()
        if (last && ngayBatDau > last)
          return warn(`Ngày bắt đầu đã quá hạn hiệu chuẩn của nhiệt ẩm kế (${showDay(last)})`)
        // Somebody else may have begun one since this page was opened.
        if (!(await sheets.load())) return failed(new Error(`Không đọc được các phiếu đã có. ${sheets.problem}`))
        // An area has one running sheet at a time. Sheets whose period is over don't count, so the
        // next period can begin. Whether one is over is judged by today, not by the day typed.
        if (sheets.rows.some((sheet) => sheet.ts.khuVucId === chosen.id && !hasEnded(sheet, today())))
          return warn('Khu vực này đang có phiếu mở — mở phiếu đó ra ghi tiếp')
        const maPhieu = sheetCode(ngayBatDau, chosen.ten)
        try {
          // The sheet gets its own `ts`, from which its name, limits and frequency are read later,
          // and starts without readings. An unknown last day is stored as an empty string.
          const { entry } = await sheets.save({
            maPhieu,
            ngayBatDau,
            ts: copyOfArea(chosen, last ?? '', row.nguoiTheoDoi),
            dongDo: [],
          })
          // This dialog is closed before the one of the new sheet opens. `createdNow` has to come
          // before that sheet can be closed, or its next steps would not be offered.
          dialog.close()
          showToast(`Đã tạo phiếu ${maPhieu}`)
          createdNow(entry.id)
          openSheet(entry.id)
        } catch (error) {
          return failed(error)
        }
      },
    },
  })
}

export async function deleteSheet(id: string) {
  const sheet = sheets.byId(id)
  if (!sheet || isRefused()) return
  // The question names the number of readings, since they are stored within the sheet and go with
  // it.
  const sure = await ask({
    title: 'Xóa phiếu theo dõi',
    text: `Xóa phiếu ${sheet.maPhieu} (${sheet.dongDo.length} lần ghi)?\n\nPhiếu là hồ sơ theo kỳ — thiếu một kỳ giữa dãy sẽ bị hỏi.`,
    yes: 'Xóa',
    no: 'Giữ lại',
    danger: true,
  })
  if (!sure) return
  try {
    // Reached only after a yes. An error goes to `failed` instead of leaving a rejected promise
    // behind, as the buttons don't wait for this function.
    await sheets.remove(id)
  } catch (error) {
    failed(error)
  }
}
