/*
 * Checks which rows `gatherMyWork` gives an ordinary person and an administrator, how a number of
 * days reads, what the laboratory's status lists, and what its loading does when asked twice or
 * refused. The cases write straight into the shared lists of the page and set the current person
 * and rights globally, so the gathering test calls `as` before each gathering and empties most of
 * those lists at its end. It uses `gatherMyWork` with a fixed day, not the cached `myWork`, so the
 * answer comes at once and does not depend on the calendar.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { statusItems } from '#iso/laboratory/core/status-items'
import { labStatus, loadLab17025Status } from '#iso/laboratory/status'
import { allAuditPlans, allDocs, allNCRs, allPersonnel, allReadAcks, allRecords, loaded } from '#iso/page'
import { addDays, thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { dueTag } from './core/due'
import { gatherMyWork } from './gather'

/**
 * The last day of a year, so that deadlines ahead cross into the next one.
 */
const day = '2026-12-31'
/**
 * The person remains the same and only the rights change, so both gatherings see the same lists.
 */
function as(isAdmin: boolean) {
  publish({ currentUser: { id: 'an', department: 'kt' } })
  Permissions.take(isAdmin ? [ALL] : [])
}

test.each([
  [-3, 'Quá hạn 3 ngày'],
  [0, 'Hạn hôm nay'],
  [7, 'Hạn: còn 7 ngày'],
  [undefined, undefined],
])('%s days read %s', (days, text) => expect(dueTag(days)?.text).toBe(text))

test('what waits for a person, and what only for the administrators', () => {
  const active = { status: 'active', docCode: 'TT', currentVersion: '02', reviewCycleMonths: 12 } as const
  allDocs.splice(
    0,
    Infinity,
    { id: 'approve', status: 'approved', pendingFor: 'an', revisionOfDocId: 'x', currentVersion: '03' },
    { id: 'draft', status: 'draft', createdBy: 'an' },
    { id: 'due', ...active, owner: 'an', effectiveDate: '2026-01-10', distributionMode: 'all' },
    { id: 'late', ...active, owner: 'an', effectiveDate: '2025-01-10' },
    { id: 'revision', status: 'draft', createdBy: 'binh', revisionOfDocId: 'late' },
    { id: 'returned', status: 'rejected', createdBy: 'left' },
  )
  // Created by the person who looks, as `ofRecords` passes over the records of others.
  const record = (id: string, days: number, status = 'active') => ({
    id,
    documentId: 'd',
    createdBy: 'an',
    status,
    expiryDate: addDays(day, days),
  })
  // Both ends of the window and the day beyond each; the last one is for administrators only,
  // whatever its date.
  const ends = [
    record('30', 30),
    record('31', 31),
    record('-90', -90),
    record('-91', -91),
    record('p', 0, 'pending_disposal'),
  ]
  allRecords.splice(0, Infinity, ...ends)
  // The two dates lie on either side of `day`: had the wrong one been taken for a correction being
  // verified, the text would say it is overdue.
  const ncr = { assigneeUid: 'an', dueDate: '2026-12-01', verifyDueDate: '2027-01-02' }
  allNCRs.splice(
    0,
    Infinity,
    { id: 'a', ...ncr, status: 'verifying' },
    { id: 'b', ...ncr, status: 'closed' },
    { id: 'c' },
    { id: 'd', assigneeUid: 'left' },
    { id: 'e', ...ncr, createdBy: 'binh', status: 'verifying' }, // nobody is sent to check his own correction
  )
  allAuditPlans.splice(0, Infinity, { id: 'a', auditorUid: 'an', plannedDate: day }, { id: 'b', auditorUid: 'left' })

  // Whatever waits for this account waits in vain: the returned document, nonconformity `d` and
  // audit `b`.
  allPersonnel.splice(0, Infinity, { id: 'left', username: 'left', status: 'resigned' })
  allReadAcks.length = 0
  as(false)
  loaded.add('acks')
  const work = gatherMyWork(day)
  // Ordered by `sort`: 0, 2, 3. The document `late` is missing although its owner is looking,
  // because `revision` already revises it.
  expect(work.act.map(({ label, meta }) => [label, meta?.at(-1)])).toEqual([
    ['Chờ bạn phê duyệt', 'Bản soát xét lần 03'],
    ['Tới hạn soát xét định kỳ', 'Lần soát xét hiện tại: 02'],
    ['Nháp chưa gửi xem xét', ''],
  ])
  expect(work.read).toHaveLength(1)
  // The smaller number of days comes first, so the one 90 days past its end leads; 31 and -91 fell
  // outside.
  expect(work.rec.map(({ due }) => due!.text)).toEqual(['Quá hạn 90 ngày', 'Hết hạn lưu: còn 30 ngày'])
  // Only `a` is left: `b` is closed, `c` has nobody assigned, `d` is another's, and the turn for
  // `e` is with `binh`, who recorded it.
  expect(work.ncr.map(({ due }) => due!.text)).toEqual(['Hạn kiểm lại: còn 2 ngày'])
  expect(work.audit.map(({ due }) => due!.text)).toEqual(['Ngày đánh giá hôm nay'])
  expect([work.admin, work.lab]).toEqual([[], []])
  as(true)
  // The overdue document comes first for its negative `days`; the others follow as they were
  // gathered, documents before records, nonconformities and audits.
  expect(gatherMyWork(day).admin.map(({ label }) => label)).toEqual([
    'Tài liệu quá hạn soát xét',
    'Chờ người không còn xử lý được', // a document, a nonconformity, an audit
    'Đề xuất thanh lý chờ duyệt',
    'Chờ người không còn xử lý được',
    'Chờ người không còn xử lý được',
  ])
  // The lists belong to the module, so rows left in them would reach the tests below.
  for (const list of [allDocs, allRecords, allNCRs, allAuditPlans, allPersonnel]) list.length = 0
})

