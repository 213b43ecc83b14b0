// Signed procurement documents while no AI service is set: a PDF file whose text can be read is taken apart by the form of
// our own templates. A line "Ký số: Tổng Giám đốc Lê Văn A" stands for a signature. Scans are refused as unread.
import { scriptAnswers } from '#backend/outside/ai'
import { onFileThread } from '#backend/threads/index'
import { SIGNED_COPY_PROMPT } from '#hosomuasam/core/ai-instructions'
import { docNgay } from '#hosomuasam/core/dates'
import { asNumber } from '#hosomuasam/core/numbers'
import { unaccentedWords } from '#utils/text'

const NUMBER = '[\\d.]+(?:,\\d+)?'
/** Number, name, unit, quantity, then prices. */
const ROW = new RegExp(`^\\d+ (.+?) (\\S+) (${NUMBER})((?: ${NUMBER})*)$`)
const TITLE = /^(Phó Tổng Giám đốc|Tổng Giám đốc|Phó Giám đốc|Giám đốc|Trưởng phòng|Phó phòng|Quản đốc)\s+/iu
const KINDS =
  /^(GIẤY ĐỀ NGHỊ TẠM ỨNG|GIẤY ĐỀ NGHỊ|PHIẾU ĐỀ XUẤT|THƯ MỜI BÁO GIÁ|TỜ TRÌNH|QUYẾT ĐỊNH|YÊU CẦU MUA SẮM HÀNG HÓA|ĐƠN CHÀO GIÁ|BÁO GIÁ DỰ THẦU|BIÊN BẢN .+|HỢP ĐỒNG MUA BÁN|PHỤ LỤC HỢP ĐỒNG)$/u
const PLAN: [key: string, label: string][] = [
  ['ht', 'Hình thức lựa chọn nhà thầu'],
  ['pt', 'Phương thức lựa chọn nhà thầu'],
  ['tg_tc', 'Thời gian tổ chức lựa chọn nhà thầu'],
  ['bat_dau', 'Thời gian bắt đầu tổ chức lựa chọn nhà thầu'],
  ['loai_hd', 'Loại hợp đồng'],
  ['tg_goi', 'Thời gian thực hiện gói thầu'],
  ['tuy_chon', 'Tùy chọn mua thêm'],
]

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Cells of several lines break a row apart; its number may stand alone. "Xi lanh Ø160 x 400" is a name, and no 400 of it. */
function rowAt(lines: string[], at: number, next: number, known: string[]) {
  // A number alone on its line opens a row only if it is the next one expected and a line
  // beginning with a letter follows; otherwise a quantity in a cell of its own could pass for a
  // row.
  const isAlone = lines[at] === String(next) && /^\p{L}/u.test(lines[at + 1] ?? '')
  if (!isAlone && !/^\d+ \p{L}/u.test(lines[at]!)) return null
  // Joins one to six lines until they form a row, and gives up where the next line begins a new
  // number, a dash or the sum. Past the last line the "-" stands in and ends the search.
  for (let to = at + 1; to <= at + 6; to++) {
    const text = lines.slice(at, to).join(' ')
    // "1 Xi lanh Ø160 x 400" would fit ROW as 400 of the unit "x". While the text is still the
    // beginning of a known name, no match is tried and the next line is added.
    const isName = known.some((name) => name.startsWith(text.replace(/^\d+ /, '')))
    const found = isName ? null : ROW.exec(text)
    if (found || /^(\d+[. ]|-|Cộng)/.test(lines[to] ?? '-')) return found
  }
  return null
}

/** Of a row's first line, where a long name is cut and a requirement may stand behind it. */
function fullName(printed: string, known: string[]) {
  const words = unaccentedWords(printed).split(' ')
  const common = (name: string) => {
    const own = unaccentedWords(name).split(' ')
    const differs = own.findIndex((word, at) => word !== words[at])
    return differs < 0 ? own.length : differs
  }
  // Sorts a copy by how many leading words agree with the printed name. The best is taken if at
  // least three agree, or all words of a shorter printed name; otherwise the printed name stays.
  const [best] = [...known].sort((a, b) => common(b) - common(a))
  return best && common(best) >= Math.min(3, words.length) ? best : printed
}

