/*
 * Checks the path from a sheet of cells to a written import and back: reading rows, planning
 * changes, writing them, and undoing them from the logged detail. The helpers line() and panel()
 * build matching rows and records, plan() joins reading with planning, and bring() also writes.
 * Catalogs are shared module lists that are filled before each test and emptied after it, while
 * records live in a backend that each test sets up for itself. Undo is judged by comparing catalog
 * and ledger with their state before the import.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Panel } from '#records/panels'
import { Timestamp } from '#utils/db'
import { newWorkbook, addSheet, readSheets, workbookBytes, type Cell } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { addDays, showDay, today } from '#utils/dates'
import { genMaPhanCao } from './core/panel-code'
import { planImport, oldDayDoubts } from './core/panel-plan'
import { findColumns, readPanelSheet } from './core/panel-sheet'
import { SanluongAssign } from './assign'
import { ALLDOIS, LOS, PCS, refill, TOS, WORKERS } from '#sanluong/page'
import { chosenPanels, panelUnits } from './panel-list'
import { createPanels } from './panels'
import { pastImports, planUndo, prepareImport, readPanels, runImport, runUndo } from './panel-import'

const HEADS = [
  'Đơn vị (*)',
  'Đội (*)',
  'Điểm tiếp nhận',
  'Lô (*)',
  'Phần cạo (*)',
  'Stt phần cạo',
  'Công nhân phụ trách',
  'Mã công nhân',
  'Nhóm phần cạo',
  'Phiên cạo (*)',
  'Ngày hiệu lực (*)',
  'Ngày hết hiệu lực',
  'Diện tích (Ha)',
  'Số cây cạo',
  'Người tạo',
]
/**
 * Days are counted from today, because the plan treats past and future periods differently.
 * Records begin 200 days back and rows take effect in 5 days, so by default a running period is
 * followed by a later one.
 */
const now = today()
const start = addDays(now, -200)
const next = addDays(now, 5)

beforeEach(() => {
  refill(ALLDOIS, [
    { id: 'J', idphongban: 'J', ten_doi: 'Đội Jalvo' },
    { id: 'V', idphongban: 'V', ten_doi: 'Đội Veloa' },
  ])
  refill(TOS, [
    { id: 'J.1', idbophan: 'J.1', idphongban: 'J', ten_to: 'Tổ SX 1_Jalvo' },
    { id: 'J.2', idbophan: 'J.2', idphongban: 'J', ten_to: 'Tổ SX 2_Jalvo' },
  ])
  // JA1 and VA1 are both named "1", so only the team tells them apart when a row gives the name.
  // VA1 has no reception point, which supplies the rows without one.
  refill(LOS, [
    { id: 'JA1', idvc_danhmuc_lo: 'JA1', ten_lo: '1', idphongban: 'J', idbophan: 'J.1' },
    { id: 'JA2_1', idvc_danhmuc_lo: 'JA2_1', ten_lo: '2.1', idphongban: 'J', idbophan: 'J.2' },
    { id: 'VA1', idvc_danhmuc_lo: 'VA1', ten_lo: '1', idphongban: 'V', idbophan: '' },
  ])
  // Codes run from CN0 to CN39, so CN99 is unknown and CN40 is free for a test to add.
  refill(
    WORKERS,
    Array.from({ length: 40 }, (_, n) => ({ id: `CN${n}`, idnhanvien: `CN${n}`, ten_nhanvien: `Công nhân ${n}` })),
  )
  publish({ currentUser: { id: 'tester', name: 'Quản' } })
})
afterEach(() => {
  // PCS is not in this list; the test that fills it empties it itself.
  for (const list of [ALLDOIS, TOS, LOS, WORKERS]) refill(list as unknown[], [])
  publish({ currentUser: undefined })
})

