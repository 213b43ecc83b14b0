// What test sheets say of instruments that were not fit, or overdue, on the day of the test.
import { setImmediate as breathe } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Backend } from '#backend/services'
import { LAB_EQUIPMENT, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import { type DeviceRecord, EQUIPMENT_RECORDS, type LabDevice } from '#records/laboratory-devices'
import type { EquipmentRun, TestSheet } from '#records/laboratory-sheets'
import { hasFailed } from '#chatluong/equipment/core/control-plan'
import { listedAmong } from '#chatluong/equipment/core/devices'
import { namesOf, overdueOn, saysOverdue, UNFIT, unfitness } from '#chatluong/sheets/core/equipment-rules'
import { addDays, today } from '#utils/dates'
import { onWrite, type Written } from './index'
import { keep } from './laboratory-evidence'

type Documents = Backend['documents']

/** The rows of the latest list that bear these names. */
function listedAs(documents: Documents, names: string[]) {
  const listed = documents.list<CalibrationItem>(CALIBRATION_LIST, { where: [['tenThietBi', 'in', names]] })
  const years = listed.map(({ data }) => Number(data.year)).filter((year) => year <= Number(today().slice(0, 4)))
  return listed.flatMap(({ data }) => (Number(data.year) === Math.max(...years) ? data : []))
}
const devicesOf = (documents: Documents) =>
  documents.list<LabDevice>(LAB_EQUIPMENT).map(({ id, data }) => ({ ...data, id }))

/**
 * An instrument that is not fit, or overdue, says so on the sheet, whether the page that chose it wrote that down or not. It stays
 * said of these lots: a calibration afterwards does not change what they were tested with.
 */
function tellUnfit({ backend: { documents }, path, before, after }: Written) {
  const { testDate, equipAssignments: runs = [] } = (after ?? {}) as Partial<TestSheet>
  const known = (before?.equipAssignments ?? []) as EquipmentRun[]
  const isNew = (run: EquipmentRun) => !known.some((one) => isDeepStrictEqual(one, run))
  const names = namesOf(runs.filter(isNew))
  if (!names.length || !testDate) return
  const items = listedAs(documents, names)
  const devices = devicesOf(documents)
  const found = names.map((name) => [name, unfitness(name, testDate, items, devices)]).filter(([, why]) => why)
  const saidOf = ({ lots = [] }: EquipmentRun) =>
    known.flatMap((one) => (one.lots?.some((lot) => lots.includes(lot)) ? Object.entries(one.warnings ?? {}) : []))
  const told = runs.map((run) => {
    const own = isNew(run)
      ? [...found, ...saidOf(run)].filter(([name]) => namesOf([run]).includes(name!) && !run.warnings?.[name!])
      : []
    return own.length ? { ...run, warnings: { ...run.warnings, ...Object.fromEntries(own) } } : run
  })
  if (!isDeepStrictEqual(told, runs)) documents.update(path, { equipAssignments: told })
}

/** Certificates come some weeks after the calibration. */
const COMES_WITHIN = 45

/**
 * Calibrated before the test, an instrument was not overdue, though its certificate came later; and it was, where that was
 * another device's. Nor had it failed then; or it had, and the paper says so a week later. What the sheets said before stays
 * in the log.
 */
async function tellAnew({ backend, id: deviceId, before, after, by }: Written) {
  const { documents } = backend
  const [old, device] = [before, after] as unknown as (LabDevice | null)[]
  const isSame =
    old?.calibDate === device?.calibDate &&
    old?.nextCalibDate === device?.nextCalibDate &&
    !!old?.khongDat === !!device?.khongDat
  if (!old || !device?.calibDate || isSame) return
  const devices = devicesOf(documents)
  const rows = documents.list<CalibrationItem>(CALIBRATION_LIST).map(({ data }) => data)
  const meantBy = listedAmong(devices)
  const names = new Set(rows.flatMap((row) => (meantBy(row)[0]?.id === deviceId ? (row.tenThietBi ?? []) : [])))
  if (!names.size) return
  const items = listedAs(documents, [...names])
  const records = documents.list<DeviceRecord>(EQUIPMENT_RECORDS, { where: [['equipId', '==', deviceId]] })
  const failedBy = (day: string) => hasFailed(records.flatMap(({ data }) => (data.ngay <= day ? data : [])))
  const isFitAgain = !!old.khongDat && !device.khongDat
  const mayGo = (said: string | undefined, day: string) =>
    !said || saysOverdue(said) || (isFitAgain && said === UNFIT && !failedBy(day))
  // Where a fit one bears the same name, that was meant.
  const hadFailed = (name: string, day: string) =>
    !!device.khongDat && failedBy(day) && !!unfitness(name, day, items, devices)
  const whyOn = (name: string, day: string) => (hadFailed(name, day) ? UNFIT : overdueOn(name, day, items, devices))
  const since = addDays(today(), -COMES_WITHIN)
  const from = device.calibDate > since ? device.calibDate : since
  for (const name of [TESTS_SVR, TESTS_LATEX]) {
    await breathe() // weeks of sheets: others get their answers in between
    for (const { id, path, data } of documents.list<TestSheet>(name, { where: [['testDate', '>=', from]] })) {
      const { testDate, equipAssignments: runs = [] } = data
      const told = runs.map((run) =>
        namesOf([run])
          .filter((one) => names.has(one) && mayGo(run.warnings?.[one], testDate))
          .reduce((now, one) => withWarning(now, one, whyOn(one, testDate)), run),
      )
      if (isDeepStrictEqual(told, runs)) continue
      documents.update(path, { equipAssignments: told })
      const now = { ...data, equipAssignments: told }
      keep({ backend, path, id, above: {}, before: { ...data }, after: now, judged: true, by }, name, /^equipAssig/)
    }
  }
}
function withWarning({ warnings: before, ...run }: EquipmentRun, name: string, why: string): EquipmentRun {
  const { [name]: _said, ...others } = before ?? {}
  const warnings = why ? { ...others, [name]: why } : others
  return Object.keys(warnings).length ? { ...run, warnings } : run
}

for (const name of [TESTS_SVR, TESTS_LATEX])
  onWrite(name, (written) => {
    if (written.judged) tellUnfit(written)
  })
onWrite(LAB_EQUIPMENT, tellAnew)
