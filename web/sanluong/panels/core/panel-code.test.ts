/*
 * Checks how panel codes are built and judged, which period stands for a code, and what blocks a
 * new panel. Periods are matched by trimmed, upper-case code, while record ids tell apart periods
 * of the same code.
 */
import { expect, test } from 'vitest'
import type { Panel } from '#records/panels'
import {
  panelCodeFaults,
  countPanels,
  currentPeriods,
  doublePeriods,
  genMaPhanCao,
  findPcConflict,
  periodsOn,
} from './panel-code'

const lot = 'VA10.12022'
const panel = (idvc_phancao: string, more: Partial<Panel> & { id?: string } = {}) => ({
  id: idvc_phancao,
  idvc_phancao,
  idvc_danhmuc_lo: lot,
  idphiencao: 'D',
  nhom: 'Phần chính',
  ngay_hieuluc: '2026-01-01',
  ...more,
})

test('a code is made of lot, kind, session and number', () => {
  expect(genMaPhanCao(lot, false, 'D', 1)).toBe('VA10.12022_D01')
  expect(genMaPhanCao('VA10_12022', true, 'd', '12')).toBe('VA10.12022_PD12')
})

// The code is read from its last separator, so dashes and underscores inside the lot do no harm.
// E01 gives one fault only, because the session is compared with the record just for A to D; an
// empty session on the record skips that comparison too.
test.each([
  [panel('VA10.12022_D01'), []],
  [panel('VA10.12022-D01'), ["Dùng '-' thay '_'"]],
  [panel('VA10.12022_d01'), ['Sai hoa/thường']],
  [panel('VA10.12022_E01'), ['Phiên ngoài A–D (E)']],
  [panel('VA10.12022_01'), ['Thiếu phiên trong mã']],
  [panel('VA10.12022D01'), ['Định dạng không nhận dạng']],
  [panel('VA-10_1-2022_PD1', { nhom: 'Phần phụ' }), []],
  [panel('VA10.12022_A01', { nhom: 'PHẦN PHỤ' }), ['Phiên mã (A) ≠ phiên thực (D)', 'Phụ nhưng thiếu P']],
  [panel('VA10.12022_PA01', { idphiencao: '' }), ['Chính nhưng có P']],
])('faults of the code $idvc_phancao', (record, faults) => expect(panelCodeFaults(record)).toEqual(faults))

test('the newest period of a code is the current one, and two newest ones are a fault', () => {
  const periods = [
    panel('X_A01', { id: 'new', ngay_hieuluc: '2026-03-01' }),
    panel('x_a01 ', { id: 'old' }),
    panel('X_A01', { id: 'twin', ngay_hieuluc: '2026-03-01' }),
    panel('Y_A01', { id: 'y1' }),
    panel('Y_A01', { id: 'y2', ngay_hieuluc: '2026-02-01' }),
  ]
  // "x_a01 " falls under the key X_A01. "twin" begins on the same day as "new" but comes later in
  // the list, and only a later day replaces the period already found.
  expect([...currentPeriods(periods).values()].map(({ id, _ds }) => `${id} ${_ds}`)).toEqual([
    'new 2026-03-01',
    'y2 2026-02-01',
  ])
  // Y_A01 also has two periods, but they begin on different days, so it is no double.
  expect(doublePeriods(periods).map(({ key, periods: same }) => [key, same.map(({ id }) => id)])).toEqual([
    ['X_A01', ['new', 'twin']],
  ])
})

test('next year’s panels, known since December, are nobody’s before they begin', () => {
  const periods = [
    panel('X_A01', { idnhanvien: 'CN1', ngay_hethieuluc: '2026-12-31' }),
    panel('X_A01', { idnhanvien: 'CN2', ngay_hieuluc: '2027-01-01' }),
    panel('X_A02', { idnhanvien: 'CN3', ngay_hieuluc: '2027-01-01' }),
  ]
  // A period that has begun beats one that has not, and of two begun ones the later wins: X_A01
  // passes from CN1 to CN2 on 2027-01-01. X_A02 has no other period, so CN3 is shown even before
  // that day.
  const tappers = (day: string) => periodsOn(periods, day).map(({ idnhanvien }) => idnhanvien)
  expect(tappers('2026-12-31')).toEqual(['CN1', 'CN3'])
  expect(tappers('2027-01-01')).toEqual(['CN2', 'CN3'])
  expect(countPanels(periods), 'as questions name them').toBe(2)
})

test('a taken code and a second main panel stand in the way of a new one', () => {
  const live = [panel('L_D01', { idnhanvien: 'CN1' }), panel('L_D02', { ngay_hethieuluc: '2026-05-31' })]
  const planned = { ma: 'L_D03', malo: lot, phien: 'D', nhom: 'Phần chính', worker: 'CN1', ngayHL: '2026-06-01' }
  const conflict = (more: object) => findPcConflict({ ...planned, ...more }, live, (code) => `Tên ${code}`)
  expect(conflict({})).toContain('Công nhân Tên CN1 đã có phần CHÍNH "L_D01" trên lô VA10.12022 (phiên D)')
  expect(conflict({ selfId: 'L_D01' })).toBeUndefined()
  expect(conflict({ nhom: 'Phần phụ' })).toBeUndefined()
  expect(conflict({ phien: 'A' })).toBeUndefined()
  // L_D02 ended on 2026-05-31, the day before the new panel begins, so its code is free again;
  // beginning on that last day still collides. The empty worker leaves the main panel check out.
  expect(conflict({ worker: '', ma: 'L_D02' })).toBeUndefined()
  expect(conflict({ worker: '', ma: 'L_D02', ngayHL: '2026-05-31' })).toBe(
    'Mã "L_D02" đã tồn tại, đang thuộc công nhân (chưa gán).',
  )
})
