// A package that is really a periodic payment: by what it shows, and for which month.
import { boDau } from '#hosomuasam/core/names'
import { MONTHLY_SUPPLIERS, INVOICE_FILE_NAMES } from '#hosomuasam/statements/constants'
import type { ProcurementPackage } from '#records/procurement'
import { addMonths } from '#utils/dates'

const PAYMENT = /thanh\s*to[aá]n|chi\s*ph[ií]|c[uư][oớ]c/iu
/** As whole words; "hai" is none. */
const SERVICE = /(?:^|[^\p{L}\d])(?:ai|cloud|tr[ií] tu[eệ] nh[aâ]n t[aạ]o)(?:[^\p{L}\d]|$)/iu

export function dauHieuDinhKy({
  ten_goi,
  tep_bg,
  bao_gia,
}: Pick<ProcurementPackage, 'ten_goi' | 'tep_bg' | 'bao_gia'>): string[] {
  const signs: string[] = []
  const name = ten_goi.normalize('NFC')
  if (PAYMENT.test(name) && (MONTHLY_SUPPLIERS.test(name) || SERVICE.test(name))) signs.push(`tên gói “${ten_goi}”`)
  const files = (tep_bg ?? []).filter(
    ({ ten, cot }) => cot.some((one) => ['0', '1', '2', 'nt'].includes(one)) && INVOICE_FILE_NAMES.test(boDau(ten)),
  )
  const count = new Set(files.map(({ ten }) => ten)).size
  if (count) signs.push(`${count} file hoá đơn / biên nhận đưa vào ô báo giá`)
  const firms = new Set(
    (bao_gia ?? []).map(({ ten }) => (ten ?? '').trim()).filter((firm) => MONTHLY_SUPPLIERS.test(firm)),
  )
  if (firms.size) signs.push(`đơn vị báo giá ${[...firms].map((firm) => `“${firm}”`).join(', ')}`)
  return signs
}

const MONTH = /th[aá]ng\s*0?(\d{1,2})(?:\s*(?:n[aă]m|[/.-])\s*(\d+))?/iu

/** "… tháng 8/2026" → "2026-08"; without a month in the name that of today. */
export function thangCuaGoi({ ten_goi }: Pick<ProcurementPackage, 'ten_goi'>, today: string): string {
  const [, month, typed = ''] = MONTH.exec(ten_goi.normalize('NFC')) ?? []
  const now = today.slice(0, 7)
  if (!month || +month < 1 || +month > 12) return now
  const found = `${typed.length === 4 ? typed : now.slice(0, 4)}-${month.padStart(2, '0')}`
  // In January "tháng 12" is the December that has passed.
  return !typed && found > addMonths(now, 6) ? addMonths(found, -12) : found
}
