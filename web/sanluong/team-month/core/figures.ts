// The figures of a team's month that nobody types: accepted latex, other work by its minutes, the skill of tappers.
import type { WorkKind, WorkMinutes } from '#records/field-minutes'
import type { Handover } from '#records/handovers'
import type { ReturnedRubber, YearPlan } from '#records/plans'
import type { InspectionEntry, SupervisionEntry } from '#records/supervision-entries'
import type { TeamFigures, TeamOutput, WorkLine } from '#records/team-months'
import type { Weighing } from '#records/weighings'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { teamsByUnit } from '#sanluong/core/unit-team'
import { newestHandovers, vehicleTripKey } from '#sanluong/handovers/core/newest-handovers'
import type { LotCodes } from '#sanluong/lots/core/place-on'
import { numberIn } from '#sanluong/minutes/core/work-kinds'
import { type HarvestDays, PURCHASES_UNIT } from '#sanluong/yield/core/harvest-days'
import { weekdayNumber } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { TAPPER_GRADES } from '#sanluong/team-month/constants'

/**
 * Reckons a team's month from records that the caller hands in. `figuresOf` narrows them to one
 * team and month and lets `outputOf`, `workLines` and `gradesOf` do the latex, the other work and
 * the skill of tappers; nothing is loaded or stored here. The result keeps the minutes and
 * inspections behind its numbers, so that they can be shown. `sameFigures` compares locked figures
 * with newly reckoned ones.
 */
export interface Team {
  idphongban?: string
  ten_doi?: string
  docId?: string
}

/**
 * Harvest days know units by name, so each name is resolved to a team for the day in question. The
 * purchases unit is left out before that and belongs to no team.
 */
function isUnitOf(team: string, teams: readonly Team[]) {
  const teamOf = teamsByUnit(teams)
  return (name: string, day: string) => name !== PURCHASES_UNIT && teamOf(name, day)?.idphongban === team
}

/**
 * Adds up the days of the month at full precision and rounds to two places only at the end, so
 * that small rounding errors do not pile up.
 */
export function outputOf(days: HarvestDays, month: string, team: string, teams: readonly Team[]): TeamOutput {
  const isOwn = isUnitOf(team, teams)
  const none = { nuoc: 0, chen: 0, day: 0, dong: 0, nuocF: 0, chenF: 0, dayF: 0, dongF: 0 }
  const output: TeamOutput = { ...none, tong: 0, thuong: 0, cn: 0, ngay: 0, donVi: [] }
  const names = new Set<string>()
  for (const [date, units] of Object.entries(days)) {
    // Dates begin with their month, so 2025-03-14 belongs to 2025-03.
    if (!date.startsWith(month)) continue
    const own = Object.entries(units).filter(([name]) => isOwn(name, date))
    // Counts the day once, however many units of the team have figures on it.
    if (own.length) output.ngay++
    for (const [name, sums] of own) {
      names.add(name)
      output.nuoc += sums.qkn
      output.nuocF += sums.mn
      output.chen += sums.chenQ
      output.chenF += sums.chenF
      output.day += sums.dayQ
      output.dayF += sums.dayF
      output.dong += sums.dongQ
      output.dongF += sums.dongF
      // The day's own total is used where there is one, otherwise the four dry weights: with `t`
      // at 0, `qkn` at 100 and `chenQ` at 20 the sum is 120.
      const all = sums.t || sums.qkn + sums.chenQ + sums.dayQ + sums.dongQ
      output.tong += all
      // Day 0 is Sunday. Each amount goes to one side only, so before rounding `cn` and `thuong`
      // add up to `tong`.
      if (weekdayNumber(date) === 0) output.cn += all
      else output.thuong += all
    }
  }
  const rounded = Object.entries(output).map(([key, value]) => [
    key,
    typeof value === 'number' ? round(value, 2) : value,
  ])
  return { ...(Object.fromEntries(rounded) as TeamOutput), donVi: [...names] }
}

// ---- other work

/** A line with the minutes behind it. */
export interface DetailedLine extends WorkLine {
  ct: WorkMinutes[]
}

const MOST_LOTS = 12
/**
 * Names each lot once. With 14 different codes, twelve are listed and the total of 14 follows.
 */
