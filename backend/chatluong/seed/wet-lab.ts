// What the laboratory made of the finished lots: their samples, and the test sheets of every day. The lots of the last day
// wait for their tests; those of the day before are half done. Most combinations follow the quantity table, one the sampling
// plan: its good lots have earned it fewer samples.
import { factories, type FactoryCode } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import { TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import { QTY_RULES, type QtyRule, type Tracking } from '#records/laboratory-plan'
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { TestRow, TestSheet, TimeSlot } from '#records/laboratory-sheets'
import { getGradeIndicatorsAt, gradeOfProduct, SVR10_ML_FIXED_QTY } from '#chatluong/terms/core/constants'
import { INDICATOR_TIME_EQUIP_CONFIG, instrumentsOf } from '#chatluong/sheets/core/equipment-rules'
import { emptyLot, judgeResults } from '#chatluong/verdicts/core/evaluate'
import { computeRow, flagOf, quantityOf, SVR_INDICATORS, svrIndicators } from '#chatluong/terms/core/indicators'
import { trackingId, type ChainEntry, modeOf, phaseOf } from '#chatluong/sampling/core/sampling-chain'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import {
  DEFAULT_ALLOWABLE_RANGE,
  DEFAULT_DECISION_RULES,
  DEFAULT_SVR_SPECS,
  DEFAULT_UNCERTAINTY,
} from '#chatluong/verdicts/core/standards-rules'
import type { Backend } from '#backend/services'
import { addDays, addMonths, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/** A sample takes two days from the factory to the bench. */
const TRANSPORT_DAYS = 2
const SAMPLES_EACH = 4
/**
 * Both the samples and the quantity rules take their number from here, so the table and what was
 * tested agree.
 */
const quantityOfGrade = (grade: string, indicator: SvrIndicator) =>
  grade === 'SVR 10' && indicator === 'ML' ? SVR10_ML_FIXED_QTY : SAMPLES_EACH
/** What no rule covers follows the sampling plan. */
const isPlanned = ({ factory }: Pick<Lot, 'factory'>) => factory === 'A4'
const people = ['Võ Thị Nghiệm', 'Mai Xuân Lộc']

type Lot = Pick<FinishedLot, 'factory' | 'product' | 'batchNM' | 'productionDate' | 'materialSource' | 'materialSuffix'>
/**
 * `Record` is the type parameter here and hides TypeScript's own Record within this line.
 */
type Stored<Record> = Omit<Record, 'id'>

/** Usual values by grade; a lot in forty has too much dirt, or too little plasticity. */
const usual: Record<string, { dirt: number; ash: number; po: number; pri: number; mooney?: number }> = {
  'SVR 3L': { dirt: 0.016, ash: 0.3, po: 41, pri: 82 },
  'SVR CV50': { dirt: 0.012, ash: 0.3, po: 30, pri: 76, mooney: 50 },
  'SVR CV60': { dirt: 0.012, ash: 0.3, po: 34, pri: 77, mooney: 60 },
  'SVR 10': { dirt: 0.05, ash: 0.45, po: 38, pri: 62, mooney: 82 },
}

/**
 * Draws come from the stream of `laboratoryOf`, so the order in which readings are taken decides
 * their values.
 */
function reader(random: () => number) {
  // Stays within one and a half widths of the middle: near(10, 0.04) lies between 9.94 and 10.06.
  const near = (middle: number, width: number) => middle + (random() + random() + random() - 1.5) * width
  /** What the instruments showed for one sample of a lot. */
  return (indicator: SvrIndicator, grade: string, poor: boolean): Record<string, number | string> => {
    // An unlisted grade reads like SVR 3L, and a grade without a Mooney value of its own gets 60.
    const { dirt, ash, po, pri, mooney = 60 } = usual[grade] ?? usual['SVR 3L']!
    // Works back from the percentage to the last weighing: 10 g with 0.016 percent dirt in a
    // vessel of 22 g gives m2 = 22.0016. Four decimals are needed, as the residue is only 0.0016
    // g.
    const weigh = (first: number, vessel: number, percent: number) => {
      const [m0, m1] = [round(near(first, 0.04), 4), round(vessel, 4)]
      return { m0, m1, m2: round(m1 + (m0 * percent) / 100, 4) }
    }
    // A poor lot has 2.4 times the dirt, 0.0384 instead of 0.016. The floor keeps the residue
    // above zero; with the present grades the spread does not reach it, since 0.012 goes down to
    // 0.0075 at the lowest.
    if (indicator === 'CB') return weigh(10, near(22, 4), Math.max(0.003, near(poor ? dirt * 2.4 : dirt, dirt / 4)))
    if (indicator === 'TRO')
      return { chenSo: String(1 + Math.floor(random() * 24)), ...weigh(5.01, near(30, 3), near(ash, 0.05)) }
    if (indicator === 'NITO')
      return {
        N: 0.01,
        soBinh: String(1 + Math.floor(random() * 12)),
        m: round(near(0.101, 0.001), 4),
        Vmt: round(near(2.7, 0.3), 2),
        Vmtr: 0.1,
      }
    // The loss is chosen first, around 0.32 percent, and m10 is solved from it: m7 = 250, m8 =
    // 249.7 and m9 = 10 give 10 × 250 × 0.9968 / 249.7 = 9.98.
    if (indicator === 'BH') {
      const [m7, m9] = [round(near(250, 1), 2), round(near(10, 0.1), 4)]
      const m8 = round(m7 - near(0.3, 0.1), 2)
      return { m7, m8, m9, m10: round((m9 * m7 * (1 - near(0.32, 0.08) / 100)) / m8, 4) }
    }
    if (indicator === 'PRI') {
      const before = near(po, 2)
      // The aged plasticity is a percentage of this lot's own Po, so the two sets of readings
      // belong together: Po 41 at 82 percent gives 33.6, and a poor lot keeps only 70 percent of
      // its usual index, about 57.
      const after = (before * near(poor ? pri * 0.7 : pri, 4)) / 100
      const three = (name: string, value: number) =>
        Object.fromEntries([1, 2, 3].map((nth) => [`${name}${nth}`, round(near(value, 0.6) * 2) / 2]))
      return { ...three('Po', before), ...three('P30_', after) }
    }
    if (indicator === 'MAU') return { Lov1: round(near(3, 1) * 2) / 2, Lov2: round(near(3, 1) * 2) / 2 }
    return { result: round(near(mooney, 2), 1) }
  }
}

/** The laboratory's records of these lots, oldest first, as they stand on the day `now`. */
export function laboratoryOf(lots: readonly Lot[], now: string): SampleRecords {
  // One stream serves the readings and the choice of poor lots, so a change in the order of lots
  // or tests changes all later values.
  const random = dice(57)
  const read = reader(random)
  const records: SampleRecords = {}
  // State carried from lot to lot: the last number of each year, the sheets by path, and the
  // results of each season. The numbering and the chains rely on the lots arriving oldest first.
  const numbers = new Map<string, number>()
  const sheets = new Map<string, Stored<TestSheet>>()
  const chains = new Map<string, ChainEntry[]>()
  for (const lot of lots) {
    const { factory, product, batchNM, productionDate: sampleDate = '', materialSource = '', materialSuffix = '' } = lot
    const year = sampleDate.slice(0, 4)
    // Laboratory numbers start again at 1 each year, by the year of production and across all
    // factories and grades.
    const number = (numbers.get(year) ?? 0) + 1
    numbers.set(year, number)
    const grade = gradeOfProduct(product)
    const prepDate = addDays(sampleDate, TRANSPORT_DAYS)
    // Still on its way to the bench, so there is no sample yet. With lots in order of date these
    // are the last ones, and their numbers leave no gap.
    if (prepDate > now) continue
    const asked = getGradeIndicatorsAt(grade, sampleDate)
    const at = (days: number) => new Date(`${addDays(prepDate, days)}T02:00:00Z`)
    // The status follows the day of preparation. On 2025-03-10 a lot made on the 8th is pending,
    // one from the 7th is testing, and older ones are completed. CV grades get their disposal date
    // after nine months in `liquidDate9`, the others after six in `liquidDate6`.
    const sample: Stored<SvrSample> = {
      factory,
      grade,
      materialSource,
      materialSuffix,
      batchNM: String(batchNM),
      batchPKN: String(number),
      sampleDate,
      prepDate,
      [grade.includes('CV') ? 'liquidDate9' : 'liquidDate6']: addMonths(sampleDate, grade.includes('CV') ? 9 : 6),
      preparer: people[number % 2],
      status: prepDate === now ? 'pending' : prepDate === addDays(now, -1) ? 'testing' : 'completed',
      type: 'SVR',
      baleTypeId: 'b3333',
      createdAt: at(0),
      updatedAt: at(0),
    }
    // Decided once for the whole lot, so all its samples are poor together; only the readings of
    // CB and PRI react to it.
    const poor = random() < 1 / 40
    // Each year is a season of its own.
    const season = [factory, grade, materialSource, year].join('|')
    const chain = chains.get(season) ?? []
    chains.set(season, chain)
    // Read before this lot joins the chain: its sample sizes depend on earlier lots of the season,
    // never on its own result.
    const [phase, mode] = [phaseOf(chain), modeOf(chain)]
    // Collects the computed values of all samples, for the verdict after the loop.
    const results = emptyLot(String(number), { grade })
    for (const indicator of svrIndicators) {
      const flag = flagOf(indicator)
      // A grade without a list of indicators is tested for nothing, and its quantities are 0.
      const tested = !!asked?.[flag]
      // ML of SVR 10 keeps its fixed quantity even in the factory that follows the plan.
      const fixed = !isPlanned(lot) || (grade === 'SVR 10' && indicator === 'ML')
      // A function, so the plan is consulted only for indicators that are tested and not fixed.
      // Phase 1 always samples at the normal size, whatever mode the chain gives.
      const planned = () => getSampSizeTCVN(flag, phase, phase === 1 ? 'normal' : mode)
      const quantity = tested ? (fixed ? quantityOfGrade(grade, indicator) : planned()) : 0
      sample[flag] = tested
      sample[quantityOf(flag)] = quantity
      // Lots prepared before yesterday have every test, yesterday's only CB, PRI and MAU, and
      // today's none.
      const done = prepDate < addDays(now, -1) || (prepDate < now && ['CB', 'PRI', 'MAU'].includes(indicator))
      // The flag and quantity are already on the sample by now, so a waiting lot shows what it
      // needs although no sheet is opened for it.
      if (!quantity || !done) continue
      // All lots prepared on one day share the sheet of an indicator. The same day means the same
      // production date and so the same year, which keeps lot numbers distinct within a sheet.
      const path = `${TESTS_SVR}/svr_${indicator}_${prepDate.replaceAll('-', '')}`
      const sheet = sheets.get(path) ?? {
        indicator,
        testDate: prepDate,
        rows: [],
        tester: people[svrIndicators.indexOf(indicator) % 2],
        equipAssignments: [],
        createdAt: at(0),
        updatedAt: at(1),
      }
      sheets.set(path, sheet)
      for (let sampleNo = 1; sampleNo <= quantity; sampleNo++) {
        const row: TestRow = { lot: String(number), sampleNo, grade, note: '', ...read(indicator, grade, poor) }
        // Has to come before the values are collected: `Po` and `result` are read from the row
        // that it completes.
        computeRow(SVR_INDICATORS[indicator], row)
        sheet.rows!.push(row)
        // PRI fills two lists, as the original plasticity is judged beside the index; the other
        // indicators fill one.
        if (indicator === 'PRI') results.PRI_po.push(Number(row.Po))
        results[indicator === 'PRI' ? 'PRI_pri' : indicator].push(row.result!)
      }
    }
    records[`${SAMPLES}/mau-${year}-${number}`] = sample
    // Lots of today and yesterday lack tests, so they get no verdict, no tracking record and no
    // place in the chain.
    if (prepDate >= addDays(now, -1)) continue
    const judging = {
      spec: DEFAULT_SVR_SPECS[grade] ?? {},
      rules: DEFAULT_DECISION_RULES,
      range: DEFAULT_ALLOWABLE_RANGE[grade] ?? {},
      uncertainty: DEFAULT_UNCERTAINTY,
    }
    // Whatever is not a clear 'A' counts as 'NA', as tracking knows only these two here.
    const result = judgeResults(results, judging).status === 'A' ? 'A' : 'NA'
    // Only a passed lot with at least 13 dirt results counts towards fewer samples. Lots of the
    // quantity table have four, so they never qualify.
    const qualifies = result === 'A' && results.CB.length >= 13
    const track = { factory, grade, materialSource, lotPKN: String(number), year }
    // Records the phase and mode under which the lot was sampled, not those that its result leads
    // to. Phase 2 is entered as 'reduced' whatever `modeOf` returned.
    records[`${SAMPLING_TRACKING}/${trackingId(track)}`] = {
      factory,
      factoryName: factory && factories[factory as FactoryCode]?.name,
      grade,
      materialSource,
      lotPKN: String(number),
      lotNM: String(batchNM),
      date: prepDate,
      sampleDate,
      result,
      qualifiesForReductionTrigger: qualifies,
      archived: false,
      phase,
      method: phase === 2 ? 'sigma' : 's',
      mode: phase === 2 ? 'reduced' : mode,
      autoSynced: true,
      createdBy: '_auto',
      createdAt: at(1).toISOString(),
      updatedAt: at(1).toISOString(),
    } satisfies Stored<Tracking>
    // Added last, so the result first takes effect on the next lot of the same factory, grade,
    // material and year.
    chain.push({ key: '', lotPKN: String(number), lotNM: '', day: sampleDate, result, qualifies })
  }
  return Object.assign(records, Object.fromEntries(sheets))
}

/** The quantity table: what was agreed for each factory and grade. */
function quantityRules(lots: readonly Lot[]): SampleRecords {
  const records: SampleRecords = {}
  // The oldest lot, as the caller sorts them; the rules start in its year. The loop body runs only
  // when there are lots, so `first` exists where it is used.
  const [first] = lots
  for (const { factory = '', product, materialSource = '' } of lots.filter((lot) => !isPlanned(lot))) {
    const grade = gradeOfProduct(product)
    // The rules follow the indicators asked today, while a sample follows those of its own
    // production date.
    const asked = getGradeIndicatorsAt(grade, today())
    for (const indicator of svrIndicators.filter((one) => asked?.[flagOf(one)])) {
      const path = [factory, grade.replaceAll(' ', ''), materialSource, indicator].join('-')
      // Many lots share a path, and the first one writes the rule; later ones leave it alone.
      records[`${QTY_RULES}/${path}`] ??= {
        factory,
        grade,
        materialSource,
        indicator: flagOf(indicator),
        qty: quantityOfGrade(grade, indicator),
        fromBatchNM: 0,
        fromDate: `${first!.productionDate!.slice(0, 4)}-01-01`,
        reason: 'Ban hành lần đầu',
        createdAt: `${first!.productionDate}T01:00:00.000Z`,
        createdBy: 'nv0017',
        createdByName: 'Cao Thị Hiền',
      } satisfies Stored<QtyRule>
    }
  }
  return records
}

/** Readings that testers corrected on the day after, and why. */
function corrections(records: SampleRecords, now: string): SampleRecords {
  const reasons = ['Đọc nhầm số trên cân', 'Nhập nhầm dòng của mẫu bên cạnh', 'Cân lại chén sau khi để nguội']
  const changes: SampleRecords = {}
  // The position picks the reason, the indicator, the day and the row together: CB three days ago
  // in the first row, CB five days ago in the second, TRO seven days ago in the third.
  for (const [at, reason] of reasons.entries()) {
    const [indicator, testDate] = [['CB', 'CB', 'TRO'][at]!, addDays(now, -3 - at * 2)]
    const docId = `svr_${indicator}_${testDate.replaceAll('-', '')}`
    const row = (records[`${TESTS_SVR}/${docId}`] as Stored<TestSheet> | undefined)?.rows?.[at]
    // No lot was prepared on that day, or too few rows exist, so that correction is left out.
    if (!row) continue
    const timestamp = new Date(`${addDays(testDate, 1)}T02:${15 + at}:00Z`)
    // The sheet already holds the corrected reading; only the mistaken one is made up, 0.09 g
    // higher. An m2 of 22.0016 is logged as changed from 22.0916.
    changes[`${TEST_CHANGES}/mau-${at + 1}`] = {
      timestamp,
      timestampLocal: timestamp.toISOString(),
      userId: 'kiemnghiem',
      userName: people[0]!,
      userEmail: '',
      collection: TESTS_SVR,
      docId,
      indicator,
      testDate,
      lot: row.lot,
      sampleNo: row.sampleNo,
      field: 'm2',
      oldValue: round(Number(row.m2) + 0.09, 4),
      newValue: Number(row.m2),
      action: 'update',
      reason,
    } satisfies Stored<TestChange>
  }
  return changes
}

/** The method's steps on the day of the test; a single one takes the morning. */
const hours = [
  ['07:30', '09:00'],
  ['09:15', '13:15'],
  ['13:30', '15:00'],
] as const

/** Everything of a day's sheet was tested together, on this year's instruments. */
function assignInstruments(records: SampleRecords, instruments: readonly CalibrationItem[]) {
  // Changes the sheets in place. It walks every record, so samples and tracking come by as well
  // and are passed over by their path.
  for (const [path, record] of Object.entries(records)) {
    const { indicator, testDate, rows = [], ...sheet } = record as Stored<TestSheet>
    const method = path.startsWith(`${TESTS_SVR}/`) && INDICATOR_TIME_EQUIP_CONFIG[indicator]
    // The path is checked first because other records have no `testDate`. Without an instrument of
    // the test's year the sheet keeps its empty list.
    if (!method || !instruments.some(({ year }) => testDate.startsWith(String(year)))) continue
    // Takes the first instrument that fits each category, or '' when there is none; the names
    // below leave the blanks out.
    const equipFixed = Object.fromEntries(
      method.equip.map((category) => [category.key, instrumentsOf(instruments, indicator, category)[0] ?? '']),
    )
    const times = method.times.map(({ key }, at): [string, TimeSlot] => {
      // Steps are matched to `hours` by position, so that list must be as long as the longest
      // method with several steps.
      const [start, end] = method.times.length > 1 ? hours[at]! : ['07:30', '11:30']
      return [key, { start, end, date: testDate }]
    })
    sheet.equipAssignments = [
      {
        lots: [...new Set(rows.map(({ lot }) => lot))],
        equipFixed,
        equipNames: [...new Set(Object.values(equipFixed))].filter(Boolean),
        times: Object.fromEntries(times),
      },
    ]
    // `sheet` was split off without indicator, date and rows, so writing it back leaves those
    // untouched.
    Object.assign(record, sheet)
  }
}

export function sample({ documents }: Backend): SampleRecords {
  // Sorted by production date because `laboratoryOf` numbers the lots and builds its chains in
  // this order.
  const lots = documents
    .list<FinishedLot>(FINISHED_LOTS)
    .map(({ data }) => data)
    .filter(({ product, productionDate }) => product?.startsWith('SVR') && productionDate)
    .sort((a, b) => a.productionDate!.localeCompare(b.productionDate!))
  // The latest lots of one factory have just come in: their samples are still to be entered.
  const latest = lots.at(-1)?.productionDate
  // Only A3 is held back, and only if it produced on the latest date of all factories.
  const entered = lots.filter(({ factory, productionDate }) => factory !== 'A3' || productionDate !== latest)
  const records = laboratoryOf(entered, today())
  assignInstruments(
    records,
    documents.list<CalibrationItem>(CALIBRATION_LIST).map(({ data }) => data),
  )
  // The rules are drawn from all lots, including those held back above, so their combinations are
  // covered before their samples are entered.
  return { ...records, ...corrections(records, today()), ...quantityRules(lots) }
}
