/*
 * Checks the PDF helpers mostly on real files: they are written with `newPdf`, handed over as
 * bytes and read back, so that writing and reading are tested against each other. Joining pieces,
 * cutting long sheets and finding the turn of a photo need no file and are checked with plain
 * numbers. The fonts come from disk through a replaced `fetch`, which is set before each test and
 * taken away after it.
 */
import { readFile } from 'node:fs/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cutPages, newPdf, pageOf, pdfTable } from './pdf'
import { editPdf, embedSerif, jpegTurn, mergeFiles, savePdf } from './pdf-changing'
import { isScan, openPdf, pageText, pageTexts } from './pdf-reading'
import { pdfItemsToText } from './pdf-text'

beforeEach(() => {
  // Taken before the stub is set, so that other calls reach the real one and not the stub itself.
  // The font path is relative: the tests must start in the folder that holds `web`.
  const { fetch } = globalThis
  // Only the fonts: other test files' connections may still be open.
  vi.stubGlobal('fetch', async (...call: Parameters<typeof fetch>) =>
    String(call[0]).startsWith('/fonts/') ? new Response(await readFile(`web/public${call[0]}`)) : fetch(...call),
  )
})
// The next file of this worker may load the SDK, which keeps the `fetch` that it finds.
afterEach(() => void vi.unstubAllGlobals())

test('pieces are joined by where they stand', () => {
  // Pieces of size 10 on a baseline of 100, unless a case says otherwise. A gap above 1.5 then
  // makes a blank, and a step above 5 a new line.
  const at = (str: string, x: number, width: number, y = 100, more = {}) => ({
    str,
    transform: [10, 0, 0, 10, x, y],
    width,
    ...more,
  })
  const end = { hasEOL: true }
  // In the first case the gaps are 0.5, so the word stays whole; in the second it is 3. A baseline
  // of 94 is 6 away and breaks the line, 104 is only 4 away. An entry without text is skipped, and
  // an empty one neither moves the place nor adds a second line break.
  const cases: [string, Parameters<typeof pdfItemsToText>[0]][] = [
    ['Quyết', [at('Quy', 0, 15), at('ế', 15.5, 5), at('t', 21, 3)]],
    ['Quyết định', [at('Quyết', 0, 25), at('định', 28, 20)]],
    ['Quyết định', [at('Quyết ', 0, 25), {}, at('định', 28, 20)]],
    ['m\n2', [at('m', 0, 5), at('2', 5, 5, 94)]],
    ['m2', [at('m', 0, 5), at('2', 5, 5, 104)]],
    ['a\nb', [at('a', 0, 5, 100, end), at('', 0, 0, 90, end), at('b', 50, 5)]],
    ['ab', [at('a', 0, 5), at('', 40, 0), at('b', 5, 5)]],
    ['', undefined],
  ]
  for (const [text, pieces] of cases) expect(pdfItemsToText(pieces)).toBe(text)
})

test('Vietnamese is written, merged, stamped and read again', async () => {
  const write = async (text: string) => {
    const pdf = await newPdf()
    pdf.text(text, 20, 20)
    const head = [['STT', 'Họ và tên']]
    expect(await pdfTable(pdf, { startY: 30, head, body: [['1', 'Nguyễn Thị Hồng Nhung']] })).toBeGreaterThan(40)
    return new Blob([pdf.output('arraybuffer')])
  }
  // `mergeFiles` logs each file that it cannot read, and two of them fail here on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const file = (name: string, content: () => Promise<Blob>) => ({ name, content })
  // The second file has the right first bytes but cannot be loaded, the third fails while it is
  // fetched. The last has no ending in its name and is known as a PDF by its first five bytes.
  const { document, failed } = await mergeFiles([
    file('a.pdf', () => write('Phiếu giao nhận mủ nước')),
    file('b.pdf', async () => new Blob(['%PDF-broken'])),
    file('c.pdf', () => Promise.reject(new Error('HTTP 404'))),
    file('d', () => write('Quyết định số 7')),
  ])
  expect(failed).toEqual(['b.pdf', 'c.pdf'])
  const stamped = await editPdf(await savePdf(document))
  const font = await embedSerif(stamped, 'bold')
  for (const page of stamped.getPages()) page.drawText('Bản sao – 1/2', { font, x: 30, y: 20, size: 12 })
  // The failed files leave no page behind, so the second page is the one from `d`.
  const [first, second] = await pageTexts(await savePdf(stamped))
  for (const text of ['Phiếu giao nhận mủ nước', 'Nguyễn Thị Hồng Nhung', 'Bản sao – 1/2'])
    expect(first).toContain(text)
  expect(second).toContain('Quyết định số 7')
})

