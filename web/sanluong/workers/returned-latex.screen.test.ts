/*
 * Runs the returned-latex tab against a test backend with a made-up season of ten days and
 * compares its three sources: the server's answer, the stored days added up in the page, and the
 * year's table. The first reading serves as the measure, and the later ones have to give the same
 * lines after the server call is made to fail and after the table is moved to the old year. A user
 * with one team then checks the filter by scope. The steps of the long test build on each other
 * through the shared returnedTab, so their order matters. A second, short test covers how the
 * settled day is chosen.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { makeSeason, seasonDocuments } from '#backend/sanluong/seed/season'
import { withBackend } from '#backend/testing'
import { WORKER_YIELD, YIELD_STATE } from '#records/yield-tables'
import { notYetRead } from '#components/fields/date-range'
import { markupOf } from '#components/print/markup'
import { DOIS, refill, TOS, WORKERS } from '#sanluong/page'
import { modules, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { changed } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { returnedLines, lastSettledDay, initQttra, loadQttra, loadQttraFromBase, returnedTab } from './returned-latex'
import { view } from './returned-tab'

const before = modules.currentUser
// The clock, the user, the catalogues and the tab are shared module state, so they are put back
// for whatever runs next in the same process.
afterAll(() => {
  vi.useRealTimers()
  publish({ currentUser: before })
  for (const list of [DOIS, TOS, WORKERS]) refill(list as object[], [])
  returnedTab.lines = undefined
  changed('yield')
})

test('what workers got back is the same from the server, from its days and from the year; each sees his own team', async () => {
  vi.setSystemTime('2026-10-10T03:00:00Z')
  const teams = ['J', 'V'].map((id) => ({ id, idphongban: id, ten_doi: `Đội sản xuất ${id}` }))
  // Sixteen panels, four for each session, alternating between the teams. Number 6 becomes J6_B1
  // of team J with worker CN2. Since worker and team both follow from i, CN0 and CN2 are always in
  // J, and CN1 and CN3 in V.
  const panels = Array.from({ length: 16 }, (_, i) => ({
    idvc_phancao: `${'JV'[i % 2]}${i}_${'ABCD'[i >> 2]}1`,
    idphiencao: 'ABCD'[i >> 2],
    idphongban: 'JV'[i % 2],
    idbophan: `${'JV'[i % 2]}.1`,
    idnhanvien: `CN${i % 4}`,
  }))
  const season = makeSeason({ from: '2026-10-01', to: '2026-10-10', teams, panels })
  const backend = await withBackend({
    ...Object.fromEntries(seasonDocuments(season)),
    ...Object.fromEntries(teams.map((team) => [`cansanluong_doi/${team.id}`, team])),
  })
  refill(DOIS, teams)
  refill(WORKERS, [
    { id: 'CN0', idnhanvien: 'CN0', ten_nhanvien: 'Lê An', la_daidien: true },
    { id: 'CN2', idnhanvien: 'CN2', ten_nhanvien: 'Hồ Bình' },
  ])
  publish({ currentUser: { id: 'admin', role: 'admin' } })
  // The job fills the yield tables; without it there would be no settled day and nothing given
  // back to read.
  await backend.runJob('yield')
  changed('yield')

  await initQttra()
  // Today is the 10th, so the settled day is the 9th and the period starts on the first of that
  // month.
  expect([returnedTab.from, returnedTab.to, returnedTab.problem]).toEqual(['2026-10-01', '2026-10-09', ''])
  // Another month in the fields is not yet the month of the figures.
  const told = () => markupOf(notYetRead(returnedTab, returnedTab.days)).includes('Bấm 🔎 Xem')
  expect(told()).toBe(false)
  Object.assign(returnedTab, { from: '2026-09-01', to: '2026-09-30' })
  expect(told()).toBe(true)
  Object.assign(returnedTab, returnedTab.days)
  const sorted = () => returnedLines().sort((a, b) => (a.pc < b.pc ? -1 : 1))
  const whole = sorted()
  const kg = whole.reduce((total, { qk }) => total + qk, 0)
  expect(markupOf(view())).toMatch(new RegExp(`>${showNumber(kg, 0)}<`)) // at the first drawing of new rows, not the next one
  // CN0 stands for a group in the catalogue above and must not appear as a worker.
  expect(whole.some(({ idnhanvien }) => idnhanvien === 'CN0')).toBe(false)
  expect(whole.find(({ idnhanvien }) => idnhanvien === 'CN2')).toMatchObject({ ten: 'Hồ Bình', doiId: 'J' })

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const send = globalThis.fetch
  // Only the server's function fails; other requests go through, so loadQttra has to fall back on
  // the stored days.
  vi.stubGlobal('fetch', (input: RequestInfo, init?: RequestInit) =>
    String(input).includes('QuiTraCN') ? Promise.resolve(new Response('', { status: 500 })) : send(input, init),
  )
  changed('yield')
  await loadQttra()
  // Kilos are compared as whole grams, because sums added up in a different order can differ in
  // the last binary digits.
  const near = (lines: typeof whole) =>
    lines.map((line) => ({
      ...line,
      ...Object.fromEntries(
        ['qk', 'qkN', 'qkC', 'qkD', 'qkY'].map((name) => [name, Math.round(Number(line[name as 'qk']) * 1000)]),
      ),
    }))
  expect(near(sorted())).toEqual(near(whole))
  await loadQttraFromBase()
  // The period now starts at New Year, yet the lines stay equal because the season has no days
  // before October.
  expect([returnedTab.from, returnedTab.to, returnedTab.problem]).toEqual(['2026-01-01', '2026-10-09', ''])
  expect(near(sorted())).toEqual(near(whole))
  // On New Year's Day the server's table still holds the old year.
  for (const { path } of backend.documents.list(WORKER_YIELD)) backend.documents.update(path, { year: 2025 })
  // The state moves to 2025 together with the rows while the clock stays in 2026. Rows picked by
  // the clock's year would all be dropped.
  backend.documents.update(YIELD_STATE, { from: '2025-01-01', asOf: '2025-12-31', wpAsOf: '2025-12-31' })
  changed('yield')
  await loadQttraFromBase()
  expect(near(sorted())).toEqual(near(whole))

  Permissions.take([])
  publish({
    currentUser: { id: 'x', appRolesCache: { sanluong: { scopes: { teams: ['V'] } } } },
  })
  // Nothing is read again: the scope is applied at each call. Comparing with a set of one team
  // also proves that the list is not empty.
  expect(new Set(returnedLines().map(({ doiId }) => doiId))).toEqual(new Set(['V']))
})

// In the first case 18:00Z on the 9th is already 01:00 on the 10th in Vietnam, so the 10th had
// barely begun when the run took place and the 9th is the last full day. In the second, yesterday
// is the fallback.
test.each([
  ['a run sees only a part of its own day', { wpAsOf: '2026-10-10', computedAt: '2026-10-09T18:00:00Z' }, '2026-10-09'],
  ['nothing computed', {}, '2026-10-14'],
])('the settled day: %s', async (_, meta, day) => {
  vi.setSystemTime('2026-10-15T03:00:00Z')
  await withBackend({ 'sanluong_lo_yield_meta/current': meta })
  changed('yield')
  expect(await lastSettledDay()).toBe(day)
})
