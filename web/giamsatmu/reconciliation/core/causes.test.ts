/*
 * Checks that causes keeps one declaration per point and day: V.1 ends with light rain, V.2 has
 * none, so one point is wet.
 */
import { expect, test } from 'vitest'
import { causes } from './causes'
import type { DayEntry } from './days'

test('a point that declared its weather twice counts once, by what it said last', () => {
  const told = (idbophan: string, tinh_trang: string) => ({ ngay: '2026-12-30', idbophan, tinh_trang })
  const weather = [told('V.1', 'dong_loc'), told('V.1', 'mua_nho'), told('V.2', 'nang')]
  const [found] = causes([{ ngay: '2026-12-30' } as DayEntry], [], weather, [], () => true)
  expect(found).toMatchObject({ weather: '🌦️ Mưa nhỏ', wet: 1 })
})
