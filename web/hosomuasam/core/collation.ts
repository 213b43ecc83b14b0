// Compares a signed copy with its package: what can be taken over into the package, and what somebody has to look at.
import {
  STATES_WARRANTY,
  LISTS_GOODS,
  PRINTS_ESTIMATE,
  PRINTS_FINAL_PRICES,
  STATES_DURATION,
  CONTRACTOR_LABELS,
} from '#hosomuasam/constants'
import type {
  Contractor,
  GoodsLine,
  ProcurementPackage,
  PlanCell,
  SignedLine,
  SignedReading,
} from '#records/procurement'
import { dayFirst } from './dates'
import { type DocumentData, duLieuVanBan } from './document-data'
import type { PackageDocument } from './document-sets'
import { boDau } from './names'
import { dinhDangSo, asNumber } from './numbers'
import { PLAN_FIELDS, CONTRACTOR_FIELDS } from './signed-reading'

/**
 * One row of the comparison. `app` and `ky` are formatted for reading; what gets stored is `gt`,
 * at `path`. Rows without a path can only be read.
 */
export interface Difference {
  /** "khac" can be applied to the package, "luuy" is for the person. */
  muc: 'khac' | 'luuy'
  nhom: string
  nhan: string
  /** As shown: the package's value, and the signed copy's. */
  app: string
  ky: string
  /** A path in the package; `items+` adds the line `gt`, `items-` drops the line with the index `gt`. */
  path?: string
  /**
   * For `items-` the index counts in the list as it was compared, so dropping one line shifts the
   * indexes of those behind it.
   */
  gt?: unknown
}

/**
 * A set, so a word repeated in a name counts once; the filter keeps an empty name from yielding an
 * empty word.
 */
const wordsOf = (name: string) => new Set(boDau(name).split(' ').filter(Boolean))

type Line = Pick<GoodsLine, 'ten' | 'dvt' | 'sl'>

/** For each signed line the index of its package line; -1 for none. */
export function ghepDongKy(lines: Line[], signed: Pick<SignedLine, 'ten' | 'dvt' | 'sl'>[]): number[] {
  // Both sides are folded alike, so accents do not keep two lines apart.
  const folded = (all: Line[]) =>
    all.map(({ ten, dvt, sl }) => ({ words: wordsOf(ten), unit: boDau(dvt), sl: asNumber(sl) }))
  const own = folded(lines)
  const pairs = folded(signed).flatMap((one, i) =>
    own.flatMap((line, j) => {
      // Dividing by the longer name keeps a short name from matching everything that contains it.
      const larger = Math.max(one.words.size, line.words.size)
      let common = 0
      for (const word of line.words) if (one.words.has(word)) common++
      // At least half the words of the longer name must be shared: two of three pass, one of three
      // does not. The test for zero comes first because two empty names would give 0 / 0, which is
      // not below 0.5.
      if (!common || common / larger < 0.5) return []
      // Two blank units are no sign of a match.
      const sameUnit = one.unit && one.unit === line.unit
      // Equal quantity and unit only decide between similar names. Two of three words with both
      // equal score 0.67 + 0.1 + 0.05 = 0.82. They cannot rescue a pair that failed the test
      // above.
      const score = common / larger + (Math.abs(one.sl - line.sl) < 1e-9 ? 0.1 : 0) + (sameUnit ? 0.05 : 0)
      return [{ i, j, score }]
    }),
  )
  // Best score first; ties go to the earlier signed line, then the earlier package line, so the
  // result is the same on each run.
  pairs.sort((a, b) => b.score - a.score || a.i - b.i || a.j - b.j)
  const found = signed.map(() => -1)
  const taken = new Set<number>()
  // Each pair is taken if both its lines are still free. A package line is thus used once at most,
  // and a signed line whose candidates are all gone keeps -1.
  for (const { i, j } of pairs)
    if (found[i]! < 0 && !taken.has(j)) {
      found[i] = j
      taken.add(j)
    }
  return found
}

const GOODS = 'Hàng hoá'

/**
 * Pairs the lines, then reports changed, added and missing ones. How far a row may go depends on
 * the paper: prices are compared only where final prices are printed, and lines are added or
 * dropped only from a complete list.
 */
