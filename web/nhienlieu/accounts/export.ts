// The balances of all wallets as a workbook.
import { hanMucVi } from '#records/fuel'
import { showDayTime, thisMoment, today } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { round } from '#utils/numbers'
import { loaiTrongVi, totalOfType, walletState } from '#nhienlieu/core/wallets'
import { page, tenLoaiTheoId } from '#nhienlieu/page'
import { readWallets } from '#nhienlieu/wallets/load'

/**
 * Builds one sheet whose columns, rows and total line must agree cell by cell; an added column
 * needs its cell in all three.
 */
export async function xuatExcelVi() {
  await readWallets() // balances as they are now, not as the page first saw them
  // Taken apart only after the read above, because these names keep pointing at whatever `page`
  // held at this moment.
  const { dsVi, cfgVi } = page
  // This one list sets the order of the fuel columns, the balances and the totals.
  const types = loaiTrongVi(dsVi)
  // One moment serves the file name, the subtitle and the date of the sheet, so they agree even
  // around midnight.
  const now = thisMoment()
  await BaoCaoExcel.xuatNhieu({
    tenTep: `SoDuViNhienLieu_${today(now)}.xlsx`,
    trang: [
      {
        sheet: 'So du vi',
        huong: 'ngang',
        tieuDe: 'SỐ DƯ VÍ NHIÊN LIỆU THEO NGƯỜI',
        phuDe: `Tại thời điểm ${showDayTime(now)}`,
        donVi: 'Đơn vị tính: lít · số âm = ứng trước',
        cot: [
          { ten: 'STT', rong: 5, kieu: 'stt' },
          { ten: 'Họ tên', rong: 26, kieu: 'chu' },
          { ten: 'Mã NV', rong: 10, kieu: 'ma' },
          { ten: 'Phòng / đơn vị', rong: 24, kieu: 'chu' },
          { ten: 'Thẻ RFID', rong: 16, kieu: 'ma' },
          ...types.map((id) => ({ ten: `${tenLoaiTheoId(id) || `NL ${id}`} (L)`, rong: 13, kieu: 'so1' as const })),
          { ten: 'Hạn mức ứng (L)', rong: 12, kieu: 'so' },
          { ten: 'Trạng thái', rong: 14, kieu: 'chu' },
        ],
        dong: dsVi.map((wallet, at) => {
          const { hoTen = '', maNV = '', phongTen = '', the = [], soDu = {} } = wallet
          // A fuel the wallet never had stays an empty cell instead of 0.
          const balances = types.map((id) => (soDu[id] === undefined ? null : round(soDu[id], 1)))
          const about = [at + 1, hoTen, maNV, phongTen, the.join(', ')]
          // Five leading cells, one for each type, then two: with two types 9, matching the five
          // and two nulls around the totals.
          return [...about, ...balances, hanMucVi(wallet, cfgVi), walletState(wallet).text]
        }),
        tong: {
          nhan: 'TỔNG CỘNG',
          gia: [null, null, null, null, null, ...types.map((id) => round(totalOfType(dsVi, id), 1)), null, null],
        },
        ghiChu: ['Số dư = tổng cấp − tổng đổ ± điều chỉnh; số dư cuối tháng chuyển sang tháng sau.'],
        ngay: now,
        ky: ['NGƯỜI LẬP BIỂU'],
      },
    ],
  })
}
