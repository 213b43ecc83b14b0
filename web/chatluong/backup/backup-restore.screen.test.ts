/*
 * Follows a backup from its text through `readBackup` into the store by `restoreCollection`, and
 * checks the search for sampling records whose lot is gone. Times lie in the JSON as plain objects
 * and must be dates again by the time they are stored. The last test works on lists loaded from
 * the backend and answers a dialog in the page. The current user is shared state: the tests that
 * write set it after the backend is up, and it is cleared after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import type { Tracking } from '#records/laboratory-plan'
import '#utils/documents/change-stamps'
import { loadSamples } from '#chatluong/samples/samples'
import { loadSampTracking, sampTrackingData } from '#chatluong/sampling/sampling-plan'
import { cleanOrphanedTracking, trackingCsv } from '#chatluong/sampling/sampling-upkeep'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { readBackup } from './backup-file'
import { restoreCollection } from './backup-restore'

afterEach(() => {
  modules.currentUser = null
})

test('a malformed file is refused with what is wrong', () => {
  const lists = 'Thiếu cả 3 array: samples / testsSVR / sampTracking'
  // An empty array passes the check for an object and fails only for want of the three lists;
  // `samples` as an object counts as no list.
  const refused: [string, string][] = [
    ['null', 'Không phải JSON object'],
    ['5', 'Không phải JSON object'],
    ['[]', lists],
    ['{"samples":{}}', lists],
  ]
  for (const [text, why] of refused) expect(() => readBackup(text)).toThrow(why)
  expect(() => readBackup('{')).toThrow(SyntaxError)
  // One list is enough; the others come back empty.
  expect(readBackup('{"samples":[]}')).toMatchObject({ samples: [], testsSVR: [], _meta: null })
})

test('a backup brings records back as they were: times are times, longer sheets become short again', async () => {
  const at = new Date('2026-03-07T01:02:03Z')
  const row = { lot: '1', sampleNo: 1, result: 2, testers: { an: 'An' } } // a colleague's
  const backend = await withBackend({
    [`${TESTS_SVR}/a`]: { indicator: 'CB', testDate: '2026-03-07', rows: [{ lot: '1' }, { lot: '2' }], updatedAt: at },
    [`${TESTS_SVR}/new`]: { indicator: 'CB', testDate: '2026-03-08', rows: [row] },
  })
  setCurrentUser('tester', { role: 'admin' })
  // The form that a stored time takes once it has been through JSON.
  const time = { seconds: at.getTime() / 1000, nanoseconds: 0 }
  const sheet = { indicator: 'CB', testDate: '2026-03-07', rows: [row], updatedAt: time }
  const many = Array.from({ length: 810 }, (_, nth) => ({ id: `s${nth}`, batchPKN: String(nth) }))
  // The path `a/b/c` and the sheet without an id have no place in the store, so one of three
  // records is written.
  const file = readBackup(JSON.stringify({ samples: many, testsSVR: [{ id: 'a', ...sheet }, { id: 'a/b/c' }, sheet] }))
  // `new` is in the present list but not in the file, which makes it the one deletion.
  const restored = await restoreCollection(TESTS_SVR, file.testsSVR, true, [{ id: 'a' }, { id: 'new' }])
  expect(restored).toEqual({ written: 1, deleted: 1, failed: 0 })
  expect(backend.documents.get(`${TESTS_SVR}/a`)).toMatchObject({ rows: [row], updatedAt: at })
  expect(backend.documents.get(`${TESTS_SVR}/new`)).toBeNull()
  expect(await restoreCollection(SAMPLES, file.samples, false, [])).toMatchObject({ written: 810 })
})

test('only records of lots that the book does not have are orphans; the file shows all, oldest first', async () => {
  const createdAt = new Date()
  const lot = { factory: 'A1', grade: 'SVR 3L', batchPKN: '7', batchNM: '4', materialSuffix: 'K', createdAt }
  const record = (date: string, more: Partial<Tracking> = {}) => ({
    factory: 'A1',
    grade: 'SVR 3L',
    lotPKN: '7',
    date,
    createdAt,
    ...more,
  })
  // The lot lies in the trash and still keeps `own` from being an orphan. `year-before` has the
  // same factory, grade and number, but its date is a year before the sample's. `without-lot`
  // names no lot and is left alone.
  const backend = await withBackend({
    [`${SAMPLES}/a`]: { ...lot, sampleDate: '2026-03-05', deletedAt: 'x' },
    [`${SAMPLING_TRACKING}/own`]: record('2026-03-07', { phase: 2, method: 'sigma', mode: 'reduced', result: 'A' }),
    [`${SAMPLING_TRACKING}/year-before`]: record('2025-03-07', { deletedAt: 'x', note: 'a "b"' }),
    [`${SAMPLING_TRACKING}/without-lot`]: record('2026-01-01', { lotPKN: '' }),
  })
  setCurrentUser('tester', { role: 'admin' })
  await Promise.all([loadSamples(), loadSampTracking()])
  // The slice drops the heading, and the last empty string comes from the closing line break. 4K
  // joins `batchNM` and `materialSuffix` of the sample; the orphan has no sample to take them
  // from.
  expect(
    trackingCsv(sampTrackingData.filter(({ lotPKN }) => lotPKN))
      .split('\n')
      .slice(1),
  ).toEqual([
    '1,"2025-03-07","A1","SVR 3L","","7","","GĐ1","s","Thường","","a ""b"""',
    '2,"2026-03-07","A1","SVR 3L","","7","4K","GĐ2","σ","Giảm","A",""',
    '',
  ])
  const cleaning = cleanOrphanedTracking()
  await vi.waitFor(() => expect(document.querySelector('[role=alertdialog]')?.textContent).toContain('Tìm thấy 1'))
  document.querySelector<HTMLElement>('[role=alertdialog] .btn-danger')!.click()
  await cleaning
  const left = backend.documents.list(SAMPLING_TRACKING).map(({ id }) => id)
  // Sorted, so that the order in which the backend lists its records does not matter.
  expect(left.sort()).toEqual(['own', 'without-lot'])
}, 20_000)
