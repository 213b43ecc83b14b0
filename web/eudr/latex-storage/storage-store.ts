// The storage tanks of the chosen factory, and the feeder tanks that they are filled from.
import { factoryNow } from '#eudr/factories'
import type { FinishedLot } from '#records/finished-lots'
import { isCompartment } from '#eudr/blending/core/tanks'
import { lotBook } from '#eudr/lots/lot-store'
import { tankList, tanks } from '#eudr/blending/tank-list'

export const storageTanks = () => lotBook.rows.filter((lot) => lot.latexStorage && lot.factory === factoryNow())
/** Ready, or drawn from before; one that is being filled or used up is not offered. */
export const feeders = () =>
  tanks.filter(
    (tank) =>
      !isCompartment(tank) && tank.factory === factoryNow() && (tank.status === 'full' || tank.status === 'processing'),
  )
export const feederById = (id: string | undefined) => tankList.byId(id)

export const isMirrored = ({ lyTamLoId }: FinishedLot) => !!lyTamLoId

export const tankStore = {
  async load() {
    await lotBook.ensureLoaded()
    return storageTanks()
  },
  ensureLoaded: () => tankStore.load(),
  getItems: storageTanks,
  getById: (id: string) => storageTanks().find((tank) => tank.id === id),
}
