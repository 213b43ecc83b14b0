/*
 * Checks what a person sees of an answer, by rendering its text into a box outside the page and
 * comparing links, cells and button labels. Buttons are built from blocks written by answerBlock,
 * so writer and reader are tested together. Charts are checked at three stages: the data that is
 * read, the markup on screen, and the separate picture. The tests share chat.reportTemplates,
 * which is emptied after each one.
 */
import { render } from 'lit-html'
import { afterEach, expect, test, vi } from 'vitest'
import { answerBlock } from '#utils/assistant/protocol'
import { fromLinkText } from '#utils/page/link-data'
import { answerView, tachGoiY } from './answers'
import { buocDep, axisScale } from './chart-spec'
import { HoiAIBieuDo } from './charts'
import { svgXuat, pictureName } from './chart-image'
import { readChart } from './chart-spec'
import { chat } from './state'

/**
 * The box is not attached to the document, so nothing is left to remove afterwards; each call
 * starts with an empty one.
 */
const shown = (text: string) => {
  const box = document.createElement('div')
  render(answerView(text), box)
  return box
}
/**
 * Templates break their lines for reading, so runs of white space are drawn together before labels
 * are compared.
 */
const texts = (box: ParentNode, selector: string) =>
  [...box.querySelectorAll(selector)].map((one) => one.textContent!.replace(/\s+/g, ' ').trim())

// Own templates change the report buttons, so a list left behind would alter the labels in later
// tests.
afterEach(() => (chat.reportTemplates = []))

test.each([
  ['[Sản lượng](app-sanluong?tab=baocao&tu=2026-11-03)', 'app-sanluong?tab=baocao&tu=2026-11-03'],
  ['**[Cổng](index)**', 'index'],
  ['[x](https://other.example)', null],
  ['[x](javascript:alert(1))', null],
  ['[x](app-sanluong?a="onclick)', null],
  ['[x](//other.example/app-a)', null],
])('%s leads to %s', (text, address) => {
  const box = shown(text)
  // Without a link the query gives undefined, which ?? turns into the null of the table.
  expect(box.querySelector('a')?.getAttribute('href') ?? null).toBe(address)
  // A refused address must not swallow text: the source stays readable as it was written, brackets
  // included.
  if (!address) expect(box.textContent).toContain(text)
})

