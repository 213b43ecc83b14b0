// The accountants' form: what to write into the payment request, and into that of the advance before it.
import type { ProcurementPackage } from '#records/procurement'
import { dayFirst } from './dates'
import { datesAndNumbers, inWords, trimmed } from './document-data'
import { vietHoaDau } from './names'
import { chiaDotHieuLuc, hasContractPrices, tinhDuToan, tinhHopDong } from './prices'
import { advanceAsSigned } from './signed-status'

/**
 * One block of the form. `total` is the sum of the amounts in `lines`, where an advance that is
 * set off stands as a negative amount; `inWords` spells that same total and ends in a full stop.
 */
export interface PaymentPart {
  title: string
  lines: { wording: string; amount: number }[]
  total: number
  inWords: string
}

const part = (title: string, ...lines: PaymentPart['lines']): PaymentPart => {
  const total = lines.reduce((total, { amount }) => total + amount, 0)
  return { title, lines, total, inWords: `${inWords(total)}.` }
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
    const wording = `Thanh toán tiền ${name}${invoice} — Giấy đề nghị ngày ${data.dn_ngay} đã được Ban Tổng Giám đốc duyệt`
    // The contract price counts once every line has its `dg`; a single line without one turns the
    // whole amount back to the estimate, since `gia` would leave that line out.
    const amount = hasContractPrices(pack) ? gia : tinhDuToan(pack.items ?? [], pack.vat_pct).tc
    return { tamUng: null, thanhToan: part('Thanh toán (có hóa đơn)', { wording, amount }) }
  }
  const parts = chiaDotHieuLuc(gia, pack.hd)
  const advance = advanceAsSigned(parts, pack)
  const contract = `Hợp đồng số ${data.hd_so || '…'}/HĐ-CSDV ngày ${data.hd_dd} tháng ${data.hd_mm} năm ${data.hd_yyyy}`
  const whole = { wording: `Thanh toán tiền ${name} (có hóa đơn) theo ${contract}`, amount: gia }
  // The advance is taken off only where there are several instalments: 10,000,000 with 3,000,000
  // in advance leaves 7,000,000 to pay. A single instalment takes the whole price in
  // `chiaDotHieuLuc`, so setting it off would bring the request down to nothing. Without an
  // advance `back` is falsy and adds no line.
  const back = advance &&
    parts.length > 1 && {
      wording: `Hoàn ứng (Tạm ứng theo giấy đề nghị tạm ứng ngày ${data.tu_ngay})`,
      amount: -advance.tien,
    }
  return {
    tamUng: advance
      ? part(`Tạm ứng đợt ${advance.so}`, {
          wording: `Thanh toán tiền tạm ứng đợt ${advance.so} theo ${contract} về Gói thầu: ${vietHoaDau(name)}`,
          amount: advance.tien,
        })
      : null,
    thanhToan: part('Thanh toán (có hóa đơn)', whole, ...(back ? [back] : [])),
  }
}
