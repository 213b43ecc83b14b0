// The trace speaks English to buyers and inspectors and Vietnamese to the company, whatever the page around it does.
import { redraw } from '#components/screens'
import { dayOf, showDay, type StoredDate } from '#utils/dates'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { showNumber } from '#utils/numbers'

const KEY = 'traceLang'
export let language: 'en' | 'vi' = deviceText(KEY) === 'vi' ? 'vi' : 'en'

export function setLanguage(next: typeof language) {
  language = next
  keepOnDevice(KEY, next)
  redraw()
}

export const bilingual = (vi: string, en: string) => (language === 'en' ? en : vi)

/** "58.527 kg" would be 58 kg to a buyer: in English it reads "58,527", as on the statement's paper. */
export function localFigure(value: unknown, decimals?: number) {
  const text = showNumber(value, decimals)
  return bilingual(
    text,
    text.replace(/[.,]/g, (sign) => (sign === '.' ? ',' : '.')),
  )
}

/** "01/09/2026" would be a day in January to many buyers: in English it reads "2026-09-01", as on that paper, too. */
export const localDay = (day: StoredDate) => bilingual(showDay(day), dayOf(day))

/** Numbers of trolleys begin again every day: packages name that of 13 February "73~0213". */
export function trolleyName(name: string | number): string {
  const [number = '', of = ''] = String(name).split('~')
  const [, month, day] = /^(\d\d)(\d\d)$/.exec(of) ?? []
  return day ? `${number} (${bilingual(`${day}/${month}`, `${month}-${day}`)})` : number
}

/** Kinds of organisation in a name without accents, and how they are called in English. */
const ORGANISATION_KINDS: readonly (readonly [RegExp, string])[] = [
  [/\b(cong ty|cty) tnhh( mtv| mot thanh vien)?\b/i, 'Co., Ltd.'],
  [/\b(cong ty co phan|ctcp)\b/i, 'JSC'],
  [/\b(cong ty|cty)\b/i, 'Company'],
  [/\bhop tac xa\b/i, 'Cooperative'],
  [/\bnong truong\b/i, 'Farm'],
  [/\bnha may\b/i, 'Factory'],
  [/\bdoi( san xuat)?\b/i, 'Production Team'],
  [/\bto( san xuat| sx)\b/i, 'Group'],
]

export function organisationName(name = '') {
  if (language === 'vi' || !name.trim()) return name
  const plain = name.trim().normalize('NFD').replace(/\p{M}/gu, '').replace(/đ/g, 'd').replace(/Đ/g, 'D')
  for (const [pattern, label] of ORGANISATION_KINDS) {
    if (!pattern.test(plain)) continue
    const rest = plain
      .replace(pattern, '')
      .replace(/[\s_]+/g, ' ')
      .trim()
    return rest ? `${rest} ${label}` : label
  }
  return plain
}
