/*
 * Checks the reckoning of pay and funds on two levels. The first three tests give plain objects to
 * the functions under `core`, with numbers that can be followed by hand; the other three run the
 * actions of the page against a backend in memory and read the results from `payTab`. That object
 * is shared by the whole module, so a test sets the dates, filters or list it depends on instead
 * of trusting what an earlier one left. Catalogs and prices must be loaded first: without them
 * `calcLuong` reports a problem and `saveDongia` returns false.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { yieldEngine } from '#backend/sanluong/jobs/yield-reckoning'
import { gardenRecords, smallCompany } from '#backend/sanluong/seed/garden'
import { withBackend } from '#backend/testing'
import { loadMaster } from '#sanluong/catalogs'
import { SanluongYield } from '#sanluong/yield/yield'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { db, doc, getDocFromServer, addHook, setDoc } from '#utils/db'
import * as excel from '#utils/papers/excel'
import { pricesIn, pricePeriods, withPrices } from './core/dated-prices'
import { fundAmount, fundRows, joinedPay, luongOf, withBucketShares } from './core/pay'
import {
  calcLuong,
  calcQuy,
  exportQuy,
  loadPrices,
  payRows,
  saveDgNguon,
  saveDongia,
  shownFunds,
  shownPrices,
  payTab,
} from './pay'

const noKg = { nuoc: 0, chen: 0, dong: 0, day: 0 }
/**
 * All of `qk` lies in `nuoc`, so a single price decides the pay.
 */
const one = (idnhanvien: string, idbophan: string, qk: number) => ({
  idnhanvien,
  ten: '',
  idphongban: 'V',
  idbophan,
  qk,
  byLoai: { ...noKg, nuoc: qk },
})
/**
 * Weights pass through unchanged, with no dry content or factor, which keeps the expected shares
 * easy to work out.
 */
const rules = {
  fieldQkByLoai: ({ nuoc, chen }: { nuoc?: unknown; chen?: unknown }) => ({
    ...noKg,
    nuoc: Number(nuoc ?? 0),
    chen: Number(chen ?? 0),
  }),
}
const rinsed = (idbophan: string | undefined, nuoc: number) => ({
  ngay: '2026-11-01',
  idbophan,
  nuoc,
  nguon: 'trangthung',
})

afterEach(() => {
  // One test below sets the clock; without this its date would hold for the tests after it, even
  // if it failed.
  vi.useRealTimers()
})

test('what is rinsed from the buckets of a point belongs to its tappers, by what they brought', () => {
  const earned = [one('a', 'V1', 300), one('b', 'V1', 100), one('c', 'V2', 0), one('d', '', 50)]
  // V1 has two rinsings, 40 kg together. V3 has no tapper, one rinsing has no point, and the last
  // row has no `nguon`, so its 99 kg must not count as rinsed.
  const weighings = [
    rinsed('V1', 25),
    rinsed('V1', 15),
    rinsed('V2', 9),
    rinsed('V3', 9),
    rinsed(undefined, 4),
    { ngay: '', idbophan: 'V1', nuoc: 99 },
  ]
  const paid = withBucketShares(earned, weighings, rules)
  // V1 shares 40 kg by 300 to 100, hence 30 and 10. The tapper of V2 brought nothing and gets
  // nothing, without a division by zero. The 4 kg without a point go to the tapper without one.
  expect(paid.map(({ _qkTT }) => _qkTT)).toEqual([30, 10, 0, 4])
  const [first] = joinedPay([{ month: '2026-11', rows: paid }])
  // 300 kg brought and 30 rinsed make 330 kg, times 10,000.4.
  expect(luongOf(first!, { nuoc: 10_000.4 })).toBe(3_300_132)
  // Who went on to another point takes nothing from his new colleagues for what he had brought before.
  const moved = { ...one('e', 'V1', 400), byPoint: { V2: 300, V1: 100 } }
  // At V1 he brought 100 of 400 kg and gets 10 of the 40; at V2 he brought 300 of 400 and gets
  // 6.75 of the 9. Together that is 16.75, although his own `idbophan` names V1 alone.
  const shares = withBucketShares([one('a', 'V1', 300), moved, one('c', 'V2', 100)], weighings, rules)
  expect(shares.map(({ _qkTT }) => _qkTT)).toEqual([30, 16.75, 2.25])
})

