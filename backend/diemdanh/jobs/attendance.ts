// A stranger in the gardens: the managers of the reporter's department hear of it on their telephones. And each check-in
// says whose people it is about, so that their heads find it.
import { setImmediate as breathe } from 'node:timers/promises'
import { sendPush } from '#backend/outside/push'
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { isOwnPhoto } from '#backend/rules/own-files'
import { calledAt, departmentOf } from '#backend/rules/workplace'
import type { Backend } from '#backend/services'
import { managesAttendance } from '#diemdanh/core/roles'
import { type Checkin, CHECKINS, PATROLS, STRANGER_ALERTS } from '#records/checkins'
import { type Department, DEPARTMENTS, nameOfDepartment } from '#records/departments'
import type { Patrol, StrangerAlert } from '#records/patrols'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { ALL, hasRight } from '#utils/account/rights'
import { addDays, today } from '#utils/dates'
import { daily, onWrite } from '#backend/jobs/index'

/** A stranger reported without a network: the patrol of the same id brings his photo, before the alert or after it. */
function photoOfPatrol({ documents, files }: Backend, id: string, by: string | undefined) {
  const { evidencePhotoUrl, patrolBy } = documents.get<Patrol>(`${PATROLS}/${id}`) ?? {}
  const isOwn = isOwnPhoto({ file: files.findByUrl }, evidencePhotoUrl, 'patrol_evidence', (name) =>
    name.endsWith(`_${id}.jpg`),
  )
  return patrolBy === by && isOwn ? evidencePhotoUrl! : ''
}
onWrite(PATROLS, ({ backend, id, before, after }) => {
  if (before || !after?.evidencePhotoUrl) return
  const path = `${STRANGER_ALERTS}/${id}`
  const alert = backend.documents.get<StrangerAlert>(path)
  const evidencePhotoUrl = alert && !alert.evidencePhotoUrl && photoOfPatrol(backend, id, alert.reportedBy)
  if (evidencePhotoUrl) backend.documents.update(path, { evidencePhotoUrl })
})

/** A telephone in the field may not know for days that its owner has moved: those who lead him today hear of it. */
function placeOfReporter({ documents }: Backend, reportedBy = '-') {
  const department = documents.get<Personnel>(`${PERSONNEL}/${reportedBy}`)?.department || ''
  const unit = department ? documents.get<Department>(`${DEPARTMENTS}/${department}`) : null
  return { reportedByDepartment: department, reportedByDepartmentName: nameOfDepartment(unit) }
}

onWrite(STRANGER_ALERTS, async ({ backend, id, before, after, judged }) => {
  if (before || !after) return
  const made = after!
  const place = judged ? placeOfReporter(backend, made.reportedBy) : {}
  if (judged) backend.documents.update(`${STRANGER_ALERTS}/${id}`, place)
  const { title = '⚠️ Phát hiện người lạ!', message = '', ...alert } = { ...made, ...place }
  const brought = alert.evidencePhotoUrl ? '' : photoOfPatrol(backend, id, alert.reportedBy)
  if (brought) backend.documents.update(`${STRANGER_ALERTS}/${id}`, { evidencePhotoUrl: brought })
  const evidencePhotoUrl = alert.evidencePhotoUrl || brought
  const to: string[] = []
  for (const [at, { id: uid, data }] of backend.documents.list(PERSONNEL).entries()) {
    if (at % 50 === 0) await breathe()
    if (uid === alert.reportedBy || !isEmployed(data)) continue
    const rights = rightsIn(backend.store, uid)
    const roles = [...rights].flatMap((right) => /^role\.diemdanh\.(.+)/.exec(right)?.[1] ?? [])
    const own = !!data.department && data.department === alert.reportedByDepartment
    const leads = own && hasRight(rights, `attendance.lead:${data.department}`)
    if (leads || managesAttendance({ admin: rights.has(ALL), roles })) to.push(uid)
  }
  const data = { type: 'STRANGER_ALERT', alertId: id, title, body: message, photoUrl: evidencePhotoUrl }
  await sendPush(backend, { to, title, body: message, data: { ...data, coordinates: alert.coordinates ?? '' } })
})

const placed = ({ store }: Backend, { employeeId, teamLeaderId }: Checkin) => ({
  departmentId: departmentOf(readerOf(store), employeeId, teamLeaderId),
})
/** Reviewers see these beside the photo: what a device says may be the name of who stands there, and the day a colleague's. */
function called({ documents }: Backend, { employeeId = '' }: Checkin) {
  const { name, employeeCode } = calledAt((path) => documents.get(path), employeeId)
  return { ...(name && { employeeName: name }), ...(employeeCode && { employeeCode }) }
}
onWrite(CHECKINS, ({ backend, path, before, after }) => {
  const checkin = after
  const { lookalike } = checkin ?? {}
  const isDecided = !!before && before.adminVerifiedStatus !== checkin?.adminVerifiedStatus
  const isOther = isDecided && before.employeeId !== checkin?.employeeId
  if (!checkin || (checkin.departmentId !== undefined && !isOther)) return
  const { employeeName: name, employeeCode } = called(backend, { employeeId: lookalike?.id })
  backend.documents.update(path, {
    ...placed(backend, checkin),
    ...called(backend, checkin),
    ...(lookalike && { lookalike: { ...lookalike, ...(name && { name }), ...(employeeCode && { employeeCode }) } }),
  })
})

/** Those of earlier days say it since then, too. */
const DAYS_BACK = 400
daily('departments of check-ins', '00:40', async (backend) => {
  await backend.documents.ready(CHECKINS, { where: [['checkinDate', '==', '']] })
  for (let back = 0; back < DAYS_BACK; back++) {
    const rows = backend.documents.list(CHECKINS, { where: [['checkinDate', '==', addDays(today(), -back)]] })
    const open = rows.filter(({ data }) => data.departmentId === undefined)
    if (open.length)
      await backend.documents.commitLarge(open.map(({ path, data }) => ({ update: path, data: placed(backend, data) })))
    await breathe()
  }
})
