/*
 * Plays whole stories of panels changing hands against a test backend and compares what they leave
 * in the records. The ledger lines, the panel catalog and the worker records are separate
 * collections, and many tests check that they agree after a move, a leaving day or an undo, or
 * that one stays untouched while another changes. Most stories seed the ledger from the panels
 * first, since later steps close or reopen those lines; those that skip it show what happens when
 * the ledger knows nothing yet.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { AssignmentLine } from '#records/assignments'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { today } from '#utils/dates'
import { SanluongAssign } from './assign'

/**
 * The session is a small "a" here, while seeding writes it in capitals: hence "P1__A" and phien
 * "A" below.
 */
const panel = (idvc_phancao: string, more: object = {}) => ({
  idvc_phancao,
  idphiencao: 'a',
  idphongban: 'J',
  idbophan: 'J.1',
  idvc_danhmuc_lo: 'L1',
  ...more,
})
/**
 * Serves both to give a panel to the worker and to check afterwards that he still has it, name
 * included.
 */
const held = { idnhanvien: 'CN1', ten_congnhan: 'Lê Thị Mủ' }

/**
 * P1 has two records, p0 for a period that has ended and p1 for the one after it, both with CN1;
 * P2 waits for somebody at another point. Documents passed in come last, so they add to these or
 * replace them.
 */
async function company(documents: Record<string, object> = {}) {
  const backend = await withBackend({
    'cansanluong_workers/w1': { idnhanvien: 'CN1', idphongban: 'J', idbophan: 'J.1' },
    'cansanluong_phancao/p0': panel('P1', { ...held, ngay_hieuluc: '2026-01-05', ngay_hethieuluc: '2026-08-31' }),
    'cansanluong_phancao/p1': panel('P1', { ...held, ngay_hieuluc: '2026-09-01' }),
    'cansanluong_phancao/p2': panel('P2', { trongChoPhan: true, idbophan: 'J.2' }),
    ...documents,
  })
  // The tests read and change this store directly, past SanluongAssign, to look at results or to
  // play somebody else's edit.
  const store = backend.documents
  await CatalogCache.forget('cansanluong_phancao') // an earlier file's panels
  /** Each line as "worker first–last". */
  const ledger = (code = 'P1') =>
    store
      .list<AssignmentLine>('cansanluong_phancong', { where: [['phanCaoId', '==', code]], orderBy: 'tuNgay' })
      .map(({ data }) => `${data.idnhanvien} ${data.tuNgay}–${data.denNgay ?? ''}`)
  return { backend, store, ledger }
}

test('lines follow each other: the same worker keeps the line, a new place or worker opens another', async () => {
  const stopped = panel('P9', { ...held, ngay_hieuluc: '2026-01-05', ngay_hethieuluc: '2026-08-31' }) // nobody taps it now
  const { ledger } = await company({ 'cansanluong_phancao/stopped': stopped })
  // Only P1 gets a line: P9 has ended and P2 has no worker. The second run writes the same line
  // again under the same id, so it also answers 1 without adding anything.
  expect([await SanluongAssign.seedCurrent(), await SanluongAssign.seedCurrent()]).toEqual([1, 1])
  const entry = { phanCaoId: 'P1', phien: 'A', idnhanvien: 'CN1', toId: 'J.1', tuNgay: '2026-10-01' }
  // Same worker and same point: the seeded line from 2026-09-01 is kept, its id comes back, and
  // the later start day is ignored.
  expect(await SanluongAssign.openAssignment(entry)).toBe('P1__A')
  // Another point ends the line on the day before, 2026-09-30, and opens a new one, although the
  // worker is the same.
  await SanluongAssign.openAssignment({ ...entry, toId: 'J.2' })
  await SanluongAssign.openAssignment({ ...entry, idnhanvien: 'CN2', tuNgay: '2026-11-01', source: 'import-pc:7' })
  const lines = ['CN1 2026-09-01–2026-09-30', 'CN1 2026-10-01–2026-10-31', 'CN2 2026-11-01–']
  expect(ledger()).toEqual(lines)
  // The panel still names CN1, but the open line is no longer the seeded one, so the catalog may
  // not overwrite it.
  expect(await SanluongAssign.seedCurrent()).toBe(0)
  expect(ledger()).toEqual(lines)

  // The line of CN2 goes, and the one it closed loses its end. That also removes the mark of who
  // closed it, so a second undo finds nothing.
  expect(await SanluongAssign.undoSource('import-pc:7')).toEqual({ removed: 1, reopened: 1 })
  expect(await SanluongAssign.undoSource('import-pc:7')).toEqual({ removed: 0, reopened: 0 })
  expect(ledger()).toEqual([lines[0], 'CN1 2026-10-01–'])
})

