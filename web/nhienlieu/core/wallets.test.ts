import { expect, test } from 'vitest'
import type { FuelWallet, LedgerEntry } from '#records/fuel'
import { doiChieu, firstStart, groupPending, monthStatement, tongHopVi, ledgerTotals, walletState } from './wallets'
import { merge } from '#utils/together/merge'

test('an earlier month is computed back from today’s balance', () => {
  const wallet: FuelWallet = {
    soDu: { 1: 100, 2: 12, 3: 0 },
    ky: {
      '2026-01': { 1: { cap: 90, do: -10.1 } },
      '2026-02': { 1: { cap: 50, do: -30 } },
      '2025-12': { 1: { dc: 0.1 } },
    },
  }
  const quiet = { cap: 0, do: 0, dc: 0 }
  expect(monthStatement(wallet, '2026-01')).toEqual([
    { loaiId: '1', dau: 0.1, cap: 90, do: -10.1, dc: 0, cuoi: 80 },
    { loaiId: '2', dau: 12, ...quiet, cuoi: 12 },
  ])
  expect(monthStatement(wallet, '2025-11').map(({ loaiId }) => loaiId)).toEqual(['2'])
})

test('totals and states of wallets', () => {
  const wallets: FuelWallet[] = [
    { soDu: { 1: 100.1, 2: -20 }, the: ['A'] },
    { soDu: { 1: -60.2 }, vuotHanMuc: true },
    { khoa: true, vuotHanMuc: true, the: [] },
    {},
  ]
  expect(tongHopVi(wallets)).toEqual({ tong: 19.9, ung: -80.2, nUng: 2, nVuot: 2, coThe: 1 })
  expect(wallets.map((one) => walletState(one).text)).toEqual(['Ứng trước', 'Vượt hạn mức', 'Khoá', 'Bình thường'])
})

test('what the pumps gave is what was charged and what waits, from the start date on', () => {
  const entries = Object.entries({ cap: [50, 20], huyCap: [-50], dieuChinh: [-3], do: [-40.1, -10], hoan: [10] })
  const ledger = entries.flatMap(([kieu, amounts]) =>
    amounts.map((lit) => ({ kieu, lit, ngay: '2026-01-05' }) as LedgerEntry),
  )
  const { cap, tru } = ledgerTotals(ledger)
  expect([cap, tru]).toEqual([20, 40.1])
  const waits = (ngay: string, lit: number) => ({
    the: 'X',
    lit,
    ngay,
    g: '08:00:00',
    cot: '1',
    loai: '1',
    loaiTen: '',
  })
  const pending = [waits('2026-01-04', 99), waits('2026-01-05', 9.9)]
  const earlier = { kieu: 'do', lit: -70, ngay: '2026-01-04' } as LedgerEntry // from before the start was moved
  const period = { tu: '2026-01-01', den: '2026-01-31', entries: [...ledger, earlier], pending }
  const check = (tongLit: number, batDau: string | null = '2026-01-05') =>
    doiChieu({
      ...period,
      batDau,
      days: [
        { date: '2026-01-04', tongLit: 500 },
        { date: '2026-01-05', tongLit },
      ],
    })
  expect(check(50.05)).toMatchObject({ from: '2026-01-05', cho: 9.9, lech: 0.05, khop: true })
  expect(check(50.06)).toMatchObject({ lech: 0.06, khop: false })
  expect(check(49.94)).toMatchObject({ lech: -0.06, khop: false })
  expect(check(50, null)).toMatchObject({ lech: null })
  expect(doiChieu({ ...period, batDau: '2025-12-01', days: null })).toMatchObject({ lech: null, cho: 108.9 })
  expect(groupPending([...pending, { ...pending[0]!, the: '', lit: 200 }], () => 'DO')).toMatchObject([
    { the: '0', luot: 1 },
    { the: 'X', luot: 2, lit: 108.9, tu: '2026-01-04 08:00:00', den: '2026-01-05 08:00:00', loai: new Set(['DO']) },
  ])
})

test('the first day that may be charged, and two people in one list', () => {
  const cases = [
    [null, '2025-12-31'],
    ['2025-12-20', '2025-12-20'],
    ['2026-02-01', '2025-12-31'],
  ] as const
  for (const [stored, first] of cases) expect(firstStart(stored, '2026-01-02')).toBe(first)
  expect(merge({ shown: ['a', 'b'], mine: ['b', 'c'], stored: ['a', 'b', 'x'] })).toEqual(['b', 'x', 'c'])
})
