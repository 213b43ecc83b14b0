import { afterAll, expect, test, vi } from 'vitest'
import { makeSeason, seasonDocuments } from '#backend/sanluong/seed/season'
import { withBackend } from '#backend/testing'
import { LOT_YIELD, YIELD_STATE } from '#records/yield-tables'
import { changed } from '#utils/news'
import { loadCycleStart } from './cycle-start'
import { loadLoYield, slYieldOf } from './lot-yield'
import { DOIS, LOS, refill } from '#sanluong/page'
import { SanluongYield } from './yield'
import { db, disableNetwork, enableNetwork } from '#utils/db'
import { publish } from '#utils/modules'
import { unallocatedRubber, loadYield, loadYieldFromBase, yieldTab, ylThemNgayLe } from './yield-state'

afterAll(() => void vi.useRealTimers())

const team = { id: 'J', idphongban: 'J', ten_doi: 'Đội sản xuất J' }
const lots = ['JV1', 'JV2', 'JV3'].map((id, i) => ({ id, idvc_danhmuc_lo: id, idphongban: 'J', dienTich: 2 + i }))
const panels = Array.from({ length: 12 }, (_, i) => ({
  idvc_phancao: `JV${1 + (i % 3)}_${'ABCD'[i % 4]}${i}`,
  idphiencao: 'ABCD'[i % 4],
  idphongban: 'J',
  idbophan: `J.${(i >> 2) % 2}`,
  idnhanvien: `CN${i >> 2}`,
}))
const total = () => Math.round(yieldTab.lots.reduce((sum, { qk }) => sum + qk, 0))

test('the year from its table, later days once, any days from the server or from the device', async () => {
  vi.setSystemTime('2026-10-10T03:00:00Z')
  const season = makeSeason({ from: '2026-10-01', to: '2026-10-10', teams: [team], panels })
  const backend = await withBackend({
    ...Object.fromEntries(seasonDocuments(season)),
    'cansanluong_doi/J': team,
    ...Object.fromEntries(lots.map((lot) => [`cansanluong_lo/${lot.id}`, lot])),
  })
  refill(DOIS, [team])
  refill(LOS, lots)
  SanluongYield.init({ db })
  publish({ _cycleStart: '' })

  await loadYieldFromBase()
  expect(yieldTab.noTable).toBe(true)
  expect(slYieldOf({ loCode: 'JV1', code: '' })).toMatchObject({ loading: true })
  await backend.runJob('yield')
  changed('yield')
  await Promise.all([loadYieldFromBase(), loadLoYield()])
  expect(yieldTab).toMatchObject({
    noTable: false,
    days: { from: '2026-01-01', to: '2026-10-09' },
    base: { ngayChot: '2026-10-09' },
  })
  expect(slYieldOf({ loCode: 'JV-1', code: '' })).toMatchObject({
    asOf: '09/10/2026',
    dienTich: 2,
    qk: yieldTab.lots[0]!.qk,
  })
  const untilYesterday = total()

  await ylThemNgayLe()
  const withToday = total()
  expect(withToday).toBeGreaterThan(untilYesterday)
  await ylThemNgayLe()
  expect(total()).toBe(withToday)
  expect(yieldTab.base).toMatchObject({ themTu: '2026-10-10', themDen: '2026-10-10' })

  Object.assign(yieldTab, { from: '2026-10-01', to: '2026-10-10' })
  await loadYield()
  expect([total(), yieldTab.onDevice, yieldTab.base]).toEqual([withToday, false, undefined])
  const fromServer = [yieldTab.lots, yieldTab.totals, unallocatedRubber()]

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  changed('yield') // forgets the server's answer
  const send = globalThis.fetch
  vi.stubGlobal('fetch', (input: RequestInfo, init?: RequestInit) =>
    String(input).includes('sanluongYieldByLot')
      ? Promise.resolve(new Response('', { status: 500 }))
      : send(input, init),
  )
  await loadYield()
  expect(yieldTab.onDevice).toBe(true)
  expect([yieldTab.lots, yieldTab.totals, unallocatedRubber()]).toEqual(fromServer)
  refill(DOIS, [])
  refill(LOS, [])
})

test('on 1 January the new year’s latex is not added to the table of the old one', async () => {
  vi.setSystemTime('2027-01-01T03:00:00Z')
  await withBackend({
    [`${LOT_YIELD}/JV1`]: { code: 'JV1', year: 2026, qk: 900 },
    [YIELD_STATE]: { from: '2026-01-01', asOf: '2026-12-31' },
  })
  changed('yield')
  await loadYieldFromBase()
  await ylThemNgayLe()
  expect(yieldTab).toMatchObject({ later: expect.stringContaining('năm 2026'), days: { to: '2026-12-31' } })
})

test('in January a lot that nobody has tapped yet has no yield, and not that of the old year', async () => {
  await withBackend({
    [`${LOT_YIELD}/JV1`]: { code: 'JV1', year: 2026, qk: 900 },
    [`${LOT_YIELD}/JV2`]: { code: 'JV2', year: 2027, qk: 5 },
    [YIELD_STATE]: { asOf: '2027-01-02' },
  })
  changed('yield')
  await loadLoYield()
  const shown = () => ['JV1', 'JV2'].map((code) => slYieldOf({ loCode: code, code: '' }).qk)
  expect(shown()).toEqual([0, 5])

  // The garden's map is looked at where there is no network. The device's copy is written when the page rests.
  await disableNetwork(db)
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  try {
    await vi.waitFor(async () => {
      changed('yield')
      await loadLoYield()
      expect(shown()).toEqual([0, 5])
    }, 8000)
  } finally {
    vi.unstubAllGlobals()
    await enableNetwork(db)
  }
})

test('without a network the cycle begins on the day that the device has read last', async () => {
  await withBackend({ 'cansanluong_config/cycle_reset': { date: '2026-02-03' } })
  expect(await loadCycleStart()).toBe('2026-02-03')
  await disableNetwork(db)
  try {
    expect(await loadCycleStart()).toBe('2026-02-03')
  } finally {
    await enableNetwork(db)
    SanluongYield.setCutoff('')
    localStorage.removeItem('cycleStart')
  }
})
