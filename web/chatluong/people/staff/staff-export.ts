// The table of assignments as a workbook.
import { showToast } from '#components/toast'
import type { LabLevel } from '#records/laboratory'
import { showDay, today } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import {
  latexTasks,
  levelOf,
  jobLevels,
  otherJobs,
  permissions,
  positionLabel,
  supportJobs,
  svrTasks,
} from '#chatluong/frame/core/levels'
import { loadLibrary } from '#chatluong/frame/libraries'
import { staffAssignments } from '#chatluong/frame/page'

/**
 * The headings and the rows both walk this list, support jobs first, so a level lands under its
 * own heading only as long as both keep using it.
 */
const jobs = [...supportJobs, ...otherJobs]
/**
 * The right to manage staff gets no column. Filtering here, once, keeps headings and ticks the
 * same in number and order.
 */
const rights = permissions.filter(([right]) => right !== 'canManageHR')
const signs = Object.values(jobLevels).map(({ sign, name }) => `${sign} ${name.toLowerCase()}`)

/**
 * Without a level that levelOf accepts, this gives undefined, and the cell has no sign.
 */
const sign = (stored: LabLevel | undefined) => {
  const level = levelOf(stored)
  return level && jobLevels[level].sign
}
/**
 * Takes the second entry of each tuple as heading; the key and the longer third text stay out, as
 * the columns are narrow.
 */
const narrow = (columns: readonly (readonly [string, string, string?])[], nhom: string): ReportColumn[] =>
  columns.map(([, ten]) => ({ ten, nhom, rong: 5.5, kieu: 'ma' }))

export async function exportStaff() {
  try {
    await loadLibrary('excel')
  } catch {
    return // has been told
  }
  if (!staffAssignments.length) return showToast('Không có dữ liệu', 'warning')
  // Each row below is a plain array that follows the order of cot: number, name, position, SVR,
  // latex, jobs, rights, first day, last day, note. A column added in one place needs its cell at
  // the same position in the other, or what follows shifts. A missing last day is written as "Hiện
  // tại", and a right gets its tick only when it is stored as exactly true.
  await BaoCaoExcel.xuat({
    tenTep: `PhanCongNhanSu_ISO17025_${today()}.xlsx`,
    sheet: 'Phan cong nhan su',
    huong: 'ngang',
    tieuDe: 'BẢNG PHÂN CÔNG NHÂN SỰ THEO ISO/IEC 17025',
    caoTieuDe2: 40,
    cot: [
      { ten: 'STT', rong: 4.5, kieu: 'stt' },
      { ten: 'Họ và tên', rong: 20, kieu: 'chu' },
      { ten: 'Chức vụ', rong: 14, kieu: 'chu', xuong: true },
      ...narrow(svrTasks, 'CHỈ TIÊU SVR'),
      ...narrow(latexTasks, 'CHỈ TIÊU LATEX'),
      ...narrow(jobs, 'CÔNG VIỆC'),
      ...narrow(rights, 'QUYỀN TRÊN PHẦN MỀM'),
      { ten: 'Từ Ngày', nhom: 'HIỆU LỰC', rong: 10, kieu: 'ma' },
      { ten: 'Đến Ngày', nhom: 'HIỆU LỰC', rong: 10, kieu: 'ma' },
      { ten: 'Ghi chú', rong: 14, kieu: 'chu', xuong: true },
    ],
    dong: staffAssignments.map((one, at) => [
      at + 1,
      one.name ?? '',
      positionLabel(one.position),
      ...svrTasks.map(([key]) => sign(one.svrIndicators?.[key])),
      ...latexTasks.map(([key]) => sign(one.latexIndicators?.[key])),
      ...jobs.map(([key]) => sign(one.congViec?.[key])),
      ...rights.map(([right]) => (one.permissions?.[right] === true ? '✓' : '')),
      showDay(one.validFrom ?? ''),
      one.validTo ? showDay(one.validTo) : 'Hiện tại',
      one.note ?? '',
    ]),
    ghiChu: [`Ký hiệu: ${signs.join(' · ')} · ✓ = được cấp quyền trên phần mềm.`],
  })
  showToast('Đã xuất Excel!', 'success')
}
