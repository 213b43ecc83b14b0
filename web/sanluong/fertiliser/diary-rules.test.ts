import { expect, test } from 'vitest'
import type { DiaryRow, LotPlan } from '#records/fertiliser'
import { nothingApplied, thucHien } from './calculations'
import { doubtsOf, excessOf, problemOf } from './diary-rules'

const application = { ngay: '2026-10-14', lan: 1 as const, bao: [4, 0, 0, 0], dtBon: 2 }

test.each([
  ['an ordinary one', {}, ''],
  ['one entered late', { ngay: '2026-01-02' }, ''],
  ['no day', { ngay: '' }, 'Nhập ngày bón'],
  ['a day to come', { ngay: '2026-10-15' }, 'sau hôm nay'],
  ['December, when January shows the new year', { ngay: '2025-12-30' }, 'không thuộc năm kế hoạch 2026'],
  ['half a bag', { bao: [2.5, 0, 0, 0] }, 'số nguyên'],
  ['letters for bags', { bao: [4, NaN, 0, 0] }, 'số nguyên'],
  ['no bags', { bao: [0, 0, 0, 0] }, 'Nhập số bao'],
  ['no area', { dtBon: 0 }, 'Nhập diện tích'],
  ['the comma forgotten', { dtBon: 200 }, 'lớn hơn diện tích lô'],
  ['more than a hectare can take', { bao: [400, 0, 0, 0] }, 'nhiều nhất 120 bao'],
])('why an application cannot be stored: %s', (_, change, problem) => {
  const said = problemOf({ ...application, ...change }, 2026, '2026-10-14', 3)
  if (problem) expect(said).toContain(problem)
  else expect(said).toBe('')
})

const plan = { loKey: 'A', cocau: 'VC', dt: 3 } as LotPlan
const stored: DiaryRow = { ...application, id: 'a', nam: 2026, loCode: 'A', loKey: 'A', doi: '', ngay: '2026-10-01' }

test.each([
  ['what is left', {}, [stored], ['DT bón cộng dồn 4,00 ha']],
  ['all of it at once', { bao: [10, 0, 0, 0] }, [], []],
  ['a bag more', { bao: [7, 0, 0, 0], dtBon: 1 }, [stored], ['ghi 7 bao, kế hoạch lần 1 còn 6 bao']],
  ['the second application has an area of its own', { lan: 2 as const }, [stored], []],
  [
    'organic bags of both applications',
    { bao: [0, 0, 0, 5] },
    [{ ...stored, lan: 2 as const, bao: [0, 0, 0, 2] }],
    ['cả năm còn 4', 'cộng dồn'],
  ],
])('what it exceeds of the plan: %s', (_, change, diary: DiaryRow[], found) => {
  const applied = thucHien(diary).A ?? nothingApplied()
  const said = excessOf({ ...application, ...change }, plan, [500, 0, 0, 300], applied)
  expect(said).toEqual(found.map((text) => expect.stringContaining(text)))
})

test('an application that stands there already, or was written down elsewhere, is asked about', () => {
  const doubts = (others: DiaryRow[], away = 0) => doubtsOf(application, 'VA1', [], others, away)
  expect(doubts([stored, { ...stored, ngay: application.ngay, lan: 2 }])).toEqual([])
  expect(doubts([{ ...stored, ngay: application.ngay }], 70)).toEqual([
    'Lô VA1 đã có một dòng bón lần 1 ngày 14/10/2026 (Urê (U) 4 bao).',
    expect.stringContaining('cách ranh lô VA1 70 m'),
  ])
})
