/*
 * Checks the way from pasted text to the figures of a grade: `docDan` cuts the text into cells,
 * `analystsOf` groups the rows, and `computeExperiment` and `entryFigures` turn them into
 * precision and uncertainty. Tabs in the samples separate columns, and an empty first cell means
 * that the row has no name of its own.
 */
import { expect, test } from 'vitest'
import { docDan } from './mv-calc'
import { analystsOf, computeExperiment, entryFigures } from './validation-experiment'

test('a pasted block is cut into analysts by their names, or by the count of their results', () => {
  const column = (count: number) => Array.from({ length: count }, (_, at) => String(at)).join('\n')
  expect(analystsOf(docDan(column(13)), 6).map(({ name, rows }) => [name, rows.length])).toEqual([
    ['KNV 1', 6],
    ['KNV 2', 6],
    ['KNV 3', 1],
  ])
  // A count of 0 is raised to 1, so each row becomes an analyst.
  expect(analystsOf(docDan(column(3)), 0)).toHaveLength(3) // as a script stored it
  expect(analystsOf(docDan('\t1\nLan\t2\t5\nLan\t3\nHùng\t4'), 6)).toEqual([
    { name: 'KNV 1', rows: [[1]] },
    { name: 'Lan', rows: [[2, 5], [3]] },
    { name: 'Hùng', rows: [[4]] },
  ])
  expect(analystsOf(docDan('Lan\t1\n\t2\nHùng\t3\nLan\t4\n\t5'), 6), 'in rounds').toEqual([
    { name: 'Lan', rows: [[1], [2], [4], [5]] },
    { name: 'Hùng', rows: [[3]] },
  ])
})

test('each grade with results gets its figures; one analyst alone gives none, nor do missing inputs give U', () => {
  // All six inputs are needed for U, which is why a null `ptn` withholds it from grade y.
  const u = { SR: 0.05, Sr: 0.03, n: 2, p: 10, ganDinh: 1, ptn: 0.98 }
  const { kq } = computeExperiment({
    dan: 'A\t10\t1\nA2\t14\t\n',
    hang: ['x', 'y', 'z'],
    nLap: 1,
    gh: {},
    u: { x: u, y: { ...u, ptn: null } },
  })
  expect(kq.map(({ hang, dc }) => [hang, dc.p])).toEqual([
    ['x', 2],
    ['y', 1],
  ])
  // A2 has no result for y but keeps its place as undefined, so the list still lines up with the
  // analysts.
  expect(kq[1]!.analyst).toMatchObject([{ n: 1, tb: 1 }, undefined])
  expect(entryFigures(kq[1]!)).toEqual({})
  expect(entryFigures({ ...kq[0]!, u: null })).toEqual({}) // single results
  // Two analysts with 10, 12 and 14, 16: the mean is 13, the standard deviations are √2 within and
  // 3 overall. Times 2√2 they give r = 4 and R = 8.485, and over 13 the percentages.
  const { kq: better } = computeExperiment({ dan: '10\n12\n14\n16', hang: ['x'], nLap: 2, gh: {}, u: { x: u } })
  expect(entryFigures(better[0]!)).toEqual({ r: 4, rPct: 30.77, R: 8.485, RPct: 65.27, U: 0.1114, bias: 2 })
})

test('cells that count for nothing are named: a stray text makes the first column one of names', () => {
  const found = (dan: string) => computeExperiment({ dan, hang: ['x', 'y'], nLap: 2, gh: {}, u: {} }).leftOut
  expect(found('1\t2\n3\t4')).toEqual([])
  // '<0,1' is text, so the first column is read as names and the 1 above it is lost as a result.
  expect(found('1\t2\n<0,1\t4')).toEqual([1])
  expect(found('Lan\t2\nHùng\t4\nTrung bình\t3')).toEqual(['Trung bình']) // no third analyst
  expect(found('Lan\t1,234.5\t4\t5\n\t6\t7')).toEqual(['1,234.5', 5])
})
