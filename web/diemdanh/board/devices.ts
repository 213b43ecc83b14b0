// What the board reads beside the guards' reports: installed builds, the newest release, and today's troubles.
import { redraw } from '#components/screens'
import { type DeviceReport, GUARD_EVENTS, type GuardEvent } from '#records/guards'
import { today } from '#utils/dates'
import { watched } from '#diemdanh/watch/people'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { get, live, ref } from '#utils/server/live'
import { settings } from '#utils/settings'
import type { Latest } from './core/devices'

const MINUTE = 60_000

export const apk = { devices: {} as Record<string, DeviceReport | undefined>, latest: null as Latest | null, at: 0 }
export const events = { counts: {} as Record<string, { lost: number; gpsOff: number } | undefined>, at: 0 }

/** Heads of units see the devices of their own guards. */
async function installed(): Promise<typeof apk.devices | null> {
  const { ids } = watched
  if (!ids) return (await get(ref(live, 'apk_devices'))).val() as typeof apk.devices | null
  const found = await Promise.all(ids.map((id) => get(ref(live, `apk_devices/${id}`))))
  return Object.fromEntries(found.flatMap((one) => (one.exists() ? [[one.key!, one.val() as DeviceReport]] : [])))
}

async function napApkDevices() {
  if (Date.now() - apk.at < 5 * MINUTE || watched.ids?.length === 0) return
  apk.at = Date.now()
  const [devices, release] = await Promise.all([
    installed().catch((error) => {
      console.warn('[apk_devices]', error)
      return null
    }),
    fetch(`${settings.releaseSite}/latest.json?t=${Date.now()}`, { cache: 'no-store' })
      .then((response) => response.json() as Promise<{ version?: string; versionCode?: number }>)
      .catch(() => ({ version: '', versionCode: 0 })),
  ])
  apk.devices = devices ?? {}
  apk.latest = release.versionCode ? { v: release.version ?? '', code: release.versionCode } : null
  redraw()
}

/** A failed read leaves the former counts. */
async function loadEvents() {
  if (Date.now() - events.at < 2 * MINUTE) return
  events.at = Date.now()
  try {
    const found = answered(await getDocs(query(collection(db, GUARD_EVENTS), where('date', '==', today()))))
    const counts: typeof events.counts = {}
    for (const one of found.docs) {
      const { odoo_id: id, eventType } = one.data() as GuardEvent
      if (!id) continue
      const own = (counts[id] ??= { lost: 0, gpsOff: 0 })
      if (eventType === 'signal_lost') own.lost++
      if (eventType === 'denied') own.gpsOff++
    }
    events.counts = counts
    redraw()
  } catch (error) {
    console.warn('[guard-control] gps_events:', error)
  }
}

export const refreshDevices = () => Promise.all([napApkDevices(), loadEvents()])
