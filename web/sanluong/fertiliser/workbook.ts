// The workbook in which the technical department follows the programme: its sheets as rows of the programme, and what of
// them this application does not have yet. `workbook-template` writes the same sheets.
import {
  DIARY_FIELDS,
  type DiaryRow,
  type DoseRow,
  type GardenClass,
  type HistoryChange,
  type LotPlan,
  type YearConfig,
} from '#records/fertiliser'
import type { Lot } from '#records/lots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { beyondLotArea } from '#sanluong/lots/core/worked-area'
import { dayOf, instantOf, today } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import { isFailed, type ReadSheet, readTable } from '#utils/papers/excel'
import { readAmount, readNumber, round, showNumber } from '#utils/numbers'
import { documentId, unaccented } from '#utils/text'
import { amountsByKind, historyChanges, applicationNumber, fertiliserPlanId } from './calculations'
import { BAG_KG, GARDEN_CLASSES, TEN, FERTILISER_LETTERS, USUAL_DOSES } from './constants'

/** By these a sheet and its columns are found, and the template is written. */
export const SHEETS = {
  chung: 'Thông tin chung',
  plans: 'Kế hoạch lô',
  diary: 'Nhật ký bón',
  doses: 'Định lượng',
  allocation: 'Phân bổ',
  rounding: 'Làm tròn KH',
} as const

/**
 * With the prefix 'L1 ' this gives keys such as 'L1 U', whose heading becomes 'L1 U (kg/ha)'.
 * `amounts` in configIn asks for the same keys.
 */
const kinds = (prefix = '') => FERTILISER_LETTERS.map((name) => `${prefix}${name}`)
/**
 * The first name of each column goes into the template, the others are further headings under
 * which it is found. templateSheets fills cells by position, so a column added or moved here must
 * be added or moved there too.
 */
export const COLUMNS = {
  plans: {
    loCode: ['Mã lô'],
    tenLo: ['Tên lô'],
    doi: ['Đội'],
    vc: ['Vườn cây'],
    namTrong: ['Năm trồng'],
    bienThe: ['Biến thể'],
    cocau: ['Cơ cấu đội chọn'],
    cocauKH: ['Cơ cấu KH công ty'],
    pp: ['PP bón'],
    tkHang: ['Thiết kế hàng'],
    dt: ['Diện tích (ha)'],
    dtGiam: ['DT không bón (ha)'],
    cd1: ['Thêm/bớt lần 1 (bao U/L/K/H)'],
    cd2: ['Thêm/bớt lần 2 (bao U/L/K/H)'],
    ghiChu: ['Ghi chú'],
  },
  diary: {
    formAt: ['Thời điểm gửi', 'Dấu thời gian'],
    nguoi: ['Người gửi'],
    loCode: ['Mã lô'],
    ngay: ['Ngày bón'],
    lan: ['Lần bón'],
    U: ['U (bao)'],
    L: ['L (bao)'],
    K: ['K (bao)'],
    H: ['H (bao)'],
    dtBon: ['DT đã bón (ha)'],
    pp: ['PP bón'],
    ghiChu: ['Ghi chú'],
  },
  doses: {
    vc: ['Vườn cây'],
    namTrong: ['Năm trồng'],
    cocau: ['Cơ cấu'],
    ...Object.fromEntries([...kinds('L1 '), ...kinds('L2 ')].map((name) => [name, [`${name} (kg/ha)`]])),
  },
  allocation: {
    doi: ['Đội'],
    cach: ['Cách bón'],
    ...Object.fromEntries(kinds().map((name) => [name, [`${name} (kg)`]])),
  },
  rounding: {
    doi: ['Đội'],
    cocau: ['Cơ cấu'],
    ...Object.fromEntries(kinds().map((name) => [name, [`${name} (kg)`]])),
    ghiChu: ['Ghi chú'],
  },
} as const satisfies Record<string, Record<string, readonly string[]>>

/** Rows of the allocation: by hand, by machine, and what the company buys. */
export const ALLOCATION_ROWS = { thucong: 'Thủ công', cogioi: 'Cơ giới', mua: 'Công ty mua' } as const