function lotsOf(minutes: readonly WorkMinutes[]) {
  const codes = [...new Set(minutes.map(({ loCode }) => loCode))]
  return `Lô ${codes.slice(0, MOST_LOTS).join(', ')}${codes.length > MOST_LOTS ? `… (${codes.length} lô)` : ''}`
}
/**
 * Rounding to four places removes the tails that adding decimal fractions leaves behind.
 */
const sumOf = (minutes: readonly WorkMinutes[], key: string) =>
  round(
    minutes.reduce((sum, { so }) => sum + numberIn(so)(key), 0),
    4,
  )
const two = (value: number) => showNumber(value, 2)

/** Groups by a text field, in the order of their codes. "phấn trắng" and "Phấn trắng" are one, named as written first. */
function groups(minutes: readonly WorkMinutes[], field: string) {
  const found = new Map<string, [name: string, ct: WorkMinutes[]]>()
  for (const one of minutes) {
    // Minutes where the field is missing or blank form a group of their own, named Khác.
    const name = String(one.so?.[field] ?? '').trim() || 'Khác'
    const group = found.get(unaccented(name))
    if (group) group[1].push(one)
    else found.set(unaccented(name), [name, [one]])
  }
  return [...found.values()].sort(([a], [b]) => (a < b ? -1 : 1))
}

/**
 * The keys are fields of `so` in the minutes, and their order here is the order of the lines.
 */
const GUARDS: Record<string, string> = {
  ngua: 'Máng chắn mưa 7cm ngửa',
  upT1: 'Máng chắn mưa úp tầng 1',
  upT23: 'Máng chắn mưa úp tầng 2-3',
  giaCo: 'Gia cố máng chắn mưa',
  maiChe: 'Mái che chén PE',
  mangPhu: 'Màng phủ chén',
}

/** `keyNow`: the key of a lot by the code that it has today; minutes keep those of their days. */
type Lines = (minutes: WorkMinutes[], keyNow: (key: string) => string) => DetailedLine[]
/**
 * The order of the keys is the order of the lines in the sheet, and minutes of a kind without an
 * entry give no line.
 */
const byKind: Partial<Record<WorkKind, Lines>> = {
  benh: (minutes) =>
    groups(minutes, 'benh').map(([name, ct]) => ({
      nd: `Phòng trị bệnh ${name.toLowerCase()}`,
      dvt: 'Ha',
      kl: sumOf(ct, 'dt'),
      gc: `Công ${two(sumOf(ct, 'cong'))}; thuốc ${two(sumOf(ct, 'thuoc'))} lít · ${lotsOf(ct)}`,
      ct,
    })),
  ganmcm: (minutes) =>
    Object.entries(GUARDS).flatMap(([key, nd]) => {
      // One set of minutes may record several sorts of guards and then stands behind several
      // lines. Sorts with no pieces give no line.
      const ct = minutes.filter(({ so }) => numberIn(so)(key) > 0)
      return ct.length ? [{ nd, dvt: 'Cái', kl: sumOf(ct, key), gc: lotsOf(ct), ct }] : []
    }),
  mcm(ct) {
    const [seen, good] = [sumOf(ct, 'cayKT'), sumOf(ct, 'cayDat')]
    // The share is taken from the sums, so larger checks weigh more: 45 good of 50 seen gives 90.
    // With no trees seen it is 0, which avoids dividing by zero.
    const kl = seen > 0 ? round((good / seen) * 100, 2) : 0
    const gc = `${showNumber(good)}/${showNumber(seen)} cây đạt · ${lotsOf(ct)}`
    return [{ nd: 'Kiểm tra chất lượng máng chắn mưa', dvt: '%', kl, gc, ct }]
  },
  kkmo(ct, keyNow) {
    // Counts the area of a lot once, however often it was visited: two minutes for a lot of 3.5 ha
    // give 3.5 and not 7. `keyNow` brings old and new codes of a lot together, and the latest
    // minutes decide its area.
    const areas = new Map(ct.map(({ loKey, dtLo }) => [keyNow(loKey), Number(dtLo) || 0]))
    const kl = round(
      [...areas.values()].reduce((sum, area) => sum + area, 0),
      4,
    )
    const gc = `${showNumber(sumOf(ct, 'cayVanh'))}/${showNumber(sumOf(ct, 'tongCay'))} cây vanh ≥ 45 cm · ${lotsOf(ct)}`
    return [{ nd: 'KK mở bổ sung', dvt: 'Ha', kl, gc, ct }]
  },
  co: (minutes) =>
    groups(minutes, 'hinhThuc').map(([nd, ct]) => ({
      nd,
      dvt: 'Ha',
      kl: sumOf(ct, 'dt'),
      gc: `Công ${two(sumOf(ct, 'cong'))} · ${lotsOf(ct)}`,
      ct,
    })),
  tia: (minutes) =>
    groups(minutes, 'hinhThuc').map(([nd, ct]) => {
      // A line has a single unit: hectares as soon as the group has an area, otherwise the number
      // of trees.
      const area = sumOf(ct, 'dt')
      const gc = `Công ${two(sumOf(ct, 'cong'))} · ${lotsOf(ct)}`
      return { nd, dvt: area ? 'Ha' : 'Cây', kl: area || sumOf(ct, 'soCay'), gc, ct }
    }),
  chay: (minutes) =>
    groups(minutes, 'hangMuc').map(([name, ct]) => {
      // Metres come first here, and hectares serve only when no length was recorded.
      const long = sumOf(ct, 'dai')
      const nd = `Phòng chống cháy: ${name.toLowerCase()}`
      return { nd, dvt: long ? 'm' : 'Ha', kl: long || sumOf(ct, 'dt'), gc: lotsOf(ct), ct }
    }),
  gaydo: (ct) => [{ nd: 'Gãy đổ', dvt: 'Cây', kl: sumOf(ct, 'soCay'), gc: lotsOf(ct), ct }],
  // The unit of measure is that of the group's first minutes, which are the earliest because
  // `workLines` sorts by day.
  khac: (minutes) =>
    groups(minutes, 'tenViec').map(([nd, ct]) => ({
      nd,
      dvt: String(ct[0]!.so?.dvt ?? ''),
      kl: sumOf(ct, 'kl'),
      gc: lotsOf(ct),
      ct,
    })),
}

