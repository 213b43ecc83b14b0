// Which instruments tested which lots, and when: the categories and timed steps of each method, and runs that need one
// instrument at the same time.
import type { CalibrationItem } from '#records/laboratory-calibration'
import type { LabDevice } from '#records/laboratory-devices'
import type { EquipmentRun, TimeSlot } from '#records/laboratory-sheets'
import { deviceConformity, isDue, listedAmong } from '#chatluong/equipment/core/devices'
import { showDay } from '#utils/dates'

export interface TimedStep {
  key: string
  label: string
}
export interface InstrumentCategory {
  key: string
  label: string
  /** In the names of its instruments, in small letters. */
  kw: string
  /** The steps in which the instrument is in use. */
  timeKeys: readonly string[]
}
export interface MethodEquipment {
  times: readonly TimedStep[]
  equip: readonly InstrumentCategory[]
  resolutionOptions?: readonly { value: number; label: string }[]
}

const step = (key: string, label: string): TimedStep => ({ key, label })
const category = (key: string, label: string, kw: string, ...timeKeys: string[]): InstrumentCategory => ({
  key,
  label,
  kw,
  timeKeys,
})

/** Indicators without an entry choose their instruments freely, without times. */
export const INDICATOR_TIME_EQUIP_CONFIG: Partial<Record<string, MethodEquipment>> = {
  TRO: {
    times: [step('canMau', 'Cân mẫu & chén'), step('nung', 'Nung'), step('canSauNung', 'Cân chén sau nung')],
    equip: [
      category('canPhanTich', 'Cân phân tích', 'cân', 'canMau', 'canSauNung'),
      category('loNung', 'Lò nung', 'lò', 'nung'),
    ],
  },
  CB: {
    times: [step('canMauRay', 'Cân mẫu & rây'), step('congPha', 'Công phá'), step('canRayTC', 'Cân rây & tạp chất')],
    equip: [
      category('canPhanTich', 'Cân phân tích', 'cân', 'canMauRay', 'canRayTC'),
      category('bepHongNgoai', 'Bếp hồng ngoại', 'bếp', 'congPha'),
      category('tuSay', 'Tủ sấy', 'sấy'),
    ],
  },
  NITO: {
    times: [step('canMau', 'Cân mẫu'), step('phanGiai', 'Phân giải'), step('chungCat', 'Chưng cất & chuẩn độ')],
    equip: [
      category('canPhanTich', 'Cân phân tích', 'cân', 'canMau'),
      category('boPhanGiai', 'Bộ phân giải', 'phân giải', 'phanGiai'),
      category('boChungCat', 'Bộ chưng cất', 'chưng cất', 'chungCat'),
    ],
  },
  BH: {
    times: [step('say', 'Sấy')],
    equip: [category('canPhanTich', 'Cân phân tích', 'cân'), category('tuSay', 'Tủ sấy', 'sấy', 'say')],
  },
  PRI: {
    times: [step('doPo', 'Đo P₀'), step('say', 'Sấy (già hóa)'), step('doPRI', 'Đo P₃₀')],
    equip: [
      category('mayWallace', 'Máy Wallace', 'wallace', 'doPo', 'doPRI'),
      category('tuSayWallace', 'Tủ sấy Wallace', 'sấy', 'say'),
    ],
  },
  MAU: {
    times: [step('doMau', 'Thực hiện')],
    equip: [category('mayLovibond', 'Máy đo màu Lovibond', 'lovibond', 'doMau')],
  },
  ML: {
    times: [step('doMooney', 'Thực hiện')],
    equip: [category('mayMooney', 'Máy Mooney', 'mooney', 'doMooney')],
    resolutionOptions: [
      { value: 0.1, label: '0.1 ML' },
      { value: 0.5, label: '0.5 ML' },
    ],
  },
}

const unique = (names: readonly (string | undefined)[]) => [...new Set(names.filter((name) => !!name))] as string[]

/** Instruments that serve the indicator; of a category those with its word. Whether one is fit, `whyUnfit` says. */
export function instrumentsFor(list: readonly CalibrationItem[], indicator: string, keyword = '') {
  const serving = list.filter(({ chiTieuSD }) => chiTieuSD?.includes(indicator))
  return unique(serving.map(({ tenThietBi }) => tenThietBi)).filter((name) => name.toLowerCase().includes(keyword))
}
/** Where a method has one kind of instrument, every one of the indicator is of that kind, whatever its name. */
export function instrumentsOf(list: readonly CalibrationItem[], indicator: string, { kw }: InstrumentCategory) {
  const only = INDICATOR_TIME_EQUIP_CONFIG[indicator]?.equip.length === 1
  return instrumentsFor(list, indicator, only ? '' : kw.toLowerCase())
}

