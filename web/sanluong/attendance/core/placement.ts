// Where a tapper stood on a day: the panel's assignment of that day decides, not what the reception point wrote down.
import type { PanelPlace } from '#records/panels'
import type { TappingPlan } from '#records/tapping-plans'
import type { Weighing } from '#records/weighings'
import type { Worker } from '#records/workers'
import { panelKey } from '#sanluong/panels/core/panel-code'
import { dayOf } from '#utils/dates'

export interface PanelPeriod {
  /** First and last day; '' while it is open. */
  tu: string
  den: string
  /** Reception point and team. */
  to: string
  doi: string
}
/** By the panel's key, the newest first. */
export type PanelPeriods = ReadonlyMap<string, PanelPeriod[]>

export function panelPeriods(panels: readonly PanelPlace[]): PanelPeriods {
  const periods = new Map<string, PanelPeriod[]>()
  const all = panels.map((panel) => ({ panel, tu: dayOf(panel.ngay_hieuluc), gone: Number(!!panel.la_archived) }))
  // Those in the trash come last: the panel may have been made anew for the same days.
  all.sort((one, other) => one.gone - other.gone || (one.tu === other.tu ? 0 : one.tu < other.tu ? 1 : -1))
  for (const { panel, tu } of all) {
    const { idvc_phancao, idbophan: to, idphongban: doi = '', ngay_hethieuluc } = panel
    const key = panelKey(idvc_phancao)
    if (!key || !to) continue
    periods.set(key, [...(periods.get(key) ?? []), { tu, den: dayOf(ngay_hethieuluc), to, doi }])
  }
  return periods
}

const periodAt = (periods: PanelPeriods, panel: string | undefined, day: string) =>
  periods.get(panelKey(panel))?.find(({ tu, den }) => tu <= day && (!den || den >= day))

export interface Place {
  doi: string
  to: string
}
type Placed = Pick<TappingPlan, 'ngay' | 'idvc_phancao' | 'idphongban' | 'idbophan'>

export function placeOf(periods: PanelPeriods, { ngay, idvc_phancao, idphongban, idbophan }: Placed): Place {
  const period = periodAt(periods, idvc_phancao, ngay)
  return { doi: period?.doi || idphongban || '?', to: period?.to || idbophan || '?' }
}

export const isOnLeave = ({ nghi_cao }: Pick<TappingPlan, 'nghi_cao'>) => nghi_cao === true || Number(nghi_cao) === 1

/** Had the worker left before this day? The leaving day is the last one at work. */
export function leavers(workers: readonly Pick<Worker, 'idnhanvien' | 'ngay_nghi_viec'>[]) {
  const left = new Map(workers.map(({ idnhanvien, ngay_nghi_viec }) => [idnhanvien, dayOf(ngay_nghi_viec)]))
  return (worker: string | undefined, day: string) => {
    const last = worker && left.get(worker)
    return !!last && last < day
  }
}

/** Latex of outside gardens, and what is rinsed from the buckets, is nobody's day at work. */
export const isDayAtWork = ({ idnhanvien, ma_vuon, nguon = '', deleted }: Weighing) =>
  !!idnhanvien && !ma_vuon && !deleted && nguon !== 'vuonngoai' && nguon !== 'trangthung'
