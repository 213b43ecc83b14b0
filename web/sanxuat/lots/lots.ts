// Packing bales into finished lots: unfinished ones are filled up, new ones begun, all in one transaction.
import { FINISHED_LOTS, type FinishedLot, type PackedTrolley } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import type { PackingType } from '#records/packaging'
import { collection, db, doc, serverTimestamp, type Transaction } from '#utils/db'
import { thisMoment, today } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { round } from '#utils/numbers'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { capacityOf, isTestedAsIs, lotBales, lotCode, makeLotCode, mayGrow } from './core/finished-lots'
import { balesBySource } from '#sanxuat/compartments/core/coagulum-balance'
import { filledUp, joined } from './core/top-up'
import {
  dryWeights,
  packageCells,
  packInOrder,
  type PackedPart,
  planLots,
  type PlannedLots,
  slotDay,
  slotOfNew,
  slotOfTopUp,
  type TrolleyBales,
} from './core/lot-planner'
import {
  nextLotNumber,
  baleTypeOf,
  bookRead,
  catalogs,
  doubleOf,
  farNumber,
  loadLots,
  loadWarehouses,
  lots,
  showStored,
  suffixOf,
  takeFromAll,
} from './lot-book'
import { checkTanks, type TankBales } from './bales-of-tanks'
import { sheetOfWeek } from '#sanxuat/bales/week-sheets'
import { batches, lineRecords } from '#sanxuat/processing/processing-state'
import { EudrBales } from '#eudr/lots/bales'
import {
  originOfBatches,
  type LotOrigin,
  originOfRecords,
  ownerFields,
  type ReadDocuments,
  recordsOf,
} from './rubber-source'

export interface PlanOptions {
  baleTypeId: string
  soBanh: number | string
  product?: string
  materialSource?: string
  productionLine?: string
  untraced?: boolean
  topUpMode?: string
  startNum?: number | string | null
  trolleys?: readonly TrolleyBales[]
  /** Production day of its bales. */
  dayOfTrolley?: Record<string, string | undefined>
  /** Production day of bales whose trolley does not tell; today without one. */
  day?: string
}

/** New lots are numbered one after the other, as if they were of one year. A partner's rubber fills up no lot of others. */
const planInOrder = (options: PlanOptions, owner?: string): PlannedLots =>
  planLots(owner === undefined ? lots : lots.filter(({ tollPartnerId }) => (tollPartnerId ?? '') === owner), {
    ...options,
    baleType: baleTypeOf(options.baleTypeId),
    factory: modules.currentFactory ?? '',
    firstNumber: wholeNumber(options.startNum) || 1,
    suffix: suffixOf(options.materialSource),
  })

const yearOf = (day: string) => Number(day.slice(0, 4))

/** The year in which each new lot is numbered. Numbers begin again each year: bales of New Year's Eve belong to the old one. */
function yearsOfNew(plan: PlannedLots, { trolleys = [], dayOfTrolley = {}, day = today() }: PlanOptions) {
  const packed = packInOrder(plan, trolleys)
  return plan.newLots.map(({ nm }) => yearOf(slotDay(packed.get(slotOfNew(nm)) ?? [], dayOfTrolley, day)))
}

/** The lots that would be made. */
export function planAutoLots(options: PlanOptions): PlannedLots {
  const { product, materialSource } = options
  const plan = planInOrder(options)
  const years = yearsOfNew(plan, options)
  const next = new Map<number, number>()
  const newLots = plan.newLots.map(({ bales }, at) => {
    const year = years[at]!
    const typed = next.size ? 0 : wholeNumber(options.startNum)
    const number = next.get(year) ?? (typed || Number(nextLotNumber(product, materialSource, year)))
    next.set(year, number + 1)
    return { nm: String(number), bales, year }
  })
  return { ...plan, newLots }
}

/** What is odd about the first number that is far from the others of its year; '' for none. */
export function oddNumber(options: CreateOptions): string {
  const { rows, product, materialSource, startNum } = options
  const plan = rows ? planOfRows(options, rows) : planInOrder(options)
  const years = yearsOfNew(plan, options)
  const typed = rows ? plan.newLots.map(({ nm }) => Number(nm)) : [wholeNumber(startNum)]
  const found = years.flatMap((year, at) => farNumber(typed[at] ?? 0, product, materialSource, year) || [])
  return found[0] ?? ''
}

