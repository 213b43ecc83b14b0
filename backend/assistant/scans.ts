// The scans of the company's data: which records are wrong or missing, by the unit that has to correct them. The page reads
// the lines that are written here (`components/assistant/work-rules`): their form is fixed.
import { pointNames } from '#backend/sanluong/jobs/former-points'
import { onThread, type Reader } from '#backend/threads/index'
import { BLENDING, type BlendingTank } from '#records/blending'
import { COAGULUM_FACTORY, factories, factoriesOf, type FactoryCode, isFactory, gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { COL } from '#records/garden'
import { HANDOVERS, type Handover } from '#records/handovers'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import type { Panel } from '#records/panels'
import { COMPARTMENT_LOSS, FACTORY_SETTINGS, HIGHEST_LOSS } from '#records/shift-schedules'
import { isProductionTeam, type Unit } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { hasLeft, type Worker } from '#records/workers'
import { handoverRows } from '#sanluong/handovers/core/handover-day'
import { panelKindOf, currentPeriods, isVacant } from '#sanluong/panels/core/panel-code'
import { latexSourceOf, NGUON_LABEL } from '#sanluong/workers/core/latex-sources'
import { kgOf } from '#sanluong/yield/core/yield-factors'
import { compartmentBalances } from '#sanxuat/compartments/core/coagulum-balance'
import { campaignLabel } from '#sanxuat/lines/core/line-days'
import { lotDay, lotNumber } from '#sanxuat/lots/core/finished-lots'
import { addDays, dayOf, daysBetween, showShortDay } from '#utils/dates'
import { readNumber, round, showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { HANDED_ALIKE, DAYS_SCANNED, DAYS_SCANNED_HANDOVERS } from './settings'
import type { Finding } from './work'

/** One wrong record: the unit's code, its line, its day, and where it lies. */
interface Wrong {
  /**
   * Code of a production team or of a factory, whichever the scan is about. `findings` drops the
   * record if the code has no name.
   */
  unit: string
  line: string
  /**
   * Absent for vacant panels, so their finding has neither `since` nor `until`.
   */
  day?: string
  /**
   * Set by the garden scans alone, and counted by `mostlyAt`.
   */
  place?: string
}

/**
 * One decimal at most, with a decimal comma and no trailing zero: 61.24 becomes "61,2" and 58
 * stays "58".
 */
const decimal = (value: number) => String(round(value, 1)).replace('.', ',')

/** What lies most often in one place, if it is more than half of several. */
function mostlyAt(wrong: readonly Wrong[]) {
  const counts = new Map<string, number>()
  for (const { place } of wrong) if (place) counts.set(place, (counts.get(place) ?? 0) + 1)
  const [most] = [...counts].sort(([, a], [, b]) => b - a)
  // Records without a place still count in the total. 3 of 5 gives "… (3/5)"; 3 of 6 is only half
  // and gives nothing, and 2 of 2 is too few to tell.
  return most && most[1] > 2 && most[1] * 2 > wrong.length ? `${most[0]} (${most[1]}/${wrong.length})` : undefined
}

/**
 * Turns the wrong records of one kind into one finding per unit. The lines keep the order in which
 * they come in, so each scan sorts its records before it calls this.
 */
function findings(
  kind: string,
  title: string,
  wrong: readonly Wrong[],
  nameOf: (unit: string) => string | undefined,
  window?: number,
): Finding[] {
  const units = new Map<string, Wrong[]>()
  for (const one of wrong) units.set(one.unit, [...(units.get(one.unit) ?? []), one])
  return [...units].flatMap(([unit, of]) => {
    const unitName = nameOf(unit)
    // A unit that `nameOf` does not know gets no finding. This also takes out records with an
    // empty unit code, which the scans pass on as ''.
    if (!unitName) return []
    // `day || []` makes `flatMap` leave out records without a day. Days sort as text, so the first
    // and the last entry are the span of the finding.
    const days = of.flatMap(({ day }) => day || []).sort()
    const [since, until] = [days[0], days.at(-1)]
    const lines = of.map(({ line }) => line)
    return { kind, unit, unitName, title, lines, since, until, mostly: mostlyAt(of), window }
  })
}

function gardenNames(documents: Reader) {
  // Only production teams get in. For the code of any other unit `team` returns undefined, and
  // `findings` then drops its records.
  const teams = new Map(
    documents
      .list<Unit>(COL.doi)
      .flatMap(({ id, data }) =>
        isProductionTeam(data) ? [[data.idphongban || id, data.ten_doi || id] as const] : [],
      ),
  )
  const points = pointNames(documents)
  return {
    team: (code: string) => teams.get(code),
    /** A line's fields are parted by middle dots. */
    point: (code = '') => (points.get(code) || code).replaceAll(' · ', ' ') || 'Chưa rõ điểm tiếp nhận',
  }
}

/**
 * Both ends are included.
 */
const between = (field: string, from: string, to: string): { where: [string, '>=' | '<=', string][] } => ({
  where: [
    [field, '>=', from],
    [field, '<=', to],
  ],
})
/**
 * Deleted weighings are still stored with a mark, so they are taken out here, after the query.
 */
const weighingsOf = (documents: Reader, from: string, to: string) =>
  documents.list<Weighing>(WEIGHINGS, between('ngay', from, to)).flatMap(({ data }) => (data.deleted ? [] : data))

// ---- the garden

const [LOWEST_TSC, HIGHEST_TSC] = [10, 55] // percent

/**
 * Gives two kinds of finding from the same weighings: one line for each TSC outside the range, but
 * only one line per team and day for those without a TSC.
 */
function scanTsc(documents: Reader, last: string): Finding[] {
  const names = gardenNames(documents)
  const workers = new Map(
    documents.list<Worker>(COL.workers).map(({ id, data }) => [data.idnhanvien || id, data.ten_nhanvien]),
  )
  const wrong: Wrong[] = []
  const missing = new Map<string, { unit: string; day: string; times: number; kg: number }>()
  // `1 - DAYS_SCANNED` because `last` counts as one of the days: 30 days are `last` and the 29
  // before it.
  for (const one of weighingsOf(documents, addDays(last, 1 - DAYS_SCANNED), last)) {
    const { ngay: day, idphongban: unit = '', idnhanvien = '', nuoc } = one
    const kg = kgOf(nuoc)
    // A weighing without field latex needs no TSC, so it must not count as missing one.
    if (kg <= 0) continue
    const tsc = readNumber(one.nuoc_tsc)
    // A TSC of 0 counts as not entered, not as out of range.
    if (!tsc) {
      const key = `${unit}|${day}`
      const known = missing.get(key) ?? { unit, day, times: 0, kg: 0 }
      // Adds up weighings and kilograms per unit and day. Three weighings without TSC of 40, 50
      // and 35 kg become one line with "3 lượt, 125 kg".
      missing.set(key, { ...known, times: known.times + 1, kg: known.kg + kg })
    } else if (tsc < LOWEST_TSC || tsc > HIGHEST_TSC) {
      const source = latexSourceOf(one)
      // The first name that is there: the one on the weighing, then the worker's record, then his
      // code, and last the label of the latex source.
      const worker = one.ten_nvns || workers.get(idnhanvien) || idnhanvien || NGUON_LABEL[source] || source
      const line = `${showShortDay(day)} · ${worker} · TSC ${decimal(tsc)}`
      wrong.push({ unit, day, line, place: names.point(one.idbophan) })
    }
  }
  // Orders by day; `reverse` below then puts the newest day first.
  const newest = byText(({ day = '' }: { day?: string }) => day)
  const noTsc = [...missing.values()].map(({ unit, day, times, kg }) => ({
    unit,
    day,
    line: `${showShortDay(day)}: ${times} lượt, ${decimal(kg)} kg`,
  }))
  return [
    ...findings(
      'tsc_sai',
      `TSC mủ nước ngoài khoảng ${LOWEST_TSC} – ${HIGHEST_TSC}`,
      wrong.sort(newest).reverse(),
      names.team,
      DAYS_SCANNED,
    ),
    ...findings('tsc_thieu', 'Mủ nước chưa có TSC', noTsc.sort(newest).reverse(), names.team, DAYS_SCANNED),
  ]
}

/**
 * Takes today and not the last day scanned, because a panel is judged by whether it is in force
 * now.
 */
function scanPanels(documents: Reader, now: string): Finding[] {
  const names = gardenNames(documents)
  const live = documents
    .list<Panel>(COL.phancao)
    .map(({ id, data }) => ({ ...data, id }))
    .filter(({ la_archived }) => !la_archived)
  const current = [...currentPeriods(live).values()]
  const endOf = (panel: Panel) => dayOf(panel.ngay_hethieuluc)
  // A panel without an end day stays open, and one that ends today is still open today.
  const isOpen = (panel: Panel) => !endOf(panel) || endOf(panel) >= now

  const vacant = current
    .filter((panel) => isOpen(panel) && panelKindOf(panel) === 'chinh' && isVacant(panel))
    .map((panel): Wrong => {
      const place = names.point(panel.idbophan)
      return { unit: panel.idphongban ?? '', line: `${panel.idvc_phancao || panel.id} · ${place}`, place }
    })

  // Workers who hold at least one open panel. An expired panel of theirs is no finding, since they
  // have another to tap.
  const assigned = new Set(current.flatMap((panel) => (isOpen(panel) && !isVacant(panel) ? [panel.idnhanvien] : [])))
  const ended = new Map<string, Panel>() // by worker, the panel that ended last
  for (const panel of current) {
    const { idnhanvien = '', ketThucLyDo } = panel
    // Left out are panels without a worker, workers who have an open panel, panels whose end
    // reason is 'ngung', and panels still open.
    if (!idnhanvien || assigned.has(idnhanvien) || ketThucLyDo === 'ngung' || isOpen(panel)) continue
    const known = ended.get(idnhanvien)
    // Of several ended panels the one with the latest end wins, so each worker gets one line at
    // most.
    if (!known || endOf(known) < endOf(panel)) ended.set(idnhanvien, panel)
  }
  const expired = documents.list<Worker>(COL.workers).flatMap(({ id, data }): Wrong[] => {
    const panel = ended.get(data.idnhanvien || id)
    // Representatives and workers who have left by today need no new panel.
    if (!panel || data.la_daidien || hasLeft(data, now)) return []
    // Whoever moved since gets the new panel from the team that has him now.
    const { idphongban: unit, idbophan } = data.idphongban ? data : panel
    const place = names.point(idbophan)
    const day = endOf(panel)
    const line = `${data.ten_nhanvien || id} · ${place} · hết hiệu lực ${showShortDay(day)}`
    return [{ unit: unit ?? '', day, line, place }]
  })
  // Sorted by place and not by day: the vacant panels have no day.
  const order = byText(({ place = '', line }: Wrong) => `${place} ${line}`)
  return [
    ...findings('phan_cao_trong', 'Phần cạo chính chưa có công nhân', vacant.sort(order), names.team),
    ...findings('phan_cao_het_han', 'Công nhân có phần cạo đã hết hiệu lực', expired.sort(order), names.team),
  ]
}

/** What the reception points have weighed beside what they have handed to vehicles, day by day. */
function scanHandovers(documents: Reader, last: string): Finding[] {
  // Sums both sides per point and day in `days`, then reports the days on which they differ by
  // more than the tolerance. The weighings must be added before the hand-overs, because the first
  // record of a point and day sets its unit.
  const names = gardenNames(documents)
  const first = addDays(last, 1 - DAYS_SCANNED_HANDOVERS)
  interface PointDay {
    unit: string
    point: string
    day: string
    /** Fresh kg: field latex, and everything else. */
    weighed: [number, number]
    handed: [number, number]
    slips: number
  }
  const days = new Map<string, PointDay>()
  // Finds or creates the entry of a point and day. Callers change the returned object in place, so
  // nothing has to be written back.
  const at = (day: string, point: string, unit: string) => {
    const key = `${day}|${point}`
    const known = days.get(key) ?? { unit, point, day, weighed: [0, 0], handed: [0, 0], slips: 0 }
    days.set(key, known)
    return known
  }
  const weighings = weighingsOf(documents, first, last)
  for (const one of weighings) {
    // Without a point there is nothing to compare the weighing with.
    if (!one.idbophan) continue
    const { weighed } = at(one.ngay, one.idbophan, one.idphongban ?? '')
    // `weighed` is the array held in the map, so these additions stay in the entry. Index 0 is
    // field latex, index 1 the sum of the three other kinds.
    weighed[0] += kgOf(one.nuoc)
    weighed[1] += kgOf(one.chen) + kgOf(one.dong) + kgOf(one.day)
  }
  const handovers = documents
    .list<Handover>(HANDOVERS, between('ngay', first, last))
    .map(({ id, data }) => ({ ...data, id }))
  // `handoverRows` gets the hand-overs of one day at a time, so that its rows can be booked to
  // that day.
  for (const day of new Set(handovers.map(({ ngay }) => ngay)))
    for (const { idbophan, idphongban, kg } of handoverRows({
      handovers: handovers.filter(({ ngay }) => ngay === day),
      harvest: [],
      confirmations: [],
      weighings,
    })) {
      if (!idbophan) continue
      const point = at(day, idbophan, idphongban)
      // Counts the rows of this point and day. At 0 the line below says that there is no slip at
      // all.
      point.slips++
      point.handed[0] += kg.nuoc
      point.handed[1] += kg.chen + kg.dong + kg.day
    }

  // The position here is the index into `weighed` and `handed`, so the order must stay field latex
  // first.
  const kinds = [
    ['mủ nước', HANDED_ALIKE.nuoc],
    ['mủ tạp', HANDED_ALIKE.tap],
  ] as const
  const kg = (value: number) => `${showNumber(value, 0)} kg`
  const wrong = [...days.values()].flatMap(({ unit, point, day, weighed, handed, slips }): Wrong[] => {
    const total = weighed[0] + weighed[1]
    const apart = kinds.flatMap(([name, share], kind) => {
      const [one, other] = [weighed[kind]!, handed[kind]!]
      // The larger allowance holds. For 2000 kg of field latex 3 % is 60 kg, so 1945 handed over
      // passes and 1930 does not. For 500 kg the share is only 15 kg, so 30 kg apply.
      const alike = Math.abs(one - other) <= Math.max(HANDED_ALIKE.kg, one * share)
      return alike ? [] : `${name} cân ${kg(one)}, giao ${kg(other)}`
    })
    // Days with hand-overs but no weighing are not reported. A day with 20 kg weighed and no slip
    // passes too, as it lies within the 30 kg.
    if (!total || !apart.length) return []
    const says = slips ? apart.join(' · ') : `cân ${kg(total)} · KHÔNG có phiếu giao nào`
    const place = names.point(point)
    return [{ unit, day, place, line: `${showShortDay(day)} · ${place} · ${says}` }]
  })
  const order = byText(({ day = '', place = '' }: Wrong) => `${day} ${place}`)
  const title = 'Mủ đã cân nhưng phiếu giao xe chưa khớp'
  return findings('gn_chua_giao', title, wrong.sort(order).reverse(), names.team, DAYS_SCANNED_HANDOVERS)
}

// ---- the factories

const factoryName = (code: string) => (isFactory(code) ? factories[code].name : undefined)
/** The lots of a series begin again each year: a lot so many days away is another one. */
const SAME_LOT = 90

/**
 * Looks for the finished lot behind each laboratory sample. No lot gives 'lo_chua_nhap', a lot
 * with another day 'ngay_sx_lech'.
 */
function scanLots(documents: Reader, last: string): Finding[] {
  const first = addDays(last, 1 - DAYS_SCANNED)
  // Samples and lots must build this key alike, or they never meet. The suffix is compared without
  // outer spaces and without regard to case.
  const keyOf = (grade: unknown, suffix = '') => `${gradeKey(grade)}|${suffix.trim().toUpperCase()}`
  const stored = new Map<string, FinishedLot[]>()
  // Wider than the days of the samples by `SAME_LOT` on both sides, so that a lot entered under a
  // wrong day is found as shifted and not reported as missing.
  const around = between('productionDate', addDays(first, -SAME_LOT), addDays(last, SAME_LOT))
  for (const { data } of documents.list<FinishedLot>(FINISHED_LOTS, around)) {
    if (data.deletedAt) continue
    const key = keyOf(data.product || data.grade, data.materialSuffix)
    const same = stored.get(key)
    if (same) same.push(data)
    else stored.set(key, [data])
  }
  // Neither list sets a `place`, so these findings have no `mostly`.
  const missing: Wrong[] = []
  const shifted: Wrong[] = []
  for (const { data } of documents.list<SvrSample>(SAMPLES, between('sampleDate', first, last))) {
    const { batchNM = '', grade = '', materialSuffix = '', sampleDate: day = '', deletedAt } = data
    const places = factoriesOf(data.factory)
    const number = lotNumber({ batchNM })
    // A sample without a readable lot number or a known factory cannot be matched, so it is
    // skipped and not called missing.
    if (deletedAt || !number || !places.length) continue
    const apart = (lot: FinishedLot) => Math.abs(daysBetween(day, lotDay(lot)))
    // A lot record may cover a range: 120 with `toBatchNM` 125 takes in sample 123. `Math.max`
    // keeps the range at 120 alone when its end reads lower. Lots without a factory match too. Of
    // several that fit, the one nearest in days counts.
    const [lot] = (stored.get(keyOf(grade, materialSuffix)) ?? [])
      .filter(
        (one) =>
          (!one.factory || places.includes(one.factory as FactoryCode)) &&
          number >= lotNumber(one) &&
          number <= Math.max(lotNumber(one), lotNumber({ batchNM: one.toBatchNM })) &&
          apart(one) <= SAME_LOT,
      )
      .sort((a, b) => apart(a) - apart(b))
    // The factory of the lot decides. Without one, the first factory that the sample's entry
    // stands for gets the finding.
    const unit = lot?.factory || places[0]!
    const name = `Lô ${batchNM}${materialSuffix} · ${grade || 'Chưa rõ hạng'}`
    // A lot found with the same day as its sample gives no line.
    if (!lot) missing.push({ unit, day, line: `${name} · ${showShortDay(day)}` })
    else if (apart(lot))
      shifted.push({ unit, day, line: `${name} · QLCL ${showShortDay(day)} ≠ app ${showShortDay(lotDay(lot))}` })
  }
  const newest = byText(({ day = '', line }: Wrong) => `${day} ${line}`)
  return [
    ...findings(
      'lo_chua_nhap',
      'Lô đã gửi mẫu nhưng chưa nhập app',
      missing.sort(newest).reverse(),
      factoryName,
      DAYS_SCANNED,
    ),
    ...findings(
      'ngay_sx_lech',
      'Ngày sản xuất của lô lệch nhau',
      shifted.sort(newest).reverse(),
      factoryName,
      DAYS_SCANNED,
    ),
  ]
}

/**
 * Reports the loss of compartments closed within the days scanned, for the one factory that
 * handles coagulum.
 */
function scanCompartments(documents: Reader, last: string): Finding[] {
  const mine = { where: [['factory', '==', COAGULUM_FACTORY] as [string, '==', string]] }
  const first = addDays(last, 1 - DAYS_SCANNED)
  const campaigns = documents
    .list<LineRecord>(LINE_RECORDS, mine)
    .map(({ id, data }) => ({ ...data, id }))
    .filter(({ storageCompartment, deletedAt }) => storageCompartment && !deletedAt)
  // Keyed by compartment: if several of its campaigns were closed in the period, the last one read
  // gives the name and the day.
  const closed = new Map(
    campaigns.flatMap((one) =>
      one.nganClosed && dayOf(one.nganClosedAt) >= first ? [[one.storageCompartment!, one] as const] : [],
    ),
  )
  // Saves reading all lots of the factory when no compartment was closed.
  if (!closed.size) return []
  // All campaigns of such a compartment go into the balance, not only the one that carries the
  // closing mark.
  const of = campaigns.filter(({ storageCompartment }) => closed.has(storageCompartment!))
  const lots = documents.list<FinishedLot>(FINISHED_LOTS, mine).map(({ id, data }) => ({ ...data, id }))
  const tank = (id: string) => documents.get<BlendingTank>(`${BLENDING}/${id}`)
  const balances = compartmentBalances(lots, of, (id) => readNumber(tank(id)?.inputDryKg) ?? undefined)
  const settings = documents.get<{ haoHutMax?: unknown }>(`${FACTORY_SETTINGS}/${COMPARTMENT_LOSS}`)
  // `??` lets a stored limit of 0 stand; the default applies only when no number can be read.
  const highest = readNumber(settings?.haoHutMax) ?? HIGHEST_LOSS
  const wrong = Object.entries(balances).flatMap(([id, { hh }]): Wrong[] => {
    // Null means that there is no loss to judge. A negative loss is as wrong as one that is too
    // high: with a limit of 5, both -0,2 and 5,1 are reported, while 0 and 5 pass.
    if (hh === null || (hh >= 0 && hh <= highest)) return []
    const one = closed.get(id)!
    const name = one.storageBinLabel ? campaignLabel(one) : tank(id)?.code || id
    // Labels may begin with "Ngăn " already, and the word should not stand twice.
    const bin = name.startsWith('Ngăn ') ? name : `Ngăn ${name}`
    return [{ unit: COAGULUM_FACTORY, day: dayOf(one.nganClosedAt), line: `${bin} · hao hụt ${decimal(hh)} %` }]
  })
  const order = byText(({ day = '', line }: Wrong) => `${day} ${line}`)
  return findings(
    'ngan_hao_hut',
    `Ngăn mủ tạp ${COAGULUM_FACTORY} hao hụt bất thường`,
    wrong.sort(order).reverse(),
    factoryName,
    DAYS_SCANNED,
  )
}

// ---- both scans

/** In the morning: everything up to yesterday. */
export const scanAll = onThread(import.meta.url, 'scanAll', (documents, now: string) => {
  // Today's records are still coming in, so the scans of daily records stop at yesterday.
  // `scanPanels` gets today.
  const last = addDays(now, -1)
  const found = [
    ...scanTsc(documents, last),
    ...scanPanels(documents, now),
    ...scanHandovers(documents, last),
    ...scanLots(documents, last),
    ...scanCompartments(documents, last),
  ]
  // `KINDS` is declared further down, which works because this body runs after the module has
  // loaded.
  return { kinds: KINDS, found }
})

/** In the evening, when the day's vehicles have left: hand-overs, today included. */
export const scanToday = onThread(import.meta.url, 'scanToday', (documents, now: string) => ({
  kinds: ['gn_chua_giao'],
  found: scanHandovers(documents, now),
}))

/**
 * Each kind that the scans of `scanAll` pass to `findings`. A new kind has to be added here too,
 * so that the result names it even when nothing was found.
 */
const KINDS = [
  'tsc_sai',
  'tsc_thieu',
  'phan_cao_trong',
  'phan_cao_het_han',
  'lo_chua_nhap',
  'ngay_sx_lech',
  'ngan_hao_hut',
  'gn_chua_giao',
]
