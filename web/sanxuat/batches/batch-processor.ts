// Production batches: what the processing tab reads, saves and sums up, and the blending tanks that they are made from.
import type {} from '#eudr/blending/blending'
import { isTested } from '#eudr/blending/core/allocations'
import { type Allocation, BLENDING, type Tank } from '#records/blending'
import { type FactoryCode, ovens } from '#records/factories'
import type { DryingStage } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import type { StageEntry } from '#records/production-stages'
import type { StoredDate } from '#records/values'
import {
  allAnswered,
  answered,
  collection,
  db,
  doc,
  FieldPath,
  getDocs,
  limit,
  orderBy,
  query,
  runTransaction,
  serverTimestamp,
  setDoc,
  Timestamp,
  type Transaction,
  updateDoc,
  where,
} from '#utils/db'
import { dayOf, isDay, showDay, thisMoment, today } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { mean, round, sum } from '#utils/numbers'
import { parameterLabel } from '#sanxuat/core/parameters'
import { productionLines } from '#sanxuat/core/stages'
import { SanxuatStages } from '#sanxuat/stages'
import { changed, onChanged } from '#utils/news'

/** What a batch form saves. An update writes every field again: what is missing goes back to its beginning. */
export interface BatchValues {
  batchNo: string
  date: StoredDate
  product: string
  processStage: string
  factory: string
  inputWeight?: number
  outputWeight?: number
  status?: ProductionBatch['status']
  notes?: string
  /** Parameters of the stage that is saved. */
  techParams?: Record<string, unknown>
  sourceTankId?: string | null
  sourceTankCode?: string
  sourceTankNo?: number | null
  /** Both are joined into the stage's entry. */
  shiftData?: Partial<StageEntry> | null
  ovenData?: Partial<DryingStage> | null
}

export interface BatchFilters {
  product?: string
  /** A line of `PRODUCTION_LINES`; counts only with the factory and without a product. */
  productionLineId?: string
  factoryId?: string
  keyword?: string
  status?: string
  stage?: string
  date?: string
  tankNo?: number
}

/** A blending tank or compartment as the processing tab shows it. Weights in kg. */
export interface TankView {
  id: string
  tankNo: number
  batchCode: string
  product: string
  sourceType: string
  allocations: Allocation[]
  status: string
  totalWeight: number
  /** 0 until all its trucks are tested: doses go by it. */
  avgDRC: number
  totalDryWeight: number
  /** The trucks in it. */
  sourceReceipts: string[]
  date: string
  /** `coagulum`: a storage compartment. */
  materialType: string
  factory: string
}

type Person = { id?: string | null } | null | undefined

/** Who acts, where a caller does not say it. */
const actor = () => me.id || null

// ---- tanks

/** How long the tanks of a day serve, in ms. */
const MAX_AGE_MS = 20_000

/** When somebody last wrote a tank: nothing that was read before counts. */
let invalidated = 0
const readings = new Map<string, { began: number; tanks: Promise<Tank[]> }>()
onChanged('tanks', () => {
  invalidated = Date.now()
  readings.clear()
})

/** With other days' tanks among them. */
async function readTanks(day: string): Promise<Tank[]> {
  const store = modules.EudrBlending
  const known = await store?.ensureDay(day, Math.max(invalidated, Date.now() - MAX_AGE_MS)).then(
    () => [...store.getItems()],
    () => undefined,
  )
  if (known) return known
  const parts = [
    ['date', '==', day],
    ['materialType', '==', 'coagulum'],
  ] as const
  const answers = await Promise.all(parts.map((part) => FirestoreService.getDocs(BLENDING, { where: [part] })))
  return [...new Map(answers.flat().map((tank) => [tank.id, tank])).values()] as unknown as Tank[]
}

function tanksOf(day: string): Promise<Tank[]> {
  const before = readings.get(day)
  if (before && Date.now() - before.began < MAX_AGE_MS) return before.tanks
  const reading = { began: Date.now(), tanks: readTanks(day) }
  readings.set(day, reading)
  reading.tanks.catch(() => readings.get(day) === reading && readings.delete(day))
  return reading.tanks
}

