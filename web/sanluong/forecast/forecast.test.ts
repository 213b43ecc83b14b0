/*
 * Checks that `duBao` takes its level from the year before when the present year offers no anchor
 * yet, with planning and tracking replaced by spies so that nothing is loaded.
 */
import { expect, test, vi } from 'vitest'
import { SanluongTheoDoi } from '#sanluong/tracking/tracking'
import { NAM_DAU } from '#sanluong/tracking/constants'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { SanluongDuBao } from './forecast'

test('in the first days of a year the forecast keeps the level of the year before', () => {
  vi.setSystemTime(`${NAM_DAU + 1}-01-02T03:00:00Z`)
  const lot = { id: 'a', maLo: 'VA12005', loKey: 'VA12005', duAn: '', dienTich: 10, laConLai: true, namTrong: 2005 }
  vi.spyOn(SanluongQuyHoach, 'getLinks').mockReturnValue([lot])
  const last = { nam: NAM_DAU, ngay: { [`${NAM_DAU}-12-31`]: { Cty: 9000 } }, ngayCuoi: `${NAM_DAU}-12-31` }
  // Figures exist for `NAM_DAU` alone. The present year gets undefined from both spies, so
  // `anchor` turns to the year before and its 9000 kg.
  vi.spyOn(SanluongTheoDoi, 'thuc').mockImplementation((year) => (year === NAM_DAU ? last : undefined))
  vi.spyOn(SanluongTheoDoi, 'uocNam').mockImplementation((_column, year) => (year === NAM_DAU ? 9000 : undefined))
  const { neo, rows } = SanluongDuBao.duBao()
  expect(neo).toMatchObject({ co: true, nam: NAM_DAU })
  expect(rows[0]).toMatchObject({ nam: NAM_DAU, kg: 9000 })
  vi.useRealTimers()
  vi.restoreAllMocks()
})
