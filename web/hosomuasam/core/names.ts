// Names and amounts as procurement documents write them.
import { unaccentedWords } from '#utils/text'
import { ABBREVIATIONS } from '#hosomuasam/constants'
import { lamTron, asNumber } from './numbers'

export { unaccentedWords as boDau }

const CHU_SO = ['không', 'một', 'hai', 'ba', 'bốn', 'năm', 'sáu', 'bảy', 'tám', 'chín']
/** Of the groups of three digits, from the right. */
const TEN = ['', 'nghìn', 'triệu', 'tỷ', 'nghìn tỷ', 'triệu tỷ']

/** 0 to 999 in words. `du`: a higher group stands in front, so that hundreds are always named. */
function docBaSo(n: number, full = false): string {
  const [hundreds, tens, units] = [Math.floor(n / 100), Math.floor(n / 10) % 10, n % 10] as const
  const words: string[] = []
  const named = hundreds > 0 || full
  if (named) words.push(CHU_SO[hundreds]!, 'trăm')
  if (tens === 0) words.push(units && named ? 'lẻ' : '')
  else words.push(...(tens === 1 ? ['mười'] : [CHU_SO[tens]!, 'mươi']))
  if (units === 1 && tens >= 2) words.push('mốt')
  else if (units === 5 && tens >= 1) words.push('lăm')
  else if (units) words.push(CHU_SO[units]!)
  return words.filter(Boolean).join(' ')
}

/** "mười lăm nghìn đồng" */
export function docSo(x: unknown, unit = 'đồng'): string {
  const n = lamTron(asNumber(x))
  if (n < 0) return `âm ${docSo(-n, unit)}`
  if (!n) return `không ${unit}`.trim()
  const words: string[] = []
  for (let at = TEN.length - 1; at >= 0; at--) {
    const group = Math.floor(n / 1000 ** at) % (at === TEN.length - 1 ? Infinity : 1000)
    if (group) words.push(docBaSo(group, words.length > 0), TEN[at]!)
  }
  return [...words, unit].filter(Boolean).join(' ').trim()
}

export const vietHoaDau = (text: string) => text.charAt(0).toLocaleUpperCase('vi') + text.slice(1)

/** A company's name in capitals as it reads inside a sentence: "CÔNG TY TNHH AN PHÁT" → "Công ty TNHH An Phát". */
export function tenThuong(name: string): string {
  const words = name.trim().split(/\s+/)
  return words
    .map((word, at) => {
      const upper = word.toLocaleUpperCase('vi')
      if (ABBREVIATIONS.has(upper)) return upper
      const lower = word.toLocaleLowerCase('vi')
      return at === 1 && lower === 'ty' && words[0]!.toLocaleUpperCase('vi') === 'CÔNG' ? lower : vietHoaDau(lower)
    })
    .join(' ')
}

/** Only capitals need it: a firm that writes "Tin học" on its quotation is called so in the contract, too. */
export const tidyCompanyName = (name: string) =>
  name === name.toLocaleUpperCase('vi') ? tenThuong(name) : name.trim().replace(/\s+/g, ' ')

const wordsOf = (name: string) => new Set(unaccentedWords(name).split(' ').filter(Boolean))

/** 0 to 1: how much of the shorter name stands in the other one. */
export function doGiongTen(a: string, b: string): number {
  const [left, right] = [wordsOf(a), wordsOf(b)]
  const smaller = Math.min(left.size, right.size)
  return smaller ? [...left].filter((word) => right.has(word)).length / smaller : 0
}

/** 1, 2, 3, 5 → "1–3, 5" */
export function gonDaySo(numbers: number[]): string {
  const runs: number[][] = []
  for (const number of numbers) {
    const run = runs.at(-1)
    if (run && run.at(-1) === number - 1) run.push(number)
    else runs.push([number])
  }
  return runs.map((run) => (run.length > 2 ? `${run[0]}–${run.at(-1)}` : run.join(', '))).join(', ')
}
