// A certificate comes some weeks after the calibration: test sheets of these weeks say no longer that the instrument was overdue.
import { setImmediate as breathe } from 'node:timers/promises'
import { LAB_EQUIPMENT, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import type { LabDevice } from '#records/laboratory-devices'
import type { EquipmentRun, TestSheet } from '#records/laboratory-sheets'
import { listedAmong } from '#chatluong/equipment/core/devices'
import { saysOverdue } from '#chatluong/sheets/core/equipment-rules'
import { addDays, today } from '#utils/dates'
import { onChange } from '#backend/jobs/index'

/** Days until the certificate is there, at most. */
const COMES_WITHIN = 45

function withoutOverdue(run: EquipmentRun, names: ReadonlySet<string | undefined>): EquipmentRun {
  const said = Object.entries(run.warnings ?? {})
  const left = said.filter(([name, why]) => !names.has(name) || !saysOverdue(why))
  return left.length < said.length ? { ...run, warnings: Object.fromEntries(left) } : run
}

onChange(LAB_EQUIPMENT, ['calibDate'], async ({ backend: { documents }, id, after: { calibDate } }) => {
  if (!calibDate) return
  const devices = documents.list<LabDevice>(LAB_EQUIPMENT).map((one) => ({ ...one.data, id: one.id }))
  const meantBy = listedAmong(devices)
  const listed = documents.list<CalibrationItem>(CALIBRATION_LIST).map(({ data }) => data)
  /** Under which testers choose it. */
  const names = new Set(listed.filter((item) => meantBy(item)[0]?.id === id).map(({ tenThietBi }) => tenThietBi))
  const since = [calibDate, addDays(today(), -COMES_WITHIN)].sort().at(-1)
  for (const sheets of [TESTS_SVR, TESTS_LATEX]) {
    await breathe() // weeks of sheets: others get their answers in between
    for (const { path, data } of documents.list<TestSheet>(sheets, { where: [['testDate', '>=', since]] })) {
      const runs = data.equipAssignments ?? []
      const equipAssignments = runs.map((run) => withoutOverdue(run, names))
      if (equipAssignments.some((run, at) => run !== runs[at])) documents.update(path, { equipAssignments })
    }
  }
})
