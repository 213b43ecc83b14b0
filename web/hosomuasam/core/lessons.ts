// What signed copies of many packages agree on: defaults for new packages, usual gaps between documents, frequent faults.
import { NOT_LEARNED, STATES_WARRANTY, STATES_DURATION, AFTER_QUOTATIONS, DATED_DOCUMENTS } from '#hosomuasam/constants'
import type { ProcurementPackage, LessonRecord, Lessons, SignedReading } from '#records/procurement'
import { daysBetween } from '#utils/dates'
import { chuanGio, type Difference } from './collation'
import type { PackageDocument } from './document-sets'

const cut = (text: unknown, length = 120) => String(text ?? '').slice(0, length)

/**
 * One record stands for one signed document. Texts are shortened to keep it small, and a duration
 * or warranty of 0 is stored as null. Of the differences only those of kind "khac" with a path
 * that NOT_LEARNED does not match are kept, so nothing else can become a warning later.
 */
export const banGhiKinhNghiem = (
  { hinh_thuc }: Pick<ProcurementPackage, 'hinh_thuc'>,
  { template, dayCode, name }: PackageDocument,
  reading: SignedReading,
  differences: Difference[],
  goi_id: string,
  boi = '',
): LessonRecord => ({
  goi_id,
  khuon: template,
  ma: dayCode ?? '',
  ten_vb: name,
  hinh_thuc: hinh_thuc || 'nho_le',
  boi,
  ngay_ky: reading.ngay,
  han: reading.han,
  han_gio: cut(reading.han_gio, 30),
  tg: reading.tg || null,
  bh: reading.bh || null,
  sua_tay: reading.sua_tay.slice(0, 20).map((text) => cut(text, 300)),
  khac: differences.flatMap(({ muc, path, nhan, app, ky }) =>
    muc === 'khac' && path && !NOT_LEARNED.test(path) ? [{ path, nhan: cut(nhan), app: cut(app), ky: cut(ky) }] : [],
  ),
})

/**
 * `by`: who says it. One's own packages speak each for itself, those of a colleague together: what he alone has read nobody has
 * confirmed, and it teaches only him.
 */
type Heard = LessonRecord & { by: string }
type Value = string | number | null | undefined

/** The value that most say, and at least so many; the one seen first wins a tie. */
export function phoBien(
  all: { goi: string; v: Value; by?: string }[],
  least = 1,
): { v: string | number; n: number } | null {
  // Voices decide which value wins, packages only give the n that is reported. If 12 comes from
  // two of the reader's own packages and 24 from three of one colleague, 12 wins by two voices to
  // one, with n = 2. Keys are strings, so 12 and "12" fall together, in the form seen first.
  const groups = new Map<string, { v: string | number; packages: Set<string>; voices: Set<string> }>()
  for (const { goi, v, by = goi } of all) {
    if (v == null || v === '') continue
    const group = groups.get(String(v)) ?? { v, packages: new Set(), voices: new Set() }
    groups.set(String(v), group)
    group.packages.add(goi)
    group.voices.add(by)
  }
  // The tie rule rests on the map keeping the order of insertion and on the sort being stable.
  const [most] = [...groups.values()].sort((a, b) => b.voices.size - a.voices.size)
  return most && most.voices.size >= least ? { v: most.v, n: most.packages.size } : null
}

/**
 * The median, so that one odd package hardly moves the result. An even count takes the rounded
 * mean of the middle two: 3, 4, 7, 10 gives 5.5, thus 6. The list must not be empty; a key in gaps
 * always has at least one entry.
 */
function trungVi(numbers: number[]) {
  const all = [...numbers].sort((a, b) => a - b)
  const half = all.length >> 1
  return all.length % 2 ? all[half]! : Math.round((all[half - 1]! + all[half]!) / 2)
}

/** Longer gaps come from packages that lay about. */
const MAX_DAYS = 119
const MAX_WARNINGS = 5

const groupBy = (records: Heard[], key: 'goi_id' | 'khuon') => {
  const groups = new Map<string, Heard[]>()
  for (const record of records) groups.set(record[key], [...(groups.get(record[key]) ?? []), record])
  return groups
}

/**
 * Expects the records of a single package. Each dated document is measured against the one before
 * it that has a day, in the order of DATED_DOCUMENTS, so a missing one is stepped over. Gaps below
 * zero, where the days run against that order, are dropped.
 */