interface Line {
  lo?: string
  ma?: string
  stt?: number
  cn?: string
  nhom?: string
  phien?: string
  ngay?: Cell
  het?: Cell
  dt?: Cell
  doi?: string
}
/** A row of the workbook, for lot JA1 where nothing else is said. */
function line({
  lo = 'JA1',
  stt = 1,
  phien = 'A',
  nhom = 'Phần chính',
  ngay = next,
  dt = 1,
  ...more
}: Line = {}): Cell[] {
  // The code follows the naming rule from lot, group, session and number unless a test gives its
  // own, which is how wrong or older codes get in.
  const code = more.ma ?? genMaPhanCao(lo, nhom === 'Phần phụ', phien, stt)
  const { cn = 'CN1', doi = 'Jalvo', het = '' } = more
  // The 15 cells stand in the order of HEADS, so a change there has to be repeated here.
  return ['', doi, '', lo, code, stt, '', cn, nhom, phien, ngay, het, dt, 100, '']
}

/**
 * The panel's number is read from the last two characters, so JA1_A02 gets 2. The lot stays JA1
 * whatever the code says, unless it is overridden.
 */
const panel = (code: string, more: Partial<Panel> = {}): Panel => ({
  idvc_phancao: code,
  ten_phan: `Phần ${code}`,
  idvc_danhmuc_lo: 'JA1',
  idphongban: 'J',
  idbophan: 'J.1',
  idphiencao: 'A',
  nhom: 'Phần chính',
  stt_phancao: Number(code.slice(-2)),
  idnhanvien: 'CN1',
  ten_congnhan: 'Công nhân 1',
  dien_tich: 1,
  so_cay_cao: 100,
  ngay_hieuluc: start,
  ngay_hethieuluc: null,
  ...more,
})

const points = new Set(['J.1', 'J.2'])
/**
 * Refuses rows with faults, so a mistake in a test's own rows shows up here and not as an odd
 * plan. The catalog is returned too because prepareImport needs it.
 */
async function plan(lines: Cell[][]) {
  const { rows } = readPanelSheet([HEADS, ...lines])
  expect(rows.flatMap(({ idx, errs }) => errs.map((problem) => `${idx}: ${problem}`))).toEqual([])
  const catalog = await readPanels()
  return { plan: planImport(rows, points, { file: rows, periods: catalog.periods }), catalog }
}
/**
 * Returns the panels that were passed over and the detail from which an undo is planned.
 */
async function bring(lines: Cell[][]) {
  const prepared = prepareImport({ ...(await plan(lines)), fileName: 'ke-hoach.xlsx', toNames: 'Điểm tiếp nhận 1' })
  return { passed: await runImport(prepared), detail: prepared.detail }
}

test('headings are found in any wording, and each column once', () => {
  // Several headings share the words "phần cạo" yet land in different columns. The first and last
  // ones, unit and author, are not mapped.
  expect(findColumns(HEADS)).toEqual({
    doi: 1,
    to: 2,
    lo: 3,
    ma: 4,
    stt: 5,
    tencn: 6,
    cn: 7,
    loai: 8,
    phien: 9,
    ngay: 10,
    ngayhet: 11,
    dt: 12,
    socay: 13,
  })
  expect(findColumns(['STT', 'MãLô', 'MãCN', 'Loại (chính/phụ)', 'Tổng'])).toEqual({ stt: 0, lo: 1, cn: 2, loai: 3 })
})

