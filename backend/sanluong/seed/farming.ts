// The sample company's farming calendar of this year, with what its teams reported of it.
import { FARMING_PLANS, FARMING_TEMPLATES, type FarmingPlan, type FarmingTask } from '#records/farming-calendar'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { PROPOSALS } from '#sanluong/farming/constants'
import { gardenKind, mergeTasks, tasksOf } from '#sanluong/farming/core/tasks'
import { addDays, today } from '#utils/dates'
import { documentId } from '#utils/text'
import { dice } from '#backend/seed/dice'
import { makeGardens, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'

export function sample(): SampleRecords {
  const day = today()
  const year = Number(day.slice(0, 4))
  const stamp = { updatedAt: `${year}-01-05T02:00:00.000Z`, updatedBy: 'admin', updatedByName: 'Lê Minh Quản' }
  // One row of draws serves all lots, so their order and the number of their tasks decide which
  // report each task gets.
  const chance = dice(2312)
  const records: SampleRecords = {}
  for (const { id, ...template } of PROPOSALS) records[`${FARMING_TEMPLATES}/${id}`] = { ...template, ...stamp }
  const report = (task: FarmingTask): FarmingTask => {
    const luck = chance()
    // One draw settles both date and outcome. With 0.5 the work is reported 10 days before its
    // last day; a postponed task, drawn above 0.98, always lands 19 days before.
    const date = addDays(task.den, -Math.floor(luck * 20))
    const by = { by: 'doitruong', byName: 'Phạm Văn Đội', at: `${date}T09:00:00.000Z` }
    // Tasks whose report would lie in the future stay open, as do the few above 0.99. This must
    // stand before the next line, which would otherwise postpone those few as well.
    if (date > day || luck > 0.99) return task
    if (luck > 0.98) return { ...task, hoan: { lyDo: 'Mưa dầm, chưa vào lô được', ...by } }
    return { ...task, baoXong: { ngay: date, kl: task.kl, ghiChu: '', ...by } }
  }
  for (const lot of makeGardens(wholeCompany, day).lots) {
    const vc = gardenKind(lot)
    // A lot without a garden kind has no calendar and gets no plan.
    if (!vc) continue
    const fresh = PROPOSALS.flatMap((template) => tasksOf(template, lot, year))
    const loKey = lotKeyOf(lot.idvc_danhmuc_lo)
    const { idphongban = '', idbophan = '', idvc_danhmuc_lo: loCode } = lot
    // There is no earlier plan to merge with, hence the empty list; reports are put on after the
    // merge.
    const viec = mergeTasks([], fresh, stamp.updatedAt.slice(0, 10)).viec.map(report)
    const plan: Omit<FarmingPlan, 'id'> = { nam: year, loCode, loKey, idphongban, idbophan, vc, viec, ...stamp }
    records[`${FARMING_PLANS}/${year}__${documentId(loKey, '_')}`] = plan
  }
  return records
}
