/*
 * Checks how signers' slots are read, filled and kept up to date. A slot is read with `docCho`,
 * changed by the `with…` functions, which return a new slot, and written back with `ghiCho`; only
 * then do the e-mail address and user units follow through `followMainDepartment`. The last test
 * asks which signers no longer hold their position while documents remain undated.
 */
import { expect, test } from 'vitest'
import type { ProcurementPackage } from '#records/procurement'
import { goiMoi } from './package'
import { dsNhanSu, type PersonEntry } from './people'
import {
  choKy,
  withLeader,
  withPerson,
  docCho,
  withDepartment,
  ghiCho,
  lanhDao,
  checkFormerSigners,
  followMainDepartment,
} from './signers'

/**
 * The name doubles as id, and the department id also serves as its printed name. Two entries with
 * one name therefore share an id too.
 */
const person = (ten: string, ...held: [cv: string, dept: string][]): PersonEntry => ({
  id: ten,
  ten,
  xh: 'Bà',
  positions: held.map(([cv, dept]) => ({ cv, dept, phong: dept })),
})
const phong = (ma: string, ten: string) => ({ id: ma.toLowerCase(), ma, ten, ten_day: `Phòng ${ten}`, thu_tu: 1 })
/**
 * One name stands for two people, and the first of them holds posts in two departments. The deputy
 * director is listed before the general director so that sorting by rank shows.
 */
const records = {
  departments: [phong('KHVT', 'Kế hoạch'), phong('TCKT', 'Kế toán'), phong('HC', 'Hành chính')],
  people: [
    person('Lê An', ['Phó phòng', 'khvt'], ['Trưởng phòng', 'tckt']),
    person('Lê An', ['Chuyên viên', 'hc']),
    person('Võ Bình', ['Phó Tổng Giám đốc', '']),
    person('Đỗ Chi', ['Tổng Giám đốc', '']),
  ],
}
const goi = (more: Partial<ProcurementPackage> = {}) => ({ ...goiMoi(undefined, 'u', '2026-10-01'), ...more })

test('signers of participating departments: other departments inherit nobody', () => {
  const { nguoi_ky } = goi()
  // With nothing stored, the default settings supply the signer.
  expect(choKy({}, 'tp_tckt')).toMatchObject({ ma: 'TCKT', ten: 'Châu Ngọc Diệp', xh: 'Bà' })
  // Only the department code is set, and it differs from the usual one. The name must stay empty
  // and the title is composed from the code, or the default department's head would be printed for
  // another department.
  const other = { ...nguoi_ky, tp_tckt: { ma: 'HC' } as typeof nguoi_ky.tp_tckt }
  expect(choKy({ nguoi_ky: other }, 'tp_tckt')).toEqual({
    ma: 'HC',
    ten: '',
    xh: 'Ông',
    cd: '',
    phong: 'HC',
    cv: 'Trưởng phòng HC',
    dept: '',
  })
})

test('people are addressed as their record says, else as their name does', () => {
  const held = { isPrimary: true, departmentId: 'ht', departmentName: '', positionId: '', positionName: 'Trưởng phòng' }
  // The first and third have no gender on record, so their names decide; the second is addressed
  // by the recorded gender.
  const people = [{ hoTen: 'Cao Thị Hiền' }, { hoTen: 'Thị Nở', gender: 'female' }, { hoTen: 'Vũ Đình Phong' }] as const
  const rows = people.map((one) => ({ ...one, id: one.hoTen, assignments: [held] }))
  expect(dsNhanSu(rows, []).map(({ ten, xh }) => `${xh} ${ten}`)).toEqual([
    'Bà Cao Thị Hiền',
    'Bà Thị Nở',
    'Ông Vũ Đình Phong',
  ])
})

test('a slot is filled by a name, a department or a leader', () => {
  const slot = docCho(goi(), 'pb')
  // In the slot's department first, though she holds a higher position elsewhere.
  expect(withPerson(slot, 'le an', records)).toMatchObject({ ten: 'Lê An', cv: 'Phó phòng KHVT', xh: 'Bà' })
  // Part of a name is no match; null tells the caller to keep the typed text.
  expect(withPerson(slot, 'Lê A', records)).toBeNull()
  expect(withDepartment(slot, records.departments[1]!, records)).toMatchObject({ ma: 'TCKT', cv: 'Trưởng phòng TCKT' })
  // The only person in this department is not a candidate to sign, so the name is cleared and a
  // generic title is set.
  expect(withDepartment(slot, records.departments[2]!, records)).toMatchObject({
    ten: '',
    cd: '',
    cv: 'Trưởng phòng HC',
  })
  // Sorted by rank, not by the order of the records. The printed title is one of two fixed
  // spellings, whatever the record's capitals.
  const titles = lanhDao(records).map(({ id }) => withLeader(docCho(goi(), 'tgd'), id, records).cv)
  expect(titles).toEqual(['Tổng Giám đốc', 'Phó Tổng giám đốc'])
})

