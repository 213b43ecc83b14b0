// The finished-lot book of the factory: the lots of its store, the bin, and what of them has left in containers.
import { redraw } from '#components/screens'
import { takeBackMessages } from '#components/toast'
import { unitsByHand, unitsInContainers } from '#eudr/containers/core/shipped'
import { leftBeside } from '#eudr/containers/core/beside'
import { XuatKho } from '#eudr/containers/xuat-kho'
import { productName as productLabel, products } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import { PRODUCTS } from '#records/laboratory'
import { capacityOf, factoriesOfStore, fillOf, lotBales } from '#sanxuat/lots/core/finished-lots'
import { baleTypeOf, bookRead, loadKeptLots, loadLots, loadPackaging, lots, sourceOf } from './lot-book'
import { answered, collection, db, getDocs } from '#utils/db'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { QCache } from '#sanxuat/qcache'
import { getFactoryProducts } from '#sanxuat/page'
import { forgetCompartmentBalances } from '#sanxuat/compartments/compartment-balance'

export const PRODUCT_LABELS: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(products).map(([code, { name }]) => [code, name]),
)
export { productLabel }

export const lotBookState = {
  /** The table shows the bin. */
  trash: false,
  failed: false,
  /** The device's copy is shown: the server has not been asked yet. */
  kept: false,
  /** The lot that was made last, by its id: it stands out among the others. */
  made: '',
}
let planned = false

function ofStore(deleted: boolean): FinishedLot[] {
  const here = factoriesOfStore(modules.currentFactory ?? '')
  return lots.filter(
    (lot) => !lot.latexStorage && !!lot.deletedAt === deleted && (!lot.factory || here.includes(lot.factory)),
  )
}
/** Newest first. */
export const getLots = () => ofStore(false)
export const deletedLots = () => ofStore(true)
export const liveLot = (id: string) => getLots().find((lot) => lot.id === id)

const UNREAD = 'Lỗi tải Sổ Lô Thành Phẩm'
/** False: it could not be read, and what was there stays. `tuDem`: from the device at once, from the server a little later. */
export async function loadFinishedLots({ tuDem = false } = {}): Promise<boolean> {
  forgetCompartmentBalances()
  loadPackaging().then(redraw, (error: unknown) => console.warn('[lots]', error))
  void XuatKho.nap().then(redraw)
  if (tuDem && !bookRead && (await loadKeptLots())) {
    lotBookState.kept = true
    readServerLater()
    redraw()
    return true
  }
  try {
    await loadLots()
    lotBookState.failed = lotBookState.kept = false
    takeBackMessages(UNREAD)
    return true
  } catch (error) {
    console.error('[lots]', error)
    lotBookState.failed = true
    notify(UNREAD, 'error')
    return false
  } finally {
    redraw()
  }
}

/** Reads from the server when the browser has nothing else to do. */
function readServerLater() {
  if (planned) return
  planned = true
  const run = async () => {
    planned = false
    if (!bookRead) await loadFinishedLots()
  }
  if (typeof requestIdleCallback === 'function') requestIdleCallback(() => void run(), { timeout: 5000 })
  else setTimeout(() => void run(), 3000)
}

// ---- shipped

let counted: { containers?: unknown; lots?: number; units: Map<string, number> } = { units: new Map() }

/** Bales that have left the store and did not come back; until the containers are read, what the record itself says of them. */
export function shippedBales(lot: FinishedLot): number {
  const byHand = unitsByHand(lot) + Math.min(0, leftBeside(lot))
  if (!XuatKho.daNap()) return (lot.eudrShippedBales ?? 0) + byHand
  const containers = XuatKho.getContainers()
  if (counted.containers !== containers || counted.lots !== lots.length) {
    const byId = new Map(lots.map((one) => [one.id, one]))
    counted = { containers, lots: lots.length, units: unitsInContainers(containers, (id) => byId.get(id)) }
  }
  return (counted.units.get(lot.id) ?? 0) + byHand
}
export const hasShipped = (lot: FinishedLot) => lot.status === 'shipped' || shippedBales(lot) > 0
const isGone = (lot: FinishedLot) => {
  const bales = lotBales(lot) ?? 0
  return lot.status === 'shipped' || (bales > 0 && shippedBales(lot) >= bales)
}

export const capacityNow = ({ baleTypeId }: FinishedLot) => capacityOf(baleTypeOf(baleTypeId)).lot
export const fillState = (lot: FinishedLot) => fillOf(lot, capacityNow(lot), isGone(lot))

// ---- what lots are described by

export const sourceName = (id: string | undefined) => sourceOf(id)?.name ?? id ?? ''

export interface Grade {
  code: string
  name: string
}
/** The laboratory's block rubber grades that are in use; none after a failed read, and the next call tries again. */
export async function loadGrades(): Promise<Grade[]> {
  try {
    const rows = await QCache.get('sx:categoryProducts', 5 * 60_000, async () => {
      const { docs } = answered(await getDocs(collection(db, PRODUCTS)))
      return docs.map((one) => ({ ...one.data(), id: one.id }) as Record<string, string | undefined>)
    })
    return rows
      .filter(({ id, code, group, nhom, status }) => {
        const isBlock = (group || nhom || '').toUpperCase() === 'SVR' || (code || id || '').startsWith('SVR')
        return isBlock && status !== 'inactive'
      })
      .map(({ id = '', code, name }) => ({ code: code || id, name: name || code || id }))
  } catch (error) {
    console.warn('[grades]', error)
    return []
  }
}

/** What people may choose from: the laboratory's grades, or what the factory makes. */
export async function offeredGrades(): Promise<Grade[]> {
  const found = await loadGrades()
  if (found.length) return found
  return getFactoryProducts().map((code) => ({ code, name: productLabel(code) }))
}
