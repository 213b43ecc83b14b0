/*
 * Runs the storage functions against a test backend and checks the stored documents, above all
 * that a compartment's totals keep up with its entries. The first two tests go through the
 * exported functions, from entering and correcting to deleting and emptying. The last one writes
 * to the database directly, so its refusals have to come from the backend and not from the checks
 * in those functions.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import * as dialog from '#components/dialog'
import '#sanxuat/perm'
import { collection, db, doc, setDoc, updateDoc } from '#utils/db'
import { publish } from '#utils/modules'
import {
  addEntry,
  clearCompartment,
  correctEntry,
  deleteMiscLog,
  loadMiscStorage,
  miscCompartmentStatus,
  miscStorageLogs,
} from './scrap-storage'

// Factory and user are published for the whole program and would otherwise carry over into the
// next test.
afterEach(() => publish({ currentFactory: undefined, currentUser: undefined }))

/**
 * The figures fit together: 200 kg at 52 % are 104 kg dry.
 */
const entry = {
  compartment: '1',
  date: '2026-06-30',
  sourceReceipts: ['a', 'b'],
  miscType: 'dong',
  weight: 200,
  drcPercent: 52,
  dryWeight: 104,
  targetProduct: 'SVR10',
}

test('the totals of a compartment follow its entries, also from two devices at once', async () => {
  const { documents } = await withBackend()
  publish({ currentFactory: 'A4', currentUser: { id: 'tester' } })
  const alone = { ...entry, sourceReceipts: [], weight: 100, dryWeight: 55 }
  // Both start before either has finished: 200 + 100 = 300 kg fresh and 104 + 55 = 159 kg dry, so
  // neither addition may be lost.
  await Promise.all([addEntry(entry), addEntry(alone)])
  expect(documents.get('miscCompartments/1')).toMatchObject({ status: 'filling', totalWeight: 300, totalDry: 159 })
  await loadMiscStorage()
  expect([miscStorageLogs.length, miscCompartmentStatus['1']?.startDate]).toEqual([2, '2026-06-30'])

  const { id } = miscStorageLogs.find(({ weight }) => weight === 100)!
  // Set directly in the store, so the compartment's totals do not move with it and its dry total
  // stays 159.
  documents.set(`miscStorageLogs/${id}`, { ...documents.get(`miscStorageLogs/${id}`), drcPercent: 50, dryWeight: 50 })
  await correctEntry(id, { weight: 120 }) // by the DRC that somebody else has corrected meanwhile
  expect(documents.get(`miscStorageLogs/${id}`)).toMatchObject({ weight: 120, drcPercent: 50, dryWeight: 60 })
  // Only the differences are added: 120 - 100 = 20 kg fresh, and 60 - 50 = 10 kg dry on top of
  // 159.
  expect(documents.get('miscCompartments/1')).toMatchObject({ totalWeight: 320, totalDry: 169 })

  // Refused although both kind and compartment differ, so `dam` and `dong` share one weight of a
  // truck, while `chen` in the next line has its own.
  await expect(addEntry({ ...entry, compartment: '2', miscType: 'dam' })).rejects.toThrow('đã nhập vào ngăn 1')
  await addEntry({ ...entry, compartment: '2', miscType: 'chen' }) // the same trucks' cup lump
  await loadMiscStorage()
  const cupLump = miscStorageLogs.find(({ miscType }) => miscType === 'chen')!.id
  // correctEntry does not look at the trucks itself; the refusal comes from the backend when the
  // transaction writes.
  await expect(correctEntry(cupLump, { miscType: 'dong' })).rejects.toThrow('đã nhập vào ngăn 1')
  await correctEntry(cupLump, { miscType: 'day' })
  documents.set('miscCompartments/1', { ...documents.get('miscCompartments/1'), status: 'full' })
  // Has no tickets, so only the compartment's status can stand in the way.
  await expect(addEntry(alone)).rejects.toThrow('Ngăn 1 đã đầy, không thể nhập thêm!')
})

// Deleting `x` takes off 200 kg: 150 would fall to -50 and stops at 0, 900 leaves 700, and missing
// totals count as 0.
test.each([
  ['lower than its entries', { totalWeight: 150, totalDry: 80 }, 0],
  ['higher', { totalWeight: 900, totalDry: 400 }, 700],
  ['missing', {}, 0],
])('a compartment whose totals are %s is corrected and emptied', async (_, totals, left) => {
  // Deleting and emptying both ask first, and nobody is there to answer.
  vi.spyOn(dialog, 'showConfirm').mockResolvedValue(true)
  const { documents } = await withBackend({
    'miscCompartments/1': { status: 'filling', factory: 'A4', ...totals },
    'miscStorageLogs/x': { ...entry, factory: 'A4' },
    'miscStorageLogs/y': { ...entry, factory: 'A4', sourceReceipts: [] },
  })
  publish({ currentFactory: 'A4', currentUser: { id: 'tester', role: 'admin' } })
  await deleteMiscLog('x')
  expect(documents.get('miscCompartments/1')).toMatchObject({ totalWeight: left })
  await clearCompartment('1')
  // Entry `y` was left by the deletion and has to go together with its compartment.
  expect([documents.get('miscCompartments/1'), documents.get('miscStorageLogs/y')]).toEqual([null, null])
})

test('past the page nobody enters a truck twice, or reopens a compartment without the right', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const tabs = { tiepnhan: { v: 1, c: 1, e: 0, d: 0 } }
  await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: { ca1: { tabs, factories: ['A4'] } } },
      'miscCompartments/1': { status: 'full', factory: 'A4', totalWeight: 1, totalDry: 1 },
      'miscStorageLogs/x': { ...entry, factory: 'A4' },
    },
    { as: { uid: 'ca1', role: 'user' } },
  )
  // Skips addEntry and its checks; `more` overrides single fields of a valid entry.
  const write = (more: object) =>
    setDoc(doc(collection(db, 'miscStorageLogs')), { ...entry, factory: 'A4', createdBy: 'ca1', ...more })
  await expect(write({ compartment: '2' })).rejects.toThrow('đã nhập vào ngăn 1')
  // A ticket not yet entered, so that the author's id is the only thing wrong in the next attempt;
  // the same entry under the person's own id then passes.
  const free = { compartment: '2', sourceReceipts: ['c'] }
  await expect(write({ ...free, createdBy: 'ca2' })).rejects.toThrow('không phải là bạn')
  await write(free)
  await expect(updateDoc(doc(db, 'miscCompartments/1'), { status: 'filling' })).rejects.toThrow()
})
