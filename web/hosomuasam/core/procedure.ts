// Which procurement procedure an estimate allows, and what is wrong with a goods line.
import type { Finding, GoodsLine, ProcurementPackage, ProcedureForm } from '#records/procurement'
import { MUST_BE_TENDERED, PROCEDURE_CEILINGS, PROCEDURE_NAMES, VAT_RATES } from '#hosomuasam/constants'
import { tachNgay } from './dates'
import { dinhDangSo, lamTron, asNumber } from './numbers'
import { tinhDuToan, vatCua } from './prices'

/**
 * The order of the tests matters. A price of 0 or NaN fails the first one and ends as `nho_le`, so
 * an unpriced package is never put under `duoi_50`. The first limit is exclusive, the later ones
 * inclusive, and `ceiling` moves the limit of `nho_le` alone.
 */
export function goiYHinhThuc(price: number, ceiling = PROCEDURE_CEILINGS.nho_le): ProcedureForm {
  if (price > 0 && price < PROCEDURE_CEILINGS.duyet_kq_nho_le) return 'duoi_50'
  if (!(price > 0) || price <= ceiling) return 'nho_le'
  if (price <= PROCEDURE_CEILINGS.chi_dinh) return 'chi_dinh'
  return price <= PROCEDURE_CEILINGS.chao_hang ? 'chao_hang' : 'rong_rai'
}

/**
 * `problem` is empty only at level `ok`. `suggested` follows from the price alone, whatever was
 * chosen.
 */
export interface ProcedureCheck {
  chosen: ProcedureForm
  name: string
  suggested: ProcedureForm
  price: number
  level: 'ok' | 'chua_gia' | 'loi' | 'luuy'
  problem: string
}

/**
 * Rounded to a tenth of a million: 62,340,000 becomes 623 tenths, printed as "62,3 triệu".
 */
const millions = (amount: number) => `${dinhDangSo(lamTron(amount / 100_000) / 10)} triệu`

export function quyTrinhGoi(
  pack: Pick<ProcurementPackage, 'hinh_thuc' | 'items' | 'vat_pct' | 'han_muc_nho_le'>,
): ProcedureCheck {
  const chosen = pack.hinh_thuc || 'nho_le'
  const price = tinhDuToan(pack.items ?? [], pack.vat_pct).tc
  // An empty or zero limit on the package falls back to the general one.
  const ceiling = asNumber(pack.han_muc_nho_le) || PROCEDURE_CEILINGS.nho_le
  const suggested = goiYHinhThuc(price, ceiling)
  const check = { chosen, name: PROCEDURE_NAMES[chosen] ?? chosen, suggested, price }
  // `judge` is hoisted, but it reads `price`, `ceiling` and `suggested`, so it can be called only
  // after they are set.
  const [level, problem] = judge()
  const online = chosen !== 'nho_le' && chosen !== 'chi_dinh' && chosen !== 'duoi_50'
  // For these forms the note replaces every verdict except an error, even that of a missing price.
  if (online && level !== 'loi') return { ...check, level: 'luuy', problem: 'làm qua mạng — app chưa có bộ mẫu riêng' }
  return { ...check, level, problem }

  // The first verdict that fits wins. A missing price comes first, as no limit can be tested
  // without one. A form meant for higher prices than this one passes as `ok`.
  function judge(): [ProcedureCheck['level'], string] {
    const instead = PROCEDURE_NAMES[suggested].toLocaleLowerCase('vi')
    if (!(price > 0)) return ['chua_gia', 'chưa có giá dự toán — kiểm lại hình thức khi có báo giá']
    if (chosen === 'duoi_50' && price >= PROCEDURE_CEILINGS.duyet_kq_nho_le)
      return ['loi', `giá ${millions(price)} từ 50 triệu trở lên — phải làm ${instead}`]
    if (chosen === 'nho_le' && price > ceiling)
      return ['loi', `giá ${millions(price)} vượt hạn mức nhỏ lẻ ${millions(ceiling)} — phải ${instead}`]
    if (chosen === 'chao_hang' && price > PROCEDURE_CEILINGS.chao_hang)
      return ['loi', 'trên 10 tỷ — phải đấu thầu rộng rãi']
    if (chosen === 'chi_dinh') {
      // Barred goods are an error and so come before the mere caution about the price. `items`
      // needs no fallback here: a price above 0 means that there are lines.
      if (pack.items.some(({ ten }) => MUST_BE_TENDERED.test(String(ten ?? '').normalize('NFC'))))
        return ['loi', 'có mặt hàng KHÔNG được chỉ định thầu']
      if (price > PROCEDURE_CEILINGS.chi_dinh) return ['luuy', 'trên 500 triệu — phải giải trình']
    }
    return ['ok', '']
  }
}

