/*
 * Checks the lot query against a small merged list: four catalog records and three map pieces that
 * come down to four lots. `codes` runs a set of criteria over them and hands back the codes found,
 * which the table of cases compares in order. The last test covers grouping: which fields may
 * group, which one takes over, and the hectares of each group.
 */
import { expect, test } from 'vitest'
import type { Plot } from '#records/plots'
import { mergedLots } from '#sanluong/lots/core/merged-lots'
import { type Criterion, groupingField, groupLots, isGroupable, matchingLots } from './core/lot-query'

const lot = (idvc_danhmuc_lo: string, more = {}) => ({ idvc_danhmuc_lo, idphongban: 'V', ...more })
/**
 * `VA-1` and `VA1` are one lot, and the cases see the later record: the name `Lô 1` and 10 ha, not
 * 99.
 */
const catalog = [
  lot('VA-1', { ten_lo: 'old', dienTich: 99 }),
  lot('VA1', { ten_lo: 'Lô 1', namTrong: 2005, dienTich: 10, giong: 'GT 1' }),
  lot('VA2', { ten_lo: 'Lô 2', nam_trong: '2010', dienTich: 1.5, giong: 'GT 1' }),
  lot('VA3', { ten_lo: 'x', idbophan: 'P', giong: 'PB 255' }),
]
const piece = (code: string, area: number) =>
  ({ code, loCode: '', name: '9', idphongban: 'Q', area, year: 2001, geometry: {} }) as Plot
/**
 * `VA3` has no area in the catalog and gets 4 ha from its piece. `QB9` has 2 ha on both pieces and
 * must count as 2, not 4.
 */
const lots = mergedLots(catalog, [piece('VA-3', 4), piece('QB9', 2), piece('QB9', 2)])
/**
 * The value may be left out, as for `trong`, and is then ''.
 */
const codes = (...criteria: [string, string, string?][]) =>
  matchingLots(lots, { team: '', point: '', criteria: criteria.map(([f, o, v = '']): Criterion => ({ f, o, v })) }).map(
    ({ _code }) => _code,
  )

// `VA2` has its year under `nam_trong` only, yet a criterion on `namTrong` must find it.
test.each<[string, [string, string, string?][], string[]]>([
  ['a comma is the decimal sign', [['dienTich', '=', '1,5']], ['VA2']],
  ['what is no number meets nothing', [['dienTich', '!=', 'abc']], []],
  [
    'a range has both ends',
    [
      ['namTrong', '>=', '2005'],
      ['namTrong', '<=', '2010'],
    ],
    ['VA1', 'VA2'],
  ],
  ['accents count, large letters do not', [['ten_lo', 'chua', 'LÔ']], ['VA1', 'VA2']],
  ['other letters', [['ten_lo', 'chua', 'lo']], []],
  ['an empty value is any', [['ten_lo', '=', '']], ['QB9', 'VA1', 'VA2', 'VA3']],
  ['without a value', [['idvc_danhmuc_lo', 'trong']], ['QB9']],
  ['a missing value is no other one', [['giong', '!=', 'GT 1']], ['VA3']],
])('%s', (_, criteria, found) => expect(codes(...criteria)).toEqual(found))

// `GT 1` adds 10 and 1.5 to 11.5 ha; `QB9`, without a `giong`, goes to the group for no data.
test('lots are counted by a field that groups them, in hectares of the inventory or else of the map', () => {
  expect([isGroupable(lots.values(), 'ten_lo'), isGroupable(lots.values(), 'idphongban')]).toEqual([false, true])
  expect(groupingField(lots, [{ f: 'ten_lo', o: 'chua', v: '' }])?.k).toBe('idphongban')
  expect(groupLots(lots.values(), 'giong').map(({ label, n, ha }) => [label, n, ha])).toEqual([
    ['GT 1', 2, 11.5],
    ['PB 255', 1, 4],
    ['Không có dữ liệu', 1, 2],
  ])
})
