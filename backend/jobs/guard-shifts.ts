// The guards' shifts of a day. Every morning those who watch over them are told in short how the last ones went.
import { setImmediate as breathe } from 'node:timers/promises'
import { sendPush } from '#backend/outside/push'
import { rightsIn } from '#backend/rules/kept-rights'
import { holds } from '#utils/rights'
import type { Backend } from '#backend/services'
import { guards } from '#diemdanh/core/roles'
import { inShort, isShiftSeenBy, shiftOf, type Sign } from '#diemdanh/shifts/core/shifts'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import {
  GUARD_EVENTS,
  GUARD_POINTS,
  GUARD_STATUS,
  type GuardEvent,
  type GuardPoint,
  LIVE_GUARDS,
  type LiveGuard,
  type ShiftReport,
} from '#records/guards'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { addDays, instantOf, showDay, today } from '#utils/dates'
import { compareText } from '#utils/text'
import { daily } from './index'

interface Guard {
  id: string
  name: string
  dept: string
}

const namesIn = ({ documents }: Backend, catalog: string) =>
  new Map(documents.list<{ name?: string }>(catalog).map(({ id, data }) => [id, data.name]))

/** The name of a person's unit: older records have only its id. */
function unitsOf(backend: Backend) {
  const departments = namesIn(backend, DEPARTMENTS)
  return ({ assignments, department = '' }: Personnel) =>
    (assignments?.find(({ isPrimary }) => isPrimary) ?? assignments?.[0])?.departmentName ||
    departments.get(department) ||
    ''
}

function guardsOf(backend: Backend): Guard[] {
  const [positions, unitOf] = [namesIn(backend, POSITIONS), unitsOf(backend)]
  return backend.documents.list<Personnel>(PERSONNEL).flatMap(({ id, data }) => {
    const { assignments, position = '', hoTen, name, username } = data
    const held = [positions.get(position), ...(assignments ?? []).map(({ positionName }) => positionName)]
    if (!isEmployed(data) || !held.some((positionName) => guards({ positionName }))) return []
    return [{ id, name: hoTen || name || username || id, dept: unitOf(data) }]
  })
}

/** What a guard's devices wrote between the noons around the day: the last shift may end in the morning after. */
function signsOf({ documents }: Backend, id: string, day: string): Sign[] {
  const ends = [-1, 1].map((days) => new Date(`${addDays(day, days)}T12:00:00+07:00`))
  const of = <Row>(name: string, who: string) =>
    documents
      .list<Row>(name, {
        where: [
          [who, '==', id],
          ['timestamp', '>=', ends[0]!],
          ['timestamp', '<=', ends[1]!],
        ],
      })
      .map(({ data }) => data)
  const time = (row: { timestamp: GuardPoint['timestamp'] }) => instantOf(row.timestamp)!.getTime()
  return [
    ...of<GuardPoint>(GUARD_POINTS, 'employeeId').map((point) => ({
      time: time(point),
      place: { lat: point.latitude, lng: point.longitude },
    })),
    ...of<GuardEvent>(GUARD_EVENTS, 'odoo_id').map((event) => ({
      time: time(event),
      event: event.eventType,
      why: event.description,
    })),
  ]
}

export async function shiftReport(backend: Backend, date: string): Promise<ShiftReport> {
  const report: ShiftReport = { date, chuaApp: 0, rows: [] }
  for (const guard of guardsOf(backend)) {
    const row = shiftOf(date, signsOf(backend, guard.id, date))
    if (row) report.rows.push({ ...guard, ...row })
    const status = backend.documents.get<LiveGuard>(`${GUARD_STATUS}/${guard.id}`)
    const live = backend.live.get(`${LIVE_GUARDS}/${guard.id}`) as LiveGuard | null
    if (status?.source !== 'native' && live?.source !== 'native') report.chuaApp++
    await breathe()
  }
  report.rows.sort((a, b) => compareText(a.dept, b.dept) || compareText(a.name, b.name))
  return report
}

daily('guard-shifts', '06:00', async (backend) => {
  const date = addDays(today(), -1)
  const report = await shiftReport(backend, date)
  if (!report.rows.length) return
  /** Heads of units read of their own guards; '' stands for the whole company. */
  const readers = new Map<string, string[]>()
  const unitOf = unitsOf(backend)
  for (const [at, { id, data }] of backend.documents.list<Personnel>(PERSONNEL).entries()) {
    if (at % 50 === 0) await breathe()
    const rights = rightsIn(backend.store, id)
    if (!holds(rights, 'attendance.lead:*')) continue
    const unit = holds(rights, 'attendance.all') ? '' : unitOf(data) || '-'
    readers.set(unit, [...(readers.get(unit) ?? []), id])
  }
  for (const [unit, to] of readers) {
    const rows = report.rows.filter((row) => isShiftSeenBy({ departmentName: unit, seesAll: !unit }, row))
    if (!rows.length) continue
    await sendPush(backend, {
      to,
      title: `Ca trực bảo vệ ngày ${showDay(date)}`,
      body: inShort({ ...report, rows, chuaApp: unit ? 0 : report.chuaApp }),
      data: { type: 'GUARD_SHIFTS', link: `/app-diemdanh?baocao=${date}` },
    })
  }
})
