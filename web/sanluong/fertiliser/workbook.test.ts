/*
 * Checks the way of a workbook from the template through reading to the comparison with what is
 * stored, and the merging of its configuration. The first test makes a real Excel file from a year
 * in a test backend and reads it back; the others hand sheets or rows straight to the functions.
 * `programme` is shared by the tests, so it has to be loaded before a template is made, and
 * whoever changes it puts it back.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { type DiaryRow, FERTILISER_HISTORY, FERTILISER_PLANS, type LotPlan, type YearConfig } from '#records/fertiliser'
import { addSheet, newWorkbook, readSheets, workbookBytes } from '#utils/papers/excel'
import { emptyConfig } from './config'
import { loadYear, programme } from './programme'
import { COLUMNS, docWorkbook, giuCfg, SHEETS, soSanhBoSung } from './workbook'
import { readDeleted, importChoices } from './workbook-import'
import { templateSheets } from './workbook-template'

const plan = { nam: 2026, loCode: 'VA1.2010', loKey: 'VA1.2010', doi: 'VA', vc: 'KD', cocau: 'VC', dt: 4.31 }
/**
 * The headings as the template writes them, in the order that `line` follows below.
 */
const heads = Object.values(COLUMNS.diary).map(([name]) => name)
const sent = 46_023.5 // 1 January 2026, noon

/**
 * Takes the sheets of the template, puts the given rows into the diary, and sends all through the
 * bytes of an Excel file and back. The catalog is empty, which turns off the check for unknown
 * lots.
 */
async function workbook(diary: unknown[][]) {
  const book = await newWorkbook()
  for (const sheet of templateSheets())
    addSheet(book, sheet.name === SHEETS.diary ? { ...sheet, rows: [heads, ...diary] as never } : sheet)
  return docWorkbook(await readSheets(await workbookBytes(book)), new Map())
}

// The deleted id is the one docWorkbook builds for the VA3 line: year, lot, day and application.
// It stands there as plain text, not as a list, which readDeleted has to cope with as well.
test('the year as a workbook and back: nothing new but the applications that a form brought, and these once', async () => {
  await withBackend({
    [`${FERTILISER_PLANS}/2026__VA1.2010`]: { ...plan, cd1: [1, 0, -2, 0], namTrong: '2010' },
    [`${FERTILISER_HISTORY}/a`]: { nam: 2026, xoaNkId: 'form__2026__VA3__2026-05-03_1' },
    'sanluong_bonphan_cfg/2026': {
      ...emptyConfig(2026),
      dinhLuong: [{ vc: 'KD', cocau: 'VC', namTrong: '', l1: [70, 0, 0, 0], l2: [0, 0, 0, 5] }],
      phanBo: { VA: { cogioi: [1, 2, 3, 4] } },
      tronKH: { 'VA|VC': [50, 0, 0, 0] },
    },
  })
  // templateSheets reads `programme`, so without this the workbook would have no year.
  await loadYear(2026, true)
  const line = (lot: string, day: unknown, bags: unknown, at: unknown = '') => [
    at,
    'An',
    lot,
    day,
    1,
    bags,
    '',
    '',
    '',
    2,
  ]
  // Three ways to write 3 May 2026: as text with the day first, as the Excel number 46,145 and as
  // an ISO day. The two VA2 lines differ only in their bags and must both count. VA4 lies in
  // another year and VA5 has no number for its bags: these are the two skipped rows.
  const rows = [
    line('VA1.2010', '3/5/2026', 6, sent),
    line('VA2', 46_145, 6),
    line('VA2', 46_145, 7),
    line('VA3', '2026-05-03', 6),
    line('VA4', '2025-05-03', 6),
    line('VA5', '2026-05-03', 'x'),
  ]
  const read = await workbook(rows)
  expect(read.cfg).toMatchObject({
    dinhLuong: programme.cfg!.dinhLuong,
    phanBo: { VA: { cogioi: [1, 2, 3, 4] } },
    tronKH: { 'VA|VC': [50, 0, 0, 0] },
  })
  expect(read.boQua).toHaveLength(2)
  // VA3 is held back as deleted; the other three are new, and the stored plan equals the one read
  // back.
  const first = soSanhBoSung(read, programme.plans, programme.diary, await readDeleted(2026))
  expect(first).toMatchObject({ nkDaXoa: 1, nkDaCo: 0, loMoi: [], loKhac: [] })
  expect(first.nkMoi.map(({ loKey, ngay }) => [loKey, ngay])).toEqual([
    ['VA1.2010', '2026-05-03'],
    ['VA2', '2026-05-03'],
    ['VA2', '2026-05-03'],
  ])
  // Sorted anew, and one corrected: still the same lines, and the corrected one is named.
  const again = await workbook([rows[2]!, rows[1]!, line('VA1.2010', '4/5/2026', 9, sent)])
  // The rows just found play the part of the stored diary. VA2 with 7 bags now comes first and so
  // gets the id that the line with 6 had, but its content is found under the other id, so nothing
  // differs. VA1.2010 keeps its id through the time it was sent, and its new day and bags show as
  // a difference.
  expect(soSanhBoSung(again, programme.plans, first.nkMoi)).toMatchObject({
    nkMoi: [],
    nkDaCo: 3,
    nkKhac: [{ r: { loKey: 'VA1.2010', ngay: '2026-05-04' }, app: { ngay: '2026-05-03' } }],
  })
  // Nothing but its day tells which line it was: with another one it is no second application.
  const typed = soSanhBoSung(await workbook([line('VA6', '2026-05-07', 3)]), [], []).nkMoi
  // Without a sending time the day is part of the id, so this line has a new one. Lot, bags and
  // area still match the stored row, and that makes it a correction.
  expect(soSanhBoSung(await workbook([line('VA6', '2026-05-05', 3)]), [], typed)).toMatchObject({
    nkMoi: [],
    nkKhac: [{ r: { ngay: '2026-05-05' }, app: { ngay: '2026-05-07' } }],
  })
})

