// Settings of the laboratory that administrators edit: one document each, and a copy on the device, by which the page
// grades lots without a network.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { db, doc, getDoc, setDoc } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { whenSaved } from '#utils/when-saved'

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

/** Reads a settings document into what it holds. */
export async function readSettings(path: string, take: (stored: Record<string, any>) => void) {
  try {
    const snapshot = await getDoc(doc(db, path))
    if (snapshot.exists()) take(snapshot.data())
    redraw()
  } catch (error) {
    console.warn(`[${path}]`, (error as Error).message)
  }
}

/** Writes the whole document; says what became of it. A refusal is thrown: the form keeps what was typed. */
export async function writeSettings(path: string, data: object, said: string) {
  const saved = await whenSaved(setDoc(doc(db, path), data))
  showToast(saved ? said : 'Đã lưu offline!', saved ? 'success' : 'warning')
}