// The period from 2090 has the same worker at the same point and lies ahead, so seeding stays with
// the running one. Otherwise his line would begin in 2090.
test('a tapper whose next period is known beforehand has the panel since the one that runs', async () => {
  const { store, ledger } = await company({
    'cansanluong_phancao/later': panel('P1', { ...held, ngay_hieuluc: '2090-01-01' }),
  })
  store.update('cansanluong_phancao/p1', { ngay_hethieuluc: '2089-12-31' })
  await SanluongAssign.seedCurrent()
  expect(ledger()).toEqual(['CN1 2026-09-01–'])
})

test('an undo opens no line again that a newer one has followed', async () => {
  const { ledger } = await company()
  const entry = { phanCaoId: 'P1', phien: 'A', idnhanvien: 'CN1', tuNgay: '2026-10-01' }
  await SanluongAssign.openAssignment(entry)
  // Without a worker this only closes the line of CN1, on 2026-10-31, and opens none. The undo
  // therefore has nothing to remove, and it must not reopen that line beside the open one of CN3.
  await SanluongAssign.openAssignment({ ...entry, idnhanvien: '', tuNgay: '2026-11-01', source: 'import-pc:8' })
  await SanluongAssign.openAssignment({ ...entry, idnhanvien: 'CN3', tuNgay: '2026-11-05' })
  expect(await SanluongAssign.undoSource('import-pc:8')).toEqual({ removed: 0, reopened: 0 })
  expect(ledger()).toEqual(['CN1 2026-10-01–2026-10-31', 'CN3 2026-11-05–'])
})

test('who moves or leaves frees the panels of that day, not those of the past', async () => {
  const { store, ledger } = await company()
  await SanluongAssign.seedCurrent()
  const move = { idnhanvien: 'CN1', workerDocId: 'w1', loai: 'doi', denDoi: 'K', denTo: 'K.1' } as const
  // The day of a move is the first one in the new place, so the line ends the day before, on
  // 2026-09-29, while the panel is marked free from the 30th itself.
  const done = await SanluongAssign.transferWorker({ ...move, ngayHieuLuc: '2026-09-30' })
  expect(done).toEqual({ closedCount: 1, freedPhanCao: 1 })
  expect(ledger()).toEqual(['CN1 2026-09-01–2026-09-29'])
  // The ended period keeps its tapper: it tells who worked there then.
  expect(store.get('cansanluong_phancao/p0')).toMatchObject(held)
  expect(store.get('cansanluong_phancao/p1')).toMatchObject({ trongChoPhan: true, freedAt: '2026-09-30' })
  expect(store.get('cansanluong_phancao/p1')).not.toHaveProperty('idnhanvien')
  expect(store.get('cansanluong_workers/w1')).toMatchObject({ idphongban: 'K', idbophan: 'K.1' })
  await expect(SanluongAssign.clearAll()).rejects.toThrow('luân chuyển')

  // This writes the ledger only; the record of P2 never names CN1. That is why his leaving closes
  // one line below but frees no panel.
  await SanluongAssign.openAssignment({ phanCaoId: 'P2', phien: 'A', idnhanvien: 'CN1', tuNgay: '2026-10-01' })
  const later = await SanluongAssign.takenAfter([{ idnhanvien: 'CN1', day: '2026-09-30' }])
  expect(later).toEqual([expect.stringContaining('P2 từ 01/10/2026')])
  expect(await SanluongAssign.retireWorker('CN1', '2026-10-09')).toEqual({ closedCount: 1, freedPhanCao: 0 })
  // A leaving day is the last day of work, so here the line ends on that very day, unlike with a
  // move.
  expect(ledger('P2')).toEqual(['CN1 2026-10-01–2026-10-09'])
  expect(store.get('cansanluong_workers/w1')).toMatchObject({ ngay_nghi_viec: '2026-10-09' })
})

