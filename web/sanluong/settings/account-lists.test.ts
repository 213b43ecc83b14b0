/*
 * Runs saveAccount against a test backend that holds one locked and one deleted account, and looks
 * at the stored documents after each step. The steps build on one another, so their order matters.
 * A second test reads the accounts as a person without the right to them.
 */
import bcrypt from 'bcryptjs'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { STATION_ACCOUNTS, type StationAccount } from '#records/stations'
import { collection, db, getDocsFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { saveAccount } from './account-lists'

test('a new account takes the place of a deleted one, never of a live one; an empty password keeps the old', async () => {
  const { documents } = await withBackend({
    [`${STATION_ACCOUNTS}/can_1`]: { username: 'can 1', password_hash: 'old', role: 'admin', active: 0 },
    [`${STATION_ACCOUNTS}/gone`]: { username: 'gone', password_hash: 'old', deleted: 1, active: 0 },
  })
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  const stored = (id: string) => documents.get<StationAccount>(`${STATION_ACCOUNTS}/${id}`)!
  const save = (id: string, isNew: boolean, password: string) =>
    saveAccount(STATION_ACCOUNTS, id, { isNew, password, fields: { fullName: 'Tín' } })

  // Locked is not deleted: can_1 has active 0 but no deleted mark, so it still counts as live and
  // is refused to a new account.
  expect(await save('can_1', true, 'secret')).toBe('Tài khoản "can 1" đã có.')
  expect(stored('can_1')).toMatchObject({ role: 'admin', password_hash: 'old' })

  // Editing keeps what the form did not give: the hash, and the lock with active 0.
  expect(await save('can_1', false, '')).toBe('')
  expect(stored('can_1')).toMatchObject({ fullName: 'Tín', password_hash: 'old', active: 0, updatedBy: 'tester' })

  expect(await save('gone', false, '')).toContain('vừa bị xóa')
  // The deleted account comes back unlocked, as a new one.
  expect(await save('gone', true, 'secret')).toBe('')
  expect(stored('gone')).toMatchObject({ active: 1, deleted: 0 })
  expect(await bcrypt.compare('secret', stored('gone').password_hash!)).toBe(true)
  // Takes the signed-in person away again, so that later tests do not inherit him.
  publish({ currentUser: undefined })
})

test.each(['auditor', 'user'] as const)('the hashes are not for a person with the role %s', async (role) => {
  await withBackend({ [`${STATION_ACCOUNTS}/a`]: { username: 'a' } }, { as: { uid: 'u', role } })
  // Asks the server itself, because the refusal comes from the backend's rules and not from a
  // check in the page.
  await expect(getDocsFromServer(collection(db, STATION_ACCOUNTS))).rejects.toMatchObject({ code: 'permission-denied' })
})