test('rows: lots by code or name, repeats dropped, and every mistake named', () => {
  refill(WORKERS, [...WORKERS, { id: 'CN40', idnhanvien: 'CN40', la_archived: true, archiveReason: 'Gộp vào CN1' }])
  // A title stands above the headings and a total below the rows. Neither becomes a row, and the
  // first panel keeps its place in the sheet as number 3.
  const { rows, ghostDropped } = readPanelSheet([
    ['KẾ HOẠCH CẠO'],
    HEADS,
    line(),
    line(),
    line({ het: addDays(now, -9), cn: 'CN2' }), // its former period
    line({ lo: '1', ma: 'VA1_A01', doi: 'Veloa' }),
    line({ lo: '2.1', ma: 'JA2.1_PB02', nhom: 'PHẦN PHỤ', phien: 'b', stt: 2, ngay: '5/3/2026', dt: '1,5' }),
    line({ stt: 3, ma: 'JA1_A04', cn: 'CN99', ngay: 'mai', lo: 'JA1' }),
    line({ stt: 1, cn: 'CN3' }),
    line({ lo: 'XX' }),
    line({ stt: 5, cn: 'CN40' }),
    ['Tổng cộng'],
  ])
  // One is the exact repeat, the other the former period of the same panel, recognisable by its
  // past end day.
  expect(ghostDropped).toBe(2)
  // The name "1" with team Veloa finds VA1. The third row shows the tolerant reading: JA2.1 in a
  // code fits lot JA2_1, "b" becomes B, "1,5" becomes 1.5 and 5/3/2026 is read day first.
  expect(rows.slice(0, 3)).toMatchObject([
    { idx: 3, loCode: 'JA1', toId: 'J.1', errs: [] },
    { loCode: 'VA1', toNm: '(chưa rõ điểm tiếp nhận)', errs: [] },
    { loCode: 'JA2_1', isPhu: true, phien: 'B', dt: 1.5, ngay: '2026-03-05', errs: [] },
  ])
  // The first of these rows collects three faults at once, so reading does not stop at the first.
  // The code carries number 4 while the row says 3, hence the expected JA1_A03.
  expect(rows.slice(3).map(({ errs }) => errs)).toEqual([
    ['Mã đúng quy tắc là JA1_A03', 'Mã công nhân "CN99" không có trong danh mục', 'Ngày hiệu lực "mai" không đọc được'],
    ['Mã này đã có ở dòng 3 với nội dung khác'],
    ['Lô "XX" không có trong danh mục lô'],
    ['Mã công nhân "CN40" đang ở Thùng rác (Gộp vào CN1)'],
  ])
  expect(() => readPanelSheet([HEADS.filter((head) => head !== 'Mã công nhân')])).toThrow('Mã công nhân')
})

test('each row becomes one kind of change; a row dated back is refused', async () => {
  await withBackend({
    'cansanluong_phancao/same': panel('JA1_A01'),
    'cansanluong_phancao/worker': panel('JA1_A02'),
    'cansanluong_phancao/both': panel('JA1_A03', { idbophan: 'J.2' }),
    'cansanluong_phancao/area': panel('JA1_A04', { dien_tich: 2, ngay_hieuluc: next }),
    'cansanluong_phancao/back': panel('JA1_A05', { ngay_hieuluc: addDays(next, 1) }),
    'cansanluong_phancao/over': panel('JA1_A06', { ngay_hethieuluc: addDays(now, -10) }),
    'cansanluong_phancao/ends': panel('JA1_A07', { ngay_hethieuluc: addDays(next, -1) }),
    'cansanluong_phancao/gone': panel('JA1_A08'),
    'cansanluong_phancao/later': panel('JA1_A09', { ngay_hieuluc: next }),
    'cansanluong_phancao/point': panel('JA7_A01', { idvc_danhmuc_lo: 'JA7' }),
    'cansanluong_phancao/other': panel('VA1_A01', { idvc_danhmuc_lo: 'VA1', idbophan: 'V.1' }),
    // Listed under a lot without a reception point.
    'cansanluong_phancao/moved': panel('VA1_A02'),
    'cansanluong_phancao/trash': panel('JA1_A10', { la_archived: true }),
  })
  const rows = readPanelSheet([
    HEADS,
    line(),
    line({ stt: 2, cn: 'CN2' }),
    line({ stt: 3, cn: 'CN2' }),
    line({ stt: 4 }),
    line({ stt: 5, cn: '' }),
    line({ stt: 6, ngay: addDays(now, -20) }),
    line({ stt: 7 }),
    line({ lo: 'VA1', stt: 2 }),
  ]).rows
  const { periods } = await readPanels()
  // Only the first seven rows are in scope, but the file holds eight. The last one lists VA1_A02,
  // which keeps that panel from being stopped although its record belongs to J.1.
  const { items, errs, Dstop } = planImport(rows.slice(0, 7), points, { file: rows, periods })
  expect(Dstop).toBe(next)
  const told = items.map(({ ma, kind, sameDay, huy }) => [ma, kind, sameDay && 'tại chỗ', huy && 'huỷ'])
  // JA1_A03 changes both point and worker and is told once, as a move. JA1_A04 starts on the very
  // day of its row and is edited in place. JA1_A07 ended the day before its row, so a new period
  // opens without conflict. JA1_A09 is absent and not yet begun, so it is cancelled. The panel of
  // point V.1 and the one in the trash do not appear.
  expect(told.map((words) => words.filter(Boolean).join(' '))).toEqual([
    'JA1_A01 giu',
    'JA1_A02 doicn',
    'JA1_A03 chuyento',
    'JA1_A04 doitt tại chỗ',
    'JA1_A05 doicn',
    'JA1_A06 moi',
    'JA1_A07 moi',
    'JA1_A08 ngung',
    'JA1_A09 ngung huỷ',
    'JA7_A01 ngung',
  ])
  // The first begins a day after its row. The second ended 10 days ago while its row goes back 20,
  // into that former period. Both keep their kind and carry a refusal.
  expect(errs.map(({ ma }) => ma)).toEqual(['JA1_A05', 'JA1_A06'])
  // Handed over since, a panel is nobody else's on the days before.
  const taken = periods.map((one) => (one.id === 'worker' ? { ...one, assignedAt: addDays(next, 1) } : one))
  // The worker was assigned one day after the day in the row, so a change on the earlier day is
  // refused.
  const early = planImport(rows.slice(0, 2), points, { file: rows, periods: taken })
  expect(early.errs.map(({ ma, err }) => [ma, err])).toEqual([
    ['JA1_A02', `Công nhân 1 nhận phần cạo này từ ${showDay(addDays(next, 1))} — không nhập lùi được`],
  ])
  // A file dated back stops what is tapped today, and leaves its history.
  const old = planImport([{ ...rows[0]!, ngay: start }], points, { file: rows.slice(0, 1), periods })
  expect(old.items.find(({ ma }) => ma === 'JA1_A08')).toMatchObject({ D: now, huy: false })
  // Last year's number typed in January would take a year from who tapped the panel.
  const ngay = addDays(now, -150)
  // The day lies 150 days back, inside a period that began 200 days back, and the row names
  // another worker. It raises one doubt, while the unchanged row of the other plan raises none.
  const lastYear = planImport([{ ...rows[1]!, ngay }], points, { file: rows, periods })
  expect([oldDayDoubts(old), oldDayDoubts(lastYear)]).toEqual([[], [expect.stringContaining(showDay(ngay))]])
})

