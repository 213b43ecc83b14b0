/*
 * Runs the station sync, the wallet functions and the access rules against a backend from
 * `withBackend`, with a clock that the tests move by hand. A test seeds documents, sets the time,
 * calls `syncStation`, `save` or `give`, and then compares balances, entries and refusals. The
 * long runs check sums over the whole store through `books` and `jumps`; the shorter ones follow a
 * few fills of known litres, sent by a small local HTTP server. The order of `at` and the calls
 * matters, since a run decides from the time of the run before which days it reads.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Backend } from '#backend/services'
import { withBackend } from '#backend/testing'
import type { AllocationCall, FuelWallet, LedgerEntry, PendingFill, WalletCall } from '#records/fuel'
import { addDays } from '#utils/dates'
import { collection, db, doc, getDoc, getDocsFromServer, query, setDoc, where } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { newestFirst } from '#nhienlieu/core/wallets'
import { sampleCards } from '#backend/outside/fuel-station'
import { syncStation } from './fuel'

const FIRST = '2026-03-01'
/**
 * Both people share department `d`, whose name a wallet later shows as `phongTen`.
 */
const person = (hoTen: string) => ({ hoTen, status: 'active', role: 'user', department: 'd' })
/**
 * Wallets count from `FIRST`, and whoever has no limit of his own may go 10 litres below zero.
 */
const documents = {
  'categoryPersonnel/an': person('An'),
  'categoryPersonnel/binh': person('Bình'),
  'categoryDepartments/d': { name: 'Đội xe' },
  'nhienLieuDanhMuc/vi': { ngayBatDau: FIRST, hanMucUngMacDinh: 10 },
}
const cards = sampleCards.map(({ rfid }) => rfid)
/**
 * Takes any object besides a proper call, so that tests can also send what the function must
 * refuse.
 */
const cap = (call: Partial<AllocationCall> | object) => callFunction<{ soDuSau: number }>('nhienLieuViCap', call)
/**
 * A call that leaves a field out sends the empty value, not the stored one: `save({ uid,
 * hanMucUng: 50 })` also sends an empty card list.
 */
const save = (call: Partial<WalletCall>) =>
  callFunction<{ daTruChoGan: number; khac: string[] }>('nhienLieuViLuu', {
    the: [],
    hanMucUng: null,
    khoa: false,
    ghiChu: '',
    ...call,
  })
/**
 * `more` is spread last and so can replace any default, even `kieu`, `uid` or `lit`; the table of
 * refusals relies on that.
 */
const give = (uid: string, lit: number, more: object = {}) =>
  cap({ kieu: 'cap', uid, loaiId: '1', lit, canCu: 'QĐ 1', ghiChu: '', ...more })

/**
 * The offset is fixed at +07:00, so a day and hour mean the same on a machine in any time zone.
 */
const at = (day: string, time = '12:00') => vi.setSystemTime(new Date(`${day}T${time}:00+07:00`))
// Only `Date` is faked. Real timers keep running, so servers and promises that wait for them still
// finish.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

/**
 * Whole millilitres let totals be compared exactly: 0.1 + 0.2 litres gives 300, without the
 * floating-point remainder.
 */
const sum = (values: number[]) => Math.round(values.reduce((total, one) => total + one, 0) * 1000)
/** Litres by what they are, in millilitres. */
function books({ documents: stored }: Backend) {
  const entries = stored.list<LedgerEntry>('nhienLieuSoCai').map(({ data }) => data)
  const wallets = stored.list<FuelWallet>('nhienLieuVi').map(({ data }) => data)
  // Flattens `ky` by its two levels of keys; what remains are objects of litres whose values must
  // add up to the balance.
  const months = wallets.flatMap(({ ky = {} }) => Object.values(ky).flatMap((types) => Object.values(types)))
  return {
    entries: entries.length,
    ledger: sum(entries.map(({ lit }) => lit)),
    balances: sum(wallets.flatMap(({ soDu = {} }) => Object.values(soDu))),
    months: sum(months.flatMap((one) => Object.values(one))),
    charged: -sum(entries.filter(({ kieu }) => ['do', 'hoan'].includes(kieu)).map(({ lit }) => lit)),
    waiting: sum(stored.list<PendingFill>('nhienLieuChoGan').map(({ data }) => data.lit)),
    pumped: sum(
      stored
        .list<{ tongLit: number }>('nhienLieuNgay', { where: [['date', '>=', FIRST]] })
        .map(({ data }) => data.tongLit),
    ),
  }
}

