// A person's record changed by what the form changed in it, with the places that other pages read beside it.
import { openedClient } from '#legacy/data/read'
import { asTyped, Validation } from '#legacy/utilities/validation'
import { assignmentsOf } from '#nhansu/core/people'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { withRole } from './rights'

type Names = Parameters<typeof assignmentsOf>[1]

/** `shown`: what the form first showed; where somebody else has changed the same field since, he is not written over. */
export async function changePerson(
  id: string,
  changes: Partial<Personnel>,
  names: Names,
  shown: Record<string, unknown> = {},
) {
  const { db, doc, runTransaction, serverTimestamp } = openedClient()
  const ref = doc(db, PERSONNEL, id)
  const clean = Validation.sanitizeObject({ ...changes })
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(ref)).data() as Personnel | undefined
    if (!stored) throw new Error('Không còn hồ sơ của người này.')
    const before = withRole(stored) as Record<string, unknown>
    for (const [name, mine] of Object.entries(changes)) {
      const now = asTyped(before[name])
      if (name in shown && now !== shown[name] && now !== mine) {
        shown[name] = now
        throw new Error(`Người khác vừa đổi mục này thành "${now}". Bấm Lưu lần nữa để ghi giá trị của bạn.`)
      }
    }
    const moved = clean.department !== undefined || clean.position !== undefined
    transaction.update(ref, {
      ...clean,
      ...(clean.hoTen !== undefined && { name: clean.hoTen }), // other pages read the name there
      // Else an older mark would go on making him an administrator.
      ...(clean.role !== undefined && stored.isAdmin !== undefined && { isAdmin: clean.role === 'admin' }),
      ...(moved && assignmentsOf({ ...stored, ...clean }, names)),
      updatedAt: serverTimestamp(),
    })
  })
}