test('letters that a file puts into the gaps of a line afterwards are read where they stand', async () => {
  const pdf = await newPdf()
  const line = 'Căn cứ Luật Đấu thầu số 22/2023/QH15'
  // These letters are left out of the first pass and written in the second, each at the place that
  // the width of the text before it gives.
  const late = /[ứậấầố]/
  const write = (wanted: (letter: string) => boolean) => {
    for (const [at, letter] of line.split('').entries())
      if (wanted(letter)) pdf.text(letter, 20 + pdf.getTextWidth(line.slice(0, at)), 20)
  }
  // Blanks are never drawn, so those in the result must come from the gaps between the letters.
  write((letter) => letter !== ' ' && !late.test(letter))
  write((letter) => late.test(letter))
  pdf.text('Điều 1', 20, 30)
  expect((await pageTexts(pdf.output('arraybuffer')))[0]!.trim()).toBe(`${line}\nĐiều 1`)
})

test('a scanned page among others is known, also with a stamp on it; a page with a signature is none', async () => {
  const pdf = await newPdf()
  // One small picture serves for all pages: `isScan` counts the area it is drawn over, not its own
  // pixels.
  const dot =
    'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  pdf.text('Căn cứ Luật Đấu thầu số 22/2023/QH15', 20, 20)
  pdf.addPage()
  pdf.addImage(dot, 'PNG', 0, 0, 210, 297)
  pdf.text('Ký bởi: Công ty', 20, 20)
  pdf.addPage()
  pdf.addImage(dot, 'PNG', 20, 20, 10, 10)
  // Ten lines of 17 signs make 170, above the limit of 150, so this page is no scan whatever its
  // pictures cover.
  pdf.text(
    Array.from({ length: 10 }, () => 'Điều 1. Hồ sơ dự thầu.'),
    20,
    40,
  )
  pdf.addPage()
  pdf.text('TỔNG GIÁM ĐỐC', 120, 20)
  // Few signs, but the picture covers 60 × 40 of 210 × 297, about 4 % and far below the quarter
  // that a scan needs.
  pdf.addImage(dot, 'PNG', 110, 30, 60, 40)
  const read = await openPdf(pdf.output('arraybuffer'))
  const scans: boolean[] = []
  for (let number = 1; number <= 4; number++) {
    const page = await read.getPage(number)
    scans.push(await isScan(page, await pageText(page)))
  }
  expect(scans).toEqual([false, true, false, false])
  await read.destroy()
})

test('a long sheet is cut after a row, never in the middle of one where that can be helped', () => {
  // A sheet that fits stays whole. In the next one the last row end within 100 is 95, and from
  // there the last within 195 is 160.
  expect(cutPages(90, 100, [])).toEqual([[0, 90]])
  expect(cutPages(250, 100, [30, 60, 95, 130, 160, 250])).toEqual([
    [0, 95],
    [95, 160],
    [160, 250],
  ])
  expect(cutPages(150, 100, [40])).toEqual([
    [0, 100],
    [100, 150],
  ])
  // Rows end between two pixels: their boxes stay with them, and two never stand in one place.
  const slices = cutPages(150, 100, [80])
  // The first box ends 0.4 past the row end at 80 and still belongs to page 0. The last reaches
  // beyond the sheet's 150 and stays on the last page.
  expect([
    pageOf(60, 80.4, slices),
    pageOf(80.4, 100, slices),
    pageOf(70, 90, slices),
    pageOf(140, 170, slices),
  ]).toEqual([0, 1, 1, 1])
})

test('a photo tells how the phone was held', () => {
  const photo = (hex: string) => Uint8Array.from(Buffer.from(hex.replace(/ /g, ''), 'hex'))
  // The start of a photo up to the mark that `jpegTurn` looks for; the byte order and the list of
  // entries follow in each case.
  const exif = 'ffd8 ffe1 0022 457869660000'
  // The same kind of entry in both byte orders: 0600 read from the low byte is 6, 0003 read from
  // the high byte is 3.
  expect(jpegTurn(photo(`${exif} 49492a00 08000000 0100 1201 0300 01000000 06000000 00000000 ffda`))).toBe(6)
  expect(jpegTurn(photo(`${exif} 4d4d002a 00000008 0001 0112 0003 00000001 00030000 00000000 ffda`))).toBe(3)
  // Without an Exif part the search steps over the other segment by its length, runs out of bytes
  // and falls back to upright.
  expect(jpegTurn(photo('ffd8 ffdb 0004 0000 ffda 0002 0000 0000 0000'))).toBe(1)
})
