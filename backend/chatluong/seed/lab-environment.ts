// Temperature and humidity in the laboratory's rooms: a period that has ended and the one that is being written.
import { ENV_AREAS, ENV_SHEETS, type EnvArea, type EnvReading, type EnvSheet } from '#records/laboratory-registers'
import {
  copyOfArea,
  correctedReading,
  areaLimits,
  quantities,
  sheetCode,
  violations,
} from '#chatluong/registers/environment/core/environment-rules'
import { addDays, addMonths, today, weekdayNumber } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Builds monitored rooms and their reading sheets, with every date counted from today so the
 * sample stays current. Each tuple in rooms passes through areaOf into a full area, and sheetOf
 * then fills a sheet by walking the days of a period. Readings are placed inside the limits first
 * and turned back into instrument values afterwards, so the same rules that judge real entries can
 * judge these. The draws of a sheet come from one seeded dice, so adding or moving a random() call
 * changes the readings after it.
 */
const [tester, helper] = ['Võ Thị Nghiệm', 'Mai Xuân Lộc'] as const

/** Range of °C, of %; the instrument; readings per day. */
const rooms: [ten: string, moTa: string, number, number, number, number, string, number | null, string][] = [
  ['Phòng cân', 'Cân phân tích, đo pH, Brookfield', 25, 29, 55, 75, 'NA-01', 2, tester],
  ['Phòng cơ lý', 'Máy Mooney, Wallace', 23, 29, 45, 75, 'NA-02', 2, helper],
  ['Phòng latex', 'Độ ổn định cơ học, độ nhớt', 23, 29, 45, 80, 'NA-03', 2, helper],
  ['Tủ dung dịch chuẩn', 'Nơi bảo quản dung dịch chuẩn, mẫu lưu', 15, 30, 40, 80, 'NA-04', 1, tester],
]

const areaOf = ([ten, moTa, tMin, tMax, hMin, hMax, thietBiId, soLanNgay, nguoiTheoDoi]: (typeof rooms)[number]) =>
  ({
    ten,
    moTa,
    tMin,
    tMax,
    hMin,
    hMax,
    shcNhiet: -0.3,
    shcAm: 2,
    uNhiet: 0.5,
    uAm: 3,
    thietBiId,
    soLanNgay,
    nguoiTheoDoi,
    ngungTheoDoi: false,
  }) satisfies EnvArea

/**
 * Both ends of the period count, and the dates compare correctly as text because they are written
 * year first.
 */
function sheetOf(area: EnvArea, from: string, hanHC: string, to: string, seed: number): EnvSheet {
  const random = dice(seed)
  const ts = copyOfArea(area, hanHC)
  const limits = areaLimits(ts)
  const readings: EnvReading[] = []
  for (let day = from; day <= to; day = addDays(day, 1)) {
    if (weekdayNumber(day) === 0) continue
    for (const buoi of ['1', '2'].slice(0, ts.soLanNgay ?? 1)) {
      if (buoi === '2' && random() < 0.02) continue // forgotten
      // Only the first room's current sheet has seed 2, so exactly its 30th kept reading goes over
      // the limit.
      const hot = seed === 2 && readings.length === 29
      const read = quantities.map(({ min, max, correction, key }) => {
        const [low, high] = [limits[min]!, limits[max]!]
        // With limits of 25 and 29, a morning falls between 26.2 and 27.2 and an afternoon between
        // 27 and 28.
        const within = low + (high - low) * (0.3 + (buoi === '2' ? 0.2 : 0) + random() * 0.25)
        // The correction is taken off because correctedReading applies it again below: with -0.3,
        // an intended 27.0 is noted as 27.3.
        return round((hot && key === 'nhietDo' ? high + 0.9 : within) - limits[correction], key === 'nhietDo' ? 1 : 0)
      })
      // Relies on quantities listing temperature first and humidity second.
      const [nhietDoDo, doAmDo] = read as [number, number]
      const reading: EnvReading = {
        ngay: day,
        buoi,
        nhietDoDo,
        doAmDo,
        nhietDo: correctedReading(nhietDoDo, quantities[0], ts),
        doAm: correctedReading(doAmDo, quantities[1], ts),
        nguoiGhi: random() < 0.7 ? tester : helper,
        xuLy: '',
        ghiLuc: `${day}T${buoi === '1' ? '00:40' : '06:10'}:00.000Z`,
      }
      if (violations(reading, ts).length)
        reading.xuLy = 'Máy lạnh ngắt do mất điện; chờ 45 phút, đo lại 27,2 °C rồi mới cân tiếp'
      readings.push(reading)
    }
  }
  const made = `${from}T00:30:00.000Z`
  return {
    maPhieu: sheetCode(from, area.ten),
    ngayBatDau: from,
    ts,
    dongDo: readings,
    createdAt: made,
    updatedAt: made,
  }
}

export function sample(): SampleRecords {
  const now = today()
  const yesterday = addDays(now, -1)
  // If today is 15 June, the earlier sheet runs from 15 January to 15 March and the current one
  // from 16 March to 14 June.
  const calibrated = addMonths(now, -3)
  const records: SampleRecords = {}
  for (const [at, room] of rooms.entries()) {
    const area = areaOf(room)
    const id = `khuvuc-${at + 1}`
    records[`${ENV_AREAS}/${id}`] = { ...area, updatedAt: `${addMonths(now, -5)}T02:00:00.000Z` }
    if (area.thietBiId === 'NA-03') continue // its hygrometer is due, so no sheet can begin
    const write = (name: string, sheet: EnvSheet) => (records[`${ENV_SHEETS}/${name}-${at + 1}`] = sheet)
    const known = { ...area, id }
    if (!at) write('phieu-truoc', sheetOf(known, addMonths(now, -5), calibrated, calibrated, 1))
    write('phieu', sheetOf(known, addDays(calibrated, 1), addMonths(calibrated, 12), yesterday, at + 2))
  }
  return records
}
