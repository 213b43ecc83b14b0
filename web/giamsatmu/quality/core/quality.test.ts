/*
 * Runs latexQuality on one team's day, with a corrected hand-over, one without a TSC and harvest
 * rows that don't count towards the DRC.
 */
import { expect, test } from 'vitest'
import { latexQuality } from './quality'

test('corrected hand-overs count once, solids weigh by kg, the factory’s DRC is the team’s', () => {
  const trip = { ngay: '2026-11-02', idphongban: 'A', idbophan: 'A1', vehicleNo: '25A' }
  const teams = latexQuality(
    [
      { ...trip, nuoc: 900, nuoc_tsc: 10, version: 1 },
      { ...trip, nuoc: 1000, nuoc_tsc: 30, chen: 1000, amoniac: 2, version: 2 },
      { ...trip, tripNo: 2, nuoc: 3000, nuoc_tsc: 34 },
      { ...trip, tripNo: 3, nuoc: 500 },
    ],
    [
      { donVi: 'NT Veloa', muNuoc: 4000, qkMuNuoc: 1200 },
      { donVi: 'NT Veloa', muNuoc: 1000, source: 'WEX' },
      { donVi: 'NT Veloa', muNuoc: 1000, qkMuNuoc: 900, source: 'WEX_PURCHASE' },
    ],
    [{ idphongban: 'A', ten_doi: 'Đội sản xuất Veloa' }],
  )
  // The unmeasured 500 kg count as latex but not in the TSC: (1000 × 30 + 3000 × 34) / 4000 = 33.
  expect(teams).toMatchObject([
    { team: 'A', trips: 3, latex: 4500, tsc: 33, lowest: 30, highest: 34, drc: 30, points: [{ point: 'A1', tsc: 33 }] },
  ])
  // 2 kg of ammonia in all 4500 kg.
  expect(teams[0]!.ammonia).toBeCloseTo(0.444)
})
