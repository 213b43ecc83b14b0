// The finished lots that the page holds, their catalogs, and the numbers of new ones.
import { FINISHED_LOTS, type FinishedLot, LOT_COUNTERS, type LotCounter } from '#records/finished-lots'
import { list } from '#components/tables/list'
import type { MaterialSource } from '#records/material-sources'
import { BALE_TYPES, type BaleType, PALLET_TYPES, type PackingType, WRAP_TYPES } from '#records/packaging'
import { type Warehouse, WAREHOUSES } from '#records/warehouses'
import {
  answered,
  collection,
  db,
  doc,
  type DocumentReference,
  getDocs,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { thisYear } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { lostRows } from '#utils/documents/lost-numbers'
import { modules } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'
import { byText } from '#utils/text'
import { readMany, readWhole } from '#utils/lists/whole-collection'
import { getMaterialSources, loadSources } from '#sanxuat/batches/material-sources'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { rightNow } from '#utils/server/server-clock'
import {
  takenBeside,
  counterId,
  factoriesOfStore,
  firstFree,
  highestNumber,
  type LotSeries,
} from './core/finished-lots'
import { isTwin, type LotName } from './core/known-by'

/** Lots without a day come last; other factories' lists may lack it, so no query sorts by it. */
const byDay = (one: FinishedLot, other: FinishedLot) => {
  const [day, next] = [one.productionDate ?? '', other.productionDate ?? '']
  return day < next ? 1 : day > next ? -1 : 0
}
const lotList = list<FinishedLot>(FINISHED_LOTS, { order: byDay })
/** All lots of all factories, deleted ones included, newest first. Refilled, never replaced. */
export const lots = lotList.rows
export const catalogs = {
  baleTypes: [] as BaleType[],
  wrapTypes: [] as PackingType[],
  palletTypes: [] as PackingType[],
  get sources(): readonly MaterialSource[] {
    return getMaterialSources()
  },
}
/** False until the server's lots were read: nothing may be numbered or planned from an empty or an old book. */
export let bookRead = false

/** From the server. Fails without an answer: then the lots that are there stay. */
export async function loadLots(): Promise<FinishedLot[]> {
  await lotList.renew().catch(async () => {
    const found = await readMany<FinishedLot>(collection(db, FINISHED_LOTS))
    lotList.fill(found.map(({ id, data }) => ({ ...data, id })))
  })
  bookRead = true
  return lots
}

/** Shows lots that were stored just now, and reads what else has changed without holding anybody up. */
export function showStored(stored: readonly FinishedLot[]) {
  const ids = new Set(stored.map(({ id }) => id))
  lotList.fill([...stored, ...lots.filter(({ id }) => !ids.has(id))])
  loadLots().catch((error: unknown) => console.warn('[lots]', error))
}

/** The lots as this device last saw them, to look at until the server answers. False: there are none. */
export async function loadKeptLots(): Promise<boolean> {
  await lotList.showCopy().catch((error: unknown) => console.warn('[lots]', error))
  return bookRead || lots.length > 0
}

// ---- catalogs

const MAX_AGE_MS = 5 * 60_000

async function all<Row extends { id: string }>(name: string): Promise<Row[]> {
  const found = answered(await getDocs(collection(db, name)))
  return found.docs.map((one) => ({ ...one.data(), id: one.id }) as Row)
}

const byCode = byText((one: { code?: string; name?: string }) => one.code || one.name)
type TypeList = typeof BALE_TYPES | typeof WRAP_TYPES | typeof PALLET_TYPES

/** What the device knows is there at once. Fails only when that is nothing. */
export async function loadTypes<Name extends TypeList>(name: Name): Promise<(typeof catalogs)[Name]> {
  if (!catalogs[name].length) catalogs[name] = deviceValue<BaleType[]>(name) ?? []
  try {
    catalogs[name] = [...(await QCache.get(`sx:${name}`, MAX_AGE_MS, () => all<BaleType>(name)))].sort(byCode)
    keepOnDevice(name, catalogs[name])
  } catch (error) {
    if (!catalogs[name].length) throw error
    console.warn(`[${name}]`, error)
  }
  return catalogs[name]
}

/** Bale, wrapping and pallet types and material sources. */
export async function loadPackaging(): Promise<void> {
  await Promise.all([loadSources(), ...([BALE_TYPES, WRAP_TYPES, PALLET_TYPES] as const).map(loadTypes)])
}

/** Those of the chosen factory and of all. */
export async function loadWarehouses(): Promise<Warehouse[]> {
  const stored = await QCache.get('sx:warehouses', MAX_AGE_MS, () => all<Warehouse>(WAREHOUSES))
  const here = modules.currentFactory
  return stored.filter(({ deletedAt, factory }) => !deletedAt && (!factory || factory === here)).sort(byCode)
}

export const baleTypeOf = (id: string | undefined) => catalogs.baleTypes.find((type) => type.id === id)
export const sourceOf = (id: string | undefined) => catalogs.sources.find((source) => source.id === id)
export const suffixOf = (source: string | undefined) => sourceOf(source)?.suffix ?? ''

// ---- numbers

const lost = lostRows<FinishedLot>(FINISHED_LOTS)

/** The number that a new lot would take, as the book shows it. */
export function nextLotNumber(product?: string, materialSource?: string, year = thisYear()): string {
  const series = { factory: modules.currentFactory ?? '', year, product, materialSource }
  const given = [...lots, ...lost]
  return String(firstFree(takenBeside(given, series), highestNumber(given, series) + 1))
}

/** More lots than anybody leaves out: a digit too many would lead all lots after it along. */
const MAX_GAP = 100

/** What is odd about a number that somebody typed; the first lot of a year may have any. */
export function farNumber(typed: number, product?: string, materialSource?: string, year = thisYear()): string {
  const last = Number(nextLotNumber(product, materialSource, year)) - 1
  return last > 0 && typed > last + MAX_GAP
    ? `Số lô ${typed}, mà lô cuối là ${last}: các lô sau sẽ đi tiếp từ số này`
    : ''
}

/** Numbers that were handed out wait so long for their lots to be written. */
const HELD_MS = 120_000

/** All that numbering asks of a lot: the rest stays at the server. */
const NUMBERED = 'factory year product sampledAs materialSource batchNM toBatchNM deletedAt sampled'.split(' ')

/** As the server knows them: the page's own copy may be old. Only lots from before lots had a year are taken from there. */
async function storedLots({ factory, year, product }: LotSeries) {
  const grades = product
    ? ([
        ['product', '==', product],
        ['sampledAs', 'array-contains', product],
      ] as const)
    : [undefined]
  const questions = factoriesOfStore(factory).flatMap((one) =>
    grades.map((ofGrade) =>
      readWhole(
        collection(db, FINISHED_LOTS),
        [['factory', '==', one], ['year', '==', year], ...(ofGrade ? [ofGrade] : [])],
        { select: { fields: NUMBERED.map((fieldPath) => ({ fieldPath })) } },
      ),
    ),
  )
  const [book, ...found] = await Promise.all([bookRead ? lots : loadLots(), ...questions])
  return [
    ...book.filter((lot) => typeof lot.year !== 'number'),
    ...found.flat().map(({ id, data }) => ({ ...data, id }) as FinishedLot),
  ]
}

interface Numbers {
  count: number
  start?: number
  hold?: boolean
  /** What the person entered, as `runTransaction` takes it. */
  entered?: object
}
type Work<First, Result> = (transaction: Transaction, first: First) => Promise<Result> | Result

/** The page's own runs wait for each other: only other machines are in each other's way. */
const turns = new Map<string, Promise<unknown>>()

/**
 * Takes the next numbers of a series within a transaction, after its reads and before its writes are given. `work` gets
 * the first one. Whoever does not write the lots in the same transaction holds the numbers for a while.
 */
export const takeNumbers = <Result>(series: LotSeries, numbers: Numbers, work: Work<number, Result>): Promise<Result> =>
  takeFromAll([{ ...series, ...numbers }], async (transaction, firsts) => work(transaction, (await firsts)[0]!))

type FromAll<Result> = Work<Promise<readonly number[]>, Result>
/**
 * The same of several series at once: lots that are packed over New Year are numbered in both years, or not at all. The
 * numbers come while `work` reads what it needs.
 */
export function takeFromAll<Result>(wanted: readonly (LotSeries & Numbers)[], work: FromAll<Result>): Promise<Result> {
  const ids = wanted.map(counterId)
  const mine = Promise.all(ids.map((id) => turns.get(id) ?? Promise.resolve())).then(() => takeTurn(wanted, work))
  const over = mine.catch(() => {})
  for (const id of ids) turns.set(id, over)
  return mine
}

/** Of the same grade in the same store: whoever takes a number there at the same moment lets this begin again. */
const countersBeside = (series: LotSeries) =>
  factoriesOfStore(series.factory)
    .filter((factory) => series.product && factory !== series.factory)
    .map((factory) => doc(db, LOT_COUNTERS, counterId({ ...series, factory })))

async function takeTurn<Result>(wanted: readonly (LotSeries & Numbers)[], work: FromAll<Result>): Promise<Result> {
  const counters = wanted.map((series) => doc(db, LOT_COUNTERS, counterId(series)))
  for (let attempt = 0; ; attempt++) {
    const run = async (transaction: Transaction) => {
      // The lots that another machine writes with its numbers come after this; then the counter has changed.
      const heldBy = async (counter: DocumentReference) => {
        const stored = (await transaction.get(counter)).data() as LotCounter | undefined
        return (stored?.held ?? []).filter(({ until }) => until > rightNow())
      }
      const [held, heldBeside] = await Promise.all([
        Promise.all(counters.map(heldBy)),
        Promise.all(wanted.map(async (series) => (await Promise.all(countersBeside(series).map(heldBy))).flat())),
      ])
      const numbers = Promise.all(wanted.map(storedLots)).then((known) =>
        wanted.map((series, at) => {
          const highest = Math.max(highestNumber(known[at]!, series), ...held[at]!.map(({ to }) => to))
          const others = heldBeside[at]!.map(({ from, to }) => ({
            id: '',
            batchNM: String(from),
            toBatchNM: String(to),
          }))
          const taken = [...takenBeside(known[at]!, series), ...others]
          return firstFree(taken, Math.max(highest + 1, series.start ?? 0), series.count)
        }),
      )
      numbers.catch(() => {}) // heard below, unless `work` has failed before
      const done = await work(transaction, numbers)
      const firsts = await numbers
      for (const [at, { factory, year, count, hold }] of wanted.entries()) {
        const next = firsts[at]! + count
        if (hold) held[at]!.push({ from: firsts[at]!, to: next - 1, until: rightNow() + HELD_MS })
        const counter = { factory, year, next, held: held[at], updatedAt: serverTimestamp() }
        transaction.set(counters[at]!, counter, { merge: true })
      }
      return { done }
    }
    // The client itself would wait for seconds before it tries again, with the same old numbers.
    const result = await runTransaction(db, run, { maxAttempts: 1, entered: wanted[0]?.entered }).catch(
      (error: { code?: string }) => {
        if (!CONFLICTS.has(error.code)) throw error
        return undefined
      },
    )
    if (result) return result.done
    if (attempt > 40) throw new Error('Nhiều máy đang lấy số lô cùng lúc. Hãy thử lại.')
    await new Promise((done) => setTimeout(done, Math.random() * 200))
  }
}

/** Another machine was faster; "already-exists": with the first lot of a series, as on New Year's Day. */
const CONFLICTS = new Set<unknown>(['aborted', 'failed-precondition', 'already-exists'])

/** A lot that the server knows under this name. Fails when it cannot be asked. */
export async function doubleOf(name: LotName): Promise<FinishedLot | undefined> {
  const { docs } = await getDocsFromServer(query(collection(db, FINISHED_LOTS), where('code', '==', name.code)))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot).find((lot) => isTwin(lot, name))
}

export const reserveLotNumbers = (
  factory: string,
  year: number,
  count: number,
  _maxUsedHint?: number,
  startNum?: number | string,
  product?: string,
  materialSource?: string,
): Promise<number[]> =>
  takeNumbers(
    { factory, year, product, materialSource },
    { count, start: wholeNumber(startNum), hold: true },
    (_, first) => Array.from({ length: count }, (_none, at) => first + at),
  )

/** After a lot got a number that was typed. */
export async function raiseLotCounter(
  factory: string,
  year: number,
  next: number,
  product?: string,
  materialSource?: string,
) {
  const counter = doc(db, LOT_COUNTERS, counterId({ factory, year, product, materialSource }))
  await runTransaction(db, async (transaction) => {
    const stored = Number((await transaction.get(counter)).get('next')) || 0
    if (stored < next) transaction.set(counter, { factory, year, next, updatedAt: serverTimestamp() }, { merge: true })
  })
}