/** The last production day of some line records. */
export const lastDayOf = (records: readonly LineRecord[]) =>
  records.map(({ date = '', prodDay }) => prodDay || date).reduce((a, b) => (b > a ? b : a), '') || today()

export const trolleyDryWeights = (record: LineRecord) =>
  dryWeights(record, batches, (id) => sheetOfWeek(id) ?? lineRecords.find((one) => one.id === id))

// ---- making the lots

export interface CreateOptions extends PlanOptions {
  trolleys: TrolleyBales[]
  /** Line records whose trolleys gave the bales. */
  sourceLineRecordIds: string[]
  /** The record of a trolley, where several records gave some. */
  recordOfTrolley?: Record<string, string>
  /** Bales of the whole run by tank, when the caller names the tanks: in the order of the trolleys. */
  hoBanh?: Record<string, number> | readonly TankBales[]
  /** The day on which its number began, where a record has several of them. */
  numberedOn?: Record<string, string>
  /** All bales are of this storage compartment. */
  compartment?: string
  /** Where one press makes lots of several runs. */
  packedAt?: string
  /** Hears what is being done, for whoever waits on a slow line. */
  tell?: (step: string) => void
  /** Asked within the transaction that writes the lots, before its writes; what it throws stops the run. */
  check?: (transaction: Transaction) => Promise<void>
  /** What the person chose, as `runTransaction` takes it. */
  entered?: object
  wrapTypeId?: string
  palletTypeId?: string
  warehouseId?: string
  /** Into which lots the bales go, one after the other, in place of a plan: unfinished lots first. */
  rows?: readonly LotRow[]
}
export interface LotRow {
  /** An unfinished lot; else `nm` is the number of a new one. */
  lot?: string
  nm?: string
  bales: number
  wrapTypeId?: string
  palletTypeId?: string
}

const typed = (kind: 'wrap' | 'pallet', list: readonly PackingType[], id: string | undefined) =>
  id ? { [`${kind}TypeId`]: id, [`${kind}TypeName`]: list.find((one) => one.id === id)?.name ?? '' } : {}

const tanksOf = ({ hoBanh }: CreateOptions): readonly TankBales[] =>
  Array.isArray(hoBanh) ? (hoBanh as readonly TankBales[]) : Object.entries(hoBanh ?? {})

/** Shares the bales of the run's tanks over its lots: each bale is counted once. */
function tankShares(options: CreateOptions, sizes: readonly number[]) {
  const left = tanksOf(options).map(([tank, bales]) => ({ tank, bales }))
  return sizes.map((size) => {
    const share: Record<string, number> = {}
    for (const one of left) {
      const taken = Math.min(one.bales, size)
      if (taken > 0) share[one.tank] = (share[one.tank] ?? 0) + taken
      one.bales -= taken
      size -= taken
    }
    return share
  })
}

/** The plan that the rows stand for. A lot that cannot take its bales any more stops the run. */
function planOfRows(options: CreateOptions, rows: readonly LotRow[]): PlannedLots {
  const {
    lot: cap,
    perPackage: perPkg,
    packages: pkgPerLot,
    baleWeight: bw,
  } = capacityOf(baleTypeOf(options.baleTypeId))
  const topUps = rows.flatMap(({ lot: id, bales }) => {
    if (!id) return []
    const lot = lots.find((one) => one.id === id)
    const cur = (lot && lotBales(lot)) ?? 0
    if (!lot || !mayGrow(lot, cap) || cur + bales > cap)
      throw new Error(`Lô ${lot ? lotCode(lot) : id} không còn nhận được ${bales} bành. Xem lại rồi chốt lại.`)
    return [{ lot, cur, add: bales, newBales: cur + bales }]
  })
  const newLots = rows.flatMap(({ lot, nm = '', bales }) => {
    if (!lot && cap && bales > cap) throw new Error(`Lô ${nm} chỉ chứa ${cap} bành.`)
    return lot ? [] : [{ nm, bales }]
  })
  const total = rows.reduce((sum, { bales }) => sum + bales, 0)
  return { topUps, newLots, cap, perPkg, pkgPerLot, bw, total, suffix: suffixOf(options.materialSource) }
}

interface Slot {
  lot?: FinishedLot
  bales: number
  parts: PackedPart[]
  origin: LotOrigin
  day: string
  tanks: Record<string, number>
  /** Where the run has rows. */
  row?: LotRow
}

