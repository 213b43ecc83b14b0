// What the board reads beside the guards' reports: installed builds, the newest release, and today's troubles.
import { redraw } from '#components/screens'
import { type DeviceReport, GUARD_EVENTS, type GuardEvent } from '#records/guards'
import { today } from '#utils/dates'
import { watchedPeople } from '#diemdanh/watch/people'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { get, liveDatabase, ref } from '#utils/server/live'
import { settings } from '#utils/settings'
import type { LatestApp } from './core/devices'

const MINUTE = 60_000

/**
 * Shared with whoever draws the board: napApkDevices replaces the fields and then redraws. `at` is
 * when the last load began, 0 before the first.
 */
export const installedApps = {
  devices: {} as Record<string, DeviceReport | undefined>,
  latest: null as LatestApp | null,
  at: 0,
}
export const signalLosses = { counts: {} as Record<string, { lost: number; gpsOff: number } | undefined>, at: 0 }

/** Heads of units see the devices of their own guards. */
async function installed(): Promise<typeof installedApps.devices | null> {
  const { ids } = watchedPeople
  // Without a list of ids the whole branch is read at once; with one, each person is read singly
  // and those without a report are left out.
  if (!ids) return (await get(ref(liveDatabase, 'apk_devices'))).val() as typeof installedApps.devices | null
  const found = await Promise.all(ids.map((id) => get(ref(liveDatabase, `apk_devices/${id}`))))
  return Object.fromEntries(found.flatMap((one) => (one.exists() ? [[one.key!, one.val() as DeviceReport]] : [])))
}

async function napApkDevices() {
  // An empty list of people returns before `at` is set, so the load can run as soon as there is
  // somebody to watch.
  if (Date.now() - installedApps.at < 5 * MINUTE || watchedPeople.ids?.length === 0) return
  // Set before the first await, so that a second call meanwhile returns at once. A failed load
  // also waits out the five minutes.
  installedApps.at = Date.now()
  // Each read catches its own failure; otherwise one that fails would take the other's result with
  // it.
  const [devices, release] = await Promise.all([
    installed().catch((error) => {
      console.warn('[apk_devices]', error)
      return null
    }),
    fetch(`${settings.releaseSite}/latest.json?t=${Date.now()}`, { cache: 'no-store' })
      .then((response) => response.json() as Promise<{ version?: string; versionCode?: number }>)
      .catch(() => ({ version: '', versionCode: 0 })),
  ])
  installedApps.devices = devices ?? {}
  // Without a version code there is no release to compare with, and appInfo then calls no version
  // outdated.
  installedApps.latest = release.versionCode ? { v: release.version ?? '', code: release.versionCode } : null
  redraw()
}

/** A failed read leaves the former counts. */
async function loadEvents() {
  if (Date.now() - signalLosses.at < 2 * MINUTE) return
  signalLosses.at = Date.now()
  try {
    const found = answered(await getDocs(query(collection(db, GUARD_EVENTS), where('date', '==', today()))))
    const counts: typeof signalLosses.counts = {}
    for (const one of found.docs) {
      const { odoo_id: id, eventType } = one.data() as GuardEvent
      if (!id) continue
      const own = (counts[id] ??= { lost: 0, gpsOff: 0 })
      if (eventType === 'signal_lost') own.lost++
      if (eventType === 'denied') own.gpsOff++
    }
    // The counts are replaced only when all events are counted, so a redraw in between still shows
    // the former ones whole.
    signalLosses.counts = counts
    redraw()
  } catch (error) {
    console.warn('[guard-control] gps_events:', error)
  }
}

export const refreshDevices = () => Promise.all([napApkDevices(), loadEvents()])
