// The finished lots that the page holds, their catalogs, and the numbers of new ones.
import { FINISHED_LOTS, type FinishedLot, LOT_COUNTERS, type LotCounter } from '#records/finished-lots'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { BALE_TYPES, type BaleType, PALLET_TYPES, type PackingType, WRAP_TYPES } from '#records/packaging'
import {
  collection,
  db,
  doc,
  getDoc,
  getDocs,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { instantOf, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { readWhole } from '#utils/whole-collection'
import { wholeNumber } from './core/bales'
import { counterId, highestNumber, type Series } from './core/finished-lots'

/** All lots of all factories, deleted ones included. Refilled, never replaced. */
export const lots: FinishedLot[] = []
export const catalogs = {
  baleTypes: [] as BaleType[],
  wrapTypes: [] as PackingType[],
  palletTypes: [] as PackingType[],
  sources: [] as MaterialSource[],
}
/** False until the lots were read: nothing may be numbered or planned from an empty book. */
export let bookRead = false

export async function loadLots(): Promise<FinishedLot[]> {
  const place = collection(db, FINISHED_LOTS)
  const found = await readWhole(place).catch(async () =>
    (await getDocs(place)).docs.map((one) => ({ id: one.id, data: one.data() })),
  )
  lots.splice(0, lots.length, ...found.map(({ id, data }) => ({ ...(data as object), id })))
  bookRead = true
  return lots
}

let packaging: Promise<void> | undefined
/** Bale, wrapping and pallet types and material sources; read again by the next call after a failure. */
export function loadPackaging(): Promise<void> {
  packaging ??= Promise.all([
    ...([BALE_TYPES, WRAP_TYPES, PALLET_TYPES] as const).map(async (name) => {
      const found = await getDocs(collection(db, name))
      catalogs[name] = found.docs.map((one) => ({ ...one.data(), id: one.id }))
    }),
    getDoc(doc(db, MATERIAL_SOURCES, 'default')).then((found) => {
      catalogs.sources = (found.get('sources') as MaterialSource[] | undefined) ?? []
    }),
  ]).then(
    () => {},
    (error: unknown) => {
      packaging = undefined
      throw error
    },
  )
  return packaging
}

export const baleTypeOf = (id: string | undefined) => catalogs.baleTypes.find((type) => type.id === id)
export const suffixOf = (source: string | undefined) => catalogs.sources.find(({ id }) => id === source)?.suffix ?? ''

// ---- numbers

/** The number that a new lot would take this year, as the book shows it. */
export function _suggestNextNum(product?: string, materialSource?: string): string {
  const series = { factory: modules.currentFactory ?? '', year: Number(today().slice(0, 4)), product, materialSource }
  return String(highestNumber(lots, series) + 1)
}

/** Numbers that were handed out wait so long for their lots to be written. */
const HOLD = 120_000

/** The highest number that the server knows: the page's own copy may be old. */
async function highestStored(series: Series) {
  const { factory, product, materialSource } = series
  const found = await getDocsFromServer(
    query(
      collection(db, FINISHED_LOTS),
      where('factory', '==', factory),
      ...(product ? [where('product', '==', product)] : []),
      ...(materialSource ? [where('materialSource', '==', materialSource)] : []),
    ),
  )
  return highestNumber(
    found.docs.map((one) => ({ ...(one.data() as FinishedLot), id: one.id })),
    series,
  )
}

/**
 * Takes the next numbers of a series within a transaction, after its reads and before its writes are given. `write` gets
 * the first one. Whoever does not write the lots in the same transaction holds the numbers for a while.
 */
export async function takeNumbers<Result>(
  series: Series,
  { count, start = 0, hold = false }: { count: number; start?: number; hold?: boolean },
  work: (transaction: Transaction, first: number) => Promise<Result> | Result,
): Promise<Result> {
  const counter = doc(db, LOT_COUNTERS, counterId(series))
  for (let attempt = 0; ; attempt++) {
    // The lots that another machine writes with its numbers come after this; then the counter has changed.
    const before = (await getDocFromServer(counter)).data() as LotCounter | undefined
    const highest = await highestStored(series)
    const result = await runTransaction(db, async (transaction) => {
      const stored = await transaction.get(counter)
      const now = stored.data() as LotCounter | undefined
      if (stampOf(now) !== stampOf(before)) return undefined
      const held = (now?.held ?? []).filter(({ until }) => until > Date.now())
      const first = Math.max(highest + 1, start, 1, ...held.map(({ to }) => to + 1))
      const done = await work(transaction, first)
      const next = first + count
      if (hold) held.push({ from: first, to: next - 1, until: Date.now() + HOLD })
      const { factory, year } = series
      transaction.set(counter, { factory, year, next, held, updatedAt: serverTimestamp() }, { merge: true })
      return { done }
    })
    if (result) return result.done
    if (attempt > 40) throw new Error('Nhiều máy đang lấy số lô cùng lúc. Hãy thử lại.')
    await new Promise((done) => setTimeout(done, Math.random() * 200))
  }
}

const stampOf = (counter: LotCounter | undefined) =>
  counter ? `${counter.next}/${instantOf(counter.updatedAt)?.getTime()}` : ''

export const _reserveLotNumbers = (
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
export async function _bumpLotCounter(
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
