// What has been paid stays: what was bought, from whom, at which price, and how it was negotiated and accepted. The mark
// "Đã thanh toán xong" can be taken back by whoever made the package, for some days, and later by administrators.
import type { ProcurementPackage } from '#records/procurement'
import { fieldAt } from '#utils/documents/field-at'
import type { SettledRule } from '#utils/documents/settled'

const FIELDS = ['ten_goi', 'items', 'vat_pct', 'bao_gia', 'hinh_thuc', 'kh_loai', 'ncc', 'bbtt', 'hd', 'pl', 'nt', 'tu']
/** By these the payment request names the papers on which money was paid. */
const PAPERS = ['ngay.dn', 'ngay.hd', 'ngay.pl', 'ngay.nt', 'ngay.tu', 'so.hd', 'so.pl']
/** What may come after the money. Each of them is typed once. */
const LATE = ['thanh_toan.ngay', 'hoa_don.so', 'hoa_don.kyhieu', 'hoa_don.ngay', ...PAPERS]
/** Where a change is refused, behind what is refused. */
export const ALREADY_PAID = 'gói đã thanh toán xong. Cần sửa thì bỏ dấu “Đã thanh toán xong” ở thẻ Thanh toán trước'
/** An empty one says something, too: no tax, no extension, no other quotations. */
const PAID = { by: ALREADY_PAID, fields: [...FIELDS, ...LATE], told: FIELDS }

/** Days in which a slip of the pen shows; what was paid before is no longer its maker's alone to change. */
export const TAKEN_BACK_WITHIN = 3

/** Asks for a package with its late parts beside it (`withLate`). */
export const packageSettled: SettledRule<ProcurementPackage> = ({ thanh_toan }) => (thanh_toan?.xong ? PAID : undefined)
export const withLate = (pack: ProcurementPackage) => ({
  ...pack,
  ...Object.fromEntries(LATE.map((path) => [path, fieldAt(pack, path)])),
})

/** Taken when its field is left: from then on it stays. */
export const isLate = (pack: ProcurementPackage | null | undefined, path: string) =>
  !!pack?.thanh_toan?.xong && LATE.includes(path)

/** `path`: of a field in the package, as "items.0.dg"; "items+" is a further line. */
export const isSettled = (pack: ProcurementPackage | null | undefined, path: string) =>
  !!pack?.thanh_toan?.xong &&
  (LATE.includes(path) ? !!fieldAt(pack, path) : FIELDS.includes(/^\w+/.exec(path)?.[0] ?? ''))

/** Everything that lies in the file store for it: quotations, the invoice, signed copies. */
export const filesOf = ({ tep_bg = [], da_ky = {} }: Partial<ProcurementPackage>): string[] => [
  ...tep_bg.map(({ path }) => path),
  ...Object.values(da_ky).flatMap((copy) => (copy === true ? [] : (copy?.tep ?? []).map(({ path }) => path))),
]