test('a new price holds from its month on; earlier months keep theirs, and can be put right', () => {
  const old = { nuoc: 10_000, chen: 8_000 }
  const december = withPrices(old, '2026-12', { nuoc: 15_000 })
  expect(['2026-10', '2026-11', '2026-12', '2027-03'].map((month) => pricesIn(december, month).nuoc)).toEqual([
    10_000, 10_000, 15_000, 15_000,
  ])
  // `toBe` asks for the same object: a price that already holds in that month adds no new step.
  expect(withPrices(december, '2027-01', { nuoc: 15_000 })).toBe(december)
  // A slip of the same month is no price of its own, and November's is put right without touching December's.
  const right = withPrices(withPrices(december, '2026-12', { nuoc: 14_000 }), '2026-11', { nuoc: 11_000 })
  expect(['2026-10', '2026-11', '2026-12'].map((month) => pricesIn(right, month))).toMatchObject([
    { nuoc: 10_000, chen: 8_000 },
    { nuoc: 11_000, chen: 8_000 },
    { nuoc: 14_000, chen: 8_000 },
  ])
  // A piece ends only where a price changes. September and October share one and stay together
  // under the month they begin in; the outer pieces are cut to the days asked for.
  expect(pricePeriods(right, '2026-09-16', '2026-12-15')).toEqual([
    { from: '2026-09-16', to: '2026-10-31', month: '2026-09' },
    { from: '2026-11-01', to: '2026-11-30', month: '2026-11' },
    { from: '2026-12-01', to: '2026-12-15', month: '2026-12' },
  ])
  const halves = ['2026-11', '2026-12'].map((month) => ({ month, rows: [{ ...one('a', 'V1', 100), _qkTT: 0 }] }))
  expect(joinedPay(halves)).toMatchObject([{ qk: 200, byLoai: { nuoc: 200 } }])
  // 100 kg at November's 11,000 and 100 kg at December's 14,000. One price for the joined 200 kg
  // would give another sum, so the months must survive the joining.
  expect(luongOf(joinedPay(halves)[0]!, right)).toBe(2_500_000)

  // The very first price also pays what was tapped before it; a team's first own one leaves it the price of all.
  const first = withPrices(undefined, '2026-12', { nuoc: 9_000 })
  expect(pricesIn(first, '2026-01').nuoc).toBe(9_000)
  expect(pricesIn(withPrices(first, '2026-12', { nuoc: 9_500 }), '2026-01').nuoc).toBe(9_500)
  // The last argument marks a team's own prices: before the first of them nothing is found, and
  // that absence lets the price of all teams apply.
  expect(pricesIn(withPrices(undefined, '2026-12', { nuoc: 9_000 }, true), '2026-11')).toEqual({})
})

test('a fund takes the price of its team, and for what the team has none that of all', () => {
  const weighings = [
    { ...rinsed('V1', 10), chen: 5, idphongban: 'V' },
    { ...rinsed('S1', 3), idphongban: 'S' },
    { ...rinsed('', 2), nguon: 'thuong' },
    { ...rinsed('', 2), nguon: 'something else' },
    { ...rinsed('', 0), nguon: 'muvet' },
  ]
  const rows = fundRows(weighings, rules)
  // V's 10 and 5 kg become one row. Ordinary latex, an unknown source and a weighing of 0 kg make
  // no row.
  expect(rows.map(({ source, team, qk }) => [source, team, qk])).toEqual([
    ['trangthung', 'V', 15],
    ['trangthung', 'S', 3],
  ])
  const prices = { trangthung: { __chung: { nuoc: 100, chen: 10 }, V: { nuoc: 200 } } }
  // V has its own price for `nuoc` but not for `chen`: 10 × 200 + 5 × 10 = 2050. S has none and
  // pays the common 100 for its 3 kg.
  expect(rows.map((row) => fundAmount(row, prices).amount)).toEqual([2050, 300])
  const own = { trangthung: { V: { nuoc: 200 }, S: { nuoc: 0 } } }
  // V lacks a price for its `chen`, and no common one steps in. S has a price of 0, which counts
  // as a price.
  expect(rows.map((row) => fundAmount(row, own).unpriced)).toEqual([true, false])
})

