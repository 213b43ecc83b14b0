/*
 * Pins how pasted results are divided among analysts and grades, and which figures come out of
 * them. Figures are expected only where the data carry them; otherwise the object is empty.
 */
import { expect, test } from 'vitest'
import { analystsOf, computeExperiment, figuresOf } from './validation-experiment'

test('a pasted block is cut into analysts by their names, or by the count of their results', () => {
  const column = (count: number) => Array.from({ length: count }, (_, at) => String(at)).join('\n')
  expect(analystsOf(column(13), 6).map(({ name, rows }) => [name, rows.length])).toEqual([
    ['KNV 1', 6],
    ['KNV 2', 6],
    ['KNV 3', 1],
  ])
  // A line without a name falls to 'KNV 1'; following lines with the same name become rows of one
  // analyst.
  expect(analystsOf('\t1\nLan\t2\t5\nLan\t3\nHùng\t4', 6)).toEqual([
    { name: 'KNV 1', rows: [[1]] },
    { name: 'Lan', rows: [[2, 5], [3]] },
    { name: 'Hùng', rows: [[4]] },
  ])
})

test('each grade with results gets its figures; one analyst alone gives none, nor do missing inputs give U', () => {
  const u = { SR: 0.05, Sr: 0.03, n: 2, p: 10, ganDinh: 1, ptn: 0.98 }
  const { kq } = computeExperiment({
    dan: 'A\t10\t1\nA2\t14\t\n',
    hang: ['x', 'y', 'z'],
    nLap: 1,
    gh: {},
    u: { x: u, y: { ...u, ptn: null } },
  })
  // Grade x has 10 and 14 from two analysts, y has a single 1, and z has no column and is left
  // out.
  expect(kq.map(({ hang, dc }) => [hang, dc.p])).toEqual([
    ['x', 2],
    ['y', 1],
  ])
  expect(figuresOf(kq[1]!)).toEqual({})
  expect(figuresOf({ ...kq[0]!, u: null })).toEqual({}) // single results
  const { kq: better } = computeExperiment({ dan: '10\n12\n14\n16', hang: ['x'], nLap: 2, gh: {}, u: { x: u } })
  // Two rows to an analyst give [10, 12] and [14, 16] with the mean 13, so rPct is 4 / 13 = 30.77
  // and RPct is 8.485 / 13 = 65.27.
  expect(figuresOf(better[0]!)).toEqual({ r: 4, rPct: 30.77, R: 8.485, RPct: 65.27, U: 0.1114, bias: 2 })
})
