/*
 * Checks the yield tables, the calculation behind them, the weighbridge import and the rights they
 * ask for, against a small season built from fixed teams, lots and panels. start sets the clock
 * and fills a backend; the server functions called without a backend work on the one withBackend
 * set up last. Expected figures come mostly from a second path over the same documents, such as
 * SanluongYield as a page uses it, and not from stored numbers. The clock and the factors held by
 * SanluongYield outlive a single test, so start sets both anew. Within a test the steps build on
 * each other, and their order matters.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { rebuildYield } from '#backend/sanluong/jobs/yield'
import { lotYield } from '#backend/sanluong/jobs/yield-reckoning'
import { BEGINNING, knowCompany } from '#backend/outside/stand-ins'
import { WEX_TICKETS } from '#backend/outside/wex'
import { makeSeason, seasonDocuments } from '#backend/sanluong/seed/season'
import { startBackend } from '#backend/server'
import { type Person, withBackend } from '#backend/testing'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import {
  LOT_YIELD,
  POINT_DAYS,
  WORKER_DAYS,
  WORKER_YIELD,
  YIELD_STATE,
  type LotYieldRecord,
  type PointDay,
  type WorkerYear,
  type YieldState,
} from '#records/yield-tables'
import { teamCatalog, truckList } from '#eudr/trucks/core/truck-days'
import { harvestDays } from '#sanluong/yield/core/harvest-days'
import { closingDay } from '#sanluong/yield/core/closing-day'
import { lotIndexOf } from '#sanluong/yield/core/yield-tables'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { SCRAP_ENTRIES } from '#records/scrap-storage'
import { SanluongYield } from '#sanluong/yield/yield'
import {
  harvestSummary,
  importHarvest,
  recomputeYield,
  returnedByWorker,
  yieldByLot,
} from '#sanluong/yield/yield-server'
import { addDays } from '#utils/dates'
import { db } from '#utils/db'

// Without this the clock set by the tests would stay in place after the last one.
afterAll(() => void vi.useRealTimers())

const teams = ['J', 'K'].map((idphongban) => ({ idphongban, ten_doi: `Đội sản xuất ${idphongban}` }))
/**
 * Even indexes belong to team J and odd ones to K, and the area grows with the index. So lot 3 is
 * K3.12012 with 7 hectares, and a test can tell from name, area and team which lot a row was
 * filled from.
 */
const lots = Array.from({ length: 10 }, (_, i) => {
  const code = `${'JK'[i % 2]}${i}.12012`
  return { id: code, idvc_danhmuc_lo: code, ten_lo: `${i}`, dienTich: 4 + i, idphongban: 'JK'[i % 2]! }
})
/**
 * Forty panels over ten lots give four to a lot. Panel 13 lies in lot 3, has session B and group
 * K.1, and goes to CN3, because 13 >> 2 is 3. Lot and panel get the same team, as i % 10 and i
 * have the same parity. The workers are CN0 to CN9, each with four neighbouring panels, one of
 * each session A to D.
 */
const panels = Array.from({ length: 40 }, (_, i) => ({
  idvc_phancao: `${lots[i % 10]!.id}_${'ABCD'[i % 4]}${i}`,
  idvc_danhmuc_lo: lots[i % 10]!.id,
  idphiencao: 'ABCD'[i % 4],
  idphongban: 'JK'[i % 2],
  idbophan: `${'JK'[i % 2]}.${i % 3}`,
  idnhanvien: `CN${i >> 2}`,
}))
const gardens = [{ ma: 'TLL', idphongban: 'J', idbophan: 'J.1', lo: [lots[0]!.id] }]
/**
 * The cycle reset in start, 30 September, falls inside these days on purpose: 28 and 29 September
 * must stay out of the tables but still count when days are asked for directly.
 */
const [from, to] = ['2026-09-28', '2026-10-10']

