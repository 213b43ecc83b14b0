/*
 * Tries the rules of the roster on one small catalogue: who is listed with which state, under
 * which id a face is kept, which units a person may open, and what a device adds or removes. The
 * tests share that catalogue and build their own records and faces with the helpers below. A face
 * is told by a single number, so equal numbers stand for equal descriptors.
 */
import { expect, test } from 'vitest'
import type { FaceRecord } from '#diemdanh/faces/core/match'
import { allowedUnits, catalogueOf, enrolmentId, type Enrolled, isOutdated, planSync, rosterRows } from './roster'

const worker = (id: string, ten_nhanvien: string, idphongban: string, more = {}) => ({
  id,
  ten_nhanvien,
  idphongban,
  ...more,
})
/**
 * Holds the awkward cases together: two units of one name, one worker's name in two units, a
 * leaving date past and one far ahead, an account whose code is in small letters, and one of
 * somebody who resigned.
 */
const catalogue = catalogueOf(
  {
    units: [
      { id: 'OLD', ten_doi: 'Đội sản xuất Veloa' }, // a former one
      { id: 'VA', ten_doi: 'Đội sản xuất Veloa' },
      { id: 'SV', ten_doi: 'Đội sản xuất Suvia' },
    ],
    points: [],
    workers: [
      worker('VA1', 'Lê Thị Lành', 'VA'),
      worker('VA/2', 'Trần Văn An', 'VA', { ngay_nghi_viec: '2999-01-01' }), // a seasonal worker
      worker('SV1', 'Đỗ Hùng', 'SV'),
      worker('SV2', 'Lê Thị Lành', 'SV'),
      worker('VA9', 'Đã Nghỉ', 'VA', { ngay_nghi_viec: '2026-01-01' }),
    ],
    people: [
      { id: 'lanh', employeeCode: 'va1', code: 'OLD1' },
      { id: 'gone', employeeCode: 'SV1', status: 'resigned' },
    ],
  },
  (name) => name,
)
/**
 * 1 + 126 + 1 gives 128 numbers; two faces with different `first` differ at both ends.
 */
const values = (first: number) => [first, ...Array.from({ length: 126 }, () => 0), first]
const record = (id: string, more: Partial<Enrolled> = {}): Enrolled => ({ id, status: 'active', ...more })
const face = (employeeId: string, first = 1, employeeName = ''): FaceRecord => ({
  employeeId,
  employeeName,
  employeeCode: '',
  descriptor: values(first),
  timestamp: '',
})

test('a unit lists its workers by given name, with the state of their faces; namesakes match nobody', () => {
  const rows = rosterRows(catalogue, 'VA', [
    record('lanh', { faceDescriptor: values(1) }),
    record('old', { name: 'Trần Văn An', faceImages: [{ angle: 'front', url: '', uploadedAt: '' }] }),
    record('older', { name: 'Lê Thị Lành', faceDescriptor: values(2) }),
  ])
  // An comes before Lành. VA/2 is matched by name to a record with a photo but no descriptor,
  // hence "part"; VA1 gets "yes" through the account "lanh". The record "older" fits two workers
  // and goes to neither, and VA9 has left.
  expect(rows.map(({ worker: { code }, state }) => [code, state])).toEqual([
    ['VA/2', 'part'],
    ['VA1', 'yes'],
  ])
  // VA1 has an account and takes its id. VA/2 has none, and its slash, which would divide a
  // Firestore path, becomes an underscore. The account of SV1 resigned, so the code is used there
  // as well.
  expect(['VA1', 'VA/2', 'SV1'].map((code) => enrolmentId(catalogue, code))).toEqual(['lanh', 'nv_VA_2', 'nv_SV1'])
  const units = (person: object, rights = {}) => allowedUnits(catalogue, person, rights).map(({ id }) => id)
  expect(units({ employeeCode: 'sv1' })).toEqual(['SV'])
  expect(units({ departmentName: 'ĐỘI SẢN XUẤT VELOA' })).toEqual(['VA'])
  expect(units({ departmentName: 'Nhà máy' })).toEqual([])
  // A leader whose own unit cannot be found gets all units; in the next case the unit is known,
  // and only it and the extra one are given.
  expect(units({ departmentName: 'Nhà máy' }, { leads: true })).toEqual(['SV', 'OLD', 'VA'])
  expect(units({ employeeCode: 'sv1' }, { leads: true, others: ['VA'] })).toEqual(['SV', 'VA'])
  expect(units({ employeeCode: 'sv1' }, { all: true })).toEqual(['SV', 'OLD', 'VA'])
})

test('a device keeps the faces of its unit, its own and those nobody can place; what was taken back goes', () => {
  const plan = planSync(catalogue, {
    unit: 'VA',
    uid: 'me',
    records: [
      record('lanh', { faceDescriptor: values(1) }),
      record('nv_VA_2', { faceDescriptor: values(3) }),
      record('back', { status: 'deleted', faceDescriptor: values(4) }),
      record('photos', {}),
    ],
    faces: [
      face('lanh'),
      face('nv_VA_2', 2),
      face('back'),
      face('photos'),
      face('nv_SV1'),
      face('me'),
      face('office', 5),
      face('nv_VA7', 3), // a former code of VA/2
    ],
  })
  // "lanh" is equal on both sides and stays untouched; "nv_VA_2" has 2 here and 3 on the server,
  // so it is fetched. "photos" goes for want of a descriptor, "nv_SV1" as another unit's, "nv_VA7"
  // because its numbers are those of "nv_VA_2". "me" and "office" stay. The count of 2 is the
  // active records with a descriptor.
  expect(plan).toMatchObject({ add: [{ id: 'nv_VA_2' }], remove: ['back', 'photos', 'nv_SV1', 'nv_VA7'], count: 2 })
  const own = { unit: 'VA', uid: 'me', records: [record('me', { status: 'deleted' as const })], faces: [face('me')] }
  // Being one's own face does not protect it once its record is marked deleted.
  expect(planSync(catalogue, own).remove).toEqual(['me'])
})

test('who has left is still there for the photos of his last day', () => {
  const left = (day: string) => catalogue.leftSince(day).map(({ code }) => code)
  // The day of leaving itself still counts, the day after no longer. VA/2, whose date lies in
  // 2999, appears in neither list.
  expect([left('2026-01-01'), left('2026-01-02')]).toEqual([['VA9'], []])
})

test('a device does not bring back a face in whose place another was enrolled since', () => {
  const here = { ...face('lanh', 1), timestamp: '2026-12-30T05:00:00.000Z' }
  const stored = (first: number, enrolledAt: string) => record('lanh', { faceDescriptor: values(first), enrolledAt })
  const cases = [
    stored(2, '2026-12-30T05:10:00Z'),
    stored(1, '2026-12-30T05:10:00Z'),
    stored(2, '2026-12-29'),
    undefined,
  ]
  // Outdated takes both other numbers and a later enrolment: the second case has the same numbers,
  // the third is older, and the last has no record at all.
  expect(cases.map((one) => isOutdated(here, one))).toEqual([true, false, false, false])
})