/** Somebody else filled or deleted lots that were to be filled up: plan again with what is there now. */
class Moved extends Error {
  constructor(readonly now: ReadonlyMap<string, FinishedLot | undefined>) {
    super('Lô đang được máy khác đóng thêm. Hãy thử lại.')
  }
}

/**
 * Creates and fills up the lots of a plan, with their packages: all of them or none, and never above a lot's capacity, also when two machines
 * do so at the same moment. Answers the lots as they are then.
 */
export async function createAutoLots(wanted: CreateOptions): Promise<FinishedLot[]> {
  const options = { ...wanted, packedAt: wanted.packedAt ?? thisMoment().toISOString() }
  const tell = options.tell ?? (() => {})
  if (!bookRead) await loadLots()
  const factory = modules.currentFactory ?? ''
  const { rows } = options
  const reads: ReadDocuments = new Map()
  const ofTanks = originOfBatches(
    tanksOf(options).map(([tank]) => tank),
    reads,
  )
  ofTanks.catch(() => {}) // asked for again below
  const records = await recordsOf(options.sourceLineRecordIds)
  const whole = lastDayOf(records)
  const ofRun = await originOfRecords(records, reads)
  const store = options.warehouseId ? (await loadWarehouses()).find(({ id }) => id === options.warehouseId) : undefined

  /** Many lots of a run are of the same tanks. */
  const origins = new Map<string, Promise<LotOrigin>>()
  async function originOf(tanks: readonly string[]): Promise<LotOrigin> {
    const key = tanks.join('|')
    const origin = tanks.length ? (origins.get(key) ?? originOfBatches(tanks, reads)) : Promise.resolve(ofRun)
    origins.set(key, origin)
    return { ...(await origin), grade: options.product || ofRun.grade }
  }

  for (let attempt = 0; ; attempt++) {
    if (attempt) reads.clear()
    origins.clear()
    const plan = rows ? planOfRows(options, rows) : planInOrder(options, ofRun.tollPartnerId)
    if (!plan.total) throw new Error('Chưa có số bành để tạo lô')
    const isChosen = !rows && options.topUpMode && !['auto', 'none'].includes(options.topUpMode)
    if (isChosen && !plan.topUps.length)
      throw new Error('Lô dở đã chọn vừa được đóng đầy, xuất hoặc xóa trên máy khác. Xem lại rồi làm lại.')
    const count = `${plan.topUps.length + plan.newLots.length} lô`
    tell(`Đang tạo ${count}: đọc nguồn mủ…`)
    const packed = packInOrder(plan, options.trolleys)
    const sizes = [...plan.topUps.map(({ add }) => add), ...plan.newLots.map(({ bales }) => bales)]
    const tanks = tankShares(options, sizes)
    const slot = async (key: string, bales: number, at: number, lot?: FinishedLot): Promise<Slot> => {
      const parts = packed.get(key) ?? []
      const day = slotDay(parts, options.dayOfTrolley ?? {}, whole)
      const held = options.compartment ? { [options.compartment]: bales } : tanks[at]!
      return { lot, bales, parts, origin: await originOf(Object.keys(tanks[at]!)), day, tanks: held, row: rows?.[at] }
    }
    const filled = await Promise.all(plan.topUps.map(({ lot, add }, at) => slot(slotOfTopUp(lot.id), add, at, lot)))
    const fresh = await Promise.all(
      plan.newLots.map(({ nm, bales }, at) => slot(slotOfNew(nm), bales, plan.topUps.length + at)),
    )
    // Also the years of trolleys whose lots are numbered in another one: two machines may reach for the same bales.
    const pressed = Object.values(options.dayOfTrolley ?? {}).flatMap((day) => day ?? [])
    const years = joined(
      [...fresh, ...filled].map(({ day }) => yearOf(day)),
      pressed.map(yearOf),
    )
    const ofYear = (year: number) => fresh.filter(({ day }) => yearOf(day) === year)

    const write = async (transaction: Transaction, numbers: Promise<readonly number[]>) => {
      const reading = Promise.all(filled.map(({ lot }) => transaction.get(doc(db, FINISHED_LOTS, lot!.id))))
      const checking = checkTanks(transaction, tanksOf(options), options.product)
      checking.catch(() => {}) // heard below
      const now = await reading
      const current = now.map((one) => (one.exists() ? ({ ...one.data(), id: one.id } as FinishedLot) : undefined))
      const isOther = (lot: FinishedLot | undefined, at: number) =>
        !lot || lot.deletedAt || isTestedAsIs(lot) || lotBales(lot) !== lotBales(filled[at]!.lot!)
      if (current.some(isOther)) throw new Moved(new Map(filled.map(({ lot }, at) => [lot!.id, current[at]])))
      const grown = filled.map((one, at) => toppedUp(current[at]!, one, plan, options))
      const written: FinishedLot[] = grown.map((lot, at) => ({ ...current[at]!, ...lot }))
      const repacking = Promise.all(
        written.map((lot, at) => EudrBales.changesFor(lot, { added: packageCells(filled[at]!.parts) })),
      )
      repacking.catch(() => {}) // heard below
      await checking
      await Promise.all(fresh.flatMap(({ row, day }) => (row ? checkNumber(row.nm ?? '', day, plan, options) : [])))
      await options.check?.(transaction)
      const packages = await repacking
      const firsts = await numbers
      tell(`Đang lưu ${count}…`)
      for (const { id, ...fields } of grown)
        transaction.update(doc(db, FINISHED_LOTS, id), { ...fields, updatedAt: serverTimestamp() })
      for (const one of fresh) {
        const place = doc(collection(db, FINISHED_LOTS))
        const year = yearOf(one.day)
        const number = firsts[years.indexOf(year)]! + ofYear(year).indexOf(one)
        const made = newLot(one.row?.nm || number, one, plan, options, factory)
        const lot = store ? { ...made, viTriKho: store.name ?? '' } : made
        const at_ = serverTimestamp()
        transaction.set(place, { ...lot, createdAt: at_, updatedAt: at_ })
        const whole = { ...lot, id: place.id }
        written.push(whole)
        packages.push(await EudrBales.changesFor(whole, { added: packageCells(one.parts), isNew: true }))
      }
      return { written, logPackages: FirestoreService.within(transaction, packages.flat()) }
    }
    const { product, materialSource, entered } = options
    const wanted = years.map((year) => {
      const start = fresh[0] && yearOf(fresh[0].day) === year ? wholeNumber(options.startNum) : 0
      return { factory, year, product, materialSource, count: ofYear(year).length, start, entered }
    })
    try {
      tell(`Đang tạo ${count}: lấy số lô…`)
      const { written, logPackages } = await takeFromAll(wanted, write)
      showStored(written)
      logPackages()
      return written
    } catch (error) {
      if (!(error instanceof Moved) || attempt > 20) throw error
      for (const [id, now] of error.now) {
        const place = lots.findIndex((lot) => lot.id === id)
        if (place >= 0) lots.splice(place, 1, ...(now ? [now] : []))
      }
    }
  }
}

