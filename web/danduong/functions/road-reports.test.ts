/*
 * Checks the access rules for road reports as an ordinary signed-in user: creating under one's own
 * id and closing a colleague's report work, while creating under another id or rewriting a
 * colleague's note is refused.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { ROAD_REPORTS } from '#records/road-reports'
import { db, doc, setDoc, updateDoc } from '#utils/db'

test('drivers report in their own name; colleagues only say that the road is free again', async () => {
  const report = { kind: 'ngap', note: '', lat: 11.2, lng: 106.8, at: '2026-12-23T01:00:00Z', byName: 'Lan' }
  // The stored report belongs to somebody other than the signed-in user.
  await withBackend({ [`${ROAD_REPORTS}/a`]: { ...report, by: 'lan' } }, { as: { uid: 'mai', role: 'user' } })
  const at = (id: string) => doc(db, ROAD_REPORTS, id)
  const refused = { code: 'permission-denied' }
  await setDoc(at('b'), { ...report, by: 'mai' })
  await expect(setDoc(at('c'), { ...report, by: 'lan' })).rejects.toMatchObject(refused)
  await expect(updateDoc(at('a'), { note: 'x', doneBy: 'mai' })).rejects.toMatchObject(refused)
  await updateDoc(at('a'), { doneAt: report.at, doneBy: 'mai', doneByName: 'Mai' })
})