/** Of the month's minutes of one team, in the order of the kinds. */
export function workLines(minutes: readonly WorkMinutes[], lots: readonly LotCodes[] = []): DetailedLine[] {
  const known = lotsByKey(lots)
  // Looks up the lot by the key in the minutes and builds the key from its catalog code; a lot
  // that the catalog does not have keeps its key.
  const keyNow = (key: string) => lotKeyOf(known.get(key)?.idvc_danhmuc_lo) || key
  // Sorts a copy by day. Minutes of the same day stay in the order they came in.
  const inOrder = [...minutes].sort((a, b) => (a.ngay < b.ngay ? -1 : a.ngay > b.ngay ? 1 : 0))
  return Object.entries(byKind).flatMap(([kind, lines]) => {
    const own = inOrder.filter(({ loaiNV }) => loaiNV === kind)
    // Kinds without minutes must stop here, as some of the functions above would otherwise return
    // a line of zero.
    return own.length ? lines(own, keyNow) : []
  })
}

// ---- skill

/** Each tapper by the last inspection of the month. */
export function gradesOf(entries: readonly InspectionEntry[]) {
  // Keyed by the worker's id, or by the name where there is no id. Entries with neither are passed
  // over.
  const last = new Map<string, InspectionEntry>()
  // Text that sorts by day first and by time of creation within the day; an entry without that
  // time counts as the earliest of its day.
  const when = ({ ngay, createdAtMs }: InspectionEntry) => `${ngay}${createdAtMs || 0}`
  for (const entry of entries) {
    const worker = entry.congNhanId || entry.congNhan
    const known = last.get(worker)
    if (worker && (!known || when(entry) > when(known))) last.set(worker, entry)
  }
  const kept = [...last.values()]
  // A grade outside TAPPER_GRADES counts in `tong` but under no grade, so the grades can add up to
  // less.
  const loai = Object.fromEntries(
    TAPPER_GRADES.map((grade) => [grade, kept.filter((one) => one.xepLoai === grade).length]),
  )
  return { tong: kept.length, loai }
}

// ---- all of it

/** What a month is reckoned from; of other months and teams there may be more. */
export interface MonthRecords {
  days: HarvestDays
  returned: readonly ReturnedRubber[]
  plan: Partial<YearPlan> | undefined
  minutes: readonly WorkMinutes[]
  /** The catalog. */
  lots?: readonly LotCodes[]
  entries: readonly SupervisionEntry[]
  trips: readonly Handover[]
  /** Of the points where a hand-over may have been corrected. */
  weighings?: readonly Weighing[]
}