/** It is ten o'clock on the season's last day. */
function start(as?: Person, season = { from, to }) {
  // Three in the morning UTC is ten o'clock at UTC+7, so the date is the same in both. With no
  // fake timers switched on, Vitest replaces only Date here; real timers keep running and awaited
  // work can finish.
  vi.setSystemTime(`${season.to}T03:00:00Z`)
  SanluongYield.forget() // an earlier test file had other factors
  // Later spreads win, so these teams and lots replace seeded documents at the same path. PB is a
  // department whose name also ends in J; the rows of J lots must still carry "Đội sản xuất J",
  // which the first test checks.
  return withBackend(
    {
      ...Object.fromEntries(seasonDocuments(makeSeason({ ...season, teams, panels, gardens }))),
      ...Object.fromEntries(teams.map((team) => [`cansanluong_doi/${team.idphongban}`, team])),
      ...Object.fromEntries(lots.map((lot) => [`cansanluong_lo/${lot.id}`, lot])),
      'cansanluong_doi/PB': { ten_doi: 'Phòng J', loai_donvi: 'phongban' },
      'cansanluong_vuon_ngoai/TLL': gardens[0]!,
      'cansanluong_heso_drc/1': { loai_mu: 'chen', heso_drc: 52 },
      'cansanluong_config/cycle_reset': { date: '2026-09-30' },
    },
    { as },
  )
}
const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)

test('the tables hold what a page computes, close at yesterday, and follow what was corrected', async () => {
  const backend = await start()
  const { documents } = backend
  const rows = <Row>(name: string) => documents.list<Row>(name).map(({ data }) => data)
  const { lotCount, wpCount, dailyCount, weighings, harvest, cleaned } = await recomputeYield()
  expect([lotCount, cleaned]).toEqual([10, 0])
  // The product is above zero only if none of the three counts is zero. Otherwise the comparisons
  // below could pass on empty tables.
  expect(weighings * harvest * dailyCount).toBeGreaterThan(0)

  const state = documents.get<YieldState>(YIELD_STATE)!
  // The clock stands on 10 October, a day still under way, so the tables end on the 9th. They
  // begin at the cycle reset and not on the season's first day.
  expect(state).toMatchObject({ asOf: '2026-10-09', wpAsOf: '2026-10-09', from: '2026-09-30' })
  expect(closingDay(state.asOf, state.computedAt)).toBe('2026-10-09')
  // Asking for the day of the computation itself also gives the 9th, since the tables hold nothing
  // of the 10th.
  expect(closingDay('2026-10-10', state.computedAt)).toBe('2026-10-09')

  // The page side needs the same cut-off as the tables. Without it, 28 and 29 September would be
  // counted on one side only.
  SanluongYield.init({ db, cutoff: '2026-09-30' })
  const onPage = await SanluongYield.allocateFor('', '2026-10-09', lotIndexOf(lots), teams)
  for (const { code, qk, n, nangsuat, byLoai } of onPage.lots) {
    const row = documents.get<LotYieldRecord>(`${LOT_YIELD}/${code}`)!
    expect(row).toMatchObject({ code, n, year: 2026, ten_doi: `Đội sản xuất ${code[0]}` })
    for (const [one, other] of [
      [row.qk, qk],
      [row.nangsuat, nangsuat],
      [row.byLoai.chen, byLoai.chen],
    ] as const)
      expect(one).toBeCloseTo(other, 4)
  }
  const pairs = await SanluongYield.allocateByWorkerPhanCao('', '2026-10-09', teams)
  const workers = rows<WorkerYear>(WORKER_YIELD)
  expect(workers.length).toBe(wpCount)
  // Pairs are keyed by worker and panel, joined with two tildes. A row without a pair is compared
  // with 0, so a leftover row with kilos fails here instead of being passed over.
  for (const { idnhanvien, phanCaoId, qk } of workers)
    expect(qk).toBeCloseTo(pairs[`${idnhanvien}~~${phanCaoId}`] ?? 0, 4)

  const points = rows<PointDay>(POINT_DAYS)
  const returned = await returnedByWorker('2026-01-01', '2026-12-31')
  const totals = [points.map(({ qt_qk }) => qt_qk), workers.map(({ qk }) => qk), returned.rows.map((row) => row[9])]
  // The same kilos are added up along three ways, by panel and day, by worker and panel, and in
  // column 9 of the report, and each must come to the total of the pairs. The report may ask for
  // the whole year because the tables hold nothing outside the cycle. Rounding to whole kilos
  // absorbs the different order of adding.
  expect(totals.map((values) => Math.round(sum(values)))).toEqual(Array(3).fill(Math.round(sum(Object.values(pairs)))))
  expect(points.some(({ ngay }) => ngay === to || ngay < '2026-09-30')).toBe(false)

  // Nothing has changed: no row gets a new version. Then a day's weighings turn out to be somebody else's.
  const versions = () =>
    [LOT_YIELD, WORKER_DAYS, WORKER_YIELD, POINT_DAYS].flatMap((name) => documents.list(name).map((one) => one.version))
  const before = versions()
  await backend.runJob('yield')
  // Comparing versions and not contents is what shows that a second run writes nothing: a row
  // rewritten with equal data would pass a comparison of contents.
  expect(versions()).toEqual(before)
  const [first] = workers
  for (const { path, data } of documents.list('cansanluong_weighings'))
    if (data.idvc_phancao === first!.phanCaoId) documents.update(path, { idnhanvien: 'CN99' })
  // CN99 is none of the ten workers, so the panel's kilos move to a new key. The old worker's row
  // has to be removed, which is the one cleaned, or the panel would count twice. The new row keeps
  // the same n.
  expect((await recomputeYield()).cleaned).toBe(1)
  expect(rows<WorkerYear>(WORKER_YIELD).filter(({ phanCaoId }) => phanCaoId === first!.phanCaoId)).toMatchObject([
    { idnhanvien: 'CN99', n: first!.n },
  ])
})

