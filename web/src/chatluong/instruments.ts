// The instruments of this year's calibration list, which the test sheets offer.
import { redraw } from '#components/screens'
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import { collection, db, getDocs, query, where } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { thisMonth } from '#utils/dates'
import { publish } from '#utils/modules'
import { refill } from './page'

export const calibList: CalibrationItem[] = []

let loading: Promise<void> | undefined
/** Read once; a failed reading is tried again the next time. */
export const ensureCalibListLoaded = () => (loading ??= calibList.length ? Promise.resolve() : load())

async function load() {
  const year = Number(thisMonth().slice(0, 4))
  const key = `equipCalibList_${year}`
  try {
    const found = await getDocs(query(collection(db, CALIBRATION_LIST), where('year', '==', year)))
    const items = found.docs.map((one) => ({ ...one.data(), id: one.id }) as CalibrationItem)
    items.sort((a, b) => (a.stt ?? 0) - (b.stt ?? 0))
    refill(calibList, items.length ? items : (deviceValue<CalibrationItem[]>(key) ?? []))
    if (items.length) keepOnDevice(key, items)
  } catch (error) {
    console.warn('Load calib list error:', (error as Error).message)
    refill(calibList, deviceValue<CalibrationItem[]>(key) ?? [])
    loading = undefined
  }
  redraw()
}

const names = { calibList, ensureCalibListLoaded }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