function gapsOf(records: LessonRecord[]): [key: string, days: number][] {
  const days = new Map(records.flatMap(({ ma, ngay_ky }) => (ma && ngay_ky ? [[ma, ngay_ky] as const] : [])))
  const term = records.find(({ ma }) => ma === 'tm')?.han
  const dated = DATED_DOCUMENTS.map(([code]) => code).filter((code) => days.has(code))
  // After slice(1) the index lags by one, so dated[at] is the document just before code.
  const between = dated
    .slice(1)
    .map((code, at): [string, number] => [`${dated[at]}>${code}`, daysBetween(days.get(dated[at]!)!, days.get(code)!)])
  const after = dated
    .filter((code) => term && AFTER_QUOTATIONS.has(code))
    .map((code): [string, number] => [`han>${code}`, daysBetween(term!, days.get(code)!)])
  return [...between, ...after].filter(([, gap]) => gap >= 0 && gap <= MAX_DAYS)
}

function warningsOf(records: Heard[], least: number) {
  const issues = new Map<string, { noi: string; packages: Set<string>; voices: Set<string> }>()
  const add = (key: string, noi: string, pack: string, by: string) => {
    const issue = issues.get(key) ?? { noi, packages: new Set(), voices: new Set() }
    issues.set(key, issue)
    issue.packages.add(pack)
    issue.voices.add(by)
  }
  for (const { goi_id, by, sua_tay = [], khac = [] } of records) {
    for (const text of sua_tay) {
      // Hand edits that differ only in capitals or spacing count as one; the text seen first is
      // shown. The prefix keeps these keys apart from the paths added below.
      const key = text.toLocaleLowerCase('vi').replace(/\s+/g, ' ').trim()
      add(`tay ${key}`, `sửa tay: ${text}`, goi_id, by)
    }
    for (const { path, nhan, app, ky } of khac)
      add(path.replace(/\.\d+\./g, '.*.'), `“${nhan}” app ghi ${app || '(trống)'} → bản ký ${ky}`, goi_id, by)
  }
  // Voices decide whether a warning is heard at all, packages how high it ranks and which number
  // is shown.
  return [...issues.values()]
    .filter(({ voices }) => voices.size >= least)
    .sort((a, b) => b.packages.size - a.packages.size)
    .slice(0, MAX_WARNINGS)
    .map(({ noi, packages }) => ({ noi, so_goi: packages.size }))
}

/** For `reader`, an account. `least`: packages that must agree; one alone never teaches anything, nor does one colleague. */
export function tongHopKinhNghiem(all: LessonRecord[], reader = '', least = 2): Lessons {
  // With least = 2, two of the reader's own packages are enough, and so are one of his and one of
  // a colleague's, but ten packages of one colleague remain a single voice.
  const records = all
    .filter(({ goi_id, khuon }) => goi_id && khuon)
    .map((record): Heard => ({ ...record, by: record.boi === reader ? record.goi_id : record.boi }))
  const byPackage = groupBy(records, 'goi_id')
  const agreed = (test: (record: LessonRecord) => boolean, value: (record: LessonRecord) => Value) =>
    phoBien(
      records.filter(test).map((record) => ({ goi: record.goi_id, v: value(record), by: record.by })),
      least,
    )
  const defaults = {
    'tm.han_gio': agreed(
      ({ ma }) => ma === 'tm',
      ({ han_gio }) => chuanGio(han_gio),
    ),
    'hd.tg': agreed(
      ({ ma, tg }) => STATES_DURATION.has(ma) && !!tg && tg > 0,
      ({ tg }) => tg,
    ),
    'hd.bh_thang': agreed(
      ({ ma, bh }) => STATES_WARRANTY.has(ma) && !!bh && bh > 0,
      ({ bh }) => bh,
    ),
  }
  // Gap key, then voice, then days. A voice holds one number per gap, so a colleague's later
  // package replaces his earlier one. Days 5, 8 and 20 from three voices give ngay 8 and n 3; n
  // counts voices here, not packages as in the defaults.
  const gaps = new Map<string, Map<string, number>>()
  for (const own of byPackage.values())
    for (const [key, days] of gapsOf(own))
      gaps.set(key, (gaps.get(key) ?? new Map<string, number>()).set(own.at(-1)!.by, days))
  const warnings = [...groupBy(records, 'khuon')].map(([template, own]) => [template, warningsOf(own, least)] as const)
  // Whatever found no agreement is left out instead of being stored empty, so a missing key means
  // that nothing was learned.
  return {
    mac: Object.fromEntries(Object.entries(defaults).flatMap(([path, found]) => (found ? [[path, found]] : []))),
    khoang: Object.fromEntries(
      [...gaps].flatMap(([key, days]) =>
        days.size >= least ? [[key, { ngay: trungVi([...days.values()]), n: days.size }]] : [],
      ),
    ),
    canhBao: Object.fromEntries(warnings.filter(([, list]) => list.length)),
    soBanKy: records.length,
    soGoi: byPackage.size,
  }
}