test('a felled lot that has left the catalog keeps its yield by team and hectare', async () => {
  const { documents, settled } = await start()
  await recomputeYield()
  const path = `${LOT_YIELD}/${lots[1]!.id}`
  const before = documents.get<LotYieldRecord>(path)!
  expect(before).toMatchObject({ ten_lo: '1', dienTich: 5, idphongban: 'K' })
  documents.delete(`cansanluong_lo/${lots[1]!.id}`)
  await settled()
  await recomputeYield()
  // The whole row must be equal, yield included: weighings still name the lot, while its name,
  // area and team can no longer be read from the catalog.
  expect(documents.get(path)).toEqual(before)

  // Its code had been corrected before: it is one lot still.
  const [old, id] = [lots[3]!.id, 'K3.12011']
  const renamed = { ...lots[3]!, idvc_danhmuc_lo: id, maCu: [old] }
  // Both writes go in one commit, so the lot is never seen under two codes or under none.
  documents.commit([{ set: `cansanluong_lo/${id}`, data: renamed }, { delete: `cansanluong_lo/${old}` }])
  await settled()
  documents.delete(`cansanluong_lo/${id}`)
  await settled()
  // This is the first computation since the code changed, and by now the catalog has neither the
  // old document nor the new one. The kilos must still arrive under K3.12011, with nothing left
  // under K3.12012.
  await recomputeYield()
  expect(documents.get(`${LOT_YIELD}/${id}`)).toMatchObject({ ten_lo: '3', dienTich: 7, idphongban: 'K' })
  expect(documents.get(`${LOT_YIELD}/${old}`)).toBeNull()
})