export interface ParsedWorkbook {
  nam: number
  /**
   * formAt travels with the row only as far as the import, which stores it as createdAt.
   */
  nk: (DiaryRow & { formAt?: string })[]
  plans: LotPlan[]
  /** Only what the workbook has. */
  cfg: Partial<YearConfig>
  /** Rows that could not be read, in words. */
  boQua: string[]
  /** Rows that were read, but probably hold a slip. */
  nghi: string[]
}

const text = (cell: unknown) => String((cell ?? '') as string).trim()
/**
 * An empty cell is 0, but one that holds something unreadable gives null. Callers must tell the
 * two apart, or a typing slip would pass as zero.
 */
const number = (cell: unknown) => (text(cell) ? readNumber(cell) : 0)
/** "1/0/-2/0"; null for what is none. */
const four = (cell: unknown) => {
  // A part may be empty or carry a sign, so an empty cell is read as no bags. "1/o/0/0" gives null
  // because of its letter.
  const parts = text(cell).split('/')
  return parts.every((part) => /^\s*[-+]?\d*\s*$/.test(part)) ? amountsByKind(parts) : null
}

type Lots = ReadonlyMap<string, Lot>

/** `lots`: the catalog by lot keys, which knows team and point. */
export function docWorkbook(sheets: readonly ReadSheet[], lots: Lots): ParsedWorkbook {
  // Both lists fill up while the sheets are read: rows in `skipped` are left out, rows in
  // `doubted` are still imported.
  const skipped: string[] = []
  const doubted: string[] = []
  // An empty catalog knows no lots at all, so nothing is refused by it then.
  const isUnknown = (code: string) => lots.size > 0 && !lots.has(lotKeyOf(code))
  // Sheet names are compared without accents; a sheet that is not there gives undefined.
  const rowsOf = (key: keyof typeof SHEETS) =>
    sheets.find(({ name }) => unaccented(name) === unaccented(SHEETS[key]))?.rows ?? undefined
  // The records of a sheet, or undefined. A sheet that is missing or empty passes without a word;
  // one with rows but without the needed columns is reported, since its content would otherwise
  // vanish unnoticed.
  const table = <Key extends string>(
    key: keyof typeof SHEETS,
    columns: Record<Key, readonly string[]>,
    needed: readonly NoInfer<Key>[],
  ) => {
    const rows = rowsOf(key)
    const found = rows && readTable(rows, columns, needed)
    if (rows?.length && !found)
      skipped.push(`${SHEETS[key]}: không thấy cột ${needed.map((name) => `"${columns[name][0]}"`).join(', ')}`)
    return found?.records
  }
  // The general sheet has labels in its first column and values in the second, so it is read as a
  // map and the order of its rows does not matter.
  const general = new Map((rowsOf('chung') ?? []).map((row) => [unaccented(row[0]), row[1]]))
  const year = Number(general.get(unaccented('Năm')))
  // Written as a negation so that NaN, from a missing or unreadable year, is refused too. All ids
  // hold the year, so nothing can be read without it.
  if (!(year >= 2000 && year <= 2100))
    throw new Error(`Không thấy năm ở trang "${SHEETS.chung}" — dùng file mẫu của chương trình bón phân.`)
  // Finds the lot for a written code, with its key, its team and the ids from the catalog. A lot
  // written as VA2 whose catalog entry has VA2 as a former code and VA3 as its present one comes
  // out as VA3.
  const place = (written: string, typed: unknown = '') => {
    const lot = lots.get(lotKeyOf(written))
    // The file may have the lot under its former code.
    const loCode = lot?.maCu?.some((code) => lotKeyOf(code) === lotKeyOf(written)) ? lot.idvc_danhmuc_lo : written
    const lotKey = lotKeyOf(loCode)
    // The typed team wins, otherwise the letters at the start of the key: 'VA1' gives 'VA'.
    const doi = text(typed).toUpperCase() || /^[A-Z]+/.exec(lotKey)?.[0] || ''
    return { loCode, loKey: lotKey, doi, idphongban: lot?.idphongban ?? '', idbophan: lot?.idbophan ?? '' }
  }

  // By lot key, so a lot is taken once; the diary below looks up its team and `vc` here, so the
  // plans have to be read first.
  const planned = new Map<string, LotPlan>()
  for (const row of table('plans', COLUMNS.plans, ['loCode']) ?? []) {
    const code = text(row.loCode)
    const [area, reduced] = [number(row.dt), number(row.dtGiam)]
    // An empty `vc` counts as 'KD'; any other value must be in GARDEN_CLASSES.
    const vc = (text(row.vc).toUpperCase() || 'KD') as GardenClass
    const [cd1, cd2] = [four(row.cd1), four(row.cd2)]
    const where = place(code, row.doi)
    const failed = Object.values(row).find(isFailed)
    // The first reason that applies is the one told. The test for a lot seen before goes by the
    // key from `place`, so a former and a present code of one lot count as the same, and the upper
    // row stays. Once `wrong` is empty, areas and counts cannot be null, and the exclamation marks
    // below rest on that.
    const wrong = !code
      ? 'thiếu mã lô'
      : failed
        ? `công thức lỗi ${failed}`
        : isUnknown(code)
          ? `lô ${code} không có trong danh mục lô`
          : planned.has(where.loKey)
            ? `lô ${code} đã có ở dòng trên`
            : area === null || area < 0 || reduced === null || reduced < 0
              ? `diện tích lô ${code} không phải là số`
              : reduced > area
                ? `DT không bón của lô ${code} lớn hơn diện tích lô`
                : !GARDEN_CLASSES.includes(vc)
                  ? `vườn cây "${text(row.vc)}" của lô ${code}`
                  : !cd1 || !cd2
                    ? `số bao thêm/bớt của lô ${code} không đọc được`
                    : ''
    if (wrong) skipped.push(`${SHEETS.plans}, dòng ${row.line}: ${wrong}`)
    else
      planned.set(where.loKey, {
        id: fertiliserPlanId(year, where.loKey),
        nam: year,
        ...where,
        tenLo: text(row.tenLo),
        vc,
        namTrong: text(row.namTrong),
        bienThe: text(row.bienThe),
        cocau: text(row.cocau),
        cocauKH: text(row.cocauKH) || text(row.cocau),
        pp: text(row.pp),
        tkHang: text(row.tkHang),
        dt: round(area!, 4),
        dtGiam: round(reduced!, 4),
        cd1: cd1!,
        cd2: cd2!,
        ghiChu: text(row.ghiChu),
      })
  }
  const plans = [...planned.values()]

  // How often each key has come so far, to keep equal keys apart in the ids.
  const seen = new Map<string, number>()
  // The line on which each content first stood, for naming it when it comes again.
  const alike = new Map<string, number>()
  const nk = (table('diary', COLUMNS.diary, ['loCode', 'ngay']) ?? []).flatMap((row): ParsedWorkbook['nk'] => {
    const code = text(row.loCode)
    const day = dayOf(row.ngay as string | number)
    const bags = [row.U, row.L, row.K, row.H].map(number)
    const area = number(row.dtBon)
    // Notes the reason and returns an empty list, which flatMap drops: one call both reports and
    // leaves out the row.
    const skip = (why: string) => (skipped.push(`${SHEETS.diary}, dòng ${row.line}: ${why}`), [])
    const failed = Object.values(row).find(isFailed)
    if (!code) return skip('thiếu mã lô')
    if (failed) return skip(`công thức lỗi ${failed}`)
    if (!day.startsWith(String(year))) return skip(`ngày bón "${text(row.ngay)}" không thuộc năm ${year}`)
    // Comes before the test for whole numbers, so a cell that is no number gets its own message.
    if (bags.some((count) => count === null || count < 0) || area === null || area < 0)
      return skip(`số bao hoặc diện tích của lô ${code} không phải là số`)
    if (day > today()) return skip(`ngày bón "${text(row.ngay)}" sau hôm nay`)
    // A row must have at least one bag of some kind; area 0 is allowed.
    if (!bags.every((count) => Number.isInteger(count)) || !bags.some(Boolean))
      return skip(`số bao của lô ${code} phải là số nguyên, ít nhất một loại`)
    // "Lần 2" in some files.
    const application = /^\D*(\d*)\D*$/.exec(text(row.lan))?.[1] ?? ''
    // 'Lần 2' gives '2' and an empty cell ''. Any other number, such as 12, is refused instead of
    // being cut to one digit.
    if (!['', '1', '2'].includes(application)) return skip(`lần bón "${text(row.lan)}" phải là 1 hoặc 2`)
    const lan = applicationNumber(application)
    if (isUnknown(code)) return skip(`lô ${code} không có trong danh mục lô`)
    const beyond = beyondLotArea(area, lots.get(lotKeyOf(code))?.dienTich)
    const faults = faultsOf(DIARY_FIELDS, { bao: bags, dtBon: area })
    // An impossible area or a fault not marked as unlikely drops the row; the unlikely ones only
    // raise a doubt below.
    const fault = beyond?.impossible ? beyond : faults.find(({ unlikely }) => !unlikely)
    if (fault) return skip(`lô ${code}: ${fault.text}`)
    // Kilograms per hectare of each kind against the usual dose: 80 bags on 4 ha are 20 times
    // BAG_KG for a hectare. Without an area there is no dose to judge, so nothing is doubted.
    const much = TEN.flatMap((name, kind) => {
      const dose = area > 0 ? (bags[kind]! * BAG_KG) / area : 0
      return dose > USUAL_DOSES[kind]!
        ? { text: `${name} ${showNumber(bags[kind]!)} bao cho ${showNumber(area, 2)} ha` }
        : []
    })
    // Where a dose is too high, that is told in place of the general faults, so one slip is not
    // reported twice.
    for (const { text: why } of [...(beyond ? [beyond] : []), ...(much.length ? much : faults)])
      doubted.push(`${SHEETS.diary}, dòng ${row.line}: lô ${code}: ${why}`)
    const named = place(code)
    // The line number is blanked, as it would make every row differ. A row that is the same in all
    // its cells is still imported, only with a doubt.
    const same = JSON.stringify({ ...row, line: 0 })
    if (alike.has(same))
      doubted.push(`${SHEETS.diary}, dòng ${row.line}: lô ${code}: giống hệt dòng ${alike.get(same)}, sẽ tính hai lần`)
    else alike.set(same, row.line)
    // The team in the sheet of plans goes before the one guessed from the letters of the key.
    const where = { ...named, doi: planned.get(named.loKey)?.doi ?? named.doi }
    const formAt = instantOf(row.formAt as string | number)?.toISOString()
    // The same line is known again when its bags were corrected or the sheet was sorted.
    const key = [year, lotKeyOf(code), formAt ?? `${day}_${lan}`].join('__')
    // Equal keys are numbered in the order of the sheet: the first id is
    // form__2026__VA2__2026-05-03_1, the second ends in __2. The key uses the code as written in
    // the file, so renaming the lot in the catalog does not change it.
    const times = (seen.get(key) ?? 0) + 1
    seen.set(key, times)
    return [
      {
        id: documentId(`form__${key}${times > 1 ? `__${times}` : ''}`, '_'),
        nam: year,
        ...where,
        ngay: day,
        lan,
        bao: bags as number[],
        dtBon: round(area, 4),
        vc: planned.get(where.loKey)?.vc,
        pp: text(row.pp),
        ghiChu: [text(row.ghiChu), text(row.nguoi) && `Người gửi: ${text(row.nguoi)}`].filter(Boolean).join(' · '),
        photos: [],
        gps: null,
        gpsKQ: '',
        gpsCachM: null,
        source: 'excel-form',
        ...(formAt && { formAt }),
      },
    ]
  })

  // configIn adds its own messages to the same `skipped` list.
  return { nam: year, nk, plans, cfg: configIn(table, general, skipped), boQua: skipped, nghi: doubted }
}

