// The formulas of computed form fields: a small language of its own, which reads nothing but the form's values.
import { isDay } from '#utils/dates'

type Value = number | string | boolean | undefined
type Token = { kind: 'number'; value: number } | { kind: 'text' | 'name' | 'sign'; value: string }

const TOKEN = /\s+|(\d+(?:\.\d+)?)|'([^']*)'|"([^"]*)"|([A-Za-z_]\w*)|(>=|<=|==|!=|&&|\|\||[-+*/%(),?:!><])/y

function fmTokenize(text: string): Token[] {
  const tokens: Token[] = []
  for (TOKEN.lastIndex = 0; TOKEN.lastIndex < text.length;) {
    const at = TOKEN.lastIndex
    const found = TOKEN.exec(text)
    if (!found) throw new Error(`Nothing of a formula at ${at}`)
    const [, number, single, double, name, sign] = found
    if (number !== undefined) tokens.push({ kind: 'number', value: Number(number) })
    else if (name !== undefined) tokens.push({ kind: 'name', value: name })
    else if (sign !== undefined) tokens.push({ kind: 'sign', value: sign })
    else if (single !== undefined || double !== undefined) tokens.push({ kind: 'text', value: single ?? double! })
  }
  return tokens
}

const NUMERIC = /^\s*([+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?)/i
const WITH_COMMA = /^\s*[+-]?\d+,\d+\s*$/
const TIME = /^(\d\d):(\d\d)$/

/**
 * What is not filled in counts as 0; a text that is no number is none. Days count in days and times of day in hours, so
 * that they compare, and their difference says how long.
 */
function fmNum(value: unknown): number {
  if (typeof value === 'number') return value
  if (isDay(value)) return Date.parse(value) / 86_400_000
  if (typeof value !== 'string') return value === true ? 1 : 0
  if (!value.trim()) return 0
  const [, hours, minutes] = TIME.exec(value) ?? []
  if (hours) return +hours + +minutes! / 60
  return Number(NUMERIC.exec(WITH_COMMA.test(value) ? value.replace(',', '.') : value)?.[1] ?? NaN)
}

const isPlainText = (value: Value) => typeof value === 'string' && !NUMERIC.test(value)

/** As people read it: numbers without exponent, truth as the result of a check. */
function written(value: Value): string {
  if (value === undefined) return ''
  if (typeof value === 'boolean') return value ? 'Đạt' : 'Không đạt'
  if (typeof value === 'number' && Math.abs(value) >= 1e21 && Number.isFinite(value))
    return value.toLocaleString('en-US', { useGrouping: false })
  return String(value === 0 ? 0 : value)
}

const toPlaces = (value: number, scale: number) => {
  if (scale > 1 && Number.isInteger(value)) return value
  const scaled = value * scale
  return Number.isFinite(scaled) ? Math.round(scaled) / scale : value
}

export type Functions = Record<string, (numbers: number[], values: Value[]) => Value>
const functions: Functions = {
  ABS: ([x = NaN]) => Math.abs(x),
  ROUND: ([x = NaN, places]) => toPlaces(x, 10 ** (places || 0)),
  MIN: (numbers) => Math.min(...numbers),
  MAX: (numbers) => Math.max(...numbers),
  SUM: (numbers) => numbers.reduce((sum, x) => sum + x, 0),
  AVG: (numbers) => (numbers.length ? numbers.reduce((sum, x) => sum + x, 0) / numbers.length : 0),
  IF: (_, [test, yes, no]) => (test ? yes : no),
  NUM: ([x]) => x,
}

const compare: Record<string, (a: number | string, b: number | string) => boolean> = {
  '>': (a, b) => a > b,
  '<': (a, b) => a < b,
  '>=': (a, b) => a >= b,
  '<=': (a, b) => a <= b,
  '==': (a, b) => a === b,
  '!=': (a, b) => a !== b,
}
const relate = (sign: string, a: Value, b: Value) =>
  isPlainText(a) || isPlainText(b) ? compare[sign]!(written(a), written(b)) : compare[sign]!(fmNum(a), fmNum(b))

function calculate(sign: string, a: Value, b: Value): Value {
  if (sign === '+') return isPlainText(a) || isPlainText(b) ? written(a) + written(b) : fmNum(a) + fmNum(b)
  if (sign === '-') return fmNum(a) - fmNum(b)
  if (sign === '*') return fmNum(a) * fmNum(b)
  if (sign === '%') return fmNum(a) % fmNum(b)
  return fmNum(b) ? fmNum(a) / fmNum(b) : ''
}

/** Every operand is read and worked out, also of the branch that is not taken. */
class Reader {
  private at = 0
  constructor(
    private readonly tokens: Token[],
    private readonly scope: Readonly<Record<string, unknown>>,
    private readonly known = functions,
  ) {}

  /** All of the formula has been read. */
  get isThrough() {
    return this.at >= this.tokens.length
  }

  /** The next token, if it is one of these signs. */
  private take(...signs: string[]) {
    const token = this.tokens[this.at]
    if (token?.kind !== 'sign' || !signs.includes(token.value)) return undefined
    this.at++
    return token.value
  }
  private demand(sign: string) {
    if (!this.take(sign)) throw new Error(`Missing ${sign}`)
  }

  conditional(): Value {
    const test = this.logical()
    if (!this.take('?')) return test
    const yes = this.conditional()
    this.demand(':')
    const no = this.conditional()
    return test ? yes : no
  }
  /** Both signs bind alike: `a || b && c` is `(a || b) && c`. */
  private logical(): Value {
    let left = this.relational()
    for (let sign; (sign = this.take('&&', '||'));) {
      const right = this.relational()
      left = sign === '&&' ? left && right : left || right
    }
    return left
  }
  private relational(): Value {
    let left = this.additive()
    for (let sign; (sign = this.take(...Object.keys(compare)));) left = relate(sign, left, this.additive())
    return left
  }
  private additive(): Value {
    let left = this.multiplicative()
    for (let sign; (sign = this.take('+', '-'));) left = calculate(sign, left, this.multiplicative())
    return left
  }
  private multiplicative(): Value {
    let left = this.operand()
    for (let sign; (sign = this.take('*', '/', '%'));) left = calculate(sign, left, this.operand())
    return left
  }

  private operand(): Value {
    if (this.take('(')) {
      const value = this.conditional()
      this.demand(')')
      return value
    }
    if (this.take('-')) return -fmNum(this.operand())
    if (this.take('!')) return !this.operand()
    const token = this.tokens[this.at++]
    if (!token || token.kind === 'sign') throw new Error('Missing operand')
    if (token.kind !== 'name') return token.value
    return this.take('(') ? this.call(token.value) : this.named(token.value)
  }
  private call(name: string): Value {
    const values: Value[] = []
    if (!this.take(')')) {
      do values.push(this.conditional())
      while (this.take(','))
      this.demand(')')
    }
    const key = name.toUpperCase()
    return Object.hasOwn(this.known, key) ? this.known[key]!(values.map(fmNum), values) : ''
  }
  private named(name: string): Value {
    if (/^true$/i.test(name)) return true
    if (/^false$/i.test(name)) return false
    return Object.hasOwn(this.scope, name) ? ((this.scope[name] ?? undefined) as Value) : ''
  }
}

/** What a computed field shows; '' for a formula that cannot be worked out. `more`: functions beside our own. */
export function fmEval(
  formula: string | null | undefined,
  scope: Readonly<Record<string, unknown>>,
  more: Functions = {},
): string {
  if (!formula) return ''
  try {
    const value = new Reader(fmTokenize(formula), scope, { ...functions, ...more }).conditional()
    return written(typeof value === 'number' ? toPlaces(value, 10_000) : value)
  } catch {
    return ''
  }
}

/** Why a formula would show nothing, or a wrong figure, with fields of these keys; '' for a sound one. */
export function formulaProblem(formula: string, keys: readonly string[]): string {
  try {
    const tokens = fmTokenize(formula)
    const reader = new Reader(tokens, {})
    reader.conditional()
    if (!reader.isThrough) return 'Phần cuối của công thức không được tính. Số lẻ viết bằng dấu chấm: 0.5'
    for (const [at, { kind, value }] of tokens.entries()) {
      if (kind !== 'name' || /^(true|false)$/i.test(value)) continue
      const next = tokens[at + 1]
      if (next?.kind === 'sign' && next.value === '(') {
        if (!Object.hasOwn(functions, value.toUpperCase())) return `Không có hàm ${value}`
      } else if (!keys.includes(value)) return `Không có trường nào mang khoá ${value}`
    }
    return ''
  } catch {
    return 'Chưa đọc được công thức này'
  }
}