/** `told`: what the page says with its request, with the document as the app prints it. */
export function printedCopy(pages: string, told: string) {
  // Text from a PDF may hold accents as separate signs. The patterns here are compared with
  // composed letters, so this must come before any of them is used.
  const lines = pages.normalize('NFC').split('\n').map(oneLine).filter(Boolean)
  const whole = lines.join(' ')
  const first = (pattern: RegExp) => pattern.exec(whole)?.[1]?.trim() ?? null
  const kind = lines.findIndex((line) => KINDS.test(line))
  // Without a title line `kind` is -1 and the subject after "V/v" is tried, as letters have it.
  const type = lines[kind] ?? first(/(V\/v [^–]{5,40}?) (?:CỘNG HÒA|Tây Ninh|Kính gửi)/u) ?? ''
  const about = lines[kind + 1]?.startsWith('Về việc') ? lines[kind + 1]! : ''
  // The app's own print stands between the two marks. Without it khop_loai is true and sua_doi is
  // left out, as there is nothing to compare with.
  const [, printed = ''] = /=====\n([\s\S]*)\n===== HẾT/.exec(told) ?? []
  const app = unaccentedWords(printed)
  const known = [...told.matchAll(/^\d+\. (.+) — \S+ .*$/gm)].map(([, name]) => oneLine(name!))

  let isGoods = false
  let rows = 0
  const items = lines.flatMap((line, at) => {
    if (line.startsWith('STT')) isGoods = line.includes('Tên hàng')
    if (!isGoods) return []
    const [, name = '', dvt = '', quantity, prices = ''] = rowAt(lines, at, rows + 1, known) ?? []
    // A unit without a letter is a number taken for one, so the line is no row and is not counted;
    // `rows` must stay in step with the printed numbers for rowAt.
    if (!/\p{L}/u.test(dvt)) return []
    rows++
    const [don_gia, thanh_tien, ...more] = prices.trim().split(' ').filter(Boolean).map(asNumber)
    const priced = thanh_tien !== undefined && !more.length // else they are those of the quotations
    const ten = fullName(name, known)
    return [{ ten, dvt, sl: asNumber(quantity), ...(priced && { don_gia, thanh_tien }) }]
  })
  const nguoi_ky = lines.flatMap((line) => {
    const who = /^Ký số: (.+)$/iu.exec(line)?.[1]
    return who ? [{ chuc_danh: TITLE.exec(who)?.[1] ?? '', ten: who.replace(TITLE, '') }] : []
  })
  const partyB = lines.findIndex((line) => line.startsWith('BÊN B ('))
  const detail = (label: string) => {
    const line = partyB < 0 ? undefined : lines.slice(partyB, partyB + 7).find((one) => one.startsWith(`- ${label}: `))
    // The 4 is for the "- " before the label and the ": " behind it.
    return line?.slice(label.length + 4) ?? null
  }
  const [dd = null, cv = null] = detail('Đại diện')?.split(/ ?Chức vụ: /) ?? []
  const [tk = null, nh = null] = detail('Tài khoản')?.split(' tại ') ?? []
  const day = /ngày (\d{1,2}) tháng (\d{1,2}) năm (\d{4})/iu.exec(whole)?.slice(1)
  // "trước 16 giờ 00 ngày 06/10/2026" gives the hour and the day; without an hour han_gio is empty
  // and the day is still found.
  const [, han_gio = '', untilDay = ''] = /trước (\d+ giờ \d+)? ?ngày (\d\d\/\d\d\/\d{4})/iu.exec(whole) ?? []
  const cells = PLAN.map(([key, label]) => {
    const line = lines.find((one) => new RegExp(`^\\d+ ${label}`).test(one))
    return [key, line ? line.replace(/^\d+ /, '').slice(label.length).trim() : null] as const
  })
  // Numbers that are missing or 0 become null through `|| null`. A stamp is not read by itself:
  // co_dau follows from the same "Ký số" lines as co_chu_ky.
  return {
    khop_loai:
      !app || (!!type && app.includes(unaccentedWords(type)) && app.includes(unaccentedWords(about).slice(0, 40))),
    loai: type,
    so: first(/Số: (\d[^\s]*)/u) ?? '',
    ngay: day ? docNgay(day.join('/')) : null,
    co_chu_ky: nguoi_ky.length > 0,
    co_dau: nguoi_ky.length > 0,
    nguoi_ky,
    o_ky_trong: [],
    tong_tien:
      asNumber(first(new RegExp(`(?:Tổng cộng \\(đã gồm thuế GTGT\\)|Số tiền đề nghị tạm ứng:) (${NUMBER})`, 'u'))) ||
      null,
    items,
    ncc:
      partyB < 0
        ? null
        : {
            ten: lines[partyB]!.replace(/^[^:]*: /, ''),
            dc: detail('Địa chỉ'),
            mst: detail('Mã số thuế'),
            dt: detail('Điện thoại'),
            dd,
            cv,
            tk,
            nh,
          },
    tg_thuc_hien_ngay:
      asNumber(first(/thành (\d+) ngày kể từ/u) ?? first(/Thời gian thực hiện(?: hợp đồng)?: (\d+) ngày/u)) || null,
    bh_thang: asNumber(first(/bảo hành: (\d+) tháng/iu)) || null,
    khlcnt: cells.some(([, value]) => value !== null) ? Object.fromEntries(cells) : null,
    han_nhan: untilDay ? docNgay(untilDay) : null,
    han_gio,
    sua_tay: lines.flatMap((line) => /^Sửa tay: (.+)$/iu.exec(line)?.[1] ?? []),
    ...(printed && { sua_doi: changedWording(printed, whole) }),
    ghi_chu: '',
  }
}

