// The period as a workbook: each day, every fill, and the store's vouchers.
import { showToast } from '#components/toast'
import { fillKey, FUEL_LEDGER, holderFinder, type LedgerEntry } from '#records/fuel'
import { showDay } from '#utils/dates'
import { collection, db } from '#utils/db'
import { BaoCaoExcel, type ReportSheet } from '#utils/papers/excel-report'
import { me } from '#utils/me'
import { readNumber, round } from '#utils/numbers'
import { readMany } from '#utils/lists/whole-collection'
import { dayRecords, page, type Period, tenLoaiTheoId } from '#nhienlieu/page'
import { chuoiDu, tongKhoang } from '#nhienlieu/core/period'
import { toldHolders } from '#nhienlieu/core/wallets'
import { readWallets } from '#nhienlieu/wallets/load'
import { stockVouchers } from './stock'

/** Whose wallet paid each fill: its card may have another holder by now. None before wallets were charged. */
async function payersOf({ tu, den }: Period) {
  const entries = await readMany<LedgerEntry>(collection(db, FUEL_LEDGER), [
    ['ngay', '>=', tu],
    ['ngay', '<=', den],
  ])
  const paid = entries.filter(({ data }) => data.kieu === 'do' && !data.daHoan)
  const names = new Map(toldHolders(page.dsVi).map(({ id, hoTen }) => [id, hoTen]))
  return new Map(paid.map(({ data }) => [data.luot, names.get(data.uid) ?? data.hoTen]))
}

export async function xuatExcel() {
  const days = dayRecords()
  if (!days) return showToast('Chi tiết của kỳ này chưa tải xong — thử lại sau giây lát.', 'error')
  const xemTatCa = me.sees('fuel.see')
  if (xemTatCa && !page.dsVi.length) await readWallets() // unread, every card would be nobody's
  const { tu, den } = page.khoang
  const phuDe = `Từ ngày ${showDay(tu)} đến ngày ${showDay(den)}`
  const cards = new Map((page.tomTat.dsThe ?? []).map((card) => [card.rfid, card]))
  const holderThen = holderFinder(toldHolders(page.dsVi))
  const payers = xemTatCa ? await payersOf(page.khoang) : new Map<string, string>()
  const series = page.tomTat.chuoi ?? []
  const sum = tongKhoang(series, tu, den)
  const number = { ten: 'STT', rong: 5, kieu: 'stt' } as const

  const byDay: ReportSheet = {
    sheet: 'Theo ngay',
    tieuDe: 'CẤP PHÁT NHIÊN LIỆU THEO NGÀY',
    phuDe,
    cot: [
      number,
      { ten: 'Ngày', rong: 12, kieu: 'ma' },
      { ten: 'Số lượt', rong: 10, kieu: 'so' },
      { ten: 'Số lít', rong: 14, kieu: 'so1' },
      { ten: 'Giá trị (đ)', rong: 18, kieu: 'so' },
    ],
    dong: chuoiDu(series, tu, den).map(({ d, luot, lit, tien }, at) => [at + 1, showDay(d), luot, lit, tien]),
    tong: { nhan: 'TỔNG CỘNG', gia: [null, null, sum.luot, round(sum.lit, 3), sum.tien] },
    ky: ['NGƯỜI LẬP BIỂU'],
  }
  const fills = days.flatMap(({ date, gd = [] }) => gd.map((fill) => ({ date, ...fill })))
  const byFill: ReportSheet = {
    sheet: 'Luot cap',
    huong: 'ngang',
    tieuDe: 'CHI TIẾT LƯỢT CẤP NHIÊN LIỆU',
    phuDe,
    cot: [
      number,
      { ten: 'Ngày', rong: 11, kieu: 'ma' },
      { ten: 'Giờ', rong: 8, kieu: 'ma' },
      { ten: 'Cột', rong: 6, kieu: 'ma' },
      { ten: 'Loại nhiên liệu', rong: 18, kieu: 'chu' },
      { ten: 'Mã thẻ', rong: 12, kieu: 'ma' },
      { ten: 'Biển số', rong: 16, kieu: 'chu' },
      { ten: 'Tài xế', rong: 20, kieu: 'chu' },
      ...(xemTatCa ? [{ ten: 'Người (ví)', rong: 20, kieu: 'chu' } as const] : []),
      { ten: 'Số lít', rong: 11, kieu: 'so2' },
    ],
    dong: fills.map(({ date, g, cot, loai, the, lit }, at) => {
      const card = cards.get(the)
      const plate = the === '0' ? '(không quẹt thẻ)' : (card?.bienSo ?? '')
      const payer = () => payers.get(fillKey(date, g, cot)) ?? holderThen(the, `${date} ${g}`)?.hoTen ?? ''
      const holder = xemTatCa ? [payer()] : []
      const about = [showDay(date), g.slice(0, 5), cot, tenLoaiTheoId(loai), the, plate, card?.taiXe ?? '']
      return [at + 1, ...about, ...holder, readNumber(lit) ?? 0]
    }),
    ky: [],
  }
  const store: ReportSheet = {
    sheet: 'Nhap xuat kho',
    tieuDe: 'PHIẾU NHẬP – XUẤT KHO NHIÊN LIỆU',
    phuDe,
    cot: [
      number,
      { ten: 'Ngày', rong: 12, kieu: 'ma' },
      { ten: 'Loại phiếu', rong: 12, kieu: 'chu' },
      { ten: 'Nhiên liệu', rong: 20, kieu: 'chu' },
      { ten: 'Số lít', rong: 12, kieu: 'so1' },
      { ten: 'Ghi chú', rong: 30, kieu: 'chu', xuong: true },
    ],
    dong: stockVouchers().map(({ ngay, laNhap, ten = '', lit = 0, ghiChu = '' }, at) => {
      return [at + 1, showDay(ngay), laNhap ? 'Nhập kho' : 'Xuất kho', ten, lit, ghiChu]
    }),
    ky: [],
  }
  const trang = [byDay, byFill, store].filter(({ dong }) => dong.length)
  if (await BaoCaoExcel.xuatNhieu({ tenTep: `NhienLieu_${tu}_${den}.xlsx`, trang }))
    showToast('Đã xuất Excel.', 'success')
}
