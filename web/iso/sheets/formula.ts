// The formulas of a spreadsheet, as spreadsheet programs work them out: what forms of the management system use of them.
import { today } from '#utils/dates'
import { dateOf, serialOfDate, shownAs } from '#utils/papers/cell-format'

/** An error in a cell disturbs only what uses that cell. */
export type CellValue = number | string | boolean | null | SheetError
/** Rows of cells. */
type Area = CellValue[][]
/**
 * A reference gives an area even when it names a single cell; `one` takes the cell out of it.
 */
type Value = CellValue | Area

/** "#DIV/0!": stands in the cell, and IFERROR catches it. */
export class SheetError extends Error {}
/**
 * The code is the message of the error, and `caught` hands it on from there. The return type
 * `never` lets the call stand inside an expression.
 */
const fail = (code: string): never => {
  throw new SheetError(code)
}
/** Only a spreadsheet program can work this out. */
const unknown = (what: string): never => {
  // A plain `Error` and not a `SheetError`, so IFERROR in a formula cannot swallow it.
  throw new Error(`Unknown in a formula: ${what}`)
}

/**
 * The order of the alternatives matters. Cells are tried before names, and what follows a cell may
 * not be a letter, digit, dot or "(": LOG10( is therefore a name and not the cell LOG10. "<>" and
 * "<=" stand before the single signs, or they would fall into two. The sticky flag leaves no gap
 * between two matches.
 */
const TOKEN =
  /\s+|(\d+\.?\d*(?:E[+-]?\d+)?|\.\d+)|"((?:[^"]|"")*)"|((?:'(?:[^']|'')+'|[\p{L}\w.]+)!)?(\$?[A-Z]{1,3}\$?\d+)(?::(\$?[A-Z]{1,3}\$?\d+))?(?![\w(.])|([A-Z][\w.]*)|(<>|<=|>=|[-+*/^&=<>%(),;])/iuy

interface Token {
  kind: 'number' | 'text' | 'cells' | 'name' | 'sign'
  text: string
  cells?: Reference
}
export interface Reference {
  /** Undefined: the formula's own. */
  sheet?: string
  /**
   * Both ends are in capitals without "$": "$b$1" becomes B1. A single cell is its own end, from
   * B1 to B1.
   */
  from: string
  to: string
}

function tokensOf(formula: string): Token[] {
  const tokens: Token[] = []
  // The expression is shared and remembers its position, so each formula must start it at 0.
  // Spaces match without filling a group and leave no token.
  for (TOKEN.lastIndex = 0; TOKEN.lastIndex < formula.length;) {
    // Kept beforehand, because a failed match sets `lastIndex` back to 0 and the unreadable rest
    // could no longer be named.
    const at = TOKEN.lastIndex
    const found = TOKEN.exec(formula)
    if (!found) return unknown(formula.slice(at))
    const [, number, text, sheet, from, to, name, sign] = found
    if (number !== undefined) tokens.push({ kind: 'number', text: number })
    else if (text !== undefined) tokens.push({ kind: 'text', text: text.replaceAll('""', '"') })
    else if (from) {
      const [first, last = first] = [from, to].map((one) => one?.replaceAll('$', '').toUpperCase())
      // Takes off the "!" and the quotes around the name; a doubled quote inside it becomes a
      // single one further down, so 'a''b'! names the sheet a'b.
      const named = sheet?.slice(0, -1).replace(/^'(.*)'$/s, '$1')
      tokens.push({
        kind: 'cells',
        text: from,
        cells: { sheet: named?.replaceAll("''", "'"), from: first!, to: last! },
      })
    } else if (name) tokens.push({ kind: 'name', text: name.toUpperCase() })
    else if (sign) tokens.push({ kind: 'sign', text: sign })
  }
  return tokens
}

/** The cells that a formula names; undefined for a formula that cannot be read. */
export function referencesOf(formula: string): Reference[] | undefined {
  // Only the tokens are read, nothing is worked out. A formula with an unknown function therefore
  // still tells which cells it rests on, and one without cells gives an empty list.
  try {
    return tokensOf(formula).flatMap(({ cells }) => cells ?? [])
  } catch {
    return undefined
  }
}

const isArea = (value: Value): value is Area => Array.isArray(value)
/**
 * Errors stored in cells are thrown here, at the moment the value is used. An area of more than
 * one cell has no single value and gives #VALUE!; an empty cell comes back as null.
 */
