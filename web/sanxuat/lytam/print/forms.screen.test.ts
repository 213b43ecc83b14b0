/*
 * Checks the printed forms from the text of a cell up to the finished spreadsheet or print window.
 * The first tests feed soOExcel single texts; the next sends one form to a spreadsheet, reads the
 * bytes back, and then prints another on paper, which proves that the spreadsheet mode is used up
 * by one form. The last follows the balance and the grade of a lot. The forms of the day take
 * their data from the shared TabLyTam, so its document is emptied after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { StorageLot, WorkbookDay } from '#records/latex-workbook'
import { TabLyTam } from '#sanxuat/lytam/workbook'
import { readSheets } from '#utils/papers/excel'
import * as files from '#utils/papers/save-file'
import { inMay, inXe } from '#sanxuat/lytam/books/print-day'
import { gradeOf, lotEvents } from '#sanxuat/lytam/books/print-lots'
import { nextIntoSpreadsheet } from './paper'
import { soOExcel } from './spreadsheet'

afterEach(() => {
  vi.restoreAllMocks()
  TabLyTam._doc = {}
})

// A point before three digits groups thousands and a comma starts the decimals. The format keeps
// the decimals as written, and a percentage becomes a fraction: 61,9% is 0.619 shown as 0.0%.
test.each([
  ['5.048', 5048, '#,##0'],
  ['0,055', 0.055, '#,##0.000'],
  ['61,9%', 0.619, '0.0%'],
  ['12.345,6', 12345.6, '#,##0.0'],
  ['-12', -12, '#,##0'],
  ['0', 0, '#,##0'],
])('the cell %s is the number %d', (text, value, format) => expect(soOExcel(text)).toEqual({ value, format }))

// 040 must keep its zero, as a truck can be called that; 3.1 has too few digits after the point to
// be a grouped number.
test.each(['3.1', '1.5', '12.34', '10/11/2026', '61,9 %', '', '-', '0.055', '040'])(
  'the cell "%s" stays text',
  (text) => expect(soOExcel(text)).toBeUndefined(),
)

/**
 * The trucks stand in the wrong order on purpose, to show sorting by stt, and one team name holds
 * markup that must come out as plain text. The first cycle runs past midnight.
 */
const day: WorkbookDay = {
  xe: {
    b: { stt: 2, xe: '7B', can1: 9000, can2: 4000.5, drc: 31.25, doi: 'Đội <b>2</b>' },
    a: { stt: 1, xe: '040', lit: 5200, nhan: 5048, nh3: 0.055, doi: 'Đội 1' },
  },
  may: {
    1: { cyc: [{ bd: '22:00', kt: '01:30' }, { bd: '02:00', kt: '05:00' }, { bd: '05:10' }] },
    2: { cyc: [{ bd: '06:00', kt: '08:00' }] },
  },
}

test('the spreadsheet has the rows and columns of the paper, and the next print goes to the printer again', async () => {
  Object.assign(TabLyTam, { _ngay: '2026-12-20', _doc: day })
  const saved = vi.spyOn(files, 'saveFile').mockImplementation(() => {})
  nextIntoSpreadsheet()
  await inXe()
  const [file, bytes] = saved.mock.calls[0]!
  expect(file).toBe('SỔ THEO DÕI CÂN XE – CHẤT LƯỢNG THEO XE Ngày 20-12-2026.xlsx')
  const [{ name, rows } = { name: '', rows: [] }] = await readSheets(bytes as Uint8Array)
  expect(name).toBe('Phụ lục 3b')
  // A heading over two columns fills the first cell and leaves the second empty.
  expect(rows[5]!.slice(0, 7)).toEqual([
    'Ngày',
    'Đội S.xuất',
    'Điểm tiếp nhận',
    'Xe số',
    'Số lượng đội giao',
    '',
    'Cân lần 1 (kg)',
  ])
  expect(rows[5]![11]).toBe('NH3')
  expect(rows[6]!.slice(3, 7)).toEqual(['', '(lít)', '(kg)', ''])
  expect(rows[7]!.slice(0, 11)).toEqual(['20/12/2026', 'Đội 1', '', '040', 5200, '', '', '', 5048, '', ''])
  expect(rows[8]!.slice(0, 11)).toEqual(['', 'Đội <b>2</b>', '', '7B', '', '', 9000, 4000.5, 4999.5, '', 31.25])
  // 5048 as given plus 9000 − 4000.5 = 4999.5 from the weighings makes 10047.5.
  expect(rows[9]!.slice(0, 9)).toEqual(['Cộng', '', '', '', 5200, '', '', '', 10047.5])

  let page = ''
  const opened = {
    document: { write: (text: string) => (page = text), close() {} },
    addEventListener() {},
    closed: true,
  }
  vi.spyOn(window, 'open').mockReturnValue(opened as unknown as Window)
  // Without another call of nextIntoSpreadsheet this has to reach the window.
  await inMay()
  const text = page.replace(/<[^>]+>/g, ' ').replace(/\s+/g, ' ')
  expect(text).toContain('20/12/2026 — chu kỳ 1 22:00–01:30 (3 giờ 30) 06:00–08:00 (2 giờ 00)')
  expect(text).toContain('chu kỳ 2 02:00–05:00 (3 giờ 00) 0 giờ 30')
  expect(text).toContain('chu kỳ 3 05:10– ')
  // 3:30 and 3:00 make 6:30; the cycle without an end adds nothing.
  expect(text).toContain('Tổng 6 giờ 30 0 giờ 30 2 giờ 00 0 giờ 00')
})

test('the book of a lot runs by days, tests last, and its grade is that of the export condition', () => {
  const result = { ngay: '2026-03-02', tsc: 61.7, drc: 60.3, nh3: 0.7, vfa: 0.02, koh: 0.5, mst: 700 }
  const lot = {
    loai: 'HA',
    kn: { k: result },
    nhap: { '2026-03-02': { kg: 900, lit: 957, n: 2 }, '2026-03-01': { kg: 100, lit: 106, n: 1 } },
    xuat: { s: { ngay: '2026-03-04', kg: 600, so: 'XH2603-01', khach: 'Lộc Thành' } },
    xuLy: { l: { ngay: '2026-03-03', kgThayDoi: -15, noiDung: 'Xả đáy' } },
  } as unknown as StorageLot
  // The balance runs 100, then 1000 after 900 more, 985 after the loss of 15 and 385 after 600
  // have left; the test carries none.
  expect(lotEvents(lot).map(({ ton, tu, den, kn }) => [ton, tu ?? den ?? !!kn])).toEqual([
    [100, 'Bồn TC (1 lượt)'],
    [1000, 'Bồn TC (2 lượt)'],
    [undefined, true],
    [985, 'Xả đáy'],
    [385, 'XH2603-01 – Lộc Thành'],
  ])
  expect(gradeOf({ lot, result })).toBe('HA')
  expect(gradeOf({ lot, result: { ...result, drc: 59.9 } })).toBe('Không')
  expect(gradeOf({ lot, result: { ngay: '' } })).toBe('')
})