type Tables = (
  key: keyof typeof SHEETS,
  columns: Record<string, readonly string[]>,
  needed: readonly string[],
) => Record<string, unknown>[] | undefined

/** A table with a mistake in it is left out as a whole: it would take the place of the stored one. */
function configIn(table: Tables, general: ReadonlyMap<string, unknown>, skipped: string[]): Partial<YearConfig> {
  // "12.500" kg for a team are thousands; a dose for one hectare has no such figures.
  const read = (cell: unknown, prefix: string) => (prefix || !text(cell) ? number(cell) : readAmount(cell))
  // What cannot be read becomes NaN, which fails both checks used below, so no such amount gets
  // into a configuration.
  const amounts = (row: Record<string, unknown>, prefix = '') =>
    kinds(prefix).map((name) => read(row[name], prefix) ?? NaN)
  const rowsOf = (
    key: 'doses' | 'allocation' | 'rounding',
    needed: readonly string[],
    isWhole: (row: Record<string, unknown>) => unknown,
  ) => {
    // Every faulty row is reported, so that all can be mended in one go, and then no rows are
    // returned. The part of `cfg` stays unset, and giuCfg leaves the stored one in place.
    const rows = table(key, COLUMNS[key], needed) ?? []
    const wrong = rows.filter((row) => !isWhole(row))
    for (const { line } of wrong)
      skipped.push(
        `${SHEETS[key]}, dòng ${line as number}: thiếu tên hoặc có ô không phải là số — không nạp cả bảng này`,
      )
    return wrong.length ? [] : rows
  }
  // Refuses negative amounts and NaN alike.
  const areNumbers = (list: readonly number[]) => list.every((one) => one >= 0)
  const cfg: Partial<YearConfig> = {}
  const classOf = (row: Record<string, unknown>) => (text(row.vc).toUpperCase() || 'KD') as GardenClass
  // A row for 'KD' is known by its `cocau`, one for another class by its namTrong, so that cell
  // must not be empty.
  const doses = rowsOf(
    'doses',
    ['vc'],
    (row) =>
      GARDEN_CLASSES.includes(classOf(row)) &&
      text(classOf(row) === 'KD' ? row.cocau : row.namTrong) &&
      areNumbers([...amounts(row, 'L1 '), ...amounts(row, 'L2 ')]),
  )
  if (doses.length)
    cfg.dinhLuong = doses.map((row): DoseRow => ({
      vc: classOf(row),
      namTrong: text(row.namTrong),
      cocau: text(row.cocau),
      l1: amounts(row, 'L1 '),
      l2: amounts(row, 'L2 '),
    }))
  // The key of a way from its Vietnamese name, written with or without accents; undefined for any
  // other text.
  const wayOf = (row: Record<string, unknown>) =>
    Object.entries(ALLOCATION_ROWS).find(([, name]) => unaccented(name) === unaccented(row.cach))?.[0]
  const allocation = rowsOf(
    'allocation',
    ['doi', 'cach'],
    (row) => text(row.doi) && wayOf(row) && areNumbers(amounts(row)),
  )
  // Three kinds of rows go into two objects: 'mua' to phanBoMua, the other two under their team in
  // phanBo. The ways of a team come on separate rows, so each is added to what the team already
  // has.
  if (allocation.length) {
    const shares: YearConfig['phanBo'] = {}
    const phanBoMua: YearConfig['phanBoMua'] = {}
    for (const row of allocation) {
      const [team, way] = [text(row.doi).toUpperCase(), wayOf(row)!]
      if (way === 'mua') phanBoMua[team] = amounts(row)
      else shares[team] = { ...shares[team], [way]: amounts(row) }
    }
    Object.assign(cfg, { phanBo: shares, phanBoMua })
  }
  // Amounts for rounding may be negative, so they are only tested for being numbers.
  const rounding = rowsOf(
    'rounding',
    ['doi', 'cocau'],
    (row) => text(row.doi) && text(row.cocau) && amounts(row).every(Number.isFinite),
  )
  if (rounding.length) {
    // Team and `cocau` make the key, as in 'VA|VC'. If two rows share it, the lower one counts.
    const rows = rounding.map((row) => [`${text(row.doi).toUpperCase()}|${text(row.cocau)}`, row] as const)
    cfg.tronKH = Object.fromEntries(rows.map(([key, row]) => [key, amounts(row)]))
    cfg.ghiChuKH = Object.fromEntries(rows.flatMap(([key, row]) => (text(row.ghiChu) ? [[key, text(row.ghiChu)]] : [])))
  }
  // Prices are taken all together or not at all: one missing among them is reported, while none at
  // all passes silently.
  const prices = FERTILISER_LETTERS.map((name) => number(general.get(unaccented(`Đơn giá ${name} (đ/kg)`))) ?? 0)
  if (prices.every((price) => price > 0)) cfg.donGia = prices
  else if (prices.some(Boolean)) skipped.push(`${SHEETS.chung}: thiếu đơn giá — không nạp đơn giá`)
  // "A; B;" gives the list A, B; an empty cell leaves ppList unset.
  const methods = text(general.get(unaccented('PP bón')))
  if (methods)
    cfg.ppList = methods
      .split(';')
      .map((one) => one.trim())
      .filter(Boolean)
  return cfg
}

