/*
 * Checks the comparison of inventories on plain rows first, then drives the tab itself over a test
 * backend. One small catalog and one set of conditions serve both halves, with lots that stand for
 * different cases, so a changed row shifts several expectations at once. The list LOS and the
 * state in overviewTab outlive a single test, which is why the list is refilled around each one.
 * In the last test the steps build on each other and cannot change places.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrPlots } from '#eudr/plots/plots'
import { LOT_CONDITIONS, type LotCondition } from '#records/lot-conditions'
import { GARDEN_VISITS } from '#records/lot-visits'
import type { Plot } from '#records/plots'
import { LOS, refill } from '#sanluong/page'
import { addHook } from '#utils/db'
import { compareInventories, conditionsAt, inventoriesOf, listedLots, teamTotals } from './core/overview-rows'
import { mergedLots } from '#sanluong/lots/core/merged-lots'
import { overviewLots, SanluongVcTong, shownConditions, shownVisits, overviewTab } from './overview'

const lot = (idvc_danhmuc_lo: string, more = {}) => ({ id: idvc_danhmuc_lo, idvc_danhmuc_lo, idphongban: 'V', ...more })
const catalog = [lot('VA1'), lot('VA2'), lot('VA3'), lot('VA10'), lot('QB1', { idphongban: '' })]
const onMap = { code: 'XX-9', loCode: '', name: '9', idphongban: '', area: 3, geometry: {} } as Plot
const counted = (loCode: string, asOf: string, more: Partial<LotCondition>) =>
  ({ loCode, loKey: loCode, asOf, ...more }) as LotCondition
const [A, B] = ['2025-01-01', '2026-01-01']
/**
 * VA1 is measured on both days, VA2 only on the first, VA3 only on the second. VA10 has a record
 * on both but no figures on the first, QB1 stays the same, and ZZ1 is missing from the catalog.
 */
const conditions = [
  counted('VA1', A, { dienTich: 5 }),
  counted('VA1', B, { dienTich: 6, caykk: 90, slcc: 90 }),
  counted('VA2', A, { dienTich: 7, caykk: 10 }),
  counted('VA3', B, { dienTich: 2 }),
  counted('VA10', A, {}),
  counted('VA10', B, { dienTich: 1 }),
  counted('QB1', A, { dienTich: 20 }),
  counted('QB1', B, { dienTich: 20 }),
  counted('ZZ1', B, { dienTich: 99 }),
]
const lots = listedLots(mergedLots(catalog, [onMap]))

// In VA1, dienTich goes from 5 to 6, which is a change. Its caykk and slcc have no earlier figure,
// so kind "cay" finds no changed row and lists the lot as newly measured.
test.each([
  ['', [['VA1', 'dienTich']], ['VA10']],
  ['cay', [], ['VA1']],
])('two inventories, kind "%s": a first measurement is no change', (kind, changed, measured) => {
  const found = compareInventories(lots, conditions, { from: A, to: B, team: '', kind })!
  expect(found.rows.map(({ code, thayDoi }) => [code, ...thayDoi.map(({ k }) => k)])).toEqual(changed)
  const codes = [found.moi, found.mat, found.moiDo].map((list) => list.map(({ code }) => code))
  expect(codes).toEqual([['VA3'], ['VA2'], measured])
  // An inventory set against itself gives no result at all, not one with empty lists.
  expect(compareInventories(lots, conditions, { from: A, to: A, team: '', kind })).toBeUndefined()
})

test('a lot whose code was corrected between two inventories is one lot', () => {
  const now = [lot('VA12027', { maCu: ['VA12009'] })]
  refill(LOS, now)
  // The former code in maCu ties both records to VA12027: from 90 to 80 is -10, and the lot counts
  // neither as new nor as gone.
  const both = [counted('VA12009', A, { caykk: 90 }), counted('VA12027', B, { caykk: 80 })]
  const found = compareInventories(listedLots(mergedLots(now, [])), both, { from: A, to: B, team: '', kind: '' })
  expect(found).toMatchObject({ rows: [{ code: 'VA12027', thayDoi: [{ k: 'caykk', delta: -10 }] }], moi: [], mat: [] })
})