test('a workbook with mistakes: each row is told, and no table with one takes the place of what is stored', () => {
  // The first lot is right, with a decimal comma. 'va-1' is the same lot again, VA2 leaves out
  // more hectares than it has, and VA3 has a letter among its counts.
  const lots = [
    ['Mã lô', 'Vườn cây', 'Diện tích (ha)', 'DT không bón (ha)', 'Thêm/bớt lần 1 (bao U/L/K/H)'],
    ['VA1', 'KD', '3,5', '', '1/0/-1/0'],
    ['va-1', 'KD', 4],
    ['VA2', 'KD', 4, 5],
    ['VA3', 'KD', 4, '', '1/o/0/0'],
  ]
  // Half bags are refused, and so is a line with no bags at all.
  const applied = [
    ['Mã lô', 'Ngày bón', 'U (bao)'],
    ['VA1', '2026-05-03', 2.5],
    ['VA1', '2026-05-03', ''],
  ]
  // The letter O in '6O' spoils the whole table, so the good row with 70 is not taken either.
  const doses = [
    ['Vườn cây', 'Cơ cấu', 'L1 U (kg/ha)'],
    ['KD', 'VC', 70],
    ['KD', 'VC+HCVS', '6O'],
  ]
  const sheets = [
    { name: SHEETS.chung, rows: [['Năm', 2026]] },
    { name: SHEETS.plans, rows: lots },
    { name: SHEETS.diary, rows: applied },
    { name: SHEETS.doses, rows: doses },
    { name: SHEETS.allocation, rows: [['Đơn vị'], ['VA']] },
  ]
  const { plans, nk, cfg, boQua } = docWorkbook(sheets as never, new Map())
  expect([plans.map(({ loKey, dt, cd1 }) => [loKey, dt, cd1]), nk, cfg]).toEqual([
    [['VA1', 3.5, [1, 0, -1, 0]]],
    [],
    {},
  ])
  // Three lots, two diary rows, one row of doses, and the allocation sheet, which lacks a needed
  // column.
  expect(boQua).toHaveLength(7)
})

