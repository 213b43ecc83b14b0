// The tanks around the day in view with their trolleys, and what their balance is reckoned from: the dry rubber of the
// blending tanks, the types of bales, the grades, and how much may be lost.
import { redraw } from '#components/screens'
import { BLENDING, OLD_TANKS } from '#records/blending'
import { type LineRecord } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { isBeyond } from '#sanxuat/core/surplus'
import { highestLoss } from '#sanxuat/loss'
import { balesOf, usualBaleType, wholeNumber } from '#sanxuat/bales/core/bales'
import { dryShare, shiftGroups } from '#sanxuat/bales/core/tank-balance'
import { type TankTrolleys, trolleysByTank } from '#sanxuat/bales/core/tank-trolleys'
import { catalogs, loadPackaging } from '#sanxuat/lots/lot-book'
import { type Grade, loadGrades } from '#sanxuat/lots/factory-lots'
import { batches, lineRecords, mesTankData } from '#sanxuat/processing/processing-state'
import { onMESDateChange } from '#sanxuat/processing/day-in-view'
import { db, doc, getDoc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { readNumber, showNumber } from '#utils/numbers'
import { pressedBy } from './trolley-exits'
import { _hoLotWideRecs } from './week-sheets'

// ---- tanks

export const _computeHoThung = (records: readonly LineRecord[] = lineRecords) => trolleysByTank(records)

let last = { records: [] as readonly LineRecord[], tanks: {} as Record<string, TankTrolleys> }
/** A changed sheet is another object: views that are drawn again find the same tanks. */
export function tanksOfWeek(): Record<string, TankTrolleys> {
  const records = _hoLotWideRecs()
  const same = records.length === last.records.length && records.every((record, at) => record === last.records[at])
  if (!same) last = { records, tanks: trolleysByTank(records) }
  return last.tanks
}
export const groupsOf = (tank: TankTrolleys) => shiftGroups(tank, pressedBy)

/** Batches that the page's list does not reach; null for one that does not exist. */
const others = new Map<string, ProductionBatch | null>()
const reading = new Set<string>()

async function _hoLoadMissingBatch(id: string, again = false): Promise<void> {
  if (!id || reading.has(id) || (others.has(id) && !again)) return
  reading.add(id)
  try {
    const found = await getDoc(doc(db, PRODUCTION_BATCHES, id))
    others.set(id, found.exists() ? ({ ...found.data(), id } as ProductionBatch) : null)
    redraw()
  } catch (error) {
    console.warn('[hoBal] tra hồ thiếu lỗi:', (error as Error).message)
  } finally {
    reading.delete(id)
  }
}

/** Null for one that was deleted; undefined while it is being read. */
export function tankOf(id: string): ProductionBatch | null | undefined {
  const listed = batches.find((batch) => batch.id === id)
  if (listed) return listed
  const other = others.get(id)
  if (other === undefined) void _hoLoadMissingBatch(id)
  return other?.deletedAt ? null : other
}

/** The page's list follows its own writes; a batch beside it is read again. */
export const tankChanged = (id: string) => (others.has(id) ? _hoLoadMissingBatch(id, true) : undefined)

export const tankName = ({ id, batchNo }: Pick<ProductionBatch, 'id' | 'batchNo'>) => batchNo || `#${id.slice(0, 6)}`

// ---- dry rubber of the blending tanks

const weights = new Map<string, number>()
const weighing = new Set<string>()
onChanged('tanks', () => weights.clear())
type Weighed = { inputDryKg?: unknown; totalDryWeight?: unknown } | undefined
const dryOf = (tank: Weighed) => readNumber(tank?.inputDryKg ?? tank?.totalDryWeight) ?? 0

async function _hoLoadTankDry(id: string): Promise<void> {
  if (!id || weights.has(id) || weighing.has(id)) return
  weighing.add(id)
  try {
    let tank = modules.EudrBlending?.getById(id) as Weighed
    for (const name of [BLENDING, OLD_TANKS]) tank ??= (await getDoc(doc(db, name, id))).data()
    weights.set(id, dryOf(tank))
    if (weights.get(id)) redraw()
  } catch (error) {
    console.warn('[hoDry] tra quy khô hồ phối liệu lỗi:', (error as Error).message)
  } finally {
    weighing.delete(id)
  }
}

/** Kilograms; 0 until it is known. */
function _hoTankDry({ sourceTankId }: Pick<ProductionBatch, 'sourceTankId'>): number {
  if (!sourceTankId) return 0
  const today = mesTankData.find(({ id }) => id === sourceTankId)
  if (today) return readNumber(today.totalDryWeight) ?? 0
  if (!weights.has(sourceTankId)) void _hoLoadTankDry(sourceTankId)
  return weights.get(sourceTankId) ?? 0
}

export const _hoQuyKhoInfo = (batch: ProductionBatch, chosen: Record<number, boolean | undefined>) =>
  dryShare(batch, chosen, _hoTankDry(batch))

// ---- settings

export const _hoBalCfg = {
  /** False until all was read; what is missing is asked for at the next opening. */
  loaded: false,
  get baleTypes() {
    return catalogs.baleTypes.filter((type) => (type.status ?? 'active') === 'active' && !('deletedAt' in type))
  },
  grades: [] as readonly Grade[],
  /** Percent. */
  haoHutMax: 5,
}

export async function _loadHoBalCfg(): Promise<void> {
  if (_hoBalCfg.loaded) return
  const [types, grades, loss] = await Promise.allSettled([loadPackaging(), loadGrades(), highestLoss()])
  if (grades.status === 'fulfilled') _hoBalCfg.grades = grades.value
  if (loss.status === 'fulfilled') _hoBalCfg.haoHutMax = loss.value
  _hoBalCfg.loaded = types.status === 'fulfilled' && loss.status === 'fulfilled' && _hoBalCfg.grades.length > 0
  redraw()
}

export const _defaultBT = usualBaleType

export const _baleWeightOf = (id: string | undefined) =>
  readNumber(catalogs.baleTypes.find((type) => type.id === id)?.baleWeight) ?? 0

/** Kilograms of all that was pressed. */
export function pressedWeight({ baleTypeId, hoBanhExtra = [], ...batch }: ProductionBatch) {
  const own = baleTypeId || _defaultBT(_hoBalCfg.baleTypes)?.id
  return hoBanhExtra.reduce(
    (sum, { count, baleTypeId: type }) => sum + wholeNumber(count) * _baleWeightOf(type || own),
    balesOf(batch) * _baleWeightOf(own),
  )
}

/** Why somebody is asked whether so many bales came out of it; nothing where they can. */
export const tooHeavy = (pressed: number, dry: number) =>
  isBeyond(pressed, dry, _hoBalCfg.haoHutMax)
    ? [`Thành phẩm ${showNumber(pressed, 0)} kg, mà quy khô chỉ có ${showNumber(dry, 0)} kg`]
    : []
export function tooManyBales(batch: ProductionBatch) {
  const { hoDry, rawAll } = _hoQuyKhoInfo(batch, {})
  return tooHeavy(pressedWeight(batch), hoDry || rawAll)
}

// ---- other days

/** The tank board goes with it. */
export const _hoGoToDay = (day: string) => (day ? onMESDateChange(day) : undefined)

const names = {
  _computeHoThung,
  _hoLoadMissingBatch,
  _hoLoadTankDry,
  _hoTankDry,
  _hoQuyKhoInfo,
  _hoBalCfg,
  _loadHoBalCfg,
  _defaultBT,
  _baleWeightOf,
  _hoGoToDay,
}
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
