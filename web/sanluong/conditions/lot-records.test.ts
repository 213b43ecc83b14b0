// What people write down about a lot, through the module objects and past the server's rights.
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LOT_CONDITIONS } from '#records/lot-conditions'
import { LOT_DOCUMENTS } from '#records/lot-documents'
import { GARDEN_VISITS } from '#records/lot-visits'
import { db, deleteDoc, disableNetwork, doc, enableNetwork, setDoc, updateDoc } from '#utils/db'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { deleteObject, fileAt, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'
import { SanluongCondition } from './conditions'
import { visitEntry } from '#sanluong/visits/visit-entry'
import { SanluongMonitoring } from '#sanluong/visits/visits'

/**
 * Lot "VA-2_1-2004" has the key "VA2.12004", so its condition is found by loKey and asOf although
 * its document id is only "old". The managers map gives the user head team VA, which leaves QB1 as
 * the lot of somebody else.
 */
const lots = {
  'cansanluong_lo/VA1': { idvc_danhmuc_lo: 'VA1', idphongban: 'VA' },
  'cansanluong_lo/QB1': { idvc_danhmuc_lo: 'QB1', idphongban: 'QB' },
  // Of before: another id, and spelt otherwise than in the inventory's workbook.
  'cansanluong_lo/old': { idvc_danhmuc_lo: 'VA-2_1-2004', idphongban: 'VA' },
  [`${LOT_CONDITIONS}/old`]: { loCode: 'VA2.12004', loKey: 'VA2.12004', asOf: '2025-01-01' },
  'cansanluong_config/doi_managers': { map: { head: ['VA'] } },
}
const head = { uid: 'head', role: 'user' } as const
afterEach(() => publish({ currentUser: undefined }))
/**
 * Typed as text, as a form hands it over. The parts must add up to the count: 90 + 10 = 100.
 */
const trees = { slcc: '90', slchuac: '10', caykk: '100' }

test('two people in one inventory keep what each wrote, and neither changes one that was not seen', async () => {
  const { documents } = await withBackend(lots)
  SanluongCondition.clearCache()
  const entries = { loCode: 'VA1', asOf: '2026-01-01', ...trees }
  const id = await SanluongCondition.save({ ...entries, dienTich: '9,9' })
  // "va-1" and "VA1" share one key, so either spelling loads the record. What comes back has been
  // read into numbers: "9,9" is 9.9, and nam is the year of asOf.
  const [shown] = await SanluongCondition.load('va-1')
  expect(shown).toMatchObject({ caykk: 100, dienTich: 9.9, loKey: 'VA1', nam: 2026 })

  // A second person's write, put into the store past the module. It comes after shown was loaded,
  // so shown knows nothing of hangDat.
  documents.commit([
    { set: `${LOT_CONDITIONS}/${id}`, data: { hangDat: 'II', nguon: 'kkvc', createdBy: 'first' }, merge: true },
  ])
  // Only ghiChu differs from what was shown. The save must leave hangDat, nguon and createdBy as
  // the store has them and not write back the older picture.
  await SanluongCondition.save({ ...entries, dienTich: '9,9', ghiChu: 'mới' }, { shown })
  expect(documents.get(`${LOT_CONDITIONS}/${id}`)).toMatchObject({
    hangDat: 'II',
    ghiChu: 'mới',
    nguon: 'kkvc',
    createdBy: 'first',
  })
  await expect(SanluongCondition.save(entries, { onlyNew: true })).rejects.toThrow('đã có kỳ kiểm kê ngày 01/01/2026')
  // The parts still make 100, so a count of 99 is off by 99 - 100 = -1.
  await expect(SanluongCondition.save({ ...entries, caykk: '99' })).rejects.toThrow('lệch -1 cây')
  await expect(SanluongCondition.save({ ...entries, asOf: '2026-8-1' })).rejects.toThrow('Chọn ngày chốt kiểm kê')
})

test('the head of a team writes about its lots alone, also past the page', async () => {
  const theirs = { loCode: 'VA1', loKey: 'VA1', ngay: '2026-12-01', createdBy: 'other' }
  const { documents } = await withBackend({ ...lots, [`${GARDEN_VISITS}/theirs`]: theirs }, { as: head })
  // The signed-in user of the page is set apart from the one whom the backend judges by; both must
  // be head here, since new visits are expected to bear his uid in createdBy.
  setCurrentUser('head', { role: 'user', name: 'Đội' } as never)
  SanluongCondition.clearCache()
  SanluongMonitoring.clearCache()
  await SanluongCondition.save({ loCode: 'VA1', asOf: '2026-01-01', ...trees })
  await SanluongCondition.load('VA-2_1-2004')
  // This lot already has a condition for that day, so the save must go on with "old". A new id
  // made from key and day would leave two records of one closing.
  expect(await SanluongCondition.save({ loCode: 'VA-2_1-2004', asOf: '2025-01-01', ...trees })).toBe('old')
  // The text is trimmed, and the unknown result "xyz" is stored as "dat".
  const id = await SanluongMonitoring.create({ loCode: 'VA1', noiDung: ' Cỏ cao ', ketLuan: 'xyz' })
  expect(documents.get(`${GARDEN_VISITS}/${id}`)).toMatchObject({
    noiDung: 'Cỏ cao',
    ketLuan: 'dat',
    topics: [],
    createdBy: 'head',
  })
  expect((await SanluongMonitoring.load('VA1')).map((one) => one.id)).toEqual([id, 'theirs'])
  await expect(SanluongMonitoring.create({ loCode: 'VA1', noiDung: '  ' })).rejects.toThrow('Nhập nội dung kiểm tra')
  const ahead = { loCode: 'VA1', noiDung: 'x', ngay: addDays(today(), 1) }
  await expect(SanluongMonitoring.create(ahead)).rejects.toThrow('Ngày: từ')

  // Bears head's own uid, so that what is refused below is refused for its lot and not for its
  // author.
  const visit = { ...theirs, createdBy: 'head' }
  // Functions and not promises: each write starts only when the loop awaits it. The last one names
  // VA1 in its fields but QB1 in its id, so agreeing fields alone must not be enough.
  const refused = [
    () => SanluongCondition.save({ loCode: 'QB1', asOf: '2026-01-01', ...trees }),
    () => SanluongMonitoring.create({ loCode: 'QB1', noiDung: 'x' }),
    () => SanluongMonitoring.remove('theirs', 'VA1'),
    () => updateDoc(doc(db, GARDEN_VISITS, 'theirs'), { createdBy: 'head' }),
    () => setDoc(doc(db, GARDEN_VISITS, 'forged'), { ...visit, loKey: 'QB1' }), // would show in the lot of others
    () => setDoc(doc(db, LOT_DOCUMENTS, 'forged'), { ...visit, loCode: 'QB1', loKey: 'QB1' }),
    () => setDoc(doc(db, LOT_CONDITIONS, 'QB1_2026-01-01'), { loCode: 'VA1', loKey: 'VA1', asOf: '2026-01-01' }),
  ]
  for (const write of refused) await expect(write()).rejects.toMatchObject({ code: 'permission-denied' })
  // Head's own visit can be deleted directly, which shows that the refusals above do not come from
  // a ban on all writes.
  await deleteDoc(doc(db, GARDEN_VISITS, id))
})

test('files of a lot are kept by who has it in charge; garden photos are neither replaced nor removed', async () => {
  const { files } = await withBackend(lots, { as: { ...head, appRolesCache: { sanluong: { roles: ['user'] } } } })
  const [theirs, photo] = ['sanluong/tailieu/QB1/a.pdf', 'sanluong/giamsat/VA1/1.jpg']
  // Put into the store directly, because head himself may not upload to QB1.
  await files.put(theirs, 'theirs', 'application/pdf')
  const send = (path: string, bytes = 3) => uploadBytes(fileAt(path), new Uint8Array(bytes))
  await send(photo)
  await send('sanluong/tailieu/VA1/a.pdf')
  // The folder bears the lot's code while the lot's document is called "old"; the right has to be
  // found all the same.
  await send('sanluong/tailieu/VA-2_1-2004/a.pdf')
  await deleteObject(fileAt('sanluong/tailieu/VA1/a.pdf'))
  // The two are refused for different reasons: the first belongs to a lot of another team, the
  // second lies in head's own lot but exists already. Four bytes instead of three make the upload
  // a real replacement.
  for (const path of [theirs, photo]) {
    await expect(send(path, 4)).rejects.toMatchObject({ code: 'storage/unauthorized' })
    await expect(deleteObject(fileAt(path))).rejects.toMatchObject({ code: 'storage/unauthorized' })
  }
  expect(files.list('sanluong').map(({ name }) => name)).toEqual([photo, theirs, 'sanluong/tailieu/VA-2_1-2004/a.pdf'])
})

test('a visit that waits on the device does not pass for the only one of its lot', async () => {
  await withBackend({
    ...lots,
    [`${GARDEN_VISITS}/theirs`]: { loKey: 'VA1', loCode: 'VA1', ngay: '2026-01-05', topics: [] },
  })
  // Another test loads VA1 through the same module object; a list kept from there could answer
  // without the network and hide the failure expected below.
  SanluongMonitoring.clearCache()
  const waiting = vi.spyOn(visitEntry, 'waiting').mockResolvedValue([{ id: 'mine', loKey: 'VA1' } as never])
  await disableNetwork(db)
  try {
    // Offline, the load must fail and not return "mine" alone, which would look like the lot's
    // whole history while "theirs" is on the server. The waiting visit stays available through its
    // own call.
    await expect(SanluongMonitoring.load('VA1')).rejects.toThrow()
    expect(await SanluongMonitoring.waiting('VA1')).toMatchObject([{ id: 'mine' }])
  } finally {
    // Runs also when an expectation fails, or later tests would meet the replaced method and a
    // database that is still offline.
    waiting.mockRestore()
    await enableNetwork(db)
  }
})
