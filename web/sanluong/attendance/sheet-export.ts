// The attendance sheets of a month and a year as paper forms, with every row that the filters leave.
import { showAlert } from '#components/dialog'
import { mayExportReports } from '#sanluong/rights'
import type { Cell } from '#utils/papers/excel'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { pointName } from '#sanluong/core/names'
import { yearSum } from './core/year'
import { incompleteText, monthData, monthOnPaper, monthText } from './month-view'
import { missingText, MONTHS, yearData, yearOnPaper } from './year-view'

/**
 * Turns the loaded month or year sheet into an Excel form. Both exports take data and filtered
 * rows from their view module, stop with a message when there is nothing to print, then test the
 * right to export. They share the four leading columns about the worker, the signature line and
 * the summing helper. Cells go to columns by position, so headings, rows and totals have to keep
 * the same length and order.
 */
const people = (number: number, codeWidth: number, name: number): ReportColumn[] => [
  { ten: 'STT', rong: number, kieu: 'stt' },
  { ten: 'Mã NV', rong: codeWidth, kieu: 'ma' },
  { ten: 'Họ và tên', rong: name, kieu: 'chu' },
  { ten: 'Điểm tiếp nhận', rong: 18.5, kieu: 'chu' },
]
const ky = ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU']
const total = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0)

/**
 * Two legends, because the marks mean different things: in a computed month X rests on a weighing,
 * in a live month on the plan alone.
 */
const NOTE =
  'Ký hiệu: X = đi làm (có cân sản lượng ngày đó) · N = nghỉ (có trong kế hoạch cạo mà không cân) · để trống = không có lịch cạo.'
/** Nobody looked at the weighings. */
const LIVE_NOTE =
  'Ký hiệu: X = có kế hoạch cạo, không báo nghỉ · N = điểm tiếp nhận đánh nghỉ trên kế hoạch cạo · để trống = không có lịch cạo. Tháng này chưa tính sẵn nên chưa đối chiếu với phiếu cân.'

export async function ccExportMonth() {
  const { data } = monthData
  const rows = monthOnPaper()
  if (!data || !rows.length) return showAlert('Không có dữ liệu.')
  if (!mayExportReports()) return
  const { thang, dim, live, computedAt } = data
  // Empty for a live month and for a stored one without a computing time, so the spread below adds
  // no note.
  const made = !live && computedAt ? [`Số liệu tính lúc ${showDayTime(computedAt)}.`] : []
  const days = Array.from({ length: dim }, (_, at) => String(at + 1))
  // Covers the four worker columns and the days: with 30 days, 34 empty cells put the totals of
  // cong and nghi in columns 35 and 36. A change to people must change the 4 too.
  const blank = Array<Cell>(dim + 4).fill(null)
  // The legend comes first, then the computing time if known, then the warning about a month
  // computed before its end. Days without a mark are written as null, which keeps later days in
  // their columns.
  await BaoCaoExcel.xuat({
    tenTep: `Cham_cong_${thang}.xlsx`,
    sheet: `ChamCong_${thang}`,
    huong: 'ngang',
    tieuDe: `BẢNG CHẤM CÔNG CÔNG NHÂN KHAI THÁC — THÁNG ${monthText(thang)}`,
    phuDe: `Theo kế hoạch cạo${live ? '' : ' + phiếu cân'} · ${rows.length} công nhân`,
    caoTieuDe2: 18,
    cot: [
      ...people(4, 8, 19),
      ...days.map((ten): ReportColumn => ({ ten, rong: 2.9, kieu: 'ma', nhom: 'NGÀY TRONG THÁNG' })),
      { ten: 'Công', rong: 5.5, kieu: 'so' },
      { ten: 'Nghỉ', rong: 5.5, kieu: 'so' },
    ],
    dong: rows.map(({ id, ten, to, cells, cong, nghi }, at) => [
      at + 1,
      id,
      ten,
      pointName(to),
      ...days.map((day) => cells[day] ?? null),
      cong,
      nghi,
    ]),
    tong: {
      nhan: `TỔNG CỘNG (${rows.length} công nhân)`,
      gia: [...blank, total(rows.map(({ cong }) => cong)), total(rows.map(({ nghi }) => nghi))],
    },
    ghiChu: [live ? LIVE_NOTE : NOTE, ...made, ...(incompleteText(data) ? [incompleteText(data)] : [])],
    ky,
  })
}

export async function ccExportYear() {
  const { data } = yearData
  const rows = yearOnPaper()
  if (!data || !rows.length) return showAlert('Không có dữ liệu.')
  if (!mayExportReports()) return
  const missing = missingText(data)
  // One line of numbers for each worker, in the order of rows: a figure for each of MONTHS, 0
  // where the month is missing, then the year's cong and nghi. Cells and totals both come from it,
  // so they cannot disagree.
  const figures = rows.map(({ cong, nghi }) => [...MONTHS.map((one) => cong[one] ?? 0), yearSum(cong), yearSum(nghi)])
  // figures[at] pairs with rows[at] as both have the same order, and figures[0] exists because an
  // empty list has already returned. Totals run down the columns: rows ending in 250, 12 and 240,
  // 8 end in 490, 20. The four nulls stand under the worker columns.
  await BaoCaoExcel.xuat({
    tenTep: `Cham_cong_nam_${data.nam}.xlsx`,
    sheet: `ChamCong_Nam_${data.nam}`,
    huong: 'ngang',
    tieuDe: `BẢNG TỔNG HỢP CHẤM CÔNG CÔNG NHÂN KHAI THÁC — NĂM ${data.nam}`,
    phuDe: `${rows.length} công nhân`,
    donVi: 'Đơn vị tính: công',
    cot: [
      ...people(4.5, 9, 21),
      ...MONTHS.map((one): ReportColumn => ({ ten: `T${one}`, rong: 6.8, kieu: 'so', nhom: 'SỐ CÔNG THEO THÁNG' })),
      { ten: 'Cả năm', rong: 7, kieu: 'so', nhom: 'TỔNG' },
      { ten: 'Nghỉ', rong: 6, kieu: 'so', nhom: 'TỔNG' },
    ],
    dong: rows.map(({ id, ten, to }, at) => [at + 1, id, ten, pointName(to), ...figures[at]!]),
    tong: {
      nhan: `TỔNG CỘNG (${rows.length} công nhân)`,
      gia: [null, null, null, null, ...figures[0]!.map((_, column) => total(figures.map((row) => row[column]!)))],
    },
    ghiChu: [
      'Công = số ngày có cân sản lượng; Nghỉ = số ngày có trong kế hoạch cạo mà không cân.',
      ...(missing ? [`Bảng này ${missing}.`] : []),
    ],
    ky,
  })
}

publish({ ccExportMonth, ccExportYear })
