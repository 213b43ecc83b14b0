// Paper forms of the equipment procedure in the sample company, and the register as it was issued for this year.
import { EQUIPMENT_PLANS, type EquipmentPlan, type EquipmentSheet, equipmentSheets } from '#records/equipment-sheets'
import type { LabDevice } from '#records/laboratory-devices'
import { betweenCalibrations } from '#chatluong/equipment/core/control-plan'
import { indicatorsOfDevice } from '#chatluong/equipment/core/devices'
import { addMonths, today } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'
import { laboratoryDevices } from './lab-devices'

/** Devices of which the forms tell. */
const shown = ['CB-01', 'CB-02', 'CB-04', 'TS-01', 'MW-01', 'MN-01', 'MN-02', 'PH-01']
/**
 * A code listed here makes form conclude khongdat and write the recommendation; codes not listed
 * pass.
 */
const findings: Record<string, string> = {
  'MN-02': 'Chênh 1,4 MU so với mẫu chuẩn ML 50',
}

/**
 * Derives the forms from the device records rather than from a list of their own, so dates, paper
 * numbers and performers agree with the device history.
 */
function forms(now: string): SampleRecords {
  const { devices, records } = laboratoryDevices(now)
  // Newest record of one kind for a device, or undefined when there is none.
  const last = (code: string, kind: string) =>
    Object.values(records)
      .filter(({ equipId, loai }) => equipId === code && loai === kind)
      .sort((a, b) => (a.ngay < b.ngay ? 1 : -1))[0]
  // Fields in more are spread last and replace the defaults, even with an empty string.
  const form = (code: string, months: number, day: string, more: Partial<EquipmentSheet>) => {
    const device = devices[code] as LabDevice
    const failed = findings[code]
    return {
      soPhieu: '',
      tenThietBi: device.name ?? '',
      soHieu: code,
      chuKy: `${months} tháng`,
      ngayThucHien: day,
      chiTieuSD: indicatorsOfDevice(device)
        .map(({ ten }) => ten)
        .join(', '),
      noiSuDung: device.location ?? '',
      noiDung: '',
      ketLuan: failed ? 'khongdat' : 'dat',
      nguoiThucHien: 'Võ Thị Nghiệm',
      kienNghi: failed ? `${failed}: ngừng dùng, gửi hiệu chuẩn lại` : '',
      createdAt: new Date(`${day}T08:00:00Z`),
      ...more,
    } satisfies Omit<EquipmentSheet, 'id'>
  }
  const all: SampleRecords = {}
  for (const code of shown) {
    const { plan = {} } = devices[code]!
    for (const [type, kind] of [
      ['KT', 'kiemtra'],
      ['BT', 'baotri'],
    ] as const) {
      // A device with no record of this kind gets no form of that type.
      const done = last(code, kind)
      if (!done) continue
      const { soGiay = '', noiDung = '', donVi = '', ngay } = done
      // Maintenance is always concluded as dat, so the finding on MN-02 shows on its inspection
      // form but not on its maintenance form.
      all[`${equipmentSheets[type]}/${code}`] = form(code, plan[kind]!.chuKy, ngay, {
        soPhieu: soGiay,
        noiDung,
        nguoiThucHien: donVi,
        ...(type === 'BT' && { ketLuan: 'dat', kienNghi: '' }),
      })
    }
    const between = betweenCalibrations(plan)
    if (!between) continue
    // A date still ahead is moved back one cycle: 2025-09-10 with a cycle of 12 becomes
    // 2024-09-10, and the form number then ends in 2024. Only one cycle is taken off, so moc must
    // lie no more than a cycle ahead.
    const day = between.moc <= now ? between.moc : addMonths(between.moc, -between.chuKy)
    all[`${equipmentSheets.GKHC}/${code}`] = form(code, between.half, day, {
      soPhieu: `GK-${code}/${day.slice(0, 4)}`,
      noiDung: 'So với chuẩn công tác tại ba điểm của phạm vi đo',
    })
  }
  return all
}

/** Drawn up and approved in the first days of the year. */
function issued(now: string): Omit<EquipmentPlan, 'id'> {
  const year = now.slice(0, 4)
  // Keeps the plan from being dated in the future: on 3 January both the drawing up and the
  // approval fall on 3 January.
  const day = (date: string) => (date < now ? date : now)
  return {
    nam: Number(year),
    lan: 0,
    trangThai: 'active',
    ngayLap: day(`${year}-01-05`),
    nguoiLap: 'kiemnghiem',
    nguoiLapTen: 'Võ Thị Nghiệm',
    lyDo: '',
    thietBi: Object.entries(laboratoryDevices(now).devices).map(([id, device]) => ({ ...device, id })),
    createdAt: `${day(`${year}-01-05`)}T02:00:00.000Z`,
    ngayDuyet: day(`${year}-01-08`),
    nguoiDuyet: 'nv0017',
    nguoiDuyetTen: 'Cao Thị Hiền',
  }
}

/**
 * The -0 in the key is the lan of the issued plan and has to change together with it.
 */
export function sample(): SampleRecords {
  const now = today()
  return { ...forms(now), [`${EQUIPMENT_PLANS}/${now.slice(0, 4)}-0`]: issued(now) }
}
