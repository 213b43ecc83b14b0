/*
 * Runs the garden catalogs against a test backend, in two parts. The first loads them into the
 * page's shared lists and then makes a reading fail, to see that old rows stay and the catalog is
 * named as unread. The second signs in as a team's manager and tries which writes the backend
 * accepts.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { deleteDoc, doc, db, setDoc, updateDoc } from '#utils/db'
import { loadLo, loadMaster, loadPc } from './catalogs'
import { ALLDOIS, DOIS, LOS, PCS, TRASHED_PANELS, ENDED_PANELS, PHIEN_SET, TOS, unreadCatalogs } from './page'

/**
 * Several records lack the code that others name them by, so the document's id has to stand in.
 */
const docs = {
  'cansanluong_doi/J': { ten_doi: 'Đội Jalvo' },
  'cansanluong_doi/PB': { idphongban: 'PB', ten_doi: 'Phòng Kế toán', loai_donvi: 'phongban' },
  'cansanluong_to/J.1': { ten_to: 'Tổ SX 1_Jalvo' },
  'cansanluong_lo/VA1': { ten_lo: '1' },
  'cansanluong_phancao/live': { ngay_hethieuluc: '2026-10-14' },
  'cansanluong_phancao/ended': { ngay_hethieuluc: '2026-10-13' },
  'cansanluong_phancao/open': { idvc_phancao: 'VA1_A01', ngay_hethieuluc: null },
  'cansanluong_phancao/trash': { la_archived: true },
}
afterEach(() => vi.useRealTimers())

test('the catalogs fill the lists, and a failed reading leaves them and is known', async () => {
  vi.setSystemTime('2026-10-13T18:00:00Z') // the 14th in Vietnam
  await withBackend(docs)
  unreadCatalogs.add('access') // an earlier file may have read them
  // Copies kept on the device would otherwise answer in place of these records.
  for (const name of ['cansanluong_doi', 'cansanluong_to', 'cansanluong_lo', 'cansanluong_phancao'])
    await CatalogCache.forget(name)
  await Promise.all([loadMaster(), loadLo(), loadPc()])
  expect(ALLDOIS.map((unit) => unit.idphongban)).toEqual(['J', 'PB'])
  expect(DOIS.map((unit) => unit.id)).toEqual(['J'])
  expect(TOS[0]).toMatchObject({ idbophan: 'J.1', idphongban: '' })
  // No tapping sessions are stored, and an empty reading leaves the preset codes alone.
  expect(PHIEN_SET).toEqual(['A', 'B', 'C', 'D'])
  // A panel is still live on its last day, the 14th; the one that ended on the 13th is not. A null
  // date means no end.
  expect([PCS, ENDED_PANELS, TRASHED_PANELS].map((list) => list.map(({ id }) => id).sort())).toEqual([
    ['live', 'open'],
    ['ended'],
    ['trash'],
  ])
  const missing = () => [...unreadCatalogs].filter((one) => one !== 'access') // rights are read apart
  expect(missing()).toEqual([])

  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(CatalogCache, 'list').mockRejectedValue(new Error('mất mạng'))
  await loadLo()
  expect(warn).toHaveBeenCalled()
  expect(missing()).toEqual(['lo'])
  // The one lot from the earlier, successful reading is still there.
  expect(LOS).toHaveLength(1)
})

test('who is in charge of a team changes its panels, and nothing else', async () => {
  // The manager has team J only, so the panel of team K serves as the counterexample.
  const managers = { 'cansanluong_config/doi_managers': { map: { leader: ['J'] } } }
  const panels = { 'cansanluong_phancao/mine': { idphongban: 'J' }, 'cansanluong_phancao/other': { idphongban: 'K' } }
  await withBackend(
    { ...managers, ...panels, 'cansanluong_workers/CN1': { idnhanvien: 'CN1' } },
    { as: { uid: 'leader', role: 'user' } },
  )
  await updateDoc(doc(db, 'cansanluong_phancao/mine'), { idnhanvien: 'CN1' })
  const refused = { code: 'permission-denied' }
  await expect(updateDoc(doc(db, 'cansanluong_phancao/other'), { idnhanvien: 'CN1' })).rejects.toMatchObject(refused)
  await expect(deleteDoc(doc(db, 'cansanluong_phancao/mine'))).rejects.toMatchObject(refused)
  await expect(setDoc(doc(db, 'cansanluong_lo/X'), { ten_lo: 'X' })).rejects.toMatchObject(refused)
  // Managers can't widen their own rights by adding a team to the map.
  await expect(
    updateDoc(doc(db, 'cansanluong_config/doi_managers'), { map: { leader: ['J', 'K'] } }),
  ).rejects.toMatchObject(refused)
})
