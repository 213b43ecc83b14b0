/*
 * Follows writes from FirestoreService into the change log and checks the two functions that build
 * and filter its entries. The first test writes through the service with the audit module loaded
 * and reads the log from the test backend, waiting for entries because no write waits for its own.
 * The other two call `auditEntry` and `matchesAudit` directly, without a backend.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { AUDIT_LOG } from '#records/traceability'
import { FirestoreService } from '#utils/documents/firestore-service'
import { dayOf } from '#utils/dates'
import { type AuditEntry, auditEntry, matchesAudit } from './audit-entry'
import './audit'

test('every write is stamped and, once it succeeded, leaves an entry that tells what changed', async () => {
  const { documents } = await withBackend({ 'eudrBlending/t': {}, 'eudrBlending/u': {} })
  const entries = () => documents.list(AUDIT_LOG).map(({ data }) => data as unknown as AuditEntry)
  const entry = async (count: number) => {
    // The entry is saved after the write has returned, so the log is polled until it holds exactly
    // this many.
    await vi.waitFor(() => expect(entries()).toHaveLength(count))
    // Newest first by `ts`; two entries with the same millisecond could come in either order,
    // hence the pause before the update below.
    return entries().sort((a, b) => b.ts - a.ts)[0]!
  }
  const name = 'eudrFinishedLots'

  const id = await FirestoreService.createDoc(name, {
    code: '12',
    blendingRefs: ['t'],
    createdBy: 'somebody',
    factory: '',
  })
  expect(documents.get(`${name}/${id}`)).toMatchObject({ code: '12', createdBy: 'tester@test.example' })
  expect(await entry(1)).toMatchObject({ action: 'create', docId: id, summary: { code: '12' }, byPartner: false })

  await new Promise((done) => setTimeout(done, 2)) // entries are told apart by the device's clock
  // Longer than the 120 characters an entry keeps, so the record must hold all 300 while the log
  // shows the cut text.
  const note = 'x'.repeat(300)
  // `code` is sent with its old value and `createdBy` is a stamp, so neither may appear among the
  // changes; the exact comparison below proves it.
  await FirestoreService.updateDoc(name, id, { code: '12', blendingRefs: ['t', 'u'], note, createdBy: 'somebody' })
  expect(documents.get(`${name}/${id}`)).toMatchObject({ createdBy: 'tester@test.example', note })
  expect((await entry(2)).changes).toEqual([
    { field: 'blendingRefs', label: 'Hồ / ngăn nguồn', from: '[1 mục]', to: '[2 mục]' },
    { field: 'note', label: 'Ghi chú', from: '(trống)', to: `${'x'.repeat(120)}…` },
  ])

  // Three writes but only two entries: the log goes from 2 to 4, as the one to `eudrConfig` leaves
  // none.
  const batch = [
    { type: 'create', collection: 'eudrDDS', docId: 'd', data: { code: 'DDS-1', diId: 'di' } },
    { type: 'create', collection: 'eudrConfig', docId: 'c', data: {} },
    { type: 'delete', collection: name, docId: id },
  ] as const
  // The added update of a missing record makes the whole batch fail. Entries from it would push
  // the count past 4.
  const broken = [...batch, { type: 'update', collection: name, docId: 'missing', data: {} }] as const
  await expect(FirestoreService.batchWrite(broken)).rejects.toThrow()
  await expect(FirestoreService.updateDoc(name, 'missing', {})).rejects.toThrow()
  // The same three writes pass on their own, and the lot can still be deleted because the failed
  // batch left it in place.
  await FirestoreService.batchWrite(batch)
  await entry(4)
  expect(documents.get(`${name}/${id}`)).toBeNull()
})

test('a first correction of a plot tells what it says of the land', () => {
  const what = { action: 'create', collection: 'eudrPlotOverrides', docId: 'SV7.72000' } as const
  // There is no earlier record and no user; the summary must hold just the two filled fields.
  const entry = auditEntry(what, {} as Parameters<typeof auditEntry>[1], null, { area: '5,7', certificate: 'CS' }, 0)
  expect(entry.summary).toEqual({ area: '5,7', certificate: 'CS' })
})

test('the list is narrowed by days, action, kind and text', () => {
  const entry = { action: 'update', collection: 'eudrDDS', userName: 'An', ts: Date.parse('2026-03-02T18:30Z') }
  const all = { action: '', collection: '', from: '', to: '', search: '' }
  const found = (filter: object, more: object = {}) =>
    matchesAudit({ ...entry, ...more } as AuditEntry, { ...all, ...filter }, dayOf)
  expect(found({ from: '2026-03-03', to: '2026-03-03', search: ' an ' })).toBe(true) // 01:30 in Vietnam
  expect(found({ from: '2026-03-04' })).toBe(false)
  // With neither `ts` nor `at` the entry has no day, so a limit that shut it out above no longer
  // applies.
  expect(found({ from: '2026-03-04' }, { ts: undefined })).toBe(true)
  expect(found({ search: 'partner' })).toBe(false)
  // The word stands in none of the entry's fields; it is found only because `byPartner` adds it to
  // the searched text.
  expect(found({ search: 'partner' }, { byPartner: true })).toBe(true)
})