test('e-mail and user units follow the main department unless they were set otherwise', () => {
  const unit = (ten: string) => ({ ten, xh: 'Ông', cv: '', dv: '' })
  // Units follow only if there is none or a single one named like the former head, accents aside.
  // A second unit, a different name or the code KHVT leaves them alone; an address is replaced
  // when empty or equal to the old department's.
  const cases: [before: Partial<ProcurementPackage>, ma: string, email: string, units: (string | undefined)[]][] = [
    [{ tm: { email: 'old@x' }, sd_ds: [unit('Vu Dinh Phong')] }, 'HC', 'new@x', ['Lê An']],
    [{ tm: { email: '' }, sd_ds: [] }, 'HC', 'new@x', ['Lê An']],
    [{ tm: { email: 'own@x' }, sd_ds: [unit('Khác')] }, 'HC', 'own@x', ['Khác']],
    [{ tm: { email: 'old@x' }, sd_ds: [unit('Vũ Đình Phong'), unit('B')] }, 'HC', 'new@x', ['Vũ Đình Phong', 'B']],
    [{ tm: { email: 'old@x' }, sd_ds: [unit('Vũ Đình Phong')] }, 'KHVT', 'new@x', ['Vũ Đình Phong']],
  ]
  for (const [before, ma, email, units] of cases) {
    const one = goi(before)
    const old = { ...docCho(one, 'pb'), email: 'old@x' }
    const now = { ...old, ma, ten: 'Lê An', email: 'new@x' }
    ghiCho(one, 'pb', now)
    followMainDepartment(one, old, now)
    expect([one.tm.email, one.sd_ds?.map(({ ten }) => ten)]).toEqual([email, units])
    // What `ghiCho` writes must be read back unchanged by `docCho`.
    expect(docCho(one, 'pb')).toEqual(now)
  }

  const typed = goi({ sd_ds: [] })
  let old = { ...docCho(typed, 'pb'), ma: 'HC', ten: 'Bo' }
  // Mimics typing: the emptied name is written to the unit too, which survives because its
  // department text is filled. The next letter then still finds the unit equal to the old, empty
  // name and replaces it.
  for (const ten of ['B', '', 'L', 'Lê An']) {
    followMainDepartment(typed, old, { ...old, ten })
    old = { ...old, ten }
  }
  expect(typed.sd_ds).toMatchObject([{ ten: 'Lê An' }])
})

test('whoever no longer holds the position in which he signs is told, while papers are still to be drawn up', () => {
  const { nguoi_ky, pb } = goi()
  const [head, leader, other] = [nguoi_ky.tp_khvt.ten, nguoi_ky.tgd.ten, nguoi_ky.tp_tckt.ten]
  // Cuts the message at " theo ", leaving the name and the reason.
  const told = (more: Partial<ProcurementPackage>, people: PersonEntry[], leavers: string[] = []) =>
    checkFormerSigners(goi(more), { people, leavers }).map(({ noi }) => noi.split(' theo ')[0])
  const now = [
    person(head, ['Trưởng phòng', 'ke-hoach']),
    person(leader, ['Tổng giám đốc', 'x']),
    person(other, ['Trưởng phòng', 'ke-toan']),
  ]
  expect(told({ pb }, now)).toEqual([])
  const later = [person(leader, ['Cố vấn', 'x']), person(other, ['Trưởng phòng', 'ke-hoach'])]
  // The same title in another department does not count as still holding the post. Findings are
  // collected by name, so the head who fills two slots is told once.
  expect(told({ pb }, later, [head])).toEqual([
    `${leader} không còn là Tổng Giám đốc`,
    `${head} đã nghỉ việc`,
    `${other} không còn là Trưởng phòng`,
  ])
  expect(told({ hinh_thuc: 'duoi_50' }, now, [other])).toEqual([]) // signs none of its papers
  const ngay = { dn: '2026-10-02' }
  // A date on the document marks it as drawn up, and the check ends before it looks at any signer.
  expect(told({ hinh_thuc: 'duoi_50', ngay }, later, [head])).toEqual([]) // its only paper has been drawn up
})
