// Writing containers and what their lots say of them. The server lets no bale leave twice, whoever packs at the same moment.
import { type Container, CONTAINERS, containerStatus } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { EudrChannels } from '#eudr/channels'
import { linesOf, shipmentFields } from '#eudr/containers/core/shipped'
import { FirestoreService } from '#utils/documents/firestore-service'
import { changedFields, tellOfBoth } from '#utils/together/merged-members'
import { isEqual } from '#utils/together/merge'

export interface ContainerJob {
  /** Of a new container, too: sent twice, it is stored once. */
  id: string
  data: Omit<Container, 'id'>
  /** The saved container as the form first showed it; none for a new one. */
  before?: Container
}

const sameLines = (one: Container, other: Container) =>
  isEqual(
    linesOf(one, () => undefined).map(({ lotId, bales }) => [lotId, bales]),
    linesOf(other, () => undefined).map(({ lotId, bales }) => [lotId, bales]),
  )

/** As people read it. */
const said = (one: Partial<Container>) => ({ ...one, ...(one.status && { status: containerStatus[one.status] }) })

/** All containers or none. */
export const writeContainers = (jobs: readonly ContainerJob[]) =>
  FirestoreService.transaction(async (read) => {
    const packed = await Promise.all(jobs.map(({ id }) => read(CONTAINERS, id)))
    return jobs.map(({ id, data, before }, at) => {
      const now = packed[at] as unknown as Container | null
      if (before && !now) throw new Error(`Container ${before.containerCode} vừa bị xóa trên máy khác.`)
      // Others may have written the seal or the bill meanwhile, or taken a bale out while this person did.
      const fields = before ? changedFields(data, before) : data
      const repacks = 'lotEntries' in fields || 'lotIds' in fields
      if (repacks && now && before && !sameLines(now, before))
        throw new Error(`Container ${now.containerCode} vừa được sửa trên máy khác. Đóng rồi mở lại.`)
      if (now && before) tellOfBoth({ shown: said(before), mine: said(fields), stored: said(now) })
      return { type: now ? 'update' : 'create', collection: CONTAINERS, docId: id, data: fields }
    })
  })

/** Answers the lots that it held. */
export async function deleteContainer(id: string): Promise<string[]> {
  const container = (await FirestoreService.getDoc(CONTAINERS, id)) as unknown as Container | null
  if (container) await FirestoreService.deleteDoc(CONTAINERS, id)
  return container ? [...new Set(linesOf(container, () => undefined).map(({ lotId }) => lotId))] : []
}

/**
 * Writes what the containers hold into their lots, for the factory's warehouse, where the server has not done so. Answers the
 * lots as they are then.
 */
export async function writeShipments(lotIds: readonly string[]): Promise<FinishedLot[]> {
  if (!EudrChannels.shipsWarehouse()) return []
  const written: FinishedLot[] = []
  for (const id of new Set(lotIds)) {
    const where = [['lotIds', 'array-contains', id]] as const
    const holding = (await FirestoreService.getDocs(CONTAINERS, { where, source: 'server' })) as unknown as Container[]
    const now = await FirestoreService.changeDoc(FINISHED_LOTS, id, (stored) => {
      const fields = changedFields<object>(shipmentFields(stored as unknown as FinishedLot, holding), stored)
      return Object.keys(fields).length ? fields : null
    })
    if (now) written.push(now as unknown as FinishedLot)
  }
  return written
}