test('what is accepted or put right in January still reaches the days of the old year', async () => {
  const { documents } = await start(undefined, { from: '2026-11-29', to: '2027-01-02' })
  const days = ['2026-11-30', '2026-12-31']
  const returned = () =>
    days.map((day) =>
      sum(documents.list<PointDay>(POINT_DAYS, { where: [['ngay', '==', day]] }).map(({ data }) => data.qt_qk)),
    )
  // At UTC+7 this is a quarter past two on 1 January, so 31 December has just become yesterday and
  // is the last day to be closed. The second run below comes one night later.
  vi.setSystemTime('2026-12-31T19:15:00Z')
  await recomputeYield()
  const atNight = returned()
  // Doubling every number of a record keeps the ratios between its weights, so the kilos returned
  // for the day must double too. One day lies a month back and the other at the very end of the
  // year.
  for (const { path, data } of days.flatMap((day) =>
    documents.list<HarvestRecord>(HARVEST, { where: [['importDate', '==', day]] }),
  ))
    documents.update(
      path,
      Object.fromEntries(Object.entries(data).map(([k, v]) => [k, typeof v === 'number' ? v * 2 : v])),
    )
  const twice = atNight.map((kg) => expect.closeTo(kg * 2, 0) as number)
  vi.setSystemTime('2027-01-01T19:15:00Z')
  await recomputeYield()
  // If nothing had been returned on one of the days, twice zero would still be zero and the
  // comparison would prove nothing.
  expect(Math.min(...atNight)).toBeGreaterThan(0)
  expect(returned()).toEqual(twice)
  // A new cycle now begins after both days. The run that follows must leave the rows of the old
  // year as they are.
  documents.set('cansanluong_config/cycle_reset', { date: '2027-01-01' })
  await recomputeYield()
  expect(returned()).toEqual(twice)
})

test('a thread beside computes the same from the stored file', async () => {
  const { documents } = await start()
  const dataDir = mkdtempSync(join(tmpdir(), 'yield-'))
  const stored = await startBackend({ dataDir, timers: false, identity: { cheapHash: true } })
  try {
    const names = ['weighings', 'deliveries', 'doi', 'lo', 'vuon_ngoai', 'heso_drc', 'config']
    // The stored backend starts without the season, so what the calculation reads has to be
    // copied. A collection it comes to read later belongs in this list too, or the two sides may
    // differ.
    for (const name of [...names.map((one) => `cansanluong_${one}`), HARVEST])
      stored.documents.commit(documents.list(name).map(({ path, data }) => ({ set: path, data })))
    const days = { from, to }
    // One side runs on the backend with its data directory, the other gets threads as null and has
    // to compute without them.
    expect(await lotYield(stored, days)).toEqual(await lotYield({ documents, threads: null }, days))
    const counts = await Promise.all([rebuildYield(stored), recomputeYield()])
    expect(counts[1]).toMatchObject(counts[0])
    for (const name of [LOT_YIELD, WORKER_DAYS, WORKER_YIELD, POINT_DAYS])
      expect(stored.documents.list(name).map(({ data }) => data)).toEqual(documents.list(name).map(({ data }) => data))
    // A failure during the computation must reach the caller as a rejection with its message, and
    // not leave the promise hanging.
    await expect(lotYield(stored, null as never)).rejects.toThrow('null')
  } finally {
    // The backend is closed before its directory is removed, and both happen even when an
    // expectation above has failed.
    await stored.close()
    rmSync(dataDir, { recursive: true })
  }
})

test('days are computed on request as on a page; what is missing waits for its TSC', async () => {
  await start()
  const { lots: found, official, unalloc, choTsc, dem, fieldByTo } = await yieldByLot(from, to)
  // No cut-off this time: days asked for directly reach back before the cycle reset and include
  // today.
  SanluongYield.init({ db })
  const onPage = await SanluongYield.allocateFor(from, to, lotIndexOf(lots), teams)
  expect(found).toEqual(onPage.lots)
  expect(fieldByTo).toEqual(onPage.fieldByTo)
  expect(dem.weighings).toBe(onPage.weighings)
  expect(found.every(({ soPhanCao }) => soPhanCao === 4)).toBe(true)
  expect(choTsc).toBeGreaterThan(0)
  // No kilo may get lost: what the lots received, what could not be allocated and what waits for
  // its TSC add up to the official weight. The line above makes sure that the waiting part is not
  // zero.
  expect(sum(found.map(({ qk }) => qk)) + unalloc + choTsc).toBeCloseTo(official, 2)
  await expect(yieldByLot(to, from)).rejects.toThrow('Khoảng ngày')
})

