// What the laboratory page keeps on the device, to show it before the server answers: large lists in a database of its
// own with a copy in memory, everything else in the browser's small store.
import { openDB } from 'idb'
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, RECEIVE_LOG, TESTS_LATEX } from '#records/laboratory'
import { CONTROL_SHEETS, ENV_SHEETS } from '#records/laboratory-registers'
import { LAB_CACHE } from '#utils/catalog-store'
import { Timestamp } from '#utils/db'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'

const large = new Set([RECEIVE_LOG, LATEX_SAMPLES, LATEX_RECEIVE_LOG, TESTS_LATEX, ENV_SHEETS, CONTROL_SHEETS])
const memory = new Map<string, string>()
let filled = false
/** The browser has no database for this page: then everything lies in the small store. */
let broken = false

let opening: ReturnType<typeof open> | undefined
const open = () =>
  openDB(LAB_CACHE.database, 1, {
    upgrade: (database) => void database.createObjectStore(LAB_CACHE.store),
    blocking: (_now, _next, event) => (event.target as IDBDatabase).close(),
  })
/** Fails, always again, where the browser refuses. */
const database = () => (opening ??= open())

export const databaseWorks = () => !broken
export const readValue = async (key: string): Promise<unknown> => (await database()).get(LAB_CACHE.store, key)
export const writeValue = async (key: string, value: unknown) => (await database()).put(LAB_CACHE.store, value, key)

const isEmpty = (text: unknown) => typeof text !== 'string' || !text || text === '[]'

/** Fills the memory from the device, once per page. Lists that still lie in the small store move over. */
export const _cacheHydrate = () => (filling ??= fill())
let filling: Promise<void> | undefined

async function fill() {
  try {
    await database()
  } catch (error) {
    broken = true
    return console.warn('[bộ nhớ máy] không mở được, dùng bộ nhớ nhỏ của trình duyệt:', error)
  }
  await Promise.all(
    [...large].map(async (key) => {
      let text = await readValue(key).catch(() => undefined)
      const old = isEmpty(text) ? deviceText(key) : null
      if (old) {
        text = old
        await writeValue(key, old).then(
          () => keepOnDevice(key, undefined),
          (error: unknown) => console.warn(`[bộ nhớ máy] ${key} chưa chuyển được:`, error),
        )
      }
      if (typeof text === 'string' && !memory.has(key)) memory.set(key, text) // what was written meanwhile is newer
    }),
  )
  filled = true
}

/** The kept JSON text, at once; null when there is none. */
function _cacheGetSync(key: string): string | null {
  return large.has(key) && !broken && (filled || memory.has(key)) ? (memory.get(key) ?? null) : deviceText(key)
}

/** A sign-out takes these lists along. */
function noteList(key: string) {
  const noted = deviceValue<string[]>(LAB_CACHE.lists) ?? []
  if (!noted.includes(key)) keepOnDevice(LAB_CACHE.lists, [...noted, key])
}

/**
 * False when the old copy stays. An empty list nearly always means that loading has not ended, and is refused, unless
 * the caller knows that the last row is `gone`.
 */
export function _lsSet(key: string, value: unknown, gone = false): boolean {
  const inMemory = large.has(key) && !broken
  if (!gone && Array.isArray(value) && !value.length && (inMemory || !isEmpty(deviceText(key)))) {
    console.warn(`[bộ nhớ máy] không ghi danh sách rỗng lên ${key}`)
    return false
  }
  let text: string
  try {
    text = JSON.stringify(value)
  } catch (error) {
    console.warn(`[bộ nhớ máy] ${key}:`, error)
    return false
  }
  if (!inMemory) {
    const kept = keepOnDevice(key, text)
    if (kept) noteList(key)
    else console.warn(`[bộ nhớ máy] đầy, ${key} giữ bản cũ; số liệu vẫn đọc từ máy chủ`)
    return kept
  }
  memory.set(key, text)
  writeValue(key, text).catch((error: unknown) => console.warn(`[bộ nhớ máy] ${key}:`, error))
  return true
}

const DEEPEST = 5 // a list, its records, their rows, and the fields of those

/** Makes stored times of what JSON left of them, in place. */
export function _hoiSinhTs<Value>(value: Value, depth = 0): Value {
  if (!value || typeof value !== 'object' || depth >= DEEPEST) return value
  const holder = value as Record<string, unknown>
  for (const key in holder) {
    const one = holder[key] as { seconds?: unknown; nanoseconds?: unknown } | null
    if (!one || typeof one !== 'object') continue
    if (typeof one.seconds === 'number' && typeof one.nanoseconds === 'number')
      holder[key] = new Timestamp(one.seconds, one.nanoseconds)
    else _hoiSinhTs(one, depth + 1)
  }
  return value
}

/** A kept list with its times; empty when there is none. */
export function keptRows<Row>(key: string): Row[] {
  try {
    const rows = JSON.parse(_cacheGetSync(key) ?? '') as unknown
    return Array.isArray(rows) ? _hoiSinhTs(rows as Row[]) : []
  } catch {
    return []
  }
}

const names = { _cacheHydrate, _cacheGetSync, _lsSet, _hoiSinhTs }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