/** Entries whose balance does not follow from the one before them, in the order in which holders see them. */
function jumps({ documents: stored }: Backend) {
  // Walks from the oldest entry to the newest with one running balance for each person and fuel
  // type, starting at 0. It goes on from the balance that the entry itself states, so one wrong
  // entry is reported once and not again for all that follow.
  const after = new Map<string, number>()
  const entries = newestFirst(stored.list<LedgerEntry>('nhienLieuSoCai').map(({ id, data }) => ({ ...data, id })))
  return entries.reverse().filter(({ uid, loaiId, lit, soDuSau }) => {
    const wallet = `${uid} ${loaiId}`
    const before = after.get(wallet) ?? 0
    after.set(wallet, soDuSau)
    return Math.abs(before + lit - soDuSau) > 0.0001
  })
}

test('over a month all entries are all balances, and what the pumps gave is charged or waits, however often a call comes', async () => {
  at(FIRST)
  const backend = await withBackend(documents)
  const check = () => {
    // Three sums must agree with the entries: the balances, the monthly figures, and charged plus
    // waiting against what the days say was pumped. A fill of 30 corrected to 28 is booked as -30,
    // +30 and -28, which makes 28 charged.
    const all = books(backend)
    expect(jumps(backend)).toEqual([])
    expect([all.ledger, all.months, all.charged + all.waiting]).toEqual([all.balances, all.balances, all.pumped])
    return all
  }
  // No wallet exists yet, so the fills of this run wait; the save after it takes over those of its
  // two cards.
  await syncStation(backend)
  await save({ uid: 'an', the: cards.slice(0, 2) })
  // Steps of two days stay within the three days that a run reads again. The hour alternates, so a
  // day read at 05:50, hardly begun, must be completed by the next run.
  for (let day = 0; day < 31; day += 2) {
    at(addDays(FIRST, day), day % 4 ? '05:50' : '23:40')
    await syncStation(backend)
    if (day % 6 === 0) {
      // The same `id` sent twice must give the same answer. A second booking would show as a
      // `soDuSau` higher by the litres of the slip.
      const slip = () => give('an', 100.005 + day, { id: `slip${day}` })
      expect(await slip()).toEqual(await slip())
      await give('an', 100.005 + day) // another one of the same litres
    }
    // Five cards find their holder only on day 10, so the save itself charges the fills that have
    // waited for them.
    if (day === 10) expect((await save({ uid: 'binh', the: cards.slice(2, 7) })).daTruChoGan).toBeGreaterThan(3)
    if (day === 12) {
      const [voucher] = backend.documents.list<LedgerEntry>('nhienLieuSoCai', { where: [['kieu', '==', 'cap']] })
      const cancelled = { kieu: 'huyCap', refId: voucher!.id, ghiChu: 'Nhầm' }
      await cap(cancelled)
      // A voucher can be cancelled once; a repeated call is refused instead of taking the litres
      // off again.
      await expect(cap(cancelled)).rejects.toThrow('đã huỷ')
      await cap({ kieu: 'dieuChinh', uid: 'binh', loaiId: '2', lit: -3.5, canCu: '', ghiChu: 'Đổ không quẹt thẻ' })
    }
    check()
  }
  // Neither an ordinary run nor one over the whole month may add an entry. The count is compared
  // too, as a return and a new charge of equal litres would leave the sums alike.
  const before = check()
  expect(before.entries).toBeGreaterThan(100)
  await syncStation(backend)
  await syncStation(backend, FIRST)
  expect(books(backend)).toEqual(before)

  // The pump controller knows no fuel types until its nozzles are mapped: the last days are corrected, nothing doubles.
  backend.documents.set('nhienLieuDanhMuc/ips', { nguon: 'ips', voi: { 1: { loaiId: 1, ten: 'DO' } } })
  await syncStation(backend)
  // Each fill whose type changes gets a return and a new charge: more entries, the same litres in
  // total.
  const switched = check()
  expect(switched.entries).toBeGreaterThan(before.entries)
  expect([switched.balances, switched.pumped]).toEqual([before.balances, before.pumped])

  // A station that does not answer changes nothing but its own state.
  backend.documents.set('appConfig/tramBomThu', { fail: 'mất mạng' })
  await expect(syncStation(backend)).rejects.toThrow('mất mạng')
  expect(books(backend)).toEqual(switched)
  expect(backend.documents.get('nhienLieuMeta/tomTat')).toMatchObject({ ketNoi: { ok: false, nguon: 'ips' } })

  // The other nozzles are mapped ten days later: all that was drawn from them since gets its fuel.
  backend.documents.delete('appConfig/tramBomThu')
  at(addDays(FIRST, 40), '08:00')
  await syncStation(backend)
  // Type `0` holds litres of unknown fuel. A balance brought back to exactly 0 no longer counts
  // here.
  const unclear = () => backend.documents.list<FuelWallet>('nhienLieuVi').filter(({ data }) => data.soDu?.['0']).length
  expect(unclear()).toBeGreaterThan(0)
  // The mapping must be later than the last run, as `firstDays` goes back to the first unclear day
  // only if `capNhat` is newer than the summary's.
  at(addDays(FIRST, 40), '09:00')
  const voi = Object.fromEntries([1, 2, 3, 4].map((cot) => [cot, { loaiId: 1, ten: 'DO' }]))
  backend.documents.update('nhienLieuDanhMuc/ips', { voi, capNhat: new Date() })
  await syncStation(backend)
  expect(unclear()).toBe(0)
  check()
})