test('an import makes the days equal to the weighbridge, once and again, and leaves what people entered', async () => {
  const backend = await start()
  const { documents } = backend
  const stored = () => documents.list<HarvestRecord>(HARVEST)
  const day = { importDate: '2026-10-05', month: '2026-10' }
  const excel = { ...day, source: 'EXCEL', donVi: 'Đội sản xuất J', tongQKho: 5 }
  const typed = { ...day, source: 'WEX_PURCHASE', manual: true, soXe: '61C', tongQKho: 7 }
  documents.set(`${HARVEST}/excel`, excel)
  documents.set(`${HARVEST}/typed`, typed)
  const before = stored()
  const all = { dvcs: 'ALL', ngay1: from, ngay2: to }
  const first = await importHarvest({ ...all, ngay1: '2026-01-01', clearExisting: true })
  expect(first).toMatchObject({ success: true, message: expect.stringContaining('không có gì thay đổi') })
  // The two records set by hand, excel and typed, are not the weighbridge's, so they are missing
  // from the count. They must survive clearExisting all the same.
  expect(first.harvestImported + first.purchaseImported).toBe(before.length - 2)
  expect(stored()).toEqual(before)

  // Older records have no ticket number; one is stored twice; tickets are corrected, deleted and new.
  const tickets = documents.list<HarvestRecord>(WEX_TICKETS, { where: [['importDate', '==', '2026-10-05']] })
  // Ticket and harvest record share their id, so the ids of the tickets lead to the stored
  // records.
  const [old, twice, edited, gone] = tickets.map(({ id }) => `${HARVEST}/${id}`)
  documents.update(old!, { soCt: '' })
  documents.set(`${HARVEST}/again`, documents.get(twice!)!)
  documents.update(tickets[2]!.path, { tongQKho: 1234 })
  documents.delete(tickets[3]!.path)
  documents.set(`${WEX_TICKETS}/new`, { ...tickets[0]!.data, soCt: '261005999', soXe: '1-99A' })
  // Weighed wrongly, one was issued again under another number: its scrap lies in a compartment.
  const [next] = documents.list<HarvestRecord>(WEX_TICKETS, { where: [['importDate', '==', '2026-10-06']] })
  // data is read before the update, so the scrap entry below still names the old ticket number.
  const { id: anew, path: ticket, data } = next!
  documents.update(ticket, { soCt: '261005998', tongQKho: 4321 })
  documents.set(`${SCRAP_ENTRIES}/a`, { factory: data.wexDvcs === 'A02' ? 'A3' : 'A1', sourceReceipts: [data.soCt] })
  // New is the ticket 261005999. Corrected are the record without a number, the one set to 1234
  // and the one issued again. Deleted is the second copy of the record stored twice. The ticket
  // that is gone does not count yet: without clearExisting its record stays, and the next import
  // but one line down removes it.
  expect((await importHarvest(all)).message).toContain('1 phiếu mới, 3 phiếu sửa, 1 phiếu xóa')
  expect(documents.get(`${HARVEST}/${anew}`)).toMatchObject({ soCt: '261005998', tongQKho: 4321 })
  await backend.settled()
  expect(documents.get(`${SCRAP_ENTRIES}/a`)).toMatchObject({ sourceReceipts: ['261005998'] })
  expect(documents.get(edited!)).toMatchObject({ tongQKho: 1234 })
  expect(documents.get(gone!)).not.toBeNull()
  expect((await importHarvest({ ...all, clearExisting: true })).message).toContain('xong: 1 phiếu xóa')
  expect(documents.get(gone!)).toBeNull()
  expect([documents.get(`${HARVEST}/excel`), documents.get(`${HARVEST}/typed`)]).toEqual([excel, typed])

  // By itself the server forgets what was taken back there, of days that the weighbridge still knows.
  const today = documents.list(WEX_TICKETS, { where: [['importDate', '==', to]] })
  for (const { path } of documents.list(WEX_TICKETS, { where: [['importDate', '==', '2026-10-09']] }))
    documents.delete(path)
  const known = stored().length
  documents.delete(today[0]!.path)
  await backend.runJob('wex')
  // Only today's record goes. All tickets of the 9th are missing as well, but a day without any
  // ticket is taken as unknown to the weighbridge, so its records stay.
  expect(stored()).toHaveLength(known - 1)
  // Once a day it also looks for what was corrected later, and for days that it has missed.
  documents.update(tickets[2]!.path, { tongQKho: 1235 })
  await backend.runJob('wex corrections')
  expect(documents.get(edited!)).toMatchObject({ tongQKho: 1235 })

  // A day that it could not supply came from a spreadsheet; a day late its own tickets arrive, and count alone.
  const late = '2026-10-07'
  for (const { path, data } of documents.list<HarvestRecord>(HARVEST))
    if (data.importDate === late) documents.delete(path)
  const sheet = { importDate: late, month: '2026-10', source: 'EXCEL', donVi: 'ĐỘI SẢN XUẤT J', tongQKho: 5000 }
  documents.set(`${HARVEST}/late`, sheet)
  documents.set(`${HARVEST}/other`, { ...sheet, donVi: 'Đội 9' })
  // So does the ticket of a purchase that was typed in before it came.
  const bought = { importDate: late, source: 'WEX_PURCHASE', wexDvcs: 'A01', donVi: 'Lê Văn An', muNuoc: 812 }
  documents.set(`${HARVEST}/bought`, { ...bought, manual: true, soXe: '61C', donVi: 'LÊ VĂN AN' })
  for (const soCt of ['261007801', '261007802'])
    documents.set(`${WEX_TICKETS}/${soCt}`, { ...bought, soXe: 'K9', soCt })
  // Team J has tickets of its own on that day, though the sheet writes its name in capitals, so
  // its row stops counting. Đội 9 has none and keeps its 5000.
  expect((await importHarvest(all)).message).toContain('1 dòng Excel thôi tính')
  await importHarvest(all)
  const purchases = () =>
    truckList({ harvest: stored().map(({ id, data }) => ({ ...data, id })), handovers: [] }, teamCatalog([]))
      .rows.flatMap(({ ngay, muNuoc, soXe, _isThuMua }) =>
        _isThuMua && ngay === late && muNuoc > 800 ? `${soXe} ${muNuoc}` : [],
      )
      .sort()
  // The typed purchase stands for one of the two equal tickets, so there are two trucks and not
  // three. The import ran twice to show that the second ticket is not taken for the typed one as
  // well.
  expect(purchases()).toEqual(['61C 812', 'K9 812'])
  // They stay two trucks when the weighbridge corrects the ticket, and when the typed one is taken back.
  const { id: ticketOfTyped } = stored().find(({ data }) => data.replaced === 'bought')!
  documents.update(`${WEX_TICKETS}/${documents.get<HarvestRecord>(`${HARVEST}/${ticketOfTyped}`)!.soCt}`, {
    muNuoc: 815,
  })
  // The corrected ticket now weighs 815 and no longer equals the typed 812. It must stay tied to
  // it in the first import and in the one after.
  for (let again = 0; again < 2; again++) {
    await importHarvest(all)
    expect(purchases()).toEqual(['61C 812', 'K9 812'])
  }
  documents.delete(`${HARVEST}/bought`)
  await backend.settled()
  // With the typed record gone, the ticket it stood for counts again, with the corrected weight.
  expect(purchases()).toEqual(['K9 812', 'K9 815'])
  expect([documents.get(`${HARVEST}/late`), documents.get(`${HARVEST}/other`)]).toEqual([
    { ...sheet, replaced: true },
    { ...sheet, donVi: 'Đội 9' },
  ])
  const counted = harvestDays(stored().map(({ data }) => data))[late]!
  expect([counted['ĐỘI SẢN XUẤT J'], counted['Đội 9']!.t]).toEqual([undefined, 5000])

  // A weighbridge that has lost its season, or the first days of it, takes ours along only for a day.
  const kept = stored().length
  for (const { path, data } of documents.list<HarvestRecord>(WEX_TICKETS))
    if (data.importDate < '2026-10-03') documents.delete(path)
  expect((await importHarvest({ ...all, clearExisting: true })).message).toContain('giữ nguyên')
  expect(stored()).toHaveLength(kept)
  for (const { path } of documents.list(WEX_TICKETS)) documents.delete(path)
  // The import below is meant to fail; this keeps its error out of the test output.
  vi.spyOn(console, 'error').mockReturnValue()
  expect(await importHarvest({ ...all, clearExisting: true })).toMatchObject({ success: false })
  expect(stored()).toHaveLength(kept)

  const { days } = await harvestSummary(2026, 10, true)
  // With true as third argument, the answer for October also holds the September days; the next
  // line, without it, gets its own month only.
  expect(days).toEqual(harvestDays(stored().map(({ data }) => data)))
  expect(Object.keys((await harvestSummary(2026, 9)).days)).toEqual(['2026-09-28', '2026-09-29', '2026-09-30'])
})

