/*
 * Follows the canopy theme from stored records to the call that colours the map, then the rule
 * that ends it. The first test runs banDo against a test backend and examines the arguments that
 * reach setTheme; the second wraps a map made of two mocks, so it needs no backend.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Plot } from '#records/plots'
import { SanluongMap } from '#sanluong/map/lot-map'
import type { LotMap } from '#sanluong/map/map-layers'
import { SanluongVeTinh } from './satellite'
import { endingTheme } from './satellite-theme'

test('lots by their canopy', async () => {
  await withBackend({
    'vetinh_lo/a': { ma: 'VA1.12010', trangThai: 'mat_tan', soHienTrang: 'KD1' },
    'vetinh_lo/b': { ma: 'VA1.22010' },
    'vetinh_meta/trangthai': { denNgay: '2026-05-01' },
  })
  // The spy has to stand before banDo runs: endingTheme takes the map's setTheme at that moment,
  // and apply goes on calling that one.
  const setTheme = vi.spyOn(SanluongMap, 'setTheme')
  await Promise.all([SanluongVeTinh.banDo(), SanluongVeTinh.banDo()])
  const [title, keyOf] = setTheme.mock.lastCall!
  expect(title).toBe('🛰 Vệ tinh — tán vườn cây (ảnh đến 01/05/2026)')
  const lot = (code: string) => ({ code }) as Plot
  // The first code is another spelling of VA1.12010 and still finds its record; the second has a
  // record without trangThai, the third has no record.
  expect(['VA-1_1-2010', 'VA1.22010', 'VA9'].map((code) => keyOf(lot(code)))).toEqual(['mat_tan', 'chua_du', '—'])
})

test('the theme ends when another layer colours the lots', () => {
  const [setTheme, setColorMode] = [vi.fn(), vi.fn()]
  const map = { setTheme, setColorMode } as Partial<LotMap> as LotMap
  const own = endingTheme(map)
  const endedBy = (other: () => void) => {
    own.apply('tán', () => '—', {})
    const before = own.active
    other()
    return before && !own.active
  }
  expect(endedBy(() => map.setTheme('giống', () => '—', {}))).toBe(true)
  expect(endedBy(() => map.setColorMode('status'))).toBe(true)
  // Two of the three come from apply, one from the map's own setTheme: the wrappers pass their
  // calls on.
  expect([setTheme, setColorMode].map(({ mock }) => mock.calls.length)).toEqual([3, 1])
})
