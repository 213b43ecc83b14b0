/*
 * Builds small workbooks in memory, turns them into bytes and reads those back, so that writing
 * and reading are checked against each other without a file on disk. Tests of reading pass raw
 * cells through readSheets, which settles errors, dates and merges, before readTable looks for
 * headings in the rows. The list export is caught at saveFile by a spy, and the caught bytes are
 * read in the same way. Rows and lines in the expectations are counted as Excel shows them
 * wherever people are told a number, while array places count from 0.
 */
import { unzipSync, zipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import { ExportService } from './export-service'
import {
  freeSheetName,
  newWorkbook,
  addSheet,
  isFailed,
  isTotal,
  readSheets,
  readTable,
  sheetWith,
  workbookBytes,
} from './excel'
import * as files from './save-file'
import { dayOf, timeOf } from '#utils/dates'

test('a sheet that was written is read again: numbers, accents, Vietnam’s clock, rows below any title', async () => {
  const book = await newWorkbook()
  const weighed = new Date('2026-02-13T18:30:00Z') // 01:30 on the 14th in Vietnam
  const rows = [
    ['Danh mục lô'],
    [],
    ['STT', 'Diện tích (ha)', 'Mã lô', 'Ngày'],
    [1, 12.5, '=A1', weighed],
    [],
    ['', '', '007', '05/03/2026'],
  ]
  addSheet(book, { name: 'Lô 1/2026', rows })
  addSheet(book, { name: 'lô 1-2026', rows: [{ a: 1 }, { a: 2, b: 'x' }] })
  const sheets = await readSheets((await book.xlsx.writeBuffer()) as ArrayBuffer)
  // A slash becomes a hyphen, and names that differ only in case collide, so the second sheet gets
  // a number.
  expect(sheets.map(({ name }) => name)).toEqual(['Lô 1-2026', 'lô 1-2026 (2)'])
  expect(sheets[1]!.rows).toEqual([
    ['a', 'b'],
    [1, ''],
    [2, 'x'],
  ])

  const names = { lot: ['Mã lô'], area: ['dien tich'], day: ['Ngày'], year: ['Năm trồng'] }
  // Without a third argument every key is needed; no heading fits "Năm trồng", so there is no
  // table. With only lot and area needed, year comes back as ''.
  expect(readTable(sheets[0]!.rows, names)).toBeUndefined()
  const table = readTable(sheets[0]!.rows, names, ['lot', 'area'])!
  expect(table.records).toMatchObject([
    { line: 4, lot: '=A1', area: 12.5, year: '' },
    { line: 6, lot: '007', area: '', day: 46_086 }, // no text: people sort by it
  ])
  const day = table.records[0]!.day as number
  // 18:30 UTC is moved on by 7 hours before it is written, which gives 01:30 of the next day.
  expect([dayOf(day), timeOf(day)]).toEqual(['2026-02-14', '01:30'])
})

test('nothing is written that makes Excel call the file damaged', async () => {
  const book = await newWorkbook()
  addSheet(book, { name: 'History', rows: [['a', 0 / 0, 1 / 0, 'x'.repeat(32_768)]] })
  const { name, rows } = (await readSheets((await book.xlsx.writeBuffer()) as ArrayBuffer))[0]!
  // "History" counts as taken from the start. NaN and Infinity are stored as empty cells, and the
  // long text is cut to 32,766 letters plus "…", which makes 32,767.
  expect([name, ...rows[0]!.map((cell) => String(cell).length)]).toEqual(['History (2)', 1, 0, 0, 32_767])
})

test('a table that begins in B3 keeps the numbers of its rows', async () => {
  const book = await newWorkbook()
  book.addWorksheet('T12').getCell('B3').value = 'Mã lô'
  const [sheet] = await readSheets((await book.xlsx.writeBuffer()) as ArrayBuffer)
  // The rows start at row 1 but at the first filled column, so B3 is found at rows[2][0], and left
  // = 1 tells of the skipped column A.
  expect([sheet!.left, sheet!.rows.length, sheet!.rows[2]]).toEqual([1, 3, ['Mã lô']])
})

test('a formula without a result is no empty cell; days of a file that counts from 1904 are those that people see', async () => {
  const book = await newWorkbook()
  book.properties.date1904 = true
  const sheet = book.addWorksheet('T12')
  sheet.addRow([
    { formula: 'NA()', result: { error: '#N/A' } },
    { formula: 'B4+B5' },
    { formula: 'IF(A1,1,"")', result: '' },
  ])
  sheet.addRow(['#1', new Date('2026-03-04'), 5000])
  const lost = { formula: 'NA()', result: { error: '#N/A' } }
  sheet.addRows([
    [7, lost, lost], // drawn down below the table
    [new Date('2026-03-05'), lost],
  ])
  const [read] = await readSheets((await book.xlsx.writeBuffer()) as ArrayBuffer)
  // A row is emptied when a plain running number is followed by nothing but errors. The 7 fits
  // that; the serial number of a day lies between 30,000 and 60,000, so maybeDay keeps the last
  // row.
  expect(read!.rows.slice(2).map((row) => row.some(Boolean))).toEqual([false, true])
  const [first = [], [code, day, amount] = []] = read!.rows
  expect(first.map(isFailed)).toEqual([true, true, false])
  expect(['7,9087E+10', '1E5', '#1'].map(isFailed)).toEqual([true, false, false])
  // Serial numbers counted from 1904 are 1462 too small. Only cells with a date format are
  // shifted, so the 5000 stays as it is.
  expect([isFailed(code), dayOf(day as number), amount]).toEqual([false, '2026-03-04', 5000])
})

test('a heading in two lines, and what is merged beside several rows, is read as people see it', async () => {
  const book = await newWorkbook()
  const rows = [
    ['Mã lô', 'Diện tích (ha)', '', 'Dự án', 'Bàn giao', 'Từ ngày'],
    ['', 'DT 2024', 'DT 2026', '', '', ''],
    [1, 2, 3, 4, 5, 6],
    ['VA1', 9, '12,5', 'KCN', 2032, new Date('2027-01-04T17:00:00Z')],
    ['', 9, 3, 'Đường', '', ''],
    ['', '', '', '', '', ''],
    ['Mã lô', 'DT 2024', 'DT 2026', 'Dự án', 'Bàn giao', 'Từ ngày'], // of the next page
  ]
  const beside = [1, 4, 5, 6].flatMap((column) => [[1, column, 2, column] as const, [4, column, 6, column] as const])
  // Column 4 is left unmerged in the body because its rows hold different texts; the added merge
  // puts one area of 9 beside rows 4 and 5.
  const merges = [...beside.filter(([row, column]) => row === 1 || column !== 4), [4, 2, 5, 2] as const]
  addSheet(book, { name: 'Lộ trình', rows, merges: merges.map((merge) => [...merge]) })
  addSheet(book, { name: 'Năm ngoái', rows }).state = 'hidden'
  // The hidden sheet now stands first in the file, so the visible one can only come first if
  // readSheets sorts it there.
  book.worksheets.reverse().forEach((one, at) => Object.assign(one, { orderNo: at }))
  book.getWorksheet('Lộ trình')!.getRow(5).hidden = true
  const [sheet] = await readSheets((await book.xlsx.writeBuffer()) as ArrayBuffer, { merged: true })
  expect(sheet).toMatchObject({ name: 'Lộ trình', hidden: [5] })
  const cover = { name: 'Bìa', rows: [['Mã lô và dự án']] }
  // The cover has both words, but in one cell; sheetWith wants each word in a column of its own.
  expect(sheetWith([cover, sheet!], 'mã lô', 'dự án')).toBe(sheet)
  // The 1 under the heading "1" equals it, yet a heading without letters never makes the row below
  // a repeated heading.
  const days = [['Tên', '1', '2'], ['An', 1, 2]] // prettier-ignore
  expect(readTable(days, { name: ['Tên'] })!.records).toHaveLength(1)
  const names = {
    lot: ['Mã lô'],
    area: ['DT 2026', 'Diện tích'],
    old: ['DT 2024'],
    year: ['Bàn giao'],
    from: ['Từ ngày'],
  }
  const from = 46392
  // Row 2 wins as heading because it also has "DT 2024": five keys against four. The row 1 to 6
  // below it, the empty row and the repeated headings give no records. The year 2032 lies between
  // 1900 and 2100, so it is filled down, unlike the 9.
  expect(readTable(sheet!.rows, names, ['lot', 'area'])!.records).toEqual([
    { line: 4, lot: 'VA1', area: '12,5', old: 9, year: 2032, from },
    { line: 5, lot: 'VA1', area: 3, old: '', year: 2032, from }, // the merged 9 ha count once
  ])
})

test('sums are told from names that begin alike', () => {
  const sums = ['Tổng cộng', 'TỔNG CỘNG:'.normalize('NFD'), 'Cộng (1 + 2)', 'II. Tổng', 'tong cong', 'Tổng đội 3']
  expect(sums.filter((text) => !isTotal(text))).toEqual([])
  // Accents decide: "Tống" and "Công" are other words than "Tổng" and "Cộng", and neither "đài"
  // nor "hòa" is a word that may follow in a sum.
  expect(['Tống Văn An', 'Công tơ điện', 'Tổng đài', 'Cộng hòa', '', 5].filter(isTotal)).toEqual([])
})

test('texts of a .csv stay as they stand there', async () => {
  // With and without the mark of its encoding.
  for (const mark of ['\ufeff', '']) {
    const [sheet] = await readSheets(new TextEncoder().encode(`${mark}Đội;DRC;Ngày\nA;"22,5";05/01/2026`))
    expect(sheet!.rows).toEqual([
      ['Đội', 'DRC', 'Ngày'],
      ['A', '22,5', '05/01/2026'],
    ])
  }
  // "Thị" as older programs on Vietnamese devices save it, and on others.
  const [old] = await readSheets(new Uint8Array([0x54, 0x68, 0x69, 0xf2, 0x3b, 0xd0]))
  // These bytes are not valid UTF-8, so strict decoding throws and windows-1258 is tried. It
  // yields the dot below as a separate character, which NFC joins to its letter.
  expect(old!.rows).toEqual([['Thị', 'Đ']])
  // A "?" between two letters betrays lost accents. Web addresses are taken out first, so only
  // "Nguy?n" counts here.
  await expect(readSheets(new TextEncoder().encode('Tên;Web\nNguy?n;https://a.vn/b?c=1'))).rejects.toThrow('mất dấu')
})

test('of a file that cannot be read people hear what to do', async () => {
  const book = await newWorkbook()
  addSheet(book, { name: 'T12', rows: [['Mã lô']] })
  // The workbook still names its sheet, but the part with the cells is gone.
  const { 'xl/worksheets/sheet1.xml': _, ...others } = unzipSync(await workbookBytes(book))
  await expect(readSheets(zipSync(others))).rejects.toThrow('lưu lại dạng .xlsx')
  await expect(readSheets(zipSync({}))).rejects.toThrow('lưu lại dạng .xlsx')
})

test('sheet names stay within 31 characters and differ without regard to case', () => {
  const long = 'x'.repeat(40)
  expect(freeSheetName(long, [])).toHaveLength(31)
  // The ending " (2)" takes 4 of the 31 characters, so 27 remain for the name.
  expect(freeSheetName(long, [long.slice(0, 31).toUpperCase()])).toBe(`${'x'.repeat(27)} (2)`)
})

test('a list is exported by its columns, with a title over them, and says what happened', async () => {
  const save = vi.spyOn(files, 'saveFile').mockImplementation(() => {})
  const toasts: string[] = []
  vi.stubGlobal('showToast', (message: string, type: string) => toasts.push(`${type}: ${message}`))
  vi.setSystemTime('2026-03-01T18:30:00Z')
  const columns = [
    { key: 'code', header: 'Số phiếu' },
    {
      key: 'test.drc',
      header: 'DRC',
      // P2 has no test, so drc is undefined and is handed on as it is, which leaves an empty cell
      // instead of "P2: undefined".
      format: (drc: number | undefined, row: { code: string }) => drc && `${row.code}: ${drc}`,
    },
  ]
  const data = [{ code: 'P1', test: { drc: 31.5 } }, { code: 'P2' }]
  await ExportService.toExcel({ data, columns, fileName: 'Phieu', title: 'Phiếu cân' })
  await ExportService.toExcel({ data: [], columns })
  vi.useRealTimers()
  expect(toasts).toEqual(['success: Đã xuất 2 dòng → Phieu_2026-03-01.xlsx', 'warning: Không có dữ liệu để xuất'])
  const [sheet] = await readSheets(save.mock.calls[0]![1] as ArrayBuffer)
  expect(sheet!.rows).toEqual([['Phiếu cân', ''], [], ['Số phiếu', 'DRC'], ['P1', 'P1: 31.5'], ['P2', '']])
  // On paper no column is left out, or lies on a page of its own.
  await ExportService.toExcel({ data, columns: Array.from({ length: 20 }, () => columns[0]!) })
  const printed = await Promise.all(
    [0, 1].map(async (nth) => {
      // The export without data saved nothing, so call 1 of the spy is the one with 20 columns.
      const book = await newWorkbook()
      await book.xlsx.load(save.mock.calls[nth]![1] as ArrayBuffer)
      const { fitToPage, fitToWidth, fitToHeight, orientation } = book.worksheets[0]!.pageSetup
      return [fitToPage, fitToWidth, fitToHeight, orientation]
    }),
  )
  // Sheets turn to landscape when their column widths add up to more than 120 characters. A height
  // of 0 lets the rows run over as many pages as they need.
  expect(printed).toEqual([
    [true, 1, 0, 'portrait'],
    [true, 1, 0, 'landscape'],
  ])
})
