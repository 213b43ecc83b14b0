// Packing bales into finished lots: unfinished ones are filled up, new ones begun, all in one transaction.
import { FINISHED_LOTS, type FinishedLot, type PackedTrolley } from '#records/finished-lots'
import type { PackingType } from '#records/packaging'
import { collection, db, doc, serverTimestamp, type Transaction } from '#utils/db'
import { thisMoment } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { round } from '#utils/numbers'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { isTestedAsIs, lotBales, makeLotCode } from './core/finished-lots'
import { balesBySource } from '#sanxuat/compartments/core/coagulum-balance'
import { filledUp, joined } from './core/top-up'
import {
  packageCells,
  packInOrder,
  type PackedPart,
  type PlannedLots,
  slotDay,
  slotOfNew,
  slotOfTopUp,
} from './core/lot-planner'
import {
  baleTypeOf,
  bookRead,
  catalogs,
  doubleOf,
  loadLots,
  loadWarehouses,
  lots,
  showStored,
  takeFromAll,
} from './lot-book'
import { checkTanks, type TankBales } from './bales-of-tanks'
import { EudrBales } from '#eudr/lots/bales'
import {
  originOfBatches,
  type LotOrigin,
  originOfRecords,
  ownerFields,
  type ReadDocuments,
  recordsOf,
} from './rubber-source'
import { type CreateOptions, lastDayOf, type LotRow, planInOrder, planOfRows, yearOf } from './lots'

/**
 * An absent id gives no fields at all, so spreading the result leaves a type that is already
 * stored untouched. An id that the catalog does not know still gives both fields, with an empty
 * name.
 */
const typed = (kind: 'wrap' | 'pallet', list: readonly PackingType[], id: string | undefined) =>
  id ? { [`${kind}TypeId`]: id, [`${kind}TypeName`]: list.find((one) => one.id === id)?.name ?? '' } : {}

/**
 * The tanks come either as [tank, bales] pairs or as an object. Their order matters, because
 * `tankShares` empties them one after another; pairs keep the order given, while an object lists
 * integer-like keys first, in ascending order.
 */
const tanksOf = ({ hoBanh }: CreateOptions): readonly TankBales[] =>
  Array.isArray(hoBanh) ? (hoBanh as readonly TankBales[]) : Object.entries(hoBanh ?? {})

/** Shares the bales of the run's tanks over its lots: each bale is counted once. */
function tankShares(options: CreateOptions, sizes: readonly number[]) {
  // Copies, because they are counted down below, while the options must stay whole for another
  // attempt at the same run.
  const left = tanksOf(options).map(([tank, bales]) => ({ tank, bales }))
  return sizes.map((size) => {
    const share: Record<string, number> = {}
    for (const one of left) {
      // Tanks A 30 and B 50 over two lots of 40: the first takes A 30 and B 10, the second B 40.
      // Lots that come after the tanks are empty get an empty share.
      const taken = Math.min(one.bales, size)
      // Tanks that give nothing get no key, because `runOf` takes the keys of a share as the tanks
      // the lot comes from.
      if (taken > 0) share[one.tank] = (share[one.tank] ?? 0) + taken
      one.bales -= taken
      size -= taken
    }
    return share
  })
}

interface Slot {
  /**
   * Set only for a lot that is filled up; a new one has no document yet.
   */
  lot?: FinishedLot
  /**
   * What this run puts in, not what a filled-up lot holds in the end.
   */
  bales: number
  parts: PackedPart[]
  origin: LotOrigin
  /**
   * Starts with the four digits of the year, which `newLot` cuts off for the lot and `checkNumber`
   * for its lookup.
   */
  day: string
  /**
   * Bales by tank, or all of them under the compartment when the options name one.
   */
  tanks: Record<string, number>
  /** Where the run has rows. */
  row?: LotRow
}
type Sources = Awaited<ReturnType<typeof readSources>>
/** The lots that one press makes and fills up. */
interface Run {
  options: CreateOptions
  plan: PlannedLots
  sources: Sources
  /**
   * In the order of `plan.topUps`: `readFilled` and `writeLots` match stored lots to these slots
   * by index.
   */
  filled: Slot[]
  fresh: Slot[]
  /** In which lots are numbered, and those of all trolleys: two machines may reach for the same bales. */
  years: number[]
}
/**
 * Keeps the order of the run, so a lot's place in the result is its distance from the first number
 * of that year.
 */