function tankView(tank: Tank, day: string, factory: string): TankView {
  const coagulum = tank.materialType === 'coagulum'
  const trucks = tank.vehicleRefs ?? tank.allocations ?? []
  return {
    id: tank.id,
    tankNo: Number.parseInt(String(coagulum ? tank.binNumber : tank.tankNo), 10) || 0,
    batchCode: tank.code || '',
    product: tank.grade || '',
    sourceType: tank.sourceType || '',
    allocations: tank.allocations ?? [],
    status: tank.status || 'filling',
    totalWeight: tank.totalWeight || 0,
    avgDRC: (isTested(tank) && tank.drc) || 0,
    totalDryWeight: tank.inputDryKg || 0,
    sourceReceipts: trucks.flatMap(({ deliveryId }) => deliveryId || []),
    date: tank.date || tank.lastInputDate || day,
    materialType: tank.materialType || 'latex',
    factory: tank.factory || factory,
  }
}

// ---- batches

/** Day texts are kept as their midnight in UTC, which is the same day in Vietnam. */
const storedDate = (date: StoredDate) => (isDay(date) ? Timestamp.fromMillis(Date.parse(date)) : date)

const live = (batch: ProductionBatch) => !batch.deletedAt

/**
 * The live batches of a factory that coagulated on a day, in whichever form their date is stored. `ask`: what is numbered by
 * them takes `getDocsFromServer`.
 */
export async function batchesOfDay(factory: string, day: string, ask = getDocs): Promise<ProductionBatch[]> {
  const midnight = Date.parse(`${day}T00:00:00+07:00`)
  const all = collection(db, PRODUCTION_BATCHES)
  const answers = await Promise.all([
    ask(query(all, where('factory', '==', factory), where('date', '==', day))),
    // Without the factory the question needs no index of its own; the four factories make few batches in a day.
    ask(
      query(
        all,
        where('date', '>=', Timestamp.fromMillis(midnight)),
        where('date', '<', Timestamp.fromMillis(midnight + 86_400_000)),
      ),
    ),
  ])
  return allAnswered(answers)
    .flatMap(({ docs }) => docs.map((one) => ({ ...one.data(), id: one.id }) as ProductionBatch))
    .filter((batch) => batch.factory === factory && live(batch))
}

const efficiency = ({ inputWeight = 0, outputWeight = 0 }: Pick<ProductionBatch, 'inputWeight' | 'outputWeight'>) =>
  inputWeight > 0 ? (outputWeight / inputWeight) * 100 : null

function countBy<Row>(rows: readonly Row[], name: (row: Row) => string) {
  const counts: Record<string, number> = {}
  for (const row of rows) counts[name(row)] = (counts[name(row)] ?? 0) + 1
  return counts
}

/** "95–118"; nothing without a reading. */
function span(readings: readonly (number | null | undefined)[]) {
  const known = readings.filter((one) => typeof one === 'number')
  return known.length ? `${Math.min(...known)}–${Math.max(...known)}` : null
}

function dryingColumns({ ovenId, trolleyDrying = [], tempLog = [] }: DryingStage, factory: string) {
  const row: Record<string, string> = {
    'Lò sấy': ovens[factory as FactoryCode]?.find(({ id }) => id === ovenId)?.name ?? ovenId ?? '',
    'Thùng sấy': trolleyDrying.map((one) => `#${one.trolleyNo}(${one.timeIn ?? ''}-${one.timeOut ?? ''})`).join(', '),
  }
  const burners = [
    ['Nhiệt ĐĐ1(°C)', span(tempLog.map(({ burner1 }) => burner1))],
    ['Nhiệt ĐĐ2(°C)', span(tempLog.map(({ burner2 }) => burner2))],
  ] as const
  for (const [title, text] of burners) if (text) row[title] = text
  return row
}

