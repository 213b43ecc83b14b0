/*
 * Checks the pure rules of check-ins without database or screen: which state a record starts in,
 * what day and lot it gets, and who is listed for a check-in by hand. The last test feeds the
 * result of peopleOf into findPeople, so its expected orders depend on both the order of the
 * groups and the ranking by name.
 */
import { expect, test } from 'vitest'
import { NO_FACE_REASON } from '#records/checkins'
import { findPeople, peopleOf } from './people'
import { checkinRecord, nearLot, checkinState } from './record'

const person = { id: 'a', name: 'Lành' }
const by = { uid: 'doi', name: 'Đội' }
/**
 * Lies exactly on the limit of 2000 metres, which still counts. With `malo` empty, the lot's name
 * is taken from `name`.
 */
const lot = { name: 'Lô 12', malo: '', nongTruong: '', distance: 2000, centroid: { lat: 0, lng: 0 }, isInside: false }

// A face method is approved before reason or manager are looked at. By hand both are needed: the
// refusal without a manager waits, and so does a manager with another reason.
test('a check-in counts at once by a face, or when a manager knows somebody who refused it', () => {
  expect([
    checkinState('FACE_ID_MULTIPLE', null, false),
    checkinState('MANUAL_OVERRIDE', NO_FACE_REASON, true),
    checkinState('MANUAL_OVERRIDE', NO_FACE_REASON, false),
    checkinState('MANUAL_OVERRIDE', 'ai_fail', true),
  ]).toEqual(['APPROVED', 'APPROVED', 'PENDING', 'PENDING'])
})

test('it belongs to the day of Vietnam, and to a lot within two kilometres', () => {
  const place = { latitude: 11, longitude: 106, accuracy: 5 }
  // 18:30 UTC is 01:30 the next morning in Vietnam (UTC+7), so day, month and year all change.
  const at = new Date('2026-12-31T18:30:00Z')
  // The reason is passed although the method is a face: the record must drop it, hence null and
  // `noFace` false below.
  const made = checkinRecord({ person, method: 'FACE_ID', reason: 'left over', manager: true, at, place, lot, by })
  expect(made).toMatchObject({
    checkinDate: '2027-01-01',
    nearestLot: { lotName: 'Lô 12', farmName: '', distance: 2000 },
    exceptionReason: null,
    noFace: false,
  })
  expect(nearLot({ ...lot, distance: 2001 })).toBeNull()
})

// "a" stands in all three lists and must come out once, under the enrolled name. "gone" is
// enrolled but resigned, "off" is disabled, and "nobody" has no name.
test('by hand: enrolled people first, nobody twice, nobody who has left', () => {
  const people = peopleOf(
    [
      ['a', { name: 'Lê An', employeeCode: 'CN1', status: 'active' }],
      ['gone', { name: 'Lê Nghỉ', status: 'active' }],
    ],
    [
      ['a', { hoTen: 'An khác' }],
      ['gone', { hoTen: 'Lê Nghỉ', status: 'resigned' }],
      ['off', { hoTen: 'Lê Khóa', disabled: true }],
      ['b', { name: 'Lê Bình', maNV: 'CN2' } as object],
      ['number', { name: 'Trần Số', employeeCode: 211 } as object], // of an older import
      ['nobody', {}],
    ],
    [
      { id: 'a', name: 'Lê An', code: 'CN1' },
      { id: 'nv_CN9', name: 'Lê Từ Chối', code: 'CN9' },
      { id: 'nv_CN8', name: 'Lê Đội Mình', code: 'CN8', own: true },
      { id: 'nv_CN4', name: 'Hà Thị Bé', code: 'CN4', own: true },
      { id: 'nv_CN5', name: 'Nguyễn Hà', code: 'CN5', own: true },
      { id: 'nv_CN6', name: 'Hồ Yến', code: 'CN6', own: true },
    ],
  )
  // All four have Lê as family name and rank alike, so the order of peopleOf shows through:
  // enrolled, the leader's own, staff, other workers.
  expect(findPeople(people, ' le ').map(({ id, employeeCode }) => [id, employeeCode])).toEqual([
    ['a', 'CN1'],
    ['nv_CN8', 'CN8'],
    ['b', 'CN2'],
    ['nv_CN9', 'CN9'],
  ])
  // Both match, but Yến is the called name of one and merely the end of "Nguyễn" in the other, who
  // stands earlier in the list and must fall behind.
  expect(findPeople(people, 'yen').map(({ name }) => name)).toEqual(['Hồ Yến', 'Nguyễn Hà'])
  expect(findPeople(people, 'ha').map(({ name }) => name)).toEqual(['Nguyễn Hà', 'Hà Thị Bé'])
  expect(findPeople(people, 'cn2')).toHaveLength(1)
  // The code was stored as the number 211 and must come out as text, or it could not be searched
  // like the others.
  expect(findPeople(people, '211')).toMatchObject([{ id: 'number', employeeCode: '211' }])
})
