/*
 * Checks the company's rubber report with small figures that can be added up by hand. One shared
 * source of harvest days, returned rubber, plans and yields goes through companyReport, and its
 * rows then feed totalRows and compareYields. Later tests change the teams or the range of that
 * source and compare the outcome. Matching units to teams and judging DRC series are tested on
 * their own.
 */
import { expect, test } from 'vitest'
import { companyReport, compareYields, type ReportSource, totalRows } from './company-report'
import { judgeDrc } from './drc-trend'
import { harvestDays } from '#sanluong/yield/core/harvest-days'
import { teamOfUnit } from '#sanluong/core/unit-team'

/**
 * Team 10 stands before team 1 on purpose of order: a search by mere containment would give "Đội
 * 1" to the wrong one.
 */
const teams = [
  { idphongban: 'Q', ten_doi: 'Đội sản xuất Quenby', prefix: 'QB' },
  { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa', prefix: 'VA' },
  { idphongban: '10', ten_doi: 'Đội 10' },
  { idphongban: '1', ten_doi: 'Đội 1' },
]

test.each([
  ['NT Veloa', 'V'],
  ['Đội SX VELOA', 'V'],
  ['Nông trường Veloa 2', 'V'],
  ['Đội 1', '1'], // not the first that holds a 1
  ['Đội', undefined],
  ['Khác', undefined],
])('the team of the unit %s', (unit, team) => {
  expect(teamOfUnit(unit, teams)?.idphongban).toBe(team)
})

const accepted = (importDate: string, donVi: string, muNuoc: number, qkMuNuoc: number, source = 'WEX') => ({
  importDate,
  donVi,
  muNuoc,
  qkMuNuoc,
  tongQKho: qkMuNuoc,
  source: source as 'WEX',
})
/**
 * The dates sit on the edges: both end days of the range, the day after it, and the last day of
 * the old year. The large figures, 999 and 1000, lie outside and would show at once in any sum
 * that let them in.
 */
const source: ReportSource = {
  from: '2026-03-05',
  to: '2026-03-20',
  days: harvestDays([
    accepted('2025-12-31', 'NT Veloa', 100, 30),
    accepted('2026-01-10', 'NT Veloa', 100, 30),
    accepted('2026-03-05', 'Đội SX Veloa', 200, 50),
    accepted('2026-03-20', 'NT Veloa', 200, 50),
    accepted('2026-03-21', 'NT Veloa', 999, 999),
    accepted('2026-03-06', 'NT Quenby', 0, 40),
    accepted('2026-03-06', 'Ai đó', 10, 2),
    accepted('2026-03-06', 'Người bán', 40, 10, 'WEX_PURCHASE'),
  ]),
  returned: [
    { year: 2026, month: '01', idphongban: 'V', amount: 5 },
    { year: 2026, month: '03', idphongban: 'V', amount: -1.5 },
    { year: 2026, month: '04', idphongban: 'V', amount: 1000 },
    { year: 2026, month: '02', idphongban: '10', amount: 7 },
  ],
  plan: { doi: { V: { khNam: 200 } }, khTapDoan: 1, thuMua: { khNamTan: 0.5 } },
  yields: { V: 300, Q: 100 },
}

// Veloa's 98.5 is 50 + 50 from the two end days less 1.5 returned in March, which counts whole
// though the range covers part of it. Its year is 30 + 50 + 50 + 5 - 1.5 = 133.5. A unit without a
// team keeps a row of its own, the purchase stays out of the rows, and team 1, having nothing,
// gets none.
test('a range: one row for each team, with its whole months of returned rubber', () => {
  const report = companyReport(source, teams)
  expect(report.rows.map(({ ten, tongM, lkNam, qtNam, khNam }) => [ten, tongM, lkNam, qtNam, khNam])).toEqual([
    ['Đội sản xuất Veloa', 98.5, 133.5, 3.5, 200],
    ['Đội sản xuất Quenby', 40, 40, 0, 0],
    ['Đội 10', 0, 7, 7, 0],
    ['Ai đó', 2, 2, 0, 0],
  ])
  // DRC is dry over fresh weight, 100 / 400 = 25 percent; the returned rubber does not enter it.
  expect(report.rows[0]).toMatchObject({ mn: 400, qkn: 100, drcM: 25 })
  // The days come in the order of the source and are not sorted.
  expect(Object.keys(report.drc)).toEqual(['2026-03-05', '2026-03-20', '2026-03-06'])
  const { units, bought, all } = totalRows(report, true)
  // Units give 98.5 + 40 + 0 + 2 = 140.5, and the purchase adds 10. The plans of 0.5 and 1 are in
  // tonnes, so they become 500 and 1000 kg, together 1500.
  expect([units.tongM, units.khNam, bought!.khNam, all!.tongM, all!.khNam]).toEqual([140.5, 200, 500, 150.5, 1500])
  // Without a company plan the overall plan is 0, not the 500 of the purchase alone.
  expect(totalRows({ ...report, khTapDoan: 0 }, true).all!.khNam).toBe(0)
  // Yields of 300 and 100 have the mean 200 and deviate by 100 each, which is a variation of 50
  // percent.
  expect(compareYields(report.rows)).toMatchObject({ mean: 200, cv: 50, weak: [{ ten: 'Đội sản xuất Quenby' }] })
})

// Harvest is recorded under the unit's name but the plan under the team's id. The old name in
// `tenCu` ties both to the renamed team, and `former` does the same for a team no longer in the
// list.
test('a renamed team keeps its harvest and plan, and so does a deleted one', () => {
  const renamed = teams.map((team) =>
    team.idphongban === 'V' ? { ...team, ten_doi: 'Đội Hòa Bình', tenCu: ['Đội sản xuất Veloa'] } : team,
  )
  const of = (rows: ReturnType<typeof companyReport>['rows']) =>
    rows.filter(({ idphongban }) => idphongban === 'V').map(({ ten, tongM, khNam }) => [ten, tongM, khNam])
  expect(of(companyReport(source, renamed).rows)).toEqual([['Đội Hòa Bình', 98.5, 200]])
  const left = teams.filter(({ idphongban }) => idphongban !== 'V')
  const former = teams.filter(({ idphongban }) => idphongban === 'V')
  expect(of(companyReport({ ...source, former }, left).rows)).toEqual([['Đội sản xuất Veloa', 98.5, 200]])
})

// From 2026-03-20 the name Veloa belongs to Q. The 50 of that day move to Q, while the 50 of
// 2026-03-05 stay with V under its new name: V falls from 98.5 to 48.5 and Q rises from 40 to 90.
test('a name that goes on to another team takes only the harvest of the days since', () => {
  const swapped = teams.map((team) => {
    if (team.idphongban === 'V') return { ...team, ten_doi: 'Đội Hòa Bình', tenCu: ['Đội sản xuất Veloa'] }
    if (team.idphongban !== 'Q') return team
    return { ...team, ten_doi: 'Đội sản xuất Veloa', tenCu: ['Đội sản xuất Quenby'], tenTu: '2026-03-20' }
  })
  const of = (list: typeof teams) =>
    Object.fromEntries(companyReport(source, list).rows.map(({ idphongban, tongM }) => [idphongban, tongM]))
  const [before, after] = [of(teams), of(swapped)] as Record<string, number>[]
  expect([after!.V, after!.Q]).toEqual([before!.V! - 50, before!.Q! + 50])
  const { drc } = companyReport(source, swapped)
  // The last day lists just the unit without a team: Quenby's entry of that day has no fresh
  // weight to divide by.
  expect(Object.values(drc).map((day) => Object.keys(day))).toEqual([
    ['Đội Hòa Bình'],
    ['Đội sản xuất Veloa'],
    ['Ai đó'],
  ])
})

// The range takes 30 from each year plus 5 returned in January, 65 in all. The running year leaves
// out the December harvest and comes to 35.
test('a range over New Year keeps the old year out of the sums of the new one', () => {
  const [veloa] = companyReport({ ...source, from: '2025-12-30', to: '2026-01-31' }, teams).rows
  expect(veloa).toMatchObject({ tongM: 65, lkNam: 35 })
})

// Gaps are skipped, and a series without any value takes no place in the ranking. A single value
// has no spread and so counts as steadiest. The trend of 3 fits the mean of the later two values,
// 33.5, less that of the earlier two, 30.5; last minus first would be 4. The rise of 0.4 in `flat`
// is too small to be listed.
test('DRC: the steady and the volatile, trends beyond half a point, low days', () => {
  const days = ['1', '2', '3', '4', '5']
  const found = judgeDrc(
    [
      { label: 'rising', values: [30, 31, null, 33, 34] },
      { label: 'flat', values: [30, 30.4, null, null, null] },
      { label: 'single', values: [null, null, 24.9, null, null] },
      { label: 'absent', values: [null, null, null, null, null] },
    ],
    days,
  )!
  const names = Object.fromEntries(
    (['best', 'weakest', 'steadiest', 'mostVolatile'] as const).map((key) => [key, found[key].label]),
  )
  expect(names).toEqual({ best: 'rising', weakest: 'single', steadiest: 'single', mostVolatile: 'rising' })
  expect(found.rising.map(({ label, trend }) => [label, trend])).toEqual([['rising', 3]])
  expect([found.falling, found.low]).toEqual([[], [{ label: 'single', day: '3', drc: 24.9 }]])
})