function goodsDifferences(pack: ProcurementPackage, code: string, reading: SignedReading): Difference[] {
  const lines = pack.items ?? []
  const priced = PRINTS_FINAL_PRICES.has(code)
  // With a page missing, a line that was not read proves nothing, so the list does not count as
  // complete.
  const complete = LISTS_GOODS.has(code) && !reading.thieu_trang
  // A package line is missing from the copy when its index is not in here. That is reported only
  // if at least one line was matched; otherwise a reading without usable goods would propose
  // dropping the whole list.
  const places = ghepDongKy(lines, reading.items)
  const found = reading.items.flatMap((signed, i) =>
    places[i]! < 0 ? added(signed) : changed(signed, lines[places[i]!]!, places[i]!),
  )
  // Earlier papers may well list less than what is bought in the end.
  if (complete && places.some((place) => place >= 0))
    for (const [j, { ten, sl, dvt }] of lines.entries())
      if (!places.includes(j) && ten.trim())
        found.push({
          muc: priced ? 'khac' : 'luuy',
          nhom: GOODS,
          nhan: `${priced ? 'Bỏ dòng' : 'Dòng'} “${ten.slice(0, 60)}” không có trong bản ký`,
          app: `${dinhDangSo(sl)} ${dvt}`,
          ky: '(không có)',
          ...(priced && { path: 'items-', gt: j }),
        })
  return found

  function added({ ten, dvt, sl, dg }: SignedLine): Difference[] {
    const ky = `${dinhDangSo(sl)} ${dvt}`
    // An incomplete list gives only a note without a path, so the line has to be added by hand.
    if (!complete) {
      const nhan = `Dòng “${ten}” có trong bản ký nhưng app không có — thêm tay ở thẻ Hàng hoá nếu đúng`
      return [{ muc: 'luuy', nhom: GOODS, nhan, app: '', ky }]
    }
    const unpriced = PRINTS_ESTIMATE.has(code) ? ' (chưa có giá 3 báo giá — nhập ở thẻ Hàng hoá)' : ''
    const nhan = `Thêm dòng “${ten.slice(0, 60)}” có trong bản ký${unpriced}`
    // The price goes along only from a paper with final prices and only if positive, so a new line
    // does not start with a price of zero.
    const gt = { ten, dvt, sl, ...(priced && dg && dg > 0 ? { dg } : {}) }
    return [{ muc: 'khac', nhom: GOODS, nhan, app: '(không có)', ky, path: 'items+', gt }]
  }

  function changed(signed: SignedLine, line: GoodsLine, j: number): Difference[] {
    const label = `Dòng ${j + 1} · ${line.ten.slice(0, 50)}`
    const all: Difference[] = []
    const add = (what: string, key: string, app: string, ky: string, gt: unknown) =>
      all.push({ muc: 'khac', nhom: GOODS, nhan: `${label} — ${what}`, app, ky, path: `items.${j}.${key}`, gt })
    // The package's name may go on after the signed one: "Máy in A4 hai mặt" agrees with a signed
    // "Máy in A4". The other way round is a difference.
    if (!boDau(line.ten).startsWith(boDau(signed.ten))) add('tên hàng', 'ten', line.ten, signed.ten, signed.ten)
    if (signed.dvt && boDau(signed.dvt) !== boDau(line.dvt))
      add('đơn vị tính', 'dvt', line.dvt || '(trống)', signed.dvt, signed.dvt)
    // A quantity of zero is taken as not read; the tiny margin absorbs floating-point error.
    if (signed.sl > 0 && Math.abs(signed.sl - asNumber(line.sl)) > 1e-9)
      add('số lượng', 'sl', dinhDangSo(line.sl), dinhDangSo(signed.sl), signed.sl)
    // A price counts as different only beyond half a dong: 1000.4 against 1000 is the same, 1001
    // is not.
    const { dg } = signed
    if (priced && dg && dg > 0 && Math.abs(dg - asNumber(line.dg)) > 0.5)
      add(
        'đơn giá nhà thầu (chưa VAT)',
        'dg',
        asNumber(line.dg) ? dinhDangSo(line.dg) : '(chưa có)',
        dinhDangSo(dg),
        dg,
      )
    return all
  }
}

/** "31/TTr-KHVT" → "31": the suffix is printed by itself. */
const numberOf = (printed: string | undefined) => (printed ?? '').split('/')[0]!.replace(/[….\s]+/g, '')
/**
 * For comparing only. Leading zeros go but the last digit stays: "031/TTr" gives "31", and "0"
 * remains "0".
 */
export const bareNumber = (printed: string | undefined) => numberOf(printed).replace(/^0+(?=\d)/, '')

