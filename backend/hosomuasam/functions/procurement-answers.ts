// Procurement packages while no AI service is set: quotations that came as text are read line by line, wordings are put
// together from what the person gave. Scans are pictures, and are refused as unread.
import { scriptAnswers } from '#backend/outside/ai'
import { onFileThread } from '#backend/threads/index'
import { QUOTATION_PROMPT, REASON_PROMPT, REQUIREMENTS_PROMPT } from '#hosomuasam/core/ai-instructions'
import { docNgay } from '#hosomuasam/core/dates'
import { asNumber } from '#hosomuasam/core/numbers'
import { readAmount } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { wholeRows } from '#backend/functions/printed-rows'

const app = 'hosomuasam'

const details: [string, RegExp][] = [
  ['so', /^(bao gia )?so$/],
  ['ngay', /^ngay( bao gia)?$/],
  ['dia_chi', /^(dia chi|tru so)$/],
  ['mst', /^(mst|ma so thue)$/],
  ['dien_thoai', /^(dien thoai|dt|tel)$/],
  ['so_tai_khoan', /^(so )?tai khoan$/],
  ['ngan_hang', /^(tai )?ngan hang$/],
  ['ghi_chu', /^ghi chu$/],
]
const NUMBER = '[\\d.]+(?:,\\d+)?'
/** Unit, quantity, price, amount; perhaps the rate. */
const AMOUNT = '\\d[\\d.,]*'
const CELLS = `((?:trọn )?\\S+(?:/ \\S+)?) (${NUMBER}) (${AMOUNT}) (${AMOUNT})(?: (${NUMBER}) ?%)?`
const ROW = new RegExp(`^\\d+ (.+?) ${CELLS}$`, 'i')
const CURRENCY = /(?<=\d) ?(?:đ|₫|vnđ|vnd|đồng)(?=[ .]|$)/giu
const FOREIGN_AMOUNT = /(?:US)?\$ ?(?=\d)|(?<=\d) ?(?:USD|EUR|JPY|CNY|GBP|SGD|THB)\b/g
/** In whose prices the whole quotation is. */
const FOREIGN =
  /(?:đơn vị[^\n\d]{0,12}|đơn giá|thành tiền|tổng cộng)[^\n\d]{0,4}\b(USD|EUR|JPY|CNY|GBP|SGD|THB)\b|\$ ?(?=\d)/iu
const TAX = new RegExp(`(${NUMBER}) ?%(?:.*tren (${AMOUNT}))?.* (${AMOUNT})$`)

/** Where a further detail begins in the same line: "Mã số thuế: … Điện thoại: …", "Số tài khoản: … tại Ngân hàng …". */
const NEXT = /\s+(?:[–-]\s+)?(?=(?:Điện thoại|ĐT|Tel|MST|Mã số thuế|Số tài khoản|Tài khoản|Ngân hàng|Địa chỉ)\s*:)/giu
const BANK = /\s+(?:tại|mở tại)\s+(?=Ngân hàng\s+\p{L})/iu
const apart = (line: string) => line.replace(BANK, ' – Ngân hàng: ').replace(NEXT, ' – ')
const SPOKEN_DAY = /\bngày (\d{1,2}) tháng (\d{1,2}) năm (\d{4})\b/iu

/** Signs of a line: in one without an end the search for details would take minutes. */
const MAX_LENGTH = 2000

