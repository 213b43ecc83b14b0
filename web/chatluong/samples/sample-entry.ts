// Saving what was entered in the form of the sample book: every production number of every row becomes a sample with a
// laboratory number of its own.
import { showToast } from '#components/toast'
import { factoriesOf } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import type { Packing, SvrFlag, SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import type { BaleType } from '#records/packaging'
import { lotCode, lotDay, lotYear, numberedOn } from '#sanxuat/lots/core/finished-lots'
import {
  testsForGrade,
  changesOf,
  type Checks,
  checkLotOverlaps,
  MOST_LOTS,
  type GradeRun,
  runOf,
  type TypedLots,
} from '#chatluong/samples/core/batch'
import { gradeOfProduct } from '#chatluong/terms/core/constants'
import { definitionOf, INDICATOR_KEYS, quantityOf } from '#chatluong/terms/core/indicators'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { nextLotNumber } from '#chatluong/samples/core/sample-book'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { baleList, palletList, wrapList } from '#chatluong/catalogs/packing-types'
import { labLots, sampleList, samples } from './samples'
import { highestLabNumber, oneAtATime, storedSamplesWith } from './sample-numbers'
import { filedAs } from '#chatluong/sheets/core/latex'
import { isMeasured } from '#chatluong/sheets/core/typing'
import { refileIn, showRefiled } from '#chatluong/sheets/refiling'
import { readDaySheets, testsSVR } from '#chatluong/sheets/sheets'
import { getAutoSampleQty } from '#chatluong/sampling/sampling-quantities'
import { forgetVerdictOf } from '#chatluong/sampling/tracking'
import { sourceOf } from './sources'
import {
  allAnswered,
  collection,
  db,
  doc,
  type FirestoreError,
  getDocs,
  query,
  type QueryConstraint,
  serverTimestamp,
  where,
} from '#utils/db'
import { showDay } from '#utils/dates'
import { documentIdOf, isUnsentId, localId } from '#utils/lists/device-list'
import { lostRows } from '#utils/documents/lost-numbers'
import { merge } from '#utils/together/merge'
import { showNumber, sum } from '#utils/numbers'
import { compareText } from '#utils/text'
import { isOffline, whenSaved } from '#utils/documents/when-saved'

const lost = lostRows<SvrSample>(SAMPLES)

/** The laboratory number that a new sample of this production year gets. */
export const getNextPKN = (year: number | string) => Math.max(labLots().nextNumber(year), nextLotNumber(lost, year))

/** The highest number stands in the book: before it has been read, every number would look free. */
export const knowsNumbers = () => sampleList.fresh || samples.some(({ id }) => !isUnsentId(id))

export interface GradeRow extends GradeRun, Packing {
  materialSource: string
}

/** The rows that name a grade and at least one lot. */
export function collectGradeRows(rows: readonly TypedLots[]): GradeRow[] {
  return rows.flatMap((row) => {
    const run = runOf(row)
    if (!row.grade || !run.qty) return []
    const bale: Partial<BaleType> = baleList.byId(row.baleTypeId) ?? {}
    return {
      grade: row.grade,
      ...run,
      materialSource: row.materialSource,
      materialSuffix: sourceOf(row.materialSource)?.suffix ?? '',
      baleTypeId: row.baleTypeId,
      baleTypeName: bale.name ?? '',
      baleWeight: Number(bale.baleWeight) || 0,
      balesPerPackage: Number(bale.balesPerPackage) || 0,
      packagesPerLot: Number(bale.packagesPerLot) || 0,
      wrapTypeId: row.wrapTypeId,
      wrapTypeName: wrapList.byId(row.wrapTypeId)?.name ?? '',
      palletTypeId: row.palletTypeId,
      palletTypeName: palletList.byId(row.palletTypeId)?.name ?? '',
    }
  })
}

export type Common = Required<
  Pick<SvrSample, 'factory' | 'prepDate' | 'sampleDate' | 'liquidDate6' | 'liquidDate9' | 'preparer'>
>

/** What the lot is tested for, and with how many samples. What was agreed for a stored sample stays, unless its grade changed. */
function asked(common: Common, row: GradeRow, batchNM: string, boxes: Checks, stored?: SvrSample, batchPKN?: string) {
  const checks = testsForGrade(row.grade, boxes, common.sampleDate)
  const quantity = (flag: SvrFlag) => {
    if (!checks[flag]) return 0
    const kept = stored?.grade === row.grade && stored[flag] ? Number(stored[quantityOf(flag)]) : 0
    return (
      kept ||
      getAutoSampleQty(common.factory, row.grade, flag, row.materialSource, common.sampleDate, batchPKN, batchNM)
    )
  }
  return { ...checks, ...Object.fromEntries(INDICATOR_KEYS.map((flag) => [quantityOf(flag), quantity(flag)])) }
}

function recordOf(common: Common, row: GradeRow, number: number, boxes: Checks, stored?: SvrSample) {
  const { from: _from, to: _to, qty: _qty, ...rest } = row
  const batchNM = String(number)
  return { ...common, ...rest, batchNM, ...asked(common, row, batchNM, boxes, stored, stored?.batchPKN) }
}
type NewSample = ReturnType<typeof recordOf> & Pick<SvrSample, 'batchPKN' | 'status' | 'type'>

/** Fails when the server has a sample of one of these lots, which this page may not know. */
async function refuseDouble(rows: readonly GradeRow[], common: Common, editId?: string) {
  const numbers = rows.flatMap(({ from, qty }) => Array.from({ length: qty }, (_, at) => String(from + at)))
  const there = await storedSamplesWith('batchNM', [...new Set(numbers)], where('factory', '==', common.factory))
  const double = checkLotOverlaps(rows, productionYear(common), editId, common.factory, there)
  if (double) throw new Error(double)
}

/** Goes on only when the network is missing. */
function refused(error: unknown) {
  if ((error as FirestoreError).code === 'aborted')
    throw new Error('Nhiều người đang lưu cùng lúc. Hãy bấm lưu lần nữa.', { cause: error })
  if (!isOffline(error)) throw error
}

export interface SampleBatch {
  common: Common
  rows: readonly GradeRow[]
  boxes: Checks
  /** The first laboratory number; without it the next free ones are taken. */
  start?: number
}

/**
 * So long a slow server may take. Without a network the wait ends earlier by itself; a copy on the device that overtakes the
 * server's would bring numbers that others have got meanwhile.
 */
const TIMEOUT_MS = 40_000

/**
 * Saves all or none, and answers the first laboratory number; `waiting`: there is no network. Others may be entering samples
 * of the same year: numbers and lots are looked up at the server, and only one entry of a year is written at a time.
 */
export async function saveBatch({ common, rows, boxes, start }: SampleBatch) {
  const year = productionYear(common)
  const count = sum(rows.map(({ qty }) => qty))
  if (count > MOST_LOTS) throw new Error(`Một lần soạn tối đa ${MOST_LOTS} lô; phiếu này có ${showNumber(count)} lô.`)
  const overlap = checkLotOverlaps(rows, year, undefined, common.factory, samples)
  if (overlap) throw new Error(overlap)
  const drafts = rows.flatMap((row) =>
    Array.from({ length: row.qty }, (_, at) => recordOf(common, row, row.from + at, boxes)),
  )
  const ids = drafts.map(localId)
  const numbered = (first: number) =>
    drafts.map((draft, at): NewSample => ({ ...draft, batchPKN: String(first + at), status: 'pending', type: 'SVR' }))
  const numbersFrom = (first: number) => drafts.map((_, at) => String(first + at))
  const taken = (number: number) => new Error(`Số P.KN ${number} đã có trong năm ${year}. Hãy chọn số bắt đầu khác.`)
  const chosen = new Set(start ? numbersFrom(start) : [])
  const withChosen = samples.filter(({ batchPKN }) => chosen.has(String(batchPKN)))
  const inBook = highestLabNumber(withChosen, year)
  if (inBook) throw taken(inBook)

  if (!start && !knowsNumbers() && !((await sampleList.load()) || knowsNumbers()))
    throw new Error('Chưa đọc được sổ mẫu nên chưa biết số P.KN kế tiếp. Kiểm tra mạng, hoặc chọn “Nhập tay”.')
  let first = start ?? getNextPKN(year)
  const write = () =>
    oneAtATime(year, async (transaction) => {
      await Promise.all([refuseDouble(rows, common), refuseOlder(rows, common)])
      for (;;) {
        const last = highestLabNumber(await storedSamplesWith('batchPKN', numbersFrom(first)), year)
        if (!last) break
        if (start) throw taken(last)
        first = last + 1
      }
      const now = serverTimestamp()
      for (const [at, record] of numbered(first).entries())
        transaction.set(doc(db, SAMPLES, documentIdOf(ids[at]!)), { ...record, createdAt: now, updatedAt: now })
    })
  let saved = false
  try {
    saved = navigator.onLine !== false && (await whenSaved(write(), TIMEOUT_MS))
  } catch (error) {
    refused(error)
  }
  // Without a network they wait on this device, under the numbers that are free as far as it knows.
  if (!saved) await sampleList.add(numbered(first).map((record, at) => ({ ...record, id: ids[at] })))
  else
    for (const [at, record] of numbered(first).entries())
      sampleList.put(documentIdOf(ids[at]!), { ...record, createdAt: serverTimestamp() })
  return { first, count: drafts.length, waiting: !saved }
}

/** With the production year they say which lot a sample is. */
const identity = ['factory', 'grade', 'batchNM', 'materialSuffix'] as const

/** The sheets on which a sample has readings: these go along to another day, else it would look untested there. */
async function sheetsAlong(sample: SvrSample, { sampleDate, prepDate }: Common, isFiledAnew: boolean) {
  if (isUnsentId(sample.id)) return []
  const { lot, day } = filedAs(sample)
  const hasReadings = ({ indicator, deletedAt, rows }: TestSheet) => {
    const definition = definitionOf('SVR', indicator)
    return !deletedAt && rows?.some((row) => String(row.lot) === lot && !!definition && isMeasured(definition, row))
  }
  // Those that lie before its days waited for the network while it got another one.
  const first = [sampleDate, prepDate].filter(Boolean).sort(compareText)[0] ?? ''
  const behind = testsSVR.filter(
    (sheet) =>
      sheet.testDate !== day &&
      sheet.testDate < first &&
      hasReadings(sheet) &&
      labLots().ofRow(sheet.testDate, lot)?.id === sample.id,
  )
  const holding = behind.length || isFiledAnew ? (await readDaySheets('SVR', day)).filter(hasReadings) : []
  // Of an indicator that was measured on both days only people know which readings count.
  return [...holding, ...behind.filter(({ indicator }) => !holding.some((one) => one.indicator === indicator))]
}

async function freeNumber(year: string) {
  for (let next = getNextPKN(year); ; next++)
    if (!highestLabNumber(await storedSamplesWith('batchPKN', [String(next)]), year)) return String(next)
}

/** Saves what was changed in one sample. It keeps its laboratory number, unless that does not fit into the year it is of now. */
export async function saveSample(sample: SvrSample, { common, rows, boxes }: Omit<SampleBatch, 'start'>) {
  const [row] = rows
  if (!row || rows.length > 1 || row.qty > 1) throw new Error('Đang sửa một mẫu: chỉ nhập một lô.')
  const year = productionYear(common)
  const overlap = checkLotOverlaps(rows, year, sample.id, common.factory, samples)
  if (overlap) throw new Error(overlap)
  const changes = changesOf(sample, recordOf(common, row, row.from, boxes, sample))
  const isMoved = year !== productionYear(sample)
  const isOther = isMoved || identity.some((field) => field in changes)
  // The last number of December in January: the new year would go on behind it.
  const isFarAhead = isMoved && productionNumber(sample.batchPKN) > getNextPKN(year)
  const isTaken = (one: SvrSample) =>
    one.id !== sample.id && productionYear(one) === year && one.batchPKN === sample.batchPKN
  const from = filedAs(sample)
  const isFiledAnew = isMoved || from.day !== filedAs({ ...sample, ...changes }).day
  const holding = await sheetsAlong(sample, common, isFiledAnew)

  let refiled: TestSheet[] = []
  let saved = false
  if ((isOther || holding.length) && !isUnsentId(sample.id) && navigator.onLine !== false)
    try {
      const write = oneAtATime(year, async (transaction) => {
        const stored = (await transaction.get(doc(db, SAMPLES, sample.id))).data() ?? {}
        // Whoever writes over a colleague's value hears it.
        for (const [field, mine] of Object.entries(changes))
          merge({ shown: sample[field as keyof SvrSample], mine, stored: stored[field] })
        await Promise.all([refuseDouble(rows, common, sample.id), refuseOlder(rows, common)])
        if (isFarAhead || (isMoved && (await storedSamplesWith('batchPKN', [sample.batchPKN ?? ''])).some(isTaken)))
          changes.batchPKN = await freeNumber(year)
        const to = filedAs({ ...sample, ...changes })
        if (holding.length) refiled = await refileIn(transaction, 'SVR', holding, from, to)
        transaction.update(doc(db, SAMPLES, sample.id), { ...changes, updatedAt: serverTimestamp() })
      })
      saved = await whenSaved(write, TIMEOUT_MS)
    } catch (error) {
      refused(error)
    }
  if (!saved) {
    if (holding.length) throw new Error('Mẫu đã có kết quả thử nghiệm: cần có mạng để đổi ngày của mẫu.')
    if (isFarAhead || (isMoved && samples.some(isTaken))) {
      if (!isUnsentId(sample.id)) throw new Error('Cần có mạng để đổi năm sản xuất của mẫu.')
      changes.batchPKN = String(getNextPKN(year)) // looked up again when it is sent
    }
    await sampleList.save(changes, sample.id, 'Đã cập nhật mẫu!', sample)
    return
  }

  sampleList.put(sample.id, changes)
  if (refiled.length) showRefiled('SVR', refiled)
  forgetVerdictOf(sample, { ...sample, ...changes }).catch((error: unknown) => console.warn('[tracking]', error))
  const { batchPKN } = changes
  // Stays until it is closed: the label on the sample is wrong.
  if (batchPKN) showToast(`Đã cập nhật mẫu! Số P.KN mới: ${batchPKN}. Hãy in lại nhãn.`, 'warning', 0)
  else showToast('Đã cập nhật mẫu!', 'success')
}

// ---- lots that the factory has finished

/** Those of a production day, in the order of their numbers; `older` were filled up on it, and have numbers of the year before. */
export async function finishedLots(factory: string, day: string) {
  const codes = factoriesOf(factory)
  const read = (...wanted: QueryConstraint[]) =>
    getDocs(query(collection(db, FINISHED_LOTS), where('factory', 'in', codes.length ? codes : [factory]), ...wanted))
  const filledLater = [where('year', '==', Number(day.slice(0, 4))), where('productionDate', '>', day)]
  const found = allAnswered(
    await Promise.all([
      read(where('productionDate', '==', day)),
      read(where('packDate', '==', day)),
      ...(day.endsWith('-12-31') ? [read(...filledLater)] : []),
    ]),
  ).flatMap(({ docs }) => docs)
  const lots = [...new Map(found.map((one) => [one.id, { ...one.data(), id: one.id } as FinishedLot])).values()]
    .filter((lot) => !lot.deletedAt && !lot.latexStorage && lot.batchNM)
    // A single lot may have another number than when it was bought in.
    .map(({ fromBatchNM, toBatchNM, ...lot }) => ({ ...lot, ...(lot.isRange && { fromBatchNM, toBatchNM }) }))
    .map((lot) => ({ ...lot, grade: gradeOfProduct(lot.product), batchNM: String(lot.batchNM) }))
    .sort((one, other) => compareText(one.batchNM, other.batchNM))
  return {
    lots: lots.filter((lot) => numberedOn(lot) === day),
    older: lots.filter((lot) => lotDay(lot) === day && numberedOn(lot) < day),
  }
}

/** Where to enter them: their samples would be taken for those of this year's lots with the same numbers. */
export const olderTold = (lots: readonly FinishedLot[]) =>
  `Lô ${lots.map(lotCode).join(', ')} mang số của năm ${lotYear(lots[0]!)}: soạn riêng, với ngày sản xuất ${showDay(numberedOn(lots[0]!))}.`

async function refuseOlder(rows: readonly GradeRow[], { factory, sampleDate }: Common) {
  const { lots, older } = await finishedLots(factory, sampleDate)
  const isNamed = ({ grade, materialSource = '', batchNM }: FinishedLot) =>
    rows.some(
      (row) =>
        row.grade === grade &&
        row.materialSource === materialSource &&
        row.from <= Number(batchNM) &&
        Number(batchNM) <= row.to,
    )
  const same = (one: FinishedLot) => lots.some(({ grade, batchNM }) => grade === one.grade && batchNM === one.batchNM)
  const wrong = older.filter((lot) => isNamed(lot) && !same(lot))
  if (wrong.length) throw new Error(olderTold(wrong))
}
