// A department is dissolved, or merged into another one: what was noted under it is found under what is there now.
import { readerOf } from '#backend/rules/kept-rights'
import { departmentOf } from '#backend/rules/workplace'
import { type Checkin, CHECKINS } from '#records/checkins'
import { type Department, DEPARTMENTS } from '#records/departments'
import { IT_DEVICES, type ItDevice } from '#records/it-assets'
import { onWrite } from './index'

onWrite(DEPARTMENTS, async ({ backend: { documents, store }, id, before, after }) => {
  if (!before || after) return
  const { name, tenDonVi, tenPhongBan } = before as Department
  // The IT staff see where a computer stood, among those without a department.
  const computers = documents.list<ItDevice>(IT_DEVICES, { where: [['departmentId', '==', id]] })
  for (const { path, data } of computers)
    documents.update(path, {
      departmentId: '',
      department: data.department || name || tenDonVi || tenPhongBan || '',
    })

  // What waits for a decision waits for the heads of where the people work by now. What was decided stays.
  const waiting = documents.list<Checkin>(CHECKINS, {
    where: [
      ['departmentId', '==', id],
      ['adminVerifiedStatus', '==', 'PENDING'],
    ],
  })
  const reader = readerOf(store)
  await documents.commitLarge(
    waiting.map(({ path, data }) => ({
      update: path,
      data: { departmentId: departmentOf(reader, data.employeeId, data.teamLeaderId) },
    })),
  )
})
