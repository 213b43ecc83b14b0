// The guards' shifts of a day. Every morning those who watch over them are told in short how the last ones went.
import { setImmediate as breathe } from 'node:timers/promises'
import { sendPush } from '#backend/outside/push'
import { askerOf } from '#backend/functions/registry'
import { watchesOver } from '#backend/diemdanh/rules/attendance'
import type { Backend } from '#backend/services'
import { guards } from '#diemdanh/core/roles'
import { inShort, shiftsIn, type Sign } from '#diemdanh/shifts/core/shifts'
import { fixAt } from '#diemdanh/watch/core/entries'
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
  type ShiftRow,
} from '#records/guards'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson, mainAssignment } from '#records/personnel'
import { addDays, instantOf, showDay, today } from '#utils/dates'
import { compareText } from '#utils/text'
import { daily } from '#backend/jobs/index'

interface Guard {
  id: string
  name: string
  dept: string
  /** Whoever has left keeps the shifts that he stood. */
  isEmployed: boolean
}

const namesIn = ({ documents }: Backend, catalog: string) =>
  new Map(documents.list<{ name?: string }>(catalog).map(({ id, data }) => [id, data.name]))

/** The name of a person's unit: older records have only its id. */
function unitsOf(backend: Backend) {
  const departments = namesIn(backend, DEPARTMENTS)
  return (person: Personnel) => mainAssignment(person)?.departmentName || departments.get(person.department ?? '') || ''
}

function guardsOf(backend: Backend): Guard[] {
  const [positions, unitOf] = [namesIn(backend, POSITIONS), unitsOf(backend)]
  return backend.documents.list<Personnel>(PERSONNEL).flatMap(({ id, data }) => {
    const { assignments, position = '' } = data
    const held = [positions.get(position), ...(assignments ?? []).map(({ positionName }) => positionName)]
    if (!held.some((positionName) => guards({ positionName }))) return []
    return [{ id, name: nameOfPerson(data) || id, dept: unitOf(data), isEmployed: isEmployed(data) }]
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
    ...of<GuardPoint>(GUARD_POINTS, 'employeeId').map((point) => {
      const fix = fixAt(point, point.timestamp)
      return {
        time: time(point),
        place: fix ? { lat: fix.latitude, lng: fix.longitude, accuracy: fix.accuracy } : undefined,
      }
    }),
    ...of<GuardEvent>(GUARD_EVENTS, 'odoo_id').map((event) => ({
      time: time(event),
      event: event.eventType,
      why: event.description,
    })),
  ]
}

interface Shift {
  id: string
  rows: ShiftRow[]
  /** His telephone does not run the shift application. */
  isWithout: boolean
}

async function shiftsOf(backend: Backend, date: string, sees: (id: string) => boolean): Promise<Shift[]> {
  const shifts: Shift[] = []
  for (const { isEmployed, ...guard } of guardsOf(backend)) {
    const { id } = guard
    if (!sees(id)) continue
    const rows = shiftsIn(date, signsOf(backend, id, date)).map((row) => ({ ...guard, ...row }))
    const status = backend.documents.get<LiveGuard>(`${GUARD_STATUS}/${id}`)
    const live = backend.live.get(`${LIVE_GUARDS}/${id}`) as LiveGuard | null
    const isWithout = isEmployed && status?.source !== 'native' && live?.source !== 'native'
    shifts.push({ id, rows, isWithout })
    await breathe()
  }
  return shifts
}

const reportOf = (date: string, shifts: readonly Shift[]): ShiftReport => ({
  date,
  chuaApp: shifts.filter(({ isWithout }) => isWithout).length,
  rows: shifts.flatMap(({ rows }) => rows).sort((a, b) => compareText(a.dept, b.dept) || compareText(a.name, b.name)),
})

/** Of the guards whom the asker watches over, as on the map. */
export const shiftReport = async (backend: Backend, date: string, ask: ReturnType<typeof askerOf>) =>
  reportOf(date, await shiftsOf(backend, date, (id) => watchesOver({ ...ask, may: ask.sees }, id)))

daily('guard-shifts', '06:00', async (backend) => {
  const date = addDays(today(), -1)
  const shifts = await shiftsOf(backend, date, () => true)
  if (!shifts.some(({ rows }) => rows.length)) return
  /** Who watches over the same guards gets the same notice. */
  const readers = new Map<string, { own: Shift[]; to: string[] }>()
  for (const { id: uid } of backend.documents.list(PERSONNEL)) {
    await breathe()
    const ask = askerOf({ caller: { uid, claims: {} }, backend })
    if (!ask.may('attendance.lead:*')) continue
    const own = shifts.filter(({ id }) => watchesOver(ask, id))
    const key = own.map(({ id }) => id).join()
    readers.set(key, { own, to: [...(readers.get(key)?.to ?? []), uid] })
  }
  const sent = [...readers.values()].map(async ({ own, to }) => {
    const report = reportOf(date, own)
    if (!report.rows.length) return
    await sendPush(backend, {
      to,
      title: `Ca trực bảo vệ ngày ${showDay(date)}`,
      body: inShort(report),
      data: { type: 'GUARD_SHIFTS', link: `/app-diemdanh?baocao=${date}` },
    })
  })
  // One telephone that cannot be reached keeps the notice from nobody else.
  const failed = (await Promise.allSettled(sent)).find((result) => result.status === 'rejected')
  if (failed) throw failed.reason
})
