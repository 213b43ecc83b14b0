// The year's list of instruments that are calibrated, verified or checked.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import { calibrationLabel, openCalibItemModal } from '#chatluong/equipment/calibration/calibration-form'
import { deviceConformity, deviceNumber, listedAmong } from '#chatluong/equipment/core/devices'
import { importDeviceList } from '#chatluong/equipment/calibration/calibration-import'
import { formCodeLines } from '#chatluong/frame/form-templates'
import { calibList, calibration, followYear, showYear, shownYear } from './instruments'
import { loadLibrary } from '#chatluong/frame/libraries'
import { asStoredNow, reloadList } from '#chatluong/frame/lists'
import { devices, devicesInOrder } from './equipment'
import { equipment } from '#chatluong/frame/page'
import { softDeleteBatch } from '#chatluong/trash/trash'
import { showDay, today, yearsBack, thisYear } from '#utils/dates'
import { isUnsentId } from '#utils/lists/device-list'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'

export function open() {
  followYear()
  return calibration.load()
}

/**
 * Field, short heading and full name of each form of control. The headings and cells of the table
 * and the columns and cells of the workbook are all built from this list, so a new entry appears
 * in each of them at the same place.
 */
const controls = [
  ['kiemSoatKD', 'KĐ', 'Kiểm định'],
  ['kiemSoatHC', 'HC', 'Hiệu chuẩn'],
  ['kiemSoatKT', 'KT', 'Kiểm tra nội bộ'],
  ['kiemSoatBT', 'BT', 'Bảo trì'],
] as const

/**
 * Somebody who may not write gets only the choice of year and the export: the buttons that change
 * the list are left out here, and the table shows names as plain text instead of links to the
 * form.
 */
export function view() {
  const years = yearsBack()
  const may = me.writes
  const quiet = { look: 'btn btn-outline-secondary' }
  // A failed load is shown with a retry only while there are no rows. Rows that are here already
  // stay on the screen even when a problem is set.
  return html`<div class="k-bar align-items-center mb-2">
      <label for="calibYearSelect">Năm</label>
      <select
        class="form-select w-auto"
        id="calibYearSelect"
        @change=${({ target }: Event) => {
          showYear(+(target as HTMLSelectElement).value)
          redraw()
        }}
      >
        ${choices(years, String(shownYear()))}
      </select>
      <div class="d-flex flex-wrap gap-2 k-push">
        ${
          may
            ? html`${busyButton('📋 Lấy từ sổ thiết bị', importFromEquipment, quiet)}
              ${busyButton('📥 Đọc tệp Excel', importDeviceList, quiet)}`
            : nothing
        }
        ${busyButton('📊 Xuất Excel', exportCalibListExcel, quiet)}
        ${
          may
            ? html`${busyButton('🗑 Xóa toàn bộ', deleteAllCalibList, { look: 'btn btn-outline-danger' })}
              ${button('+ Thêm thiết bị', () => openCalibItemModal(), { look: 'btn btn-primary' })}`
            : nothing
        }
      </div>
    </div>
    ${
      calibration.problem && !calibList.length
        ? failure('Không đọc được danh mục.', 'Kiểm tra mạng rồi thử lại.', () => void calibration.load())
        : calibList.length
          ? table(may)
          : empty(`Năm ${shownYear()} chưa có thiết bị nào trong danh mục`)
    }`
}

/** The list is typed once a year; a certificate that came since may say otherwise. */
function conclusion(item: CalibrationItem) {
  const { ketLuan, year } = item
  // Rows taken from the register start with an empty conclusion. They show nothing here, not even
  // a warning, until one is entered.
  if (!ketLuan) return nothing
  // Only rows of the current year are compared with the register. For another year the device
  // stays undefined, so no warning appears beside an old conclusion.
  const device = year === thisYear() ? listedAmong(equipment)(item)[0] : undefined
  // What the register concludes at present. If the row says PH and the device has become KPH, the
  // cell shows PH with a warning that names KPH below it; the row itself is not changed.
  const now = device && deviceConformity(device)
  return html`<span class=${ketLuan === 'PH' ? 'k-st ok' : 'k-st bad'}>${ketLuan}</span>${
      now && now !== ketLuan ? html`<div class="text-danger">⚠ sổ thiết bị: ${now}</div>` : nothing
    }`
}

/**
 * The first column shows the position in the list, not the stored stt, so it runs from 1 without
 * gaps after a deletion. Where a cell is empty its data-label is given as nothing, which makes lit
 * leave the attribute out.
 */