test('an import says that no weighbridge is connected', async () => {
  const backend = await withBackend({ [BEGINNING]: { own: true } })
  knowCompany(backend)
  // What knowCompany learns has to be taken back for the tests that follow, so the document is
  // deleted first and then read again.
  onTestFinished(() => {
    backend.documents.delete(BEGINNING)
    knowCompany(backend)
  })
  const { message } = await importHarvest({ dvcs: 'ALL', ngay1: from, ngay2: to })
  expect(message).toBe('Trạm cân Wex chưa được nối với máy chủ này.')
})

test('a truck that turned round to the factories of the other area stays one truck when these import theirs', async () => {
  vi.setSystemTime('2026-12-29T03:00:00Z')
  const day = '2026-12-28'
  const truck = {
    source: 'WEX',
    importDate: day,
    soCt: '1',
    soXe: '1-10A',
    wexDvcs: 'A01',
    muNuoc: 8000,
    tongQKho: 2400,
  }
  const other = { ...truck, soCt: '2', soXe: '1-12A', tongQKho: 2300 }
  const { documents } = await withBackend({
    [`${HARVEST}/a`]: truck,
    [`${HARVEST}/b`]: other,
    [`${WEX_TICKETS}/a`]: { ...truck, wexDvcs: 'A02' },
    [`${WEX_TICKETS}/b`]: other,
  })
  // Only A3 imports, whose tickets carry A02. Record a was stored under A01 and must change in
  // place instead of gaining a twin. Record b belongs to the other area, so clearExisting must not
  // touch it.
  await importHarvest({ dvcs: 'A3', ngay1: day, ngay2: day, clearExisting: true })
  const stored = documents.list<HarvestRecord>(HARVEST).map(({ id, data }) => `${id} ${data.wexDvcs}`)
  expect(stored).toEqual(['a A02', 'b A01'])
})

