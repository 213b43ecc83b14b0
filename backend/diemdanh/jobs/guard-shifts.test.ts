import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { GUARD_POINTS } from '#records/guards'
import { PERSONNEL } from '#records/personnel'
import { PUSH_INBOX, type PushInbox } from '#records/push'
import { addDays, today } from '#utils/dates'

test('a head whose telephone cannot be reached keeps the morning notice from no other', async () => {
  const at = (departmentName: string, positionName: string) => ({
    status: 'active',
    assignments: [{ isPrimary: true, departmentId: '', departmentName, positionId: '', positionName }],
  })
  const point = (employeeId: string) => ({
    employeeId,
    timestamp: new Date(`${addDays(today(), -1)}T22:00:00+07:00`),
    latitude: 11,
    longitude: 106,
  })
  const backend = await withBackend({
    [`${PERSONNEL}/a`]: at('Đội sản xuất Veloa', 'Đội trưởng'),
    [`${PERSONNEL}/b`]: at('Đội sản xuất Sarvel', 'Đội trưởng'),
    [`${PERSONNEL}/g`]: at('Đội sản xuất Veloa', 'Bảo vệ'),
    [`${PERSONNEL}/h`]: at('Đội sản xuất Sarvel', 'Bảo vệ'),
    [`${PUSH_INBOX}/a`]: { messages: 7 },
    [`${GUARD_POINTS}/1`]: point('g'),
    [`${GUARD_POINTS}/2`]: point('h'),
  })
  await backend.runJob('guard-shifts').catch(() => {})
  expect(backend.documents.get<PushInbox>(`${PUSH_INBOX}/b`)?.messages).toHaveLength(1)
})