const oneLine = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()

/** Why a package arose outside the annual plan. */
export function lyDoPhatSinh({
  ps_lydo,
  mo_ta,
  dn_lydo,
}: Pick<ProcurementPackage, 'ps_lydo' | 'mo_ta' | 'dn_lydo'>): string {
  const written = oneLine(ps_lydo) || oneLine(mo_ta)
  if (written) return written
  // Undoes the wording of `lyDoMacDinh`: the closing phrase goes first, then everything from ",
  // Phòng …" on, which leaves "Căn cứ vào … tại …". The search minds capitals, so "phòng" in lower
  // case within the reason does not cut it short.
  const letter = oneLine(dn_lydo).replace(/\s*với các nội dung (?:cụ thể )?như sau:?$/iu, '')
  const proposal = letter.search(/,\s*(?:Phòng|P\.)\s/u)
  return proposal > 0 ? letter.slice(0, proposal).trim() : letter
}

/** The year of the purchase plan that the documents cite; '' where nobody has said it. */
export const planYear = ({ kh_ms }: Pick<ProcurementPackage, 'kh_ms'>) =>
  oneLine(kh_ms?.nam) || tachNgay(kh_ms?.ngay).yyyy

/** Adds what is wrong with one line; the numbers of lines without a VAT rate are gathered for one finding. */
export function checkGoodsLine(
  line: GoodsLine,
  at: number,
  pack: Pick<ProcurementPackage, 'hinh_thuc' | 'vat_pct' | 'ngay'>,
  findings: Finding[],
  withoutVat: number[],
) {
  const add = (muc: Finding['muc'], nhom: string, noi: string) => findings.push({ muc, nhom, noi })
  const item = `Mục ${at + 1}`
  const name = oneLine(line.ten)
  if (!name) add('loi', 'Hàng hoá', `${item}: chưa có tên hàng.`)
  if (!oneLine(line.dvt)) add('loi', 'Hàng hoá', `${item}: chưa có đơn vị tính.`)
  if (!(asNumber(line.sl) > 0)) add('loi', 'Hàng hoá', `${item}: số lượng phải > 0.`)
  // Such a line is still checked below, at the package's rate that `vatCua` falls back to.
  if (line.vat === '' || line.vat == null) withoutVat.push(at + 1)
  const rate = vatCua(line, pack.vat_pct)
  if (!VAT_RATES.includes(rate))
    add(
      'luuy',
      'Hàng hoá',
      `${item}: thuế suất VAT ${dinhDangSo(rate)}% không phải mức thông dụng (0, 5, 8, 10%) — xem lại.`,
    )

  const prices = (line.g ?? []).map(asNumber).filter((price) => price > 0)
  // Blank and zero prices have been dropped above, so they do not count as quotations.
  const needed = pack.hinh_thuc === 'duoi_50' ? 1 : 3
  const label = `${item} (${name || '…'})`
  // The spread is looked at only when there are enough quotations. 1,000,000 against 1,600,000 is
  // reported, exactly 1,500,000 is not.
  if (prices.length < needed)
    add(
      'loi',
      'Báo giá',
      needed === 1 ? `${label}: chưa có giá báo giá.` : `${label}: mới có ${prices.length}/3 báo giá.`,
    )
  else if (prices.length > 1 && Math.max(...prices) > 1.5 * Math.min(...prices))
    add(
      'luuy',
      'Báo giá',
      `${label}: 3 báo giá chênh nhau quá 50% (${prices.map(dinhDangSo).join(' / ')}) — xem lại có nhầm đơn vị/quy cách không.`,
    )

  const [found, month, year] = /tháng\s+(\d{1,2})\s+năm\s+(\d{4})/iu.exec(name.normalize('NFC')) ?? []
  const [, letterYear, letterMonth] = /^(\d{4})-(\d{2})/.exec(pack.ngay?.dn ?? '') ?? []
  // Months are counted through from year 0, so that the turn of a year compares rightly: 12/2024
  // is 24300 and 01/2025 is 24301. The same month or a later one passes, as does a package whose
  // `dn` day is not set.
  if (found && letterYear && +year! * 12 + +month! < +letterYear * 12 + +letterMonth!)
    add(
      'luuy',
      'Hàng hoá',
      `${item}: tên ghi "${found}" nhưng giấy đề nghị lập ${letterMonth}/${letterYear} — có phải chép từ hồ sơ cũ?`,
    )
}
