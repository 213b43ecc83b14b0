// Open alerts of the gardens, by lot: only signed-in people get them.
import { redraw } from '#components/screens'
import { type LotAlerts, page } from '#danduong/page'
import { ALERTS, type GardenAlert } from '#records/alerts'
import type { GardenFeature } from '#records/garden-map'
import type { Lot } from '#records/lots'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { publish } from '#utils/modules'
import { readLater } from '#utils/network'
import { changed } from '#utils/news'
import { getLotId, getLotName } from './lots'

const TIMEOUT_MS = 8000

/** The keys that lots have today, by those that they had: the map may be older than a correction. */
let corrected: ReadonlyMap<string, string> = new Map()
/** Answers whether there are any. */
export function takeCorrectedCodes(lots: readonly Partial<Lot>[]) {
  corrected = new Map(
    [...lotsByKey(lots)].flatMap(([key, lot]) => {
      const today = lotKeyOf(lot.idvc_danhmuc_lo)
      return today && today !== key ? [[key, today] as const] : []
    }),
  )
  return corrected.size > 0
}
/** The key that a lot of the map has today, if its code was corrected since. */
export const correctedKey = (feature: GardenFeature) => corrected.get(getLotId(feature))
/** All keys that the lot of this one has and had: what drivers recorded stands under that of their map. */
export function keysOfLot(key: string): string[] {
  const today = corrected.get(key) ?? key
  return [today, ...[...corrected].flatMap(([former, now]) => (now === today ? former : []))]
}

/** The kinds of alerts that are open on a lot of the map. */
export function alertTypesOf(feature: GardenFeature): string[] {
  const key = getLotId(feature)
  const keys = [key, correctedKey(feature) ?? '', lotKeyOf(getLotName(feature))]
  return [...new Set(keys.flatMap((one) => page.lotAlerts[one]?.alertTypes ?? []))]
}

let shown = 0

/** What is open on each lot: kinds in the order met, each once. */
export function alertsByLot(alerts: (Partial<GardenAlert> & { id: string })[]): Record<string, LotAlerts> {
  const lots: Record<string, LotAlerts> = {}
  for (const { id, lotId, lotName = '', alertType, alertTypes = [] } of alerts) {
    if (!lotId) continue
    const lot = (lots[lotKeyOf(lotId)] ??= { alertTypes: [], docIds: [], lotName })
    for (const type of [alertType, ...alertTypes]) if (type && !lot.alertTypes.includes(type)) lot.alertTypes.push(type)
    lot.docIds.push(id)
  }
  return lots
}

/** Refreshes them; those known before stay until the server answers. */
export async function loadAlerts(): Promise<void> {
  if (!page.currentUser) return
  if (!navigator.onLine) return void readLater(loadAlerts)
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    const late = new Promise<never>((_, fail) => {
      timer = setTimeout(() => fail(new Error('quá hạn 8 giây')), TIMEOUT_MS)
    })
    const read = async () => {
      const { answered, collection, db, getDocs, query, where } = await import('#danduong/documents')
      const open = query(collection(db, ALERTS), where('status', 'in', ['active', 'assigned', 'pending']))
      return answered(await getDocs(open)).docs.map((alert) => ({ ...(alert.data() as GardenAlert), id: alert.id }))
    }
    page.lotAlerts = alertsByLot(await Promise.race([read(), late]))
    updateAlertButton(Object.keys(page.lotAlerts).length)
    changed('lotAlerts')
  } catch (error) {
    console.warn('[Cảnh báo]', error)
    readLater(loadAlerts, error)
  } finally {
    clearTimeout(timer)
  }
}

function updateAlertButton(count: number) {
  if (count <= 0) return
  shown = count
  redraw()
}
export function hideAlertButton() {
  shown = 0
  redraw()
}
export const alertCount = () => shown

publish({ loadAlerts, updateAlertButton })
declare module '#utils/news' {
  interface News {
    /** The server has said which lots have open alerts. */
    lotAlerts: void
  }
}
