// Fields and sheets in which people enter figures, with made-up workers and trolleys.
import { html } from 'lit-html'
import { entrySheet, sheetKeys } from '#components/forms/entry-sheet'
import { personPicker, type Person } from '#components/fields/person-picker'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { tickMatrix } from '#components/fields/tick-matrix'
import { unitSelects } from '#components/fields/unit-selects'

/**
 * Eight filled rows and twelve blank ones, so both states show. Temperatures climb from 118.5 by
 * one degree a row: row 05 has 122.5 and is the first above the limit of 122 used in `line`. Blank
 * figures are null, not 0, so that they read as not entered.
 */
const rows = Array.from({ length: 20 }, (_, at) => ({
  id: String(at + 1).padStart(2, '0'),
  in: at < 8 ? `0${6 + (at % 3)}:05` : '',
  temperature: at < 8 ? 118.5 + at : null,
  moisture: at < 8 ? 0.4 + at / 30 : null,
  note: '',
}))
/**
 * One sheet for the whole module, so unsaved entries outlive a redraw; `line`, the save bar and
 * `save` all work on it.
 */
const sheet = entrySheet()
const line = ({ id, ...row }: (typeof rows)[number]) => {
  // Asks the sheet, with the row's figure passed along, so the mark can follow what is typed
  // before it is saved. An empty cell becomes 0 and gets no mark; 122 exactly is still "ok".
  const heat = Number(sheet.value(id, 'temperature', row.temperature) ?? 0)
  return html`<tr>
    <th scope="row" class="k-fix">${id}</th>
    ${sheet.cell(id, 'in', row.in, { kind: 'time', label: `Giờ vào, thùng ${id}` })}
    ${sheet.cell(id, 'temperature', row.temperature, {
      kind: 'number',
      decimals: 1,
      label: `Nhiệt độ, thùng ${id}`,
      mark: heat ? (heat > 122 ? 'high' : 'ok') : undefined,
    })}
    ${sheet.cell(id, 'moisture', row.moisture, { kind: 'number', decimals: 2, label: `Độ ẩm, thùng ${id}` })}
    ${sheet.cell(id, 'note', row.note, { label: `Ghi chú, thùng ${id}` })}
  </tr>`
}

const teams = Array.from({ length: 6 }, (_, at) => ({ idphongban: `D${at + 1}`, ten_doi: `Đội ${at + 1}` }))
/**
 * Teams are dealt out in turn: T1 belongs to D1, T6 to D6 and T7 to D1 again.
 */
const points = Array.from({ length: 40 }, (_, at) => ({
  idbophan: `T${at + 1}`,
  idphongban: `D${(at % 6) + 1}`,
  ten_to: `Tổ ${at + 1}`,
}))
/**
 * Enough people to try the pickers with a long list. Four first parts and five last parts give
 * only 20 different names, so the number at the end keeps them apart. Names with Đ and Ớt give a
 * search accents to cope with.
 */
const workers = Array.from({ length: 1200 }, (_, at) => ({
  idnhanvien: `CN${at + 1}`,
  ten_nhanvien: `${['Nguyễn Văn', 'Trần Thị', 'Lê', 'Điểu'][at % 4]} ${['An', 'Bình', 'Đào', 'Hưng', 'Ớt'][at % 5]} ${at + 1}`,
  idphongban: `D${(at % 6) + 1}`,
  idbophan: `T${(at % 40) + 1}`,
}))
const units = unitSelects({ catalogs: { teams: () => teams, points: () => points, workers: () => workers } })
const items = workers.map((one) => ({ value: one.idnhanvien, text: one.ten_nhanvien, subtitle: one.idphongban }))
/**
 * Choices live in module variables, outside `view`, so a redraw shows them again. Changing
 * `worker` needs an explicit redraw because the "Đã chọn" text beside the field is drawn from it.
 */
let worker = ''
let leader = ''
/**
 * The picker is handed this very array, and `choose` adds and removes in place. An unticked uid
 * must be in it: with an index of -1, splice would take out the last member instead.
 */
const members: string[] = []
const people: Person[] = workers.slice(0, 300).map((one, at) => ({
  uid: one.idnhanvien,
  ten: one.ten_nhanvien,
  phong: ['Phòng Kỹ thuật', 'Phòng Kế toán'][at % 2],
  chucVu: 'Nhân viên',
}))
/**
 * Ticked cells, keyed by row id and column id joined without a separator: "Sấy" and "Xem" give
 * "SấyXem". That is unambiguous for these labels; other ids must not run together into the same
 * key.
 */
const rights = new Set<string>()

export const view = () => html`
  <section class="k-bar">
    ${units.select('team')} ${units.select('point')} ${units.select('worker')}
    <div style="width:16rem">
      <label class="form-label" for="galleryWorker">Tìm công nhân</label>
      ${searchSelect({
        id: 'galleryWorker',
        items,
        value: worker,
        placeholder: '— Chọn công nhân —',
        choose: (value) => {
          worker = value
          redraw()
        },
      })}
    </div>
    <span>Đã chọn: ${worker || '—'}</span>
  </section>
  <section class="card">
    <div class="k-scroll" style="max-height:20rem">
      <table class="k-sheet w-100" @keydown=${sheetKeys}>
        <thead>
          <tr>
            <th class="k-fix">Thùng</th>
            <th>Vào</th>
            <th>Nhiệt độ (°C)</th>
            <th>Độ ẩm (%)</th>
            <th>Ghi chú</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(line)}
        </tbody>
      </table>
    </div>
    <div class="k-save">
      <span class="k-st info">${sheet.count} ô chưa lưu</span>
      <button type="button" class="btn btn-outline-secondary k-push" @click=${sheet.drop}>Bỏ thay đổi</button>
      <button type="button" class="btn btn-primary" @click=${save}>💾 Lưu nhật ký</button>
    </div>
  </section>
  <section class="row g-3">
    <div class="col-12 col-md-4">
      ${personPicker({
        id: 'leader',
        label: 'Tổ trưởng',
        people,
        chosen: leader,
        choose: (uid) => {
          leader = uid
        },
      })}
    </div>
    <div class="col-12 col-md-4">
      ${personPicker({
        id: 'members',
        label: 'Thành viên',
        people,
        chosen: members,
        choose: (uid, ticked) => {
          if (ticked) members.push(uid)
          else members.splice(members.indexOf(uid), 1)
        },
      })}
    </div>
    <div class="col-12 col-md-4">
      ${tickMatrix({
        corner: 'Quyền',
        rows: ['Cân mủ', 'Sấy', 'Ép bành'].map((label) => ({ id: label, label })),
        columns: ['Xem', 'Nhập', 'Sửa', 'Xóa'].map((label) => ({ id: label, label })),
        has: (row, column) => rights.has(row + column),
        tick: (row, column, ticked) => (ticked ? rights.add(row + column) : rights.delete(row + column)),
      })}
    </div>
  </section>
`

/**
 * Moves the sheet's entries into `rows`, which stand in for a server's records.
 */
function save() {
  const sent = sheet.changes()
  // Entries are found by row id, not by position. The lookup cannot miss as long as the sheet's
  // cells are made from `rows`, as `line` does; only the changed cells are overwritten.
  for (const [id, cells] of sent)
    Object.assign(
      rows.find((row) => row.id === id)!,
      cells,
    )
  // Comes after the merge: once the sheet counts these entries as saved, the cells depend on
  // `rows` already holding the new values.
  sheet.saved(sent)
}
