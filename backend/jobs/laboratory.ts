// Keeps the rights of the laboratory's people beside their assignments: after a change, and when a period begins or ends.
import type { Backend } from '#backend/services'
import { LAB_ASSIGNMENTS, LAB_RIGHTS, type LabAssignment, type LabRights } from '#records/laboratory'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { rightsToStore } from '#src/chatluong/people/core/permission-index'
import { today } from '#utils/dates'
import { daily, onWrite } from './index'

function update({ documents }: Backend) {
  const list = <Record>(name: string) =>
    documents.list<Omit<Record, 'id'>>(name).map(({ id, data }) => ({ ...data, id }) as Record & { id: string })
  // Keyed by document id, because the ids of the changes that come back name the documents written
  // below.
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

const waiting = new WeakSet<Backend>()
/** Once for all that one commit changes. */
async function soon(backend: Backend) {
  // The first call marks the backend and waits one microtask; calls that arrive until then return
  // here, before the update has run. Five assignments written together can so end in one.
  if (waiting.has(backend)) return
  waiting.add(backend)
  await Promise.resolve()
  // The mark goes before the update: if that threw while it stood, no later write would be
  // followed.
  waiting.delete(backend)
  update(backend)
}

onWrite(LAB_ASSIGNMENTS, ({ backend }) => soon(backend))
onWrite(PERSONNEL, ({ backend, before, after }) => {
  // Of a person's fields only the email counts here: a new name alone starts no update, a person
  // created or removed does.
  if (!before || !after || before.email !== after.email) return soon(backend)
})
daily('laboratory rights', '00:01', update)
