// Numbered forms of one kind (internal checks, maintenance, checks between calibrations): list, dialog, print, workbook.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { EQUIPMENT_SHEET_FIELDS, type EquipmentSheet, equipmentSheets, type SheetType } from '#records/equipment-sheets'
import type { DeviceWork } from '#records/laboratory-devices'
import { controlPlanOf, betweenCalibrations } from '#chatluong/equipment/core/control-plan'
import { indicatorsOfDevice } from '#chatluong/equipment/core/devices'
import { deviceChoices } from './equipment'
import { formCodes } from '#chatluong/frame/form-templates'
import { loadLibrary } from '#chatluong/frame/libraries'
import { asStoredNow, labList } from '#chatluong/frame/lists'
import { peopleNames } from '#chatluong/frame/organisation'
import { equipment } from '#chatluong/frame/page'
import { formDraft, type Field, registerFields } from '#chatluong/register-frame/register-form'
import { factsTable, printRegister } from '#chatluong/register-frame/register-print'
import { showDay } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { changedFields } from '#utils/together/merged-members'

/**
 * The label goes into titles and questions, the appendix number into the heading on paper and the
 * workbook's name; work is the key under which edit finds the cycle in a device's control plan.
 */
const PHIEU_CONFIG: Record<SheetType, { label: string; appendix: number; work: DeviceWork }> = {
  KT: { label: 'kiểm tra nội bộ', appendix: 4, work: 'kiemtra' },
  BT: { label: 'bảo trì', appendix: 6, work: 'baotri' },
  GKHC: { label: 'kiểm tra giữa kỳ hiệu chuẩn', appendix: 8, work: 'gkhc' },
}

/**
 * The order is bound to the cells that exportExcel builds for a row, twelve of each. A column
 * added or moved here needs the same change there, or values end up under the wrong heading.
 */
const columns: readonly ReportColumn[] = [
  { ten: 'STT', rong: 4.5, kieu: 'stt' },
  { ten: 'Số phiếu', rong: 9, kieu: 'ma' },
  { ten: 'Tên thiết bị', rong: 18, kieu: 'chu', xuong: true },
  { ten: 'Số hiệu', rong: 9, kieu: 'ma' },
  { ten: 'Chu kỳ', rong: 7, kieu: 'ma' },
  { ten: 'Ngày thực hiện', rong: 10, kieu: 'ma' },
  { ten: 'Chỉ tiêu sử dụng', rong: 12, kieu: 'chu', xuong: true },
  { ten: 'Nơi sử dụng', rong: 11, kieu: 'chu', xuong: true },
  { ten: 'Nội dung', rong: 22, kieu: 'chu', xuong: true },
  { ten: 'Kết luận', rong: 9, kieu: 'ma' },
  { ten: 'Người thực hiện', rong: 13, kieu: 'chu' },
  { ten: 'Kiến nghị', rong: 14, kieu: 'chu', xuong: true },
]

/**
 * Anything but 'dat' reads as not passed, a missing conclusion included, so table, print and
 * workbook agree on such a sheet.
 */
const verdict = ({ ketLuan }: Pick<EquipmentSheet, 'ketLuan'>) => (ketLuan === 'dat' ? 'Đạt' : 'Không đạt')
/** The year in two digits, for a narrow column. */
const shortDate = (day = '') => day.replace(/^\d\d(\d\d)-(\d\d)-(\d\d)$/, '$3/$2/$1')
/**
 * Its keys also decide what edit takes from a stored sheet: a field missing here would reach
 * neither the form nor the save. The values are strings because run trims each of them.
 */
const empty = {
  soPhieu: '',
  tenThietBi: '',
  soHieu: '',
  chuKy: '',
  ngayThucHien: '',
  chiTieuSD: '',
  noiSuDung: '',
  noiDung: '',
  ketLuan: 'dat',
  nguoiThucHien: '',
  kienNghi: '',
}
type Form = typeof empty

