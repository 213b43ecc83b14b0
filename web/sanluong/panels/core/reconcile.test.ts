import { expect, test } from 'vitest'
import type { Plot } from '#records/plots'
import { looseMatcher, reconcile } from './reconcile'

const lot = (id: string, ten_lo: string, namTrong: number, idphongban: string) => ({
  id,
  idvc_danhmuc_lo: id,
  ten_lo,
  namTrong,
  idphongban,
})
const lots = [
  lot('VA10.12022', '10.1', 2022, 'V'),
  lot('JV10.12022', '10.1', 2022, 'J'),
  lot('VA52010', '5', 2010, 'V'),
]
const units: Record<string, string> = { V: 'Đội sản xuất Veloa', J: 'Đội sản xuất Jalvo' }
const unitOf = (id = '') => ({ id, idphongban: id, ten_doi: units[id] })
const plot = (code: string, more: Partial<Plot>) =>
  ({
    id: code,
    code,
    loCode: '',
    team: '',
    year: null,
    geometry: { type: 'Polygon', coordinates: [] },
    ...more,
  }) as Plot

test('each plot and each panel’s lot falls into its group', () => {
  const match = looseMatcher(lots, unitOf)
  const plots = [
    plot('a', { loCode: 'VA10.12022' }),
    plot('b', { loCode: 'VA52010' }),
    plot('team', { name: 'Lô 10_1', year: 2022, team: 'NT Jalvo' }),
    plot('many', { name: '10-1', year: 2022 }),
    plot('name', { name: '5', year: 2019 }),
    plot('none', { name: '101', year: 2022 }),
    plot('list', { name: '5', geometry: undefined }),
  ]
  const panels = ['VA10.12022', 'va10.12022', 'va10.12022', 'X'].map((idvc_danhmuc_lo, at) => ({
    idvc_phancao: `P${at}`,
    idvc_danhmuc_lo,
    idbophan: 'V.1',
  }))
  const moved = lots.map((one) => ({ ...one, idbophan: 'V.2' }))
  expect(reconcile(plots, moved, panels, match).F.map(({ panel }) => panel.idvc_phancao)).toEqual(['P0'])
  const renamed = moved.map((one) => (one.id === 'VA52010' ? { ...one, maCu: ['X'] } : one))
  const after = reconcile(plots, renamed, panels, match)
  expect([after.F.map(({ panel }) => panel.idvc_phancao), after.A.length, after.D.length]).toEqual([['P0', 'P3'], 2, 1])
  const found = reconcile(plots, lots, panels, match)
  expect(found.F, 'a lot without a reception point').toEqual([])
  expect(found.plots).toBe(6)
  expect(found.A.map((one) => [one.plot.code, one.panels])).toEqual([['a', 1]])
  expect(found.B.map(({ code }) => code)).toEqual(['b'])
  expect(found.C1.map((one) => [one.plot.code, one.match.level, one.match.lots[0]!.id])).toEqual([
    ['team', 'tên+năm', 'JV10.12022'],
    ['many', 'tên+năm (nhiều ứng viên)', 'VA10.12022'],
    ['name', 'chỉ tên', 'VA52010'],
  ])
  expect(found.C2.map(({ code }) => code)).toEqual(['none'])
  expect(found.D.map(({ code, count }) => [code, count])).toEqual([
    ['va10.12022', 2],
    ['X', 1],
  ])
})
