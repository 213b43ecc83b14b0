// What has been paid stays: what was bought, from whom, at which price, and how it was negotiated and accepted. The mark
// "Đã thanh toán xong" can be taken back by whoever made the package, for some days, and later by administrators.
import type { Goi } from '#records/procurement'
import type { SettledRule } from '#utils/settled'

const FIELDS = [
  'ten_goi',
  'items',
  'vat_pct',
  'bao_gia',
  'hinh_thuc',
  'kh_loai',
  'ncc',
  'bbtt',
  'hd',
  'pl',
  'nt',
  'tu',
  'hoa_don',
]
/** Where a change is refused, behind what is refused. */
export const DA_TRA = 'gói đã thanh toán xong. Cần sửa thì bỏ dấu “Đã thanh toán xong” ở thẻ Thanh toán trước'
/** An empty one says something, too: no tax, no extension, no other quotations. Only the invoice may come after the money. */
const PAID = { by: DA_TRA, fields: FIELDS, told: FIELDS.filter((name) => name !== 'hoa_don') }

/** Days in which a slip of the pen shows; what was paid before is no longer its maker's alone to change. */
export const TAKEN_BACK_WITHIN = 3

/** The day of payment is typed after the mark is set. */
const DATED = { ...PAID, fields: [...FIELDS, 'thanh_toan'] }
export const packageSettled: SettledRule<Goi> = ({ thanh_toan }) =>
  thanh_toan?.xong ? (thanh_toan.ngay ? DATED : PAID) : undefined

/** `path`: of a field in the package, as "items.0.dg"; "items+" is a further line. */
export const isSettled = (pack: Goi | null | undefined, path: string) =>
  !!pack?.thanh_toan?.xong &&
  (path === 'thanh_toan.ngay' ? !!pack.thanh_toan.ngay : FIELDS.includes(/^\w+/.exec(path)?.[0] ?? ''))

/** Everything that lies in the file store for it: quotations, the invoice, signed copies. */
export const filesOf = ({ tep_bg = [], da_ky = {} }: Partial<Goi>): string[] => [
  ...tep_bg.map(({ path }) => path),
  ...Object.values(da_ky).flatMap((copy) => (copy === true ? [] : (copy?.tep ?? []).map(({ path }) => path))),
]
