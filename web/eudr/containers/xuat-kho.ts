// What left the warehouse in containers, for pages without the container book: a copy of the containers that is read again
// after half a minute.
import { type Container, CONTAINERS } from '#records/containers'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { readMany } from '#utils/lists/whole-collection'
import { type ShippedLot, shippedOf } from './core/shipped'

const MAX_AGE_MS = 30_000
let containers: readonly Container[] = []
let loadedAt = 0
let known = false
let loading: Promise<readonly Container[]> | undefined

/** The containers as they are now. Fails when the server does not answer: nobody may decide by an old list. */
const readContainers = (): Promise<readonly Container[]> =>
  (loading ??= readMany<Container>(collection(db, CONTAINERS))
    .then((found) => {
      XuatKho.setContainers(found.map(({ id, data }) => ({ ...data, id })))
      return containers
    })
    .finally(() => (loading = undefined)))

export const XuatKho = {
  chiTiet: shippedOf,
  banh(lot: ShippedLot | undefined, list: readonly Container[]) {
    const { ct, tay } = shippedOf(lot, list)
    return ct + tay
  },
  kg(lot: ShippedLot | undefined, list: readonly Container[]) {
    const { ctKg, tayKg } = shippedOf(lot, list)
    return round(ctKg + tayKg, 2)
  },
  /** After a failed read the list stays as it was. */
  async nap(force = false): Promise<readonly Container[]> {
    if (!force && loadedAt && Date.now() - loadedAt < MAX_AGE_MS) return containers
    try {
      return await readContainers()
    } catch (error) {
      console.warn('[XuatKho] nạp container:', (error as Error).message)
      return containers
    }
  },
  xoaDem: () => void (loadedAt = 0),
  /** False: the list is empty because nobody has read it yet. */
  daNap: () => known,
  getContainers: () => containers,
  setContainers(list: readonly Container[]) {
    containers = list
    loadedAt = Date.now()
    known = true
  },
}

publish({ XuatKho })
