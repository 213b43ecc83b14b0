import { expect, test } from 'vitest'
import type { DeviceRecord, LabDevice } from '#records/laboratory-devices'
import { intervalOf, comparedIntervals } from '#chatluong/equipment/core/control-intervals'
import { deviceSteps, evaluateRecord, isUnfounded, isNewest } from './device-steps'

const steps = deviceSteps(() => '')
const certificate = (more: Partial<DeviceRecord> = {}): DeviceRecord => ({
  id: 'r',
  equipId: 'd',
  loai: 'hieuchuan',
  ngay: '2026-03-02',
  soGiay: 'HC-12',
  fileUrl: '/f',
  hanKeTiep: '2027-03-02',
  ...more,
})
const device = (more: Partial<LabDevice> = {}): LabDevice => ({
  id: 'd',
  name: 'Cân phân tích',
  unit: 'g',
  uValue: 0.0002,
  reqValue: 0.001,
  plan: { hieuchuan: { chuKy: 12, moc: '2026-03-02' }, kiemtra: { chuKy: 6, moc: '2026-03-02' } },
  ...more,
})
const list = (record: DeviceRecord, of: LabDevice) =>
  evaluateRecord(steps, record, of)!
    .steps.map(({ step, result }) => `${step.ma}:${result.tt}`)
    .join(' ')
const byData = 'giay:xong doichieu:tay nangluc:tay'

test.each<[string, Partial<DeviceRecord>, Partial<LabDevice>, string]>([
  ['fit', {}, {}, `${byData} danhmuc:xong arl05:xong ketluan:xong ph_tem:tay ph_thongbao:tay han:xong`],
  [
    'with a correction',
    { fileUrl: '' },
    { shc: '+0,1' },
    'giay:thieu doichieu:tay nangluc:tay danhmuc:xong arl05:xong ketluan:xong ph_tem:tay ph_thongbao:tay han:xong ph_shc:tay',
  ],
  [
    'nothing declared',
    {},
    { uValue: null, reqValue: null },
    `${byData} danhmuc:thieu arl05:xong ketluan:thieu _cho:cho`,
  ],
  [
    'fit by somebody’s own judgement',
    {},
    { conclusion: 'PH', reqValue: null },
    `${byData} danhmuc:xong arl05:xong ketluan:thieu _cho:cho`,
  ],
  [
    'unfit and still in use',
    {},
    { uValue: 0.1 },
    `${byData} danhmuc:xong arl05:xong ketluan:xong kph_trangthai:thieu kph_nhan:tay kph_baocao:tay kph_khacphuc:tay kph_anhhuong:tay`,
  ],
  ['maintenance', { loai: 'baotri' }, { uValue: null }, 'phieu:xong danhgia:tay ld_ky:tay luu:tay'],
])('%s', (_, record, more, expected) => expect(list(certificate(record), device(more))).toBe(expected))

test('a device that is gone lacks everything; a judgement without figures is unfounded', () => {
  expect(list(certificate(), { id: '' })).toMatch(/danhmuc:thieu arl05:xong ketluan:thieu _cho:cho$/)
  expect(isUnfounded(device({ conclusion: 'KPH', unit: '' }))).toBe(true)
  expect(isUnfounded(device({ conclusion: 'KPH' }))).toBe(false)
})

test('only the newest of a kind is followed', () => {
  const [old, now] = [certificate({ loai: 'kiemtra' }), certificate({ loai: 'kiemtra', ngay: '2026-09-02' })]
  const other = certificate({ ngay: '2027-01-01' })
  expect([old, now, other].map((record) => isNewest(record, [old, now, other]))).toEqual([false, true, true])
})

test('intervals of the plan against the longest that are allowed', () => {
  const months = (hieuchuan: number, kiemdinh: number, kiemtra: number) => {
    const entries = Object.entries({ hieuchuan, kiemdinh, kiemtra }).map(([work, chuKy]) => [work, { chuKy, moc: '' }])
    return comparedIntervals(device({ plan: Object.fromEntries(entries) }))!.problems
  }
  expect(months(24, 12, 6)).toEqual([])
  expect(months(24, 0, 12)).toEqual([
    'chu kỳ hiệu chuẩn / kiểm định 24 tháng > tối đa 12 tháng',
    'chu kỳ kiểm tra 12 tháng > tối đa 6 tháng',
  ])
  expect(months(0, 0, 0)).toHaveLength(2)
  expect(comparedIntervals(device({ name: 'Máy đo pH', plan: {} }))).toMatchObject({ problems: [] })
  expect(comparedIntervals(device({ name: 'Máy đo độ nhớt Mooney' }))).toBeUndefined()
})

test.each([
  ['Bộ quả cân chuẩn F1', 'Quả cân chuẩn'],
  ['Can dien tu 210 g', 'Cân'],
  ['Căn mẫu song phẳng', undefined],
  ['Nhiệt ẩm kế phòng cân', 'Nhiệt ẩm kế'],
  ['Nhiệt kế thủy tinh chuẩn', 'Nhiệt kế chuẩn'],
  ['Nhiệt kế thủy ngân', 'Nhiệt kế'],
  ['Tủ sấy 105 °C', 'Tủ sấy, tủ ấm, lò nung'],
])('%s: %s', (name, type) => expect(intervalOf(name)?.equipment).toBe(type))
