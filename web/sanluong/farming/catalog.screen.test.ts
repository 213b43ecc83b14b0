import { beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import * as dialog from '#components/dialog'
import { FARMING_PLANS, FARMING_TEMPLATES, type FarmingPlan } from '#records/farming-calendar'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { loadLo } from '#sanluong/catalogs'
import { LOS, refill } from '#sanluong/page'
import { thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { loadFarmingYear } from './calendar'
import { sinhKeHoach } from './catalog'

beforeEach(() => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div>'
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  vi.spyOn(dialog, 'showConfirm').mockResolvedValue(true)
})

test('a lot whose code was corrected keeps its plan, and what was reported in it, when plans are made again', async () => {
  const done = { ma: 'co', lan: 1, tu: '2026-03-01', den: '2026-04-30', kl: 1, baoXong: { ngay: '2026-04-02', kl: 1 } }
  const plan = { nam: 2026, loCode: 'VA1', loKey: 'VA1', idphongban: 'V', idbophan: '', vc: 'KTCB', viec: [done] }
  const { documents } = await withBackend({
    [`${FARMING_PLANS}/2026__VA1`]: plan,
    [`${FARMING_TEMPLATES}/co`]: { ten: 'Làm cỏ', dot: [{ tu: 3, den: 4 }], lap: 2, klTheo: 'dt' },
  })
  const lot: Partial<Lot> = { idvc_danhmuc_lo: 'VA9', maCu: ['VA1'], idphongban: 'V', loaiVuon: 'KTCB', dienTich: 1 }
  refill(LOS, [{ ...(lot as Lot), id: 'VA9' }])
  await loadFarmingYear(2026)
  await sinhKeHoach()
  const plans = documents.list<FarmingPlan>(FARMING_PLANS)
  expect(plans.map(({ id, data }) => [id, data.viec.map(({ baoXong }) => !!baoXong)])).toEqual([
    ['2026__VA1', [true, false]],
  ])
  refill(LOS, [])
})

test('a felled lot that has left the catalog has no work any more, but what was reported there', async () => {
  const nam = thisYear()
  const task = (lan: number) => ({ ma: 'co', lan, tu: `${nam}-03-01`, den: `${nam}-04-30`, kl: 1 })
  const viec = [{ ...task(1), baoXong: { ngay: `${nam}-01-02`, kl: 1 } }, task(2)]
  const plan = { nam, loCode: 'VA1', loKey: 'VA1', idphongban: 'V', idbophan: '', vc: 'KD', viec }
  const lot = { idvc_danhmuc_lo: 'VA9', idphongban: 'V', loaiVuon: 'KD', dienTich: 1 }
  const { documents } = await withBackend({
    [`${FARMING_PLANS}/${nam}__VA1`]: plan,
    [`${FARMING_PLANS}/${nam}__VA2`]: { ...plan, loCode: 'VA2', loKey: 'VA2' },
    [`${FARMING_TEMPLATES}/co`]: { ten: 'Làm cỏ', dot: [{ tu: 3, den: 4 }], lap: 2, klTheo: 'dt' },
    [`${COL.lo}/VA9`]: lot,
    [`${COL.lo}/VA2`]: { ...lot, idvc_danhmuc_lo: 'VA2' },
  })
  await loadLo()
  refill(LOS, [{ ...(lot as Lot), id: 'VA9' }]) // the page has not heard of VA2 yet
  await loadFarmingYear(nam)
  await sinhKeHoach()
  const tasksOf = (code: string) => documents.get<FarmingPlan>(`${FARMING_PLANS}/${nam}__${code}`)!.viec
  expect(['VA1', 'VA2', 'VA9'].map((code) => tasksOf(code).map(({ lan }) => lan))).toEqual([[1], [1, 2], [1, 2]])
  refill(LOS, [])
})

test('plans of a past year, made again, leave a lot with the team and the garden that it was then', async () => {
  const nam = thisYear() - 1
  const task = { ma: 'ktcb', lan: 1, tu: `${nam}-03-01`, den: `${nam}-04-30`, kl: null }
  const plan = { nam, loCode: 'VA1', loKey: 'VA1', idphongban: 'V', idbophan: 'V1', vc: 'KTCB', viec: [task] }
  const { documents } = await withBackend({
    [`${FARMING_PLANS}/${nam}__VA1`]: plan,
    [`${FARMING_TEMPLATES}/ktcb`]: { ten: 'Tỉa chồi', apDung: 'KTCB', dot: [{ tu: 3, den: 4 }] },
  })
  const lot: Partial<Lot> = { idvc_danhmuc_lo: 'VA1', idphongban: 'S', idbophan: 'S1', loaiVuon: 'KD' }
  refill(LOS, [{ ...(lot as Lot), id: 'VA1' }])
  await loadFarmingYear(nam)
  await sinhKeHoach()
  expect(documents.get(`${FARMING_PLANS}/${nam}__VA1`)).toEqual(plan)
  refill(LOS, [])
})