const freshOf = ({ fresh }: Run, year: number) => fresh.filter(({ day }) => yearOf(day) === year)

/** Why there is nothing to make; '' when there is. */
function problemOf({ total, topUps }: PlannedLots, { rows, topUpMode }: CreateOptions) {
  if (!total) return 'Chưa có số bành để tạo lô'
  // Only a lot picked by hand can go missing this way. With 'auto', 'none' or rows, a plan without
  // top-ups is a normal one.
  const isChosen = !rows && topUpMode && !['auto', 'none'].includes(topUpMode)
  return isChosen && !topUps.length
    ? 'Lô dở đã chọn vừa được đóng đầy, xuất hoặc xóa trên máy khác. Xem lại rồi làm lại.'
    : ''
}

/** Where the rubber of the run comes from, and where its lots go. */
async function readSources(options: CreateOptions) {
  const { sourceLineRecordIds, warehouseId } = options
  const factory = modules.currentFactory ?? ''
  const reads: ReadDocuments = new Map()
  const tanks = tanksOf(options).map(([tank]) => tank)
  // Not awaited, so that it runs while the records are being read; the empty catch keeps a failure
  // from becoming an unhandled rejection.
  originOfBatches(tanks, reads).catch(() => {}) // asked for again by `originOf`
  const records = await recordsOf(sourceLineRecordIds)
  const ofRun = await originOfRecords(records, reads)
  /** Many lots of a run are of the same tanks. */
  const origins = new Map<string, Promise<LotOrigin>>()
  // The list is loaded only when a warehouse is chosen. An unknown id gives undefined, and
  // `newLot` then leaves `viTriKho` out.
  const warehouse = warehouseId ? (await loadWarehouses()).find(({ id }) => id === warehouseId) : undefined
  return {
    factory,
    warehouse,
    lastDay: lastDayOf(records),
    owner: ofRun.tollPartnerId,
    async originOf(tanks: readonly string[]): Promise<LotOrigin> {
      const key = tanks.join('|')
      // A lot without tanks takes the origin of the run's records. The promise is kept rather than
      // its result, so lots built side by side in `runOf` share one request.
      const origin = tanks.length ? (origins.get(key) ?? originOfBatches(tanks, reads)) : Promise.resolve(ofRun)
      origins.set(key, origin)
      // A new object for each lot, so the shared origin stays as it was read. A chosen product
      // replaces the grade of the records, also for lots with tanks.
      return { ...(await origin), grade: options.product || ofRun.grade }
    },
    // Called before a run is planned again, so the tanks are read anew. The records and their
    // origin stay as first read.
    forget() {
      reads.clear()
      origins.clear()
    },
  }
}

/** Each lot of the plan with its trolleys, its tanks and their gardens. */
async function runOf(plan: PlannedLots, options: CreateOptions, sources: Sources): Promise<Run> {
  const { compartment, dayOfTrolley = {}, rows } = options
  const packed = packInOrder(plan, options.trolleys)
  // Top-ups first, then new lots. `tanks` and `rows` are indexed in the same order, which is why
  // new lots are looked up at `filled.length + at`: after two top-ups the first new lot is at 2.
  const sizes = [...plan.topUps.map(({ add }) => add), ...plan.newLots.map(({ bales }) => bales)]
  const tanks = tankShares(options, sizes)
  const slot = async (key: string, at: number, lot?: FinishedLot): Promise<Slot> => {
    const [bales, parts] = [sizes[at]!, packed.get(key) ?? []]
    const origin = await sources.originOf(Object.keys(tanks[at]!))
    // A compartment changes only what the lot records as its source; the origin above still comes
    // from the tanks.
    const held = compartment ? { [compartment]: bales } : tanks[at]!
    return {
      lot,
      bales,
      parts,
      origin,
      day: slotDay(parts, dayOfTrolley, sources.lastDay),
      tanks: held,
      row: rows?.[at],
    }
  }
  const filled = await Promise.all(plan.topUps.map(({ lot }, at) => slot(slotOfTopUp(lot.id), at, lot)))
  const fresh = await Promise.all(plan.newLots.map(({ nm }, at) => slot(slotOfNew(nm), filled.length + at)))
  const days = [...fresh, ...filled].map(({ day }) => day)
  // Days of all trolleys count, also of those that end up in no lot here; a trolley without a day
  // drops out.
  const pressed = Object.values(dayOfTrolley).flatMap((day) => day ?? [])
  return { options, plan, sources, filled, fresh, years: joined([...days, ...pressed].map(yearOf)) }
}