function one(value: Value): Exclude<CellValue, SheetError> {
  const plain = !isArea(value) ? value : value.length === 1 && value[0]!.length === 1 ? value[0]![0]! : undefined
  if (plain instanceof SheetError) throw plain
  return plain === undefined ? fail('#VALUE!') : plain
}

/** Spreadsheets of this country write and read a comma; NaN for what is no number. */
const readText = (written: string) =>
  written.trim() ? Number(/^\s*-?\d+,\d+\s*$/.test(written) ? written.replace(',', '.') : written) : NaN

/**
 * An empty cell is 0, a truth 1 or 0, and a text such as "2,5" is 2.5. Other texts, the empty one
 * included, give #VALUE!.
 */
function number(value: Value): number {
  const plain = one(value)
  if (typeof plain === 'number') return plain
  if (plain === null) return 0
  if (typeof plain === 'boolean') return plain ? 1 : 0
  return Number.isFinite(readText(plain)) ? readText(plain) : fail('#VALUE!')
}
function text(value: Value): string {
  const plain = one(value)
  // Fifteen digits hide the machine's remainder: 0.1+0.2 is written "0,3".
  if (typeof plain === 'number') return String(Number(plain.toPrecision(15))).replace('.', ',')
  return typeof plain === 'boolean' ? (plain ? 'TRUE' : 'FALSE') : (plain ?? '')
}
function truth(value: Value): boolean {
  const plain = one(value)
  return typeof plain === 'string'
    ? /^true$/i.test(plain)
      ? true
      : /^false$/i.test(plain)
        ? false
        : fail('#VALUE!')
    : !!plain
}

/**
 * Leaves errors in place as values, so COUNT and COUNTIF can pass over them; `sound` throws the
 * first one it meets.
 */
const cellsIn = (values: Value[]): CellValue[] => values.flatMap((value) => (isArea(value) ? value.flat() : [value]))
const sound = (area: Area) =>
  area.flat().map((cell) => {
    if (cell instanceof SheetError) throw cell
    return cell
  })
/** Texts in cells do not count; a text that stands in the formula itself is read as a number. */
const numbersIn = (values: Value[]): number[] =>
  values.flatMap((value) =>
    isArea(value) ? sound(value).filter((cell): cell is number => typeof cell === 'number') : [number(value)],
  )

/**
 * In areas, texts and empty cells do not count. A value that stands alone goes through `truth`,
 * where a text other than TRUE or FALSE is an error.
 */
const truths = (values: Value[]): boolean[] =>
  values.flatMap((value) =>
    isArea(value)
      ? sound(value).flatMap((cell) => (typeof cell === 'string' || cell === null ? [] : !!cell))
      : truth(value),
  )

/** Numbers before texts before truths; letter case does not matter, and an empty cell is 0 or no text. */
function order(a: CellValue, b: CellValue): number {
  // An empty cell takes the kind of what it is compared with, so both A1="" and A1=0 hold for an
  // empty A1.
  const blank = (other: CellValue) => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0)
  const [left, right] = [a ?? blank(b), b ?? blank(a)]
  const rank = (value: CellValue) => ['number', 'string', 'boolean'].indexOf(typeof value)
  // Different kinds are settled by rank alone: 5 against "a" gives -1, so the number is less
  // whatever the text says.
  if (rank(left) !== rank(right)) return rank(left) - rank(right)
  const [x, y] = [left, right].map((value) => {
    if (typeof value === 'number') return Number(value.toPrecision(15)) // 0.1 + 0.2 is 0.3
    return typeof value === 'string' ? value.toLocaleLowerCase('vi') : value
  })
  return x! < y! ? -1 : x! > y! ? 1 : 0
}

/**
 * Takes the outcome of `order`, below, at or above 0. Both the operators of formulas and the
 * conditions of COUNTIF look their sign up here.
 */
const relations: Record<string, (order: number) => boolean> = {
  '=': (by) => by === 0,
  '<>': (by) => by !== 0,
  '<': (by) => by < 0,
  '>': (by) => by > 0,
  '<=': (by) => by <= 0,
  '>=': (by) => by >= 0,
}

