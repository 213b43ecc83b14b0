/*
 * Feeds a few links to planningAreas and checks the group keys of its lots, the sums over all
 * links and the later stages.
 */
import { expect, test } from 'vitest'
import { KEPT_GROUP, laterStages, planKey, planningAreas } from './planning-areas'

const link = (maLo: string, dienTich: number, namBanGiao: number | null, duAn: string, nhom = '') => ({
  maLo,
  dienTich,
  namBanGiao,
  duAn,
  nhom,
})

test('lots in the roadmap: the first year, the larger project, what stays', () => {
  const areas = planningAreas([
    link('VA-1_2010', 2, 2028, 'Đường', 'Giao thông'),
    link('VA1.2010', 3, 2026, 'KCN', 'Khu công nghiệp'),
    { ...link('VA1.2010', 4, 2025, 'Cao su còn lại', 'Cao su giữ lại'), laConLai: true },
    { ...link('VA2.2010', 5, null, 'Cao su còn lại'), laConLai: true },
    link('VA3.2010', 1, null, 'KCN', 'Khu công nghiệp'),
  ])
  const keys = (lot: string) => (['nam', 'duan', 'nhom'] as const).map((kind) => planKey(areas.lots.get(lot), kind))
  // VA1 goes in 2026 with 3 ha and in 2028 with 2 ha, so 2026 and the larger KCN win; its 4 ha
  // that stay do not count against them.
  expect(keys('VA1.2010')).toEqual(['2026', 'KCN', 'Khu công nghiệp'])
  expect(keys('VA2.2010')).toEqual([KEPT_GROUP, KEPT_GROUP, KEPT_GROUP])
  expect(keys('VA3.2010')).toEqual([undefined, 'KCN', 'Khu công nghiệp'])
  expect(keys('VA4.2010')).toEqual([undefined, undefined, undefined])
  // Kept are 4 + 5 ha, KCN takes 3 + 1 ha, and its link without a year leaves 2026 as the first.
  expect([areas.kept, areas.totals.duan.get('KCN'), areas.first.duan.get('KCN')]).toEqual([9, 4, 2026])
  expect(laterStages(areas.lots.values())).toEqual({ lots: 1, hectares: 2 })
})
