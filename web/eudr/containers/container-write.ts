// Writing containers so that nothing is shipped twice. Every lot counts the changes of its containers: what was read from
// the server between two looks at that count holds for the write.
import { type Container, CONTAINERS, containerStatus } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { EudrChannels } from '#eudr/channels'
import { leftBeside } from '#eudr/containers/core/beside'
import { linesOf, shipmentFields, unitsByHand, unitsInContainers, unitsOf } from '#eudr/containers/core/shipped'
import { type BatchOperation, FirestoreService } from '#utils/documents/firestore-service'
import { changes } from '#utils/together/merged-members'
import { tellOfOthers } from '#utils/together/met-fields'

const ATTEMPTS = 40
/** Values that one query may ask for. */
const TOGETHER = 30

type Lots = Map<string, FinishedLot>
const versionOf = (lot: Partial<FinishedLot> | null | undefined) => lot?.packVersion ?? 0

async function readLots(ids: readonly string[]): Promise<Lots> {
  const found: Lots = new Map()
  for (let at = 0; at < ids.length; at += TOGETHER) {
    const where = [['__name__', 'in', ids.slice(at, at + TOGETHER)]] as const
    for (const lot of await FirestoreService.getDocs(FINISHED_LOTS, { where, source: 'server' }))
      found.set(lot.id, lot as unknown as FinishedLot)
  }
  return found
}

async function containersOf(ids: readonly string[]): Promise<Container[]> {
  const found = new Map<string, Container>()
  for (let at = 0; at < ids.length; at += TOGETHER) {
    const where = [['lotIds', 'array-contains-any', ids.slice(at, at + TOGETHER)]] as const
    for (const one of await FirestoreService.getDocs(CONTAINERS, { where, source: 'server' }))
      found.set(one.id, one as unknown as Container)
  }
  return [...found.values()]
}

export interface Job {
  /** Of a new container, too: sent twice, it is stored once. */
  id: string
  data: Omit<Container, 'id'>
  /** The saved container as the form first showed it; none for a new one. */
  before?: Container
}

/** Nothing was written, and why. */
export class NotPacked extends Error {}

function check(jobs: readonly Job[], lots: Lots, others: readonly Container[], delivery: string | undefined) {
  const lotById = (id: string) => lots.get(id)
  const elsewhere = unitsInContainers(others, lotById)
  const wanted = unitsInContainers(
    jobs.map(({ data }) => ({ ...data, id: '' })),
    lotById,
  )
  for (const [id, units] of wanted) {
    const lot = lots.get(id)
    if (!lot || lot.deletedAt) throw new NotPacked('Một lô vừa bị xóa. Đóng rồi mở lại để chọn lại.')
    const free = Math.max(0, unitsOf(lot) - unitsByHand(lot) - leftBeside(lot, delivery) - (elsewhere.get(id) ?? 0))
    if (units > free) throw new NotPacked(`Lô ${lot.code} chỉ còn ${free} trong kho (đang chọn ${units}).`)
  }
}

const sameLines = (one: Container, other: Container) =>
  JSON.stringify(linesOf(one, () => undefined).map(({ lotId, bales }) => [lotId, bales])) ===
  JSON.stringify(linesOf(other, () => undefined).map(({ lotId, bales }) => [lotId, bales]))

/** What decides how much of a lot may be packed. */
const stockOf = (lot: FinishedLot | undefined) =>
  JSON.stringify(lot && [versionOf(lot), !lot.deletedAt, unitsOf(lot), unitsByHand(lot)])

/** What people type about a container; the rest follows from it. */
const TYPED = {
  containerCode: 'Mã container',
  sealCode: 'Số seal',
  containerNo: 'Số container',
  billNo: 'Số vận đơn',
  destination: 'Nơi đến',
  status: 'Trạng thái',
}

/** The seal or bill of a colleague is written over only by whoever has read it; the form's record follows his. */
function tell(before: Container, fields: Partial<Container>, now: Container) {
  const names = (Object.keys(TYPED) as (keyof typeof TYPED)[]).filter((name) => name in fields)
  const said = (one: Partial<Container>) =>
    Object.fromEntries(
      names.map((name) => [name, name === 'status' ? containerStatus[one.status ?? 'packing'] : (one[name] ?? '')]),
    )
  try {
    tellOfOthers(said(before), said(fields), said(now), ([name]) => TYPED[name as keyof typeof TYPED])
  } catch (error) {
    for (const name of names) Object.assign(before, { [name]: now[name] })
    throw new NotPacked((error as Error).message)
  }
}

