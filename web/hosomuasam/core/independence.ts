// Signs that quotations are not independent of each other, or that one need was split into several packages.
import type { Finding, ProcurementPackage, GoodsLine, IndexEntry } from '#records/procurement'
import { round, sum } from '#utils/numbers'
import { byText, codeKey } from '#utils/text'
import { GENERIC_WORDS, PROCEDURE_CEILINGS, PROCEDURE_NAMES } from '#hosomuasam/constants'
import { currentQuotation } from './contractors'
import { dayFirst } from './dates'
import { boDau, vietHoaDau } from './names'
import { dinhDangSo, asNumber } from './numbers'
import { chiMucCuaGoi, invoiceKeys } from './package'
import { indexedInvoices, entriesWithInvoices, entryName } from './paid-twice'

/** One phone number written in several ways: "+84 912.345.678" is "0912345678". Of several numbers the first counts. */
const soDT = (phone: unknown) =>
  (String(phone ?? '').split(/[;,/]|\s+-\s+/)[0] ?? '').replace(/\D/g, '').replace(/^(?:00)?84(?=\d{9})/, '0')

const SHORT_FORMS: [RegExp, string][] = [
  [/\b(?:tp|thanh pho)\b/g, ''],
  [/\b(?:duong|d|so|so nha)\b/g, ''],
  [/\b(?:phuong|p|xa|thi tran|tt|quan|q|huyen|h|tinh|t|thi xa|tx|ap|khu pho|kp)\b/g, ''],
  [/\bhcm\b/g, 'ho chi minh'],
]
/** One address written in several ways. */
export const addressKey = (address: unknown) =>
  SHORT_FORMS.reduce((text, [form, full]) => text.replace(form, full), boDau(address)).replace(/\s+/g, '')

/** Prices of one quotation that are always the same multiple of another's: 1 for equal ones, 0 for no such ratio. */
export function tyLeDeu(items: Pick<GoodsLine, 'g'>[], a: number, b: number): number {
  const ratios = items
    .map(({ g }) => [asNumber(g?.[a]), asNumber(g?.[b])] as const)
    .filter(([first, second]) => first > 0 && second > 0)
    .map(([first, second]) => second / first)
  if (ratios.length < 3) return 0
  const mean = sum(ratios) / ratios.length
  if (ratios.some((ratio) => Math.abs(ratio - mean) > 0.002 * mean)) return 0
  return Math.abs(mean - 1) <= 1e-9 ? 1 : mean
}

export function kiemBaoGiaDocLap(pack: Pick<ProcurementPackage, 'bao_gia' | 'items' | 'ngay' | 'tm'>): Finding[] {
  const findings: Finding[] = []
  const add = (noi: string, muc: Finding['muc'] = 'luuy') => findings.push({ muc, nhom: 'Báo giá độc lập', noi })
  const kept = (pack.bao_gia ?? []).slice(0, 3).flatMap((head, j) => {
    const quotation = currentQuotation(head)
    const name = (quotation.ten ?? '').trim()
    const label = `báo giá ${j + 1} (${name})`
    return name ? [{ j, label, Label: vietHoaDau(label), ngay: quotation.ngay ?? '', ncc: quotation.ncc ?? {} }] : []
  })
  for (const [at, a] of kept.entries())
    for (const b of kept.slice(at + 1)) {
      const mst = codeKey(a.ncc.mst)
      if (mst && mst === codeKey(b.ncc.mst)) {
        add(`${a.Label} và ${b.label} CÙNG mã số thuế ${mst} — là một đơn vị, không tính là hai báo giá.`, 'loi')
        continue
      }
      const shared: string[] = []
      const phone = soDT(a.ncc.dt)
      if (phone.length >= 9 && phone === soDT(b.ncc.dt)) shared.push(`số điện thoại ${a.ncc.dt}`)
      const address = addressKey(a.ncc.dc)
      if (address.length >= 12 && address === addressKey(b.ncc.dc)) shared.push(`địa chỉ “${a.ncc.dc}”`)
      const person = boDau(a.ncc.dd)
      if (person.includes(' ') && person === boDau(b.ncc.dd)) shared.push(`người đại diện ${a.ncc.dd}`)
      if (shared.length)
        add(`${a.Label} và ${b.label} trùng ${shared.join(', ')} — kiểm tra hai đơn vị có liên quan nhau không.`)
      const ratio = tyLeDeu(pack.items ?? [], a.j, b.j)
      if (ratio === 1)
        add(
          `${b.Label} TRÙNG GIÁ với ${a.label} ở mọi dòng — báo giá thật hiếm khi trùng hết; nếu chỉ biết giá trung bình thì ghi chú lại.`,
        )
      else if (ratio)
        add(
          `Giá ${b.label} = giá ${a.label} × ${dinhDangSo(round(ratio, 4))} ở MỌI dòng ` +
            `(chênh đều ${dinhDangSo(round((ratio - 1) * 100, 1))}%) — dấu hiệu báo giá dựng theo một bảng gốc.`,
        )
    }
  const [invited, deadline] = [pack.ngay?.tm, pack.tm?.han]
  for (const { Label, ngay } of kept) {
    if (!/^\d{4}-\d{2}-\d{2}$/.test(ngay)) continue
    if (invited && ngay < invited)
      add(`${Label} ghi ngày ${dayFirst(ngay)} — TRƯỚC thư mời báo giá (${dayFirst(invited)}).`)
    if (deadline && ngay > deadline)
      add(`${Label} ghi ngày ${dayFirst(ngay)} — SAU hạn nhận báo giá (${dayFirst(deadline)}).`)
  }
  return findings
}

type Bought = Pick<IndexEntry, 'ten_goi' | 'hang'>

