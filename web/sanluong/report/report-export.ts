// The company's yield report as an Excel file like the paper form.
import { showAlert } from '#components/dialog'
import { type ReportRow, percentOfPlan, totalRows } from '#sanluong/report/core/company-report'
import { mayExportReports } from '#sanluong/rights'
import { showDay } from '#utils/dates'
import type { Cell } from '#utils/papers/excel'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { reportFigures, reportTab } from './report-state'

/** The thirteen figures of a line, in the order of the table. */
export const rowFigures = (row: ReportRow) => [
  row.mn,
  row.drcM,
  row.qkn,
  row.chenF,
  row.chenQ,
  row.dayF,
  row.dayQ,
  row.dongF,
  row.dongQ,
  row.tongM,
  row.lkNam,
  percentOfPlan(row.tongM, row.khNam),
  percentOfPlan(row.lkNam, row.khNam),
]
/**
 * Null and 0 pass unrounded. The percentages are null for a row without a plan, and stay so
 * instead of becoming a number; 45.678 becomes 45.68.
 */
const cells = (row: ReportRow): Cell[] => rowFigures(row).map((value) => value && round(value, 2))

const pair = (nhom: string, rong: number): ReportColumn[] =>
  ['Tươi', 'Q.Khô'].map((ten) => ({ nhom, ten, rong, kieu: 'so' }))
/**
 * Fifteen columns: number, name, then the thirteen of `rowFigures` in the same order. A figure
 * added or moved there needs the same change here, or values land under the wrong heading.
 */
const columns = (period: string): ReportColumn[] => [
  { ten: 'STT', rong: 4.5, kieu: 'stt' },
  { ten: 'Đơn vị', rong: 20, kieu: 'chu' },
  { nhom: 'MỦ NƯỚC', ten: 'Tươi', rong: 10, kieu: 'so' },
  { nhom: 'MỦ NƯỚC', ten: 'DRC (%)', rong: 6.5, kieu: 'so2' },
  { nhom: 'MỦ NƯỚC', ten: 'Q.Khô', rong: 9.5, kieu: 'so' },
  ...pair('MỦ CHÉN', 9),
  ...pair('MỦ DÂY', 8),
  ...pair('MỦ ĐÔNG', 8),
  { nhom: 'TỔNG QUY KHÔ', ten: period, rong: 10, kieu: 'so' },
  { nhom: 'TỔNG QUY KHÔ', ten: 'Lũy kế năm', rong: 11, kieu: 'so' },
  { nhom: '% KẾ HOẠCH', ten: period, rong: 7, kieu: 'pt' },
  { nhom: '% KẾ HOẠCH', ten: 'Năm', rong: 7, kieu: 'pt' },
]

/**
 * Exports the report as last read, from `shown`, and not what the controls say now; the two differ
 * while a new choice hasn't been loaded.
 */
export async function exportBaocao() {
  const found = reportFigures()
  const { shown, withPurchases } = reportTab
  // Purchases count only while they are displayed. Their sum since New Year decides, so a period
  // without purchases can still be exported.
  const hasRows = !!found?.rows.length || (withPurchases && !!found?.purchases.lkNam)
  if (!shown || !found || !hasRows) return showAlert('Chưa có dữ liệu để xuất.')
  if (!mayExportReports()) return
  const { mode, from, to } = shown
  // Both come from the last day, as in `companyReport`: a range from 2025-12-20 to 2026-01-10 is
  // headed as cumulative since 01/01/2026.
  const [year, month] = to.split('-')
  const { units, bought, all } = totalRows(found, withPurchases)
  const count = `(${found.rows.length} đơn vị)`
  const isMonth = mode === 'month'
  const days = isMonth ? `THÁNG ${Number(month)}/${year}` : `TỪ ${showDay(from)} ĐẾN ${showDay(to)}`
  // The two nulls stand for number and name, so that the sums fall under their own columns.
  const sum = (row: ReportRow) => [null, null, ...cells(row)]
  // With purchases, the units' sum becomes a subtotal, followed by the unnumbered purchases line,
  // and `all` is the grand total. Without them `bought` and `all` are undefined and the units' sum
  // closes the table.
  await BaoCaoExcel.xuat({
    tenTep: `San_luong_khai_thac_${isMonth ? `${year}-${month}` : `${from}_${to}`}.xlsx`,
    sheet: 'SanLuongKhaiThac',
    huong: 'ngang',
    tieuDe: `BÁO CÁO SẢN LƯỢNG KHAI THÁC — ${days}`,
    phuDe: `Lũy kế năm tính từ 01/01/${year} · Nguồn: nghiệm thu WEX`,
    donVi: 'Đơn vị tính: kg',
    cot: columns(isMonth ? 'Tháng' : 'Trong kỳ'),
    dong: [
      ...found.rows.map((row, at) => [at + 1, row.ten, ...cells(row)]),
      ...(bought ? [{ cong: `Cộng ${count}`, gia: sum(units) }, [null, bought.ten, ...cells(bought)]] : []),
    ],
    tong: all ? { nhan: 'TỔNG CỘNG', gia: sum(all) } : { nhan: `TỔNG CỘNG ${count}`, gia: sum(units) },
    ghiChu: ['Q.Khô = quy khô; DRC mủ nước = Q.Khô ÷ Tươi. % kế hoạch = sản lượng ÷ kế hoạch năm của đơn vị.'],
    ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
  })
}

publish({ exportBaocao })
