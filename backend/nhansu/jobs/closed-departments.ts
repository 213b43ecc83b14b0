// A department is dissolved, or merged into another one: what was noted under it is found under what is there now.
import type { ListOptions } from '#backend/documents/admin'
import { readerOf } from '#backend/rules/kept-rights'
import { NOWHERE } from '#backend/rules/rights-of'
import { departmentOf } from '#backend/rules/workplace'
import type { Backend } from '#backend/services'
import { type Checkin, CHECKINS } from '#records/checkins'
import { DEPARTMENTS, nameOfDepartment } from '#records/departments'
import { IT_DEVICES, type ItDevice } from '#records/it-assets'
import { correct } from '#backend/jobs/correct'
import { daily, onWrite } from '#backend/jobs/index'

/** The IT staff see where a computer stood, among those without a department. */
const withoutPlace = ({ department }: ItDevice, name = '') => ({ departmentId: '', department: department || name })

/** What waits for a decision waits for the heads of where the people work by now. What was decided stays. */
const placed = ({ store }: Backend, { employeeId, teamLeaderId }: Checkin) => ({
  departmentId: departmentOf(readerOf(store), employeeId, teamLeaderId),
})

/** Of years of check-ins: whoever writes meanwhile does not wait for the index. */
async function waiting({ documents }: Backend) {
  const where: ListOptions['where'] = [['adminVerifiedStatus', '==', 'PENDING']]
  await documents.ready(CHECKINS, { where })
  return documents.list(CHECKINS, { where })
}

onWrite(DEPARTMENTS, async ({ backend, id, before, after }) => {
  if (!before || after) return
  const { documents } = backend
  correct(documents, IT_DEVICES, { departmentId: id }, (device) => withoutPlace(device, nameOfDepartment(before)))
  for (const { path, data } of await waiting(backend))
    if (data.departmentId === id) documents.update(path, placed(backend, data))
})

/** Those of departments that went before anybody looked after them. */
daily('closed departments', '00:45', async (backend) => {
  const { documents } = backend
  const known = new Set([NOWHERE, ...documents.list(DEPARTMENTS).map(({ id }) => id)])
  if (known.size === 1) return
  const isLost = ({ departmentId }: { departmentId?: string }) => !!departmentId && !known.has(departmentId)
  for (const { path, data } of documents.list(IT_DEVICES))
    if (isLost(data)) documents.update(path, withoutPlace(data, data.departmentId)) // nobody knows its name any more
  for (const { path, data } of await waiting(backend)) if (isLost(data)) documents.update(path, placed(backend, data))
})
