// The trucks received on a day, kept in step with the weighbridge's records and the receipts that are typed in.
import { redraw } from '#components/screens'
import { BLENDING_DAYS, COMPARTMENT_SAVES } from '#records/blending'
import { FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { type Receipt, receiptsOf } from '#sanxuat/reception/core/receipts'
import { SanxuatFactories } from '#sanxuat/page'
import { collection, db, documentId, onSnapshot, query, where } from '#utils/db'
import { today } from '#utils/dates'
import { doubtNetwork, networkIsAway } from '#utils/network'
import { type LiveList, liveList } from '#utils/lists/live-list'
import { modules, publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'

export const factoryReceipts: Receipt[] = []

export const reception = {
  /** The day whose trucks are shown. */
  day: '',
  /** Nothing of that day is known yet. */
  loading: false,
  /** What could not be read: the list lacks it. */
  unread: new Set<string>(),
}

/** A page that stays open over night goes on with the new day, unless somebody has chosen another one. True: it did. */
export function followDay(shown: { day: string; since?: string }) {
  const now = today()
  const follows = !!shown.day && shown.day === shown.since && shown.day !== now
  if (follows) shown.day = now
  shown.since = now
  return follows
}

declare module '#utils/news' {
  interface News {
    /** The list of the day's trucks is another one. */
    receipts: void
  }
}

interface Listening {
  day: string
  factory: string
  lists: LiveList[]
  tanks?: () => void
  build: () => void
}
let listening: Listening | undefined
onChanged('network', () => listening?.build())

/** Longer than a slow network needs, ms. */
const TIMEOUT_MS = 20_000

/** The last list stays: others still read it. */
export function stopReceipts() {
  for (const list of listening?.lists ?? []) list.stop()
  listening?.tanks?.()
  listening = undefined
}

/** Follows the day in `reception.day`, for the factory that is chosen now. */
export function loadFactoryReceipts() {
  reception.day ||= today()
  const { day } = reception
  const factory = modules.currentFactory ?? ''
  const lives = listening?.lists.every(({ live }) => live)
  if (lives && listening?.day === day && listening.factory === factory) return
  stopReceipts()
  factoryReceipts.length = 0
  reception.loading = true
  reception.unread.clear()

  const harvest: (HarvestRecord & { id: string })[] = []
  const typed: (FactoryReceipt & { id: string })[] = []
  const build = () => {
    // The list is built when both have answered, or failed to.
    if (mine !== listening || mine.lists.some(({ loaded, live }) => live && !loaded)) return
    // Until the server answers, the device does: what it does not know is not "none".
    const isAway = networkIsAway()
    reception.loading = !isAway && mine.lists.some(({ live, known }) => live && !known)
    if (reception.loading) void doubtNetwork(TIMEOUT_MS)
    for (const [at, name] of ['harvestData', 'factoryReceipts'].entries()) {
      const { live, known } = mine.lists[at]!
      if (live && !known && isAway) reception.unread.add(name)
      else if (live) reception.unread.delete(name)
    }
    const isHere = (record: Pick<HarvestRecord, 'wexDvcs'>) => SanxuatFactories.harvestAreaMatches(record, factory)
    factoryReceipts.splice(0, factoryReceipts.length, ...receiptsOf(day, harvest, typed, isHere))
    redraw()
    changed('receipts')
  }
  const mine: Listening = { day, factory, lists: [], build }
  const failed = (what: string) => (error: Error) => {
    console.warn(`${what} listener error:`, error.message)
    reception.unread.add(what)
  }
  listening = mine
  mine.lists = [
    liveList(query(collection(db, HARVEST), where('importDate', '==', day)), {
      rows: harvest,
      changed: build,
      failed: failed('harvestData'),
    }),
    liveList(query(collection(db, FACTORY_RECEIPTS), where('date', '==', day), where('factory', '==', factory)), {
      rows: typed,
      takes: (row, path) => path.startsWith(FACTORY_RECEIPTS) && row.date === day && row.factory === factory,
      changed: build,
      failed: failed('factoryReceipts'),
    }),
  ]
  // Whoever fills a tank or compartment counts it up: the list says where each truck is.
  mine.tanks = onSnapshot(
    query(collection(db, BLENDING_DAYS), where(documentId(), 'in', [day, COMPARTMENT_SAVES])),
    () => void modules.EudrBlending?.ensureDay(day, Date.now()).catch(() => {}),
    (error) => console.warn('[tanks]', error.message),
  )
  redraw()
}

export function showReceiptsOf(day: string) {
  followDay(reception)
  reception.day = day
  loadFactoryReceipts()
}

publish({ factoryReceipts })