const packedBy = ({ parts, day }: Slot, options: CreateOptions): PackedTrolley[] =>
  joined(parts.map(({ trolleyNo }) => trolleyNo)).map((trolleyNo) => ({
    recId: options.recordOfTrolley?.[trolleyNo] ?? options.sourceLineRecordIds[0] ?? '',
    trolleyNo: trolleyNo.split('~')[0]!, // "73~0213" within a run
    date: options.numberedOn?.[trolleyNo] ?? options.dayOfTrolley?.[trolleyNo] ?? day,
    packedAt: options.packedAt,
  }))

const recordsBy = (slot: Slot, options: CreateOptions) =>
  options.recordOfTrolley
    ? joined(packedBy(slot, options).map(({ recId }) => recId)).filter(Boolean)
    : options.sourceLineRecordIds

async function checkNumber(nm: string, day: string, { suffix }: PlannedLots, options: CreateOptions) {
  const { product, materialSource } = options
  const year = Number(day.slice(0, 4))
  const code = makeLotCode(nm, nm, suffix)
  if (await doubleOf({ code, year, factory: modules.currentFactory ?? '', product, materialSource }))
    throw new Error(`Lô "${code}" đã tồn tại trong năm ${year}. Đổi số khác.`)
}

function newLot(number: number | string, slot: Slot, plan: PlannedLots, options: CreateOptions, factory: string) {
  const { bales, day, origin, tanks, row } = slot
  const code = makeLotCode(number, number, plan.suffix)
  const weight = round(bales * plan.bw, 2)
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

function toppedUp(lot: FinishedLot, slot: Slot, plan: PlannedLots, options: CreateOptions) {
  const { bales, day, origin, tanks, row } = slot
  const hoBanh = { ...(options.compartment ? balesBySource(lot) : lot.hoBanh) }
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