/** "16h00", "16:00", "16 giờ" → "16 giờ 00"; '' for what is no time. */
export function chuanGio(printed: unknown): string {
  // The hour needs a separator behind it, so "16" alone is no time. Missing minutes become 0.
  const [, hour, minute = '0'] = /(\d{1,2})\s*(?:giờ|gio|h|g|:)\s*(\d{1,2})?/iu.exec(String(printed ?? '')) ?? []
  if (!hour || +hour > 23 || +minute > 59) return ''
  return `${hour.padStart(2, '0')} giờ ${minute.padStart(2, '0')}`
}

/** A name as people are compared by: without how they are addressed, without accents. */
export const tenChuan = (name: string) => boDau(name).replace(/^(?:(?:ong|ba|ths|ts|ks|cn) )+/, '')
/** The AI often reads a title in front of the name. */
export function cungNguoi(a: string, b: string): boolean {
  // Sorted by length, so `one` is the longer name whichever way round they were given.
  const [one, other] = [tenChuan(a), tenChuan(b)].sort((x, y) => y.length - x.length) as [string, string]
  // The shorter name must be the end of the longer one and have at least two words: "x y z" is the
  // same person as "y z", but not as "z" alone. An empty name matches nobody.
  return !!other && (one === other || (other.includes(' ') && one.endsWith(` ${other}`)))
}

const digits = (value: string) => value.replace(/\D/g, '')
/**
 * Tax code, account and telephone are compared by their digits, so "0123456789-001" equals
 * "0123456789001". The representative is compared as a person, the rest without accents.
 */
const sameDetail = (key: keyof Contractor, app: string, signed: string) => {
  if (['mst', 'tk', 'dt'].includes(key)) return digits(app) === digits(signed)
  return key === 'dd' ? cungNguoi(app, signed) : boDau(app) === boDau(signed)
}

/**
 * For each plan cell its label, the path a taken-over value goes to, and the printed value it is
 * compared with. The contract type is stored under `hd`, unlike its neighbours.
 */
const PLAN: Record<PlanCell, [label: string, path: string, printed: keyof DocumentData]> = {
  ht: ['hình thức lựa chọn nhà thầu', 'khlcnt.ht', 'kl_ht'],
  pt: ['phương thức lựa chọn nhà thầu', 'khlcnt.pt', 'kl_pt'],
  tg_tc: ['thời gian tổ chức LCNT', 'khlcnt.tg_tc', 'kl_tg_tc'],
  bat_dau: ['thời gian bắt đầu tổ chức LCNT', 'khlcnt.bat_dau', 'kl_bat_dau'],
  loai_hd: ['loại hợp đồng', 'hd.hinhthuc', 'hd_hinhthuc'],
  tg_goi: ['thời gian thực hiện gói thầu', 'khlcnt.tg_goi', 'kl_tg_goi'],
  tuy_chon: ['tùy chọn mua thêm', 'khlcnt.tuy_chon', 'kl_tuy_chon'],
}

/**
 * Only reads the package: what can be taken over is returned as rows with a path, for the caller
 * to apply. The paper's day code decides which parts are compared, and values the reading lacks
 * are mostly passed over.
 */
