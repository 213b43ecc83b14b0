/*
 * Checks the parts of the dossier that need no drawer: putting a lot together, choosing the
 * visible panels, reading panel codes and ranking yields. The lot and panel tests share one small
 * context in which the same lot is written in several ways and one panel belongs to another team.
 * Panels pass from `resolveLot` through `visiblePanels` to `panelRow`, and the papers are made
 * from what is left.
 */
import { expect, test } from 'vitest'
import type { Panel } from '#records/panels'
import type { Plot } from '#records/plots'
import { dossierSheets } from './dossier/export'
import { panelPage, panelSheet } from './dossier/panel-papers'
import { inWalkingOrder, panelRow, panelCodeParts } from './dossier/panel-rows'
import { type DossierContext, resolveLot, visiblePanels } from './dossier/record'
import { rankLots, rankOf } from './dossier/tabs/yield'

/**
 * A square with its lower edge on latitude 11; the first corner is repeated to close the ring.
 * From 106 with size 0.01 the centre is 106.005, 11.005.
 */
const box = (lng: number, size: number) => ({
  type: 'Polygon' as const,
  coordinates: [
    [
      [lng, 11],
      [lng + size, 11],
      [lng + size, 11 + size],
      [lng, 11 + size],
      [lng, 11],
    ],
  ],
})
const plot = (code: string, area: number, lng = 106, size = 0.01) =>
  ({ code, loCode: '', name: '9', area, geometry: box(lng, size) }) as Plot
/**
 * The day is part of the id, so two versions of one panel remain two records.
 */
const panel = (id: string, day: string, more: Partial<Panel> = {}) => ({
  id: `${id} ${day}`,
  idvc_phancao: id,
  idvc_danhmuc_lo: 'VA9.2024',
  ngay_hieuluc: day,
  idphongban: 'VA',
  ...more,
})
const context: Partial<DossierContext> = {
  // Both pieces of the lot carry the area of the whole, 12.11, which must not be added up to
  // 24.22. The plot without a code must join no lot.
  getPlots: () => [plot('VA-9_2024', 12.11), plot('VA-9_2024', 12.11, 107, 0.002), plot('QB1.2020', 3), plot('', 5)],
  getLos: () => [{ id: 'VA9.2024', idvc_danhmuc_lo: 'VA9.2024', ten_lo: '9.0', dienTich: 12 }],
  getPcs: () => [
    panel('VA9.2024_A10', '2025-01-01'),
    panel('VA9.2024_A2', '2026-03-01', { ten_congnhan: 'An <b>' }),
    panel('VA9.2024_A2', '2025-01-01', { ten_congnhan: 'Bình' }),
    panel('VA9.2024_PA01', '2025-01-01', { nhom: 'Phần phụ' }),
    panel('VA9.2024_7', '2025-01-01', { idphongban: 'QB', ten_congnhan: 'Của đội khác' }),
  ],
  pcInScope: ({ idphongban }) => idphongban === 'VA',
}

test('a lot is put together from catalog, map and panels, whichever way its code is written', () => {
  const lot = resolveLot('va9_2024', context)
  expect(lot).toMatchObject({ code: 'VA9.2024', name: '9.0', loDocId: 'VA9.2024', mapArea: 12.11 })
  // All five panel records belong to the lot at this stage, old versions and other teams included.
  // The centre is that of the first, larger piece, not a mean with the one at 107.
  expect([lot.plots.length, lot.pcs.length, lot.center]).toEqual([2, 5, { lat: 11.005, lng: 106.005 }])
  const mapped = resolveLot({ ...plot('QB1.2020', 3), id: 'plot_3' }, context)
  expect(mapped).toMatchObject({ code: 'QB1.2020', name: '9', loDocId: '', lo: {}, mapArea: 3 })
  // An empty code must not pick up the plot whose code is empty too.
  expect(resolveLot('', context)).toMatchObject({ code: '', plots: [], pcs: [] })
  expect(resolveLot('XX1', context)).toMatchObject({ code: 'XX1', name: 'XX1', center: null, mapArea: 0 })
})

test('nobody learns the workers of another team: not on the screen, not on paper, not in a workbook', () => {
  const lot = resolveLot('VA9.2024', context)
  const { list, hidden } = visiblePanels(lot, context)
  // Of five records the older A2 drops out, leaving four panels: three in scope and one hidden. A2
  // precedes A10 because numbers are compared, not text.
  expect([list.map((one) => one.idvc_phancao), hidden]).toEqual([['VA9.2024_A2', 'VA9.2024_A10', 'VA9.2024_PA01'], 1])
  expect(list[0]!.ngay_hieuluc).toBe('2026-03-01')
  // Without the right to view panels all four count as hidden, even those of the person's own
  // team.
  expect(visiblePanels(lot, { ...context, canViewPc: () => false })).toEqual({ list: [], hidden: 4, blocked: true })

  const rows = list.map((one) => panelRow(one, context))
  const papers = [panelPage(lot, rows, context), panelSheet(lot.code, rows), dossierSheets(lot, context)]
  expect(JSON.stringify(papers)).not.toContain('đội khác')
  expect(papers[0]).toContain('An &lt;b&gt;')
  // PA01 is number 1 but comes last, since secondary panels follow the others.
  expect(inWalkingOrder(rows).map(({ number, kind }) => `${number} ${kind}`)).toEqual(['2 —', '10 —', '1 Phụ'])
})

// The letter right before the digits is the session, so PA12 gives A and 12. Digits alone give no
// session, and four digits are not taken as a number.
test.each([
  ['VA92024_A3', 'A', 3],
  ['VA92024_PA12', 'A', 12],
  ['VA92024_pc7', 'C', 7],
  ['VA9-2-A01', 'A', 1],
  ['VA92024_12', '', 12],
  ['VA92024_A1234', '', null],
])('the panel code %s', (code, session, number) => {
  expect(panelCodeParts(code)).toEqual({ session, number })
})

test('lots are ranked among those that gave something in the same year; equal ones keep their order', () => {
  const lot = (nangsuat: number, year = 2026, qk = 1) => ({ nangsuat, year, qk })
  const table = {
    'VA-1': lot(400),
    VA2: lot(900),
    VA3: lot(400),
    VA4: lot(2000, 2025),
    VA5: lot(700, 2026, 0),
    VA6: lot(0),
  }
  const lots = rankLots({ yieldAll: () => table }, 2026)
  // 900 comes first, then the two lots with 400 take 2 and 3 in table order. VA4 is of another
  // year, VA5 has `qk` 0 and VA6 yields 0, so their rank is 0. VA1 is found although the table
  // writes VA-1.
  expect(['VA2', 'VA1', 'VA3', 'VA4', 'VA5', 'VA6'].map((key) => rankOf(lots, key))).toEqual([1, 2, 3, 0, 0, 0])
})