/** As reckoned, with the records behind it. */
export interface Figures extends Omit<TeamFigures, 'nguon'> {
  /**
   * Work lines here carry their minutes. `nguon` is left out of the type because the reckoning is
   * not told how the harvest days were read.
   */
  cv: DetailedLine[]
  kiemtra: InspectionEntry[]
  /** Days whose latex the team has handed over, and nobody has accepted yet. */
  unaccepted: string[]
}

/**
 * Takes records that may include other teams and months and does the narrowing itself, apart from
 * the harvest days, which `outputOf` narrows.
 */
export function figuresOf(records: MonthRecords, month: string, team: string, teams: readonly Team[]): Figures {
  const { days, returned, plan, minutes, lots, entries, trips, weighings } = records
  const [year, number] = month.split('-').map(Number)
  const plans = plan?.doi ?? {}
  // One record without its day stops no month.
  const isInMonth = ({ ngay }: { ngay?: string }) => !!ngay?.startsWith(month)
  // The plan may hold the team under its `idphongban` or under its document id, and the first one
  // found is used. Without either, `khNam` becomes null.
  const own = plans[team] ?? plans[teams.find(({ idphongban }) => idphongban === team)?.docId ?? '']
  const kiemtra = entries.filter(
    (one): one is InspectionEntry => one.loai === 'kiemtra' && one.doiId === team && isInMonth(one),
  )
  // The team is picked after `newestHandovers`, so that the choice rests on the version it keeps
  // and not on an earlier one.
  const ownTrips = newestHandovers(trips.filter(isInMonth), weighings).filter(({ idphongban }) => idphongban === team)
  // Latex of outside gardens is accepted as theirs.
  const delivered = new Set(ownTrips.flatMap(({ ngay, ma_vuon }) => (ma_vuon ? [] : ngay)))
  const isOwn = isUnitOf(team, teams)
  // One unit of the team with an entry on that day is enough, whatever the amounts.
  const isAccepted = (day: string) => Object.keys(days[day] ?? {}).some((name) => isOwn(name, day))
  return {
    sl: outputOf(days, month, team, teams),
    quiTra: returned
      .filter((one) => one.idphongban === team && one.year === year && Number(one.month) === number)
      .reduce((sum, { amount }) => sum + (Number(amount) || 0), 0),
    khNam: Number(own?.khNam) || null,
    cv: workLines(
      minutes.filter((one) => one.idphongban === team && isInMonth(one)),
      lots,
    ),
    tn: gradesOf(kiemtra),
    soChuyen: new Set(ownTrips.map(vehicleTripKey)).size,
    kiemtra,
    unaccepted: [...delivered].filter((day) => !isAccepted(day)).sort(),
  }
}

/** Sums of the same records in another order differ in their last digits. */
const ROUNDING = 0.05

/** Do locked figures say what the records say? Remarks and names of units may stand in another order. */
export function sameFigures(locked: Partial<TeamFigures> | null | undefined, now: Omit<TeamFigures, 'nguon'>): boolean {
  // Reduces both sides to what is compared. Work lines keep only their name and amount, but their
  // order still counts.
  const amounts = ({ sl, quiTra, khNam, cv, tn, soChuyen }: Partial<TeamFigures>) => {
    const { donVi: _names, ...kg } = sl ?? ({} as Partial<TeamOutput>)
    return { ...kg, quiTra, khNam, soChuyen, tn, work: cv?.map(({ nd, kl }) => ({ nd, kl })) }
  }
  const alike = (one: unknown, other: unknown): boolean => {
    // 10.00 and 10.02 are alike, 10.00 and 10.10 are not.
    if (typeof one === 'number' && typeof other === 'number') return Math.abs(one - other) < ROUNDING
    // Anything that is not a pair of objects must be identical, so null and undefined count as
    // different.
    if (!one || !other || typeof one !== 'object' || typeof other !== 'object') return one === other
    const [mine, theirs] = [one, other] as Record<string, unknown>[]
    // Goes through the keys of both sides, so that a field or work line found on only one of them
    // is noticed.
    return [...new Set([...Object.keys(mine!), ...Object.keys(theirs!)])].every((key) =>
      alike(mine![key], theirs![key]),
    )
  }
  // Without locked figures the answer is false.
  return !!locked && alike(amounts(locked), amounts(now))
}
