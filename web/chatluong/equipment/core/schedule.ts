// The year's calendar of the laboratory's devices: what falls due in which month, and what of it is filed.
import type { DeviceRecord, DeviceWork, LabDevice } from '#records/laboratory-devices'
import { workInYear, type WorkYear } from './control-plan'
import { sortWithParts } from './devices'

export interface ScheduleRow {
  device: LabDevice
  /** A part below its instrument; it has no number of its own. */
  part: boolean
  works: Partial<Record<DeviceWork, WorkYear>>
}

/** Devices in use with at least one planned work; a part brings its instrument along. */
export function scheduleOf(devices: readonly LabDevice[], year: number): ScheduleRow[] {
  const works = new Map(
    devices.filter(({ status }) => status !== 'broken').map((device) => [device.id, workInYear(device, year)]),
  )
  const planned = devices.filter(({ id }) => Object.keys(works.get(id) ?? {}).length)
  const wanted = new Set(planned.flatMap(({ id, parentId }) => [id, parentId ?? '']))
  const shown = devices.filter(({ id }) => works.has(id) && wanted.has(id))
  return sortWithParts(shown).map(({ e, con }) => ({ device: e, part: con, works: works.get(e.id)! }))
}

/** "device|work|month" of everything that was filed in the year. */
export const filedIn = (records: readonly Partial<DeviceRecord>[], year: number) =>
  new Set(
    records
      .filter(({ equipId, loai, ngay }) => equipId && loai && ngay?.startsWith(`${year}-`))
      .map(({ equipId, loai, ngay }) => `${equipId}|${loai}|${+ngay!.slice(5, 7)}`),
  )

/** "3✓,9"; '-' without any month. */
export function monthsText({ device, works }: ScheduleRow, work: DeviceWork, filed?: ReadonlySet<string>) {
  const months = works[work]?.thang ?? []
  return months.map((month) => `${month}${filed?.has(`${device.id}|${work}|${month}`) ? '✓' : ''}`).join(',') || '-'
}
export const cycleText = ({ works }: ScheduleRow, work: DeviceWork) =>
  works[work]?.thang.length ? String(works[work].chuKy) : '-'
