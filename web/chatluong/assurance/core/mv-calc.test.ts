/*
 * Checks the statistics of method validation against published tables, worked examples and edge
 * cases, then the reading of pasted cells. The critical values come first because the precision
 * verdicts rest on them. Precision and uncertainty return either figures or a reason in `loi`, so
 * a test must rule out the reason before it reads the figures.
 */
import { expect, test } from 'vitest'
import { cochranTra, docDan, inverseF, grubbsTra, tinhDoChum, tinhU, inverseT } from './mv-calc'

test('critical values are those of the published tables', () => {
  const found = [
    grubbsTra(5, 0.05), grubbsTra(5, 0.01), grubbsTra(3, 0.05), grubbsTra(3, 0.01),
    cochranTra(5, 6, 0.05), cochranTra(5, 6, 0.01), cochranTra(4, 6, 0.05), cochranTra(5, 2, 0.05), cochranTra(5, 2, 0.01),
    inverseT(0.05, 10), inverseF(0.95, 5, 10),
  ] // prettier-ignore
  const tables = [1.715, 1.764, 1.154, 1.155, 0.506, 0.588, 0.5895, 0.841, 0.928, 2.228, 3.326]
  // Matched by position: both lists must keep the same order.
  for (const [at, value] of tables.entries()) expect(found[at], `${value}`).toBeCloseTo(value, 3)
})

// Worked by hand after ISO 5725-2, 7.4: two analysts with 10, 12 and 14, 16; means 11 and 15, both variances 2.
// s_r² = 4/2 = 2, s_L² = (16 − 2)/2 = 7, s_R² = 9.
test('precision of an experiment worked by hand, and one whose analysts do not differ', () => {
  // The third analyst has no numeric result and drops out, so p is 2.
  const found = tinhDoChum(
    [
      [10, 12],
      [14, 16],
      [null, 'x'],
    ],
    { r: 4, R: 8.4852813742385695, rPct: '' },
  )
  expect(found).toMatchObject({ p: 2, m: 13, T: { T1: 52, T2: 692, T3: 4, T4: 8 }, s2Lam: false })
  // Two means are too few for Grubbs, which needs three. The limits equal the found values, r =
  // 2√2·√2 = 4 and R = 2√2·3, and a limit must be larger to pass; an empty one is not judged.
  expect(found).toMatchObject({
    grubbs: { danhGia: '—' },
    cochran: { C: 0.5, danhGia: 'Đạt' },
    danhGia: { r: 'Không đạt', R: 'Không đạt', rPct: '—' },
  })
  if (found.loi !== undefined) throw new Error(found.loi)
  expect([found.s2r, found.s2L, found.s2R].map((one) => +one.toFixed(9))).toEqual([2, 7, 9])
  expect(found.R).toBeCloseTo(8.48528137, 7)

  const same = tinhDoChum([
    [10, 10.2],
    [10.1, 10.1],
    [10, 10.2],
  ])
  // All means are 10.1, so the variance between analysts comes out below zero and counts as 0; R
  // then equals r.
  expect(same).toMatchObject({ s2L: 0, s2Lam: true, cochran: { danhGia: 'Đạt' } })
  expect((same as { R: number }).R).toBeCloseTo(0.3266, 4)
  expect(tinhDoChum([[1, 2], []])).toMatchObject({ p: 1, loi: 'Cần ít nhất 2 kiểm nghiệm viên có số liệu' })
})

// Sulphur in coal, the first level of the example in ISO 5725-2, annex B: m = 0,690, s_r = 0,015, s_R = 0,026.
test('precision of the example that the standard publishes', () => {
  const found = tinhDoChum([
    [0.71, 0.71, 0.7, 0.71],
    [0.69, 0.67, 0.68],
    [0.66, 0.65, 0.69],
    [0.67, 0.65, 0.66],
    [0.7, 0.69, 0.66, 0.71, 0.69],
    [0.73, 0.74, 0.73],
    [0.71, 0.71, 0.69],
    [0.7, 0.65, 0.68],
  ])
  if (found.loi !== undefined) throw new Error(found.loi)
  expect([found.m, found.sr, found.sR].map((one) => one.toFixed(3))).toEqual(['0.690', '0.015', '0.026'])
  // The analysts have 3, 4 or 5 results; Cochran takes the most frequent count, 3.
  expect(found).toMatchObject({ grubbs: { danhGia: 'Đạt' }, cochran: { n: 3, danhGia: 'Đạt' } })
})

// Three times 0.1 averages slightly above 0.1, two times exactly 0.1; that difference must not
// count as spread.
test('results that are all the same have no spread, however a computer adds them up', () => {
  const same = [0.1, 0.1, 0.1]
  const found = tinhDoChum([same, same, [0.1, 0.1]])
  expect(found).toMatchObject({ r: 0, R: 0, s2Lam: false, grubbs: { danhGia: '—' }, cochran: { danhGia: '—' } })
})

test('uncertainty counts the bias', () => {
  const given = { SR: 0.05, Sr: 0.03, n: 2, p: 10, ganDinh: 1, ptn: 0.98 }
  const found = tinhU(given)
  expect(found.loi).toBeUndefined()
  // d = 1 − 0.98 = 0.02 and uDelta² = (0.0025 − 0.00045)/10 = 0.000205, so U = 2·√0.003105.
  expect((found as { U: number }).U).toBeCloseTo(0.1114, 4)
  expect(tinhU({ ...given, SR: 0.02 })).toMatchObject({ uDelta: 0, amTrongCan: true })
  expect(tinhU({ ...given, p: 0 })).toEqual({ loi: 'Thiếu SR, Sr, n, p hoặc độ chệch' })
})

test('pasted cells are read as the spreadsheet wrote them', () => {
  // A single group as in 1.234 stays a decimal; two groups, or a comma after them, make the dots
  // thousands separators. Whatever fits no pattern stays text.
  expect(docDan('1.234,5\t1.234.567\t1.234\t-0,016\r\n \t \n0,5\t\t1,234.5\t1.234.5678')).toEqual([
    [1234.5, 1234567, 1.234, -0.016],
    [0.5, null, '1,234.5', '1.234.5678'],
  ])
})