/** What COUNTIF and its like look for: ">=27", "Đạt", "SVR*". */
function criterion(wanted: Value): (cell: CellValue) => boolean {
  const plain = one(wanted)
  // Signs of two characters come first, or ">=27" would be read as ">" and "=27". Without a sign
  // the condition asks for equality.
  const [, sign = '=', rest = ''] = /^(<>|<=|>=|=|<|>)?(.*)$/s.exec(text(plain))!
  const goal = Number.isFinite(readText(rest)) ? readText(rest) : rest
  if (typeof goal === 'string' && /[*?]/.test(goal) && (sign === '=' || sign === '<>')) {
    // Signs with a meaning in regular expressions are made literal first, and only then do * and ?
    // become patterns. "SVR*" turns into ^SVR.*$ and must fit the whole text.
    const form = goal
      .replace(/[.+^${}()|[\]\\]/g, '\\$&')
      .replaceAll('*', '.*')
      .replaceAll('?', '.')
    const like = new RegExp(`^${form}$`, 'isu')
    return (cell) => (typeof cell === 'string' && like.test(cell)) === (sign === '=')
  }
  // An empty goal asks for empty cells, and "<>" alone for those that hold something.
  if (goal === '') return (cell) => (cell === null || cell === '') === (sign === '=')
  // Only cells of the goal's own kind can fit, save under "<>", which a different kind or an empty
  // cell fulfils. ">=3" over 2, 3, an empty cell and "x" fits one cell.
  return (cell) => {
    if (sign === '<>') return cell === null || typeof cell !== typeof goal || order(cell, goal) !== 0
    return cell !== null && typeof cell === typeof goal && relations[sign]!(order(cell, goal))
  }
}
/**
 * Takes areas and conditions in turn and gives one truth for each cell of the first area. Cells
 * are paired by their position, row after row, so the areas should have the same shape; a cell
 * missing from a later area counts as empty.
 */
function matching(pairs: Value[]): boolean[] {
  const tests = pairs.flatMap((area, at) =>
    at % 2 ? [] : [{ cells: cellsIn([area]), fits: criterion(pairs[at + 1] ?? fail('#VALUE!')) }],
  )
  return (tests[0]?.cells ?? []).map((_, at) => tests.every(({ cells, fits }) => fits(cells[at] ?? null)))
}
/**
 * Sums and means take only numbers, even from places where the condition fits.
 */
const chosen = (area: Value, fits: boolean[]) =>
  cellsIn([area]).filter((cell, at): cell is number => !!fits[at] && typeof cell === 'number')

const total = (numbers: number[]) => numbers.reduce((sum, x) => sum + x, 0)
const mean = (numbers: number[]) => (numbers.length ? total(numbers) / numbers.length : fail('#DIV/0!'))
/**
 * `less` is 1 for a sample and 0 for a whole population. For 2 and 3 the mean is 2.5 and the
 * squares add up to 0.5, which a sample divides by 1. One number alone makes no sample and gives
 * #DIV/0!.
 */
function variance(numbers: number[], less: 0 | 1) {
  if (numbers.length <= less) return fail('#DIV/0!')
  const middle = mean(numbers)
  return total(numbers.map((x) => (x - middle) ** 2)) / (numbers.length - less)
}
/** Half is rounded away from zero, and 1.005 is a half although the machine's 1.005 lies below. */
function rounded(x: number, places: number, way: (x: number) => number = Math.round) {
  // The sign is set aside and put back at the end, since `Math.round` takes -2.5 to -2. 1.005
  // times 100 falls just below 100.5; with fifteen digits it is 100.5 again, which rounds to 101
  // and gives 1.01.
  const [scale, size] = [10 ** places, Math.abs(x)]
  return (Math.sign(x) * way(Number((size * scale).toPrecision(15)))) / scale
}

/**
 * Gives a position from 0, or -1 for none. Exact search takes the first equal cell. The nearest is
 * the last cell of the same kind not above the goal, which makes sense for sorted cells: 25 in 10,
 * 20, 30 gives position 1.
 */
function found(wanted: Value, cells: CellValue[], nearest: boolean) {
  const goal = one(wanted)
  if (!nearest) return cells.findIndex((cell) => cell !== null && order(cell, goal) === 0)
  const fits = cells.map((cell) => cell !== null && typeof cell === typeof goal && order(cell, goal) <= 0)
  return fits.lastIndexOf(true)
}
function lookUp([wanted, area, at, nearest]: Value[], byRows: boolean) {
  const rows = isArea(area!) ? area : fail('#VALUE!')
  // For HLOOKUP the table is turned, columns becoming rows, so the search runs through the first
  // entry of each row in both cases.
  const table = byRows ? rows : rows[0]!.map((_, column) => rows.map((row) => row[column]!))
  const place = found(
    wanted!,
    table.map((row) => row[0]!),
    nearest === undefined || truth(nearest),
  )
  return place < 0 ? fail('#N/A') : (table[place]![number(at!) - 1] ?? fail('#REF!'))
}

