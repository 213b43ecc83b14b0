// What the stations are judged by: read at the page's start, saved so that two administrators keep each other's changes.
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { ENV_CONFIG, type Recipients, type StationSettings, type StoredThresholds } from '#records/environment'
import { type DocumentData, db, doc, getDoc, runTransaction, type Transaction } from '#utils/db'
import { judgeBy, standardOf } from '#moitruong/core/limits'
import { page } from '#moitruong/page'
import { merge } from '#utils/together/merge'

export const place = (name: string) => doc(db, ENV_CONFIG, name)

export function takeStations({ names, coords }: StationSettings = {}) {
  page.stationNames = names ?? {}
  page.stationCoords = coords ?? {}
}
export function takeRecipients({ emails, enabled, byStation }: Recipients = {}) {
  page.MAIL = { emails: emails ?? [], enabled: enabled !== false, byStation: byStation ?? {} }
}

/** A page that cannot read them goes on with the defaults, and says so. */
export async function loadConfigData() {
  let refused = 0
  const read = async <Stored>(name: string) => {
    try {
      return ((await getDoc(place(name))).data() ?? {}) as Stored
    } catch (error) {
      console.error(`[${name}]`, error)
      if ((error as { code?: string }).code === 'permission-denied') refused++
      return null
    }
  }
  const [thresholds, stations, recipients] = await Promise.all([
    read<StoredThresholds>('thresholds'),
    read<StationSettings>('stations'),
    read<Recipients>('alertRecipients'),
  ])
  page.refused = refused === 3
  page.configFailed = !thresholds || !stations || !recipients
  if (thresholds) page.judge = judgeBy(standardOf(thresholds))
  if (stations) takeStations(stations)
  if (recipients) takeRecipients(recipients)
  redraw()
}

/**
 * Stores what `sent` changed against `shown`, on top of what others have stored since; gives the result. The fields are then
 * filled by it: nobody types into them meanwhile.
 */
export function save<Stored extends DocumentData>(name: string, shown: Stored, sent: Stored) {
  const store = async (transaction: Transaction) => {
    const now = (await transaction.get(place(name))).data()
    const next = merge({ shown, mine: sent, stored: now }, { part: true }) as Stored
    transaction.set(place(name), next)
    return next
  }
  return withProgress('Đang lưu…', () => runTransaction(db, store))
}
