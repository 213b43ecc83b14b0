/*
 * Holds the rules of the fertiliser minutes from the pure functions up to the stored records. The
 * first tests feed hand-made counts and diary rows to the comparison, the coverage and the form's
 * check. The later ones run on a test backend: they load a year, change documents behind the
 * screen's back and look at what a correction, a refused write or a late save leaves in the
 * database. Each of those sets up its own backend, while the small fixtures are shared and only
 * spread into new objects.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import { GARDEN_VISITS } from '#records/lot-visits'
import { visitEntry } from '#sanluong/visits/visit-entry'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { minutesFault } from './core/fertiliser-form'
import { doiChieu, doPhu, type DiaryEntry } from './core/reconciliation'
import { storeCorrection, joinHost } from './host'
import { fertiliserYear, loadFertiliserYear, reconciliationOf } from './fertiliser-state'

/**
 * Spelt differently from the key in `counted` and without a loKey, so a loaded row meets its
 * minutes only through the key made from its code.
 */
const row = (ngay: string, bao: number[], more: object = {}) =>
  ({ loCode: 'VA-1_1-2010', ngay, bao, lan: 1, ...more }) as DiaryEntry
const counted = { loKey: 'VA1.12010', lan: 1 as const, ngay: '2026-05-10', bao: [5, 0, 0, 0] }

// Against a count of 5 on 10 May: 3 + 2 on that day agrees and 4 differs. The 8th and the 12th are
// both two days away, and the 12th wins because it is listed first; its amount is the 7 of its
// first row, not 7 + 1. The same day under application 2 counts as not written.
test.each([
  ['rows of one day together', [row('2026-05-10', [3, 0, 0, 0]), row('2026-05-10', [2])], { kq: 'khop' }],
  ['another count', [row('2026-05-10', [4])], { kq: 'lech', lech: ['Urê (U): GS 5 / đội 4'] }],
  [
    'the nearest other day, the first of two',
    [row('2026-05-01', [9]), row('2026-05-12', [7]), row('2026-05-12', [1]), row('2026-05-08', [2])],
    { kq: 'khacngay', ngayDoi: '2026-05-12', doi: [7, 0, 0, 0] },
  ],
  ['another application', [row('2026-05-10', [5], { lan: '2' })], { kq: 'chuaghi' }],
])('held against the diary: %s', (_, diary, expected) => {
  expect(doiChieu(counted, diary)).toMatchObject(expected)
})

// The two rows of 10 May are one application, as a missing `lan` counts as 1, and 11 May is a
// second. Minutes exist for the first only: 1 of 2, or 50.
test('coverage counts each application once, and minutes of its own day only', () => {
  const diary = [row('2026-05-10', [1]), row('2026-05-10', [2], { lan: undefined }), row('2026-05-11', [1])]
  expect(doPhu([counted], diary)).toEqual({ tong: 2, gs: 1, pt: 50 })
  // An empty diary gives 0 and not the NaN of 0 / 0.
  expect(doPhu([], [])).toEqual({ tong: 0, gs: 0, pt: 0 })
})

test('what the form asks first', () => {
  const entries = { team: 'VA', lot: 'A', lan: '1' as const, ngay: '2026-05-10', bao: ['2', '', '', ''] }
  const said = (more: object) => minutesFault({ ...entries, ...more }, 2026, '2026-06-01')
  expect(said({})).toBe('')
  // With lot and application both blank, the lot is asked for first.
  expect(said({ lot: '', lan: '' })).toBe('Chọn tên lô.')
  // This day is both after today and outside 2026; the message about the future comes first.
  expect(said({ ngay: '2027-01-01' })).toBe('Ngày bón không được sau hôm nay.')
  expect(said({ ngay: '2025-12-31' })).toBe('Ngày bón phải thuộc năm 2026.')
  // A valid 1 stands beside each wrong entry, so one good number does not excuse a bad one.
  for (const wrong of ['2.5', '-1', 'x']) expect(said({ bao: [wrong, '1', '', ''] })).toMatch('số nguyên')
  // A typed 0 is a whole number but adds up to no bags, so it is treated like an empty form.
  expect(said({ bao: ['0', '', '', ''] })).toBe('Nhập số bao phân giám sát được.')
})

const stored = {
  ...counted,
  loai: 'bonphan',
  loCode: 'VA1.12010',
  nam: 2026,
  ghiChu: 'a',
  thanhVien: 'An',
  createdBy: 'u',
}

