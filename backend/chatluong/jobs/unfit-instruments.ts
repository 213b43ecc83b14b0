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
import { onChange, onWrite, type Written } from '#backend/jobs/index'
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

/** Under these names the lists of all years offer the device to testers. */
function listedNames(documents: Documents, devices: readonly LabDevice[], deviceId: string) {
  const rows = documents.list<CalibrationItem>(CALIBRATION_LIST).map(({ data }) => data)
  const meantBy = listedAmong(devices)
  return new Set(rows.flatMap((row) => (meantBy(row)[0]?.id === deviceId ? (row.tenThietBi ?? []) : [])))
}
const recordsOf = (documents: Documents, deviceId: string) =>
  documents
    .list<DeviceRecord>(EQUIPMENT_RECORDS, { where: [['equipId', '==', deviceId]] })
    .map(({ id, data }) => ({ ...data, id }))
const failedOn = (records: readonly DeviceRecord[], day: string) => hasFailed(records.filter(({ ngay }) => ngay <= day))

type Why = (name: string, day: string, said: string | undefined) => string | undefined
/** What the sheets since then say of these instruments. What they said before stays in the log. */
async function sayAnew({ backend, by }: Written, names: ReadonlySet<string>, day: string, why: Why) {
  const { documents } = backend
  const since = addDays(today(), -COMES_WITHIN)
  const from = day > since ? day : since
  for (const name of [TESTS_SVR, TESTS_LATEX]) {
    await breathe() // weeks of sheets: others get their answers in between
    for (const { id, path, data } of documents.list<TestSheet>(name, { where: [['testDate', '>=', from]] })) {
      const { testDate, equipAssignments: runs = [] } = data
      const told = runs.map((run) =>
        namesOf([run])
          .filter((one) => names.has(one))
          .reduce((now, one) => {
            const said = run.warnings?.[one]
            const next = why(one, testDate, said)
            return next === said ? now : withWarning(now, one, next)
          }, run),
      )
      if (isDeepStrictEqual(told, runs)) continue
      documents.update(path, { equipAssignments: told })
      const now = { ...data, equipAssignments: told }
      keep({ backend, path, id, above: {}, before: { ...data }, after: now, judged: true, by }, name, /^equipAssig/)
    }
  }
}

/**
 * Calibrated before the test, an instrument was not overdue, though its certificate came later; and it was, where that was
 * another device's. Nor had it failed then.
 */
onChange(LAB_EQUIPMENT, ['calibDate', 'nextCalibDate'], async (written) => {
  const { before: old, after: device } = written
  const { documents } = written.backend
  if (!device.calibDate) return
  const devices = devicesOf(documents)
  const names = listedNames(documents, devices, written.id)
  if (!names.size) return
  const items = listedAs(documents, [...names])
  const records = recordsOf(documents, written.id)
  const isFitAgain = !!old.khongDat && !device.khongDat
  await sayAnew(written, names, device.calibDate, (name, day, said) => {
    const mayGo = !said || saysOverdue(said) || (isFitAgain && said === UNFIT && !failedOn(records, day))
    return mayGo ? overdueOn(name, day, items, devices) : said
  })
})

const JUDGED = ['equipId', 'loai', 'ngay', 'ketQua', 'unit'] as const
/** The paper that says that an instrument failed comes after people have gone on working with it; its day may be corrected. */
onWrite(EQUIPMENT_RECORDS, async (written) => {
  const { before: old, after: record } = written
  const { documents } = written.backend
  if (JUDGED.every((field) => old?.[field] === record?.[field])) return
  const days = [old, record].flatMap((one) => one?.ngay || []).sort()
  for (const deviceId of new Set([old, record].flatMap((one) => one?.equipId || []))) {
    const now = recordsOf(documents, deviceId)
    const others = now.filter(({ id }) => id !== written.id)
    const before = old?.equipId === deviceId ? [...others, old] : others
    if (![...now, ...before].some(({ ketQua }) => ketQua === 'Không đạt')) continue
    const devices = devicesOf(documents)
    const names = listedNames(documents, devices, deviceId)
    if (!names.size) continue
    const items = listedAs(documents, [...names])
    // It may have passed since. Where a fit one bears the same name, that was meant.
    const asFailed = devices.map((one) => (one.id === deviceId ? { ...one, khongDat: true } : one))
    await sayAnew(written, names, days[0] ?? '', (name, day, said) => {
      if (!failedOn(now, day)) return said === UNFIT && failedOn(before, day) ? '' : said
      const isFree = !said || saysOverdue(said)
      return isFree && unfitness(name, day, items, asFailed) ? UNFIT : said
    })
  }
})

function withWarning({ warnings: before, ...run }: EquipmentRun, name: string, why: string | undefined): EquipmentRun {
  const { [name]: _said, ...others } = before ?? {}
  const warnings = why ? { ...others, [name]: why } : others
  return Object.keys(warnings).length ? { ...run, warnings } : run
}

for (const name of [TESTS_SVR, TESTS_LATEX])
  onWrite(name, (written) => {
    if (written.judged) tellUnfit(written)
  })