test('fills since the first day are charged, whenever it is set, and also those that a stop left behind', async () => {
  at('2026-03-10')
  // Without a first day `charge` returns at once: the days are written, but nothing is charged or
  // waits.
  const backend = await withBackend({ ...documents, 'nhienLieuDanhMuc/vi': { ngayBatDau: null } })
  await syncStation(backend)
  at('2026-03-10', '23:00')
  backend.documents.set('nhienLieuDanhMuc/vi', { ngayBatDau: '2026-03-08' })
  at('2026-03-11', '05:05')
  await syncStation(backend)
  // Nobody has a wallet in this test, so the litres all stand under waiting.
  const since = () => books(backend).charged + books(backend).waiting
  const pumped = () =>
    sum(
      backend.documents
        .list<{ tongLit: number }>('nhienLieuNgay', { where: [['date', '>=', '2026-03-08']] })
        .map(({ data }) => data.tongLit),
    )
  expect(since()).toBe(pumped())

  at('2026-03-18') // the station was away for a week, and the server stopped before it had charged the days
  // Moves only the summary's time, as if a run had ended before `charge`. `daTru.den` still says
  // 11 March, so the next run begins there and not on the 16th, two days before the 18th.
  backend.documents.update('nhienLieuMeta/tomTat', { capNhat: new Date() })
  await syncStation(backend)
  expect(since()).toBe(pumped())
})