test('two people correct the same minutes; only lots with something to fertilise are offered', async () => {
  const { documents } = await withBackend({
    [`${GARDEN_VISITS}/a`]: stored,
    [`${FERTILISER_DIARY}/d`]: { ...row('2026-05-10', [5]), nam: 2026 },
    [`${FERTILISER_PLANS}/p`]: { nam: 2026, loCode: 'VA1.12010', cocau: 'VC', dt: 4 },
    [`${FERTILISER_PLANS}/q`]: { nam: 2026, loCode: 'VA2.12010', cocau: '', dt: 4 },
  })
  joinHost({ db })
  await loadFertiliserYear(2026)
  // The plan with a blank `cocau` is read without a problem and then dropped, as it has no area to
  // fertilise.
  expect([fertiliserYear.plans.map(({ loKey }) => loKey), fertiliserYear.problem]).toEqual([['VA1.12010'], ''])
  const first = fertiliserYear.minutes[0]!
  expect(reconciliationOf(first).kq).toBe('khop')
  // Changed in the database only; `first` still has the old list of members.
  documents.set(`${GARDEN_VISITS}/a`, { ...stored, thanhVien: 'An, Bình' })
  // The correction is laid over the record as it is stored now, so the other person's "An, Bình"
  // survives. The last argument sees the new values, which is how noiDung becomes "b".
  const now = await storeCorrection<FertiliserMinutes>(first, { ghiChu: 'b' }, ({ ghiChu }) => ({ noiDung: ghiChu }))
  expect(now).toMatchObject({ id: 'a', ghiChu: 'b', noiDung: 'b', thanhVien: 'An, Bình' })

  // The lot's code is corrected: its plan and diary take the new one, the minutes keep theirs.
  const lot = { idvc_danhmuc_lo: 'VA1.1A2010', maCu: ['VA1.12010'], idphongban: 'DV.VA', dienTich: 4 }
  const byNow = { loCode: 'VA1.1A2010', loKey: 'VA1.1A2010' }
  documents.set('cansanluong_lo/VA1.1A2010', lot)
  documents.update(`${FERTILISER_DIARY}/d`, byNow)
  documents.update(`${FERTILISER_PLANS}/p`, byNow)
  await loadFertiliserYear(2026)
  // The stored minutes still have the old code. They are renamed in memory while loading, through
  // the lot's `maCu`, and so meet the diary under the new one.
  expect(reconciliationOf(fertiliserYear.minutes[0]!).kq).toBe('khop')
  // The new code is handed in on purpose: only the remark may reach the database.
  await storeCorrection<FertiliserMinutes>(fertiliserYear.minutes[0]!, { ...byNow, ghiChu: 'd' }, () => ({}))
  expect(documents.get(`${GARDEN_VISITS}/a`)).toMatchObject({ loCode: first.loCode, ghiChu: 'd' })

  // Minutes deleted meanwhile must be refused, not written anew by the correction.
  documents.commit([{ delete: `${GARDEN_VISITS}/a` }])
  await expect(storeCorrection<FertiliserMinutes>(first, { ghiChu: 'c' }, () => ({}))).rejects.toThrow('vừa bị xoá')
})

test('minutes belong to the supervision, and to who wrote them', async () => {
  const person = { role: 'user', status: 'active', department: 'doi-a' } as const
  await withBackend(
    {
      'categoryPersonnel/u': person,
      'cansanluong_config/doi_managers': { map: { u: ['DV.VA'] } },
      'cansanluong_lo/VA1.12010': { idvc_danhmuc_lo: 'VA1.12010', idphongban: 'DV.VA' },
      'appPermissions/giamsatmu_department_access': { allowAll: false, departments: ['ky-thuat'] },
      [`${GARDEN_VISITS}/visit`]: { loCode: 'VA1.12010', loKey: 'VA1.12010', createdBy: 'u' },
      [`${GARDEN_VISITS}/other`]: { ...stored, createdBy: 'somebody' },
    },
    { as: { uid: 'u', ...person } },
  )
  await expect(setDoc(doc(db, GARDEN_VISITS, 'new'), stored)).rejects.toThrow() // a team would accept its own work
  // Nor may an ordinary visit of one's own be turned into minutes afterwards.
  await expect(updateDoc(doc(db, GARDEN_VISITS, 'visit'), { loai: 'bonphan' })).rejects.toThrow()
  await expect(updateDoc(doc(db, GARDEN_VISITS, 'other'), { ghiChu: 'x' })).rejects.toThrow()
  // The same person may change their own visit, which shows that the refusals above do not come
  // from a lack of all rights.
  await updateDoc(doc(db, GARDEN_VISITS, 'visit'), { noiDung: 'x' })
})

// The lot's document is called old-1, so it has to be found by its code and not by its id.
test('minutes that waited on a device have the area that their lot has by now', async () => {
  const lot = { idvc_danhmuc_lo: 'VA1.12010', idphongban: 'DV.VA', dienTich: 9.5 }
  const { documents } = await withBackend({ 'cansanluong_lo/old-1': lot })
  const work = { loai: 'nongvu', loaiNV: 'co', so: { hinhThuc: 'Vun gốc', dt: 4 }, dtLo: 10, createdBy: 'tester' }
  const made = { ...stored, ...work, id: 'new' } as unknown as WorkMinutes
  await visitEntry.save(made, { title: 'Biên bản' })
  // Only the lot's area is renewed, from 10 to 9.5; the 4 that were worked are what the people
  // recorded and stay.
  expect(documents.get(`${GARDEN_VISITS}/new`)).toMatchObject({ dtLo: 9.5, so: { dt: 4 } })

  // The lot was divided meanwhile, and got another code.
  const part = { ...lot, idvc_danhmuc_lo: 'VA1.1A2010', maCu: ['VA1.12010'], dienTich: 6 }
  documents.commit([{ delete: 'cansanluong_lo/old-1' }, { set: 'cansanluong_lo/VA1.1A2010', data: part }])
  // The old code now stands only in the new lot's `maCu`, and the area of 6 is still found through
  // it.
  await visitEntry.save({ ...made, id: 'late', ngay: '2026-10-02' }, { title: 'Biên bản' })
  expect(documents.get(`${GARDEN_VISITS}/late`)).toMatchObject({ dtLo: 6, so: { dt: 4 } })
})