test('a lot whose code was corrected keeps its panels, in the next file too', async () => {
  const running = panel('JA1_A01')
  await withBackend({ 'cansanluong_phancao/a': running })
  // The lot now has code JA9 and lists JA1 as a former one, while the record still carries JA1 in
  // both its code and its lot.
  refill(LOS, [{ id: 'JA9', idvc_danhmuc_lo: 'JA9', maCu: ['JA1'], ten_lo: '9', idphongban: 'J', idbophan: 'J.1' }])
  refill(PCS, [{ ...running, id: 'a' }])
  const { by } = (await plan([line({ lo: 'JA9', ma: 'JA1_A01' }), line({ lo: 'JA9', stt: 2, cn: 'CN2' })])).plan
  // The old code is accepted under the new lot and stays unchanged. The second row is a new panel
  // and takes its code from JA9.
  expect([by.giu, by.moi, by.ngung].map((items) => items.map(({ ma }) => ma))).toEqual([['JA1_A01'], ['JA9_A02'], []])
  const again = { team: 'J', point: 'J.1', lot: 'JA9', kind: 'chinh' as const, ordinal: 1, sessions: ['A'], worker: '' }
  const twice = createPanels({ ...again, from: now, hectares: 1, trees: 100 })
  // By the rule this panel would be JA9_A01, but lot, session and number are those of JA1_A01, so
  // creating it is refused under the old code.
  await expect(twice, 'the same trees once more').rejects.toThrow('"JA1_A01" đã tồn tại')
  publish({ CAN_VIEW_ALL: true })
  panelUnits.set({ lot: 'JA9' })
  expect(chosenPanels(), 'on the list of its lot').toHaveLength(1)
  publish({ CAN_VIEW_ALL: undefined })
  refill(PCS, [])
})

