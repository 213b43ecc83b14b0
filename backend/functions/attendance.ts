// The attendance of tappers by month, made of tapping plans and weighings.
import { setImmediate as breathe } from 'node:timers/promises'
import { partsOf } from '#backend/jobs/yield'
import { mayWrite, staff } from '#backend/rules/people'
import type { Backend } from '#backend/services'
import { ATTENDANCE_MONTHS, type AttendanceMonth } from '#records/attendance-months'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import { WEIGHINGS, type Weighing } from '#records/weighings'
import type { Worker } from '#records/workers'
import { monthTable } from '#sanluong/attendance/core/month'
import { leavers, panelPeriods } from '#sanluong/attendance/core/placement'
import { isGardenAdmin } from '#sanluong/core/rights'
import { isDay, monthRange, today } from '#utils/dates'
import { documentId } from '#utils/text'
import { FunctionError, only, plain } from './registry'

/** What holds for all months. */
function register({ documents }: Backend) {
  const list = <Row>(name: string) => documents.list<Row>(name).map(({ data }) => data)
  const workers = list<Worker>(COL.workers)
  // A worker without a name gets an empty one here, and `nameOf` answers the same for an id that
  // is not in the list.
  const names = new Map(workers.map(({ idnhanvien, ten_nhanvien = '' }) => [idnhanvien, ten_nhanvien]))
  return {
    periods: panelPeriods(list<Panel>(COL.phancao)),
    resigned: leavers(workers),
    nameOf: (worker: string) => names.get(worker) ?? '',
    today: today(),
  }
}

/** Writes the month anew; answers how many workers it has. */
async function rebuildMonth(backend: Backend, month: string, known: ReturnType<typeof register>) {
  const { documents } = backend
  const table = monthTable(month, known)
  const { from, to } = monthRange(month)
  // The month is read in stretches of days, and the table gathers them all before its rows are
  // asked for.
  for (const [first, last] of partsOf(from, to)) {
    const days = <Row>(name: string) =>
      documents
        .list<Row>(name, {
          where: [
            ['ngay', '>=', first],
            ['ngay', '<=', last],
          ],
        })
        .map(({ data }) => data)
    table.add(days<TappingPlan>(TAPPING_PLANS), days<Weighing>(WEIGHINGS))
    // The reads above are synchronous, so this gives other requests a turn between two stretches.
    await breathe()
  }
  const tinhLuc = new Date()
  // The document id is made of month and worker, so a rerun writes over the same documents, and
  // two rows with one id would become one.
  const rows = new Map(
    table.rows().map((row) => [documentId(`${month}_${row.idnhanvien}`, '_'), { ...row, tinhLuc } as AttendanceMonth]),
  )
  // Documents of this month whose worker no longer has a row are deleted in the same commit that
  // sets the new ones. There is no await between this read and the commit, so no other request of
  // this process comes in between.
  const stored = documents.list(ATTENDANCE_MONTHS, { where: [['thang', '==', month]] })
  documents.commit([
    ...[...rows].map(([id, data]) => ({ set: `${ATTENDANCE_MONTHS}/${id}`, data })),
    ...stored.filter(({ id }) => !rows.has(id)).map(({ path }) => ({ delete: path })),
  ])
  return rows.size
}

const gardenAdminsOnly = only((ask) => mayWrite(ask) && isGardenAdmin(staff(ask)), 'Chỉ admin được tính sẵn chấm công.')
plain('recomputeChamCongNow', gardenAdminsOnly, async ({ data, backend }) => {
  const [month, year] = [String(data.thang ?? ''), String(data.year ?? '')]
  // A month wins over a year when both are sent. It is tested by adding a day: "2024-05" becomes
  // "2024-05-01", while "2024-13" makes no day and falls through to the year.
  if (isDay(`${month}-01`)) return { success: true, workers: await rebuildMonth(backend, month, register(backend)) }
  if (!/^20\d\d$/.test(year)) throw new FunctionError('INVALID_ARGUMENT', 'Tháng hoặc năm không hợp lệ.')
  // Read once, so that all twelve months are reckoned from the same workers, periods and `today`.
  const known = register(backend)
  let total = 0
  // Each month commits by itself: if the fifth fails, the first four stay rewritten. Month 1 is
  // padded to "01" to match the form of a single month.
  for (let one = 1; one <= 12; one++)
    total += await rebuildMonth(backend, `${year}-${String(one).padStart(2, '0')}`, known)
  // This adds up rows, not people: a worker with a row in all twelve months counts twelve times.
  return { success: true, total }
})
