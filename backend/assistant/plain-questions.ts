// Which tool answers a question while no hosted model is set: the one whose subject it names, if it asks for nothing else.
import { scriptAnswers } from '#backend/outside/ai'
import { type Factory, factories } from '#records/factories'
import { isDay } from '#utils/dates'
import { unaccented } from '#utils/text'
import { periodIn, withDays } from './period'
import type { Params } from './tools'

/** What the model answers: a tool with its parameters, or words of its own, or what it lacks. */
export interface Plan {
  congCu?: string
  thamSo?: Params
  traLoi?: string
  can?: string
}

/** These words, also where they are typed without accents. */
const said = (words: string) => new RegExp(String.raw`(?<![\p{L}\d])(${words}|${unaccented(words)})(?![\p{L}\d])`, 'gu')

/** "a1", "nhà máy veloa": teams have the same names. */
const called = (code: string, { shortName }: Factory) => `${code}|nhà máy ${shortName}`.toLowerCase()
const places = Object.entries(factories).map(([code, factory]) => ({ code, words: called(code, factory) }))
const anyPlace = places.map(({ words }) => words).join('|')

/** What each tool knows, in the words of those who ask. The first that is named answers. */
const subjects: Record<string, RegExp> = {
  ca_truc: said('ca trực|trực|bảo vệ'),
  viec: said('việc gì|việc (cần|phải) (xử lý|làm)|dữ liệu sai'),
  nhien_lieu: said('nhiên liệu|xăng|lít|(bao nhiêu|ví) dầu'),
  kiem_nghiem: said('kiểm nghiệm|chất lượng|phiếu kn'),
  nhan_su: said('nhân sự|nhân viên|bao nhiêu người'),
  lo_thanh_pham: said(`lô thành phẩm|thành phẩm|bao nhiêu lô|${anyPlace}|nhà máy`),
  san_luong: said('sản lượng|quy khô|mủ|tình hình sản xuất'),
}

/**
 * What a question may say beside its subject: its days, its unit, how the answer is to look. Any other word asks for more than
 * the tools know: the yield of a team is no answer about its trees.
 */
const BESIDE = said(
  [
    'hôm|sáng|trưa|chiều|kia|nay|qua|này|ngày|tuần|tháng|quý|năm|vụ|trước|ngoái|vừa|rồi|gần|đây|đầu|cuối|cả|từ|đến|tới nay|hết',
    'mùng|mồng|thứ|chủ nhật|một|hai|ba|bốn|tư|sáu|bảy|tám|chín|mười|i|ii|iii|iv|t?\\d+',
    'công ty|các|những|mỗi|từng|toàn|tất cả|đội|nhà máy|đơn vị|phòng|ban|vườn|vườn cây|hạng|loại|tôi|em|mình|chúng tôi|chúng ta',
    'cho|xem|biết|hỏi|hãy|ơi|nhé|ạ|với|và|theo|của|ở|tại|trong|về|thì|là|bao nhiêu|mấy|thế nào|ra sao|nào|gì|có|không|được|còn|đã',
    'ra|làm|đang|hiện|cần|xử lý|đáng chú ý|báo cáo|số liệu|kết quả|tình hình|tổng|cộng|bảng|biểu đồ|danh sách|sản lượng|sản xuất',
    'cao nhất|thấp nhất|nhiều nhất|ít nhất|nhất|quy khô|mủ|kg|tấn|ví|dầu|lô|người|số|lượng mủ|khối lượng',
  ].join('|'),
)

function planOf(system: string, text: string): Plan {
  // Else yesterday's figures would answer for the 31st of February.
  const days = withDays(text).matchAll(/\b(\d{1,2})\/(\d{1,2})(?:\/(\d{4}))?\b/g)
  const wrongDay = [...days].find(
    ([, day, month, year = '2024']) => !isDay(`${year}-${month!.padStart(2, '0')}-${day!.padStart(2, '0')}`),
  )
  if (wrongDay) return { can: `Không có ngày ${wrongDay[0]}` }

  const asked = text.normalize('NFC').toLowerCase()
  const names = (words: RegExp) => asked.search(words) >= 0
  const isKnown = (name: string) => system.includes(`\n- ${name}: `)
  const [congCu, subject] = Object.entries(subjects).find(([name, words]) => isKnown(name) && names(words)) ?? []
  const [, listed = ''] = /\nĐội: ([^.]*)\./.exec(system) ?? []
  const team = listed.split(', ').find((name) => name && names(said(name.toLowerCase())))
  const nhaMay = places.find(({ words }) => names(said(words)))?.code
  const rest = [said(anyPlace), subject, team && said(team.toLowerCase()), BESIDE].reduce<string>(
    (left, words) => (words ? left.replace(words, ' ') : left),
    asked,
  )
  if (!congCu || /[\p{L}\d]/u.test(rest)) return { can: 'Chưa có nguồn số liệu cho câu hỏi này' }
  return { congCu, thamSo: { ...periodIn(text), ...(team && { doi: team }), ...(nhaMay && { nhaMay }) } }
}

scriptAnswers(
  'hoiai',
  ({ system = '', text = '', files }) =>
    JSON.stringify(
      // Its words alone would lead to figures that have nothing to do with the file.
      files?.length
        ? ({ can: 'Đọc tệp đính kèm: máy chủ chưa nối với dịch vụ AI' } satisfies Plan)
        : planOf(system, text.slice(0, 2000)),
    ),
  { invents: false }, // the tools read the company's own figures
)