test('who has paid a fill pays its correction, and a card is the same in any letters', async () => {
  at(FIRST, '21:30')
  const fill = { ngay: FIRST, g: '21:00:00', cot: '1', loaiId: 1, lit: 30, tien: 0, the: 'A1' }
  const other = { ...fill, cot: '2', lit: 5, the: 'a1' }
  // The server turns these same objects into JSON at each request, so a later change to `fill`,
  // `other` or `luot` is what the station sends next.
  const luot = [fill, other]
  const dsLoai = [{ id: 1, ten: 'Dầu' }]
  // A card without a code and one whose code is a number must not stop the run.
  const dsThe = [{ rfid: 'A1' }, { rfid: null, bienSo: 'chưa có thẻ' }, { rfid: 77 }]
  // One amount comes as text. The stock expected below is 9500, which needs both added as numbers.
  const phieu = ['9000', 500].map((lit) => ({ laNhap: true, lit, ten: 'Dầu' }))
  const station = createServer((_, answer) => answer.end(JSON.stringify({ luot, dsLoai, dsThe, tonKho: [], phieu })))
  // Port 0 lets the system choose a free one, which is then read back for the address.
  await new Promise<void>((done) => station.listen(0, '127.0.0.1', done))
  onTestFinished(() => void station.close())
  vi.stubEnv('STATION_ADDRESS', `http://127.0.0.1:${(station.address() as AddressInfo).port}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const backend = await withBackend(documents)
  const balances = () => ['an', 'binh'].map((uid) => backend.documents.get<FuelWallet>(`nhienLieuVi/${uid}`)?.soDu?.[1])

  await save({ uid: 'an', the: ['A1'] })
  await syncStation(backend)
  expect(balances()).toEqual([-35, undefined])
  // The card changes hands before the station corrects 30 litres to 28. The correction still goes
  // to An, who paid: -35 + 30 - 28 = -33, and Bình gets nothing.
  await save({ uid: 'an', the: [] })
  await save({ uid: 'binh', the: ['A1'] })
  fill.lit = 28
  await syncStation(backend)
  expect(balances()).toEqual([-33, undefined])
  // With another card the fill has neither an earlier payer nor a holder. An gets his 28 litres
  // back, -33 + 28 = -5, and they wait.
  fill.the = 'A9' // not his card after all
  await syncStation(backend)
  expect(balances()).toEqual([-5, undefined])
  expect(books(backend).waiting).toBe(28_000)
  expect(backend.documents.get('nhienLieuMeta/tomTat')).toMatchObject({ kho: { tonTheoLoai: [{ ton: 9500 }] } })

  // A card goes on to a colleague; what its former holder drew arrives only then.
  at(FIRST, '21:50')
  await save({ uid: 'binh', the: [] })
  await save({ uid: 'an', the: ['A1'] })
  // The handover is at 21:50, so the 7 litres of 21:45 go to Bình, who held the card then, and the
  // 1 litre of 21:55 to An.
  luot.push(
    { ...fill, cot: '3', the: 'A1', g: '21:45:00', lit: 7 },
    { ...fill, cot: '4', the: 'A1', g: '21:55:07', lit: 1 },
  )
  // Same pump and same second: An ends at -5 - 1 = -6, so the copy costs him nothing.
  luot.push({ ...luot.at(-1)! }) // sent twice
  at(FIRST, '22:05')
  await syncStation(backend)
  expect(balances()).toEqual([-6, -7])

  // The server is off over the holidays; on the first day of them the station corrects a fill of the day before its last run.
  at('2026-03-02', '17:05')
  await syncStation(backend)
  other.lit = 4
  // Reading starts two days before the last run, on 28 February. Counted back from 7 March it
  // would start on the 5th and miss the correction of 1 March.
  at('2026-03-07', '05:05')
  await syncStation(backend)
  expect(balances()).toEqual([-5, -7])
})

test('a station that no longer knows the days of a nozzle without a fuel takes nothing back, and goes on with today', async () => {
  // Carries no `loaiId`, and nozzle 1 is never mapped here, so its 30 litres stay under type `0`.
  const fill = { ngay: FIRST, g: '09:00:00', cot: '1', lit: 30, tien: 0, the: 'A1' }
  let kept = [fill]
  let since = ''
  const station = createServer(({ url = '' }, answer) => {
    const { from = '', to = '' } = Object.fromEntries(new URL(url, 'http://station').searchParams)
    // Days are compared as text. While `since` is empty no day is too old; later a request that
    // begins before it fails with 500.
    answer.statusCode = from < since ? 500 : 200
    const luot = kept.filter(({ ngay }) => ngay >= from && ngay <= to)
    answer.end(JSON.stringify({ luot, dsLoai: [], dsThe: [{ rfid: 'A1' }], tonKho: [], phieu: [] }))
  })
  await new Promise<void>((done) => station.listen(0, '127.0.0.1', done))
  onTestFinished(() => void station.close())
  vi.stubEnv('STATION_ADDRESS', `http://127.0.0.1:${(station.address() as AddressInfo).port}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  at(FIRST, '21:30')
  const backend = await withBackend(documents)
  await save({ uid: 'an', the: ['A1'] })
  await syncStation(backend)
  // Maps nozzle 2 at 09:00 and runs at 10:00, so the mapping is newer than the run before. The
  // station drops the fill of the first day and gains one of 1 litre.
  const map = async (day: string) => {
    at(day, '09:00')
    backend.documents.set('nhienLieuDanhMuc/ips', { voi: { 2: { loaiId: 1, ten: 'DO' } }, capNhat: new Date() })
    at(day, '10:00')
    kept = [...kept.filter(({ ngay }) => ngay !== FIRST), { ...fill, ngay: day, cot: '2', lit: 1 }]
    await syncStation(backend)
    return backend.documents.get<FuelWallet>('nhienLieuVi/an')?.soDu
  }
  at('2026-04-01')
  await syncStation(backend)
  // The run tries to go back to 1 March, gets no fill of that day, and falls back to the recent
  // days. Otherwise the 30 litres would be returned as withdrawn.
  expect(await map('2026-04-10')).toEqual({ 0: -30, 1: -1 })
  since = '2026-04-01'
  // Now the request for the old days fails outright, and the fallback is the same.
  expect(await map('2026-04-20')).toEqual({ 0: -30, 1: -2 })

  // The station's own network is down over the holidays: it answers, and knows nothing of what the pumps give.
  for (const day of ['2026-04-26', '2026-04-30']) {
    at(day, '09:00')
    await syncStation(backend)
  }
  // A late fill of 22 April. The last two days alone would miss it on the 30th; the run goes back
  // to 20 April, the last day that the station told of.
  kept.push({ ...fill, ngay: '2026-04-22', cot: '2', lit: 5 })
  at('2026-04-30', '10:00')
  await syncStation(backend)
  expect(backend.documents.get<FuelWallet>('nhienLieuVi/an')?.soDu).toEqual({ 0: -30, 1: -7 })
  // After the next ones it sends the newest fill first.
  for (const [time, ngay] of Object.entries({ '09:00': '2026-05-10', '10:00': '2026-05-03' })) {
    // The first run sees only 10 May. The second finds the gap before that day and reads again
    // from 22 April, so the 10 litres of 3 May arrive too: -7 - 10 - 10 = -27.
    at('2026-05-10', time)
    kept.push({ ...fill, ngay, cot: '2', lit: 10 })
    await syncStation(backend)
  }
  expect(backend.documents.get<FuelWallet>('nhienLieuVi/an')?.soDu).toEqual({ 0: -30, 1: -27 })
})

test('a card has one holder, two editors keep each other’s work, and the limit follows the settings', async () => {
  at('2026-03-05')
  const backend = await withBackend(documents)
  await syncStation(backend)
  await save({ uid: 'an', the: ['X1'] })
  await expect(save({ uid: 'binh', the: ['X1'] })).rejects.toThrow('đang gắn cho An')
  await expect(save({ uid: 'binh', the: ['x1'] })).rejects.toThrow('Thẻ X1 đang gắn cho An') // one card, one spelling
  // `0` is the code that the days show for a fill without a card, so nobody may hold it.
  for (const the of [['0'], ['có dấu'], ['a'.repeat(41)]])
    await expect(save({ uid: 'binh', the })).rejects.toThrow('Mã thẻ')
  // What both editors saw on opening the wallet. Each save is applied as its difference from this:
  // the second takes X1 off and adds X3, and X2 from the first stays.
  const truoc = { the: ['X1'], hanMucUng: null, khoa: false, ghiChu: '' }
  await save({ uid: 'an', the: ['X1', 'X2'], truoc })
  await save({ uid: 'an', the: ['X3'], khoa: true, truoc })
  const wallet = () => backend.documents.get<FuelWallet>('nhienLieuVi/an')!
  expect(wallet()).toMatchObject({ the: ['X2', 'X3'], khoa: true, phongTen: 'Đội xe' })
  const said = wallet().lichSu!.map(({ noiDung }) => noiDung)
  expect(said).toEqual(['Mở ví', 'Gắn thẻ X1', 'Gắn thẻ X2', 'Gắn thẻ X3; Gỡ thẻ X1; Khoá ví'])

  // What nobody could enter today stands in an older wallet, and is taken off like any other.
  const older = { the: ['00 12 AB', 'X3'], hanMucUng: 12_000, khoa: true, ghiChu: '' }
  // Written straight to the store, past the checks of the function.
  backend.documents.update('nhienLieuVi/an', older)
  await save({ uid: 'an', ...older, ghiChu: 'Xe tải', truoc: older })
  expect(wallet()).toMatchObject({ ...older, ghiChu: 'Xe tải' })
  // Both editors started from an empty note, so `khac` names the text that the other had put in
  // meanwhile.
  const second = await save({ uid: 'an', ...older, ghiChu: 'Xe con', truoc: older })
  expect(second.khac).toEqual(['Ghi chú “Xe tải”'])
  await save({ uid: 'an', ...older, the: ['X3'], hanMucUng: null, truoc: older })
  expect(wallet()).toMatchObject({ the: ['X3'], hanMucUng: null })
  await setDoc(doc(db, 'categoryPersonnel/an'), { hoTen: 'An Nhiên' }, { merge: true })
  // The name reaches the wallet through a job that the write sets off, so the test waits for it.
  await backend.settled()
  expect(wallet()).toMatchObject({ hoTen: 'An Nhiên', the: ['X3'] })

  // With his own limit cleared, the default counts: -12 is beyond 10, but not beyond 12, as the
  // limit itself is still allowed.
  await cap({ kieu: 'dieuChinh', uid: 'an', loaiId: '1', lit: -12, canCu: '', ghiChu: 'Bù' })
  expect(wallet().vuotHanMuc).toBe(true)
  await setDoc(doc(db, 'nhienLieuDanhMuc/vi'), { hanMucUngMacDinh: 12 }, { merge: true })
  expect(wallet().vuotHanMuc).toBe(false)
  // Each row changes one valid gift of 5 litres just enough to be refused; a reason of blanks
  // counts as none.
  for (const [call, words] of [
    [{ uid: 'binh', kieu: 'dieuChinh', ghiChu: 'x' }, 'chưa có ví'],
    [{ uid: 'an', kieu: 'dieuChinh', ghiChu: ' ' }, 'lý do'],
    [{ uid: 'nobody' }, 'nhân sự'],
    [{ uid: 'an', lit: -5 }, 'lớn hơn 0'],
    [{ uid: 'an', loaiId: '9' }, 'danh mục'],
  ] as const)
    await expect(give('an', 5, call)).rejects.toThrow(words)
})

test('somebody without rights sees his own wallet and entries, and changes none', async () => {
  const wallets = { 'nhienLieuVi/an': { soDu: { 1: 5 } }, 'nhienLieuVi/binh': { soDu: { 1: 7 } } }
  const entries = { 'nhienLieuSoCai/a': { uid: 'an', lit: 5 }, 'nhienLieuSoCai/b': { uid: 'binh', lit: 7 } }
  await withBackend({ ...documents, ...wallets, ...entries }, { as: { uid: 'an', role: 'user' } })
  const all = (name: string) => getDocsFromServer(collection(db, name))
  const refused = { code: 'permission-denied' }
  // The query has to name his own `uid`: the same collection without that filter is refused below.
  const own = await getDocsFromServer(query(collection(db, 'nhienLieuSoCai'), where('uid', '==', 'an')))
  expect(own.size).toBe(1)
  for (const name of ['nhienLieuVi', 'nhienLieuSoCai', 'nhienLieuChoGan', 'nhienLieuNgay', 'nhienLieuDanhMuc'])
    await expect(all(name)).rejects.toMatchObject(refused)
  // The document is absent, yet reading it is not refused, unlike the summary beside it.
  expect((await getDoc(doc(db, 'nhienLieuMeta/loai'))).exists()).toBe(false)
  await expect(getDoc(doc(db, 'nhienLieuMeta/tomTat')), 'the codes of all cards').rejects.toMatchObject(refused)
  // Direct writes could raise a balance or make him a manager, so both are refused, as is the call
  // to the function.
  await expect(setDoc(doc(db, 'nhienLieuVi/an'), { soDu: { 1: 500 } })).rejects.toMatchObject(refused)
  await expect(setDoc(doc(db, 'nhienLieuDanhMuc/vi'), { quanLy: ['an'] })).rejects.toMatchObject(refused)
  await expect(give('an', 5)).rejects.toThrow('quản lý trạm')
})

test('a manager gives litres, cards and limits to others, not to himself, and nobody a whole depot', async () => {
  const settings = { ...documents['nhienLieuDanhMuc/vi'], quanLy: ['an'] }
  // No sync runs in this test, so the fuel type that `give` needs is seeded.
  const types = { 'nhienLieuMeta/tomTat': { dsLoai: [{ id: 1, ten: 'Dầu' }] } }
  const { documents: stored } = await withBackend(
    { ...documents, ...types, 'nhienLieuDanhMuc/vi': settings },
    { as: { hoTen: 'An', role: 'user', uid: 'an' } },
  )
  await give('binh', 20)
  stored.set('categoryPersonnel/nghi', { ...person('Nghỉ'), status: 'resigned' })
  stored.set('nhienLieuVi/nghi', { hoTen: 'Nghỉ', soDu: { 1: -20 } })
  // Twenty litres settle the debt of somebody who has left, from -20 to 0; the same gift again is
  // refused.
  await give('nghi', 20)
  await expect(give('nghi', 20), 'who has left owes nothing any more').rejects.toThrow('đã nghỉ việc')
  await expect(save({ uid: 'nghi', the: ['B7'] }), 'fills on his account').rejects.toThrow('nhờ quản trị viên gắn thẻ')
  await save({ uid: 'binh', hanMucUng: 50 })
  await expect(give('an', 20)).rejects.toThrow(/chính mình/)
  await expect(save({ uid: 'an', hanMucUng: 9000 })).rejects.toThrow(/chính mình/)
  await expect(give('binh', 45_000)).rejects.toThrow('Số lít: từ 0 đến 30.000 L')
  await expect(save({ uid: 'binh', hanMucUng: 1e6 })).rejects.toThrow('Hạn mức ứng trước')
})