// ---- against what is here

export interface Deleted {
  nk: ReadonlySet<string>
  kh: ReadonlySet<string>
}
/**
 * Used when no deletions are passed, so nothing counts as deleted then.
 */
const NONE: Deleted = { nk: new Set(), kh: new Set() }

/**
 * A diary row of the file that is known by its id counts in nkDaCo, and stands in nkKhac as well
 * if its content differs. Any other row goes to exactly one of nkDaXoa, nkTrung, nkKhac and nkMoi.
 */
export interface Comparison {
  nkMoi: ParsedWorkbook['nk']
  nkTrung: { r: DiaryRow; app: DiaryRow }[]
  nkDaCo: number
  /** Of these, rows that were corrected since, in the file or here. */
  nkKhac: { r: DiaryRow; app: DiaryRow }[]
  nkDaXoa: number
  loMoi: LotPlan[]
  loKhac: { p: LotPlan; app: LotPlan; thay: HistoryChange[] }[]
  loDaXoa: number
}

/**
 * Only these fields make a plan differ; a change of team, name or note in the file is not
 * reported.
 */
const KHOA_SO_KH = 'vc namTrong bienThe cocau cocauKH pp tkHang dt dtGiam cd1 cd2'.split(' ')
/**
 * Brings stored and read plans to one form, so that a year kept as a number or an area with more
 * decimals is no difference.
 */
