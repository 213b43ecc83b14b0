// Keeps the rights of the laboratory's people beside their assignments: after a change, and when a period begins or ends.
import { deleteField } from '#backend/documents/plain'
import type { Backend, Data } from '#backend/services'
import { LAB_ASSIGNMENTS, LAB_RIGHTS, type LabAssignment, type LabRights } from '#records/laboratory'
import { LAB_PROFILES, salaryPath } from '#records/laboratory-people'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { rightsToStore } from '#chatluong/people/core/permission-index'
import { today } from '#utils/dates'
import { correct } from '#backend/jobs/correct'
import { daily, gathered, onChange, onWrite } from '#backend/jobs/index'

function update({ documents }: Backend) {
  const list = <Record>(name: string) =>
    documents.list(name).map(({ id, data }) => ({ ...data, id }) as Record & { id: string })
  const stored = new Map(list<LabRights>(LAB_RIGHTS).map((rights) => [rights.id, rights]))
  const { changes, unresolved } = rightsToStore(
    today(),
    list<LabAssignment>(LAB_ASSIGNMENTS),
    list<Personnel>(PERSONNEL),
    stored,
  )
  if (unresolved)
    console.warn(`[chỉ mục quyền] ${unresolved} phân công không khớp nhân sự nào — không gỡ quyền trong lượt này`)
  const updatedAt = new Date()
  documents.commit(
    [...changes].map(([id, rights]) => ({ set: `${LAB_RIGHTS}/${id}`, data: { ...rights, updatedAt, updatedBy: '' } })),
  )
  return changes.size
}

const soon = gathered((backend) => void update(backend))

/** Older pages keep the salary rows in the profile, where everybody of the laboratory reads them. */
function hideSalary({ documents }: Backend, id: string, profile: object) {
  const { heSoLuong } = profile as Data
  if (!Array.isArray(heSoLuong)) return
  const place = salaryPath(id)
  if (heSoLuong.length && !documents.get(place)) documents.set(place, { heSoLuong })
  documents.update(`${LAB_PROFILES}/${id}`, { heSoLuong: deleteField() })
}
onWrite(LAB_PROFILES, ({ backend, id, after }) => after && hideSalary(backend, id, after))

/** The personal file has no field for them: a person's name and number are corrected in the personnel register alone. */
function followRegister({ documents }: Backend, id: string) {
  const person = documents.get<Personnel>(`${PERSONNEL}/${id}`)
  const profile = documents.get(`${LAB_PROFILES}/${id}`)
  const said = { hoTen: nameOfPerson(person), employeeCode: person?.employeeCode }
  const changes = Object.entries(said).filter(([field, text]) => text && profile && profile[field] !== text)
  if (changes.length)
    documents.update(`${LAB_PROFILES}/${id}`, { ...Object.fromEntries(changes), updatedAt: new Date() })
}

/** The table of jobs prints the name as it was chosen there; another one that somebody has typed stays. */
onChange(PERSONNEL, ['hoTen'], ({ backend: { documents }, id, before, after }) => {
  const named = { userId: id, name: before.hoTen }
  if (before.hoTen && after.hoTen)
    correct(documents, LAB_ASSIGNMENTS, named, { name: after.hoTen, updatedAt: new Date() })
})

daily('laboratory profiles', '02:10', (backend) => {
  for (const { id, data } of backend.documents.list(LAB_PROFILES)) {
    hideSalary(backend, id, data)
    followRegister(backend, id)
  }
})

onWrite(LAB_ASSIGNMENTS, ({ backend }) => soon(backend, []))
onWrite(PERSONNEL, ({ backend, id, before, after }) => {
  followRegister(backend, id)
  if (!before || !after || before.email !== after.email) return soon(backend, [])
})
daily('laboratory rights', '00:01', update)