class Moved extends Error {}

/** All containers or none, and never more of a lot than there is. `delivery`: the number of their instruction. */
export async function writeContainers(jobs: readonly Job[], delivery?: string): Promise<void> {
  const named = jobs.flatMap(({ data, before }) => [data, before ?? {}]).flatMap((one) => linesOf(one, () => undefined))
  const ids = [...new Set(named.map(({ lotId }) => lotId))]
  const own = new Set(jobs.map(({ id }) => id))
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    // The count of each lot's changes is read first.
    const lots = await readLots(ids)
    const holding = await containersOf(ids)
    check(
      jobs,
      lots,
      holding.filter(({ id }) => !own.has(id)),
      delivery,
    )
    try {
      await FirestoreService.transaction(async (read) => {
        const operations: BatchOperation[] = []
        const [stored, packed] = await Promise.all([
          Promise.all(ids.map((id) => read(FINISHED_LOTS, id))),
          Promise.all(jobs.map(({ id }) => read(CONTAINERS, id))),
        ])
        for (const [at, id] of ids.entries()) {
          const now = stored[at]
          if (stockOf((now as unknown as FinishedLot) ?? undefined) !== stockOf(lots.get(id))) throw new Moved()
          if (now)
            operations.push({
              type: 'update',
              collection: FINISHED_LOTS,
              docId: id,
              data: { packVersion: versionOf(now) + 1 },
            })
        }
        for (const [at, { id, data, before }] of jobs.entries()) {
          const now = packed[at] as unknown as Container | null
          if (before && !now) throw new NotPacked(`Container ${before.containerCode} vừa bị xóa trên máy khác.`)
          // Others may have written the seal or the bill meanwhile, or taken a bale out while this person did.
          const fields = before ? changes(data, before) : data
          const repacks = 'lotEntries' in fields || 'lotIds' in fields
          if (repacks && now && before && !sameLines(now, before))
            throw new NotPacked(`Container ${now.containerCode} vừa được sửa trên máy khác. Đóng rồi mở lại.`)
          if (now && before) tell(before, fields, now)
          operations.push({ type: now ? 'update' : 'create', collection: CONTAINERS, docId: id, data: fields })
        }
        return operations
      })
      return
    } catch (error) {
      if (!(error instanceof Moved)) throw error
      await new Promise((done) => setTimeout(done, Math.random() * 100 * (attempt + 1)))
    }
  }
  throw new NotPacked('Nhiều người đang đóng cùng các lô này. Hãy thử lại sau ít giây.')
}

/** Answers the lots that it held at last. */
export async function deleteContainer(id: string): Promise<string[]> {
  let ids: string[] = []
  await FirestoreService.transaction(async (read) => {
    const container = (await read(CONTAINERS, id)) as unknown as Container | null
    if (!container) return []
    ids = [...new Set(linesOf(container, () => undefined).map(({ lotId }) => lotId))]
    const operations: BatchOperation[] = [{ type: 'delete', collection: CONTAINERS, docId: id }]
    const lots = await Promise.all(ids.map((docId) => read(FINISHED_LOTS, docId)))
    for (const [at, docId] of ids.entries()) {
      const lot = lots[at]
      if (lot)
        operations.push({
          type: 'update',
          collection: FINISHED_LOTS,
          docId,
          data: { packVersion: versionOf(lot) + 1 },
        })
    }
    return operations
  })
  return ids
}

/**
 * Writes what the containers hold into their lots, for the factory's warehouse. Answers the lots that were written. What
 * is shipped by hand meanwhile stays.
 */
export async function writeShipments(lotIds: readonly string[]): Promise<FinishedLot[]> {
  if (!EudrChannels.shipsWarehouse()) return []
  const written: FinishedLot[] = []
  for (const id of new Set(lotIds))
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const version = versionOf((await readLots([id])).get(id))
      const holding = await containersOf([id])
      let moved = false
      const now = await FirestoreService.changeDoc(FINISHED_LOTS, id, (stored) => {
        moved = versionOf(stored as Partial<FinishedLot>) !== version
        return moved ? null : shipmentFields(stored as unknown as FinishedLot, holding)
      })
      if (moved) continue
      if (now) written.push(now as unknown as FinishedLot)
      break
    }
  return written
}
