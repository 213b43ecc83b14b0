/*
 * Checks how a proficiency result is scored and flagged, how rounds are numbered, and how two
 * people's edits of one round are merged. Most cases start from one shared row with an assigned
 * value of 10 and a deviation of 0.5, so a score is (result − 10) / 0.5 unless a case changes
 * these. Edits go through `changeCell`, which returns a new row, so the shared one stays as it is.
 */
import { expect, test } from 'vitest'
import type { PtRound, PtRow } from '#records/laboratory-assurance'
import { changeCell, isDouble, mergeResults, nextRound } from './proficiency'

const row: PtRow = {
  ma: 'ML',
  nguoiThucHien: '',
  kqPhong: null,
  giaTriGan: 10,
  sd: 0.5,
  z: null,
  kyHieu: null,
  hoSo: [],
  ghiChu: '',
}

test.each([
  ['11', 0.5, 2, 'Đạt'],
  ['11', 0.4, 2.5, '1*'],
  ['11,5', 0.5, 3, '2*'],
  ['8,5', 0.5, -3, '2*'],
  ['10,6', 0.3, 2, 'Đạt'],
  ['11', 0, null, null],
])('a result of %s with a deviation of %s: %s, %s', (typed, sd, z, kyHieu) =>
  expect(changeCell({ ...row, sd }, 'kqPhong', typed)).toMatchObject({ z, kyHieu }),
)

test('what the provider reports stays', () => {
  let one = changeCell(changeCell(row, 'kqPhong', '11'), 'z', '-2,01')
  expect(one).toMatchObject({ z: -2.01, kyHieu: '1*' })
  // Reckoned anew, the score would be 1; the typed one has priority until it is emptied.
  expect(changeCell(one, 'sd', '1')).toMatchObject({ z: -2.01 })
  expect(changeCell(one, 'z', '')).toMatchObject({ z: 2, kyHieu: 'Đạt' })
  one = changeCell(changeCell(one, 'kyHieu', '2*'), 'z', '0,1')
  expect(one).toMatchObject({ z: 0.1, kyHieu: '2*' })
  expect(changeCell(one, 'kyHieu', '')).toMatchObject({ kyHieu: 'Đạt' })
})

test('a year has one round of each number and group', () => {
  const stored = [
    { id: 'a', nam: 2026, dot: 1 },
    { id: 'b', nam: 2026, dot: 1, nhom: 'Latex' },
  ] as PtRound[]
  // Round `a` has no group and counts as SVR.
  expect(nextRound(stored, { nam: 2026, nhom: 'SVR' })).toBe(2)
  expect(nextRound(stored, { nam: 2027 })).toBe(1)
  expect(isDouble(stored, { nam: 2026, dot: 1, nhom: 'SVR' } as PtRound)).toBe(true)
  // A round is not its own double: ids are compared.
  expect(isDouble(stored, stored[1]!)).toBe(false)
})

test('several analysts enter results in one round', () => {
  const scan = (duong: string) => ({ ten: duong, duong, url: '', co: 1, ngay: '' })
  const [ml, tc, po] = [
    { ...row, giaTriGan: null, sd: null },
    { ...row, ma: 'CB' },
    { ...row, ma: 'Po' },
  ]
  const before = [ml, tc, tc, po]
  const mine = [{ ...changeCell(ml, 'kqPhong', '11'), hoSo: [scan('a')] }, tc, changeCell(tc, 'kqPhong', '10')]
  const reported = changeCell(changeCell(ml, 'giaTriGan', '10'), 'sd', '0,5')
  const stored = [{ ...reported, hoSo: [scan('b')] }, changeCell(tc, 'kqPhong', '12'), tc, po, { ...row, ma: 'N' }]
  expect(mergeResults(before, mine, stored)).toMatchObject([
    { ma: 'ML', kqPhong: 11, giaTriGan: 10, z: 2, kyHieu: 'Đạt', hoSo: [scan('b'), scan('a')] },
    { ma: 'CB', kqPhong: 12, z: 4 },
    { ma: 'CB', kqPhong: 10, z: 0 },
    { ma: 'N' },
  ])
})
