// The days that a question means: "hôm qua", "7 ngày qua", "tháng 11", "từ 3/12 đến 9/12".
import { addDays, addMonths, daysBetween, isDay, monthRange, today, weekStart } from '#utils/dates'
import { unaccented } from '#utils/text'

export interface Period {
  tu: string
  den: string
}

/** A day without a year is the latest one that is not in the future. */
function dayIn([, day = '', month = '', year = '']: RegExpMatchArray, now: string) {
  const two = (text: string) => text.padStart(2, '0')
  const full = year.length === 2 ? `20${year}` : year
  const found = `${full || now.slice(0, 4)}-${two(month)}-${two(day)}`
  if (!isDay(found)) return ''
  return !full && found > now ? `${Number(now.slice(0, 4)) - 1}${found.slice(4)}` : found
}

const NUMBERS = ['một', 'hai', 'ba', 'bốn', 'năm', 'sáu', 'bảy', 'tám', 'chín', 'mười', 'mười một', 'mười hai']
const WORD = `(${[...NUMBERS].reverse().join('|')}|tư)`
const figure = (word: string) => (word === 'tư' ? 4 : NUMBERS.indexOf(word) + 1)
/** "tháng mười một", "mùng ba", "bảy ngày qua"; "tháng năm nay" names no month. */
const behind = new RegExp(String.raw`(tháng|quý|mùng|mồng) ${WORD}(?!\p{L})(?! (?:nay|ngoái|trước|20\d\d))`, 'gu')
const before = new RegExp(String.raw`(?<!\p{L})${WORD} (?=(?:ngày|tuần|tháng) (?:qua|gần|vừa|nay|đầu|cuối))`, 'gu')

/** "quý IV", as reports write it. */
const ROMAN = ['i', 'ii', 'iii', 'iv']
const roman = /(?<=quý )(iv|i{1,3})(?!\p{L})/gu
/** "12/2026" and "T12/2026", a month without its word. */
const month = /(?<!(?:thang|quy) |[\d/-])\bt?(\d{1,2}[/-]20\d\d)\b/g

const MONTH = String.raw`(?: thang |/)(\d{1,2}|nay|truoc)\b(?:(?: nam |[/-])(\d{4}))?`
const fromTo = new RegExp(
  String.raw`(?<!thang |[\d/-])(\d{1,2}) ?(?:den|-|–) ?(?:ngay |mung |mong )?(\d{1,2})${MONTH}`,
  'g',
)
const single = new RegExp(String.raw`\b((?:ngay|mung|mong|hom|tu|den) )(\d{1,2})${MONTH}`, 'g')

/** The question, folded, with its days as 3/11/2026: speech gives "ngày 3 tháng 11 năm 2026". */
export function withDays(question: string, now = today()): string {
  const day = (number: string, month: string, year = '') => {
    if (/\d/.test(month)) return `${number}/${month}${year && `/${year}`}`
    const [inYear, inMonth] = addMonths(now.slice(0, 7), month === 'nay' ? 0 : -1).split('-')
    return `${number}/${inMonth}/${inYear}`
  }
  const figures = question
    .normalize('NFC')
    .toLowerCase()
    .replace(behind, (_, name: string, word: string) => `${name} ${figure(word)}`)
    .replace(before, (_, word: string) => `${figure(word)} `)
    .replace(roman, (number) => String(ROMAN.indexOf(number) + 1))
  return unaccented(figures)
    .replace(month, 'thang $1')
    .replace(fromTo, (_, first: string, last: string, ...month: [string, string?]) =>
      [first, last].map((number) => day(number, month[0], month[1])).join(' den '),
    )
    .replace(single, (_, word: string, number: string, month: string, year?: string) => word + day(number, month, year))
    .replace(/\bthang (\d{1,2}) ?(den|toi|-|–) ?(\d{1,2})\b(?![/-]\d)/g, 'thang $1 $2 thang $3')
}

/** The same month or quarter, a year ago. */
const yearAgo = /\b(thang|quy) nay (?:cua )?nam (?:ngoai|truoc|roi)\b/g
/** "năm vừa rồi", but not "ba năm qua". */
const LAST_YEAR =
  /(?<!(so voi|cung ky) )\bnam (ngoai|truoc|roi)\b|(?<!(\d|hai|ba|bon|muoi|may|cac|nhung|nhieu) )\bnam (qua|vua (roi|qua))\b/

/** "quý trước", "đầu quý": in January the last one is of the old year. */
const quarter = /\b(?:dau quy(?! \d)|quy (?:nay|(truoc|roi|qua|vua)))\b/g

/** "từ 1/12", "từ tháng 9" go on until today. With its accent: "vật tư tháng 9" is that month's. */
const OPEN = /(?<!\p{L})từ (?=(?:ngày|hôm|mùng|mồng|tháng|quý) |\d+\/\d)(?!.*(?<!\p{L})(?:đến|tới|hết)|.*\d ?[-–] ?\d)/u

