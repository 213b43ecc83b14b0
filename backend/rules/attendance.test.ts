import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { STRANGER_ALERTS } from '#records/checkins'
import { arrayUnion, db, doc, setDoc, updateDoc } from '#utils/db'

const refused = { code: 'permission-denied' }

test('whoever reads an alert adds himself to its readers, and nobody else', async () => {
  const alert = { reportedBy: 'binh', reportedByDepartment: 'kt', readBy: ['binh', 'chi'] }
  const { documents } = await withBackend(
    { [`${STRANGER_ALERTS}/ours`]: alert, [`${STRANGER_ALERTS}/theirs`]: { ...alert, reportedByDepartment: 'xx' } },
    { as: { uid: 'an', role: 'user', department: 'kt' } },
  )
  const ours = doc(db, STRANGER_ALERTS, 'ours')
  for (const readBy of [[], ['an'], ['binh', 'chi', 'dung'], ['an', 'binh', 'chi', 'dung'], 'an'])
    await expect(updateDoc(ours, { readBy }), String(readBy)).rejects.toMatchObject(refused)
  await expect(updateDoc(ours, { readBy: arrayUnion('an'), status: 'old' })).rejects.toMatchObject(refused)
  await expect(updateDoc(doc(db, STRANGER_ALERTS, 'theirs'), { readBy: arrayUnion('an') })).rejects.toMatchObject(
    refused,
  )
  await updateDoc(ours, { readBy: arrayUnion('an') })
  expect(documents.get(`${STRANGER_ALERTS}/ours`)?.readBy).toEqual(['binh', 'chi', 'an'])

  const made = { ...alert, reportedBy: 'an' }
  await expect(setDoc(doc(db, STRANGER_ALERTS, 'new'), made)).rejects.toMatchObject(refused)
  await setDoc(doc(db, STRANGER_ALERTS, 'new'), { ...made, readBy: [] })
})
