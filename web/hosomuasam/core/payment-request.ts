// The accountants' form: what to write into the payment request, and into that of the advance before it.
import type { ProcurementPackage } from '#records/procurement'
import { dayFirst } from './dates'
import { datesAndNumbers, inWords, trimmed } from './document-data'
import { vietHoaDau } from './names'
import { chiaDotHieuLuc, hasContractPrices, tinhDuToan, tinhHopDong } from './prices'
import { advanceAsSigned } from './signed-status'

export interface PaymentPart {
  tieuDe: string
  dong: { dien_giai: string; tien: number }[]
  cong: number
  chu: string
}

const part = (tieuDe: string, ...dong: PaymentPart['dong']): PaymentPart => {
  const cong = dong.reduce((total, { tien }) => total + tien, 0)
  return { tieuDe, dong, cong, chu: `${inWords(cong)}.` }
}

/** What to write into the payment request. */
export function dongGiayThanhToan(pack: ProcurementPackage): { tamUng: PaymentPart | null; thanhToan: PaymentPart } {
  const data = datesAndNumbers(pack)
  const name = trimmed(pack.ten_goi) || '…'
  const { gia } = tinhHopDong(pack.items ?? [], pack.vat_pct)
  if (pack.hinh_thuc === 'duoi_50') {
    const { so: number, ngay } = pack.hoa_don ?? {}
    const invoice = trimmed(number)
      ? ` theo hóa đơn số ${trimmed(number)}${dayFirst(ngay) && ` ngày ${dayFirst(ngay)}`}`
      : ' (có hóa đơn)'
    const dien_giai = `Thanh toán tiền ${name}${invoice} — Giấy đề nghị ngày ${data.dn_ngay} đã được Ban Tổng Giám đốc duyệt`
    const tien = hasContractPrices(pack) ? gia : tinhDuToan(pack.items ?? [], pack.vat_pct).tc
    return { tamUng: null, thanhToan: part('Thanh toán (có hóa đơn)', { dien_giai, tien }) }
  }
  const parts = chiaDotHieuLuc(gia, pack.hd)
  const advance = advanceAsSigned(parts, pack)
  const contract = `Hợp đồng số ${data.hd_so || '…'}/HĐ-CSDV ngày ${data.hd_dd} tháng ${data.hd_mm} năm ${data.hd_yyyy}`
  const whole = { dien_giai: `Thanh toán tiền ${name} (có hóa đơn) theo ${contract}`, tien: gia }
  const back = advance &&
    parts.length > 1 && {
      dien_giai: `Hoàn ứng (Tạm ứng theo giấy đề nghị tạm ứng ngày ${data.tu_ngay})`,
      tien: -advance.tien,
    }
  return {
    tamUng: advance
      ? part(`Tạm ứng đợt ${advance.so}`, {
          dien_giai: `Thanh toán tiền tạm ứng đợt ${advance.so} theo ${contract} về Gói thầu: ${vietHoaDau(name)}`,
          tien: advance.tien,
        })
      : null,
    thanhToan: part('Thanh toán (có hóa đơn)', whole, ...(back ? [back] : [])),
  }
}