test('the laboratory: what is due, what moved to the shared register, and nothing of what could not be read', () => {
  // Lets the rows carry only the fields that matter here.
  const rows = (...all: object[]) => all as never
  const items = statusItems(
    {
      devices: rows(
        { id: 'a', code: 'A', nextCalibDate: day },
        { id: 'b', code: 'B', nextCalibDate: day, status: 'broken' },
        { id: 'c', code: 'C', nextCalibDate: '2027-01-05' },
      ),
      shared: rows(
        { id: 'm', ncrCode: 'HĐKP-1', labKind: 'car', dueDate: '2026-12-30' },
        { id: 'n', status: 'closed' },
      ),
      olderActions: rows({ id: 'm', carCode: 'HĐKP-1', migratedToIsoNCRs: true }, { id: 'o', carCode: 'HĐKP-0' }),
      reviews: [],
    },
    day,
  )
  // Device `a`, due on the day itself, counts as overdue, `c` five days later as soon due, and the
  // broken `b` as neither. The two open actions are `m` and `o`: `m` stands in both registers and
  // is counted once.
  expect(items.map(({ label, n, sub }) => [label, n, sub])).toEqual([
    ['Thiết bị quá hạn hiệu chuẩn', 1, undefined],
    ['Thiết bị sắp đến hạn hiệu chuẩn', 1, 'trong 30 ngày'],
    ['Hành động khắc phục chưa đóng', 2, '1 phiếu quá hạn'],
    ['Chưa có xem xét của lãnh đạo về phòng thử nghiệm', 0, 'năm 2026'],
  ])
})

test('one reading for all who ask; a lasting failure leaves what was known', async () => {
  const nam = thisYear() - 1
  const chiTieu = [{ ma: 'PRI', kyHieu: '1*' }]
  await withBackend({
    'qlclRiskRounds/a': { trangThai: 'dangthuchien', maDot: 'RR-01' },
    'qlclPTRounds/a': { nam, dot: 2, chiTieu },
  })
  // Asked for again before the first reading has ended, and both get the very same object.
  const [one, other] = await Promise.all([loadLab17025Status(), loadLab17025Status()])
  expect(one).toBe(other)
  expect(one!.errors).toEqual([])
  expect(one!.items).toContainEqual({ label: 'Đợt nhận diện rủi ro đang thực hiện', n: 1, list: ['RR-01'] })
  // Nobody has acted on it since last year.
  expect(one!.items.flatMap(({ list = [] }) => list)).toContain(`PRI (đợt 2/${nam})`)
  expect(await loadLab17025Status()).toBe(one)

  await withBackend({}, { as: null }) // every register is closed
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  // `true` asks for a new reading; it fails, and the earlier object is returned and stays in
  // `labStatus`.
  expect(await loadLab17025Status(true)).toBe(one)
  expect(labStatus()).toBe(one)
  // One warning for the whole reading, not one for each register.
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
})
