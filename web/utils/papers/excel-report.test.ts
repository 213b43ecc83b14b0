import { strFromU8, unzipSync } from 'fflate'
import { beforeEach, expect, test, vi } from 'vitest'
import { newWorkbook, readSheets, workbookBytes } from './excel'
import { BaoCaoExcel, pageBreaks, letterWidth, wrappedLines, type ReportSheet } from './excel-report'
import * as files from './save-file'

let saved: Record<string, Uint8Array> = {}
beforeEach(() => {
  saved = {}
  vi.spyOn(files, 'saveFile').mockImplementation((_, bytes) => {
    saved = unzipSync(bytes as Uint8Array)
  })
})
const part = (name: string) => strFromU8(saved[`xl/${name}.xml`]!)

test('characters and wrapped lines', () => {
  expect(Array.from('ĐđấMi·', letterWidth)).toEqual([1.35, 1, 1, 1.7, 0.6, 0.6])
  expect(wrappedLines('', 10)).toBe(1)
  expect(wrappedLines('a\nb\nc', 10)).toBe(3)
  expect(wrappedLines('aaaa aaaa aaaa', 10)).toBe(2) // room for 10.9: the third word does not fit
  expect(wrappedLines('a'.repeat(33), 10)).toBe(4)
})

test('pages end before the row that no longer fits, and the signatures take the last rows along', async () => {
  const pages = async (rows: number, closing: number, wide = false) => {
    const ws = (await newWorkbook()).addWorksheet('x')
    ws.getColumn(1).width = wide ? 190 : 90 // scaled to 74 % and 100 %
    const than = 5
    const het = than + rows + closing
    for (let row = 1; row <= het; row++) ws.getRow(row).height = 14
    return pageBreaks(ws, { than, khoi: than + rows, het, tieuDe: [3, 4], ngang: wide })
  }
  // A row of 14 points is drawn as 14.25; a standing page has room for 49 of them, two of which are headings later on.
  expect(await pages(44, 0)).toEqual([])
  expect(await pages(45, 0)).toEqual([49])
  expect(await pages(45 + 47, 0)).toEqual([49, 96])
  expect(await pages(40, 6)).toEqual([42])
  expect(await pages(2, 46)).toEqual([6])
  expect(await pages(45, 47)).toEqual([49, 50])
  expect(await pages(60, 0, true)).toEqual([44])
})

const sheet: ReportSheet = {
  sheet: "Đội Ea H'Leo 1/2026",
  huong: 'ngang',
  tieuDe: 'BÁO CÁO',
  cot: [
    { ten: 'STT', rong: 5, kieu: 'stt' },
    { ten: 'Đội', rong: 20, kieu: 'chu' },
    { ten: 'Tươi', nhom: 'MỦ NƯỚC', rong: 9, kieu: 'so' },
    { ten: 'Khô', nhom: 'MỦ NƯỚC', rong: 9, kieu: 'so1' },
    { ten: 'Ghi chú', rong: 10, kieu: 'chu', xuong: true },
  ],
  dong: [
    { cong: 'Khu Bắc' },
    ...Array.from({ length: 60 }, (_, at) => [at + 1, 'Bến Cát', 1000.4, NaN, at ? '' : 'Nghỉ cạo vì mưa lớn']),
  ],
  tong: { nhan: 'TỔNG CỘNG', gia: [null, null, 60_024, 0] },
}

test('a workbook prints on A4: one page wide, headings repeated, breaks set, in the order that Excel asks for', async () => {
  const made = await BaoCaoExcel.xuatNhieu({
    tenTep: 'a.xlsx',
    trang: [sheet, { ...sheet, sheet: "đội ea h'leo 1-2026" }],
  })
  const rows = made!.wb.worksheets[0]!
  const breaks = made!.trang[0]!.rowBreaks
  expect(breaks.length).toBeGreaterThan(0)
  const xml = part('worksheets/sheet1')
  expect(xml).toMatch(/<worksheet[^>]*><sheetPr><pageSetUpPr fitToPage="1"\/>/)
  expect(xml).toMatch(
    /<pageMargins[^>]*\/><pageSetup paperSize="9" orientation="landscape"[^>]* fitToWidth="1" fitToHeight="0"\/><rowBreaks/,
  )
  expect(xml).toContain(
    `<rowBreaks count="${breaks.length}" manualBreakCount="${breaks.length}"><brk id="${breaks[0]}"`,
  )
  expect(xml).not.toContain('NaN')
  const names = [...part('workbook').matchAll(/Print_Titles" localSheetId="(\d)">([^<]*)</g)]
  expect(names.map(([, at, name]) => `${at} ${name!.replace(/&apos;/g, "'")}`)).toEqual([
    "0 'Đội Ea H''Leo 1-2026'!$6:$7",
    "1 'đội ea h''leo 1-2026 (2)'!$6:$7",
  ])

  const merged = (cell: string) => rows.getCell(cell).master.address
  expect(['A7', 'D6', 'E8', 'B69', 'C69'].map(merged)).toEqual(['A6', 'C6', 'A8', 'A69', 'C69'])
  expect(['A9', 'C9', 'D9'].map((cell) => rows.getCell(cell).value)).toEqual([1, 1000.4, null])
  expect([rows.getRow(9).height, rows.getRow(10).height, rows.getRow(69).height]).toEqual([27, 14, 20])
  expect(rows.getCell('C69')).toMatchObject({ value: 60_024, numFmt: '#,##0', font: { bold: true, size: 11.5 } })
})

test('days of a report can be sorted and subtracted, and look as on paper', async () => {
  const made = await BaoCaoExcel.xuatNhieu({
    tenTep: 'a.xlsx',
    trang: [
      {
        ...sheet,
        cot: [
          { ten: 'Ngày', kieu: 'ma' },
          { ten: 'Hạn', kieu: 'chu', xuong: true },
        ],
        dong: [
          ['05/01/2026', new Date('2026-12-31T17:30:00Z')],
          ['31/02/2026', 'Hiện tại'],
        ],
        tong: undefined,
      },
    ],
  })
  const [read] = await readSheets(await workbookBytes(made!.wb))
  const rows = read!.rows.filter(([day]) => typeof day === 'number' || day === '31/02/2026')
  expect(rows).toEqual([
    [46_027, 46_388],
    ['31/02/2026', 'Hiện tại'],
  ])
  const cell = made!.wb.worksheets[0]!.getCell('A7')
  expect([cell.numFmt, cell.alignment.horizontal, cell.font.size]).toEqual(['dd/mm/yyyy', 'center', 10.5])
})

test('nothing to write saves nothing', async () => {
  expect(await BaoCaoExcel.xuatNhieu({ tenTep: 'a.xlsx', trang: [] })).toBeNull()
  expect(saved).toEqual({})
})
