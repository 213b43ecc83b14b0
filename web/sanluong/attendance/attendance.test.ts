/*
 * Checks the attendance calculations on plain plan, panel and weighing records, without a backend
 * or a page. The first tests share one day, a panel that changes place shortly before it, and a
 * worker who leaves the day before it. They cover the summary of a day, the month built from plans
 * alone, the days a computed month lacks, and the comparison of plans with weighings. The last
 * test feeds plans and weighings into a month table and reads the marks per worker.
 */
import { expect, test } from 'vitest'
import type { Panel } from '#records/panels'
import type { TappingPlan } from '#records/tapping-plans'
import type { Weighing } from '#records/weighings'
import { daySummary } from './core/day'
import { incompleteFrom, liveMonth, monthTable } from './core/month'
import { leavers, panelPeriods } from './core/placement'
import { notesOf, planCheck, planStatusName, substitutesOf, substitutionTexts } from './core/plan-check'

const day = '2026-12-10'
/**
 * The department is the first letter of the unit, so V1 and V2 both belong to V.
 */
const panel = (idvc_phancao: string, idbophan: string, ngay_hieuluc: string, ngay_hethieuluc?: string, more = {}) =>
  ({ idvc_phancao, idbophan, idphongban: idbophan[0], ngay_hieuluc, ngay_hethieuluc, ...more }) as Panel
/**
 * Panel L1_A01 belongs to V1 up to 5 December and to V2 from the 6th. The archived row for Q9
 * starts later still and must be ignored.
 */
const context = {
  periods: panelPeriods([
    panel('L1_A01', 'V1', '2026-01-01', '2026-12-05'),
    panel('L1_A01', 'V2', '2026-12-06'),
    panel('L1_A01', 'Q9', '2026-12-07', undefined, { la_archived: true }),
  ]),
  resigned: leavers([{ idnhanvien: 'left', ngay_nghi_viec: '2026-12-09' }]),
  inScope: ({ doi }: { doi: string }) => doi !== 'X',
  doiName: (code: string) => `Đội ${code}`,
  toName: (code: string) => `Điểm ${code}`,
}
/**
 * The plan itself always names V1, so a result of V2 can come only from the panel periods.
 */
const plan = (idnhanvien: string, idvc_phancao: string, more: Partial<TappingPlan> = {}): TappingPlan => ({
  ngay: day,
  idnhanvien,
  idvc_phancao,
  idphongban: 'V',
  idbophan: 'V1',
  ...more,
})

// Worker `a` has two rows for one panel, one on leave and one not, and counts once, as on leave.
// The text "false" is no leave. `left` is gone since the 9th and `c` is out of scope, which leaves
// two workers.
test('a worker counts where the panel belonged that day; one panel marked as on leave is enough', () => {
  const plans = [
    plan('a', 'L1_A01', { nghi_cao: '1' }),
    plan('a', 'L1_A01', { ten_nhanvien: 'An', nghi_cao: 0 }),
    plan('b', 'other', { nghi_cao: 'false' }),
    plan('left', 'other'),
    plan('c', 'other', { idphongban: 'X' }),
  ]
  const { doiList, ...all } = daySummary(plans, context)
  expect(all).toEqual({ total: 2, nghi: 1, dilam: 1 })
  // `b` has no name in the plan and is shown by id; `a` takes the name from the one row that has
  // it.
  expect(doiList.map(({ ten, tos }) => [ten, tos.map((to) => [to.ten, to.workers])])).toEqual([
    [
      'Đội V',
      [
        ['Điểm V1', [{ id: 'b', ten: 'b', nghi: 0 }]],
        ['Điểm V2', [{ id: 'a', ten: 'An', nghi: 1 }]],
      ],
    ],
  ])
})

test('a month of plans alone: the last planned day tells the place, nobody is there after the leaving day', () => {
  // The rows of `a` are out of order on purpose: the 8th, not the row read last, decides for V2.
  // The leaving day itself, the 9th, still counts for `left`; the 10th does not.
  const rows = liveMonth(
    [
      plan('a', 'L1_A01', { ngay: '2026-12-08', nghi_cao: true }),
      plan('a', 'L1_A01', { ngay: '2026-12-01' }),
      plan('left', 'other', { ngay: '2026-12-09' }),
      plan('left', 'other'),
    ],
    context,
  )
  expect(rows.map(({ id, to, cells, cong, nghi }) => [id, to, cells, cong, nghi])).toEqual([
    ['a', 'V2', { 1: 'X', 8: 'N' }, 1, 1],
    ['left', 'V1', { 9: 'X' }, 1, 0],
  ])
})

// The day of computing is incomplete itself, so the gap starts there. Days are local: 13:00 UTC on
// the 31st is still that evening, while 17:00 UTC gives no gap, as fits midnight at UTC+7. A month
// computed today lacks nothing yet.
test.each([
  ['in the middle of the month, days ago', '2026-12-10T01:00:00Z', '2026-12-25', '2026-12-10'],
  ['on its last evening', '2026-12-31T13:00:00Z', '2027-01-02', '2026-12-31'],
  ['after it', '2026-12-31T17:00:00Z', '2027-01-02', ''],
  ['today', '2026-12-10T01:00:00Z', '2026-12-10', ''],
])('days that a month lacks that was computed %s', (_, made, now, from) =>
  expect(incompleteFrom('2026-12', made, now)).toBe(from),
)