const comparable = (plan: LotPlan) => ({
  ...plan,
  namTrong: String(plan.namTrong ?? ''),
  cocauKH: plan.cocauKH || plan.cocau,
  dt: round(Number(plan.dt) || 0, 4),
  dtGiam: round(Number(plan.dtGiam) || 0, 4),
})
/**
 * The same application whatever its id: lot, day, application and bags, as in
 * 'A|2026-05-03|1|1/0/0/0'.
 */
const signature = ({ loKey, ngay, lan, bao }: DiaryRow) =>
  [loKey, ngay, applicationNumber(lan), amountsByKind(bao).join('/')].join('|')

/**
 * Leaves out day and application on purpose: with 'VA6|3/0/0/0|2' a line is found again after its
 * day was corrected.
 */
const amountOf = ({ loKey, bao, dtBon }: DiaryRow) =>
  [loKey, amountsByKind(bao).join('/'), Number(dtBon) || 0].join('|')

/**
 * Puts each row of the file beside what is stored, without changing either side. The lookups are
 * built first, then diary and plans are gone through once each.
 */
export function soSanhBoSung(
  { nk, plans }: Pick<ParsedWorkbook, 'nk' | 'plans'>,
  appPlans: readonly LotPlan[],
  appDiary: readonly DiaryRow[],
  deleted: Deleted = NONE,
): Comparison {
  const stored = new Map(appDiary.map((row) => [row.id, row]))
  const alike = new Map(appDiary.map((row) => [signature(row), row]))
  const known = new Map(appPlans.map((plan) => [plan.loKey, plan]))
  // A line whose day or application was corrected in the file has another id there; its earlier one would count, too.
  const inFile = new Set(nk.map(({ id }) => id))
  // The earliest day in the file. Days are compared as text, and '9' sorts after every day the
  // reader lets through, so the first row replaces it.
  const begins = nk.reduce((first, { ngay }) => (ngay < first ? ngay : first), '9')
  // Stored rows from an earlier import that this file no longer has under their id. They count
  // from the month of its first day on: a file that begins on 2026-05-05 can still explain a row
  // of 2026-05-03, but none of April.
  const corrected = new Map(
    appDiary.flatMap((row) =>
      row.source === 'excel-form' && !inFile.has(row.id) && row.ngay >= begins.slice(0, 7)
        ? [[amountOf(row), row]]
        : [],
    ),
  )
  const found: Comparison = {
    nkMoi: [],
    nkTrung: [],
    nkDaCo: 0,
    nkKhac: [],
    nkDaXoa: 0,
    loMoi: [],
    loKhac: [],
    loDaXoa: 0,
  }
  for (const r of nk) {
    const app = alike.get(signature(r))
    const same = stored.get(r.id)
    // The order decides. The id comes first, then deletions, so a removed row stays away even if
    // somebody entered the same by hand. Equal content comes next, and the loosest match, on
    // amounts only, last.
    if (same) {
      found.nkDaCo++
      if (!app) found.nkKhac.push({ r, app: same })
    } else if (deleted.nk.has(r.id)) found.nkDaXoa++
    else if (app) found.nkTrung.push({ r, app })
    else if (corrected.has(amountOf(r))) {
      found.nkKhac.push({ r, app: corrected.get(amountOf(r))! })
      // A stored row explains one line only; a second line with the same amounts is then new.
      corrected.delete(amountOf(r))
    } else found.nkMoi.push(r)
  }
  for (const p of plans) {
    const app = known.get(p.loKey)
    if (!app) {
      if (deleted.kh.has(p.id)) found.loDaXoa++
      else found.loMoi.push(p)
      continue
    }
    // Stored first, file second, so the preview shows the change as from the app to the file.
    const thay = historyChanges(KHOA_SO_KH, comparable(app), comparable(p))
    if (thay.length) found.loKhac.push({ p, app, thay })
  }
  return found
}