test('a truck that the weighbridge moves over the border of two pieces of a long import stays one truck', async () => {
  vi.setSystemTime('2026-12-29T03:00:00Z')
  const { documents } = await withBackend({})
  const [ngay1, ngay2] = ['2026-09-01', '2026-12-28']
  // Of each day one truck went to the next, and one to the day before: some over the border, wherever it lies.
  const days = Array.from({ length: 117 }, (_, i) => addDays('2026-09-02', i))
  // Numbers are unique: day 0 gives 8001, moved to 3 September, and 8000, moved to the 1st. The
  // number also serves as the water weight, so no two trucks look alike.
  const moved = days.flatMap((day, i) =>
    [1, -1].map((by) => [`${8000 + 2 * i + Math.max(by, 0)}`, day, addDays(day, by)]),
  )
  for (const [soCt, before, importDate] of moved) {
    const truck = { source: 'WEX', soCt, soXe: '1-10A', muNuoc: Number(soCt), tongQKho: Number(soCt) / 4 }
    documents.set(`${HARVEST}/${soCt}`, { ...truck, importDate: before })
    documents.set(`${WEX_TICKETS}/${soCt}`, { ...truck, importDate })
  }
  expect((await importHarvest({ dvcs: 'ALL', ngay1, ngay2 })).success).toBe(true)
  const stored = documents.list<HarvestRecord>(HARVEST).map(({ id, data }) => `${id} ${data.importDate}`)
  expect(stored.sort()).toEqual(moved.map(([soCt, , day]) => `${soCt} ${day}`).sort())
})

