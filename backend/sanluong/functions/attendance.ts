// The attendance of tappers by month, made of tapping plans and weighings.
import type { Backend } from '#backend/services'
import { onThread, oneByOne } from '#backend/threads/index'
import { ATTENDANCE_MONTHS, type AttendanceMonth } from '#records/attendance-months'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import { WEIGHINGS, type Weighing } from '#records/weighings'
import type { Worker } from '#records/workers'
import { monthTable } from '#sanluong/attendance/core/month'
import { leavers, panelPeriods } from '#sanluong/attendance/core/placement'
import { isDay, monthRange, today } from '#utils/dates'
import { documentId } from '#utils/text'
import { FunctionError, only, plainRequest } from '#backend/functions/registry'

/** Tells the rows of each month. */
export const attendanceOf = onThread(
  import.meta.url,
  'attendanceOf',
  async (documents, months: string[], tell: (made: { month: string; rows: AttendanceMonth[] }) => Promise<void>) => {
    const list = <Row>(name: string, where: [string, '>=' | '<=', string][] = []) =>
      documents.list<Row>(name, { where }).map(({ data }) => data)
    // The register and the panels are read once, ahead of the loop, and serve all the months that
    // were asked for.
    const workers = list<Worker>(COL.workers)
    const names = new Map(workers.map(({ idnhanvien, ten_nhanvien = '' }) => [idnhanvien, ten_nhanvien]))
    const known = {
      periods: panelPeriods(list<Panel>(COL.phancao)),
      resigned: leavers(workers),
      nameOf: (worker: string) => names.get(worker) ?? '',
      today: today(),
    }
    // A month's plans and weighings are read in its own turn, and the next month waits until the
    // receiver has finished with this one. A whole year is therefore not gathered into one table.
    for (const month of months) {
      const table = monthTable(month, known)
      const { from, to } = monthRange(month)
      // Both bounds are inclusive, so the first and the last day of the month belong to it.
      const days: [string, '>=' | '<=', string][] = [
        ['ngay', '>=', from],
        ['ngay', '<=', to],
      ]
      table.add(list<TappingPlan>(TAPPING_PLANS, days), list<Weighing>(WEIGHINGS, days))
      // Taken once for each month, so that its rows carry the same time of making.
      const tinhLuc = new Date()
      await tell({ month, rows: table.rows().map((row) => ({ ...row, tinhLuc })) })
    }
  },
)

/** Writes the months anew; answers how many workers they have in all. */
export const rebuildMonths = oneByOne(async (backend: Backend, months: string[]) => {
  const { documents } = backend
  const sizes = new Map<string, number>()
  await attendanceOf(backend, months, async ({ month, rows: found }) => {
    // The id is made of month and worker, as in 2026-12_CN1, so a second run overwrites a worker's
    // row instead of adding another.
    const rows = new Map(found.map((row) => [documentId(`${month}_${row.idnhanvien}`, '_'), row]))
    const stored = documents.list(ATTENDANCE_MONTHS, { where: [['thang', '==', month]] })
    // Rows stored for this month that the new table lacks are deleted along with the writing. A
    // month that comes out empty thus loses all its rows.
    await documents.commitLarge([
      ...[...rows].map(([id, data]) => ({ set: `${ATTENDANCE_MONTHS}/${id}`, data })),
      ...stored.filter(({ id }) => !rows.has(id)).map(({ path }) => ({ delete: path })),
    ])
    sizes.set(month, rows.size)
  })
  // Somebody with rows in two months counts twice; no months at all give 0.
  return [...sizes.values()].reduce((sum, size) => sum + size, 0)
})

const gardenAdminsOnly = only((ask) => ask.may('garden.manage'), 'Chỉ admin được tính sẵn chấm công.')
plainRequest('recomputeChamCongNow', gardenAdminsOnly, async ({ data, backend }) => {
  const [month, year] = [String(data.thang ?? ''), String(data.year ?? '')]
  // With a first day added, isDay also checks the month: 2026-12 passes, 2026-13 does not. A valid
  // month goes before a year that is sent along, and the two cases answer under different names,
  // workers and total.
  if (isDay(`${month}-01`)) return { success: true, workers: await rebuildMonths(backend, [month]) }
  // Takes 2000 to 2099. An invalid month without a year ends here too, since the year is then an
  // empty text.
  if (!/^20\d\d$/.test(year)) throw new FunctionError('INVALID_ARGUMENT', 'Tháng hoặc năm không hợp lệ.')
  const months = Array.from({ length: 12 }, (_, i) => `${year}-${String(i + 1).padStart(2, '0')}`)
  return { success: true, total: await rebuildMonths(backend, months) }
})
