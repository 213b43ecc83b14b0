// Settings of the laboratory that administrators edit: one document each, and a copy on the device, by which the page
// grades lots without a network.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { db, doc, type DocumentReference, getDoc, setDoc } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { allSent, readDocuments } from '#utils/whole-collection'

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
    await allSent(1000)
    return readDocuments<Stored>(refs)
  })
  return { refs, answer }
}

/** A document; all that are asked for in one moment come in one answer. Without it, as the SDK has them. */
export async function readTogether(path: string): Promise<Stored | undefined> {
  const ref = doc(db, path)
  const { refs, answer } = (asking ??= ask())
  const at = refs.push(ref) - 1
  try {
    return (await answer)[at]
  } catch {
    return (await getDoc(ref)).data()
  }
}

/** By path. A page that has not read its settings shows the device's copy, or the usual values. */
const known = new Set<string>()
export const isUnread = (path: string) => !known.has(path)

/** Reads a settings document into what it holds. */
export async function readSettings(path: string, take: (stored: Stored) => void) {
  try {
    const stored = await readTogether(path)
    known.add(path)
    if (stored) take(stored)
    redraw()
  } catch (error) {
    console.warn(`[${path}]`, (error as Error).message)
  }
}

/** Writes the whole document; says what became of it. A refusal is thrown: the form keeps what was typed. */
export async function writeSettings(path: string, data: object, said: string) {
  // What stands there unread would be replaced by the usual values.
  if (isUnread(path) && (await readTogether(path)))
    throw new Error('Chưa đọc được cài đặt đang dùng nên chưa lưu. Tải lại trang rồi sửa.')
  await setDoc(doc(db, path), data)
  showToast(said)
}
