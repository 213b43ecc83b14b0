import { expect, test } from 'vitest'
import { congNam, congThang } from '#chatluong/frame/core/month-rule'
import { evaluateSteps, type Step } from './next-steps-rules'

test.each([
  ['2026-01-31', 1, '2026-02-28'],
  ['2028-01-31', 1, '2028-02-29'],
  ['2026-03-31', 6, '2026-09-30'],
  ['2026-08-31', 6, '2027-02-28'],
  ['2026-03-31', -1, '2026-02-28'],
  ['2026-05-10T09:00:00Z', 12, '2027-05-10'],
  ['2026-99-99', 1, ''],
  ['', 1, ''],
  [undefined, 1, ''],
  ['2026-01-31', Number.NaN, ''],
])('%s and %s months: %s', (day, months, result) => expect(congThang(day, months)).toBe(result))

test('29 February and three years', () => expect(congNam('2024-02-29', 3)).toBe('2027-02-28'))

interface Row {
  ok?: boolean
  buocTiep?: Record<string, { by: string; byName: string; at: string; ghiChu: string }>
}
const steps: Step<Row>[] = [
  { ma: 'giay', ten: 'Giấy', kiem: ({ ok }) => ({ tt: ok ? 'xong' : 'thieu' }), goiY: () => 'Xem giấy' },
  { ma: 'an', ten: 'Ẩn', nhanh: 'PH', tay: true, chiKhi: () => false },
  { ma: 'tem', ten: 'Tem', nhanh: 'PH', tay: true },
  { ma: 'ngung', ten: 'Ngừng', nhanh: 'KPH', tay: true },
  { ma: 'baocao', ten: 'Báo cáo', nhanh: 'KPH', tay: true },
  {
    ma: 'hong',
    ten: 'Hỏng',
    kiem: () => {
      throw new Error('mất sổ')
    },
  },
]
const cho = { ten: 'Tuỳ kết luận', ghi: 'Chờ' }
const list = (row: Row, nhanh?: string) => {
  const {
    steps: listed,
    done,
    total,
    isComplete,
  } = evaluateSteps(() => steps, { nhanh: nhanh === undefined ? undefined : () => nhanh, cho }, row)
  return [listed.map(({ step: { ma }, result }) => `${ma}:${result.tt}`).join(' '), done, total, isComplete]
}

test('one waiting row stands for the steps of all branches until the branch is known', () => {
  const tick = { by: 'u', byName: 'Lan', at: '2026-02-01T20:00:00Z', ghiChu: '' }
  expect(list({ ok: true }, '')).toEqual(['giay:xong _cho:cho hong:thieu', 1, 3, false])
  expect(list({ buocTiep: { tem: tick } }, 'PH')).toEqual(['giay:thieu tem:xong hong:thieu', 1, 3, false])
  expect(list({}, 'KPH')[0]).toBe('giay:thieu ngung:tay baocao:tay hong:thieu')
  expect(list({})[0]).toBe('giay:thieu tem:tay ngung:tay baocao:tay hong:thieu')
  const { steps: listed } = evaluateSteps(() => steps, { nhanh: () => 'PH', cho }, { buocTiep: { tem: tick } })
  expect(listed.map(({ result }) => [result.ghi, result.goiY])).toEqual([
    [undefined, 'Xem giấy'],
    ['Đã xác nhận: Lan · 02/02/2026', undefined],
    ['Không kiểm được: mất sổ', undefined],
  ])
})