test('who was moved to another team by mistake gets back what nobody has got since', async () => {
  const { store, ledger } = await company({
    'cansanluong_phancao/p3': panel('P3', { ...held, ngay_hieuluc: '2026-09-01' }),
  })
  await SanluongAssign.seedCurrent()
  const move = { idnhanvien: 'CN1', tenNhanVien: 'Lê Thị Mủ', workerDocId: 'w1', loai: 'doi', takeBack: true } as const
  await SanluongAssign.transferWorker({ ...move, denDoi: 'K', denTo: 'K.1', ngayHieuLuc: '2026-10-01' })
  expect(store.get('cansanluong_phancao/p1')).toMatchObject({ trongChoPhan: true })
  // Somebody else gets P3 while he is away, so only P1 can come back to him.
  store.update('cansanluong_phancao/p3', { idnhanvien: 'CN2', trongChoPhan: false })
  await SanluongAssign.transferWorker({ ...move, denDoi: 'J', denTo: 'J.1', ngayHieuLuc: '2026-10-03' })
  expect(store.get('cansanluong_phancao/p1')).toMatchObject({ ...held, assignedAt: '2026-10-03' })
  // The return opens a new line instead of joining the old one: on 1 and 2 October the panel was
  // nobody's.
  expect(ledger()).toEqual(['CN1 2026-09-01–2026-09-30', 'CN1 2026-10-03–'])
  expect(store.get('cansanluong_phancao/p3')).toMatchObject({ idnhanvien: 'CN2' })

  // To a wrong team, and on to the right one an hour later: findings of before look for him where he was.
  const day = { ngayHieuLuc: '2026-10-05', takeBack: false }
  await SanluongAssign.transferWorker({ ...move, ...day, tuDoi: 'J', tuTo: 'J.1', denDoi: 'K', denTo: 'K.1' })
  await SanluongAssign.transferWorker({ ...move, ...day, tuDoi: 'K', tuTo: 'K.1', denDoi: 'L', denTo: 'L.1' })
  const moved = { tuDoi: 'J', tuTo: 'J.1', denDoi: 'L', denTo: 'L.1' }
  // The id is made of worker, day and kind, so both moves share one record. It has to keep J as
  // the start and take L as the end; K, where he stood for an hour, drops out.
  expect(store.get('cansanluong_luanchuyen/CN1__2026_10_05__doi')).toMatchObject(moved)
})

test('who follows his panels to another reception point keeps them', async () => {
  const next = panel('P1', { ...held, ngay_hieuluc: '2026-10-01', idbophan: 'J.2' })
  const { store, ledger } = await company({ 'cansanluong_phancao/next': next })
  // The running period ends where the next one begins, so P1 changes to J.2 on the day its worker
  // does.
  store.update('cansanluong_phancao/p1', { ngay_hethieuluc: '2026-09-30' })
  store.set('cansanluong_phancao/p3', panel('P3', held))
  // The point differs between the two periods, so the line is seeded from the later one, with
  // 2026-10-01 as its first day.
  await SanluongAssign.seedCurrent()
  const move = { idnhanvien: 'CN1', workerDocId: 'w1', denTo: 'J.2', ngayHieuLuc: '2026-10-01' }
  const srcs = [{ phanCaoId: 'P1', phien: 'A', docId: 'next' }]
  // The paired and the plain transfer must agree: P1 is at J.2 already and stays his with its line
  // untouched, even when named as a source, while P3 at J.1 is given up.
  for (const go of [
    () => SanluongAssign.transferWorkerPaired({ ...move, doiId: 'J', srcs, pairs: [] }),
    () => SanluongAssign.transferWorker({ ...move, loai: 'to' }),
  ]) {
    // P3 gets its worker back before each round, as the round before took him off.
    store.update('cansanluong_phancao/p3', held)
    await go()
    expect(store.get('cansanluong_phancao/next')).toMatchObject(held)
    expect(store.get('cansanluong_phancao/p3')).toMatchObject({ trongChoPhan: true })
    expect(ledger()).toEqual(['CN1 2026-10-01–'])
  }
})

