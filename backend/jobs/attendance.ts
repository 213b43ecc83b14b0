// A stranger in the gardens: the managers of the reporter's department hear of it on their telephones.
import { sendPush } from '#backend/outside/push'
import { leads, managesAttendance } from '#diemdanh/core/roles'
import { STRANGER_ALERTS } from '#records/checkins'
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
