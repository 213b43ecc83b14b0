/*
 * Checks four judgements of a person at once: each row expects the letters M, L, R and G in this
 * order, with a dot in place of each one that does not hold.
 */
import { expect, test } from 'vitest'
import { guards, leads, managesAttendance, reviews } from './roles'

test.each([
  [{}, '....'],
  [{ admin: true }, 'MLR.'],
  [{ roles: ['diemdanh_admin'] }, 'MLR.'],
  [{ positionName: 'Đội trưởng' }, '.LR.'],
  [{ positionName: 'Tổ trưởng' }, '..R.'],
  [{ position: 'to truong' }, '..R.'],
  [{ positionName: 'Bảo vệ nông trường' }, '...G'],
  [{ positionName: 'Tổ trưởng bảo vệ' }, '..RG'],
])('%o is %s', (who, kinds) => {
  const found = [managesAttendance(who) && 'M', leads(who) && 'L', reviews(who) && 'R', guards(who) && 'G']
  expect(found.map((one) => one || '.').join('')).toBe(kinds)
})