test('the page pays what the server reckons; representative accounts are no tappers', async () => {
  // A price holds from its month on: the days that are paid lie in the present one.
  vi.setSystemTime(`${today().slice(0, 7)}-20T05:00:00Z`)
  const records = gardenRecords(smallCompany)
  // Six days, the 14th to the 19th, all in the month from which the prices saved below hold.
  const [from, to] = [addDays(today(), -6), addDays(today(), -1)]
  const group = { idnhanvien: 'DD1', la_daidien: true }
  const rinse = { ...rinsed('DV.PB.V.BP.1', 400), ngay: from, idphongban: 'DV.PB.V', idnhanvien: 'DD1', nuoc_tsc: 20 }
  const backend = await withBackend({
    ...records,
    'cansanluong_workers/DD1': group,
    'cansanluong_weighings/rinse': rinse,
  })
  setCurrentUser('tester', { role: 'admin' })
  publish({ showToast: vi.fn() })
  await loadMaster()
  await loadPrices()
  expect(await saveDongia({ nuoc: 10_000, chen: 8_000 })).toBe(true)
  // Meanwhile somebody sets another price.
  backend.documents.update('cansanluong_config/luong_dongia', { day: 5_000 })
  // The page still knows nothing of the price for `day`. It survives because the save merges into
  // what the transaction reads, not into what the page had read.
  expect(await saveDongia({ nuoc: 11_000, chen: 8_000 })).toBe(true)
  expect(backend.documents.get('cansanluong_config/luong_dongia')).toMatchObject({
    nuoc: 11_000,
    chen: 8_000,
    day: 5_000,
  })
  await loadPrices()
  Object.assign(payTab, { from, to, fundFrom: from, fundTo: to })
  SanluongYield.setCutoff('')
  await calcLuong()
  // The point corrects a digit too many, and the office computes again.
  backend.documents.update('cansanluong_weighings/rinse', { nuoc: 40 })
  // Gives the new weight only because `calcLuong` forgets the records it had fetched for the first
  // reckoning.
  await calcLuong()
  expect(payTab.problem).toBe('')

  const engine = yieldEngine(backend, '')
  const teams = backend.documents
    .list<{ idphongban: string; ten_doi: string }>('cansanluong_doi')
    .map(({ data }) => data)
  const earned = await engine.allocateForWorker(from, to, teams, new Set(['DD1']))
  // The weighbridge goes on writing a renamed team's old name.
  const renamed = teams.map(({ idphongban, ten_doi }) => ({ idphongban, ten_doi: 'Hòa Bình', tenCu: [ten_doi] }))
  // The weighings still carry the old name, so the result can be equal only if `tenCu` is matched
  // as well.
  expect(await engine.allocateForWorker(from, to, renamed, new Set(['DD1']))).toEqual(earned)
  const { period, rules: factors } = await engine.fetchPeriod(from, to)
  const rows = withBucketShares(earned, period.weighings, factors)
  const expected = joinedPay([{ month: from.slice(0, 7), rows }]).map((worker) => [
    worker.idnhanvien,
    luongOf(worker, payTab.prices!),
  ])
  const paid = payRows()
  expect(paid.length).toBeGreaterThan(10)
  expect(Object.fromEntries(paid.map(({ idnhanvien, _luong }) => [idnhanvien, _luong]))).toEqual(
    Object.fromEntries(expected),
  )
  expect(paid.some(({ idnhanvien }) => idnhanvien === 'DD1')).toBe(false)
  expect(paid.filter(({ _qkTT }) => _qkTT).every(({ idbophan }) => idbophan === 'DV.PB.V.BP.1')).toBe(true)
  // The 40 kg at a TSC of 20 % and a factor of 0.9 are 7.2 kg dry, shared out with nothing lost or
  // added.
  expect(paid.reduce((sum, { _qkTT }) => sum + _qkTT, 0)).toBeCloseTo(40 * 0.2 * 0.9)

  Object.assign(payTab, { source: 'trangthung', fundTeam: 'DV.PB.V' })
  expect(await saveDgNguon({ nuoc: 8_000 })).toBe(true)
  backend.documents.update('cansanluong_config/luong_dongia_nguon', {
    dongia: { trangthung: { 'DV.PB.V': { nuoc: 8_000, day: 4_000 } } },
  })
  expect(await saveDgNguon({ nuoc: 9_000, chen: null })).toBe(true)
  expect(backend.documents.get('cansanluong_config/luong_dongia_nguon')).toMatchObject({
    dongia: { trangthung: { 'DV.PB.V': { nuoc: 9_000, day: 4_000 } } },
  })
  await calcQuy()
  // The same 7.2 kg at 9,000 make 64,800.
  expect(shownFunds()).toMatchObject([{ fund: 'Quỹ tráng thùng', team: 'DV.PB.V', amount: expect.closeTo(64_800) }])
  // Other dates are chosen, and nobody has computed them yet.
  Object.assign(payTab, { fundFrom: '2020-01-01', fundTo: '2020-01-31' })
  const save = vi.spyOn(excel, 'saveSheet').mockResolvedValue()
  await exportQuy()
  // The third argument is the file name. It must carry the reckoned dates, not the ones chosen
  // since, because the rows in the sheet are of the former.
  expect(save.mock.calls[0]![2]).toBe(`Quy_theo_nguon_${from}_${to}.xlsx`)
})

