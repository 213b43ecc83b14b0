/*
 * Pins down what formulas evaluate to as displayed text, and which message a designer gets for a
 * faulty one. Evaluation is expected to answer '' for a formula it cannot read, not to throw.
 */
import { expect, test } from 'vitest'
import { fmEval, formulaProblem } from './formula'

/**
 * `x` is a number kept as text and `trong` an empty entry; the cases expect both to work in sums,
 * the empty one as 0.
 */
const scope = {
  x: '12',
  y: 3,
  trong: '',
  kq: 'Không đạt',
  sai: false,
  nhan: '2026-12-28',
  tra: '2027-01-04',
  vao: '08:30',
  ra: '08:45',
}

// Differences of dates come in days and of times in hours: 08:45 less 08:30 is 0.25.
test.each([
  ['1/0', ''],
  ['7 % 0', 'NaN'],
  ['2/3', '0.6667'],
  ['2 > 1', 'Đạt'],
  ["'10' < '9'", 'Không đạt'],
  ["'b' > 'a'", 'Đạt'],
  ['0.1 + 0.2 == 0.3', 'Không đạt'],
  ["'5' + 1", '6'],
  ['trong + 5', '5'],
  ["'Lô ' + 5", 'Lô 5'],
  ["IF(x > 10, 'Cao', 'Thấp')", 'Cao'],
  ["IF(kq, 'a', 'b')", 'a'],
  ['1 || 0 && 0', '0'],
  ['0 ? 1 : 0 ? 2 : 3', '3'],
  ['-y * 2 + !sai', '-5'],
  ['abs(-3)', '3'],
  ['FOO(1)', ''],
  ['toString', ''],
  ['constructor(1)', ''],
  ['(1 + 2', ''],
  ['+3', ''],
  ['1 2', '1'],
  ['1 $ 2', ''],
  ['ROUND(2.5)', '3'],
  ['ROUND(-2.5)', '-2'],
  ['ROUND(1234.5678, 2)', '1234.57'],
  ['ROUND(1234, -2)', '1200'],
  ['SUM() + AVG()', '0'],
  ['SUM(x, trong, y)', '15'],
  ['MIN()', 'Infinity'],
  ['tra - nhan', '7'],
  ["nhan == '2026-12-29'", 'Không đạt'],
  ['ra > vao', 'Đạt'],
  ['ra - vao', '0.25'],
  ['1000000000 * 1000000000000', '1000000000000000000000'],
])('%s', (formula, shown) => expect(fmEval(formula, scope)).toBe(shown))

test('a formula that nests without end', () => expect(fmEval('('.repeat(100_000), {})).toBe(''))

// The list passed in holds the keys that exist, so `khoi_luong` is reported; '' means no problem.
test.each([
  ['can - IF(bi > 0, bi, 0)', ''],
  ['khoi_luong - bi', 'Không có trường nào mang khoá khoi_luong'],
  ['can * 0,5', 'Phần cuối của công thức không được tính. Số lẻ viết bằng dấu chấm: 0.5'],
  ['TONG(can)', 'Không có hàm TONG'],
  ['(can', 'Chưa đọc được công thức này'],
  ['cân', 'Chưa đọc được công thức này'],
])('what the designer says of %s', (formula, problem) => expect(formulaProblem(formula, ['can', 'bi'])).toBe(problem))
