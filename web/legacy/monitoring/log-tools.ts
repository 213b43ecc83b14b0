// What the logs of this page share: lists on the device, counts, CSV, addresses without their secrets.
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { csvCell } from '#utils/text'

/** Letters of an entry in `auditLogs`: administrators ask for ten thousand at once. */
export const LARGEST_ENTRY = 50_000

/** What cannot be read is an empty list: the next entry begins it anew. */
export function storedList<Entry>(key: string): Entry[] {
  const list = deviceValue<Entry[]>(key)
  return Array.isArray(list) ? list : []
}

/** Adds to a list of which the newest `most` entries stay; other open pages may add to it, too. False: the device took it not. */
export const addToStored = (key: string, entry: unknown, most: number) =>
  keepOnDevice(key, [...storedList(key), entry].slice(-most))

/** Oldest first; what is more than `most` falls out at the front. */
export function keepNewest<Entry>(list: Entry[], entry: Entry, most: number) {
  list.push(entry)
  if (list.length > most) list.splice(0, list.length - most)
}

export function countBy<Entry>(list: readonly Entry[], keyOf: (entry: Entry) => string): Record<string, number> {
  const counts = new Map<string, number>()
  for (const entry of list) counts.set(keyOf(entry), (counts.get(keyOf(entry)) ?? 0) + 1)
  return Object.fromEntries(counts)
}

export const csvOf = (lines: readonly (readonly unknown[])[]) =>
  lines.map((line) => line.map(csvCell).join(',')).join('\n')

const SECRETS =
  /([?&#;][\w.%-]*(?:token|key|auth|authorization|secret|password|pwd|signature|sig|credential|jwt|sid|sessionid)=)[^&#;\s"'<>()]+/gi

/** Whoever reads a log must not get in with an address from it: values of keys and tokens in its query are masked. */
export const withoutSecrets = (text: string) => text.replace(SECRETS, '$1***')

export const pageAddress = () => withoutSecrets(location.href)