test('a leaving day is corrected, or taken back, with the panels that nobody else has got', async () => {
  const p3 = panel('P3', { ...held, ngay_hieuluc: '2026-09-01' })
  const { store, ledger } = await company({ 'cansanluong_phancao/p3': p3 })
  await SanluongAssign.seedCurrent()
  // Kept from before the leaving, to prove below that taking it back restores the panel and the
  // line.
  const [before, line] = [store.get('cansanluong_phancao/p1'), ledger()]
  await SanluongAssign.retireWorker('CN1', '2026-10-09')
  store.update('cansanluong_phancao/p3', { idnhanvien: 'CN2', trongChoPhan: false })
  // One line moves, not two: P3 belongs to CN2 by now, and its line stays closed on the 9th to the
  // end.
  expect(await SanluongAssign.leftOn('CN1', '2026-10-09', '2026-10-11')).toBe(1)
  expect(ledger()).toEqual([expect.stringContaining('–2026-10-11')])
  expect(await SanluongAssign.leftOn('CN1', '2026-10-11', '2026-10-09')).toBe(1)
  // The day must be the one on which he left: with the 8th nothing is taken back, with the 9th P1
  // is.
  expect(await SanluongAssign.stay('CN1', 'Lê Thị Mủ', '2026-10-08')).toBe(0)
  expect(await SanluongAssign.stay('CN1', 'Lê Thị Mủ', '2026-10-09')).toBe(1)
  // Apart from the time of the update, no trace of the leaving may remain on the panel.
  expect(store.get('cansanluong_phancao/p1')).toEqual({ ...before, updatedAt: expect.any(String) })
  expect(ledger()).toEqual(line)
  expect(store.get('cansanluong_phancao/p3')).toMatchObject({ idnhanvien: 'CN2' })
  expect(ledger('P3')).toEqual(['CN1 2026-09-01–2026-10-09'])
})

test('a paired transfer exchanges panels, but takes none that somebody else has got meanwhile', async () => {
  const { store, ledger } = await company()
  await SanluongAssign.seedCurrent()
  // Periods that lie ahead have to change hands together with the running ones; otherwise the
  // exchange would turn back in 2030.
  const planned = { ngay_hieuluc: '2030-01-01' } // the same panels in a later year
  store.set('cansanluong_phancao/p1-later', panel('P1', { ...held, ...planned }))
  store.set('cansanluong_phancao/p2-later', panel('P2', { trongChoPhan: true, ...planned }))
  const move = {
    idnhanvien: 'CN1',
    tenNhanVien: 'Lê Thị Mủ',
    workerDocId: 'w1',
    doiId: 'J',
    denTo: 'J.2',
    ngayHieuLuc: '2026-10-01',
    srcs: [{ phanCaoId: 'P1', phien: 'A', docId: 'p1' }],
    pairs: [
      { srcPhanCaoId: 'P1', destPhanCaoId: 'P2', destPhien: 'A', destDocId: 'p2' },
      { srcPhanCaoId: 'P1', destPhanCaoId: '' },
    ],
  }
  // P2 was free when the exchange was planned. The refusal names it and comes before the line of
  // P1 is closed.
  store.update('cansanluong_phancao/p2', { idnhanvien: 'CN9' })
  await expect(SanluongAssign.transferWorkerPaired(move)).rejects.toThrow('P2')
  expect(ledger()).toEqual(['CN1 2026-09-01–'])
  store.update('cansanluong_phancao/p2', { idnhanvien: '' }) // by hand: the ledger does not know of it
  // An open line that the panel no longer bears out. The transfer must end it on 2026-09-30, or P2
  // would have two open lines.
  const forgotten = { phanCaoId: 'P2', phien: 'A', idnhanvien: 'CN9', tuNgay: '2026-01-05', trangThai: 'active' }
  store.set('cansanluong_phancong/forgotten', forgotten)
  // The counts speak of panels, not of their records: one freed and one gained, though each has a
  // later period too. The closed line of CN9 is not in closedCount. The pair with an empty
  // destination gains nothing.
  expect(await SanluongAssign.transferWorkerPaired(move)).toEqual({ freed: 1, acquired: 1, closedCount: 1 })
  expect([...ledger(), ...ledger('P2')]).toEqual([
    'CN1 2026-09-01–2026-09-30',
    'CN9 2026-01-05–2026-09-30',
    'CN1 2026-10-01–',
  ])
  expect(store.get('cansanluong_phancao/p2')).toMatchObject({ ...held, assignedAt: '2026-10-01' })
  expect(store.get('cansanluong_phancao/p1-later')).toMatchObject({ trongChoPhan: true })
  expect(store.get('cansanluong_phancao/p2-later')).toMatchObject(held)
  expect(store.get('cansanluong_luanchuyen/CN1__2026_10_01__to')).toMatchObject({ soNhan: 1, soGiaiPhong: 1 })
  // Three lines are the one of P1, the forgotten one and the new one of P2; the refused attempt
  // left no transfer behind.
  expect(await SanluongAssign.countAll()).toEqual({ phancong: 3, luanchuyen: 1 })

  // Another device still shows the worker at the former point.
  await expect(SanluongAssign.transferWorkerPaired({ ...move, tuTo: 'J.1', denTo: 'J.3' })).rejects.toThrow(
    'vừa được chuyển',
  )
  // The refused move has neither closed nor replaced his line.
  expect(ledger('P2').at(-1)).toBe('CN1 2026-10-01–')
})

