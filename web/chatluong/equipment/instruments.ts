// The calibration list. `calibList` holds the instruments of one year, this one unless another is looked at: the test
// sheets offer them.
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import { followCurrent, thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { deviceNumber, listedAmong } from './core/devices'
import { labList } from '#chatluong/frame/lists'
import { equipment, refill } from '#chatluong/frame/page'

export const calibList: CalibrationItem[] = []
let year = thisYear()
const follow = followCurrent(thisYear)

const byNumber = (a: CalibrationItem, b: CalibrationItem) => (a.stt ?? 0) - (b.stt ?? 0)
const show = () => refill(calibList, calibration.rows.filter((one) => +one.year === year).sort(byNumber))

export const calibration = labList<CalibrationItem>(CALIBRATION_LIST, { order: byNumber, renewed: show })

export const shownYear = () => year
export function showYear(chosen: number) {
  year = chosen
  show()
}
/** The page may have stayed open since last year. */
export function followYear() {
  const now = follow(year)
  if (now !== year) showYear(now)
}

/**
 * What a test can have used. The new year's list is drawn up over days: until it says for which tests a device serves, the
 * last one does, also for devices in use that it does not have yet.
 */
export function offeredInstruments(): CalibrationItem[] {
  const earlier = calibration.rows.filter((one) => +one.year < year).sort((a, b) => +b.year - +a.year || byNumber(a, b))
  const meant = listedAmong(equipment)
  /** By the device, which may have got another number since. */
  const keyOf = (item: CalibrationItem) => meant(item)[0]?.id ?? deviceNumber(item.soHieu)
  // Rows copied from the register say nothing of tests, perhaps for years.
  let known: Map<string, CalibrationItem['chiTieuSD']> | undefined
  function testsOf(item: CalibrationItem) {
    known ??= new Map(
      earlier.flatMap((one) => (one.chiTieuSD ? [[keyOf(one), one.chiTieuSD] as const] : [])).reverse(), // the latest holds
    )
    const key = keyOf(item)
    return key ? known.get(key) : undefined
  }
  const last = earlier
    .filter((one) => +one.year === +earlier[0]!.year)
    .map((one) => ({ ...one, chiTieuSD: one.chiTieuSD ?? testsOf(one) }))
  if (!calibList.length) return last
  if (year !== thisYear()) return calibList
  const inUse = new Set(equipment.filter(({ status }) => status !== 'broken').map(({ id }) => id))
  const listed = new Set(calibList.map(keyOf))
  return [
    ...calibList.map((one) => (one.chiTieuSD?.length ? one : { ...one, chiTieuSD: testsOf(one) })),
    ...last.filter((one) => inUse.has(keyOf(one)) && !listed.has(keyOf(one))),
  ]
}

let loading: Promise<boolean> | undefined
/** Read once; a failed reading is tried again the next time. */
export async function ensureCalibListLoaded() {
  followYear()
  loading ??= calibration.load()
  if (!(await loading)) loading = undefined
}

publish({ calibList, ensureCalibListLoaded })
