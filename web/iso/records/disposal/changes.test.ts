/*
 * Runs the proposing, withdrawing, approving and deleting of records against a test back end, then
 * looks at the stored record, the steps of its trail and the file itself. `start` has to come
 * first in each test: it signs in 'an' with the given role and seeds the records and one file.
 * What it returns reads the back end afresh, so an expectation sees the state after the last
 * awaited call.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { trailOf } from '#iso/records/trail/dialog'
import type { IsoRecord, IsoRecordStep } from '#records/iso-records'
import { publish } from '#utils/modules'
import { approveDisposition, removeRecord, requestDisposition, withdrawDisposition } from './changes'

/**
 * Made and filled in by 'an', the person signed in; only 'other' overrides that, to stand for
 * somebody else's record.
 */
const record = { documentId: 'd', recordCode: 'BM_1', title: 'Sổ', status: 'active', createdBy: 'an', filledBy: 'an' }
const filePath = 'iso/d/records/r/a.pdf'

async function start(role: 'user' | 'admin') {
  publish({ currentUser: { id: 'an' } })
  const backend = await withBackend(
    {
      'isoRecords/r': { ...record, isConfidential: true, fileUrl: '/a', filePath, fileName: 'a.pdf' },
      'isoRecords/bare': { ...record, isConfidential: false, createdAt: new Date('2026-01-05') },
      'isoRecords/stuck': { ...record, status: 'pending_disposal', filePath: 'elsewhere/a.pdf' },
      'isoRecords/other': { ...record, isConfidential: false, createdBy: 'binh', filledBy: 'binh' },
    },
    { as: { uid: 'an', role } },
  )
  // Stored in the name of 'binh', so the deletions below concern a file that the acting person did
  // not put there.
  await backend.files.put(filePath, 'x', 'application/pdf', { by: 'binh' })
  // Reads at the moment of the call. A copy kept from before a change would carry the old status
  // and path, which is just what `earlier` imitates.
  const stored = (id = 'r') => ({ ...backend.documents.get<IsoRecord>(`isoRecords/${id}`)!, id })
  const steps = () =>
    backend.documents.list<IsoRecordStep>('isoRecordAuditSteps').map(({ data }) => `${data.action}: ${data.comment}`)
  return { ...backend, stored, steps }
}

test('a record is disposed of once; its file is named until it has gone', async () => {
  const { stored, steps, files } = await start('admin')
  await requestDisposition('r', 'Hết hạn')
  await expect(requestDisposition('r', 'Lần nữa')).rejects.toThrow('đang chờ duyệt')
  await withdrawDisposition('r')
  expect(stored()).toMatchObject({ status: 'active', dispositionReason: null })
  await requestDisposition('r', 'Hết hạn', ' (đề xuất hàng loạt)')

  // Still pending, but with another path than the stored one. The refusal comes before any write,
  // so the approval that follows finds the record unchanged.
  const earlier = { ...stored(), filePath: 'iso/d/records/r/before.pdf' }
  await expect(approveDisposition(earlier, 'Đồng ý'), 'another file than was looked at').rejects.toThrow('tệp mới')
  await approveDisposition(stored(), 'Đồng ý')
  expect(stored()).toMatchObject({ status: 'disposed', fileUrl: null, filePath: null, fileName: 'a.pdf' })
  expect(files.find(filePath)).toBeNull()
  // The path is null by now, so this is no second try at a file and the check of the status
  // refuses it.
  await expect(approveDisposition(stored(), '')).rejects.toThrow('không còn chờ')
  // The first round marks the record as disposed and then fails on its file. The second finds it
  // disposed with a path, skips the change and fails on the file again, so the two rounds leave
  // one approval in the trail.
  for (const _ of ['first', 'again'])
    await expect(approveDisposition(stored('stuck'), 'Đồng ý')).rejects.toThrow('chưa xoá được file')
  expect(stored('stuck')).toMatchObject({ status: 'disposed', filePath: 'elsewhere/a.pdf' })
  // Sorted, so the order of the listing does not matter. The two approvals are of 'r' and 'stuck';
  // refused calls such as 'Lần nữa' leave no step.
  expect(steps().sort()).toEqual([
    'disposition_approved: Đồng ý',
    'disposition_approved: Đồng ý',
    'disposition_cancelled: Admin hủy đề xuất thanh lý',
    'disposition_request: Hết hạn',
    'disposition_request: Hết hạn (đề xuất hàng loạt)',
  ])
})

test('who made a record proposes its disposal or deletes it; its file goes, its trail stays', async () => {
  const { stored, steps, files, settled } = await start('user')
  await expect(requestDisposition('other', 'x')).rejects.toMatchObject({ code: 'permission-denied' })
  await expect(removeRecord('other')).rejects.toMatchObject({ code: 'permission-denied' })
  await removeRecord('r')
  // The file goes after the record, by the back end's own work, so that has to finish before the
  // file is looked for.
  await settled()
  expect(files.find(filePath)).toBeNull()
  expect(steps()).toEqual(['delete: Xoá hồ sơ vĩnh viễn (BM_1 — Sổ)'])

  await requestDisposition('bare', 'Hết hạn')
  await expect(removeRecord('bare')).rejects.toMatchObject({ code: 'permission-denied' })
  // No 'create' step is stored for 'bare'; `trailOf` answers one all the same, ahead of the
  // request.
  expect((await trailOf(stored('bare'))).map(({ action }) => action)).toEqual(['create', 'disposition_request'])
})
