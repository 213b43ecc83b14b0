// What the console reads out of a full inventory into the list's summary: after each report, and when all are judged anew.
import type { DeviceSummary, InventoryGroups, Program, Threat } from '#records/it-assets'
import { instantOf } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'
import { biosYearOf } from './hardware'
import { classifyLicences, itamCrackSignals } from './licences'

const MOST_SIGNALS = 12
const MOST_HITS = 30

/** Windows names the month first. Milliseconds; 0 for what is no date. */
export function patchTime(typed: unknown): number {
  const text = String(typed ?? '').trim()
  const [, month, day, year] = /^(\d{1,2})\/(\d{1,2})\/(\d{4})$/.exec(text) ?? []
  const [, y = year, m = month, d = day] = /^(\d{4})(\d\d)(\d\d)$/.exec(text) ?? []
  if (y) return instantOf(`${y}-${m}-${d}`)?.getTime() ?? 0
  return Date.parse(text) || 0
}

/** A clock that ran ahead once would count as patched for ever. */
function lastPatch(patches: { installed_on?: string }[]) {
  const tomorrow = rightNow() + 86_400_000
  const times = patches.map(({ installed_on }) => patchTime(installed_on))
  return times.reduce((last, time) => (time > last && time < tomorrow ? time : last), 0)
}

/** Free viewers, trials and helpers whose names hold a watched one. */
const WATCH_EXCLUDE_RE = /\b(?:viewer|reader|trial|free edition|update|plug-?in|language|redistributable|uninstall)\b/i

const keywords = (list: readonly string[] = []) => list.map((one) => one.trim().toLowerCase()).filter(Boolean)

/** Each hit is the program's name and version. */
export function watched(programs: readonly Program[], watchlist: readonly string[] | undefined): string[] {
  const wanted = keywords(watchlist)
  return programs.flatMap(({ name, version }) => {
    const shown = String(name ?? '')
    const hit = wanted.some((one) => shown.toLowerCase().includes(one)) && !WATCH_EXCLUDE_RE.test(shown)
    return hit ? [version ? `${shown} ${version}` : shown] : []
  })
}

/** Defender's states of a threat: cleaned, quarantined, removed, blocked. What somebody allowed (5) still runs. */
const HANDLED = [2, 3, 4, 6]
export const isThreatHandled = ({ statusId }: Threat) => HANDLED.includes(Number(statusId))

/** The summary's fields that the console owns. Without a watch list its two fields stay as they are. */
export function judgedFields(groups: InventoryGroups, watchlist?: readonly string[]): DeviceSummary {
  const { programs = [], patches = [] } = groups.software ?? {}
  const licences = classifyLicences(groups.license)
  const fields: DeviceSummary = {
    ...(groups.license && licences),
    lastPatchTs: lastPatch(patches),
    patchCount: patches.length,
    biosYear: biosYearOf(groups),
  }
  try {
    const { signals, score, verdict } = itamCrackSignals(groups, licences)
    Object.assign(fields, { crackSignals: signals.slice(0, MOST_SIGNALS), crackScore: score, crackVerdict: verdict })
  } catch (error) {
    console.warn('[ITAM] signals:', error) // an inventory of an unknown form: the earlier judgement stays
  }
  if (keywords(watchlist).length) {
    const hits = watched(programs, watchlist)
    Object.assign(fields, { watchHits: hits.slice(0, MOST_HITS), watchCount: hits.length })
  }
  return fields
}
