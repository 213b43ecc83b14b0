// The sample data of a package for practice: done as far as the quotations, so that one can try the rest.
import type { Amount, GoodsLine } from '#records/procurement'
import { congNgay } from './dates'

/**
 * `dg` stays empty, so `hasContractPrices` is false for the sample and it has just its estimate,
 * which comes to 21,510,001 dong with the 8% VAT.
 */
const line = (ten: string, dvt: string, sl: number, g: Amount[], yc: string): GoodsLine => ({
  ten,
  dvt,
  sl,
  g,
  yc,
  vat: 8,
  dg: '',
})

/**
 * Gives only some fields of a package, so the rest must come from elsewhere. `today` has to be
 * "yyyy-mm-dd", because month and year are cut out by position: "2025-03-14" gives "Tháng 3 năm
 * 2025", the plus sign dropping the zero. `tap` makes `tienDoGoi` count documents by their days
 * instead of signed copies.
 */
export const duLieuTapDuot = (today: string) => ({
  tap: true,
  ten_goi: '[TẬP DƯỢT] lắp đặt camera quan sát nhà kho vật tư',
  mo_ta: 'tăng cường giám sát an ninh khu vực nhà kho vật tư (gói tập dượt — dữ liệu mẫu)',
  thoi_gian_th: `Tháng ${+today.slice(5, 7)} năm ${today.slice(0, 4)}`,
  dia_diem: 'Nhà kho vật tư – Văn phòng Công ty',
  items: [
    line(
      'Camera quan sát IP 4MP ngoài trời',
      'cái',
      6,
      [1_850_000, 1_920_000, 1_890_000],
      '- Độ phân giải 4MP, hồng ngoại 30 m, chuẩn IP67.',
    ),
    line('Đầu ghi hình 8 kênh', 'cái', 1, [3_200_000, 3_350_000, 3_300_000], '- 8 kênh, hỗ trợ ổ cứng 8 TB.'),
    line('Ổ cứng lưu trữ 4TB', 'cái', 1, [2_650_000, 2_700_000, 2_690_000], '- Dòng chuyên dụng cho camera.'),
    line(
      'Nhân công lắp đặt, cấu hình hệ thống',
      'gói',
      1,
      [2_500_000, 2_800_000, 2_600_000],
      '- Lắp đặt, đi dây, cấu hình xem trên điện thoại.',
    ),
  ],
  bao_gia: [
    { ten: 'Công ty TNHH Mẫu An Phát (mẫu)' },
    { ten: 'Công ty TNHH Mẫu Bình Minh (mẫu)' },
    { ten: 'Công ty CP Mẫu Cường Thịnh (mẫu)' },
  ],
  ngay: { dn: congNgay(today, -10), tm: congNgay(today, -9) },
})
/** Of the practice package's quotations. */
export const practiceDeadline = (today: string) => congNgay(today, -5)
