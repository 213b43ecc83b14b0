// What the register said of a device before a certificate or check changed it: the device gets it back when the paper was
// another device's, and no other paper says more.
import type { DeviceBefore, DeviceRecord, LabDevice } from '#records/laboratory-devices'
import { controlPlanOf, followingPlan, hasFailed, isMain, latestOf, mainOf } from './control-plan'

const text = (value: unknown) => (typeof value === 'string' ? value : '')
const number = (value: unknown) => (typeof value === 'number' ? value : null)

/** Older devices lack some of it, or have a text for a number. */
export function deviceState(device: Partial<LabDevice>): Required<Omit<DeviceBefore, 'id'>> {
  const { ma = '', chuKy, moc } = mainOf(controlPlanOf(device)) ?? {}
  return {
    controlType: ma,
    cycleMonths: number(chuKy) || null,
    calibDate: text(moc),
    nextCalibDate: text(device.nextCalibDate),
    conclusion: text(device.conclusion) as LabDevice['conclusion'] & string,
    status: device.status || 'active',
    uValue: number(device.uValue),
    reqValue: number(device.reqValue),
    unit: text(device.unit),
  }
}

const figures = ['uValue', 'reqValue', 'unit'] as const

/** To be kept with the record that makes these changes: not what came from other papers, which may leave in their turn. */
export function registerBefore(
  device: LabDevice,
  changes: Partial<LabDevice>,
  others: readonly DeviceRecord[],
): DeviceBefore {
  const isNumber = (field: 'uValue' | 'reqValue') => others.some((one) => typeof one[field] === 'number')
  const [isPlanned, isMeasured] = [others.some(({ loai }) => isMain(loai)), isNumber('uValue')]
  const isGiven: Record<string, boolean> = {
    conclusion: false,
    uValue: isMeasured,
    unit: isMeasured,
    reqValue: isNumber('reqValue'),
  }
  const isTyped = (field: string) => !(isGiven[field] ?? isPlanned)
  const typed = Object.entries(deviceState(device)).filter(([field]) => field in changes && isTyped(field))
  return { ...Object.fromEntries(typed), id: device.id }
}

/** `changes`: what follows for the device from the papers that it has left. */
export function givenBack(
  device: LabDevice,
  gone: DeviceRecord,
  others: readonly DeviceRecord[],
  changes: Partial<LabDevice>,
): Partial<LabDevice> {
  const { truoc, ngay, uValue } = gone
  if (truoc?.id !== device.id) return {}
  const back: Partial<LabDevice> = {}
  const before = mainOf(controlPlanOf(truoc))
  if (changes.plan && before && !latestOf(others, 'hieuchuan', 'kiemdinh')) {
    const { ma, chuKy, moc } = before
    const plan = { ...changes.plan, [ma]: { chuKy, moc } }
    const following = followingPlan(plan)
    Object.assign(back, { plan, ...following, nextCalibDate: truoc.nextCalibDate || following.nextCalibDate })
  }
  if ('uValue' in truoc && !('uValue' in changes) && device.uValue === uValue)
    for (const field of figures) if (field in truoc) Object.assign(back, { [field]: truoc[field] })
  if ('reqValue' in truoc && !('reqValue' in changes) && device.reqValue === gone.reqValue)
    back.reqValue = truoc.reqValue
  // What was said of the device since holds.
  const isLast = !others.some((one) => (isMain(one.loai) || one.ketQua) && one.ngay > ngay)
  if (isLast && !hasFailed(others)) {
    if (truoc.conclusion === 'PH' && device.conclusion === 'auto') back.conclusion = 'PH'
    if (truoc.status && device.status !== 'broken') back.status = truoc.status
  }
  return back
}
