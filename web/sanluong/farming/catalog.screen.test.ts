import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import * as dialog from '#components/dialog'
import { FARMING_PLANS, FARMING_TEMPLATES, type FarmingPlan } from '#records/farming-calendar'
import type { Lot } from '#records/lots'
import { LOS, refill } from '#sanluong/page'
import { publish } from '#utils/modules'
import { load } from './calendar'
import { sinhKeHoach } from './catalog'

test('a lot whose code was corrected keeps its plan, and what was reported in it, when plans are made again', async () => {
  const done = { ma: 'co', lan: 1, tu: '2026-03-01', den: '2026-04-30', kl: 1, baoXong: { ngay: '2026-04-02', kl: 1 } }
  const plan = { nam: 2026, loCode: 'VA1', loKey: 'VA1', idphongban: 'V', idbophan: '', vc: 'KTCB', viec: [done] }
  const { documents } = await withBackend({
    [`${FARMING_PLANS}/2026__VA1`]: plan,
    [`${FARMING_TEMPLATES}/co`]: { ten: 'Làm cỏ', dot: [{ tu: 3, den: 4 }], lap: 2, klTheo: 'dt' },
  })
  const lot: Partial<Lot> = { idvc_danhmuc_lo: 'VA9', maCu: ['VA1'], idphongban: 'V', loaiVuon: 'KTCB', dienTich: 1 }
  refill(LOS, [{ ...(lot as Lot), id: 'VA9' }])
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div>'
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  vi.spyOn(dialog, 'showConfirm').mockResolvedValue(true)
  await load(2026)
  await sinhKeHoach()
  const plans = documents.list<FarmingPlan>(FARMING_PLANS)
  expect(plans.map(({ id, data }) => [id, data.viec.map(({ baoXong }) => !!baoXong)])).toEqual([
    ['2026__VA1', [true, false]],
  ])
  refill(LOS, [])
})