function formatted(x: number, format: string): string {
  // A day or year in the format makes "mm" the month; only without them can it mean minutes.
  // "d/m/yy" writes 2 November 2026 as 2/11/26, and a part missing from the list, such as "ddd",
  // is unknown.
  if (/[dy]/i.test(format)) {
    const [yyyy, mm, dd] = dateOf(x).toISOString().slice(0, 10).split('-') as [string, string, string]
    const parts: Record<string, string> = { yyyy, yy: yyyy.slice(2), mm, m: String(+mm), dd, d: String(+dd) }
    return format.toLowerCase().replace(/[a-z]+/g, (part) => parts[part] ?? unknown(format))
  }
  // Formats outside this short list are reported as unknown instead of being shown wrongly.
  return /^((#,##)?(0+|#)(\.0+)?%?|hh:mm(:ss)?)$/.test(format) ? shownAs(x, format) : unknown(format)
}

/**
 * These get their arguments already worked out, so an unknown part or a failing calculation in any
 * argument stops them. Those that must leave an argument alone are in `choosing`.
 */
const functions: Record<string, (...values: Value[]) => Value> = {
  SUM: (...all) => total(numbersIn(all)),
  AVERAGE: (...all) => mean(numbersIn(all)),
  MIN: (...all) => (numbersIn(all).length ? Math.min(...numbersIn(all)) : 0),
  MAX: (...all) => (numbersIn(all).length ? Math.max(...numbersIn(all)) : 0),
  COUNT: (...all) => cellsIn(all).filter((cell) => typeof cell === 'number').length,
  COUNTA: (...all) => cellsIn(all).filter((cell) => cell !== null).length,
  COUNTBLANK: (area) => cellsIn([area!]).filter((cell) => cell === null || cell === '').length,
  PRODUCT: (...all) => numbersIn(all).reduce((product, x) => product * x, 1),
  SUMPRODUCT: (...areas) =>
    total(
      cellsIn([areas[0]!]).map((_, at) =>
        areas.reduce<number>((product, area) => {
          const cell = cellsIn([area])[at]
          return product * (typeof cell === 'number' ? cell : 0)
        }, 1),
      ),
    ),
  MEDIAN: (...all) => {
    const sorted = numbersIn(all).sort((a, b) => a - b)
    // The two middle places are the same one for an odd count. 1, 2, 4, 9 gives the mean of 2 and
    // 4, which is 3; without numbers the filter leaves nothing and `mean` fails.
    return mean([sorted[(sorted.length - 1) >> 1], sorted[sorted.length >> 1]].filter((x) => x !== undefined))
  },
  STDEV: (...all) => Math.sqrt(variance(numbersIn(all), 1)),
  STDEVP: (...all) => Math.sqrt(variance(numbersIn(all), 0)),
  VAR: (...all) => variance(numbersIn(all), 1),
  ABS: (x) => Math.abs(number(x!)),
  ROUND: (x, places = 0) => rounded(number(x!), number(places)),
  ROUNDUP: (x, places = 0) => rounded(number(x!), number(places), Math.ceil),
  ROUNDDOWN: (x, places = 0) => rounded(number(x!), number(places), Math.floor),
  INT: (x) => Math.floor(number(x!)),
  // The result takes the sign of the divisor, unlike the `%` of the language: MOD(-3,5) is -3 + 5
  // = 2.
  MOD: (x, by) => (number(by!) ? number(x!) - number(by!) * Math.floor(number(x!) / number(by!)) : fail('#DIV/0!')),
  SQRT: (x) => (number(x!) < 0 ? fail('#NUM!') : Math.sqrt(number(x!))),
  POWER: (x, by) => number(x!) ** number(by!),
  PI: () => Math.PI,
  AND: (...all) => truths(all).every(Boolean),
  OR: (...all) => truths(all).some(Boolean),
  NOT: (test) => !truth(test!),
  ISBLANK: (value) => one(value!) === null,
  COUNTIF: (...pair) => matching(pair).filter(Boolean).length,
  COUNTIFS: (...pairs) => matching(pairs).filter(Boolean).length,
  SUMIF: (area, wanted, from = area!) => total(chosen(from, matching([area!, wanted!]))),
  // Here the cells to add come first, while SUMIF has them last and falls back on the tested area.
  SUMIFS: (from, ...pairs) => total(chosen(from!, matching(pairs))),
  AVERAGEIF: (area, wanted, from = area!) => mean(chosen(from, matching([area!, wanted!]))),
  VLOOKUP: (...values) => lookUp(values, true),
  HLOOKUP: (...values) => lookUp(values, false),
  MATCH: (wanted, area, kind = 1) => {
    const place = number(kind) < 0 ? unknown('MATCH') : found(wanted!, cellsIn([area!]), number(kind) > 0)
    return place < 0 ? fail('#N/A') : place + 1
  },
  INDEX: (area, row, column = 1) => {
    const rows = isArea(area!) ? area : [[area!]]
    // With a single row and no other column asked for, the one index counts along the row:
    // INDEX(A1:D1,2) is B1.
    const [at, of] = rows.length === 1 && column === 1 ? [1, number(row!)] : [number(row!), number(column)]
    return at < 1 || of < 1 ? unknown('INDEX') : (rows[at - 1]?.[of - 1] ?? (rows[at - 1] ? null : fail('#REF!')))
  },
  LEN: (value) => text(value!).length,
  LEFT: (value, count = 1) => text(value!).slice(0, number(count)),
  // A count of 0 needs its own case, because `slice(-0)` would return the whole text.
  RIGHT: (value, count = 1) => (number(count) ? text(value!).slice(-number(count)) : ''),
  MID: (value, from, count) => text(value!).slice(number(from!) - 1, number(from!) - 1 + number(count!)),
  TRIM: (value) => text(value!).replace(/ +/g, ' ').trim(),
  UPPER: (value) => text(value!).toLocaleUpperCase('vi'),
  LOWER: (value) => text(value!).toLocaleLowerCase('vi'),
  CONCATENATE: (...all) => all.map(text).join(''),
  VALUE: (value) => number(value!),
  TEXT: (value, format) => (typeof one(value!) === 'string' ? text(value!) : formatted(number(value!), text(format!))),
  // `Date.UTC` carries over what goes beyond the calendar, so month 13 is January of the next
  // year.
  DATE: (year, month, day) => serialOfDate(new Date(Date.UTC(number(year!), number(month!) - 1, number(day!)))),
  YEAR: (day) => dateOf(number(day!)).getUTCFullYear(),
  MONTH: (day) => dateOf(number(day!)).getUTCMonth() + 1,
  DAY: (day) => dateOf(number(day!)).getUTCDate(),
  TODAY: () => serialOfDate(new Date(`${today()}T00:00:00Z`)),
}
const same: Record<string, string> = { 'STDEV.S': 'STDEV', 'STDEV.P': 'STDEVP', 'VAR.S': 'VAR', CONCAT: 'CONCATENATE' }

/**
 * Reading a formula yields functions like this one, and values arise only when they are called.
 * That lets IF leave one of its branches alone.
 */
type Read = () => Value

const [always, never] = [() => true, () => false]
/** These do not look at what they do not need. */
const choosing: Record<string, (...parts: Read[]) => Value> = {
  // An omitted second part counts as 0, while a missing third one gives FALSE.
  IF: (test, yes, no) => (truth(test!()) ? (yes?.() ?? 0) : no ? no() : false),
  IFS: (...parts) => {
    for (let at = 0; at + 1 < parts.length; at += 2) if (truth(parts[at]!())) return parts[at + 1]!()
    return fail('#N/A')
  },
  IFERROR: (value, instead) => caught(value!, () => instead!()),
  // Any error other than #N/A is thrown again with its own code.
  IFNA: (value, instead) => caught(value!, (code) => (code === '#N/A' ? instead!() : fail(code))),
  ISERROR: (value) => caught(() => (one(value!()), false), always),
  ISNUMBER: (value) => caught(() => typeof one(value!()) === 'number', never),
  ISTEXT: (value) => caught(() => typeof one(value!()) === 'string', never),
}
function caught(value: Read, instead: (code: string) => Value): Value {
  try {
    // `one` must run inside the `try`: a reference to a cell with an error fails only when its
    // value is taken out. Errors that are not a `SheetError` pass through.
    return one(value())
  } catch (error) {
    if (error instanceof SheetError) return instead(error.message)
    throw error
  }
}

/** From the loosest to the tightest. */
const LEVELS = [['=', '<>', '<', '>', '<=', '>='], ['&'], ['+', '-'], ['*', '/'], ['^']]
function joined(sign: string, a: Value, b: Value): CellValue {
  if (sign === '&') return text(a) + text(b)
  if (relations[sign]) return relations[sign](order(one(a), one(b)))
  // Only from here on must both sides be numbers; joining texts and comparing have returned
  // already.
  const [x, y] = [number(a), number(b)]
  if (sign === '+') return x + y
  if (sign === '-') return x - y
  if (sign === '*') return x * y
  if (sign === '^') return x ** y
  return y ? x / y : fail('#DIV/0!')
}

/** Throws a `SheetError` for what stands in the cell as an error, and another one for what it does not know. */
export function evaluate(formula: string, cells: (reference: Reference) => CellValue[][]): CellValue {
  const tokens = tokensOf(formula)
  // The position in the tokens, shared by all the inner functions. `take` moves it only when the
  // next sign is one of those asked for, so it can be used to try.
  let at = 0
  const take = (...signs: string[]) => {
    const token = tokens[at]
    if (token?.kind !== 'sign' || !signs.includes(token.text)) return undefined
    at++
    return token.text
  }
  const demand = (sign: string) => take(sign) ?? unknown(formula)

  // Each depth first reads the next tighter one on both sides, so 1+2*3 joins 2*3 first. The loop
  // works from the left: 8-2-1 is (8-2)-1 = 5.
  function level(depth: number): Read {
    if (depth === LEVELS.length) return signed()
    let left = level(depth + 1)
    for (let sign; (sign = take(...LEVELS[depth]!));) {
      // Constants hold the sign and the left side of this round. If the function called `left`
      // itself, it would call itself without end, since `left` is replaced by that function.
      const [by, before, after] = [sign, left, level(depth + 1)]
      left = () => joined(by, before(), after())
    }
    return left
  }
  function signed(): Read {
    if (take('+')) return signed()
    // The minus belongs to the operand and binds tighter than "^", as in spreadsheets: -A1^2 with
    // A1 = 2 is 4.
    if (take('-')) {
      const value = signed()
      return () => -number(value())
    }
    let value = operand()
    // Percent signs follow their operand and may repeat; each divides by 100, so 10% is 0.1.
    while (take('%')) {
      const whole = value
      value = () => number(whole()) / 100
    }
    return value
  }
  function operand(): Read {
    if (take('(')) {
      const value = level(0)
      demand(')')
      return value
    }
    const token = tokens[at++]
    if (!token || token.kind === 'sign') return unknown(formula)
    if (token.kind === 'number') return () => Number(token.text)
    if (token.kind === 'text') return () => token.text
    // The cells are asked for only when this function runs, so a branch that IF passes over reads
    // none.
    if (token.kind === 'cells') return () => cells(token.cells!)
    if (!take('('))
      return token.text === 'TRUE' || token.text === 'FALSE' ? () => token.text === 'TRUE' : unknown(token.text)
    return call(same[token.text] ?? token.text)
  }
  function call(name: string): Read {
    const parts: Read[] = []
    if (!take(')')) {
      // A place left empty between separators counts as an empty value, as in IF(A1,,5). Both ","
      // and ";" part the arguments.
      do parts.push(tokens[at]?.kind === 'sign' && [',', ';', ')'].includes(tokens[at]!.text) ? () => null : level(0))
      while (take(',', ';'))
      demand(')')
    }
    if (Object.hasOwn(choosing, name)) return () => choosing[name]!(...parts)
    // Found out while reading, before anything is worked out: an unknown function makes the whole
    // formula unknown even in a branch that IF would not take.
    if (!Object.hasOwn(functions, name)) return unknown(name)
    return () => functions[name]!(...parts.map((part) => part()))
  }

  const value = level(0)
  // Tokens left over mean that the formula was not understood to its end, as with "1 2", and a
  // value of its first part would mislead.
  if (at < tokens.length) return unknown(formula)
  const result = one(value())
  // Catches what overflows or has no real value: 10^400 is infinite and (-8)^0.5 is NaN, and both
  // become #NUM!.
  if (typeof result === 'number' && !Number.isFinite(result)) return fail('#NUM!')
  return result
}
