// What the reception points declared about the weather of the last days; today some have not done so yet.
import type { Backend } from '#backend/services'
import { COL } from '#records/garden'
import type { ReceptionPoint } from '#records/units'
import { WEATHER, type WeatherDeclaration } from '#records/weather'
import { addDays, today } from '#utils/dates'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Makes up ten days of declarations, today and the nine before it, for the reception points found
 * in the stored documents. A roll decides whether a day is rainy, then a point picks an entry from
 * the dry or the wet list, and its hours are turned into rain spells. The order of the points
 * matters, since it steers both the choice of entry and who is silent today. Without stored points
 * the result is empty.
 */
type Told = Omit<WeatherDeclaration, 'ngay' | 'idbophan'>

const dry: Told[] = [
  { tinh_trang: 'nang', anh_huong: 'khong' },
  { tinh_trang: 'it_may', anh_huong: 'khong' },
  { tinh_trang: 'am_u', anh_huong: 'khong' },
]
const wet: Told[] = [
  { tinh_trang: 'mua_nho', thoi_gian: '05:10–06:00', anh_huong: 'cao_tre', pct_anh_huong: 30 },
  {
    tinh_trang: 'mua_vua',
    thoi_gian: '04:30–06:45',
    anh_huong: 'cao_mot_phan',
    pct_anh_huong: 60,
    ghichu: 'Miệng cạo ướt, cạo sau 8 giờ.',
  },
  { tinh_trang: 'mua_to', thoi_gian: '03:50–09:20', anh_huong: 'nghi_cao', pct_anh_huong: 100 },
  {
    tinh_trang: 'dong_loc',
    thoi_gian: '10:15',
    anh_huong: 'troi_mu',
    pct_anh_huong: 45,
    ghichu: 'Gió giật, gãy cành.',
  },
]

/** The rain as spells: the last one of today goes on. */
function spells({ tinh_trang, thoi_gian = '' }: Told, goesOn: boolean) {
  // '04:30–06:45' gives both ends. '10:15' has no end and gets 11:00, and a dry entry without
  // hours gives no spell. The separator is the en dash used in the list above, not a hyphen.
  const [tu, to = ''] = thoi_gian.split('–')
  return tu ? [{ tinh_trang, tu, den: goesOn ? '' : to || '11:00' }] : []
}

export function sample({ documents }: Backend): SampleRecords {
  const points = documents.list<ReceptionPoint>(COL.to).map(({ data }) => data)
  const chance = dice(7)
  const records: SampleRecords = {}
  for (let back = 0; back < 10; back++) {
    const day = addDays(today(), -back)
    const rainy = chance() < 0.6
    for (const [order, { idbophan }] of points.entries()) {
      if (order % 6 === 5 && !back) continue
      // On a dry day the second roll is not made. The entry then follows the point's place in the
      // list: the fourth of 12 points with a roll of 0.5 gives (0.25 + 0.15) × 4 = 1.6, so the wet
      // entry at 1. The remainder wraps sums past the end.
      const kinds = rainy && chance() < 0.7 ? wet : dry
      // Neighbours have much the same weather.
      const told = kinds[Math.floor((order / points.length + chance() * 0.3) * kinds.length) % kinds.length]!
      records[`${WEATHER}/${day}_${idbophan}`] = {
        ngay: day,
        idbophan,
        ...told,
        dot_mua: spells(told, !back && order % 4 === 0),
        updatedAt: `${day}T04:00:00.000Z`,
      } satisfies WeatherDeclaration
    }
  }
  return records
}
