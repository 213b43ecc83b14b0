// The days that a question means: "hôm qua", "7 ngày qua", "tháng 11", "từ 3/12 đến 9/12".
import { addDays, addMonths, isDay, monthRange, today, weekStart } from '#utils/dates'
import { fold } from '#utils/text'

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

export function periodIn(question: string, now = today()): Period | undefined {
  const text = fold(question)
  const one = (day: string) => ({ tu: day, den: day })
  const days = [...text.matchAll(/\b(\d{1,2})[/-](\d{1,2})(?:[/-](\d{4}|\d{2}))?\b/g)]
    .map((found) => dayIn(found, now))
    .filter(Boolean)
    .sort()
  if (days.length) return { tu: days[0]!, den: days.at(-1)! }
  if (/hom kia/.test(text)) return one(addDays(now, -2))
  if (/hom qua/.test(text)) return one(addDays(now, -1))
  if (/hom nay/.test(text)) return one(now)
  const [, count] = /\b(\d{1,3}) ngay/.exec(text) ?? []
  if (count) return { tu: addDays(now, -Number(count)), den: addDays(now, -1) }
  if (/tuan truoc/.test(text)) return { tu: addDays(weekStart(now), -7), den: addDays(weekStart(now), -1) }
  if (/tuan nay/.test(text)) return { tu: weekStart(now), den: now }
  const whole = (month: string) => {
    const { from, to } = monthRange(month)
    return { tu: from, den: to < now ? to : now }
  }
  if (/thang truoc/.test(text)) return whole(addMonths(now.slice(0, 7), -1))
  const [, month, written] = /thang (\d{1,2})(?:\s*[/-]\s*(\d{4}))?\b/.exec(text) ?? []
  const thisYear = Number(now.slice(0, 4))
  const lastYear = /(?<!(so voi|cung ky) )nam (ngoai|truoc)/.test(text)
  const named = written ?? /\bnam (20\d\d)\b/.exec(text)?.[1] ?? (lastYear ? String(thisYear - 1) : undefined)
  if (month && Number(month) >= 1 && Number(month) <= 12) {
    const found = `${named ?? thisYear}-${month.padStart(2, '0')}`
    return whole(!named && found > now.slice(0, 7) ? `${thisYear - 1}${found.slice(4)}` : found)
  }
  if (/thang nay/.test(text)) return whole(now.slice(0, 7))
  const [, quarter] = /\bquy ([1-4])\b/.exec(text) ?? []
  if (!quarter && !named && !/nam nay|ca nam/.test(text)) return undefined
  const [first, last] = quarter ? [Number(quarter) * 3 - 2, Number(quarter) * 3] : [1, 12]
  const two = (month: number) => String(month).padStart(2, '0')
  const year = named ?? (`${thisYear}-${two(first)}` > now.slice(0, 7) ? thisYear - 1 : thisYear)
  return { tu: `${year}-${two(first)}-01`, den: whole(`${year}-${two(last)}`).den }
}
