/*
 * Checks that a move to another department ends somebody's time in his old team even if that
 * department no longer bears the team's name. An moves in the same batch as the renaming, Bình
 * after it, and both must end with the same note.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FORMER_TEAMS } from '#records/units'
import { db, doc, updateDoc, writeBatch } from '#utils/db'
import { today } from '#utils/dates'

test('that somebody was of a team stays known, whatever its department is called when he leaves', async () => {
  const clerk = { roles: ['nhan_su'], scopes: { departments: ['*'] } }
  const permissions = ['employee:edit', 'organisation:manage']
  const team = { department: 'va', status: 'active' }
  const { documents, runJob } = await withBackend(
    {
      'roleDefinitions/nhansu_nhan_su': { appId: 'nhansu', roleId: 'nhan_su', permissions },
      'categoryDepartments/va': { name: 'Đội Va' },
      'categoryDepartments/kt': { name: 'Phòng Kỹ thuật' },
      'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Đội Va' },
      'categoryPersonnel/an': { name: 'An', ...team },
      'categoryPersonnel/binh': { name: 'Bình', ...team },
    },
    { as: { uid: 'lan', role: 'user', department: 'kt', appRolesCache: { nhansu: clerk } } },
  )
  // Stores VA as the present team of both while the department name still leads to it; the moves
  // below are compared with that.
  await runJob('teams of people')
  const moves = { department: 'kt' }
  const name = { name: 'Phòng Kỹ thuật' }
  await writeBatch(db)
    .update(doc(db, 'categoryPersonnel/an'), moves)
    .update(doc(db, 'categoryDepartments/va'), name)
    .commit()
  await updateDoc(doc(db, 'categoryPersonnel/binh'), moves)
  // No `tu`: both were in the team when it was first looked at, so nobody knows since when.
  const left = { doi: { VA: { den: today() } }, hienTai: [] }
  for (const id of ['an', 'binh']) expect(documents.get(`${FORMER_TEAMS}/${id}`), id).toEqual(left)
})
