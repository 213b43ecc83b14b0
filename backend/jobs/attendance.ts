// A stranger in the gardens: the managers of the reporter's department hear of it on their telephones. Whoever withdraws
// the consent to the use of his face is recognised nowhere from then on.
import { setImmediate as breathe } from 'node:timers/promises'
import { deleteField } from '#backend/documents/plain'
import { sendPush } from '#backend/outside/push'
import { rightsIn } from '#backend/rules/kept-rights'
import { managesAttendance } from '#diemdanh/core/roles'
import { workerFaceId } from '#diemdanh/enrolment/core/roster'
import { STRANGER_ALERTS } from '#records/checkins'
import { CONSENTS, type Consents } from '#records/consents'
import { type FaceEnrolment, FACES } from '#records/faces'
import type { StrangerAlert } from '#records/patrols'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { ALL, holds } from '#utils/rights'
import { onWrite } from './index'

// Only a new alert is sent; later changes to it, or its deletion, notify nobody.
onWrite(STRANGER_ALERTS, async ({ backend, id, before, after }) => {
  if (before || !after) return
  const {
    title = '⚠️ Phát hiện người lạ!',
    message = '',
    evidencePhotoUrl = '',
    ...alert
  } = after as unknown as StrangerAlert
  const to: string[] = []
  // Goes through all personnel, since the rights have to be worked out for each person. The
  // reporter himself and people no longer employed are left out.
  for (const [at, { id: uid, data }] of backend.documents.list<Personnel>(PERSONNEL).entries()) {
    // Gives way to other requests at every fiftieth person.
    if (at % 50 === 0) await breathe()
    if (uid === alert.reportedBy || !isEmployed(data)) continue
    const rights = rightsIn(backend.store, uid)
    const roles = [...rights].flatMap((right) => /^role\.diemdanh\.(.+)/.exec(right)?.[1] ?? [])
    // Without the first test, a person and a reporter who both lack a department would count as
    // colleagues.
    const own = !!data.department && data.department === alert.reportedByDepartment
    const leads = own && holds(rights, `attendance.lead:${data.department}`)
    // A lead hears only of his own department. `managesAttendance` is given no department, so
    // whoever it accepts hears of every alert.
    if (leads || managesAttendance({ admin: rights.has(ALL), roles })) to.push(uid)
  }
  const data = { type: 'STRANGER_ALERT', alertId: id, title, body: message, photoUrl: evidencePhotoUrl }
  await sendPush(backend, { to, title, body: message, data: { ...data, coordinates: alert.coordinates ?? '' } })
})

/** The photos stay for the administrators, who are asked to delete them. */
onWrite(CONSENTS, ({ backend: { documents }, id, before, after }) => {
  const [old, now] = [before, after].map((record) => (record as Consents | null)?.khuonMat)
  // Goes on only for a new withdrawal: saving the record again with the same `at` does nothing.
  // The times are compared as text, because two objects for the same moment are not identical.
  if (now?.action !== 'withdraw' || (old?.action === 'withdraw' && String(old.at) === String(now.at))) return
  const { employeeCode, code } = documents.get<Personnel>(`${PERSONNEL}/${id}`) ?? {}
  // A face may be stored under the account's id or under one derived from the employee code, so
  // both are tried.
  for (const face of [id, workerFaceId(employeeCode || code || '')]) {
    const place = `${FACES}/${face}`
    const stored = documents.get<FaceEnrolment>(place)
    // Skipping a deleted face keeps the time and author of its first deletion.
    if (!stored || stored.status === 'deleted') continue
    const taken = { status: 'deleted', deletedAt: new Date(), deletedBy: id }
    documents.update(place, { ...taken, faceDescriptor: deleteField(), hasOfflineDescriptor: false })
  }
})