/**
 * Wins over the file whenever it is set here, even if it is empty.
 */
const OURS = ['duyet', 'dieuChuyenDT', 'phuongAn', 'qtkt', 'nganSachKD'] as const
/**
 * Here the file wins, but not with an empty value over a filled one.
 */
const FILLED = ['donGia', 'duToanHa', 'phanBoMua', 'vanBan', 'tronKH', 'ghiChuKH', 'heSoHanMuc'] as const
/**
 * Empty lists and objects count as empty, the number 0 does not. Null has to be caught before
 * isEmptyObject, where Object.keys would throw on it.
 */
const isEmpty = (value: unknown) => value === undefined || value === null || value === '' || isEmptyObject(value)
const isEmptyObject = (value: unknown) => typeof value === 'object' && !Object.keys(value!).length

/** The file's configuration with all that only this application keeps. What the file does not have stays as it was. */
export function giuCfg(app: YearConfig | null | undefined, file: Partial<YearConfig>): YearConfig {
  // The file goes over the app key by key, and a key it lacks keeps the stored value. The lines
  // below then put back what the file may not replace.
  const result: Record<string, unknown> = { ...app, ...file }
  for (const key of OURS) if (app && app[key] !== undefined && app[key] !== null) result[key] = app[key]
  for (const key of FILLED) if (app && !isEmpty(app[key]) && isEmpty(file[key])) result[key] = app[key]
  // Once the app has a moiThau, its own keys are the ones kept; only inside ktcb does the file add
  // keys that the app lacks.
  if (app?.moiThau)
    result.moiThau = {
      ...app.moiThau,
      ktcb: { ...(file.moiThau?.ktcb as object | undefined), ...(app.moiThau.ktcb as object | undefined) },
    }
  return result as unknown as YearConfig
}
