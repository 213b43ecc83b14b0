// The register of the laboratory's measuring equipment. The page's list `equipment` holds the devices, those that are due
// marked as such; whoever changed one loads the register again.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { LAB_EQUIPMENT } from '#records/laboratory'
import type { LabDevice } from '#records/laboratory-devices'
import { instantOf, today } from '#utils/dates'
import { later, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { compareText } from '#utils/text'
import { controlPlanOf, workInYear, TB_VIEC } from './core/control-plan'
import { recordKind, deviceConformity, sortWithParts, getEquipStatusText, isDue } from './core/devices'
import { labList } from '#chatluong/frame/lists'
import { equipment } from '#chatluong/frame/page'

const made = ({ createdAt }: LabDevice) => instantOf(createdAt)?.getTime() ?? 0

export const devices = labList<LabDevice>(LAB_EQUIPMENT, {
  rows: equipment,
  order: (a: LabDevice, b: LabDevice) => made(b) - made(a) || compareText(a.code, b.code),
  renewed: markDue,
})

function markDue() {
  const now = today()
  for (const device of equipment) if (isDue(device, now)) device.status = 'calibration-due'
}

/** Failures stay inside: the device's copy is shown, and `devices.problem` tells why. */
export async function loadEquipment() {
  await devices.load()
  changed('devices')
}

/** After records of devices were written: their plans are others, and the forms in front show the records, too. */
export function recordsChanged() {
  changed('deviceRecords')
  return loadEquipment()
}

/** Their files come with the first call. */
export const forms = {
  ...later(() => import('./equipment-form'), 'openEquipmentModal', 'editEquipment'),
  ...later(() => import('./equipment-dossier'), 'moHoSoThietBi', 'tbChonLoai', 'tbSuaBanGhi'),
  ...later(() => import('./equipment-export'), 'exportEquipment'),
  ...later(() => import('./equipment-print'), 'inDanhMucThietBi'),
}

export const deviceById = (id?: string) => devices.byId(id)

/** "CB-03 — Cân phân tích" */
export const nameOfDevice = ({ code, name }: Pick<LabDevice, 'code' | 'name'>) =>
  [code, name].filter(Boolean).join(' — ')

/** As the register lists them: by code, parts behind their instrument. */
export const devicesInOrder = () => sortWithParts(equipment).map(({ e }) => e)

/** Why nothing that the device measures counts; '' while it is in use. */
export function whyUnused(id: string | undefined): string {
  const device = deviceById(id)
  const state =
    device && (device.status === 'broken' ? 'hỏng / không sử dụng' : deviceConformity(device) === 'KPH' && 'KPH')
  return state ? `${nameOfDevice(device!)}: ${state}` : ''
}

/** For selects: `choices(deviceChoices(), chosen, '— Chọn thiết bị —')`. */
export const deviceChoices = () => devicesInOrder().map((device) => ({ value: device.id, label: nameOfDevice(device) }))

export async function deleteEquipment(id: string) {
  const device = deviceById(id)
  if (!device) return
  const question = { title: 'Bạn có chắc muốn xóa thiết bị này?', text: nameOfDevice(device) }
  if (!(await ask({ ...question, yes: 'Xóa thiết bị', no: 'Giữ lại', danger: true }))) return
  try {
    await devices.remove(id, nameOfDevice(device), 'Đã xóa thiết bị! Có thể khôi phục trong Thùng rác.')
  } catch (error) {
    return showToast(`Không xóa được: ${reasonOf(error)}`, 'error')
  }
  await loadEquipment()
}

publish({
  loadEquipment,
  deleteEquipment,
  _tbTim: deviceById,
  _tbKetLuan: deviceConformity,
  _tbSapXepMeCon: sortWithParts,
  _tbCfLoai: recordKind,
  getEquipStatusText,
  TB_VIEC,
  _tbKeHoach: controlPlanOf,
  _tbLichNam: workInYear,
  ...forms,
})
declare module '#utils/modules' {
  interface Modules {
    loadEquipment: typeof loadEquipment
  }
}
declare module '#utils/news' {
  interface News {
    /** The register of measuring equipment was read. */
    devices: void
    /** Certificates or sheets of devices were written. */
    deviceRecords: void
  }
}
