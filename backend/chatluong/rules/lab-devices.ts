// The laboratory's devices: by when one may be used, its certificates say. Sheets and rooms warn by that day.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_EQUIPMENT } from '#records/laboratory'
import {
  DEVICE_RECORDS,
  type DeviceRecord,
  DEVICES,
  EQUIPMENT_RECORDS,
  type LabDevice,
} from '#records/laboratory-devices'
import { _tbKetLuan } from '#chatluong/equipment/core/devices'
import { stateOf } from '#chatluong/equipment/core/register-before'
import { hasFailed, isMain, planFromRecords } from '#chatluong/equipment/core/control-plan'
import { today } from '#utils/dates'
import { codeKey } from '#utils/text'
import { isOwnWord } from '#backend/rules/authors'
import { binned } from '#backend/rules/bin'
import { isRenamed, withCode } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { evidence, intoTrash, tellsWho, worksInLab } from './laboratory'
import { isAdmin, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

/** Deleted and entered anew it is the same device: by its id, or by its code. */
const binnedAs = (ask: Ask, code = '') => [
  ...binned(ask, LAB_EQUIPMENT),
  ...(code ? ask.earlier(TRASH_COLLECTION, 'originalData.code', '==', code) : []).flatMap(
    ({ originalCollection, originalData }) => (originalCollection === LAB_EQUIPMENT ? (originalData as Data) : []),
  ),
]

/** Sheets and the yearly list name a device by its code. */
const hasOwnCode = (ask: Ask) =>
  !isRenamed(ask, 'code') ||
  insist(
    !withCode(ask, LAB_EQUIPMENT, 'code', ask.next!.code, true).length,
    `Mã ${String(ask.next!.code)} đã có thiết bị khác.`,
  )

/** Test sheets find a device by its code: entered anew under that of an unfit one it would be fit, without a certificate. */
function keepsItsCode(ask: Ask) {
  const device = (ask.doc ?? {}) as unknown as LabDevice
  const isFit = _tbKetLuan(device) !== 'KPH' && !(device.nextCalibDate && device.nextCalibDate < today())
  return insist(
    isFit || !device.code || codeKey(ask.next!.code) === codeKey(device.code),
    'Thiết bị không phù hợp hoặc quá hạn hiệu chuẩn giữ mã của nó: nhờ người có quyền phê duyệt đổi mã.',
  )
}

/**
 * A device that is calibrated gets a later day, or none, with the certificate that says so. Who approves may enter it before
 * the paper has come, and find a device fit that failed.
 */
function keepsCalibration(ask: Ask) {
  const device = ask.next as unknown as LabDevice | null
  if (!device || ask.may('laboratory.canApprove')) return true
  keepsItsCode(ask)
  // An older copy in the bin may be from before it failed.
  const known = (ask.doc ? [ask.doc] : binnedAs(ask, device.code)) as unknown as LabDevice[]
  return known.every((old) => followsRecords(ask, old, device))
}
function followsRecords({ id, find, earlier }: Ask, old: LabDevice, device: LabDevice) {
  const [due, now] = [old.nextCalibDate || '', device.nextCalibDate || '']
  const isFree = !due || (!!now && now <= due)
  // Older ones that failed say so in their conclusion alone.
  const isCleared =
    (old.khongDat && (!device.khongDat || (device.conclusion === 'PH' && old.conclusion !== 'PH'))) ||
    (_tbKetLuan(old) === 'KPH' && _tbKetLuan(device) !== 'KPH')
  if (isFree && !isCleared) return true

  const [records, had] = [find, earlier].map(
    (all) => all(EQUIPMENT_RECORDS, 'equipId', '==', id) as unknown as DeviceRecord[],
  ) as [DeviceRecord[], DeviceRecord[]]
  const said = planFromRecords({ ...old, id }, records).nextCalibDate
  const isGone = () => !records.some(({ loai }) => isMain(loai)) && had.some(({ loai }) => isMain(loai))
  // A paper that was another device's leaves what stood there before it.
  const isBefore = (field: 'nextCalibDate' | 'conclusion') =>
    had.some(
      ({ id: paper, truoc }) =>
        truoc?.id === id && truoc[field] === device[field] && !records.some((one) => one.id === paper),
    )
  insist(
    isFree || (now ? now <= said || (isGone() && isBefore('nextCalibDate')) : isGone()),
    'Hạn hiệu chuẩn mới theo giấy chứng nhận: nhập giấy vào hồ sơ thiết bị, hoặc nhờ người có quyền phê duyệt.',
  )
  insist(
    !isCleared || !hasFailed(records),
    'Thiết bị không đạt ở lần hiệu chuẩn gần nhất: nhờ người có quyền phê duyệt.',
  )
  // Its figures may have been corrected; a person's word against them, or against another's, is an approver's.
  return insist(
    !isCleared || (device.conclusion || 'auto') === (old.conclusion || 'auto') || isBefore('conclusion'),
    'Thiết bị đang là không phù hợp: nhờ người có quyền phê duyệt đổi kết luận.',
  )
}

/** Devices go back to it: a record keeps what stood there, not what somebody would like. */
function keepsRegister(ask: Ask) {
  const { truoc } = (ask.next ?? {}) as Partial<DeviceRecord>
  if (!truoc || isAdmin(ask) || isDeepStrictEqual(truoc, ask.doc?.truoc)) return true
  const { id, ...said } = truoc
  const now: Record<string, unknown> = { ...stateOf(ask.get(`${LAB_EQUIPMENT}/${id}`) ?? {}) }
  const stood = Object.entries(said).every(([field, value]) => value === now[field])
  return stood || binned(ask, EQUIPMENT_RECORDS).some((one) => isDeepStrictEqual(one.truoc, truoc))
}

/** Whether a device may be used again after a repair or a calibration, says who approves. */
function isAllowedBack(ask: Ask) {
  if (!ask.doc && isAdmin(ask)) return true // a backup
  const [before, now] = [ask.doc, ask.next].map((one) => (one as LabDevice | null)?.kiemTraTroLai ?? [])
  const fresh = now!.filter((one) => !before!.some((other) => isDeepStrictEqual(one, other)))
  return fresh.every(({ nguoiChoPhep }) => isOwnWord(ask, nguoiChoPhep, ask.may('laboratory.canApprove')))
}

/** As it went into the bin: it names whoever changed it before. */
const isRestored = (ask: Ask) => binned(ask, LAB_EQUIPMENT).some((one) => isDeepStrictEqual(one, ask.next))

export const rules: Rules = {
  [LAB_EQUIPMENT]: {
    holds: DEVICES,
    ...intoTrash(LAB_EQUIPMENT, {
      read: (ask) => !!staff(ask),
      write: (ask) =>
        worksInLab(ask) &&
        // Over the device of now it would bring back a permission that was withdrawn since.
        (isRestored(ask) ? !ask.doc || isAllowedBack(ask) : tellsWho(ask) && isAllowedBack(ask)) &&
        hasOwnCode(ask) &&
        keepsCalibration(ask),
    }),
  },
  [EQUIPMENT_RECORDS]: {
    holds: DEVICE_RECORDS,
    ...intoTrash(EQUIPMENT_RECORDS, { ...evidence, write: (ask) => evidence.write(ask) && keepsRegister(ask) }),
  },
}