const table = (may: boolean) =>
  html`<div class="card k-scroll">
    <table class="table table-hover k-table k-stack mb-0">
      <thead>
        <tr>
          <th class="k-num">STT</th>
          <th>Tên thiết bị</th>
          <th>Số hiệu</th>
          <th>Phạm vi đo</th>
          <th>SHC</th>
          <th>KĐBĐ</th>
          <th>Yêu cầu sử dụng</th>
          <th>Kết luận</th>
          ${controls.map(([, short, full]) => html`<th title=${full}>${short}</th>`)}
          <th>Chỉ tiêu</th>
          <th>Cập nhật</th>
        </tr>
      </thead>
      <tbody>
        ${calibList.map(
          (one, at) =>
            html`<tr>
              <td class="k-num k-off">${at + 1}</td>
              <td style="flex-basis:100%">
                ${
                  may
                    ? button(one.tenThietBi, () => openCalibItemModal(one.id), { look: 'btn btn-link p-0 text-start' })
                    : one.tenThietBi
                }
                ${one.subItems?.map(
                  ({ tenThietBi, soHieu }) =>
                    html`<small class="d-block text-secondary"
                      >– ${[tenThietBi, soHieu].filter(Boolean).join(', ')}</small
                    >`,
                )}
              </td>
              <td>${one.soHieu}</td>
              <td>${one.phamViDo}</td>
              <td data-label=${one.shc ? 'SHC' : nothing}>${one.shc}</td>
              <td data-label=${one.kdbdd ? 'KĐBĐ' : nothing}>${one.kdbdd}</td>
              <td data-label=${one.yeuCauSuDung ? 'Yêu cầu' : nothing}>${one.yeuCauSuDung}</td>
              <td>${conclusion(one)}</td>
              ${controls.map(([field, short, full]) => html`<td data-label=${one[field] ? short : nothing}>${one[field] ? html`<b title=${full}>✓</b>` : nothing}</td>`)}
              <td class="k-wrap">${one.chiTieuSD?.map(calibrationLabel).join(', ')}</td>
              <td>${showDay(one.ngayCapNhat)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`

/** Devices of the register that the year's list lacks; their conclusion follows from what is entered later. */
async function importFromEquipment() {
  if (!equipment.length) return showToast('Danh sách thiết bị trống', 'warning')
  // Runs twice, once to count for the question and once more after the yes, so what is written
  // rests on the later look.
  async function missing() {
    // Both sides must be there before they are compared: an old list would let in devices that it
    // has already, and an old register would leave out new ones.
    await Promise.all([asStoredNow(calibration), devices.load()])
    // Numbers are compared in the form that deviceNumber gives them, on both sides. The order of
    // devicesInOrder is kept by the filter and decides the numbering of the new rows.
    const known = new Set(calibList.map(({ soHieu }) => deviceNumber(soHieu)))
    return devicesInOrder().filter(({ code }) => !known.has(deviceNumber(code)))
  }
  const allThere = () => showToast('Danh mục đã có đủ thiết bị của sổ', 'info')
  const { length: count } = await missing()
  if (!count) return allThere()
  const text = `Nhập ${count} thiết bị vào danh mục?`
  if (!(await ask({ title: 'Lấy từ sổ thiết bị', text, yes: 'Nhập' }))) return
  // New rows are numbered on from the length of the list after the second look: with 12 rows
  // there, three devices get 13, 14 and 15.
  const by = me.record?.email ?? ''
  // A colleague may have taken them over while the question stood there.
  const records = (await missing()).map(({ name = '', code = '' }, at) => ({
    year: shownYear(),
    stt: calibList.length + at + 1,
    tenThietBi: name,
    soHieu: code,
    namSD: '',
    nuocSanXuat: '',
    phamViDo: '',
    shc: '',
    kdbdd: '',
    yeuCauSuDung: '',
    ketLuan: '',
    kiemSoatKD: false,
    kiemSoatHC: false,
    kiemSoatKT: false,
    kiemSoatBT: false,
    ngayCapNhat: today(),
    createdBy: by,
    updatedBy: by,
  }))
  // The second look can come out empty although the first did not; then nothing is written and the
  // message is the same as for a complete list.
  if (!records.length) return allThere()
  try {
    await calibration.add(records)
    showToast(`Đã nhập ${records.length} thiết bị!`, 'success')
  } catch (error) {
    showToast(`Không nhập được: ${reasonOf(error)}`, 'error')
  }
}

async function deleteAllCalibList() {
  // Read before the questions, so that both of them and the label in the trash speak of the same
  // year and number.
  const count = calibList.length
  const year = shownYear()
  if (!count) return showToast('Không có dữ liệu để xóa', 'warning')
  const text = `Xóa TOÀN BỘ ${count} thiết bị năm ${year}?

Dữ liệu sẽ được lưu trong Thùng rác 30 ngày.`
  const danger = { no: 'Giữ lại', danger: true }
  // Two questions in a row, and a no to either ends here before anything is touched.
  if (!(await ask({ title: 'Xóa toàn bộ danh mục', text, yes: 'Xóa toàn bộ', ...danger }))) return
  if (!(await ask({ title: `Xác nhận lần 2: Xóa ${count} dòng?`, yes: `Xóa ${count} dòng`, ...danger }))) return
  const ids = calibList.map(({ id }) => id)
  // Rows that have not been sent yet are kept out of the batch and removed by themselves below. Of
  // 10 rows with 2 unsent, the batch gets 8.
  const stored = ids.filter((id) => !isUnsentId(id))
  try {
    const moved = await softDeleteBatch(CALIBRATION_LIST, stored, { label: `DM hiệu chuẩn năm ${year}` })
    // One after the other, and only once the batch has gone through: if that fails, the unsent
    // rows stay.
    for (const id of ids.filter(isUnsentId)) await calibration.remove(id, '', 'Đã xóa dòng chưa gửi trên máy')
    showToast(`Đã xóa ${moved.count} thiết bị! Có thể khôi phục trong Thùng rác.`, 'info')
  } catch (error) {
    showToast(`Không xóa được: ${reasonOf(error)}`, 'error')
  }
  // Stands after the try block so that it also runs after a failure, when some of the rows may be
  // gone already and the screen has to show what is left.
  await reloadList(CALIBRATION_LIST)
}

const group = 'HÌNH THỨC KIỂM SOÁT'
/**
 * Cells are matched to columns by position, so this list and the rows built in
 * exportCalibListExcel must change together. Both have ten entries, then one for each form of
 * control, then the date.
 */
const columns: readonly ReportColumn[] = [
  { ten: 'STT', rong: 4.5, kieu: 'stt' },
  { ten: 'Tên thiết bị', rong: 22, kieu: 'chu', xuong: true },
  { ten: 'Số hiệu', rong: 12, kieu: 'ma', xuong: true },
  { ten: 'Năm SD', rong: 7, kieu: 'ma' },
  { ten: 'Nước SX', rong: 9, kieu: 'chu' },
  { ten: 'Phạm vi đo', rong: 13, kieu: 'chu', xuong: true },
  { ten: 'SHC', rong: 8, kieu: 'chu', xuong: true },
  { ten: 'KĐBĐ', rong: 9, kieu: 'chu', xuong: true },
  { ten: 'Yêu cầu sử dụng', rong: 14, kieu: 'chu', xuong: true },
  { ten: 'Kết luận', rong: 10, kieu: 'chu', xuong: true },
  ...controls.map(([, ten]) => ({ ten, nhom: group, rong: 4.5, kieu: 'ma' }) as const),
  { ten: 'Ngày cập nhật', rong: 10, kieu: 'ma' },
]

async function exportCalibListExcel() {
  await loadLibrary('excel')
  // Comes before the check for an empty list, so that the check and the rows of the workbook go by
  // the same state.
  await asStoredNow(calibration)
  if (!calibList.length) return showToast('Không có dữ liệu', 'warning')
  const year = shownYear()
  // The number is the position, as on the screen, and not stt. A control that applies becomes X
  // and any other an empty cell, in the order of controls, which is also the order of their
  // columns.
  await BaoCaoExcel.xuat({
    tenTep: `TTQLCL03_PL2_${year}.xlsx`,
    sheet: 'PL2',
    huong: 'ngang',
    maBM: formCodeLines('TB-DM', 'Phụ lục 2'),
    tieuDe: `DANH MỤC THIẾT BỊ CẦN HIỆU CHUẨN, KIỂM ĐỊNH, KIỂM TRA NĂM ${year}`,
    cot: columns,
    dong: calibList.map((one, at) => [
      at + 1,
      one.tenThietBi,
      one.soHieu,
      one.namSD,
      one.nuocSanXuat,
      one.phamViDo,
      one.shc,
      one.kdbdd,
      one.yeuCauSuDung,
      one.ketLuan,
      ...controls.map(([field]) => (one[field] ? 'X' : '')),
      showDay(one.ngayCapNhat),
    ]),
    ghiChu: [
      'SHC: sai số hiệu chuẩn · KĐBĐ: độ không đảm bảo đo · KĐ: kiểm định · HC: hiệu chuẩn · KT: kiểm tra nội bộ · BT: bảo trì.',
    ],
  })
  showToast('Đã xuất Excel!', 'success')
}
