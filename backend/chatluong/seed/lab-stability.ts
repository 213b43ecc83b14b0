// Checks of the plastimeter, the Mooney viscometer and a balance between their calibrations.
import type { Backend } from '#backend/services'
import {
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  type ControlReading,
  type ControlSample,
  type ControlSheet,
} from '#records/laboratory-registers'
import {
  conclude,
  controlCode,
  correctedValue,
  runRules,
  snapshotOf,
  toStep,
} from '#chatluong/registers/stability/core/stability-rules'
import { addDays, addMonths, today, weekdayNumber } from '#utils/dates'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'
import { attachPaper, confirmedSteps, testerName } from '#backend/seed/papers'

/** Code, kind, indicator, unit, mean, deviation, step; its device. */
const checks: [string, string, string, string, number, number, number, string, chiTieu?: string][] = [
  ['MKS-ML-07', 'mau', 'Độ nhớt Mooney ML(1+4) 100°C', 'MU', 60.2, 0.8, 0.1, 'MN-01', 'ML'],
  ['MKS-PO-07', 'mau', 'Độ dẻo Po', '', 41.3, 0.9, 0.5, 'MW-01', 'Po'],
  ['QC-200', 'khoiluong', 'Khối lượng', 'g', 200.0001, 0.0002, 0.0001, 'CB-01'],
]

/**
 * For each check, makes a control sample two months old and a sheet of readings up to yesterday,
 * each sheet with its own dice so that one check does not disturb another.
 */
export async function sample(backend: Backend): Promise<SampleRecords> {
  const records: SampleRecords = {}
  const now = today()
  for (const [at, [maMau, kind, chiTieuTen, donVi, mean, S, buoc, device, chiTieu]] of checks.entries()) {
    const random = dice(70 + at)
    const createdOn = addMonths(now, -2)
    // A mau sample lasts 3 months and so has one left, while the weight lasts 12 and has ten. The
    // weight has no chiTieu, and the field is then omitted rather than left undefined.
    const one: ControlSample = {
      loai: kind,
      maMau,
      chiTieuTen,
      ...(chiTieu && { chiTieu }),
      donVi,
      buoc,
      tbTheoDoiId: kind === 'khoiluong' ? 'QC-01' : '',
      shc: null,
      u: null,
      ngayTao: createdOn,
      hanDung: addMonths(createdOn, kind === 'mau' ? 3 : 12),
      nguoiTao: testerName,
      thietBiIds: [device],
      mean,
      S,
      tepBienBan: [],
      ghiChu: '',
      createdAt: `${createdOn}T02:00:00.000Z`,
      updatedAt: `${createdOn}T02:00:00.000Z`,
    }
    const id = `mau-${maMau}`
    // The record of the plastimeter's sample is still to be scanned.
    if (at !== 1)
      one.tepBienBan = [
        await attachPaper(backend, `qlcl/qcSamples/${id}`, createdOn, [
          'Biên bản tạo mẫu kiểm soát',
          maMau,
          chiTieuTen,
        ]),
      ]
    // Taken after the paper is attached and before the readings, which are all corrected and
    // judged against this one copy.
    const ts = snapshotOf({ ...one, id })
    const readings: ControlReading[] = []
    for (let day = createdOn; day < now; day = addDays(day, 1)) {
      if (weekdayNumber(day) === 0) continue
      // Readings stay within 0.85 deviations of the mean, except the 21st of the Mooney sample at
      // 1.6: 60.2 + 1.6 × 0.8 = 61.48, which is 61.5 at a step of 0.1.
      const far = at === 0 && readings.length === 20 ? 1.6 : random() * 1.7 - 0.85
      const soDoc = toStep(mean + far * S, buoc)
      const giaTri = correctedValue(soDoc, ts)
      const reading = { ngay: day, soDoc, giaTri, nguoiKiem: testerName, xuLy: '', ghiLuc: `${day}T01:30:00.000Z` }
      // The run rules look at a series, so they get the earlier readings with the new one at the
      // end, before it is stored. The remark is added only if the value or the series calls for
      // it.
      const serious = conclude(giaTri, ts).ma !== 'dat' || runRules([...readings, reading], ts).length
      readings.push(serious ? { ...reading, xuLy: 'Đã báo bảo trì, đo lại đạt' } : reading)
    }
    // Only the Mooney sheet has a confirmed step; the others still lack buocTiep.
    const sheet: ControlSheet = {
      maPhieu: controlCode(createdOn, device),
      thietBiId: device,
      ngayBatDau: createdOn,
      nguoiLap: testerName,
      ts,
      dongDo: readings,
      ...(at === 0 && { buocTiep: confirmedSteps(createdOn, 'dochech') }),
      createdAt: `${createdOn}T02:00:00.000Z`,
      updatedAt: `${now}T02:00:00.000Z`,
    }
    Object.assign(records, { [`${CONTROL_SAMPLES}/${id}`]: one, [`${CONTROL_SHEETS}/phieu-${maMau}`]: sheet })
  }
  return records
}