test('the night after somebody’s last day his panels wait for others, unless he still brings latex', async () => {
  const last = '2026-10-09'
  const { backend, store, ledger } = await company()
  const night = () => backend.runJob('panels of who has left')
  // Today is still a working day for him, so the job leaves the panel alone.
  store.update('cansanluong_workers/w1', { ngay_nghi_viec: today() })
  await night()
  expect(store.get('cansanluong_phancao/p1')).toMatchObject(held)
  store.update('cansanluong_workers/w1', { ngay_nghi_viec: last })
  // Latex weighed two days after the last day speaks against his having left, and the panel stays
  // his until that weighing is gone.
  store.set('cansanluong_weighings/x', { idnhanvien: 'CN1', ngay: '2026-10-11' })
  await night()
  expect(store.get('cansanluong_phancao/p1')).toMatchObject(held)
  store.delete('cansanluong_weighings/x')
  await night()
  // Nothing was seeded here: the job writes the line from the panel itself, so his time on it is
  // not lost when his name is taken off.
  expect(ledger()).toEqual([`CN1 2026-09-01–${last}`])
  expect(store.get('cansanluong_phancao/p1')).toMatchObject({ trongChoPhan: true, freedAt: last })
  expect(store.get('cansanluong_phancao/p0')).toMatchObject(held)
})

test('who gets another name has it on his running panels, too', async () => {
  const { store } = await company()
  store.update('cansanluong_workers/w1', { ten_nhanvien: 'Lê Thị Mủ' })
  store.update('cansanluong_workers/w1', { ten_nhanvien: 'Lê Thị Mai' })
  // The panels follow some time after the update has returned, so the check repeats until they do.
  // The ended period is looked at only after that and keeps the former name.
  await expect.poll(() => store.get('cansanluong_phancao/p1')).toMatchObject({ ten_congnhan: 'Lê Thị Mai' })
  expect(store.get('cansanluong_phancao/p0'), 'ended').toMatchObject(held)
})

test('who had a panel before the ledger began is not forgotten, and only an untouched ledger can be emptied', async () => {
  const { ledger } = await company()
  // The ledger is empty at this point. The closed line is made from the panel as it was, beginning
  // with its period on 2026-09-01.
  expect(await SanluongAssign.retireWorker('CN1', '2026-10-09')).toEqual({ closedCount: 1, freedPhanCao: 1 })
  expect(ledger()).toEqual(['CN1 2026-09-01–2026-10-09'])
  await expect(SanluongAssign.clearAll()).rejects.toThrow('lịch sử đổi người')

  // A new backend, so that the ledger holds only an open seeded line. One closed line or one
  // transfer would be enough for clearAll to refuse, as it did above.
  await company()
  await SanluongAssign.seedCurrent()
  expect(await SanluongAssign.clearAll()).toBe(1)
})

test('who leaves with the last day of a period stays its tapper; the next one waits for somebody else', async () => {
  const { store } = await company()
  // 2026-08-31 is the last day of p0 and the day before p1 begins, so exactly one of the two
  // periods is freed.
  expect(await SanluongAssign.retireWorker('CN1', '2026-08-31')).toMatchObject({ freedPhanCao: 1 })
  expect(store.get('cansanluong_phancao/p0')).toMatchObject(held)
  expect(store.get('cansanluong_phancao/p1')).toMatchObject({ trongChoPhan: true })
})