test('a workbook of hundreds of rows is imported and undone, and the catalog is the same, record by record', async () => {
  // Four sessions of 60 numbers each: n = 5 gives session B, number 2. The remainders of n used
  // below mix the cases, so that one panel can meet several at once.
  const codes = Array.from({ length: 240 }, (_, n) => ({ phien: 'ABCD'[n % 4]!, stt: Math.floor(n / 4) + 1, n }))
  const documents: Record<string, object> = {}
  for (const { phien, stt, n } of codes) {
    const code = genMaPhanCao('JA1', false, phien, stt)
    if (n % 6 === 5) continue // new ones
    const own = {
      idphiencao: phien,
      stt_phancao: stt,
      idnhanvien: `CN${n % 40}`,
      ...(n % 5 && { updatedAt: '2026-01-02' }),
    }
    documents[`cansanluong_phancao/${code}-old`] = panel(code, {
      ...own,
      ...(n % 7 === 0 && { ngay_hieuluc: Timestamp.fromDate(new Date(`${start}T00:00:00Z`)) }),
      ...(n % 11 === 0 && { ngay_hieuluc: next }), // corrected in place, or not begun
      ...(n % 13 === 0 && { ngay_hethieuluc: addDays(next, 30), ketThucLyDo: 'ngung', ngung_lydo: 'thanh lý' }),
    })
  }
  // This id is the one a period of JA1_B59 opening on that day receives. The panel is number 233,
  // which has no old record but does have a row, so the import meets a trashed record under its id
  // and the undo has to bring that record back.
  documents[`cansanluong_phancao/JA1_B59__${next}`] = panel('JA1_B59', {
    idnhanvien: 'CN3',
    la_archived: true,
    archiveReason: 'nháp',
  })
  const backend = await withBackend(documents)
  await SanluongAssign.seedCurrent()
  const catalog = () =>
    Object.fromEntries(backend.documents.list('cansanluong_phancao').map(({ path, data }) => [path, data]))
  // Only active lines are compared, since an undo need not leave the closed history of the ledger
  // as it was.
  const ledger = () =>
    backend.documents
      .list<{ phanCaoId: string; idnhanvien: string; trangThai: string }>('cansanluong_phancong')
      .flatMap(({ data }) => (data.trangThai === 'active' ? `${data.phanCaoId} ${data.idnhanvien}` : []))
      .sort()
  const before = [catalog(), ledger()]

  const book = await newWorkbook()
  // Every tenth panel is left out, which leaves 216 rows. Where n is divisible by 3 the worker
  // changes: 3 gets none and 6 gets CN7. Where it is divisible by 8 the area becomes 3.
  const lines = codes.flatMap(({ phien, stt, n }) =>
    n % 10 === 9
      ? []
      : [line({ phien, stt, cn: n % 3 ? `CN${n % 40}` : n % 2 ? '' : `CN${(n + 1) % 40}`, dt: n % 8 ? 1 : 3 })],
  )
  addSheet(book, { name: 'vc_phancao', rows: [HEADS, ...lines] })
  const [sheet] = await readSheets(await workbookBytes(book))
  // The heading row is cut off because plan() puts HEADS in front again.
  const { passed, detail } = await bring((sheet!.rows as Cell[][]).slice(1))
  expect(passed).toEqual([])
  for (const kind of ['moi', 'doicn', 'doitt', 'ngung', 'giu']) expect(detail.summary[kind]).toBeGreaterThan(5)

  // The catalog now says what the file says, and one period of each panel runs.
  const { periods } = await readPanels()
  // A missing end day becomes "9", which sorts after any day written as text from this millennium,
  // so open periods count as running. Those closed on the day before are left out.
  const running = periods.filter((one) => String(one.ngay_hethieuluc ?? '9') > next)
  expect(running).toHaveLength(lines.length)
  // Planning the same file again finds nothing to change, which shows that the import reached what
  // the file describes.
  expect((await plan(lines)).plan.by.giu).toHaveLength(lines.length)
  const want = running
    .filter(({ idnhanvien }) => idnhanvien)
    .map((one) => `${one.idvc_phancao} ${one.idnhanvien}`)
    .sort()
  expect(ledger()).toEqual(want)

  expect(await pastImports()).toMatchObject([{ importId: detail.importId, undone: false }])
  expect((await pastImports())[0]).not.toHaveProperty('loi')
  const undo = await planUndo(detail)
  expect(undo.skip).toEqual([])
  await runUndo(detail, undo)
  expect([catalog(), ledger()]).toEqual(before)
  expect((await pastImports())[0]).toMatchObject({ undone: true })
  // A second undo finds no records left to put back, so repeating it changes none.
  expect((await planUndo(detail)).steps).toEqual([])
})