/** What is bought, without what is done and where: "mua máy in cho phòng Kế hoạch" → "in", "ke", "hoach". */
const thingsOf = (text: string) => {
  const known = things.get(text)
  if (known) return known
  const words = boDau(text).split(' ')
  const found = new Set(words.filter((word) => word.length > 1 && !/\d/.test(word) && !GENERIC_WORDS.has(word)))
  if (things.size > MOST_NAMES) things.clear()
  things.set(text, found)
  return found
}
const things = new Map<string, Set<string>>()
const MOST_NAMES = 20_000

function alike(left: Set<string>, right: Set<string>) {
  const smaller = Math.min(left.size, right.size)
  const shared = [...left].filter((word) => right.has(word)).length
  return smaller > 0 && shared >= Math.min(2, smaller) && shared / smaller >= 0.6
}

/** Do two packages buy the same kind of goods? By their names, or by half of the shorter list of goods. */
export function cungLoai(a: Bought, b: Bought): boolean {
  if (alike(thingsOf(a.ten_goi), thingsOf(b.ten_goi))) return true
  const [few, many] = a.hang.length <= b.hang.length ? [a.hang, b.hang] : [b.hang, a.hang]
  const [shorter, longer] = [few.map(thingsOf), many.map(thingsOf)]
  const found = shorter.filter((one) => longer.some((other) => alike(one, other))).length
  return found > 0 && found * 2 >= shorter.length
}

/** Not one thing in common. Names that only say what is done ("Nhân công lắp đặt") tell nothing. */
export function shareNoGoods(own: string[], others: string[]): boolean {
  const [left, right] = [own, others].map((names) => names.map(thingsOf).filter(({ size }) => size > 0)) as [
    Set<string>[],
    Set<string>[],
  ]
  return left.length > 0 && right.length > 0 && !left.some((one) => right.some((other) => alike(one, other)))
}

/** Of the other packages, while the names in this one stay: it is checked at each key that somebody types into its prices. */
let compared = { names: '', found: new WeakMap<IndexEntry, boolean>() }
function thatBuyTheSame(own: Bought, others: IndexEntry[]) {
  const names = [own.ten_goi, ...own.hang].join('\n')
  if (compared.names !== names) compared = { names, found: new WeakMap() }
  const { found } = compared
  return others.filter((one) => {
    if (!found.has(one)) found.set(one, cungLoai(own, one))
    return found.get(one)
  })
}

/** Other packages of the department and year that buy the same and with this one pass the procedure's ceiling. */
export function kiemChiaNho(pack: ProcurementPackage, id: string, index: IndexEntry[], now: string): Finding[] {
  const own = chiMucCuaGoi(pack, now)
  const form = own.hinh_thuc
  if (!(own.gia > 0) || !own.nam || (form !== 'nho_le' && form !== 'chi_dinh' && form !== 'duoi_50')) return []
  const limit = form === 'duoi_50' ? PROCEDURE_CEILINGS.duyet_kq_nho_le : PROCEDURE_CEILINGS[form]
  const others = index.filter(
    (one) => one.id !== id && !one.da_xoa && one.pb_ma === own.pb_ma && one.nam === own.nam && one.gia > 0,
  )
  const related = thatBuyTheSame(own, others).sort(byText(({ ngay }) => ngay))
  const total = own.gia + sum(related.map(({ gia }) => gia))
  if (!related.length || (form === 'duoi_50' ? total < limit : total <= limit)) return []
  const list = related.map(
    ({ ten_goi, gia, ngay, tao_boi_ten }) =>
      `“${ten_goi}” ${dinhDangSo(gia)} đ (${dayFirst(ngay)}${tao_boi_ten ? `, ${tao_boi_ten}` : ''})`,
  )
  const noi =
    `Năm ${own.nam} Phòng ${own.pb_ma} có ${related.length} gói CÙNG LOẠI khác: ${list.join('; ')}. ` +
    `Cộng cả gói này = ${dinhDangSo(total)} đ, vượt hạn mức ${PROCEDURE_NAMES[form].toLocaleLowerCase('vi')} ${dinhDangSo(limit)} đ — ` +
    'dễ bị thanh tra coi là CHIA NHỎ GÓI THẦU (QCMS). Nếu là nhu cầu phát sinh riêng, ghi rõ lý do trong tờ trình; ' +
    'nếu là một nhu cầu thì gộp gói và chọn hình thức theo tổng giá.'
  return [{ muc: 'luuy', nhom: 'Chia nhỏ gói', noi }]
}

/**
 * An invoice of another package or of a payment statement: paid for both, it would be paid twice. Small purchases need no
 * tax code: without one the seller's name counts.
 */
export function checkInvoices(
  pack: Pick<ProcurementPackage, 'ncc' | 'hoa_don'>,
  id: string,
  index: readonly IndexEntry[],
): Finding[] {
  const own = invoiceKeys(pack)
  const packages = own.length
    ? index.filter(({ da_xoa, hoa_don }) => !da_xoa && !!hoa_don && hoa_don.split('|').some((one) => own.includes(one)))
    : []
  const named = entriesWithInvoices(indexedInvoices(pack.hoa_don?.so, pack.ncc?.ten), index).filter(
    ({ hoa_don }) => !own.length || !hoa_don,
  )
  const others = [...packages, ...named].filter((one) => one.id !== id)
  if (!others.length) return []
  const noi = `Hoá đơn số ${pack.hoa_don.so} của ${pack.ncc.ten || pack.ncc.mst} đã có ở ${others.map(entryName).join(', ')} — kiểm tra để không thanh toán hai lần.`
  return [{ muc: 'luuy', nhom: 'Hoá đơn', noi }]
}
