// Where the rubber of a lot came from: tanks, gardens and certificates, by the batches and line records behind it.
import { isTraced } from '#eudr/blending/core/tanks'
import { BLENDING, type BlendingTank } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { db, doc, getDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { leftOf, lotsOfTanks, sharedByTanks } from '#sanxuat/bales/core/tank-lots'
import { joined } from './core/top-up'
import { gradeOf } from './core/lot-planner'
import { lots } from './lot-book'
import { batches, lineRecords } from '#sanxuat/processing/processing-state'

export interface LotOrigin {
  blendingRefs: string[]
  plotCodes: string[]
  coc: 'PEFC' | 'CS' | null
  materialType: string
  receptionDate: string
  product: string
  materialSource: string
  grade: string
  /** The processing partner whose rubber it is; empty: the company's own. */
  tollPartnerId: string
  /** Tanks that do not say from which gardens they are, and that do. */
  tracing: { outside: number; inside: number }
}
const noOrigin = (): LotOrigin => ({
  blendingRefs: [],
  plotCodes: [],
  coc: null,
  materialType: '',
  receptionDate: '',
  product: '',
  materialSource: '',
  grade: '',
  tollPartnerId: '',
  tracing: { outside: 0, inside: 0 },
})

/** What was read already: the lots of one run are often of the same tanks. */
export type ReadDocuments = Map<string, ReturnType<typeof getDoc>>

async function stored<Data>(
  name: string,
  id: string,
  reads?: ReadDocuments,
): Promise<(Data & { id: string }) | undefined> {
  const place = doc(db, name, id)
  const reading = reads?.get(place.path) ?? getDoc(place)
  reads?.set(place.path, reading)
  const found = await reading
  return found.exists() ? ({ ...(found.data() as Data), id } as Data & { id: string }) : undefined
}

/** From tanks and compartments. A tank that cannot be read stops the run: its gardens would be missing for good. */
async function originOfTanks(ids: readonly string[], reads?: ReadDocuments): Promise<LotOrigin> {
  const origin = noOrigin()
  const certificates: unknown[] = []
  const owners = new Set<string>()
  const known = modules.EudrBlending
  const tanks = joined(ids.filter(Boolean)).map(async (id) => {
    // The page may have held it since before its last truck.
    const tank = await stored<BlendingTank>(BLENDING, id, reads).catch((error: unknown) => {
      const held = known?.getById(id) as BlendingTank | undefined
      if (held) return held
      throw error
    })
    return { id, tank }
  })
  for (const { id, tank } of await Promise.all(tanks)) {
    if (!tank) continue
    origin.blendingRefs.push(id)
    origin.tracing[isTraced(tank) ? 'inside' : 'outside']++
    for (const code of tank.plotCodes ?? []) if (!origin.plotCodes.includes(code)) origin.plotCodes.push(code)
    certificates.push(tank.coc)
    owners.add(tank.tollPartnerId ?? '')
    origin.materialType ||= tank.materialType ?? ''
    const received = tank.date || tank.lastInputDate || tank.startDate || ''
    if (received && (!origin.receptionDate || received < origin.receptionDate)) origin.receptionDate = received
  }
  const { EudrCompliance } = await import('#eudr/compliance')
  origin.coc = EudrCompliance.deriveCoc(certificates)
  if (owners.size === 1) origin.tollPartnerId = [...owners][0]!
  return origin
}

/** From production batches, whose tanks fed the lot. */
export async function originOfBatches(ids: readonly string[], reads?: ReadDocuments): Promise<LotOrigin> {
  const all = joined(ids.filter(Boolean)).map(
    async (id) =>
      batches.find((one) => one.id === id) ?? (await stored<ProductionBatch>(PRODUCTION_BATCHES, id, reads)),
  )
  const found = (await Promise.all(all)).filter((batch) => !!batch)
  const origin = await originOfTanks(
    found.map(({ sourceTankId }) => sourceTankId ?? ''),
    reads,
  )
  origin.product = found.find(({ product }) => product)?.product ?? ''
  origin.materialSource = found.find(({ materialSource }) => materialSource)?.materialSource ?? ''
  return origin
}

/** From line records: their batches' tanks, or the compartment that they work out of. */
export async function originOfRecords(records: readonly LineRecord[], reads?: ReadDocuments): Promise<LotOrigin> {
  const compartments = records.flatMap(({ storageCompartment }) => storageCompartment ?? [])
  const batches = records.flatMap(({ linkedBatches = [] }) => linkedBatches.map(({ batchId }) => batchId))
  const origin = compartments.length ? await originOfTanks(compartments, reads) : await originOfBatches(batches, reads)
  origin.grade = records.map(gradeOf).find(Boolean) ?? ''
  origin.product ||= records.find(({ product }) => product)?.product ?? ''
  return origin
}

export async function recordsOf(ids: readonly string[]): Promise<LineRecord[]> {
  const found = await Promise.all(
    ids.map(async (id) => lineRecords.find((one) => one.id === id) ?? (await stored<LineRecord>(LINE_RECORDS, id))),
  )
  return found.filter((one): one is LineRecord => !!one)
}

/** What says whose lot it is. */
export const ownerFields = ({ tollPartnerId }: Pick<LotOrigin, 'tollPartnerId'>): Partial<FinishedLot> =>
  tollPartnerId ? { origin: 'toll', tollPartnerId } : {}

/** What a lot lacks and its line records know. */
export async function missingOrigin(lot: Partial<FinishedLot>): Promise<Partial<FinishedLot>> {
  const origin = await originOfRecords(await recordsOf(lot.sourceLineRecordIds ?? []))
  const { product, materialSource, plotCodes, coc, receptionDate, blendingRefs, materialType } = origin
  const grade = origin.grade || product
  return {
    ...(!lot.product && product && { product }),
    ...(!lot.materialSource && materialSource && { materialSource }),
    ...((!lot.grade || lot.grade === '-') && grade && { grade }),
    ...(!lot.declaredSource?.plotCodes?.length && plotCodes.length && { declaredSource: { plotCodes } }),
    ...(!lot.coc && coc && { coc }),
    ...(!lot.receptionDate && receptionDate && { receptionDate }),
    ...(!lot.blendingRefs?.length && blendingRefs.length && { blendingRefs, ...ownerFields(origin) }),
    ...(!lot.materialType && materialType && { materialType }),
  }
}

/** Bales that were pressed out of some line records, by the tanks or the compartment that fed them. */
export async function balesOfRecords(ids: readonly string[], bales: number): Promise<Record<string, number>> {
  const records = await recordsOf(ids)
  const compartment = records.find(({ storageCompartment }) => storageCompartment)?.storageCompartment
  if (compartment) return { [compartment]: bales }
  const tanks = joined(...records.map(({ linkedBatches = [] }) => linkedBatches.map(({ batchId }) => batchId)))
  const found = await Promise.all(tanks.map((id) => stored<ProductionBatch>(PRODUCTION_BATCHES, id)))
  const known = found.filter((batch) => !!batch)
  const held = lotsOfTanks(lots, known)
  return sharedByTanks(
    bales,
    known.map((batch) => ({ id: batch.id, left: leftOf(batch, held.get(batch.id)) })),
  )
}

/** Which trolley lies in which package, as the packing sheets of the lot's records say. */
export async function packedTrolleysOf({ sourceLineRecordIds = [] }: FinishedLot) {
  const cells = (await recordsOf(sourceLineRecordIds)).flatMap((record) => {
    const troughs = new Map(
      (record.stageData?.say?.trolleyDrying ?? []).map(({ trolleyNo, muongNos = [] }) => [String(trolleyNo), muongNos]),
    )
    const packed = record.stageData?.baogoi?.crateAllocations?.cells ?? []
    return packed.map((cell) => ({ recordId: record.id, muongNos: troughs.get(String(cell.trolleyNo)) ?? [], ...cell }))
  })
  return cells.length ? cells : null
}
