// The tanks around the day in view with their trolleys, and what their balance is reckoned from: the dry rubber of the
// blending tanks, the types of bales, the grades, and how much may be lost.
import { redraw } from '#components/screens'
import { BLENDING, type BlendingTank, OLD_TANKS } from '#records/blending'
import type { LineRecord } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { isBeyond } from '#sanxuat/core/surplus'
import { highestLoss } from '#sanxuat/loss'
import { balesOf, usualBaleType, wholeNumber } from '#sanxuat/bales/core/bales'
import { dryShare, shiftGroups } from '#sanxuat/bales/core/tank-balance'
import { type TankTrolleys, trolleysByTank } from '#sanxuat/bales/core/tank-trolleys'
import { catalogs, loadPackaging } from '#sanxuat/lots/lot-book'
import { type Grade, loadGrades } from '#sanxuat/lots/factory-lots'
import { sheetsProblem, sheetsRead } from '#sanxuat/processing/day-sheets'
import { batches, lineRecords, mesTankData } from '#sanxuat/processing/processing-state'
import { goToDay } from '#sanxuat/processing/day-in-view'
import { db, doc, getDoc } from '#utils/db'
import { plansFailed } from '#sanxuat/shifts/shift-plans'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { readNumber, showNumber } from '#utils/numbers'
import { pressedBy } from './trolley-exits'
import { weekSheets, weekFailed, weekRead } from './week-sheets'

// ---- tanks

export const trolleysInTanks = (records: readonly LineRecord[] = lineRecords) => trolleysByTank(records)

let last = { records: [] as readonly LineRecord[], tanks: {} as Record<string, TankTrolleys> }
/** A changed sheet is another object: views that are drawn again find the same tanks. */
export function tanksOfWeek(): Record<string, TankTrolleys> {
  const records = weekSheets()
  const same = records.length === last.records.length && records.every((record, at) => record === last.records[at])
  if (!same) last = { records, tanks: trolleysByTank(records) }
  return last.tanks
}
export const shiftGroupsOf = (tank: TankTrolleys) => shiftGroups(tank, pressedBy)

/** Trolleys, days and gardens of a tank rest on the sheets of the days before, the shift plans and the blending tanks. */
export const tanksRead = () =>
  weekRead() && sheetsRead() && !asked.size && !Object.values(tanksOfWeek()).some((tank) => shiftGroupsOf(tank).pending)
export const tanksFailed = () => weekFailed() || !!sheetsProblem() || plansFailed()

/** Batches that the page's list does not reach; null for one that does not exist. */
const others = new Map<string, ProductionBatch | null>()
const reading = new Set<string>()

async function loadBatch(id: string, again = false): Promise<void> {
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
  if (other === undefined) void loadBatch(id)
  return other?.deletedAt ? null : other
}

/** The page's list follows its own writes; a batch beside it is read again. */
export const tankChanged = (id: string) => (others.has(id) ? loadBatch(id, true) : undefined)

export const tankName = ({ id, batchNo }: Pick<ProductionBatch, 'id' | 'batchNo'>) => batchNo || `#${id.slice(0, 6)}`

// ---- the blending tanks that fed them

type Fed = Partial<BlendingTank> & { totalDryWeight?: unknown }
const fed = new Map<string, Fed>()
const asked = new Set<string>()
onChanged('tanks', () => fed.clear())

async function loadDryKgOfTank(id: string): Promise<void> {
  if (!id || fed.has(id) || asked.has(id)) return
  asked.add(id)
  try {
    let tank = modules.EudrBlending?.getById(id) as Fed | undefined
    for (const name of [BLENDING, OLD_TANKS]) tank ??= (await getDoc(doc(db, name, id))).data()
    fed.set(id, tank ?? {})
    redraw()
  } catch (error) {
    console.warn('[hoDry] tra quy khô hồ phối liệu lỗi:', (error as Error).message)
  } finally {
    asked.delete(id)
  }
}