/** Of one quotation; undefined where the text has no table of prices. */
export function printedQuotation(text: string) {
  const printed = text
    .split('\n')
    .map((line) =>
      line.slice(0, MAX_LENGTH).replace(/\s+/g, ' ').replace(CURRENCY, '').replace(FOREIGN_AMOUNT, '').trim(),
    )
  const lines = wholeRows(printed, CELLS)
  const items: object[] = []
  const vat_nhom: object[] = []
  const [abroad, code] = FOREIGN.exec(text.normalize('NFC')) ?? []
  const found: Record<string, unknown> = {
    tien_te: abroad ? (code ?? 'USD') : 'VND',
    gia_gom_vat: /don gia \(?(da )?(bao )?gom (ca )?(vat|thue)/.test(unaccented(text)),
  }
  for (const [at, line] of lines.entries()) {
    const [, ten, dvt, sl, don_gia, thanh_tien, rate] = ROW.exec(line) ?? []
    const plain = unaccented(line)
    const amount = () => readAmount(/[\d.,]+$/.exec(line)?.[0])
    if (ten) {
      const prices = { sl: asNumber(sl), don_gia: readAmount(don_gia), thanh_tien: readAmount(thanh_tien) }
      items.push({ ten, ky_thuat: null, dvt, ...prices, vat_pct: rate ? asNumber(rate) : null })
    } else if (/^(thue|vat)/.test(plain)) {
      const [, pct, base, amount] = TAX.exec(plain) ?? []
      if (pct) vat_nhom.push({ pct: asNumber(pct), co_so: base ? readAmount(base) : null, tien: readAmount(amount) })
    } else if (plain.startsWith('cong tien hang')) found.tien_hang = amount()
    else if (plain.startsWith('tong cong')) found.tong_cong = amount()
    else if (plain.startsWith('giam doc')) {
      found.chuc_vu = 'Giám đốc'
      found.nguoi_dai_dien = lines.slice(at + 1).find((next) => next && !next.startsWith('(')) ?? null
    } else if (!found.don_vi && /^(cong ty|cua hang|ho kinh doanh|hop tac xa)/.test(plain)) found.don_vi = line
    const [, day, month, year] = SPOKEN_DAY.exec(line.normalize('NFC')) ?? []
    if (day) found.ngay ??= docNgay(`${day}/${month}/${year}`) ?? undefined
    for (const [, name, value] of apart(line.normalize('NFC')).matchAll(/([^:–]+): (.+?)(?= – [^:–]+:|$)/g)) {
      const key = details.find(([, form]) => form.test(unaccented(name)))?.[0]
      if (key) found[key] ??= key === 'ngay' ? (docNgay(value!) ?? value) : value!.trim()
    }
  }
  return items.length ? { ...found, items, vat_nhom } : undefined
}

export const readQuotations = onFileThread(import.meta.url, 'readQuotations', async (files: { base64: string }[]) => {
  const { pageTexts } = await import('#utils/papers/pdf-reading')
  const bao_gia: object[] = []
  for (const [at, { base64 }] of files.entries()) {
    // A page with its own title begins another quotation.
    const papers: string[] = []
    for (const page of await pageTexts(Buffer.from(base64, 'base64')))
      if (!papers.length || /^(bang )?bao gia$/m.test(page.split('\n').map(unaccented).join('\n'))) papers.push(page)
      else papers[papers.length - 1] += `\n${page}`
    for (const paper of papers) {
      const read = printedQuotation(paper)
      if (read) bao_gia.push({ tep: [at + 1], ...read })
    }
  }
  return bao_gia.length ? JSON.stringify({ bao_gia }) : undefined
})

scriptAnswers(app, ({ system, files = [] }) =>
  system !== QUOTATION_PROMPT || files.some(({ mimeType }) => mimeType !== 'application/pdf')
    ? undefined
    : readQuotations(files),
)

/** What a quotation says of the item, else the details in its name. */
scriptAnswers(app, ({ system, text = '' }) => {
  if (system !== REQUIREMENTS_PROMPT) return undefined
  const yc = text
    .split(/\n(?=\d+\. )/)
    .slice(1)
    .map((block) => {
      const [, number, name = ''] = /^(\d+)\. (.*?) \| ĐVT:/s.exec(block) ?? []
      const said = / ghi: (.+?)(?=\n {3}· |$)/s.exec(block)?.[1]
      return { stt: Number(number), yc: said ?? /^[^,]+, (.*\d.*)$/s.exec(name)?.[1] ?? '' }
    })
  return JSON.stringify({ yc })
})

/** A paragraph can be written from the given facts, but not changed as somebody wishes. */
scriptAnswers(app, ({ system, text = '' }) => {
  if (system !== REASON_PROMPT || text.includes('\nYÊU CẦU CHỈNH')) return undefined
  const given = (label: string) => {
    const value = new RegExp(`^${label}: (.*)$`, 'm').exec(text)?.[1] ?? ''
    return value.startsWith('(') ? '' : value.replace(/(?<![.;:,\s])[.;:,\s]+$/, '')
  }
  const [name, need] = [given('Tên gói thầu'), given('Diễn giải sơ bộ của người dùng')]
  const place = given('Địa điểm thực hiện')
  const why = need ? `Nhằm ${need.replace(/^nhằm\s+/iu, '')}` : `Căn cứ nhu cầu thực tế${place && ` tại ${place}`}`
  const ly_do = `${why}, ${given('Phòng đề xuất')} kính đề nghị Ban Tổng Giám đốc xem xét, chấp thuận việc ${name}`
  return JSON.stringify({ ly_do, muc_dich: need || `Phục vụ việc ${name}`, tom_tat: name })
})