export function periodIn(question: string, now = today()): Period | undefined {
  const quarterOf = (back: number) => {
    const [year, month] = addMonths(now.slice(0, 7), -back).split('-')
    return `quy ${Math.ceil(Number(month) / 3)} nam ${year}`
  }
  const text = withDays(question, now)
    .replace(yearAgo, (_, unit: string) =>
      unit === 'quy' ? quarterOf(12) : `thang ${now.slice(5, 7)} nam ${Number(now.slice(0, 4)) - 1}`,
    )
    .replace(quarter, (_, back?: string) => quarterOf(back ? 3 : 0))
  // "từ 1/12 đến nay", "từ đầu tháng đến hôm qua"
  const until = /\bden (?:het )?(?:(hom qua)|nay|hom nay|gio|bay gio)\b/.exec(text)
  const begun = until && namedIn(text.replace(until[0], ''), now)
  const last = until?.[1] ? addDays(now, -1) : now
  if (begun && begun.tu <= last) return { tu: begun.tu, den: last }
  const found = namedIn(text, now)
  return found && OPEN.test(question.normalize('NFC').toLowerCase()) ? { ...found, den: now } : found
}

function namedIn(text: string, now: string): Period | undefined {
  const one = (day: string) => ({ tu: day, den: day })
  const written = [...text.matchAll(/\b(\d{1,2})[/-](\d{1,2})(?:[/-](\d{4}|\d{2}))?\b/g)]
  const days = written.map((found) => dayIn(found, now)).filter(Boolean)
  // Over New Year "30/12 đến 2/1" may end in some days, not a year ago.
  const end = days.at(-1)
  if (end && !written.at(-1)![3] && daysBetween(end, days[0]!) > 183)
    days[days.length - 1] = `${Number(end.slice(0, 4)) + 1}${end.slice(4)}`
  days.sort()
  if (days.length) return { tu: days[0]!, den: days.at(-1)! }
  if (/hom kia/.test(text)) return one(addDays(now, -2))
  if (/(hom|dem) qua/.test(text)) return one(addDays(now, -1))
  if (/(hom|sang|trua|chieu) nay/.test(text)) return one(now)
  const [, count, unit] = /\b(\d{1,3}) (ngay(?! \d)|(?:tuan|thang)(?= (?:qua|gan|vua|nay)))/.exec(text) ?? []
  if (count && unit === 'thang') return { tu: addMonths(now, -Number(count)), den: addDays(now, -1) }
  if (count) return { tu: addDays(now, -Number(count) * (unit === 'tuan' ? 7 : 1)), den: addDays(now, -1) }
  // The latest day of that number.
  const [, number] = /\b(?:ngay|mung|mong|hom) (\d{1,2})\b(?![/-])/.exec(text) ?? []
  if (number) {
    const found = [0, -1, -2].map((back) => `${addMonths(now.slice(0, 7), back)}-${number.padStart(2, '0')}`)
    const day = found.find((one) => isDay(one) && one <= now)
    if (day) return one(day)
  }
  if (/tuan (truoc|roi|qua|vua)/.test(text))
    return { tu: addDays(weekStart(now), -7), den: addDays(weekStart(now), -1) }
  if (/(tuan nay|dau tuan)/.test(text)) return { tu: weekStart(now), den: now }
  const whole = (month: string) => {
    const { from, to } = monthRange(month)
    return { tu: from, den: to < now ? to : now }
  }
  if (/thang (truoc|roi|qua|vua)/.test(text)) return whole(addMonths(now.slice(0, 7), -1))
  const months = [...text.matchAll(/thang (\d{1,2})(?:\s*[/-]\s*(\d{4}))?\b/g)]
  const thisYear = Number(now.slice(0, 4))
  const named = /\bnam (20\d\d)\b/.exec(text)?.[1] ?? (LAST_YEAR.test(text) ? String(thisYear - 1) : undefined)
  const found = months.flatMap(([, month = '', written = named]) => {
    if (Number(month) < 1 || Number(month) > 12) return []
    const one = `${written ?? thisYear}-${month.padStart(2, '0')}`
    return !written && one > now.slice(0, 7) ? `${thisYear - 1}${one.slice(4)}` : one
  })
  found.sort()
  if (found.length) return { tu: whole(found[0]!).tu, den: whole(found.at(-1)!).den }
  if (/(thang nay|dau thang)/.test(text)) return whole(now.slice(0, 7))
  const [, part, side] = /\b(\d{1,2}) thang (dau|cuoi) (?:cua )?nam\b/.exec(text) ?? []
  if (Number(part) >= 1 && Number(part) <= 12) {
    const [first, last] = side === 'dau' ? [0, Number(part) - 1] : [12 - Number(part), 11]
    const begins = addMonths(`${named ?? thisYear}-01`, first)
    const back = !named && begins > now.slice(0, 7) ? -12 : 0
    return { tu: `${addMonths(begins, back)}-01`, den: whole(addMonths(begins, last - first + back)).den }
  }
  const [, quarter] = /\bquy ([1-4])\b/.exec(text) ?? []
  if (!quarter && !named && !/nam nay|(ca|dau) nam/.test(text)) return undefined
  const [first, last] = quarter ? [Number(quarter) * 3 - 2, Number(quarter) * 3] : [1, 12]
  const two = (month: number) => String(month).padStart(2, '0')
  const year = named ?? (`${thisYear}-${two(first)}` > now.slice(0, 7) ? thisYear - 1 : thisYear)
  return { tu: `${year}-${two(first)}-01`, den: whole(`${year}-${two(last)}`).den }
}
