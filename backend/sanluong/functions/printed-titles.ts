// Without a hosted model: land titles that came as text are read by the names in front of their values, "Ngày cấp: …".
// Real scans are pictures, and are refused as unread.
import { scriptAnswers } from '#backend/outside/ai'
import { onFileThread } from '#backend/threads/index'
import { VN2000 } from '#sanluong/land-titles/core/vn2000'
import { readAmount } from '#utils/numbers'
import { unaccented, pairIn } from '#utils/text'

/**
 * askAi is called under this name and the answer at the end of the file is registered under it,
 * which is how the two find each other.
 */
export const titleReader = 'sodat'

/**
 * The forms have no accents because the label loses its own before it is compared. The first form
 * that fits decides.
 */
const names: [string, RegExp][] = [
  ['soHieu', /^so (hieu|phat hanh|quyet dinh|hop dong|giay phep).*$/],
  ['ngayCap', /^ngay (cap|ky)$/],
  ['coQuanCap', /^co quan (cap|ban hanh)$/],
  ['thoiHan', /^thoi han( su dung)?$/],
  ['soThua', /^thua dat so$/],
  ['toBanDo', /^to ban do so$/],
  ['mucDichSuDung', /^muc dich su dung.*$/],
  ['nguoiSuDung', /^nguoi su dung.*$/],
  ['diaChi', /^dia chi.*$/],
]
const titles: [string, RegExp][] = [
  ['gcn', /giay chung nhan/],
  ['qdgiao', /quyet dinh (giao|cho thue)/],
  ['hdthue', /hop dong thue dat/],
  ['banve', /(ban ve|trich do|trich luc)/],
  ['gpkd', /giay phep kinh doanh/],
]

/** Nothing where no land title stands on the page. */
export function printedTitle(text: string) {
  const read: Record<string, unknown> = {}
  const table: string[] = []
  // Three or more spaces separate columns, so two fields that stand side by side on one printed
  // line are read as two.
  for (const line of text.split(/\n| {3,}/)) {
    const [name, value] = pairIn(line, /:/)
    const label = unaccented(name)
    const field = names.find(([, form]) => form.test(label))?.[0]
    // A question mark at the end of a value marks it as doubtful and lowers its certainty from
    // 0.95 to 0.4. The source text keeps the mark.
    const entry = (v: unknown) => ({ v, src: line.trim(), tin: value.endsWith('?') ? 0.4 : 0.95 })
    // Where a label occurs twice, the later line wins; for the kind of paper, below, the first
    // heading found stays.
    if (field) read[field] = entry(value.replace(/\?$/, '').trimEnd())
    else if (label.startsWith('dien tich')) {
      // A full stop or comma that ends the sentence is not part of the number.
      const amount = readAmount(/[\d.,]+/.exec(value)?.[0].replace(/[.,]$/, ''))
      // Areas are kept in square metres: an amount of 2.5 followed by ha becomes 25,000.
      if (amount) read.dienTichM2 = entry(/ha/.test(unaccented(value)) ? amount * 10_000 : amount)
    } else if (label.startsWith('kinh tuyen truc')) {
      // Takes degrees with minutes as well as decimals: 105°45' gives 105 + 45 / 60 = 105.75, and
      // 105,75 gives the same.
      const [degrees = 0, minutes = 0] = (value.replace(',', '.').match(/[\d.]+/g) ?? []).map(Number)
      if (degrees) read.kinhTuyenTruc = entry(degrees + minutes / 60)
    } else if (label.startsWith('mui chieu')) read.muiChieu = entry(Number(/\d/.exec(value)?.[0]))
    else if (!name && /\d/.test(line)) table.push(line)
    else read.loai ??= titles.find(([, form]) => form.test(unaccented(line)))?.[0]
  }
  const { pts } = VN2000.parseTable(table.join('\n'))
  // A number of the paper or at least three corners, the fewest that enclose land, make it a
  // title.
  return read.soHieu || pts.length >= 3 ? { ...read, toaDo: pts } : undefined
}

/**
 * The answer is JSON text, because titleReadingIn parses whatever the reader returns, as it would
 * a model's reply.
 */
export const readTitle = onFileThread(import.meta.url, 'readTitle', async (base64: string) => {
  const { pageTexts } = await import('#utils/papers/pdf-reading')
  const found = printedTitle((await pageTexts(Buffer.from(base64, 'base64'))).join('\n'))
  return found && JSON.stringify(found)
})

// Looks at the first file alone; for a picture, or with no file, there is no answer.
scriptAnswers(titleReader, ({ files: [scan] = [] }) =>
  scan?.mimeType === 'application/pdf' ? readTitle(scan.base64) : undefined,
)
