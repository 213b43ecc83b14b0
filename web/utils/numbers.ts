// Numbers as people here type and read them: decimal comma, a point between thousands.

/**
 * A typed or stored number; null for what is none. A single comma or point is the decimal sign:
 * "22,5" and "22.385" are percentages, hectares, prices. For weights, counts and money take `readAmount`.
 */
export const readNumber = (value: unknown): number | null => read(value, false)

/** Like `readNumber`, but a single separator before exactly three digits parts thousands: "1.500" → 1500. */
export const readAmount = (value: unknown): number | null => read(value, true)

/**
 * Reads back what `showNumber` wrote, also as people type it: a point before three digits parts thousands, a comma is
 * always the decimal sign ("12,125" is no 12.125 kg). For cells that are read again whether or not somebody typed in them.
 */
export function readShown(value: unknown): number | null {
  const pointed = typeof value === 'string' && /^\s*[-+−–]?[1-9]\d{0,2}(\.\d{3})+(,\d+)?\s*%?\s*$/.test(value)
  return readNumber(pointed ? value.replaceAll('.', '') : value)
}

/**
 * Like `readAmount`, for the cells of one column: what one of them shows about the decimal sign holds for all. Beside
 * "12,5" a "12,125" is 12.125 and no twelve thousand.
 */
export function amountsOf(column: readonly unknown[]): (value: unknown) => number | null {
  const texts = column.filter((cell) => typeof cell === 'string').map((cell) => cell.trim())
  const shows = (form: RegExp) => texts.some((text) => form.test(text))
  const commas = shows(/^[+-]?[\d.]+,(\d{1,2}|\d{4,})$|\.\d{3},\d+$/)
  const points = shows(/^[+-]?[\d,]+\.(\d{1,2}|\d{4,})$|,\d{3}\.\d+$/)
  if (commas === points) return readAmount
  const decimal = commas ? /^[+-]?\d{1,3},\d{3}$/ : /^[+-]?\d{1,3}\.\d{3}$/
  return (value) => (typeof value === 'string' && decimal.test(value.trim()) ? readNumber(value) : readAmount(value))
}

/**
 * The cells of a pasted column, so that each says by itself what it was there, whichever way its field reads: beside "12,5" a
 * "12,125" is "12,1250", and a "1.500" is "1500".
 */
export function pastedAmounts(column: readonly string[]): string[] {
  const readHere = amountsOf(column)
  if (readHere === readAmount) return [...column] // nothing tells: the field's own way holds
  return column.map((text) => {
    const number = readHere(text)
    if (number !== readAmount(text)) return `${text}0`
    return number === readNumber(text) ? text : text.replace(/[.,]/g, '')
  })
}

function read(value: unknown, grouped: boolean): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (typeof value !== 'string') return null
  if (/^\d+$/.test(value) || (!grouped && /^\d+\.\d+$/.test(value))) return Number(value) // as most are stored
  let text = value
    .trim()
    .replace(/^[+-]?\d{1,3}(?:[ \u00a0\u202f']\d{3})+(?=$|[.,%])/, (whole) => whole.replace(/[ \u00a0\u202f']/g, ''))
    .replace(/^[−–]/, '-')
    .replace(/\s?%$/, '')
  const points = text.split('.').length - 1
  const commas = text.split(',').length - 1
  if (points && commas) {
    // The last sign parts the decimals, the other one the thousands.
    const decimal = text.lastIndexOf(',') > text.lastIndexOf('.') ? ',' : '.'
    const thousands = decimal === ',' ? '.' : ','
    const [whole = '', ...rest] = text.split(decimal)
    if (rest.length !== 1 || !isGrouped(whole, thousands)) return null
    text = `${whole.split(thousands).join('')}.${rest[0]}`
  } else if (points + commas > 0) {
    const sign = points ? '.' : ','
    if (points + commas > 1 || (grouped && /^[+-]?[1-9]\d{0,2}[.,]\d{3}$/.test(text))) {
      if (!isGrouped(text, sign)) return null
      text = text.split(sign).join('')
    } else text = text.replace(',', '.')
  }
  return /^[+-]?(\d+\.?\d*|\.\d+)$/.test(text) ? Number(text) : null
}

const isGrouped = (text: string, sign: string) => {
  const [first = '', ...groups] = text.replace(/^[+-]/, '').split(sign)
  return /^\d{1,3}$/.test(first) && groups.every((group) => /^\d{3}$/.test(group))
}

/** Halves go away from zero, on the decimal figures that people see: 1.005 → 1.01, 2.5 → 3. */
export function round(value: number, decimals = 0): number {
  // Far from a half there is nothing to doubt.
  if (decimals >= 0 && decimals < 10) {
    const scale = 10 ** decimals
    const size = Math.abs(value) * scale
    const whole = Math.floor(size)
    const rest = size - whole
    if (size < 1e9 && Math.abs(rest - 0.5) > 1e-5) {
      const near = (rest > 0.5 ? whole + 1 : whole) / scale
      return value < 0 && near ? -near : near
    }
  }
  // 15 figures hold what was meant; the 16th is the computer's own error.
  const [figures, exponent = '0'] = Math.abs(value).toPrecision(15).split('e')
  const shifted = Math.round(Number(`${figures}e${+exponent + decimals}`))
  const [rounded, back = '0'] = String(shifted).split('e')
  const result = Number(`${rounded}e${+back - decimals}`)
  return value < 0 && result ? -result : result
}

/** What `Intl` writes, whose first format takes a phone 80 ms: longer than all else that a page does at its start. */
function written(value: number, least: number, most: number) {
  const size = Math.abs(value)
  // Of these a number holds no longer all figures.
  if (!(size * 10 ** most < 1e15))
    return value.toLocaleString('vi-VN', { minimumFractionDigits: least, maximumFractionDigits: most })
  const [whole = '', part = ''] = size.toFixed(most).split('.')
  let end = part.length
  while (end > least && part[end - 1] === '0') end--
  const grouped = whole.length > 3 ? whole.replace(/\B(?=(\d{3})+$)/g, '.') : whole
  return `${value < 0 ? '-' : ''}${grouped}${end ? `,${part.slice(0, end)}` : ''}`
}

/**
 * "1.234,50" for (1234.5, 2); '' for no value. Without `decimals` up to three are shown, as many as there are.
 * Texts are read first, so that stored "22,5" and 22.5 look the same.
 */
export function showNumber(value: unknown, decimals?: number): string {
  const number = readNumber(value)
  return number === null ? '' : written(round(number, decimals ?? 3) || 0, decimals ?? 0, decimals ?? 3)
}

/** Shows the values of one column alike: with as many decimals as any of them has, three at most. */
export function columnFormat(values: Iterable<unknown>) {
  const decimals = Math.max(0, ...Array.from(values, (value) => showNumber(value).split(',')[1]?.length ?? 0))
  return (value: unknown) => showNumber(value, decimals)
}

type Values = Iterable<number | null | undefined>
const present = (values: Values) => [...values].filter((value): value is number => Number.isFinite(value))

/** Missing values count as nothing. */
export const sum = (values: Values) => present(values).reduce((total, value) => total + value, 0)

/** Null when there is no value. */
export function mean(values: Values): number | null {
  const numbers = present(values)
  return numbers.length ? sum(numbers) / numbers.length : null
}

/** Sample standard deviation (n − 1); null below two values. */
export function deviation(values: Values): number | null {
  const numbers = present(values)
  if (numbers.length < 2) return null
  const middle = mean(numbers)!
  return Math.sqrt(sum(numbers.map((value) => (value - middle) ** 2)) / (numbers.length - 1))
}
