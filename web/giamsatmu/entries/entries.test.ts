/*
 * Checks who and what can be chosen for a finding on a given day, and which findings the backend
 * accepts. Each test that needs data first fills a backend of its own and then loads the catalogs
 * from it, because choices and names are answered from what was loaded. Several tests set the
 * clock around midnight or New Year; days here change at 17:00 UTC. The last test goes the whole
 * way from the form's values through `addEntry` to the stored documents and back through
 * `newestEntries`.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { pointChoices } from '#giamsatmu/minutes/minutes'
import { dates, loadMaster } from '#giamsatmu/page'
import { pointOptions } from '#giamsatmu/unit-choice'
import { cnList, readMoves, teamsByName } from '#giamsatmu/who-was-where'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { doc, db, setDoc, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { keptFinding } from './kept-finding'
import { addEntry, findingBase, newestEntries } from './save'

/**
 * `newestEntries` hands its entries to a callback, perhaps more than once; the last call before it
 * resolves counts.
 */
const newest = async () => {
  let found: object[] = []
  await newestEntries(50, (entries) => (found = entries))
  return found
}

// The catalogs hold 12, 7 and 3 as numbers, while the choices pass '12', '7' and '3'. A strict
// comparison without conversion would find nobody.
test('a tapper and a point whose codes are numbers in the catalogs can be chosen and are named', async () => {
  await withBackend({
    'cansanluong_workers/a': { idnhanvien: 12, ten_nhanvien: 'An', idphongban: 3 },
    'cansanluong_to/b': { idbophan: 7, ten_to: 'Tổ 7', idphongban: 3 },
  })
  await loadMaster()
  expect(cnList('3')).toHaveLength(1)
  expect(findingBase({ day: '', team: '3', point: '7', worker: '12' })).toMatchObject({ congNhan: 'An', toTen: 'Tổ 7' })
})

test('who left on the last day of December can be chosen in January for a day of December', async () => {
  // This is already 06:00 on 2 January by the local day, so the tapper who left on 31 December is
  // gone from today's list. The last day itself still counts as worked.
  vi.setSystemTime('2027-01-01T23:00:00Z')
  const worker = { idnhanvien: 'A1', ten_nhanvien: 'An', idphongban: 'VA', ngay_nghi_viec: '2026-12-31' }
  await withBackend({ 'cansanluong_workers/a': worker })
  await loadMaster()
  expect([cnList('VA'), cnList('VA', '', '2026-12-31')]).toMatchObject([[], [{ idnhanvien: 'A1' }]])
})

test('who moved, and a point and a team that were closed, at New Year can be chosen for a day of December where they were', async () => {
  // It is 10:00 on 2 January locally. Point and team were deleted at 09:00 on 1 January, so they
  // exist for 31 December and no longer for 2 January.
  vi.setSystemTime('2027-01-02T03:00:00Z')
  await withBackend({
    'cansanluong_workers/a': { idnhanvien: 'A1', ten_nhanvien: 'An', idphongban: 'UB', idbophan: 'UB.1' },
    'cansanluong_luanchuyen/m': { idnhanvien: 'A1', tuDoi: 'VA', tuTo: 'VA.1', ngayHieuLuc: '2027-01-01' },
    'cansanluong_config/diem_da_xoa': {
      map: { 'VA.1': { idphongban: 'VA', ten_to: 'Tổ 1', deletedAt: '2027-01-01T02:00:00Z' } },
    },
    'cansanluong_config/doi_da_xoa': { map: { VA: { ten_doi: 'Veloa', deletedAt: '2027-01-01T02:00:00Z' } } },
  })
  // The tapper's own record names only the team of today, UB. That he was in VA until the move
  // took effect comes from the moves, so both readings have to be done before the choices are
  // asked for.
  await Promise.all([loadMaster(), readMoves()])
  const found = (day: string) => [cnList('VA', 'VA.1', day), pointOptions('VA', day), pointChoices('VA', day)]
  expect(found('2026-12-31').map(({ length }) => length)).toEqual([1, 1, 1])
  expect(found('2027-01-02')).toEqual([[], [], []])
  expect([teamsByName('2026-12-31'), teamsByName()]).toMatchObject([[{ ten_doi: 'Veloa' }], []])
  expect(findingBase({ day: '2026-12-31', team: 'VA', point: '', worker: '' })).toMatchObject({ doiTen: 'Veloa' })
  expect(cnList('UB')).toHaveLength(1)
})