export function doiChieuDaKy(
  pack: ProcurementPackage,
  paper: PackageDocument,
  reading: SignedReading,
  data: Partial<DocumentData> = duLieuVanBan(pack),
): Difference[] {
  const code = paper.dayCode ?? ''
  const all: Difference[] = []
  // `gt` is the signed text unless given separately, as for days and numbers, whose shown form is
  // not the stored one.
  const differs = (nhom: string, nhan: string, path: string, app: string, signed: string, gt: unknown = signed) =>
    all.push({ muc: 'khac', nhom, nhan, app: app || '(trống)', ky: signed || '(trống)', path, gt })
  const note = (nhom: string, nhan: string, ky: string, app = '') => all.push({ muc: 'luuy', nhom, nhan, app, ky })
  const differentDay = (label: string, path: string, app: string | undefined, signed: string | null) => {
    if (signed && signed !== app) differs('Ngày', label, path, dayFirst(app), dayFirst(signed), signed)
  }

  // A number is compared only if a digit was read, so a blank left as dots changes nothing.
  // Leading zeros make no difference here but are kept in the value taken over.
  if (
    paper.numberCode &&
    /\d/.test(numberOf(reading.so)) &&
    bareNumber(reading.so) !== bareNumber(pack.so[paper.numberCode])
  )
    differs(
      'Số văn bản',
      `Số ${paper.name}`,
      `so.${paper.numberCode}`,
      pack.so[paper.numberCode] ?? '',
      numberOf(reading.so),
    )
  differentDay(`Ngày ${paper.name}`, `ngay.${code}`, pack.ngay[code], reading.ngay)
  if (code === 'tm') {
    differentDay('Hạn chót nhận báo giá', 'tm.han', pack.tm.han, reading.han)
    // Both times are brought to one form first, so "16h" and "16:00" agree. An unreadable time
    // gives '' and is ignored.
    const [time, own] = [chuanGio(reading.han_gio), pack.tm.han_gio ?? '']
    if (time && time !== chuanGio(own)) differs('Ngày', 'Giờ hạn chót nhận báo giá', 'tm.han_gio', own, time)
  }
  if (code === 'yc') differentDay('Hạn chót nhận báo giá', 'yc_han', pack.yc_han, reading.han)

  all.push(...goodsDifferences(pack, code, reading))
  // The total comparable with the signed one depends on the paper: the estimate, the contract
  // price or the advance. Other papers have none and skip the check.
  const total = PRINTS_ESTIMATE.has(code)
    ? data.dt_tc
    : PRINTS_FINAL_PRICES.has(code) || code === 'qdkq'
      ? data.hd_gia
      : code === 'tu'
        ? data.tu_tien
        : ''
  // Only a note, because this total is calculated from other values and has no place of its own to
  // be written to.
  if (total && reading.tong_tien && Math.abs(asNumber(total) - reading.tong_tien) > 0.5)
    note('Tiền', 'Tổng tiền trên bản ký khác số app tính', `${dinhDangSo(reading.tong_tien)} đ`, `${total} đ`)

  if (!PRINTS_ESTIMATE.has(code) && code !== 'dn' && code !== 'tm')
    for (const key of CONTRACTOR_FIELDS) {
      const [app, signed] = [String(pack.ncc[key] ?? '').trim(), reading.ncc?.[key] ?? '']
      if (!signed || sameDetail(key, app, signed)) continue
      const label = key === 'ten' ? 'Tên nhà thầu' : CONTRACTOR_LABELS[key as keyof typeof CONTRACTOR_LABELS]
      // The value taken over follows the package's style: the firm's name in capitals, the
      // representative without "ông" or "bà" in front.
      const gt =
        key === 'ten' ? signed.toLocaleUpperCase('vi') : key === 'dd' ? signed.replace(/^(ông|bà)\s+/iu, '') : signed
      differs('Nhà thầu', label, `ncc.${key}`, app, gt)
    }
  // A term that is missing, zero or negative in the reading is taken as not stated.
  const term = (label: string, path: string, app: unknown, signed: number | null, unit: string) => {
    if (signed && signed > 0 && signed !== asNumber(app))
      differs(
        'Hợp đồng',
        label,
        path,
        asNumber(app) ? `${dinhDangSo(app)} ${unit}` : '',
        `${dinhDangSo(signed)} ${unit}`,
        signed,
      )
  }
  if (STATES_DURATION.has(code)) term('Thời gian thực hiện hợp đồng', 'hd.tg', pack.hd.tg, reading.tg, 'ngày')
  // Written to `pl.tg`, so the original `hd.tg` is not overwritten by the extended duration.
  if (code === 'pl') term('Thời gian thực hiện sau gia hạn', 'pl.tg', pack.pl.tg, reading.tg, 'ngày')
  if (STATES_WARRANTY.has(code)) term('Thời hạn bảo hành', 'hd.bh_thang', pack.hd.bh_thang, reading.bh, 'tháng')

  if (reading.khlcnt && pack.hinh_thuc === 'chi_dinh' && PRINTS_ESTIMATE.has(code))
    for (const key of PLAN_FIELDS) {
      // Null means the cell was not read. An empty text does count as read, and differs from a
      // filled value.
      const signed = reading.khlcnt[key]
      const [label, path, printed] = PLAN[key]
      const app = String(data[printed] ?? '')
      if (signed != null && boDau(signed) !== boDau(app))
        differs('Kế hoạch LCNT', `KHLCNT — ${label}`, path, app, signed, signed)
    }

  // Each correction by hand is passed on as a note, since its text alone does not tell which field
  // it changes.
  for (const text of reading.sua_tay) note('Sửa tay', 'Có chỗ sửa tay trên bản ký', text)
  if (reading.thieu_trang) note('Bản ký', 'Bản ký thiếu trang — tải lại bản đủ trang', '')
  return all
}

export const demDaKy = (differences: Difference[]) => ({
  khac: differences.filter(({ muc }) => muc === 'khac').length,
  luuy: differences.filter(({ muc }) => muc === 'luuy').length,
})
