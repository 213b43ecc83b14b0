// The laboratory's measuring devices: fit or not, due or not, and the order in which they are listed.
import type { CalibrationItem } from '#records/laboratory-calibration'
import type { Conformity, DeviceRecord, DeviceRecordKind, DeviceStatus, LabDevice } from '#records/laboratory-devices'
import { groupsBy } from '#utils/lists/groups'
import { codeKey, compareText } from '#utils/text'
import { LATEX_INDICATORS_CONFIG, SVR_INDICATORS } from '#chatluong/terms/core/indicators'

export const deviceStatuses: Record<DeviceStatus, { label: string; look: string }> = {
  active: { label: 'Đang sử dụng', look: 'k-st ok' },
  'calibration-due': { label: 'Cần hiệu chuẩn', look: 'k-st warn' },
  broken: { label: 'Hỏng / không sử dụng', look: 'k-st bad' },
}
export const getEquipStatusText = (status?: string) =>
  (deviceStatuses[status as DeviceStatus] ?? deviceStatuses.active).label

/** From the day on which its calibration is due a device in use needs one. */
export const isDue = ({ status, nextCalibDate }: Pick<LabDevice, 'status' | 'nextCalibDate'>, today: string) =>
  status !== 'broken' && !!nextCalibDate && nextCalibDate <= today

/** U and the requirement as they were declared: they have as many decimals as they need. */
export const declaredFigure = (value: unknown) => String(value ?? '').replace('.', ',')

/** Are U, the requirement and their unit all there? */
export const hasBasis = ({ uValue, reqValue, unit }: Pick<LabDevice, 'uValue' | 'reqValue' | 'unit'>) =>
  typeof uValue === 'number' && uValue >= 0 && typeof reqValue === 'number' && reqValue > 0 && !!unit?.trim()

/**
 * Fit for use? What a person has judged is never computed over, and a failed calibration not by its figures; without
 * them and without a basis there is no answer.
 */
export function deviceConformity(
  device: Pick<LabDevice, 'conclusion' | 'uValue' | 'reqValue' | 'unit' | 'khongDat'>,
): Conformity | '' {
  const { conclusion, uValue, reqValue, khongDat } = device
  if (conclusion === 'PH' || conclusion === 'KPH') return conclusion
  if (khongDat) return 'KPH'
  if (!hasBasis(device)) return ''
  return uValue! <= reqValue! ? 'PH' : 'KPH'
}

/** Does the record say how well the device measures? Maintenance does not. */
const hasU = ({ uValue, loai }: DeviceRecord) =>
  typeof uValue === 'number' && ['hieuchuan', 'kiemdinh', 'kiemtra'].includes(loai)

/** U and the requirement that a device takes over from a certificate or check, if any: those of the latest one. */
export function uncertaintyFrom(device: LabDevice, record: DeviceRecord, others: readonly DeviceRecord[]) {
  const { uValue, reqValue, unit = '', ngay } = record
  if (!hasU(record)) return {}
  const given = { uValue, ...(typeof reqValue === 'number' && { reqValue }), ...(unit && { unit }) }
  if (!deviceConformity(device)) return given
  // A device that measures several quantities has certificates in other units, too.
  const comparable = !device.unit || !unit || device.unit.trim() === unit
  return comparable && !others.some((one) => hasU(one) && one.unit === unit && one.ngay > ngay) ? given : {}
}

/** When the record that gave a device its U was another device's, the one before it holds again. */
export function uncertaintyWithout(device: LabDevice, gone: DeviceRecord, others: readonly DeviceRecord[]) {
  if (!hasU(gone) || gone.uValue !== device.uValue) return {}
  const [before] = others
    .filter((one) => hasU(one) && one.unit === gone.unit)
    .sort((a, b) => (a.ngay < b.ngay ? 1 : -1))
  if (!before) return {}
  // By the requirement that came with the wrong paper an unfit device would be fit.
  const isFollowed = typeof before.reqValue === 'number' && gone.reqValue === device.reqValue
  return { uValue: before.uValue, ...(isFollowed && { reqValue: before.reqValue }) }
}

/** A device's number as it is compared: "CB-01" stands in workbooks as "cb 01" and "CB01" too. "T-1-12" is not "T-11-2". */
export const deviceNumber = (typed: unknown) => codeKey(typed).replace(/(\d-(?=\d))|-/g, '$1')