// An entry needs an id under either key, so a mere name is dropped. Text that is no list counts as
// one id, and a list cut off in the middle gives nobody.
test.each([
  ['[{"id":"a","name":"An"},{"name":"x"},{"idnhanvien":"b"}]', ['a', 'b']],
  ['CN01', ['CN01']],
  ['[{"id"', []],
  ['', []],
])('substitutes in %s', (text, ids) => expect(substitutesOf(text).map(({ id }) => id)).toEqual(ids))

test('plan beside weighings: who was there, who tapped for whom, what nobody tapped', () => {
  const weighing = (idnhanvien: string, idvc_phancao: string, more: Partial<Weighing> = {}): Weighing => ({
    ngay: day,
    idnhanvien,
    idvc_phancao,
    idphongban: 'V',
    idbophan: 'V1',
    nuoc: 10,
    nuoc_tsc: 30,
    ...more,
  })
  const names: Record<string, string> = { a: 'An', b: 'Bình', c: 'Cúc', d: 'Dũng', e: 'Em' }
  // Only `today` varies, because some results depend on whether the day is over.
  const check = (today: string) =>
    planCheck(
      [
        plan('a', 'P1'),
        plan('b', 'P2', { nghi_cao: 1, idnhanvien_caochoang: 'a' }),
        plan('c', 'P3', { nghi_cao: 1, ly_do_nghi: 'Ốm' }),
        plan('d', 'P4'),
      ],
      [
        weighing('a', 'P1', { chen: '2,5' as never }),
        weighing('a', 'P4'),
        weighing('a', 'P9'),
        weighing('c', 'P3'),
        weighing('e', 'P8'),
        weighing('VN_T', '', { nguon: 'vuonngoai' }),
        weighing('d', 'P4', { deleted: true }),
      ],
      { ...context, day, today, nameOf: (id) => names[id] ?? '', sessionOf: () => 'A' },
    )
  const found = check('2026-12-11')
  // `a` has three weighings, and "2,5" is read as 2.5. Only P9 is noted, since P4 is in the plan,
  // though for `d`. The deleted weighing of `d` does not count, and the one from `vuonngoai` makes
  // no row.
  expect(found.rows.map((row) => [row.id, row.tt, row.phieu, row.tap, notesOf(row, found)])).toEqual([
    ['a', 'dacan', 3, 2.5, ['Cân phần ngoài KH: P9']],
    ['b', 'nghi', 0, 0, ['Không ghi lý do']],
    ['c', 'dacan', 1, 0, ['Lý do: Ốm', 'Đánh nghỉ nhưng CÓ phiếu cân']],
    ['d', 'chuacan', 0, 0, []],
    ['e', 'ngoaikh', 1, 0, []],
  ])
  // P2 was registered for `a` in the plan but never weighed. P4 was weighed by `a` without being
  // registered, which the star marks.
  expect(substitutionTexts(found.rows[0]!, found, (id) => names[id]!).cho).toEqual([
    'Bình (P2) — đăng ký KH, chưa cân',
    'Dũng (P4) *',
  ])
  // P2 counts as left untapped only once the day is over; on the day itself the list stays empty.
  expect([found.bo, check(day).bo]).toEqual([[{ pc: 'P2', ten: 'Bình' }], []])
  expect([planStatusName('chuacan', day, day), planStatusName('chuacan', day, '2026-12-11')]).toEqual([
    'Chưa cân',
    'Không cân',
  ])
})

test('who is on leave was not at work because a colleague tapped for him; the colleague was', () => {
  const table = monthTable('2026-12', {
    periods: new Map(),
    resigned: () => false,
    nameOf: (id) => id,
    today: '2026-12-20',
  })
  const on = (ngay: string, idnhanvien: string, more = {}) => ({ ngay, idnhanvien, ...more })
  const plans = [
    on('2026-12-01', 'AN', { nghi_cao: 1 }),
    on('2026-12-01', 'BA'),
    on('2026-12-02', 'AN'),
    on('2026-12-03', 'AN', { nghi_cao: 1 }),
  ]
  // On the 1st and 2nd `BA` tapped for `AN`; on the 3rd `AN` has a weighing without a substitute.
  const weighings = [
    on('2026-12-01', 'AN', { nuoc: 9, idnhanvien_caochoang: 'BA' }),
    on('2026-12-02', 'AN', { nuoc: 9, idnhanvien_caochoang: 'BA' }),
    on('2026-12-03', 'AN', { nuoc: 9 }),
  ]
  table.add(plans as TappingPlan[], weighings as Weighing[])
  // Leave stands on the 1st, because the weighing was the work of `BA`. On the 3rd the own
  // weighing outweighs the planned leave. `BA` has no plan for the 2nd and is present through the
  // weighing alone.
  expect(table.rows().map(({ idnhanvien, cells }) => [idnhanvien, cells])).toEqual([
    ['AN', { 1: 'N', 2: 'X', 3: 'X' }],
    ['BA', { 1: 'X', 2: 'X' }],
  ])
})