test('a lot that the catalogue does not know, and ten times its area, stay out; a lot is found by its former code', () => {
  // With a catalog given, unknown codes are refused: VAI, with a letter for the digit, is not VA1.
  // The renamed lot is entered under its former key as well as its present one.
  const lots = new Map([['VA1', { idvc_danhmuc_lo: 'VA1', dienTich: 4 }]])
  const renamed = { idvc_danhmuc_lo: 'VA3', maCu: ['VA2'], dienTich: 4 }
  for (const key of ['VA2', 'VA3']) lots.set(key, renamed)
  // In turn: 40 ha on a lot of 4, skipped; 80 bags on 4 ha, taken but doubted; an unknown lot,
  // skipped; the former code, taken as VA3; application 12, skipped.
  const applied = [
    ['Mã lô', 'Ngày bón', 'U (bao)', 'DT đã bón (ha)', 'Lần bón'],
    ['VA1', '2026-05-03', 8, 40],
    ['VA1', '2026-05-04', 80, 4, 'Lần 2'],
    ['VAI', '2026-05-03', 8, 4],
    ['VA2', '2026-05-03', 8, 4],
    ['VA2', '2026-05-03', 8, 4, 12],
  ]
  const sheets = [
    { name: SHEETS.chung, rows: [['Năm', 2026]] },
    { name: SHEETS.plans, rows: [['Mã lô'], ['VAI'], ['VA2']] },
    { name: SHEETS.diary, rows: applied },
  ]
  const { plans, nk, boQua, nghi } = docWorkbook(sheets as never, lots)
  expect([plans, nk].map((rows) => rows.map(({ loKey }) => loKey))).toEqual([['VA3'], ['VA1', 'VA3']])
  // The fourth skipped row is VAI among the plans. "Lần 2" is read as 2, and an empty application
  // as 1.
  expect([boQua.length, nghi.length, nk.map(({ lan }) => lan)]).toEqual([4, 1, [2, 1]])
})

test('what a team wrote itself is not added once more; plans that differ stay as they are', () => {
  const row = { id: 'f', loKey: 'A', ngay: '2026-05-03', lan: 1, bao: [1, 0, 0, 0] } as unknown as DiaryRow
  // Another id and a shorter list of bags, yet the same application: [1] and [1, 0, 0, 0] compare
  // as equal.
  const own = { ...row, id: 'app', bao: [1] }
  const stored = { ...plan, id: 'p' } as LotPlan
  // Neither plan has a cocauKH, so the comparison fills it from `cocau`, and one change is told
  // for both fields.
  const found = soSanhBoSung({ nk: [row], plans: [{ ...stored, cocau: 'VC+HCVS' }] }, [stored], [own])
  expect([found.nkTrung.length, found.nkMoi.length, found.loKhac[0]!.thay.map(({ k }) => k)]).toEqual([
    1,
    0,
    ['cocau', 'cocauKH'],
  ])
  // A plan missing here but deleted before is counted and not offered as new.
  const gone = { nk: new Set<string>(), kh: new Set(['p']) }
  expect(soSanhBoSung({ nk: [], plans: [stored] }, [], [], gone)).toMatchObject({ loDaXoa: 1, loMoi: [] })
})

test('the configuration of a file: decisions made here stay, and so does what the file does not have', () => {
  const app: YearConfig = {
    ...emptyConfig(2026),
    duyet: { VA: { KD: 80 } },
    donGia: [1, 1, 1, 1],
    dinhLuong: [{ vc: 'KD', cocau: 'VC', l1: [], l2: [] }],
    moiThau: { a: 1, ktcb: { x: 'app' } },
  }
  // An empty donGia counts as missing, and dinhLuong is not there at all: both stay as stored.
  // Within moiThau only `y`, which the app does not have, comes from the file.
  const file = { duyet: { VA: { KD: 10 } }, donGia: [], moiThau: { a: 2, ktcb: { x: 'file', y: 'file' } } }
  expect(giuCfg(app, file)).toMatchObject({
    duyet: { VA: { KD: 80 } },
    donGia: [1, 1, 1, 1],
    dinhLuong: app.dinhLuong,
    moiThau: { a: 1, ktcb: { x: 'app', y: 'file' } },
  })
  // An empty dinhLuong that the file does name replaces the stored one, unlike an empty donGia.
  expect(giuCfg(app, { donGia: [2, 2, 2, 2], dinhLuong: [] })).toMatchObject({ donGia: [2, 2, 2, 2], dinhLuong: [] })
})

test('a workbook with the lots of a new year leaves the doses that were entered for it', () => {
  const before = programme.cfg
  // Nothing new in diary or plans, so only the stored configuration decides.
  const config = (cfg: YearConfig | null) => {
    programme.cfg = cfg
    return importChoices({ nkMoi: [], loMoi: [] }, { cfg: { donGia: [1, 1, 1, 1] } }, true).cfg
  }
  // Even an empty configuration counts as entered; only a year with none at all takes that of the
  // file unasked.
  expect([config(null), config(emptyConfig(2027))]).toEqual([true, false])
  // Other tests read the same object.
  programme.cfg = before
})
