// What packages and payment statements may hold. Fields that nobody has filled yet hold the empty text.
import type { Declaration } from './declaration'
import type { Statement } from './payment-statements'
import type { ProcurementPackage } from './procurement'

const MOST_DONG = 10_000_000_000_000
const price = { is: 'number', unit: 'đ', min: 0, max: MOST_DONG, texts: true } as const
const rate = { is: 'number', unit: '%', min: 0, max: 100, texts: true } as const

export const PACKAGE_FIELDS: Declaration<ProcurementPackage> = {
  name: 'hsms_goi',
  holds: {
    items: {
      is: 'rows',
      label: 'Hàng hoá',
      of: {
        sl: { is: 'number', label: 'Số lượng', min: 0, max: 100_000_000, texts: true },
        g: { ...price, label: 'Đơn giá báo giá', many: true },
        dg: { ...price, label: 'Đơn giá nhà thầu' },
        vat: { ...rate, label: 'Thuế VAT' },
      },
    },
    vat_pct: { ...rate, label: 'Thuế VAT' },
  },
  texts: ['ten_goi', 'mo_ta', 'dia_diem', 'hinh_thuc', 'ngay_tao', 'tao_boi_ten'],
}

/** Days of papers, deadlines and invoices. One in 2062 would move all papers behind it there. */
export const PAPER_DAY = {
  name: 'hsms_goi/ngay',
  holds: { day: { is: 'day', label: 'Ngày', from: '1975-01-01', ahead: 1100, usual: 180 } },
} satisfies Declaration<{ day: string }>

export const STATEMENT_FIELDS: Declaration<Statement> = {
  name: 'hsms_bang_ke',
  holds: {
    dong: {
      is: 'rows',
      label: 'Dòng',
      of: {
        // Below zero: a credit note.
        so_tien: { is: 'number', label: 'Số tiền', min: -MOST_DONG, max: MOST_DONG, texts: true },
        ty_gia: { is: 'number', label: 'Tỷ giá', min: 0, max: 1_000_000, texts: true },
        vnd_sao_ke: { ...price, label: 'VND theo sao kê' },
      },
    },
  },
}