test('an answer: tables, lists, no markup of the model, and blocks that show as buttons or not at all', () => {
  const box = shown(
    `## Kết quả\nLô **A1** <img src=x onerror=alert(1)>\n| Đội | kg |\n|:--|--:|\n| <b>Veloa</b> | 1.200 | thêm |\n- một\n• hai${
      answerBlock('suggestions', ['a', ' ', 'b', 'c', 'd', 'e']) +
      answerBlock('reading', 'Tóm tắt') +
      answerBlock('unanswered', { can: 'x' })
    }${answerBlock('qr', { tu: '2026-11-03' })}${answerBlock('qr', { tu: 'hôm qua' })}\n\`\`\`xuatds\n{broken\n\`\`\`${answerBlock('list', { ten: 7, congCu: 'san_luong' })}`,
  )
  expect(box.querySelector('img')).toBeNull()
  // Tags in a cell stay text, and a third cell is kept although the heading has two.
  expect(texts(box, 'td')).toEqual(['<b>Veloa</b>', '1.200', 'thêm'])
  expect([texts(box, 'th'), texts(box, 'li'), texts(box, 'h3')]).toEqual([['Đội', 'kg'], ['một', 'hai'], ['Kết quả']])
  // Of five candidates two remain. The broken block and the QR code for 'hôm qua' give nothing,
  // and a name of 7 falls back to the default. The list comes before the QR code, though it was
  // written after it: the order is that of actionsOf.
  expect(texts(box, 'button')).toEqual([
    '📥 Tải danh sách Excel: danh sách',
    '🔳 Hiện mã QR báo cáo sản lượng 03/11/2026',
  ])
  expect(box.textContent).not.toMatch(/```|Tóm tắt|broken/)
  const { suggestions, spoken } = tachGoiY(
    `${answerBlock('suggestions', ['a', 'b', 'c', 'd'])}${answerBlock('suggestions', { no: 'list' })}${answerBlock('reading', ' x ')}`,
  )
  // Of four suggestions three are kept, the block that holds no list adds none, and the text to be
  // spoken loses its outer spaces.
  expect([suggestions, spoken]).toEqual([['a', 'b', 'c'], 'x'])
})

test('a report is offered by the own template first', () => {
  // The second record bears a name that each object inherits; it must not pass as a report, and so
  // adds no row.
  const text = answerBlock('report', [
    { mau: 'slcn_ngay', tu: '2026-11-01', den: '2026-11-03', doi: 'Veloa' },
    { mau: 'toString', tu: '2026-11-01' },
  ])
  const others = '⚙ Chọn mẫu khác hoặc tải mẫu của phòng / đội lên…'
  expect(texts(shown(text), 'button')).toEqual([
    '📄 Tải Excel: Sản lượng theo ngày Veloa · 01/11/2026 – 03/11/2026',
    '🖨 PDF',
    others,
  ])
  // nhomTheo 'ngay' is what ties this template to slcn_ngay. With it the label of the system
  // report changes too, so that the two Excel buttons can be told apart.
  chat.reportTemplates = [{ id: 'm', ten: 'Mẫu đội', phamVi: 'nhom', tenPhamVi: 'Đội Veloa', nhomTheo: 'ngay' }]
  expect(texts(shown(text), 'button').filter((label) => !label.includes('PDF'))).toEqual([
    '📄 Tải Excel theo mẫu của Đội Veloa: Mẫu đội · 01/11/2026 – 03/11/2026',
    '📄 Tải Excel (mẫu hệ thống): Sản lượng theo ngày Veloa · 01/11/2026 – 03/11/2026',
    others,
  ])
})

test('a purchase package goes to the procurement page in its address, unless it is too long for one', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const draft = { ten_goi: 'Mua lốp xe', items: [{ ten: 'Lốp 11R22.5', sl: 4 }] }
  shown(answerBlock('purchase', draft)).querySelector('button')!.click()
  // The button uses a relative address, which URL accepts just with a base; the host is arbitrary.
  // searchParams undoes encodeURIComponent before fromLinkText reads the code.
  const code = new URL(String(open.mock.calls[0]![0]), 'https://suite.example').searchParams.get('nhap')!
  expect(fromLinkText(code)).toEqual(draft)
  open.mockRestore()
  // The limit applies to the encoded form: 4500 characters are below 6000 by themselves, but their
  // link text is not.
  expect(texts(shown(answerBlock('purchase', { ...draft, mo_ta: 'x'.repeat(4500) })), 'button')).toEqual([])
})

// Charts

const chart = (loai: string, series: number, labels = 3) => ({
  loai,
  nhan: Array.from({ length: labels }, (_, at) => `Nhãn ${at}`),
  day: [{ ten: 'not a series' }, ...Array.from({ length: series }, (_, at) => ({ so: [at + 1, 'x', 5] }))],
})

test('what a chart draws at most, and what it says when it cannot', () => {
  const { labels, series, kind } = readChart(chart('constructor', 10, 75))
  // 75 labels are cut to 60 and ten series to eight. The entry without numbers is skipped before
  // naming, so the first real one is 'Dãy 1', and the inherited name 'constructor' falls back to
  // 'cot'.
  expect([labels.length, series.length, series[0]!.name, kind]).toEqual([60, 8, 'Dãy 1', 'cot'])
  // Text among the numbers and places past the end become null, a gap, and not 0.
  expect(series[0]!.values.slice(0, 4)).toEqual([1, null, 5, null])
  expect(HoiAIBieuDo.html(undefined)).toContain('Không vẽ được biểu đồ (không đọc được dữ liệu biểu đồ).')
  expect(HoiAIBieuDo.html({ nhan: [], day: [] })).toContain('(biểu đồ thiếu nhãn hoặc số liệu)')
  const markup = HoiAIBieuDo.html({ tieuDe: '"><script>', nhan: ['<i>'], day: [{ ten: '<b>', so: [1] }] })
  expect(markup).not.toMatch(/<script|<i>|<b><b>/)
  const box = shown(answerBlock('chart', chart('cot', 1)))
  HoiAIBieuDo.gan(box)
  expect(box.querySelector('figure')!.dataset.gan).toBe('1')
})

test.each([
  [1, 26, 18],
  [2, 38, 15],
  [8, 104, 10.5],
])('a ranking of %i series: rows of %i px, bars of %f', (series, row, thick) => {
  const box = document.createElement('div')
  box.innerHTML = HoiAIBieuDo.html(chart('cot_ngang', series))
  expect(Number(box.querySelector('.bd-bat')!.getAttribute('height'))).toBe(row)
  // Reads the bar's upper and lower edge from its path. \2 demands that the curve ends at the same
  // height at which it began, and the difference of the two edges is the thickness.
  const [, top, low] = /^M124 ([\d.]+)H.*Q[\d.]+ ([\d.]+) [\d.]+ \2H124Z$/.exec(
    box.querySelector('path')!.getAttribute('d')!,
  )!
  expect(Number(low) - Number(top)).toBe(thick)
})

test.each([
  [24, 31, true, 24, 32],
  [24, 31, false, 0, 40],
  [0, 0.3, false, 0, 0.3],
  [-5, -1, false, -6, 0],
  [0, 0, false, 0, 1],
])('the axis for %f to %f (lines: %s)', (least, most, isLine, lo, hi) => {
  const scale = axisScale(least, most, isLine)
  // Lines may start near their least value, 24, while bars start from 0 and so reach 40 for the
  // same data. Rounding to six places takes out binary remainders, as in 0.1 * 3. The last tick
  // must be the upper end.
  expect([scale.lo, scale.hi, scale.ticks.at(-1)].map((value) => Number(value!.toFixed(6)))).toEqual([lo, hi, hi])
  expect(buocDep(NaN)).toBe(0)
})

test('the picture of a chart has its own name and stands alone', () => {
  expect(pictureName('Sản lượng Đội 1 / tháng 11')).toBe('bieu-do-san-luong-doi-1-thang-11.png')
  expect(pictureName('')).toBe('bieu-do-tro-ly-ai.png')
  // The moment is 18:05 UTC on the last day of the year, so the expected stamp, seven hours ahead,
  // falls in the next year. A stamp in UTC would fail here.
  const { svg } = svgXuat(readChart({ ...chart('duong', 2), tieuDe: 'A & B' }), new Date('2026-12-31T18:05:00Z'))
  expect(svg).toContain('Trợ lý AI · Cao su Dorvan · 01/01/2027 01:05')
  // The & in the title would make the XML invalid if it were not escaped, and the parser reports
  // that as a parsererror element.
  expect(new DOMParser().parseFromString(svg, 'image/svg+xml').querySelector('parsererror')).toBeNull()
  expect(svg).not.toContain('bd-bat')
})
