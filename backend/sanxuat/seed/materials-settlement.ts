// What the lines at Veloa used in the months of this year, near the norms, and why once more than these.
import { dice } from '#backend/seed/dice'
import { MATERIALS_SETTLEMENT, monthId, SETTLED_SITE, type SettledMonth } from '#records/materials-settlement'
import { MATERIALS, OUTPUTS } from '#sanxuat/settlement/core/catalogue'
import { dmTinh, monthInWork } from '#sanxuat/settlement/core/table'
import { today } from '#utils/dates'
import { round } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

export function sample(): SampleRecords {
  // One generator serves all months, so another draw anywhere in the loops shifts the figures that
  // follow it.
  const random = dice(31)
  const { nam, thang: last } = monthInWork(today())
  const months = Array.from({ length: last }, (_, at) => {
    const monthKey = at + 1
    // Trees rest from February to April.
    const season = monthKey > 1 && monthKey < 5 ? 0.2 : 1
    // A draw of 0.5 gives 85 in a full month and 17 in a resting one.
    const sl = Object.fromEntries(OUTPUTS.map(({ k }) => [k, round((40 + random() * 90) * season, 1)]))
    const tt: Record<string, number> = {}
    for (const { id } of MATERIALS) {
      // Needs the finished `sl`, as norms follow from the month's outputs; null means there is no
      // norm to stay near.
      const norm = dmTinh(id, sl, {})
      // With a norm of 100 a draw of 0.5 gives 96.5, and draws above about 0.77 exceed the norm.
      // Without one, 0.5 gives 50.
      tt[id] = round(norm === null ? 20 + random() * 60 : norm * (0.9 + random() * 0.13), 1)
    }
    const month: SettledMonth = {
      factory: SETTLED_SITE,
      nam,
      thang: monthKey,
      sl,
      tt,
      giaiTrinh: monthKey === last ? 'NH3 ly tâm: bổ sung cho bồn tồn trữ lâu ngày.' : '',
      suaLuc: new Date().toISOString(),
      suaBoi: 'Kế toán nhà máy (mẫu)',
    }
    return month
  })
  return Object.fromEntries(months.map((month) => [`${MATERIALS_SETTLEMENT}/${monthId(nam, month.thang)}`, month]))
}