const OVERDUE = 'quá hạn hiệu chuẩn từ'
export const saysOverdue = (warning: string) => warning.startsWith(OVERDUE)

/** The device's own record counts: the list of the year may be older than its latest certificate. */
function faultOf(device: LabDevice | undefined, { ketLuan }: CalibrationItem, day: string) {
  if (device?.status === 'broken') return 'hỏng'
  if (((device && deviceConformity(device)) || ketLuan) === 'KPH') return 'không phù hợp'
  return device && isDue(device, day) ? `${OVERDUE} ${showDay(device.nextCalibDate)}` : ''
}

/** Why this instrument should not test on this day; '' where nothing speaks against it. */
export function whyUnfit(
  name: string,
  day: string,
  list: readonly CalibrationItem[],
  devices: readonly LabDevice[],
): string {
  const meantBy = listedAmong(devices)
  const faults = list
    .filter(({ tenThietBi }) => tenThietBi === name)
    .flatMap((item) => {
      const meant = meantBy(item)
      const named = meant.filter((device) => device.name?.trim() === name.trim())
      return (named.length ? named : [meant[0]]).map((device) => faultOf(device, item, day))
    })
  // A new instrument may have the name of the one that it replaces.
  return faults.includes('') ? '' : (faults[0] ?? '')
}

export const chosenInstruments = ({ equipFixed, equipTRO }: EquipmentRun) => equipFixed ?? equipTRO ?? {}
export const instrumentsUsed = (runs: readonly EquipmentRun[]) =>
  unique(runs.flatMap((run) => [...Object.values(chosenInstruments(run)), ...(run.equipNames ?? [])]))
/** With what was wrong with them on that day. */
export const namedInstruments = (runs: readonly EquipmentRun[]) =>
  instrumentsUsed(runs).map((name) => {
    const why = runs.map(({ warnings }) => warnings?.[name]).find((one) => !!one)
    return why ? `${name} (${why})` : name
  })
export const runsOfLot = (runs: readonly EquipmentRun[], lot?: string) =>
  lot ? runs.filter(({ lots }) => lots?.some((one) => String(one) === String(lot))) : runs

/** Texts "HH:MM" of one date. Runs that only touch do not overlap; a missing date is any date. */
function doOverlap(a: TimeSlot | undefined, b: TimeSlot | undefined) {
  if (!a || !b || (a.date && b.date && a.date !== b.date)) return false
  return !!a.start && !!a.end && !!b.start && !!b.end && a.start < b.end && b.start < a.end
}

/** A time that was mistyped, unless somebody worked over midnight; ovens and furnaces often do. */
export const endsFirst = (step: string, { start, end }: TimeSlot) =>
  !!start && !!end && end < start && !['nung', 'say'].includes(step)

/** Runs that need one instrument in the same step at the same time. */
export function overlappingRuns(indicator: string, runs: readonly EquipmentRun[]): string[] {
  const warnings: string[] = []
  for (const { key, label, timeKeys } of INDICATOR_TIME_EQUIP_CONFIG[indicator]?.equip ?? [])
    for (const time of timeKeys)
      for (const [i, first] of runs.entries())
        for (let j = i + 1; j < runs.length; j++) {
          const name = chosenInstruments(first)[key]
          if (
            name &&
            name === chosenInstruments(runs[j]!)[key] &&
            doOverlap(first.times?.[time], runs[j]!.times?.[time])
          )
            warnings.push(`${label} "${name}": lần ${i + 1} và lần ${j + 1} trùng thời gian (${time})!`)
        }
  return warnings
}

/** What the Mooney instrument of a lot tells apart. */
export const resolutionOf = (runs: readonly EquipmentRun[], lot: string) => runsOfLot(runs, lot)[0]?.resolution ?? 0.1

/** Older runs have a single instrument, or none. */
export function modernRun({ equipName, ...run }: EquipmentRun): EquipmentRun {
  return { ...run, equipNames: run.equipNames ?? (equipName === undefined ? [] : [equipName]) }
}
