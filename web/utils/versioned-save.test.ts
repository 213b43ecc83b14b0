import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc, getDoc } from './db'
import { NewerVersion, saveVersion } from './versioned-save'

test('who saves second is refused and told who was first', async () => {
  await withBackend({ 'categoryTeams/a': { ten: 'cũ', sua_boi: 'x' } })
  const ref = doc(db, 'categoryTeams/a')
  expect(await saveVersion(ref, { id: 'a', ten: 'mới', sua_boi: 'an' }, 0)).toBe(1)
  const second = saveVersion(ref, { ten: 'khác', sua_boi: 'ba' }, 0)
  await expect(second).rejects.toThrow(NewerVersion)
  await expect(second).rejects.toMatchObject({ stored: { sua_boi: 'an' } })
  expect((await getDoc(ref)).data()).toEqual({ ten: 'mới', sua_boi: 'an', _ver: 1 })
})