export const BatchProcessor = {
  /** The newest batches of a factory, without the deleted ones. */
  async loadBatches(factoryId: string, most = 100): Promise<ProductionBatch[]> {
    try {
      const ofFactory = [where('factory', '==', factoryId), orderBy('createdAt', 'desc'), limit(most)]
      const { docs } = answered(await getDocs(query(collection(db, PRODUCTION_BATCHES), ...ofFactory)))
      return docs.map((one) => ({ ...one.data(), id: one.id }) as ProductionBatch).filter(live)
    } catch (error) {
      console.error('BatchProcessor.loadBatches error:', error)
      throw error
    }
  },

  /** The list of tanks could not be read: an empty answer of `loadBlendingTanks` says nothing. */
  tanksUnread: false,

  /** The tanks of a day, and all compartments that are not used up. Never fails: see `tanksUnread`. */
  async loadBlendingTanks(dateStr: string, factoryId: string): Promise<TankView[]> {
    if (!dateStr) return []
    try {
      const found = await tanksOf(dateStr)
      BatchProcessor.tanksUnread = false
      return found
        .filter((tank) => !tank.deletedAt && (tank.factory || factoryId) === factoryId)
        .filter((tank) => (tank.materialType === 'coagulum' ? tank.status !== 'done' : tank.date === dateStr))
        .map((tank) => tankView(tank, dateStr, factoryId))
        .sort((a, b) => a.batchCode.localeCompare(b.batchCode, 'vi'))
    } catch (error) {
      console.warn('BatchProcessor.loadBlendingTanks error:', error)
      BatchProcessor.tanksUnread = true
      return []
    }
  },

  /** For whoever writes `eudrBlending` past the tank store, after the write. */
  invalidateBlendingCache: () => changed('tanks'),

  /** Gives the batch's id. The entries of the other stages stay as they are. */
  async saveBatch(values: BatchValues, batchId?: string | null, currentUser?: Person): Promise<string> {
    const by = currentUser?.id ?? null
    const { processStage: stage, techParams = {}, shiftData, ovenData } = values
    const entry = {
      params: techParams,
      updatedAt: thisMoment().toISOString(),
      updatedBy: by,
      ...shiftData,
      ...ovenData,
    }
    const batch = {
      batchNo: values.batchNo,
      date: storedDate(values.date),
      product: values.product,
      processStage: stage,
      inputWeight: values.inputWeight || 0,
      outputWeight: values.outputWeight || 0,
      status: values.status || 'processing',
      notes: values.notes || '',
      techParams,
      sourceTankId: values.sourceTankId || null,
      sourceTankCode: values.sourceTankCode || '',
      sourceTankNo: values.sourceTankNo ?? null,
      factory: values.factory,
      updatedAt: serverTimestamp(),
      updatedBy: by,
    }
    try {
      const batches = collection(db, PRODUCTION_BATCHES)
      const ref = batchId ? doc(batches, batchId) : doc(batches)
      if (batchId) {
        const [first, ...rest] = Object.entries(batch)
        await updateDoc(ref, ...first!, ...rest.flat(), new FieldPath('stageData', stage), entry)
      } else await setDoc(ref, { ...batch, stageData: { [stage]: entry }, createdAt: serverTimestamp(), createdBy: by })
      return ref.id
    } catch (error) {
      console.error('BatchProcessor.saveBatch error:', error)
      throw error
    }
  },

  /**
   * Into the bin. Whether the batch may go there is the caller's question. `together` reads in the same transaction and
   * answers what writes there.
   */
  async deleteBatch(
    batchId: string,
    together?: (transaction: Transaction, stored: ProductionBatch) => Promise<() => void>,
  ): Promise<void> {
    const ref = doc(db, PRODUCTION_BATCHES, batchId)
    try {
      await runTransaction(db, async (transaction) => {
        const stored = (await transaction.get(ref)).data() as ProductionBatch | undefined
        if (!stored || stored.deletedAt) throw new Error('Lô đã bị xóa trên máy khác.')
        const write = await together?.(transaction, stored)
        transaction.update(ref, { deletedAt: serverTimestamp(), deletedBy: actor() })
        write?.()
      })
    } catch (error) {
      console.error('BatchProcessor.deleteBatch error:', error)
      throw error
    }
  },

  filterBatches(
    batches: readonly ProductionBatch[] | null | undefined,
    filters: BatchFilters | null | undefined,
  ): ProductionBatch[] {
    if (!batches || !filters) return (batches as ProductionBatch[]) ?? []
    const { product, productionLineId: line, factoryId, keyword, status, stage, date, tankNo } = filters
    const made =
      !product && line && line !== 'all' && factoryId
        ? productionLines[factoryId as FactoryCode]?.find(({ id }) => id === line)?.products
        : undefined
    const word = keyword?.toLowerCase()
    return batches.filter(
      (batch) =>
        (!product || batch.product === product) &&
        (!made || made.includes(batch.product)) &&
        (!word || [batch.batchNo, batch.product].some((text) => text?.toLowerCase().includes(word))) &&
        (!status || batch.status === status) &&
        (!stage || batch.processStage === stage) &&
        (!date || dayOf(batch.date) === date) &&
        (tankNo === undefined || tankNo === null || batch.sourceTankNo === tankNo),
    )
  },

  calculateStats(batches: readonly ProductionBatch[] | null | undefined) {
    const all = batches ?? []
    const completed = all.filter(({ status }) => status === 'completed').length
    return {
      total: all.length,
      processing: all.length - completed,
      completed,
      totalInput: sum(all.map(({ inputWeight }) => inputWeight)),
      totalOutput: sum(all.map(({ outputWeight }) => outputWeight)),
      /** Percent. */
      avgEfficiency: round(mean(all.map(efficiency)) ?? 0, 1),
      byProduct: countBy(all, ({ product }) => product || 'Khác'),
      byStage: countBy(all, ({ processStage }) => processStage || 'unknown'),
    }
  },

  /** Rows of a spreadsheet, by the titles of their columns. */
  buildExportData: (batches: readonly ProductionBatch[], factoryId: string): Record<string, string | number>[] =>
    batches.map((batch) => {
      const row: Record<string, string | number> = {
        'Số Lô': batch.batchNo,
        Ngày: showDay(batch.date),
        'Sản Phẩm': batch.product,
        'Công Đoạn': SanxuatStages.getStageLabel(batch.processStage, factoryId, 'all') ?? batch.processStage,
        'NL Đầu Vào (kg)': batch.inputWeight || 0,
        'Sản Lượng (kg)': batch.outputWeight || 0,
        'Hiệu Suất (%)': round(efficiency(batch) ?? 0, 1),
        'Trạng Thái': batch.status === 'completed' ? 'Hoàn thành' : 'Đang xử lý',
        'Ghi Chú': batch.notes || '',
      }
      for (const [field, value] of Object.entries(batch.techParams ?? {}))
        if (typeof value === 'string' || typeof value === 'number') row[parameterLabel(field)] = value
      const drying = batch.stageData?.say as DryingStage | undefined
      return drying ? { ...row, ...dryingColumns(drying, factoryId) } : row
    }),

  getActiveProduct: (factoryId: string, productionLineId: string): string | null =>
    productionLines[factoryId as FactoryCode]?.find(({ id }) => id === productionLineId)?.products[0] ?? null,

  /** Percent with one decimal. */
  calcEfficiency(inputWeight: number, outputWeight: number): string {
    const percent = efficiency({ inputWeight, outputWeight })
    return percent === null ? '0' : round(percent, 1).toFixed(1)
  },

  /** "LO-20260212-001". Two calls may draw the same number. */
  generateBatchCode(prefix = 'LO'): string {
    const number = String(1 + Math.floor(Math.random() * 999)).padStart(3, '0')
    return `${prefix}-${today().replaceAll('-', '')}-${number}`
  },
}

publish({ BatchProcessor })
