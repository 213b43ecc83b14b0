// What certificates and checks change in the register of devices. What it said before is kept with them: the device gets it
// back when the paper was another device's, and no other paper says more.
import type { DeviceBefore, DeviceRecord, LabDevice } from '#records/laboratory-devices'
import {
  controlPlanOf,
  failsChecks,
  followingPlan,
  hasFailed,
  isMain,
  latestOf,
  mainOf,
  planFromRecords,
} from './control-plan'
import { uncertaintyFrom, uncertaintyWithout } from './devices'

type Papers = readonly DeviceRecord[]
/** A paper as it was and as it is now, of this device or of another one, and the device's other papers. */
type PaperChange = { old?: DeviceRecord; now: DeviceRecord | null; others: Papers }

const text = (value: unknown) => (typeof value === 'string' ? value : '')
const number = (value: unknown) => (typeof value === 'number' ? value : null)

/** Older devices lack some of it, or have a text for a number. */
function deviceState(device: Partial<LabDevice>): Required<Omit<DeviceBefore, 'id'>> {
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
function registerBefore(device: LabDevice, changes: Partial<LabDevice>, others: Papers): DeviceBefore {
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
function givenBack(device: LabDevice, gone: DeviceRecord, others: Papers, changes: Partial<LabDevice>) {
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

/**
 * The calibration plan by these certificates. Who waited for a calibration has had it, unless it failed: then the device
 * waits for the next one, and is unfit, also where somebody had judged it fit before.
 */
function planned(device: LabDevice, records: Papers, today: string): Partial<LabDevice> {
  const plan = planFromRecords(device, records)
  const failed = hasFailed(records)
  const done = !failed && device.status === 'calibration-due' && plan.nextCalibDate > today
  return {
    ...plan,
    ...(failed !== !!device.khongDat && { khongDat: failed }),
    ...(failed && !device.khongDat && unfit(device)),
    ...(done && { status: 'active' }),
  }
}
const unfit = ({ conclusion, status }: LabDevice): Partial<LabDevice> => ({
  ...(conclusion === 'PH' && { conclusion: 'auto' }),
  ...(status !== 'broken' && { status: 'calibration-due' }),
})

/**
 * The same by the laboratory's own checks, which leave the plan alone. What a person has judged holds until the next that
 * fails.
 */
function checked(device: LabDevice, before: Papers, now: Papers, today: string): Partial<LabDevice> {
  const { moc = '' } = mainOf(controlPlanOf(device)) ?? {}
  const since = moc && moc <= today ? moc : undefined
  const [failed, fails] = [before, now].map((records) => failsChecks(records, since))
  const news = now.filter((one) => !before.some(({ id, ketQua }) => id === one.id && ketQua === one.ketQua))
  if (fails) return failed && !failsChecks(news) ? {} : { khongDat: true, ...unfit(device) }
  if (!failed || !device.khongDat || hasFailed(now)) return {}
  const isDue = (device.nextCalibDate || '') <= today
  return { khongDat: false, ...(device.status === 'calibration-due' && !isDue && { status: 'active' }) }
}

/** Does the register tell of a later calibration than all certificates, `old` too? Its own has not come yet. One that is only planned is none. */
function isAhead(device: LabDevice, records: Papers, today: string, old?: DeviceRecord) {
  const { moc = '' } = mainOf(controlPlanOf(device)) ?? {}
  return moc !== old?.ngay && moc <= today && moc > (latestOf(records, 'hieuchuan', 'kiemdinh')?.ngay ?? '')
}

/** What follows for a device from a paper that comes, changes or goes; `truoc` is kept with one that is new to it. */
export function registerChanges(device: LabDevice, { old, now, others }: PaperChange, today: string) {
  const own = now?.equipId === device.id ? now : undefined
  const had = old?.equipId === device.id ? old : undefined
  const all = own ? [...others, own] : others
  // Other records do not touch a plan that people have entered by hand.
  const isCertificate = [old, now].some((one) => one && isMain(one.loai))
  const changes: Partial<LabDevice> = {
    ...(isCertificate
      ? !isAhead(device, all, today, old) && planned(device, all, today)
      : checked(device, had ? [...others, had] : others, all, today)),
    ...(own ? uncertaintyFrom(device, own, others) : uncertaintyWithout(device, old!, others)),
  }
  if (!own) return { changes: { ...changes, ...givenBack(device, old!, others, changes) } }
  return { changes, ...(!had && { truoc: registerBefore(device, changes, others) }) }
}
