// A stranger in the gardens: the managers of the reporter's department hear of it on their telephones. Whoever withdraws
// the consent to the use of his face is recognised nowhere from then on.
import { deleteField } from '#backend/documents/plain'
import { sendPush } from '#backend/outside/push'
import { leads, managesAttendance } from '#diemdanh/core/roles'
import { workerFaceId } from '#diemdanh/enrolment/core/roster'
import { STRANGER_ALERTS } from '#records/checkins'
import { CONSENTS, type Consents } from '#records/consents'
import { type FaceEnrolment, FACES } from '#records/faces'
import type { StrangerAlert } from '#records/patrols'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { onWrite } from './index'

onWrite(STRANGER_ALERTS, async ({ backend, id, before, after }) => {
  if (before || !after) return
  const {
    title = '⚠️ Phát hiện người lạ!',
    message = '',
    evidencePhotoUrl = '',
    ...alert
  } = after as unknown as StrangerAlert
  const people = backend.documents.list<Personnel>(PERSONNEL).filter(({ id: uid, data }) => {
    if (uid === alert.reportedBy || !isEmployed(data)) return false
    const roles = data.appRolesCache?.diemdanh?.roles ?? []
    if (managesAttendance({ admin: data.role === 'admin', roles })) return true
    const own = data.department === alert.reportedByDepartment
    return own && (data.assignments ?? []).some(({ positionName }) => leads({ positionName }))
  })
  const data = { type: 'STRANGER_ALERT', alertId: id, title, body: message, photoUrl: evidencePhotoUrl }
  const to = people.map(({ id: uid }) => uid)
  await sendPush(backend, { to, title, body: message, data: { ...data, coordinates: alert.coordinates ?? '' } })
})

/** The photos stay for the administrators, who are asked to delete them. */
onWrite(CONSENTS, ({ backend: { documents }, id, before, after }) => {
  const [old, now] = [before, after].map((record) => (record as Consents | null)?.khuonMat)
  if (now?.action !== 'withdraw' || (old?.action === 'withdraw' && String(old.at) === String(now.at))) return
  const { employeeCode, code } = documents.get<Personnel>(`${PERSONNEL}/${id}`) ?? {}
  for (const face of [id, workerFaceId(employeeCode || code || '')]) {
    const place = `${FACES}/${face}`
    const stored = documents.get<FaceEnrolment>(place)
    if (!stored || stored.status === 'deleted') continue
    const taken = { status: 'deleted', deletedAt: new Date(), deletedBy: id }
    documents.update(place, { ...taken, faceDescriptor: deleteField(), hasOfflineDescriptor: false })
  }
})