/** Paragraphs of which only beginning and end are found again, a few words apart. */
function changedWording(printed: string, whole: string) {
  return printed.split('\n').flatMap((paragraph) => {
    const words = oneLine(paragraph).split(' ')
    // Short paragraphs are passed over, since the first four and last four words must mark the
    // place and leave some between them.
    if (words.length < 12 || whole.includes(words.join(' '))) return []
    const start = whole.indexOf(words.slice(0, 4).join(' '))
    const end = start < 0 ? -1 : whole.indexOf(words.slice(-4).join(' '), start)
    if (end < 0) return []
    const signed = whole.slice(start, end).trim().split(' ').concat(words.slice(-4))
    let from = 0
    // A paragraph found unchanged has already returned, so the two lists part somewhere and the
    // loop ends.
    while (words[from] === signed[from]) from++
    let back = 1
    // The bound keeps the equal end from running into the equal beginning, which repeated words
    // could otherwise cause.
    while (words.at(-back) === signed.at(-back) && back < Math.min(words.length, signed.length) - from) back++
    // Two words before the change are kept. "mức phạt tối đa 8%" against "mức phạt không quá 8%"
    // gives "mức phạt tối đa" and "mức phạt không quá".
    const part = (all: string[]) => all.slice(Math.max(0, from - 2), all.length - back + 1).join(' ')
    // More than twice the length means that the end was found in some later paragraph, so nothing
    // is reported.
    return signed.length > words.length * 2 ? [] : [{ cu: part(words), moi: part(signed) }]
  })
}

interface Copy {
  text: string
  files: { base64: string }[]
}
export const readCopy = onFileThread(import.meta.url, 'readCopy', async ({ text, files }: Copy) => {
  const { pageTexts } = await import('#utils/papers/pdf-reading')
  const pages: string[] = []
  for (const { base64 } of files) pages.push(...(await pageTexts(Buffer.from(base64, 'base64'))))
  return pages.join('').trim() ? JSON.stringify(printedCopy(pages.join('\n'), text)) : undefined
})

scriptAnswers('hosomuasam', ({ system, text = '', files = [] }) =>
  system !== SIGNED_COPY_PROMPT || files.some(({ mimeType }) => mimeType !== 'application/pdf')
    ? undefined
    : readCopy({ text, files }),
)
