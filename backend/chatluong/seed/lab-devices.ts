// The laboratory's measuring equipment with its dossiers of the last years: most of it in order, some due soon or overdue,
// some out of service. This year's calibration list follows from the register.
import type { Backend } from '#backend/services'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { CALIBRATION_LIST, type CalibrationItem } from '#records/laboratory-calibration'
import {
  type ControlPlan,
  type DeviceRecord,
  EQUIPMENT_RECORDS,
  type LabDevice,
  type PlannedWork,
} from '#records/laboratory-devices'
import { followingPlan } from '#chatluong/equipment/core/control-plan'
import { deviceConformity, declaredFigure } from '#chatluong/equipment/core/devices'
import { addDays, addMonths, showDay, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'
import { confirmedSteps, withoutAccents, scannedPage, testerName } from '#backend/seed/papers'

const measuring = 'Trung tâm Đo lường Miền Đông (mẫu)'
const institute = 'Viện Kỹ thuật Hiệu chuẩn Phương Nam (mẫu)'
const [helper, head] = ['Mai Xuân Lộc', 'Cao Thị Hiền'] as const

/** U, and the largest that the tests accept. */
type Uncertainty = [value: number, accepted: number] | null
/** Months between calibrations, internal checks, maintenances; 0 for none. */
type Every = [calibration: number, check: number, maintenance: number]
interface More {
  by?: string
  /** The main work is a verification. */
  legal?: boolean
  /**
   * Text with sign, unit and often the point it applies to. It goes unchanged into the calibration
   * list.
   */
  shc?: string
  thongSoVanHanh?: string
}
/**
 * Gathers the positional figures of a kind into one record. What the last argument leaves out
 * falls back to the measuring centre, calibration instead of verification, and empty texts.
 */
const kind = (
  brand: string,
  model: string,
  range: string,
  resolution: string,
  unit: string,
  u: Uncertainty,
  every: Every,
  { by = measuring, legal = false, shc = '', thongSoVanHanh = '' }: More = {},
) => ({ brand, model, range, resolution, unit, u, every, by, legal, shc, thongSoVanHanh })

/**
 * Named so that the kinds below can pass it in shorthand; kinds that leave it out go to the
 * measuring centre.
 */
const by = institute
/**
 * A null uncertainty means that devices of the kind declare no figure, and their records then
 * carry no unit or limit either. A zero in the three intervals leaves that work out of the plan
 * and writes no records for it.
 */
const kinds = {
  balance: kind('Cân Việt', 'PT-220', '0,01 – 220 g', '0,1 mg', 'mg', [0.3, 0.5], [12, 6, 3], {
    thongSoVanHanh: 'Sấy máy 30 phút, cân bằng bọt nước trước khi cân',
  }),
  scale: kind('Cân Việt', 'KT-3200', '0,5 – 3.200 g', '0,01 g', 'g', [0.02, 0.05], [12, 6, 6], { legal: true }),
  weights: kind('Chuẩn Đo', 'F1', '1 mg – 200 g', '', 'mg', [0.05, 0.1], [36, 0, 0]),
  oven: kind('Nhiệt Nam', 'TS-115', '30 – 220 °C', '0,1 °C', '°C', [1.1, 2], [36, 12, 6], {
    shc: '+0,6 °C tại 100 °C',
  }),
  furnace: kind('Nhiệt Nam', 'LN-1100', '100 – 1.100 °C', '1 °C', '°C', [8, 25], [36, 12, 6], {
    shc: '−4 °C tại 550 °C',
  }),
  plate: kind('Nhiệt Nam', 'BHN-6', '50 – 550 °C', '1 °C', '°C', null, [0, 12, 6]),
  digestion: kind('Hóa Cụ', 'PG-20', '50 – 450 °C', '1 °C', '°C', null, [0, 12, 6]),
  distiller: kind('Hóa Cụ', 'CC-2', '', '', '', null, [0, 12, 6]),
  plastimeter: kind('Đo Dẻo', 'W-P14', '0 – 100', '0,5', 'đơn vị', [0.8, 1], [12, 3, 3], {
    by,
    thongSoVanHanh: 'Đĩa 100 ± 1 °C, lực 100 N',
  }),
  mooney: kind('Đo Nhớt', 'MV-4', '0 – 200 MU', '0,1 MU', 'MU', [0.6, 1], [12, 3, 3], {
    by,
    thongSoVanHanh: 'Khuôn 100 ± 0,5 °C, 2 vòng/phút',
  }),
  colour: kind('Quang Sắc', 'LV-30', '1 – 30', '0,5', 'đơn vị', [0.3, 0.5], [24, 12, 0], { by }),
  ph: kind('Điện Hóa', 'PH-700', '0 – 14 pH', '0,01 pH', 'pH', [0.02, 0.05], [12, 0, 6], {
    thongSoVanHanh: 'Chuẩn 2 điểm bằng đệm pH 7 và 10 trước mỗi ca',
  }),
  stability: kind('Latex Lab', 'MST-14', '0 – 15.000 rpm', '10 rpm', 'rpm', [60, 200], [12, 6, 6], { by }),
  viscometer: kind('Latex Lab', 'NK-2', '1 – 2.000 cP', '0,1 cP', 'cP', [1.2, 2], [12, 6, 0], { by }),
  standardThermometer: kind('Chuẩn Đo', 'NKC-1', '−5 – 250 °C', '0,1 °C', '°C', [0.08, 0.2], [60, 6, 0]),
  thermometer: kind('Chuẩn Đo', 'NK-100', '0 – 150 °C', '0,5 °C', '°C', [0.3, 0.5], [12, 6, 0]),
  hygrometer: kind('Khí Hậu', 'NA-5', '0 – 50 °C; 20 – 95 %RH', '0,1 °C; 1 %RH', '°C', [0.5, 1], [12, 0, 0], {
    shc: '−0,3 °C; +2 %RH',
  }),
  bath: kind('Nhiệt Nam', 'BN-20', '20 – 100 °C', '0,1 °C', '°C', [0.2, 0.5], [36, 12, 12]),
  burette: kind('Thủy Tinh Việt', 'A', '0 – 50 mL', '0,1 mL', 'mL', [0.03, 0.05], [60, 0, 0]),
  pipette: kind('Hóa Cụ', 'MP-1000', '100 – 1.000 µL', '1 µL', 'µL', [3, 8], [12, 3, 0]),
  watch: kind('Thời Gian', 'BG-1', '0 – 24 h', '0,01 s', 's', [0.1, 0.5], [12, 0, 0]),
  probe: kind('Chuẩn Đo', 'PT100', '0 – 200 °C', '0,1 °C', '°C', [0.2, 0.5], [12, 0, 0]),
}

/**
 * The prefix keeps tests of the two products apart where they share a code; the calibration list
 * strips it again.
 */
const svr = (...keys: string[]) => keys.map((key) => `SVR_${key}`)
const latex = (...keys: string[]) => keys.map((key) => `LATEX_${key}`)

/** Code, name, kind, place, tests, months since the last calibration, and what else is special. */
type Row = [string, string, keyof typeof kinds, string, string[], number, Partial<LabDevice>?]
const weighing = 'Phòng cân'
const drying = 'Phòng sấy – nung'
const physical = 'Phòng cơ lý'
const chemical = 'Phòng hóa'
const latexRoom = 'Phòng latex'
/**
 * The order of the rows matters. A row's position sets its serial number, years, country, check
 * and maintenance dates and certificate numbers, and the random figures are drawn in this order,
 * so a row put in the middle changes the data of those after it. Add new rows at the end. Ages
 * just under the kind's interval are due soon, such as 35.4 of 36 months, and larger ones are
 * overdue, such as 13 of 12. A parentId must be the code of another row.
 */
const rows: Row[] = [
  ['CB-01', 'Cân phân tích 01', 'balance', weighing, [...svr('CB', 'TRO', 'NITO', 'BH'), ...latex('TSC', 'DRC')], 4],
  ['CB-02', 'Cân phân tích 02', 'balance', weighing, [...svr('CB', 'TRO', 'BH'), ...latex('KOH', 'VFA')], 11.5],
  ['CB-03', 'Cân phân tích 03', 'balance', weighing, svr('CB', 'NITO'), 13],
  ['CB-04', 'Cân kỹ thuật 01', 'scale', physical, svr('PRI', 'ML'), 7],
  ['CB-05', 'Cân kỹ thuật 02', 'scale', latexRoom, latex('MST', 'KOH'), 2],
  ['CB-06', 'Cân phân tích 04', 'balance', 'Kho', [], 26, { status: 'broken', note: 'Hỏng loadcell, chờ thanh lý' }],
  ['QC-01', 'Quả cân chuẩn F1', 'weights', weighing, [], 15],
  ['TS-01', 'Tủ sấy 01', 'oven', drying, [...svr('CB', 'BH'), ...latex('TSC', 'DRC')], 10],
  ['TS-02', 'Tủ sấy 02', 'oven', drying, [...svr('BH'), ...latex('TSC', 'DRC')], 35.4],
  ['TS-03', 'Tủ sấy Wallace 01', 'oven', physical, svr('PRI'), 20, { thongSoVanHanh: '140 ± 0,2 °C, 30 phút' }],
  ['TS-04', 'Tủ sấy dụng cụ', 'oven', chemical, [], 8, { conclusion: 'PH', uValue: null, reqValue: null }],
  ['LN-01', 'Lò nung 01', 'furnace', drying, svr('TRO'), 14],
  ['LN-02', 'Lò nung 02', 'furnace', drying, svr('TRO'), 37],
  ['BH-01', 'Bếp hồng ngoại 01', 'plate', chemical, svr('CB'), 0],
  ['BH-02', 'Bếp hồng ngoại 02', 'plate', chemical, svr('CB'), 0],
  ['PG-01', 'Bộ phân giải 01', 'digestion', chemical, svr('NITO'), 0],
  ['PG-01.1', 'Cảm biến nhiệt bộ phân giải', 'probe', chemical, svr('NITO'), 5, { parentId: 'PG-01' }],
  ['CC-01', 'Bộ chưng cất 01', 'distiller', chemical, [...svr('NITO'), ...latex('VFA')], 0],
  ['CC-02', 'Bộ chưng cất 02', 'distiller', chemical, [...svr('NITO'), ...latex('VFA')], 0],
  ['MW-01', 'Máy Wallace 01', 'plastimeter', physical, svr('PRI'), 3],
  ['MW-01.1', 'Đầu dò nhiệt đĩa ép Wallace', 'probe', physical, svr('PRI'), 3, { parentId: 'MW-01' }],
  ['MW-02', 'Máy Wallace 02', 'plastimeter', physical, svr('PRI'), 11.2],
  ['MN-01', 'Máy Mooney 01', 'mooney', physical, svr('ML'), 6],
  ['MN-01.1', 'Đầu dò nhiệt khuôn Mooney 01', 'probe', physical, svr('ML'), 6, { parentId: 'MN-01' }],
  ['MN-02', 'Máy Mooney 02', 'mooney', physical, svr('ML'), 12.3, { uValue: 1.3 }],
  ['LV-01', 'Máy đo màu Lovibond 01', 'colour', physical, svr('MAU'), 9],
  ['PH-01', 'Máy đo pH 01', 'ph', latexRoom, latex('NH3_PH', 'KOH'), 1],
  ['PH-01.1', 'Điện cực pH 01', 'ph', latexRoom, latex('NH3_PH', 'KOH'), 1, { parentId: 'PH-01' }],
  ['PH-02', 'Máy đo pH 02', 'ph', chemical, latex('NH3_PH'), 10],
  ['MS-01', 'Máy đo độ ổn định cơ học 01', 'stability', latexRoom, latex('MST'), 8],
  ['NK-01', 'Nhớt kế 01', 'viscometer', latexRoom, latex('VISCOSITY'), 5],
  ['NC-01', 'Nhiệt kế chuẩn 01', 'standardThermometer', weighing, [], 22],
  ['NT-01', 'Nhiệt kế thủy tinh 01', 'thermometer', drying, svr('BH'), 9],
  ['NT-02', 'Nhiệt kế thủy tinh 02', 'thermometer', latexRoom, latex('MST'), 11.7],
  [
    'NT-03',
    'Nhiệt kế thủy tinh 03',
    'thermometer',
    chemical,
    [],
    18,
    { status: 'broken', note: 'Vỡ bầu thủy ngân 3/2' },
  ],
  ['NA-01', 'Nhiệt ẩm kế phòng cân', 'hygrometer', weighing, [], 3],
  ['NA-02', 'Nhiệt ẩm kế phòng cơ lý', 'hygrometer', physical, svr('PRI', 'ML'), 3],
  ['NA-03', 'Nhiệt ẩm kế phòng latex', 'hygrometer', latexRoom, latex('MST'), 12],
  ['NA-04', 'Nhiệt ẩm kế kho lưu mẫu', 'hygrometer', 'Kho lưu mẫu', [], 3],
  ['BN-01', 'Bể điều nhiệt 01', 'bath', latexRoom, latex('MST', 'VISCOSITY'), 16],
  ['BN-02', 'Bể điều nhiệt 02', 'bath', latexRoom, latex('VISCOSITY'), 16],
  ['BR-01', 'Buret 50 mL số 01', 'burette', chemical, svr('NITO'), 30],
  ['BR-02', 'Buret 50 mL số 02', 'burette', latexRoom, latex('NH3_PH', 'VFA'), 30],
  ['MP-01', 'Micropipet 1000 µL', 'pipette', chemical, latex('VFA'), 2],
  ['DG-01', 'Đồng hồ bấm giây 01', 'watch', physical, svr('PRI', 'ML'), 6],
  ['DG-02', 'Đồng hồ bấm giây 02', 'watch', latexRoom, latex('MST'), 10.8],
  ['MT-01', 'Máy ly tâm 01', 'distiller', latexRoom, [], 0, { note: 'Mới nhận, chưa khai kế hoạch', plan: {} }],
]

/**
 * Goes back the whole months by calendar and the fraction as parts of 30 days: 11.5 is 11 months
 * and 15 days.
 */
const monthsAgo = (day: string, months: number) =>
  addDays(addMonths(day, -Math.floor(months)), -Math.round((months % 1) * 30))

/** Steps that people confirm by hand, by kind of record. */
const byHand: Partial<Record<PlannedWork, string[]>> = {
  hieuchuan: ['doichieu', 'nangluc', 'ph_tem', 'ph_thongbao', 'ph_shc'],
  kiemdinh: ['doichieu', 'nangluc', 'ph_tem', 'ph_thongbao', 'ph_shc'],
  kiemtra: ['ld_ky', 'ph_nhan', 'ph_thongbao'],
  baotri: ['danhgia', 'ld_ky', 'luu'],
}

/**
 * The id is not stored inside a record because it is the key under which the record is kept.
 */
type Stored<Record> = Omit<Record, 'id'>

/** The register, and the dossier of each device, as they stand on this day. */
export function laboratoryDevices(now: string) {
  // Made inside the function, so each call starts its own sequence instead of continuing that of
  // an earlier call.
  const random = dice(91)
  const devices: Record<string, Stored<LabDevice>> = {}
  const records: Record<string, Stored<DeviceRecord>> = {}
  for (const [at, [code, name, kindName, location, tests, since, special = {}]] of rows.entries()) {
    // What remains in described is copied onto the device as it is. The uncertainty, intervals,
    // body and legal mark are taken out because they are turned into other fields below.
    const { u, every, by: body, legal, ...described } = kinds[kindName]
    const { model, unit } = described
    const [cycle, checks, maintenance] = every
    // A device has either verification or calibration as its main work, never both, and the choice
    // names both the plan entry and the records.
    const main = legal ? 'kiemdinh' : 'hieuchuan'
    const last = monthsAgo(now, since)
    // Intervals of zero spread nothing, so the plan holds only work that is really due. The
    // position spreads the last check over 1 to checks months ago: CB-02, at position 1, was last
    // checked two months ago. The same formula dates the records below and must stay equal to it,
    // or the plan would start from a day without a record. Maintenance is planned by month, hence
    // the cut to seven characters.
    const plan: ControlPlan = {
      ...(cycle && { [main]: { chuKy: cycle, moc: last } }),
      ...(checks && { kiemtra: { chuKy: checks, moc: monthsAgo(now, 1 + (at % checks)) } }),
      ...(maintenance && { baotri: { chuKy: maintenance, moc: monthsAgo(now, 1 + (at % maintenance)).slice(0, 7) } }),
    }
    // Spreads the years of make from 3 to 9 years back. Use starts one year later, and the record
    // is created in March of that year.
    const year = Number(now.slice(0, 4)) - 3 - (at % 7)
    // The row's special fields are spread last and replace whatever the kind gave, even the whole
    // plan. The serial number is the model without punctuation plus a number rising by 137, as in
    // PT220-20137 for CB-02.
    const device: Stored<LabDevice> = {
      code,
      name,
      ...described,
      location,
      serial: `${model.replace(/\W/g, '')}-${20_000 + at * 137}`,
      year,
      yearInUse: year + 1,
      country: ['Việt Nam', 'Nhật Bản', 'Đức', 'Anh'][at % 4],
      uValue: u?.[0] ?? null,
      reqValue: u?.[1] ?? null,
      conclusion: 'auto',
      status: 'active',
      parentId: '',
      calibOrg: cycle ? body : '',
      maintNo: maintenance ? `BT-${code}` : '',
      note: '',
      indicators: Object.fromEntries(tests.map((test) => [test, true])),
      plan,
      createdAt: new Date(`${year + 1}-03-${String(1 + (at % 28)).padStart(2, '0')}T02:00:00Z`),
      createdBy: 'kiemnghiem',
      ...special,
    }
    // Runs after the special fields are in place, so the dates follow from the final plan and not
    // from the kind's.
    Object.assign(device, followingPlan(device.plan!))
    devices[code] = device
    // A device without a plan stays in the register but gets no dossier. Without this stop, its
    // kind's intervals would still write checks and maintenance.
    if (!Object.keys(device.plan!).length) continue

    // Adds one record to the dossier, keyed by device, kind of work and day, so a second one of
    // the same kind on the same day would replace the first. The caller's fields come last.
    const write = (kind: PlannedWork, day: string, months: number, latest: boolean, more: Partial<DeviceRecord>) => {
      // The latest record repeats the device's own figure, while older ones are drawn around the
      // kind's figure, from 0.85 times upwards. MN-02 thus shows 1.3 now and values near 0.6
      // before. Only the latest record can fail, since the conformity is that of the device today.
      // A device that sets its own figure must be of a kind that has one, because the older values
      // are built on it.
      const value = typeof device.uValue === 'number' ? device.uValue : null
      records[`${code}-${kind}-${day}`] = {
        equipId: code,
        loai: kind,
        ngay: day,
        hanKeTiep: addMonths(day, months),
        unit: value === null ? '' : unit,
        uValue: value === null ? null : latest ? value : round(u![0] * (0.85 + random() * 0.2), 3),
        reqValue: value === null ? null : (device.reqValue ?? null),
        ketQua: latest && deviceConformity(device as LabDevice) === 'KPH' ? 'Không đạt' : 'Đạt',
        // What was done in the last weeks still waits for signatures and labels.
        ...(day < addDays(now, -45) && { buocTiep: confirmedSteps(day, ...byHand[kind]!) }),
        createdAt: new Date(`${addDays(day, 2)}T02:00:00Z`),
        createdBy: 'kiemnghiem',
        ...more,
      }
    }
    // Three certificates are written, or one when the interval exceeds 24 months. A 12-month
    // device calibrated 4 months ago has them at 4, 16 and 28 months.
    for (let nth = 0; cycle && nth < (cycle > 24 ? 1 : 3); nth++) {
      const day = addMonths(last, -nth * cycle)
      // Steps of seven leave room for the three certificates of a device, so neighbours do not
      // share numbers: position 2 in 2024 has 24114 for its latest.
      const soGiay = `${body === measuring ? 'ĐLMĐ' : 'HCPN'}-${day.slice(2, 4)}${String(100 + at * 7 + nth)}`
      const noiDung = `${legal ? 'Kiểm định' : 'Hiệu chuẩn'} ${name}`
      write(main, day, cycle, !nth, { donVi: body, soGiay, noiDung })
    }
    // Writes the last four internal checks or maintenances, newest first, and none when the
    // interval is zero. With a 6-month interval, CB-02 was checked 2, 8, 14 and 20 months ago.
    const own = (kind: 'kiemtra' | 'baotri', months: number, noiDung: string, donVi: string) => {
      for (let nth = 0; months && nth < 4; nth++) {
        const day = monthsAgo(now, 1 + (at % months) + nth * months)
        // The count runs against the loop, so the oldest sheet is 01 and the newest 04.
        const number = `${kind === 'baotri' ? device.maintNo : `KT-${code}`}/${String(4 - nth).padStart(2, '0')}/${day.slice(0, 4)}`
        write(kind, day, months, !nth, { donVi, soGiay: number, noiDung })
      }
    }
    own('kiemtra', checks, 'Kiểm tra nội bộ theo HD-QLCL-22', testerName)
    own('baotri', maintenance, 'Vệ sinh, bôi trơn, kiểm tra dây nguồn và điểm tựa', helper)
  }
  // The check on return carries the same day as this device's last calibration, 6 months ago in
  // its row. Keep the two together.
  devices['MN-01']!.kiemTraTroLai = [
    {
      ngay: monthsAgo(now, 6),
      lyDo: 'sauhc',
      noiDung: 'Đo 3 mẫu chuẩn ML 50, lệch dưới 0,6 MU',
      ketQua: 'dat',
      nguoiKiemTra: testerName,
      nguoiChoPhep: head,
    },
  ]
  // An incident is unplanned, so it bypasses the helper above and has no number, result or next
  // date.
  records['MN-01-suco'] = {
    equipId: 'MN-01',
    loai: 'suco',
    ngay: monthsAgo(now, 8),
    donVi: helper,
    noiDung: 'Rò khí nén ở xy lanh đóng khuôn, thay gioăng trong ngày; kết quả trước đó không bị ảnh hưởng',
  }
  return { devices, records }
}

/**
 * This table also decides what gets scanned: internal checks and incidents have no title and are
 * skipped.
 */
const titles: Partial<Record<string, string>> = {
  hieuchuan: 'GIẤY CHỨNG NHẬN HIỆU CHUẨN',
  kiemdinh: 'GIẤY CHỨNG NHẬN KIỂM ĐỊNH',
  baotri: 'PHIẾU BẢO TRÌ THIẾT BỊ',
}

/** The last certificate and the last maintenance sheet of each device have been scanned. */
async function storeScans({ files }: Backend, { devices, records }: ReturnType<typeof laboratoryDevices>) {
  const all = Object.values(records)
  // Days are ISO text, so comparing them as strings gives their order in time. Only a strictly
  // later record of the same device and kind rules one out.
  const isLast = ({ equipId, loai, ngay }: (typeof all)[number]) =>
    !all.some((other) => other.equipId === equipId && other.loai === loai && other.ngay > ngay)
  for (const record of all) {
    // Number and body may be absent from a record, so they default to empty text and never print
    // as undefined.
    const { equipId, loai, ngay, soGiay = '', donVi = '', hanKeTiep } = record
    const device = devices[equipId]!
    if (!(loai in titles) || !isLast(record)) continue
    const fileName = `${equipId}_${withoutAccents(soGiay)}.pdf`
    // The number in the path comes from the record's day and not from the clock, so the same
    // record leads to the same path again.
    const filePath = `qlcl/equipmentRecords/${equipId}/${Date.parse(ngay)}_${fileName}`
    const work = loai === 'kiemdinh' ? 'kiểm định' : loai === 'hieuchuan' ? 'hiệu chuẩn' : 'thực hiện'
    const lines = [
      `${titles[loai]} (MẪU)`,
      `Số: ${soGiay}`,
      `Tên thiết bị: ${device.name}`,
      `Hãng: ${device.brand}`,
      `Model: ${device.model}`,
      `S/N: ${device.serial}`,
      `Mã quản lý: ${device.code}`,
      `Nơi ${work}: ${donVi}`,
      `Ngày ${work}: ${showDay(ngay)}`,
      `Hạn kế tiếp: ${showDay(hanKeTiep)}`,
      ...(record.uValue ? [`U = ${declaredFigure(record.uValue)} ${record.unit}`] : []),
      `Kết luận: ${record.ketQua}`,
    ]
    await files.put(filePath, await scannedPage(lines), 'application/pdf')
    // Changes the record in place. The scans must therefore be finished before the records are
    // handed over, or the file fields would be missing.
    Object.assign(record, { fileName, filePath, fileUrl: files.url(filePath) })
  }
}

/** The list of this year's calibrations, which the test sheets choose their instruments from. */
function calibrationList(devices: Record<string, Stored<LabDevice>>, year: number): SampleRecords {
  // Broken devices and parts that belong to another device are not listed, and the running numbers
  // are given after this filter, so they have no gaps.
  const inUse = Object.values(devices).filter(({ status, parentId }) => status !== 'broken' && !parentId)
  return Object.fromEntries(
    inUse.map((device, at) => {
      const { code = '', name, indicators, plan = {}, uValue, reqValue, unit = '' } = device
      // Null and zero both give an empty cell, without a lone sign or unit.
      const given = (sign: string, value?: number | null) => (value ? `${sign} ${declaredFigure(value)} ${unit}` : '')
      // The four control marks only say whether the plan has that kind of work. A device in use
      // with an empty plan is still listed, with all four false.
      const item: Stored<CalibrationItem> = {
        year,
        stt: at + 1,
        tenThietBi: name,
        soHieu: code,
        namSD: String(device.yearInUse ?? ''),
        nuocSanXuat: device.country,
        phamViDo: device.range,
        shc: device.shc,
        kdbdd: given('±', uValue),
        yeuCauSuDung: given('≤', reqValue),
        kiemSoatKD: !!plan.kiemdinh,
        kiemSoatHC: !!plan.hieuchuan,
        kiemSoatKT: !!plan.kiemtra,
        kiemSoatBT: !!plan.baotri,
        ngayCapNhat: device.calibDate,
        chiTieuSD: Object.keys(indicators ?? {}).map((test) => test.replace(/^(SVR|LATEX)_/, '')),
        ketLuan: deviceConformity(device as LabDevice),
      }
      // Year and code together make the key, so each device has one line in a year's list.
      return [`${CALIBRATION_LIST}/${year}-${code}`, item]
    }),
  )
}

export async function sample(backend: Backend): Promise<SampleRecords> {
  const now = today()
  const laboratory = laboratoryDevices(now)
  // Awaited before the records are gathered, because it writes the file fields into them.
  await storeScans(backend, laboratory)
  // Turns records keyed by id into entries keyed by full path, the form in which samples are
  // returned.
  const below = (name: string, all: object) =>
    Object.fromEntries(Object.entries(all).map(([id, one]) => [`${name}/${id}`, one as object]))
  return {
    ...below(LAB_EQUIPMENT, laboratory.devices),
    ...below(EQUIPMENT_RECORDS, laboratory.records),
    ...calibrationList(laboratory.devices, Number(now.slice(0, 4))),
  }
}