/** The tab of a kind: `export const { view, open } = sheetsTab('KT')`. */
export function sheetsTab(type: SheetType) {
  const { label, appendix, work } = PHIEU_CONFIG[type]
  const list = labList<EquipmentSheet>(equipmentSheets[type])
  /** On paper, by the procedure of the day on which the work was done. */
  const heading = (day?: string) => [`Phụ lục ${appendix}`, formCodes('TB-DM', day)[1]].filter(Boolean)

  function edit(id?: string) {
    const stored = list.byId(id)
    // Lays the stored values over the blank sheet, key by key of empty, so the id and the stamps
    // stay out of the form. A null or absent field falls back to the blank value; a stored empty
    // text stays empty.
    const row: Form = {
      ...empty,
      ...(stored &&
        Object.fromEntries(
          Object.keys(empty).map((key) => [key, stored[key as keyof Form] ?? empty[key as keyof Form]]),
        )),
    }
    // The values as the dialog opened. The form changes row in place, so without this copy run
    // would have nothing to compare with. The values are strings, so a shallow copy is enough.
    const shown = { ...row }
    const device = { id: '' }
    const form = formDraft('plPhieu', row, undefined, EQUIPMENT_SHEET_FIELDS)
    // Choosing a device overwrites five fields with what the register says now, even those already
    // typed. The choice of typing by hand has an empty id: when no device matches it, the fields
    // stay as they are.
    const pick = formDraft('plMay', device, () => {
      const one = equipment.find(({ id: other }) => other === device.id)
      if (!one) return
      const { name = '', code = '', location = '' } = one
      const plan = controlPlanOf(one)
      // Checks between calibrations take their cycle from betweenCalibrations, the other kinds
      // from the plan under their own key. Without a figure, or with 0, the cycle is left blank; 6
      // gives '6 tháng'.
      const months = work === 'gkhc' ? betweenCalibrations(plan)?.half : plan[work]?.chuKy
      // Written into the existing object, because the form and run both hold on to this same row.
      Object.assign(row, {
        tenThietBi: name,
        soHieu: code,
        noiSuDung: location,
        chuKy: months ? `${months} tháng` : '',
        chiTieuSD: indicatorsOfDevice(one)
          .map(({ ten }) => ten)
          .join(', '),
      })
    })
    const fields: Field[] = [
      { name: 'soPhieu', label: 'Số phiếu', required: true },
      { name: 'tenThietBi', label: 'Tên thiết bị', required: true },
      { name: 'soHieu', label: 'Số hiệu', required: true },
      { name: 'chuKy', label: 'Chu kỳ' },
      { name: 'ngayThucHien', label: 'Ngày thực hiện', kind: 'date' },
      { name: 'chiTieuSD', label: 'Chỉ tiêu sử dụng' },
      { name: 'noiSuDung', label: 'Nơi sử dụng' },
      {
        name: 'ketLuan',
        label: 'Kết luận',
        options: [
          { value: 'dat', label: 'Đạt' },
          { value: 'khongdat', label: 'Không đạt' },
        ],
      },
      { name: 'nguoiThucHien', label: 'Người thực hiện', suggest: peopleNames() },
      { name: 'noiDung', label: 'Nội dung', kind: 'area', width: 'full' },
      { name: 'kienNghi', label: 'Kiến nghị', kind: 'area', width: 'full' },
    ]
    openDialog({
      size: 'lg',
      title: `${stored ? 'Chỉnh sửa' : 'Thêm'} phiếu ${label}`,
      // A function, so that a new drawing takes the current values, such as those just filled in
      // from the register. A stored sheet gets no device picker, so its recorded texts are not
      // replaced by today's register.
      body: () =>
        html`${
          stored
            ? nothing
            : html`<div class="mb-3">
                ${registerFields(pick, [
                  {
                    name: 'id',
                    label: 'Lấy từ sổ thiết bị',
                    options: [{ value: '', label: '— nhập tay —' }, ...deviceChoices()],
                    width: 'full',
                  },
                ])}
              </div>`
        }
        ${registerFields(form, fields)}`,
      save: {
        label: '💾 Lưu',
        async run() {
          // Trimmed before the check, so a sheet number made of spaces counts as empty and is
          // refused. The result is a new object; row keeps what was typed.
          const record = Object.fromEntries(Object.entries(row).map(([key, value]) => [key, value.trim()])) as Form
          if (!record.soPhieu || !record.tenThietBi || !record.soHieu) {
            showToast('Vui lòng nhập số phiếu, tên và số hiệu TB', 'error')
            return false
          }
          const by = me.record?.email ?? ''
          const stamps = { updatedBy: by, ...(!stored && { createdBy: by }) }
          // A stored sheet is compared with the copy from the opening, so that a correction of
          // kienNghi alone need not write the other ten fields over somebody else's edits. A new
          // sheet goes whole.
          const fields = stored ? changedFields(record, shown) : record
          const said = stored ? 'Cập nhật thành công!' : 'Thêm thành công!'
          await list.save({ ...fields, ...stamps }, stored?.id, said, stored && shown)
        },
      },
    })
  }

  async function remove(one: EquipmentSheet) {
    if (!(await ask({ title: 'Xóa phiếu này?', text: one.soPhieu, yes: 'Xóa phiếu', no: 'Giữ lại', danger: true })))
      return
    await list
      .remove(one.id, `Phiếu ${label} ${one.soPhieu}`)
      .catch((error: unknown) => showToast(`Không xóa được: ${reasonOf(error)}`, 'error'))
  }

  // Takes just the id from the clicked row: the rest of that object may be older than the list
  // after asStoredNow, so the sheet is looked up again and may turn out to be gone.
  async function print({ id }: EquipmentSheet) {
    await asStoredNow(list)
    const one = list.byId(id)
    if (!one) return showToast('Phiếu này đã bị xóa trên máy khác.', 'warning')
    const title = `Phiếu ${label}`
    // The heading follows the day of the work, not of the printing. An internal check numbered 12
    // gets a subtitle beginning 'Số 12 — Phụ lục 4', followed by the form code if that day has
    // one.
    printRegister({
      title,
      name: `${title} ${one.soPhieu}`,
      subtitle: [`Số ${one.soPhieu}`, ...heading(one.ngayThucHien)].join(' — '),
      signs: [['Người thực hiện', one.nguoiThucHien], 'Phụ trách phòng'],
      body: html`${factsTable([
          ['Tên thiết bị', one.tenThietBi],
          ['Số hiệu', one.soHieu],
          ['Chu kỳ', one.chuKy],
          ['Ngày thực hiện', showDay(one.ngayThucHien)],
          ['Chỉ tiêu sử dụng', one.chiTieuSD],
          ['Nơi sử dụng', one.noiSuDung],
        ])}
        <h2>Nội dung</h2>
        <div class="box">${one.noiDung}</div>
        <h2>Kết luận</h2>
        <div class="box">${verdict(one)}</div>
        <h2>Kiến nghị</h2>
        <div class="box">${one.kienNghi}</div>`,
    })
  }

  async function exportExcel() {
    await loadLibrary('excel')
    await asStoredNow(list)
    // Checked after the refresh, so it judges the rows that would be written and not those held
    // before.
    if (!list.rows.length) return showToast('Không có dữ liệu', 'warning')
    // heading gets no day here, because one workbook can hold sheets of many days.
    await BaoCaoExcel.xuat({
      tenTep: `TTQLCL03_PL${appendix}.xlsx`,
      sheet: `PL${appendix}`,
      huong: 'ngang',
      maBM: heading(),
      tieuDe: `DANH SÁCH PHIẾU ${label.toUpperCase()}`,
      cot: columns,
      dong: list.rows.map((one, at) => [
        at + 1,
        one.soPhieu,
        one.tenThietBi,
        one.soHieu,
        one.chuKy,
        showDay(one.ngayThucHien),
        one.chiTieuSD,
        one.noiSuDung,
        one.noiDung,
        verdict(one),
        one.nguoiThucHien,
        one.kienNghi,
      ]),
    })
    showToast('Đã xuất Excel!', 'success')
  }

  const row = (one: EquipmentSheet, at: number, may: boolean) => {
    // The sheet's number goes into the spoken name: the visible signs are the same in each row,
    // and a screen reader could not tell the buttons apart.
    const action = (sign: string, name: string, run: () => unknown) =>
      html`<button
        type="button"
        class="btn btn-link p-1"
        title=${name}
        aria-label="${name} phiếu ${one.soPhieu}"
        @click=${run}
      >
        ${sign}
      </button>`
    // Printing is offered to readers too; changing and removing are drawn for those who may write.
    return html`<tr>
      <td class="k-num k-off">${at + 1}</td>
      <td style="flex-basis:100%"><b>${one.soPhieu}</b></td>
      <td>${one.tenThietBi}</td>
      <td>${one.soHieu}</td>
      <td data-label="Chu kỳ">${one.chuKy}</td>
      <td>${shortDate(one.ngayThucHien)}</td>
      <td>${one.chiTieuSD}</td>
      <td>${one.noiSuDung}</td>
      <td><span class=${one.ketLuan === 'dat' ? 'k-st ok' : 'k-st bad'}>${verdict(one)}</span></td>
      <td class="text-nowrap k-acts">
        ${may ? action('✎', 'Sửa', () => edit(one.id)) : nothing} ${action('🖨', 'In', () => print(one))}
        ${may ? action('🗑', 'Xóa', () => remove(one)) : nothing}
      </td>
    </tr>`
  }

  function view() {
    const may = me.writes
    // Ten columns: STT and the nine headings of the array, the last one empty above the buttons.
    // The colspan of the empty row and the cells in row depend on that number.
    return html`<div class="k-bar align-items-center mb-2">
        <h3 class="h6 m-0">Phiếu ${label}</h3>
        <div class="d-flex gap-2 k-push">
          ${busyButton('📊 Xuất Excel', exportExcel, { look: 'btn btn-outline-secondary' })}
          ${may ? html`<button type="button" class="btn btn-primary" @click=${() => edit()}>+ Thêm phiếu</button>` : nothing}
        </div>
      </div>
      ${list.problem ? html`<div class="alert alert-warning py-2">Không đọc được máy chủ: đang hiện bản trên máy này.</div>` : nothing}
      <div class="card k-scroll">
        <table class="table table-hover k-table k-stack mb-0">
          <thead>
            <tr>
              <th class="k-num">STT</th>
              ${[
                'Số phiếu',
                'Tên thiết bị',
                'Số hiệu',
                'Chu kỳ',
                'Ngày',
                'Chỉ tiêu',
                'Nơi sử dụng',
                'Kết luận',
                '',
              ].map((head) => html`<th>${head}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${
              list.rows.length
                ? list.rows.map((one, at) => row(one, at, may))
                : html`<tr>
                    <td colspan="10" class="text-center text-secondary">Chưa có dữ liệu</td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>`
  }
  // view draws what the list holds and requests nothing itself; open is what loads it.
  return { view, open: () => list.load() }
}