test('two imports are undone one after the other; what was changed since stays, with nobody beside it', async () => {
  const backend = await withBackend({
    'cansanluong_phancao/a': panel('JA1_A01'),
    'cansanluong_phancao/b': panel('JA1_A02', { idnhanvien: 'CN2' }),
  })
  const get = (id: string) => backend.documents.get<Panel>(`cansanluong_phancao/${id}`)
  await SanluongAssign.seedCurrent()
  const before = [get('a'), get('b')]
  const both = (one: string, two: string, ngay: string) => [line({ cn: one, ngay }), line({ stt: 2, cn: two, ngay })]
  const first = await bring(both('CN5', 'CN6', next))
  const second = await bring(both('CN7', 'CN8', addDays(next, 1)))
  // The periods the first import opened have been closed by the second, so nothing of it can be
  // taken back until the second is undone.
  expect((await planUndo(first.detail)).steps).toEqual([]) // the second one rests on it
  await runUndo(second.detail, await planUndo(second.detail))

  // The far-off updatedAt makes the edit later than the import whenever the test runs.
  backend.documents.update(`cansanluong_phancao/JA1_A02__${next}`, { so_cay_cao: 90, updatedAt: '2099-01-01' })
  const undo = await planUndo(first.detail)
  // The edited period is kept, and so is the record it replaced: reopening 'b' would put two
  // running periods on one panel.
  expect(new Set(undo.skip)).toEqual(new Set(['b', `JA1_A02__${next}`]))
  // Two operations concern JA1_A01 alone: its new period is deleted and the old one reopened. The
  // ledger follows with one line removed and one reopened.
  expect(await runUndo(first.detail, undo)).toMatchObject({ ops: 2, ledger: { removed: 1, reopened: 1 } })
  expect(get('a')).toEqual(before[0])
  expect(get('b')).toMatchObject({ ngay_hethieuluc: addDays(next, -1) })
  const held = backend.documents.list('cansanluong_phancong', { where: [['trangThai', '==', 'active']] })
  // CN1 is back on the first panel, while CN6 keeps the second through the edited period.
  expect(new Set(held.map(({ data }) => data.idnhanvien))).toEqual(new Set(['CN1', 'CN6']))
})

test('an import that breaks off can be undone, and passes over what somebody changes meanwhile', async () => {
  const lines = Array.from({ length: 60 }, (_, n) => line({ stt: n + 1, cn: 'CN2' }))
  const backend = await withBackend({ 'cansanluong_phancao/a': panel('JA1_A01') })
  const prepared = prepareImport({ ...(await plan(lines)), fileName: 'f', toNames: '' })
  // Changed after the import was prepared, so the record no longer matches what the prepared step
  // expects.
  backend.documents.update('cansanluong_phancao/a', { so_cay_cao: 7 })
  // The callback throws as soon as some progress is reported, which breaks the import off after
  // part of it was written.
  const broken = runImport(prepared, (done) => {
    if (done) throw new Error('mất mạng')
  })
  await expect(broken).rejects.toThrow('mất mạng')
  const [past] = await pastImports()
  expect(past).toMatchObject({ loi: 'mất mạng' })
  // The record 'a' and 49 new ones; the rest of the 60 rows were not written.
  expect(backend.documents.list('cansanluong_phancao')).toHaveLength(50)
  // The entry in the log is enough to undo from, even though the import did not finish. Only 'a'
  // remains afterwards.
  await runUndo(past!, await planUndo(past!))
  expect(backend.documents.list('cansanluong_phancao')).toHaveLength(1)
})
