// Settings of the laboratory that administrators edit: one document each, and a copy on the device, by which the page
// grades lots without a network.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { isStamp } from '#utils/together/both-told'
import { db, doc, type DocumentReference, getDocFromServer, runTransaction } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { networkIsAway, noAnswerError, readLater } from '#utils/network'
import { changed } from '#utils/news'
import { merge } from '#utils/together/merge'
import { readDocuments } from '#utils/lists/whole-collection'

export interface LabSetting<Value> {
  value: Value
  /** What was read or saved, also for the next start; nothing changes nothing. */
  take: (value: Value | undefined | null) => void
}

/** With the device's copy, where there is one. `initial` is made anew each time: nobody changes the defaults. */
export function labSetting<Value>(key: string, initial: () => Value): LabSetting<Value> {
  const setting: LabSetting<Value> = {
    value: deviceValue<Value>(key) ?? initial(),
    take(value) {
      if (value === undefined || value === null) return
      setting.value = value
      keepOnDevice(key, value)
    },
  }
  return setting
}

type Stored = Record<string, any>
let asking: { refs: DocumentReference[]; answer: Promise<(Stored | undefined)[]> } | undefined

function ask() {
  const refs: DocumentReference[] = []
  const answer = Promise.resolve().then(async () => {
    asking = undefined
    if (networkIsAway()) throw noAnswerError() // what waits here would only hold up the device's copy
    return readDocuments<Stored>(refs)
  })
  return { refs, answer }
}

/**
 * A document that is stored at once or not at all, as settings are: none waits on this device. All that are asked for in one
 * moment come in one answer; where that fails, the SDK asks the server for each.
 */
export async function readTogether(path: string): Promise<Stored | undefined> {
  const ref = doc(db, path)
  const { refs, answer } = (asking ??= ask())
  const at = refs.push(ref) - 1
  try {
    return (await answer)[at]
  } catch {
    return (await getDocFromServer(ref)).data()
  }
}

/** By path, as the page has read them. One that has not shows the device's copy, or the usual values. */
const known = new Map<string, Stored>()
export const isUnread = (path: string) => !known.has(path)

type Take = (stored: Stored) => void
/** By path, what the server has not answered yet: lots are judged by what the device has kept, or by the usual values. */
const missed = new Map<string, Take>()
export const areSettingsMissed = () => missed.size > 0
const readMissed = () => missed.forEach((take, path) => void readSettings(path, take))

/** Reads a settings document into what it holds: later, where the server does not answer now. */
export async function readSettings(path: string, take: Take) {
  try {
    const stored = await readTogether(path)
    known.set(path, stored ?? {})
    if (stored) take(stored)
    if (missed.delete(path)) changed('standards')
    redraw()
  } catch (error) {
    console.warn(`[${path}]`, (error as Error).message)
    if (readLater(readMissed, error)) missed.set(path, take)
  }
}

/**
 * Writes what was changed since the page has read them, and answers them as they are stored then: what a colleague has changed
 * meanwhile stays. A refusal is thrown: the form keeps what was typed.
 */
export async function writeSettings<Data extends object>(path: string, data: Data, said: string): Promise<Data> {
  // What stands there unread would be replaced by the usual values.
  if (isUnread(path) && (await readTogether(path)))
    throw new Error('Chưa đọc được cài đặt đang dùng nên chưa lưu. Tải lại trang rồi sửa.')
  const place = doc(db, path)
  const stamps = Object.fromEntries(Object.entries(data).filter(([name]) => isStamp(name)))
  const now = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() ?? {}
    const merged = merge<Stored>({ shown: known.get(path) ?? {}, mine: data, stored }, { key: (_row, at) => at })
    transaction.set(place, { ...merged, ...stamps })
    return merged
  })
  known.set(path, now)
  showToast(said, 'success')
  return now as Data
}