/** Somebody else filled or deleted lots that were to be filled up: plan again with what is there now. */
class Moved extends Error {
  constructor(readonly now: ReadonlyMap<string, FinishedLot | undefined>) {
    super('Lô đang được máy khác đóng thêm. Hãy thử lại.')
  }
}

/** The lots that are filled up, as they are stored. */
async function readFilled(transaction: Transaction, { filled }: Run) {
  // Read through the transaction, so a lot that changes before the commit makes Firestore run the
  // callback again instead of overwriting the other machine's bales.
  const now = await Promise.all(filled.map(({ lot }) => transaction.get(doc(db, FINISHED_LOTS, lot!.id))))
  const current = now.map((one) => (one.exists() ? ({ ...one.data(), id: one.id } as FinishedLot) : undefined))
  // The plan holds only for the bale count it was made with. A lot planned at 60 bales and found
  // with 70 has less room, and its added bales would start elsewhere in its packages.
  const isOther = (lot: FinishedLot | undefined, at: number) =>
    !lot || lot.deletedAt || isTestedAsIs(lot) || lotBales(lot) !== lotBales(filled[at]!.lot!)
  // One changed lot stops the whole run. The error carries all lots just read, so the caller can
  // renew its book in one go.
  if (current.some(isOther)) throw new Moved(new Map(filled.map(({ lot }, at) => [lot!.id, current[at]])))
  return current as FinishedLot[]
}

/** Within the transaction that takes their numbers. */
async function writeLots(transaction: Transaction, numbers: Promise<readonly number[]>, run: Run) {
  const { options, plan, filled, fresh, years } = run
  const reading = readFilled(transaction, run)
  const checking = checkTanks(transaction, tanksOf(options), options.product)
  checking.catch(() => {}) // heard below
  // Awaited before the tank check, so that a lot changed elsewhere surfaces as `Moved` and leads
  // to a new plan, even if the check fails as well.
  const current = await reading
  // `grown` has just the fields to update; `written` lays them over the stored lot, because the
  // packages and the lot book need it whole.
  const grown = filled.map((one, at) => toppedUp(current[at]!, one, plan, options))
  const written: FinishedLot[] = grown.map((lot, at) => ({ ...current[at]!, ...lot }))
  const repacking = Promise.all(
    written.map((lot, at) => EudrBales.changesFor(lot, { added: packageCells(filled[at]!.parts) })),
  )
  repacking.catch(() => {}) // heard below
  await checking
  // A number that comes with a row is not drawn from the series, so it is looked up before
  // anything is written.
  await Promise.all(fresh.flatMap(({ row, day }) => (row ? checkNumber(row.nm ?? '', day, plan, options) : [])))
  // Runs before the first write of a lot; an error here ends the transaction with nothing stored.
  await options.check?.(transaction)
  const packages = await repacking
  // One first number for each entry of `years`, in that order.
  const firsts = await numbers
  options.tell?.(`Đang lưu ${countOf(plan)}…`)
  const at = serverTimestamp()
  // The id names the document and is kept out of its fields.
  for (const { id, ...fields } of grown) transaction.update(doc(db, FINISHED_LOTS, id), { ...fields, updatedAt: at })
  for (const one of fresh) {
    // Gives the document its id without writing it, so that the packages below can already refer
    // to the lot.
    const place = doc(collection(db, FINISHED_LOTS))
    const year = yearOf(one.day)
    // With years [2023, 2024] and first numbers [310, 1], the third new lot of 2024 gets 1 + 2 =
    // 3.
    const number = firsts[years.indexOf(year)]! + freshOf(run, year).indexOf(one)
    // A row's own number wins, but its place in the series still counts: with 121 as first number
    // and the second lot named "500", the third becomes 123.
    const lot = newLot(one.row?.nm || number, one, run)
    transaction.set(place, { ...lot, createdAt: at, updatedAt: at })
    // Goes without the timestamps, which are mere placeholders until the server fills them in.
    const whole = { ...lot, id: place.id }
    written.push(whole)
    packages.push(await EudrBales.changesFor(whole, { added: packageCells(one.parts), isNew: true }))
  }
  // `logPackages` is handed back instead of called, because the transaction may run this function
  // more than once before it commits.
  return { written, logPackages: FirestoreService.within(transaction, packages.flat()) }
}

