// The small lists that the laboratory page keeps in the browser's store, and by their published names also the device's
// copies of the long ones, which `utils/lists/kept-collection` holds.
import { LATEX_SAMPLES, SAMPLES, TESTS_SVR } from '#records/laboratory'
import { LAB_LISTS } from '#utils/lists/catalog-store'
import { Timestamp } from '#utils/db'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { keptCollection } from '#utils/lists/kept-collection'
import { publish } from '#utils/modules'

const long = new Map<string, string>()
/** From then on `keptText` knows the long lists, as the device has them now. */
const readKeptLists = async () => {
  for (const name of [SAMPLES, LATEX_SAMPLES, TESTS_SVR] as const)
    long.set(name, JSON.stringify(await keptCollection(name).kept()))
}

/** The kept JSON text, at once; null when there is none. */
const keptText = (key: string): string | null => long.get(key) ?? deviceText(key)

/** A sign-out takes these lists along. */
function noteList(key: string) {
  const noted = deviceValue<string[]>(LAB_LISTS) ?? []
  if (!noted.includes(key)) keepOnDevice(LAB_LISTS, [...noted, key])
}

/**
 * False when the old copy stays. An empty list nearly always means that loading has not ended, and is refused, unless
 * the caller knows that the last row is `gone`.
 */
export function keepListOnDevice(key: string, value: unknown, gone = false): boolean {
  if (!gone && Array.isArray(value) && !value.length && ![null, '', '[]'].includes(deviceText(key))) {
    console.warn(`[bộ nhớ máy] không ghi danh sách rỗng lên ${key}`)
    return false
  }
  const kept = keepOnDevice(key, typeof value === 'string' ? JSON.stringify(value) : value)
  if (kept) noteList(key)
  else console.warn(`[bộ nhớ máy] đầy, ${key} giữ bản cũ; số liệu vẫn đọc từ máy chủ`)
  return kept
}

const MAX_DEPTH = 5 // a list, its records, their rows, and the fields of those

/** Makes stored times of what JSON left of them, in place. */
export function reviveTimes<Value>(value: Value, depth = 0): Value {
  if (!value || typeof value !== 'object' || depth >= MAX_DEPTH) return value
  const holder = value as Record<string, unknown>
  for (const key in holder) {
    const one = holder[key] as { seconds?: unknown; nanoseconds?: unknown } | null
    if (!one || typeof one !== 'object') continue
    if (typeof one.seconds === 'number' && typeof one.nanoseconds === 'number')
      holder[key] = new Timestamp(one.seconds, one.nanoseconds)
    else reviveTimes(one, depth + 1)
  }
  return value
}

/** A kept list with its times; empty when there is none. */
export function keptRows<Row>(key: string): Row[] {
  const rows = deviceValue<Row[]>(key)
  return Array.isArray(rows) ? reviveTimes(rows) : []
}

publish({ _cacheHydrate: readKeptLists, _cacheGetSync: keptText, _lsSet: keepListOnDevice, _hoiSinhTs: reviveTimes })