test('what was read before a price was saved does not come back over it', async () => {
  await withBackend({ 'cansanluong_config/luong_dongia': { nuoc: 10_000 } })
  setCurrentUser('tester', { role: 'admin' })
  publish({ showToast: vi.fn() })
  // With a list spanning several months, `saveDongia` would start a reckoning that reads prices
  // too and disturbs the order tested here.
  payTab.list = undefined
  await loadPrices()
  let answer = () => {}
  const held = new Promise<void>((done) => (answer = done))
  // Holds back the answer of each server read until `answer` is called. Other calls pass, so the
  // save can finish while the read is still waiting.
  const unhook = addHook({
    async around({ name }, next) {
      const found = await next()
      if (name === 'getDocFromServer') await held
      return found
    },
  })
  const reading = loadPrices()
  // The read had noted the save before this one. Once released, it finds that `saving` has changed
  // and reads again instead of storing its answer.
  await saveDongia({ nuoc: 12_000 })
  answer()
  await reading
  unhook()
  expect(shownPrices().nuoc).toBe(12_000)
})

test('prices are set by who keeps the catalogs, those of funds by administrators; a leader sees what his team earns', async () => {
  // Turns a refusal into its code, so that allowed and refused requests can be compared in one
  // array.
  const answer = (work: Promise<unknown>) =>
    work.then(
      () => 'ok',
      ({ code }: { code: string }) => code,
    )
  const prices = ['luong_dongia', 'luong_dongia_nguon'].map((name) => doc(db, 'cansanluong_config', name))
  const read = () => Promise.all(prices.map((one) => answer(getDocFromServer(one))))
  const as = { uid: 'e', role: 'user' } as const
  await withBackend({}, { as: { ...as, appRolesCache: { sanluong: { roles: ['editor'] } } } })
  expect(await read()).toEqual(['ok', 'ok'])
  const write = prices.map((one) => answer(setDoc(one, { nuoc: 1 })))
  // An editor may write the pay prices but not those of the funds, the same line that the page
  // draws between 'garden.edit' and 'garden.manage'.
  expect(await Promise.all(write)).toEqual(['ok', 'permission-denied'])

  const rows = ['V', 'S'].map((team) => ({ ...one(team, `${team}1`, 100), idphongban: team, _qkTT: 0 }))
  // The list is put in directly and the filters are emptied, so that only rights decide which rows
  // `payRows` returns.
  Object.assign(payTab, { list: joinedPay([{ month: '2026-11', rows }]), team: '', search: '' })
  await withBackend({ 'cansanluong_config/doi_managers': { map: { e: ['V'] } } }, { as })
  expect([await read(), payRows().map(({ idphongban }) => idphongban)]).toEqual([['ok', 'ok'], ['V']])
  await withBackend({}, { as })
  // The same user without a role or a team: the server refuses both prices, and the list still in
  // memory yields no row.
  expect([await read(), payRows()]).toEqual([['permission-denied', 'permission-denied'], []])
})
