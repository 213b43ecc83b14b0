/*
 * Checks the 4 ha limit and the choice of lots without a boundary, feeding real `mergedLots`
 * output to plain functions.
 */
import { expect, test } from 'vitest'
import type { Plot } from '#records/plots'
import { mergedLots } from '#sanluong/lots/core/merged-lots'
import { companyYield, missingBoundaries, needsBoundary, requirement } from './core/missing-boundaries'

// Exactly 4 ha belongs to the larger lots, where a point does not help.
test.each([
  [4, true, 'Phải vẽ ranh (≥ 4 ha)', true],
  [3.99, true, 'Đã có toạ độ điểm (< 4 ha)', false],
  [3.99, false, 'Vẽ ranh hoặc nhập 1 điểm toạ độ (< 4 ha)', true],
])('%s ha, point: %s', (dt, coToaDo, text, needed) => {
  expect([requirement({ dt, coToaDo }).join(''), needsBoundary({ dt, coToaDo })]).toEqual([text, needed])
})

test('only yield of this year counts, and only lots that the map does not show', () => {
  const lot = (idvc_danhmuc_lo: string, viDo?: number, kinhDo?: number) => ({ idvc_danhmuc_lo, viDo, kinhDo })
  const lots = mergedLots(
    [lot('VA1', 11.2, 106.7), lot('VA2', 8, 106), lot('VA3'), lot('VA4'), lot('VA5')],
    [
      { code: 'VA-3', loCode: '', area: 3, geometry: {} } as Plot,
      { code: 'VA5', loCode: '', area: 0, geometry: {} } as Plot,
    ],
  )
  const row = (qk: number, year = 2026) => ({ qk, year, dienTich: 2, ten_doi: 'Veloa' })
  // VA3 has a mapped area, VA4 is of 2025 and VA9 is not among the lots; VA5 stays because its
  // plot has area 0.
  const table = { 'va-1': row(10), VA2: row(30), VA3: row(50), VA4: row(900, 2025), VA5: row(5), VA9: row(5) }
  // Empty names force the fallback to `ten_doi`.
  const none = () => ''
  const found = missingBoundaries(lots, table, { doiName: none, toName: none })
  // VA2 has no valid point: latitude 8 lies on the excluded limit.
  expect(found.map(({ code, qk, doi, dt, coToaDo }) => [code, qk, doi, dt, coToaDo])).toEqual([
    ['VA2', 30, 'Veloa', 2, false],
    ['VA1', 10, 'Veloa', 2, true],
    ['VA5', 5, 'Veloa', 2, false],
  ])
  // 10 + 30 + 50 + 5 + 5: mapped and unknown lots count here too.
  expect(companyYield(table)).toBe(100)
})