/** Undefined until it is read. */
function fedBy({ sourceTankId }: Pick<ProductionBatch, 'sourceTankId'>): Fed | undefined {
  if (!sourceTankId) return undefined
  if (!fed.has(sourceTankId)) void loadDryKgOfTank(sourceTankId)
  return fed.get(sourceTankId)
}

/** Of some of its latex nobody knows the gardens: what is packed with it cannot be sold to Europe. */
export const isUntraced = (batch: Pick<ProductionBatch, 'sourceTankId'>) => !!fedBy(batch)?.noTrace

/** Kilograms; 0 until it is known. */
function dryKgOfTank({ sourceTankId }: Pick<ProductionBatch, 'sourceTankId'>): number {
  if (!sourceTankId) return 0
  const today = mesTankData.find(({ id }) => id === sourceTankId)
  if (today) return readNumber(today.totalDryWeight) ?? 0
  const tank = fedBy({ sourceTankId })
  return readNumber(tank?.inputDryKg ?? tank?.totalDryWeight) ?? 0
}

export const dryShareOfTank = (batch: ProductionBatch, chosen: Record<number, boolean | undefined>) =>
  dryShare(batch, chosen, dryKgOfTank(batch))

// ---- settings

export const balanceSettings = {
  /** False until all was read; what is missing is asked for at the next opening. */
  loaded: false,
  get baleTypes() {
    return catalogs.baleTypes.filter((type) => (type.status ?? 'active') === 'active' && !('deletedAt' in type))
  },
  grades: [] as readonly Grade[],
  /** Percent. */
  haoHutMax: 5,
}

export async function loadBalanceSettings(): Promise<void> {
  if (balanceSettings.loaded) return
  const [types, grades, loss] = await Promise.allSettled([loadPackaging(), loadGrades(), highestLoss()])
  if (grades.status === 'fulfilled') balanceSettings.grades = grades.value
  if (loss.status === 'fulfilled') balanceSettings.haoHutMax = loss.value
  balanceSettings.loaded =
    types.status === 'fulfilled' && loss.status === 'fulfilled' && balanceSettings.grades.length > 0
  redraw()
}

export const baleWeightOf = (id: string | undefined) =>
  readNumber(catalogs.baleTypes.find((type) => type.id === id)?.baleWeight) ?? 0

/** Kilograms of all that was pressed. */
export function pressedWeight({ baleTypeId, hoBanhExtra = [], ...batch }: ProductionBatch) {
  const own = baleTypeId || usualBaleType(balanceSettings.baleTypes)?.id
  return hoBanhExtra.reduce(
    (sum, { count, baleTypeId: type }) => sum + wholeNumber(count) * baleWeightOf(type || own),
    balesOf(batch) * baleWeightOf(own),
  )
}

/** Why somebody is asked whether so many bales came out of it; nothing where they can. */
export const tooHeavy = (pressed: number, dry: number) =>
  isBeyond(pressed, dry, balanceSettings.haoHutMax)
    ? [`Thành phẩm ${showNumber(pressed, 0)} kg, mà quy khô chỉ có ${showNumber(dry, 0)} kg`]
    : []
export function tooManyBales(batch: ProductionBatch) {
  const { hoDry, rawAll } = dryShareOfTank(batch, {})
  return tooHeavy(pressedWeight(batch), hoDry || rawAll)
}

publish({
  _computeHoThung: trolleysInTanks,
  _hoLoadMissingBatch: loadBatch,
  _hoLoadTankDry: loadDryKgOfTank,
  _hoTankDry: dryKgOfTank,
  _hoQuyKhoInfo: dryShareOfTank,
  _hoBalCfg: balanceSettings,
  _loadHoBalCfg: loadBalanceSettings,
  _defaultBT: usualBaleType,
  _baleWeightOf: baleWeightOf,
  _hoGoToDay: goToDay,
})
