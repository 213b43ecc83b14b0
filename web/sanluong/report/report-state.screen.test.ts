/*
 * Opens the report through a link's days, then reloads it twice: with the summary call answering
 * 500, and with an empty backend under `as: null`. The first reload must arrive at equal figures
 * without that call, the second must report a problem and leave the figures alone. The steps share
 * `reportTab`, so their order matters.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { makeSeason, seasonDocuments } from '#backend/sanluong/seed/season'
import { withBackend } from '#backend/testing'
import { DOIS, refill } from '#sanluong/page'
import { publish } from '#utils/modules'
import { reportFigures, initBaocao, loadBaocao, reportTab } from './report-state'

afterAll(() => void vi.useRealTimers())

test('the report is the same from the server and from the records; a failure keeps the old figures', async () => {
  vi.setSystemTime('2026-10-10T03:00:00Z')
  const team = { id: 'J', idphongban: 'J', ten_doi: 'Đội sản xuất J' }
  const panels = [{ idvc_phancao: 'JV1_A', idphiencao: 'A', idphongban: 'J', idbophan: 'J.1', idnhanvien: 'CN1' }]
  // The season starts before the linked period, so the sum since New Year exceeds that of the
  // period.
  const season = makeSeason({ from: '2026-09-20', to: '2026-10-10', teams: [team], panels })
  await withBackend({
    ...Object.fromEntries(seasonDocuments(season)),
    'sanluong_kehoach_sl/2026': { year: 2026, doi: { J: { khNam: 1000 } } },
    'sanluong_quitra/1': { year: 2026, month: '10', idphongban: 'J', amount: 12 },
  })
  refill(DOIS, [team])
  // Must precede `initBaocao`, which reads the link once and clears it.
  publish({ _bcLienKet: { tu: '2026-10-01', den: '2026-10-05' } })
  await initBaocao()
  expect(reportTab).toMatchObject({ mode: 'range', from: '2026-10-01', to: '2026-10-05', problem: '' })
  const fromServer = reportFigures()!
  expect(fromServer.rows).toMatchObject([{ idphongban: 'J', qtNam: 12, khNam: 1000 }])
  expect(fromServer.rows[0]!.lkNam).toBeGreaterThan(fromServer.rows[0]!.tongM)

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const send = globalThis.fetch
  let down = 'sanluongHarvestSummary'
  vi.stubGlobal('fetch', (input: RequestInfo, init?: RequestInit) =>
    String(input).includes(down) ? Promise.resolve(new Response('', { status: 500 })) : send(input, init),
  )
  await loadBaocao(true)
  // A new object proves that the reading was replaced; `reportFigures` returns the same one while
  // `shown` stays.
  expect(reportFigures()).not.toBe(fromServer)
  expect(reportFigures()).toEqual(fromServer)

  await withBackend({}, { as: null })
  down = 'nothing'
  await loadBaocao(true)
  expect(reportTab.problem).toContain('quyền')
  expect(reportFigures()).toEqual(fromServer)
  refill(DOIS, [])
})