/** The numbers that the run takes. */
function seriesOf(run: Run) {
  const { product, materialSource, entered, startNum } = run.options
  const { factory } = run.sources
  const [first] = run.fresh
  // A year without new lots is listed too, with a count of 0. The typed start number applies only
  // to the year of the first new lot: 121 typed for a run over New Year leaves the other year at
  // 0.
  return run.years.map((year) => {
    const start = first && yearOf(first.day) === year ? wholeNumber(startNum) : 0
    return { factory, year, product, materialSource, count: freshOf(run, year).length, start, entered }
  })
}

const countOf = ({ topUps, newLots }: PlannedLots) => `${topUps.length + newLots.length} lô`

/**
 * Creates and fills up the lots of a plan, with their packages: all of them or none, and never above a lot's capacity, also when two machines
 * do so at the same moment. Answers the lots as they are then.
 */
export async function createAutoLots(wanted: CreateOptions): Promise<FinishedLot[]> {
  // Fixed once, so that the trolleys carry the same moment however often the run is planned again.
  const options = { ...wanted, packedAt: wanted.packedAt ?? thisMoment().toISOString() }
  const { rows, tell } = options
  if (!bookRead) await loadLots()
  const sources = await readSources(options)
  for (let attempt = 0; ; attempt++) {
    // Made inside the loop, because after `Moved` the lot book holds other bale counts than
    // before.
    const plan = rows ? planOfRows(options, rows) : planInOrder(options, sources.owner)
    const problem = problemOf(plan, options)
    if (problem) throw new Error(problem)
    tell?.(`Đang tạo ${countOf(plan)}: đọc nguồn mủ…`)
    const run = await runOf(plan, options, sources)
    tell?.(`Đang tạo ${countOf(plan)}: lấy số lô…`)
    try {
      const { written, logPackages } = await takeFromAll(seriesOf(run), (transaction, numbers) =>
        writeLots(transaction, numbers, run),
      )
      // Only after the commit, so the book on screen does not show lots of a run that failed.
      showStored(written)
      logPackages()
      return written
    } catch (error) {
      // Any other error ends the run at once. Attempts 0 to 20 may be repeated; if the next one
      // meets a changed lot too, the error reaches the caller.
      if (!(error instanceof Moved) || attempt > 20) throw error
      for (const [id, now] of error.now) {
        const place = lots.findIndex((lot) => lot.id === id)
        // Changed in place, because the array is shared with the lot book. A lot whose document is
        // gone is taken out; one not found is skipped, since splicing at -1 would hit the last
        // lot.
        if (place >= 0) lots.splice(place, 1, ...(now ? [now] : []))
      }
      sources.forget()
    }
  }
}

/**
 * Lookups use the whole key, the stored number only the part before "~": "73~0213" finds its
 * record and day under that key and is kept as "73". Without a record of its own a trolley gets
 * the first one of the run, and without a day that of the lot.
 */
const packedBy = ({ parts, day }: Slot, options: CreateOptions): PackedTrolley[] =>
  joined(parts.map(({ trolleyNo }) => trolleyNo)).map((trolleyNo) => ({
    recId: options.recordOfTrolley?.[trolleyNo] ?? options.sourceLineRecordIds[0] ?? '',
    trolleyNo: trolleyNo.split('~')[0]!, // "73~0213" within a run
    date: options.numberedOn?.[trolleyNo] ?? options.dayOfTrolley?.[trolleyNo] ?? day,
    packedAt: options.packedAt,
  }))

/**
 * When each trolley's record is known, a lot refers only to the records of its own trolleys,
 * without empty ids; otherwise to all records of the run.
 */
const recordsBy = (slot: Slot, options: CreateOptions) =>
  options.recordOfTrolley
    ? joined(packedBy(slot, options).map(({ recId }) => recId)).filter(Boolean)
    : options.sourceLineRecordIds