/**
 * Finds the devices that a row of a yearly list may mean, the likeliest first. A number may have changed since, or be another
 * device's now: then the name tells.
 */
export function listedAmong<Device extends Pick<LabDevice, 'code' | 'name'>>(devices: readonly Device[]) {
  const byCode = groupsBy(({ code }: Device) => deviceNumber(code))
  const byName = groupsBy(({ name }: Device) => name?.trim())
  for (const device of devices) for (const one of [byCode, byName]) one.add(device)
  return ({ soHieu, tenThietBi }: Pick<CalibrationItem, 'soHieu' | 'tenThietBi'>): Device[] => {
    const ofCode = byCode.groups.get(deviceNumber(soHieu)) ?? []
    const named = byName.groups.get(tenThietBi?.trim() ?? '') ?? []
    const both = ofCode.filter((one) => named.includes(one))
    return both.length ? both : [...named, ...ofCode]
  }
}

const compare = (a: LabDevice, b: LabDevice) => compareText(a.code, b.code)

/** Devices by code, each followed by its parts. A part whose instrument is not in the list stands for itself. */
export function sortWithParts(devices: readonly LabDevice[]): { e: LabDevice; con: boolean }[] {
  const byId = new Map(devices.map((device) => [device.id, device]))
  /** The instrument under which it is listed; records in a ring have none. */
  function top(device: LabDevice) {
    let above = device
    for (let steps = 0; steps < 5; steps++) {
      const next = above.parentId ? byId.get(above.parentId) : undefined
      if (!next) return above
      above = next
    }
    return device
  }
  const parts = new Map<LabDevice, LabDevice[]>()
  for (const device of [...devices].sort(compare)) {
    const instrument = top(device)
    if (!parts.has(instrument)) parts.set(instrument, [])
    if (instrument !== device) parts.get(instrument)!.push(device)
  }
  return [...parts.keys()]
    .sort(compare)
    .flatMap((e) => [{ e, con: false }, ...parts.get(e)!.map((part) => ({ e: part, con: true }))])
}

/** Is `id` the device itself, or does it hang below it? */
export function hangsBelow(devices: readonly LabDevice[], id: string, above: string): boolean {
  const seen = new Set<string>()
  for (let at: string | undefined = id; at && !seen.has(at); at = devices.find((one) => one.id === at)?.parentId) {
    if (at === above) return true
    seen.add(at)
  }
  return false
}

export interface DeviceIndicator {
  /** `SVR_ML` */
  ma: string
  ten: string
  nhom: 'SVR' | 'Latex'
}
const indicatorsOf = (nhom: DeviceIndicator['nhom'], prefix: string, table: Record<string, { label?: string }>) =>
  Object.entries(table).map(([key, { label }]): DeviceIndicator => ({ ma: prefix + key, ten: label || key, nhom }))

/** All tests that may use a device. */
export const deviceIndicators: readonly DeviceIndicator[] = [
  ...indicatorsOf('SVR', 'SVR_', SVR_INDICATORS),
  ...indicatorsOf('Latex', 'LATEX_', LATEX_INDICATORS_CONFIG),
]
/** Those that use this one. */
export const indicatorsOfDevice = ({ indicators }: LabDevice) =>
  deviceIndicators.filter(({ ma }) => (indicators as Record<string, boolean> | undefined)?.[ma] === true)

/** The pages of a dossier, in their order. */
export const recordKinds: Record<DeviceRecordKind, { ten: string; mau: string }> = {
  hieuchuan: { ten: 'Hiệu chuẩn', mau: 'var(--k-c1)' },
  kiemdinh: { ten: 'Kiểm định', mau: 'var(--k-c2)' },
  kiemtra: { ten: 'Kiểm tra nội bộ', mau: 'var(--k-c3)' },
  gkhc: { ten: 'Kiểm tra giữa kỳ', mau: 'var(--k-c4)' },
  baotri: { ten: 'Bảo trì', mau: 'var(--k-c5)' },
  suco: { ten: 'Sự cố', mau: 'var(--k-c6)' },
}
/** Name and colour of a kind; of one that is not known its code. */
export const recordKind = (kind: string) =>
  recordKinds[kind as DeviceRecordKind] ?? { ten: kind || 'Hồ sơ', mau: 'var(--bs-secondary)' }