test('teams: lots without one stand together, lots that nobody knows are left out', () => {
  // Veloa has 5 + 7 = 12 on the first day and 6 + 2 + 1 = 9 on the second. QB1 has no team and
  // stands apart, although the naming function would answer for it too; the 99 of ZZ1 appears
  // nowhere.
  const totals = teamTotals(conditionsAt(conditions, A), conditionsAt(conditions, B), lots, () => 'Veloa')
  expect(totals.map(({ ten, dtA, dtB, cayA, cayB, slcc }) => [ten, dtA, dtB, cayA, cayB, slcc])).toEqual([
    ['(chưa gán đội)', 20, 20, 0, 0, 0],
    ['Veloa', 12, 9, 10, 90, 90],
  ])
})

test('one lot that was counted since then is no inventory of the garden', () => {
  const later = [...conditions, counted('VA1', '2026-12-24', { caykk: 90 })]
  // A day with one record for five lots is passed over, but is taken when there is no other.
  expect(inventoriesOf(later, 5)).toEqual([B, A])
  expect(inventoriesOf(later.slice(-1), 5)).toEqual(['2026-12-24'])
})

// Hooks at the top level also run for the tests declared above them.
beforeEach(() => refill(LOS, catalog))
afterEach(() => refill(LOS, []))

test('what a dossier saves shows at the next look; a failed reading leaves what was there', async () => {
  const visit = (ngay: string) => ({ ngay, loCode: 'va-1', ketLuan: 'dat', noiDung: 'Cỏ', createdByName: 'Ân' })
  const { documents } = await withBackend({
    [`${GARDEN_VISITS}/a`]: visit('2026-02-01'),
    [`${GARDEN_VISITS}/b`]: visit('2026-03-01'),
    ...Object.fromEntries(conditions.map((one, at) => [`${LOT_CONDITIONS}/${at}`, one])),
  })
  vi.spyOn(EudrPlots, 'getPlots').mockReturnValue([onMap])
  await SanluongVcTong.open()
  expect(shownVisits().map(({ id, lot: found }) => [id, found?.code])).toEqual([
    ['b', 'VA1'],
    ['a', 'VA1'],
  ])
  // The conditions are read only now, by the first view that needs them, and that reading also
  // fills the empty periods. The sixth lot is the piece of the map.
  await SanluongVcTong.setView('hientrang')
  expect([overviewTab.condition.period, overviewTab.change.from, overviewTab.change.to, overviewLots().size]).toEqual([
    B,
    A,
    B,
    6,
  ])
  // Lots without a record on the chosen day keep their row, and VA10 comes after VA3 because the
  // number in the code counts as a number.
  expect(shownConditions().map(({ code, condition }) => [code, !!condition])).toEqual([
    ['QB1', true],
    ['VA1', true],
    ['VA2', false],
    ['VA3', true],
    ['VA10', true],
    ['XX-9', false],
  ])

  await SanluongVcTong.setView('giamsat')
  // Written straight into the backend, so the visits are not marked stale and opening the tab
  // reads nothing: still two.
  documents.commit([{ set: `${GARDEN_VISITS}/c`, data: visit('2026-01-01') }])
  await SanluongVcTong.open()
  expect(shownVisits()).toHaveLength(2)
  const undo = addHook({ around: () => Promise.reject(new Error('mất mạng')) })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  SanluongVcTong.invalidate()
  await SanluongVcTong.open()
  undo()
  expect([shownVisits().length, overviewTab.problem]).toEqual([2, 'Không tải được dữ liệu tổng hợp: mất mạng'])
  // The failed reading put its list back among the stale ones, so merely opening the tab reads
  // again and clears the message.
  await SanluongVcTong.open()
  expect([shownVisits().length, overviewTab.problem]).toEqual([3, ''])
})