test('a finding that was begun before midnight stays on its day, and the next one is of the new day', () => {
  // Locally 23:58 on 26 December; four minutes later it is the 27th. `changed` pins the day
  // because the form counts as typed in, and `drop` releases it.
  vi.setSystemTime('2026-12-26T16:58:00Z')
  const kept = keptFinding('x', {}, {} as never, 'eNgay', () => true)
  kept.changed()
  vi.setSystemTime('2026-12-26T17:02:00Z')
  expect(dates.eNgay).toBe('2026-12-26')
  kept.drop()
  expect(dates.eNgay).toBe('2026-12-27')
})

test('findings are added in one’s own name, and never change', async () => {
  const person = { role: 'user', status: 'active' }
  const backend = await withBackend({ 'categoryPersonnel/u': person }, { as: { uid: 'u', role: 'user' } })
  // The name and id that `findingBase` writes come from here. The `finally` below clears it again,
  // so that no other test runs as this user.
  modules.currentUser = { id: 'u', uid: 'u', name: 'Phạm Văn Đội' }
  const entry = {
    ...findingBase({ day: '2026-11-02', team: 'A', point: '', worker: '' }),
    lo: '',
    soCay: 0,
    ghiChu: '',
    viPham: [],
  }
  try {
    expect(await addEntry(entry)).toBe(true)
    const [stored] = await newest()
    expect(stored).toMatchObject({ doiId: 'A', doiTen: 'A', toTen: '', congNhan: '', nguoiNhap: 'Phạm Văn Đội' })
    // Written directly to the documents, since `setDoc` is refused for a `viPham` that is plain
    // text, as shown below. Reading turns the text into a list, the number 7 into '7' and the
    // missing name into ''.
    backend.documents.commit([
      { set: `${SUPERVISION_ENTRIES}/old`, data: { createdAtMs: 1, viPham: 'Cạo phạm', lo: 7 } },
    ])
    expect((await newest()).at(-1)).toMatchObject({ viPham: ['Cạo phạm'], lo: '7', congNhan: '' })
    backend.documents.commit([{ delete: `${SUPERVISION_ENTRIES}/old` }])
    const [first] = backend.documents.list(SUPERVISION_ENTRIES)
    await expect(updateDoc(doc(db, SUPERVISION_ENTRIES, first!.id), { viPham: ['x'] })).rejects.toThrow()
    // Valid as it stands, which the `setDoc` after the loop proves. So each refusal in the loop is
    // due to the one oddity added.
    const written = { ...entry, createdAtMs: 1 }
    for (const odd of [{ uid: 'other' }, { viPham: 'x' }, { ngay: 20261102 }, { loai: 'kiemtra', demLoi: null }])
      await expect(setDoc(doc(db, SUPERVISION_ENTRIES, 'x'), { ...written, ...odd })).rejects.toThrow()
    await setDoc(doc(db, SUPERVISION_ENTRIES, 'x'), written)
    // Ten trees, each with a measured depth of 0.8 and the fault `pham`. The matching score counts
    // ten `sat` besides the ten `pham`, although `loi` names only the latter.
    const cay = Array.from({ length: 10 }, (_, at) => ({ stt: at + 1, doSau: [0.8, null, null], loi: ['pham'] }))
    const sheet = { ...written, loai: 'kiemtra', mieng: 'ngua_ns', tuoiCao: '12', cay }
    const scored = { diemTru: 50, xepLoai: 'Kém', demLoi: { sat: 10, pham: 10 } }
    const best = { diemTru: 0, xepLoai: 'Xuất sắc', demLoi: {} }
    // Trees without faults whose depth is missing or negative must not earn the best grade.
    const unseen = (depth: number | null) => ({ ...best, cay: cay.map((one) => ({ ...one, doSau: [depth], loi: [] })) })
    for (const better of [{ xepLoai: 'Xuất sắc' }, { diemTru: 0 }, { cay: [] }, unseen(null), unseen(-1)])
      await expect(
        setDoc(doc(db, SUPERVISION_ENTRIES, 'y'), { ...sheet, ...scored, ...better }),
        JSON.stringify(better),
      ).rejects.toThrow()
    // The same sheet with the score that fits its trees is accepted, so the refusals above were
    // due to the changed values.
    await setDoc(doc(db, SUPERVISION_ENTRIES, 'y'), { ...sheet, ...scored })
  } finally {
    modules.currentUser = null
  }
})
