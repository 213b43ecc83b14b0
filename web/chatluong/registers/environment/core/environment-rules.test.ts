/*
 * Checks how readings are judged against narrowed limits, and how a sheet orders, accepts and
 * outlasts its readings. One room with its limits feeds the first test and, through copyOfArea,
 * the sheet that the next two share. That sheet is only read: dueBy returns a changed copy, so the
 * tests do not depend on their order. The last test builds sheets of its own with just the fields
 * that writtenUntil needs.
 */
import { expect, test } from 'vitest'
import type { EnvArea, EnvReading, EnvSheet } from '#records/laboratory-registers'
import {
  copyOfArea,
  dueBy,
  effectiveRange,
  hasEnded,
  judgedReadings,
  areaLimits,
  prescribedRange,
  refusalOf,
  sheetCode,
  shortDays,
  summaries,
  violations,
  writtenUntil,
} from './environment-rules'

const room = { tMin: 25, tMax: 29, hMin: null, hMax: null, uNhiet: 0.3 }

// With uNhiet 3 the limits cross: 25 + 3 = 28 and 29 - 3 = 26, so 27 fails both. A missing uAm
// counts as 0, which leaves 75% as it is. shcNhiet 0 is already a set of its own, so the upper
// limit stays 29 and 28.9 passes.
test('the range is narrowed by U at both ends, and a value on a limit passes', () => {
  const cases: [reading: Partial<EnvReading>, area: Partial<EnvArea>, reasons: string[]][] = [
    [{ nhietDo: 28.7 }, room, []],
    [{ nhietDo: 28.8 }, room, ['Nhiệt độ 28,8°C > 28,7°C']],
    [{ nhietDo: 27.4 }, { tMin: 27.1, uNhiet: 0.3 }, []], // 27.1 + 0.3 = 27.400000000000002
    [{ nhietDo: 27 }, { ...room, uNhiet: 3 }, ['Nhiệt độ 27°C < 28°C', 'Nhiệt độ 27°C > 26°C']],
    [{ nhietDo: null, doAm: 80 }, { ...room, hMax: 75 }, ['Độ ẩm 80% > 75%']],
    // A reading with a set of its own: the area's U does not count.
    [{ nhietDo: 28.9, shcNhiet: 0 }, room, []],
    [{ nhietDo: 60 }, {}, []],
  ]
  for (const [reading, area, reasons] of cases) expect(violations(reading, area)).toEqual(reasons)
  expect([effectiveRange(room), prescribedRange(room)]).toEqual(['Nhiệt độ 25,3–28,7°C', '25–29°C'])
  expect([effectiveRange({ hMax: 75 }), effectiveRange({}), prescribedRange({})]).toEqual([
    'Độ ẩm —–75%',
    'chưa đặt ngưỡng',
    '',
  ])
})

/**
 * Fills the value read and the corrected one alike: refusalOf looks for a gap in nhietDoDo,
 * violations judges nhietDo. `more` comes last and so overrides.
 */
const reading = (ngay: string, buoi: string, nhietDo: number | null, more: Partial<EnvReading> = {}): EnvReading => ({
  ngay,
  buoi,
  nhietDoDo: nhietDo,
  nhietDo,
  doAmDo: null,
  doAm: null,
  nguoiGhi: '',
  xuLy: '',
  ghiLuc: '',
  ...more,
})
const area = { id: 'k', ten: 'Phòng cân', soLanNgay: 2, ...room } as EnvArea
/**
 * The readings stand latest first, so the order expected below can only come from sorting.
 */
const sheet: EnvSheet = {
  maPhieu: sheetCode('2026-06-01', area.ten),
  ngayBatDau: '2026-06-01',
  ts: copyOfArea(area, '2026-06-30'),
  dongDo: [reading('2026-06-03', '1', 30), reading('2026-06-02', '2', 26), reading('2026-06-02', '1', 27)],
}

test('readings stand in the order of time; a day without any is not short', () => {
  // \W matches accented letters and the space, so "Phòng cân" shrinks to "Phngcn".
  expect(sheet.maPhieu).toBe('MT-20260601-PHNGCN')
  expect(judgedReadings(sheet).map(({ d, vp }) => [d.ngay, d.buoi, vp.length])).toEqual([
    ['2026-06-02', '1', 0],
    ['2026-06-02', '2', 0],
    ['2026-06-03', '1', 1],
  ])
  expect(shortDays(sheet)).toEqual([{ ngay: '2026-06-03', co: 1, can: 2 }])
  // The last day itself still belongs to the sheet.
  expect([hasEnded(sheet, '2026-06-30'), hasEnded(sheet, '2026-07-01')]).toEqual([false, true])
  const limits = areaLimits(sheet.ts)
  expect(summaries(sheet.dongDo, limits)).toMatchObject([{ name: 'Nhiệt độ', count: 3, outside: 1 }])
  // The nearer limit decides: 26 - 25.3 = 0.7 against 28.7 - 26 = 2.7.
  expect(summaries([reading('', '', 26)], limits)[0]!.margin).toBeCloseTo(0.7)
})

test('what a sheet takes', () => {
  const cases: [EnvReading, string | undefined][] = [
    [reading('2026-06-30', '1', 27), undefined],
    [reading('2026-07-01', '1', 27), 'đã quá hiệu lực hiệu chuẩn của nhiệt ẩm kế (30/06/2026)'],
    [reading('2026-05-31', '1', 27), 'trước ngày bắt đầu theo dõi (01/06/2026)'],
    [reading('2026-06-03', '1', 27), 'Đã có ghi nhận cho 03/06/2026 — Đầu giờ sáng.'],
    [reading('2026-06-04', '1', null), 'Nhập ít nhất nhiệt độ hoặc độ ẩm'],
    [reading('2026-06-04', '1', 30), 'Ngoài ngưỡng thì phải ghi đã xử lý thế nào'],
    [reading('2026-06-04', '1', 30, { xuLy: 'Bật máy lạnh' }), undefined],
  ]
  // Only a part of the message is compared, and its kind not at all.
  for (const [one, refusal] of cases) {
    if (refusal) expect(refusalOf(sheet, one)?.[0]).toContain(refusal)
    else expect(refusalOf(sheet, one)).toBeUndefined()
  }
  // Its instrument turned out to be due earlier; and was calibrated anew.
  const fine = reading('2026-06-04', '1', 30, { xuLy: 'Bật máy lạnh' })
  expect(refusalOf(dueBy(sheet, '2026-06-03'), fine)?.[0]).toContain('quá hiệu lực')
  // A later day leaves the sheet as it was, due on 2026-06-30, which still covers 2026-06-04.
  expect(refusalOf(dueBy(sheet, '2030-06-03'), fine)).toBeUndefined()
})

test('a sheet that gave way to another instrument ends with its last reading', () => {
  const ts = { khuVucId: 'k', hanHC: '2027-09-26' }
  const sheet = (ngayBatDau: string, ...days: string[]) =>
    ({ ngayBatDau, ts, dongDo: days.map((ngay) => ({ ngay })) }) as EnvSheet
  const [first, next] = [sheet('2026-09-26', '2026-10-02', '2026-10-01'), sheet('2026-10-05')]
  // The second sheet of room 'k' begins later, so the first ends with its latest reading, though
  // that is listed first; the second keeps its hanHC.
  expect([first, next].map((one) => writtenUntil(one, [first, next]))).toEqual(['2026-10-02', '2027-09-26'])
})