test('one rule for sums: purchases together, records without a unit, fresh latex only with its dry weight', () => {
  const record = { importDate: '2026-10-05', source: 'WEX' as const, muNuoc: 100, qkMuNuoc: 30, tongQKho: 30 }
  const purchase = { ...record, source: 'WEX_PURCHASE' as const }
  const days = harvestDays([
    record,
    { ...record, qkMuNuoc: 0 },
    { ...purchase, donVi: 'A' },
    { ...purchase, donVi: 'B' },
    { ...record, importDate: '' },
  ])
  // Both records without a unit add their 30 to t, but the one with no dry latex weight leaves its
  // 100 out of mn. Purchases of A and B meet under __tm, and the record without a date adds
  // nothing to this day.
  expect(days).toMatchObject({
    '2026-10-05': { Khác: { mn: 100, qkn: 30, t: 60 }, __tm: { mn: 200, qkn: 60, t: 60 } },
  })
})

test('the server asks for rights itself', async () => {
  const day = { dvcs: 'A3', ngay1: to, ngay2: to }
  await start({ role: 'user', department: 'doi-j' })
  await expect(recomputeYield()).rejects.toThrow('quản trị')
  // An auditor may read the summary but not import.
  const { documents } = await start({ role: 'auditor' })
  await expect(importHarvest(day)).rejects.toThrow('quyền')
  await expect(harvestSummary(2026, 10)).resolves.toBeTruthy()
  documents.update('categoryPersonnel/tester', { role: 'user', department: 'nha-may' })
  documents.set('appPermissions/sanxuat_department_access', { departments: ['nha-may'] })
  await expect(importHarvest(day), 'who only watches the factories').rejects.toThrow('quyền')
  const tabs = { tiepnhan: { v: 1, c: 1, e: 0, d: 0 } }
  documents.set(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`, { users: { tester: { tabs } } })
  // The factory right is what opens the import, and only for present days: the range from August,
  // tried next, is refused because of pay. Once the right is removed, the same call is refused
  // again without a new start.
  expect((await importHarvest({ ...day, clearExisting: true })).success).toBe(true)
  const former = { ...day, ngay1: '2026-08-01', clearExisting: true }
  await expect(importHarvest(former), 'pay of former months').rejects.toThrow('lương')
  documents.set(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`, { users: {} })
  await expect(importHarvest(day)).rejects.toThrow('quyền')
  await start({ claims: { userType: 'partner', partnerId: 'p' } })
  await expect(yieldByLot(from, to)).rejects.toThrow('quyền')
})
