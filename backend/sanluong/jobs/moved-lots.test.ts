/*
 * Runs the jobs that follow a lot when its team, reception point or code changes. Each test fills
 * a backend of its own, writes to the lot catalog, waits with `settled()` until the jobs have
 * followed, and then looks at plans, diary, outside gardens or alerts. What belongs to the present
 * year or is still open must go along; former years and finished alerts must stay.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ALERTS } from '#records/alerts'
import { FARMING_PLANS } from '#records/farming-calendar'
import { FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import { COL } from '#records/garden'
import { OUTSIDE_GARDENS } from '#records/outside-gardens'
import { thisYear } from '#utils/dates'

test('a lot that goes to another team, or gets another code, takes its year along, not those of before', async () => {
  const year = thisYear()
  const [va, sv] = [
    { idphongban: 'VA', idbophan: 'VA1' },
    { idphongban: 'SV', idbophan: 'SV2' },
  ]
  const ofLot = (nam: number) => ({ nam, loCode: 'VA1.12014', loKey: 'VA1.12014', ...va })
  const lot = { idvc_danhmuc_lo: 'VA1.12014', ...va }
  const { documents, settled, runJob } = await withBackend({
    [`${COL.lo}/VA1.12014`]: lot,
    [`${FARMING_PLANS}/${year}__VA1.12014`]: ofLot(year),
    [`${FARMING_PLANS}/${year - 1}__VA1.12014`]: ofLot(year - 1),
    [`${FERTILISER_PLANS}/${year}__VA1.12014`]: { ...ofLot(year), cocau: 'VC' },
    [`${FERTILISER_DIARY}/row`]: ofLot(year),
    [`${OUTSIDE_GARDENS}/TLL`]: { ma: 'TLL', lo: ['VA1.12014', 'VA1.22014'] },
  })
  documents.update(`${COL.lo}/VA1.12014`, sv)
  await settled()
  expect(documents.get(`${FARMING_PLANS}/${year}__VA1.12014`)).toMatchObject(sv)
  // Same lot and same key, but `yearsOf` leaves out years before the present one.
  expect(documents.get(`${FARMING_PLANS}/${year - 1}__VA1.12014`)).toMatchObject(va)

  documents.update(`${FARMING_PLANS}/${year}__VA1.12014`, va) // as moves of former days left it
  // The line above wrote to the plan and not to the lot, so no move was noticed; only the nightly
  // pass over the catalog compares the two again.
  await runJob('tasks of moved lots')
  expect(documents.get(`${FARMING_PLANS}/${year}__VA1.12014`)).toMatchObject(sv)

  // Twice, while the server was off
  const maCu = ['VA1.12014', 'SV12014']
  // A new code means a new document, with the old one deleted in the same commit. SV12014 never
  // had a document here, so the way from VA1.12014 to the new code leads through `maCu` alone.
  documents.commit([
    { set: `${COL.lo}/SV1.12014`, data: { ...lot, ...sv, idvc_danhmuc_lo: 'SV1.12014', maCu } },
    { delete: `${COL.lo}/VA1.12014` },
  ])
  await settled()
  const named = { loCode: 'SV1.12014', loKey: 'SV1.12014' }
  expect(documents.get(`${FARMING_PLANS}/${year}__SV1.12014`)).toMatchObject({ ...named, ...sv })
  expect(documents.get(`${FERTILISER_PLANS}/${year}__SV1.12014`)).toMatchObject({ ...named, cocau: 'VC' })
  // The year is part of the plan's id together with the lot key, so the plan has to move to
  // another id; one left under the old id would make two.
  expect(documents.list(FERTILISER_PLANS)).toHaveLength(1)
  expect(documents.get(`${OUTSIDE_GARDENS}/TLL`)).toMatchObject({ lo: ['SV1.12014', 'VA1.22014'] })
  // A row that arrives with the old code after the change must be put right as well, as from a
  // telephone that was offline.
  documents.set(`${FERTILISER_DIARY}/late`, ofLot(year))
  await settled()
  for (const row of ['row', 'late']) expect(documents.get(`${FERTILISER_DIARY}/${row}`)).toMatchObject(named)
  expect(documents.get(`${FARMING_PLANS}/${year - 1}__VA1.12014`)).toMatchObject({ loKey: 'VA1.12014' })
})

test('a code that was mistyped in December and is taken back in January gives back the old year’s plan', async () => {
  // Only `Date` is faked: real timers go on running for whatever the backend waits for.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-30T03:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  const lot = { idphongban: 'VA', idbophan: 'VA1' }
  const code = (to: string, from: string) => [
    { set: `${COL.lo}/${to}`, data: { ...lot, idvc_danhmuc_lo: to, maCu: [from] } },
    { delete: `${COL.lo}/${from}` },
  ]
  const { documents, settled } = await withBackend({
    [`${COL.lo}/VA1.12014`]: { ...lot, idvc_danhmuc_lo: 'VA1.12014' },
    [`${FERTILISER_PLANS}/2026__VA1.12014`]: { nam: 2026, loCode: 'VA1.12014', loKey: 'VA1.12014' },
  })
  documents.commit(code('VA1.12041', 'VA1.12014'))
  await settled()
  expect(documents.list(FERTILISER_PLANS)).toMatchObject([{ id: '2026__VA1.12041' }])
  // From here on 2026 is a former year, whose plans otherwise stay as they are. This one must
  // still return to VA1.12014, the code it had before the mistake.
  vi.setSystemTime(new Date('2027-01-04T03:00:00Z'))
  documents.commit(code('VA1.12014', 'VA1.12041'))
  await settled()
  expect(documents.list(FERTILISER_PLANS)).toMatchObject([{ id: '2026__VA1.12014' }])
})

test('open alerts go with their lot to its new leader; what is done stays with who did it', async () => {
  const alert = { lotId: 'VA1.12014', team: 'Đội Veloa', doiId: 'VA', toId: 'VA1' }
  // The alert's new team name is read from this record; without it the alert would show the bare
  // code SV.
  const { documents, settled } = await withBackend({
    [`${COL.doi}/SV`]: { idphongban: 'SV', ten_doi: 'Đội Sarvel' },
    [`${COL.lo}/VA1.12014`]: { idvc_danhmuc_lo: 'VA1.12014', idphongban: 'VA', idbophan: 'VA1' },
    [`${ALERTS}/open`]: { ...alert, status: 'pending' },
    [`${ALERTS}/done`]: { ...alert, status: 'resolved' },
  })
  documents.update(`${COL.lo}/VA1.12014`, { idphongban: 'SV', idbophan: 'SV2' })
  await settled()
  expect(documents.get(`${ALERTS}/open`)).toMatchObject({ team: 'Đội Sarvel', doiId: 'SV', toId: 'SV2' })
  // `takeAlerts` asks only for open statuses, so the resolved alert keeps its team and both ids.
  expect(documents.get(`${ALERTS}/done`)).toMatchObject(alert)
})