/**
 * The year comes from the lot's day, so the same number may return in another year.
 */
async function checkNumber(nm: string, day: string, { suffix }: PlannedLots, options: CreateOptions) {
  const { product, materialSource } = options
  const year = Number(day.slice(0, 4))
  const code = makeLotCode(nm, nm, suffix)
  if (await doubleOf({ code, year, factory: modules.currentFactory ?? '', product, materialSource }))
    throw new Error(`Lô "${code}" đã tồn tại trong năm ${year}. Đổi số khác.`)
}

function newLot(number: number | string, slot: Slot, { plan, options, sources }: Run) {
  const { factory, warehouse } = sources
  const { bales, day, origin, tanks, row } = slot
  const code = makeLotCode(number, number, plan.suffix)
  // From the planned weight of one bale, not from a weighing: 72 bales of 33.33 kg give 2399.76.
  const weight = round(bales * plan.bw, 2)
  // Code, bales, weight and day each stand under two names, such as `totalBales` and `soBanh`.
  // Both must get the same value.
  return {
    factory,
    batchNM: String(number),
    code,
    lotCode: code,
    year: Number(day.slice(0, 4)),
    product: options.product || origin.product,
    grade: origin.grade,
    materialSource: options.materialSource || origin.materialSource,
    materialSuffix: plan.suffix,
    productionDate: day,
    packDate: day,
    totalBales: bales,
    soBanh: bales,
    totalWeight: weight,
    weightKg: weight,
    baleTypeId: options.baleTypeId,
    baleTypeName: baleTypeOf(options.baleTypeId)?.name ?? '',
    balesPerPackage: plan.perPkg,
    packagesPerLot: plan.pkgPerLot,
    baleWeight: plan.bw,
    ...typed('wrap', catalogs.wrapTypes, row?.wrapTypeId || options.wrapTypeId),
    ...typed('pallet', catalogs.palletTypes, row?.palletTypeId || options.palletTypeId),
    warehouseId: options.warehouseId ?? '',
    ...(warehouse && { viTriKho: warehouse.name ?? '' }),
    productionLine: options.productionLine ?? '',
    sourceLineRecordIds: recordsBy(slot, options),
    packedTrolleys: packedBy(slot, options),
    ...((options.hoBanh || options.compartment) && { hoBanh: tanks }),
    declaredSource: { plotCodes: origin.plotCodes },
    blendingRefs: origin.blendingRefs,
    coc: origin.coc,
    receptionDate: origin.receptionDate,
    materialType: origin.materialType,
    tracing: origin.tracing,
    ...ownerFields(origin),
    status: 'packed' as const,
    source: 'sanxuat' as const,
    createdBy: me.id,
    updatedBy: me.id,
  }
}

/**
 * `lot` has to be the one read in the transaction: the tanks, records and trolleys it already has
 * are carried over and extended here. Unlike in `newLot`, only the row can change the wrapping and
 * pallet, not the options, so a lot keeps its own otherwise.
 */
function toppedUp(lot: FinishedLot, slot: Slot, plan: PlannedLots, options: CreateOptions) {
  const { bales, day, origin, tanks, row } = slot
  const hoBanh = { ...(options.compartment ? balesBySource(lot) : lot.hoBanh) }
  // Adds to what is there: a stored { A: 40 } with { A: 10, B: 22 } becomes { A: 50, B: 22 }. The
  // copy made above keeps the stored lot unchanged.
  for (const [tank, added] of Object.entries(tanks)) hoBanh[tank] = (hoBanh[tank] ?? 0) + added
  return {
    id: lot.id,
    ...filledUp(lot, { ...origin, bales, day, baleWeight: plan.bw, by: me.id }),
    sourceLineRecordIds: joined(lot.sourceLineRecordIds, recordsBy(slot, options)),
    packedTrolleys: [...(lot.packedTrolleys ?? []), ...packedBy(slot, options)],
    ...((options.hoBanh || options.compartment) && { hoBanh }),
    ...typed('wrap', catalogs.wrapTypes, row?.wrapTypeId),
    ...typed('pallet', catalogs.palletTypes, row?.palletTypeId),
  }
}
