// The finished lots that the whole traceability page shares, with the catalogs that lots are described by.
import { redraw } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { BALE_TYPES, type BaleType } from '#records/packaging'
import { sharedList } from '#eudr/shared-list'
import { EudrToll } from '#eudr/toll/toll'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { FirestoreService } from '#utils/documents/firestore-service'
import { byText } from '#utils/text'

/** Latex storage tanks are among them: containers and instructions find them here. */
export const lotBook = sharedList<FinishedLot>(FINISHED_LOTS)
export const lots = lotBook.rows
export const lotById = (id: string | undefined) => lotBook.byId(id)
/** Shows what was written of some lots. Rows are replaced, not changed: what was reckoned from the list is kept until they are. */
export function renewLots(written: readonly (Partial<FinishedLot> & { id: string })[]) {
  const news = new Map(written.map((one) => [one.id, one]))
  for (const [at, lot] of news.size ? lots.entries() : []) {
    const now = news.get(lot.id)
    if (now) lots[at] = { ...lot, ...now }
  }
}

let known: readonly MaterialSource[] = deviceValue<MaterialSource[]>(MATERIAL_SOURCES) ?? []
let baleTypes: BaleType[] = []
let baleTypesRead = 0
const MAX_AGE_MS = 300_000

export const lotStore = {
  load: lotBook.load,
  ensureLoaded: lotBook.ensureLoaded,
  getLots: () => lots,
  getById: lotById,

  /** Material sources; without network those that this device knows. */
  async loadMatSources() {
    known = await EudrToll._loadMatSources()
    redraw()
    return known
  },

  async loadBaleTypes(): Promise<BaleType[]> {
    if (baleTypes.length && Date.now() - baleTypesRead < MAX_AGE_MS) return baleTypes
    if (!baleTypes.length) baleTypes = deviceValue<BaleType[]>(BALE_TYPES) ?? []
    try {
      const found = (await FirestoreService.getDocs(BALE_TYPES)) as unknown as BaleType[]
      baleTypes = found.sort(byText(({ code }) => code))
      baleTypesRead = Date.now()
      keepOnDevice(BALE_TYPES, baleTypes)
    } catch (error) {
      console.warn('[EUDR] loại bành:', (error as Error).message)
    }
    redraw()
    return baleTypes
  },
  getBaleTypes: () => baleTypes,
}

export const materialSources = () => known
export const suffixOf = (id: string | undefined) => materialSources().find((source) => source.id === id)?.suffix ?? ''

export const partnerName = (id: string | undefined) => (id ? EudrToll.nameOf(id) : '')
