/*
 * Pins the reckoning behind the dashboard with small hand-made lists: the coverage of clauses, the
 * grid of days and the figures of the yearly review. The dates lie on the edges of a day, a year
 * or the 84-day span, because that is where a wrong time zone or comparison would show. The day is
 * passed in wherever the result depends on it, so these expectations hold whenever the tests run.
 */
import { expect, test } from 'vitest'
import type { AuditPlan, Nonconformity } from '#records/iso-audits'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { coverage } from './coverage'
import { reviewRows, reviewFigures } from './figures'
import { heatmap, shadeOf, SHADES } from './heatmap'

/**
 * A document in force with just the fields that coverage reads.
 */
const doc = (id: string, ...isoClauses: string[]) => ({ id, status: 'active', isoClauses }) as IsoDocument

test('a document on a part of a clause covers the clause, and numbers decide the order', () => {
  const { rows, covered, untagged } = coverage([
    doc('a', '7.5', ' 7.5.1 '),
    doc('b', '7.10', '7.1'),
    doc('c', 'CoC.4.1', ''),
  ])
  const of = (clause: string) => rows.find((row) => row.clause === clause)?.docs.map(({ id }) => id)
  expect([of('7.5'), of('7.5.1'), of('7.1'), of('7.1.5'), of('7.10')]).toEqual([['a'], undefined, ['b'], [], ['b']])
  // Only 7.5 of the twenty listed clauses is covered; 7.1, 7.10 and CoC.4.1 add three rows of
  // their own.
  expect([covered, untagged, rows.length]).toEqual([1, false, 23])
  const order = rows.map(({ clause }) => clause)
  expect(order[0]).toBe('CoC.4.1')
  expect(order.slice(-2)).toEqual(['9.3', '10.2'])
  expect(order.indexOf('7.10')).toBe(order.indexOf('7.5') + 1)
  expect(coverage([doc('a')])).toMatchObject({ covered: 0, untagged: true })
})

test('a record of the early morning belongs to its day in Vietnam', () => {
  // 23:30 UTC on 1 January is already 06:30 on 2 January in Vietnam, so two records fall on that
  // day. 11 October is the first of the 84 days, and the record of 10 October drops out.
  const at = (time: string) => ({ createdAt: new Date(time) })
  const { blocks, max } = heatmap(
    [at('2026-01-01T23:30:00Z'), at('2026-01-02T03:00:00Z'), at('2025-10-11T03:00:00Z'), at('2025-10-10T03:00:00Z')],
    '2026-01-02', // a Friday
  )
  const found = blocks.flatMap(({ days }, week) => days.map((one, row) => ({ ...one, week, row })))
  expect(found.filter(({ count }) => count)).toEqual([
    { day: '2025-10-11', count: 1, week: 0, row: 5 },
    { day: '2026-01-02', count: 2, week: 11, row: 4 },
  ])
  // A month is named at the block that begins within its first seven days. The last block begins
  // on 27 December, so January has no name yet.
  expect(blocks.map(({ head }) => head).join(' ')).toBe('T10   T11     T12   ')
  expect([shadeOf(2, max), shadeOf(1, max), shadeOf(0, max)]).toEqual([SHADES[4], SHADES[3], SHADES[0]])
  // With no records the maximum is still 1, which keeps the shades from dividing by 0.
  expect(heatmap([])).toMatchObject({ max: 1, known: false })
})

test('the figures of a year, and the notes of those that only lack data', () => {
  // An audit planned for this very day is not overdue yet; the one of the day before is.
  const day = '2026-03-10'
  const docs = ['x', 'y', 'z'].map((id) => ({ ...doc(id), effectiveDate: '2026-01-05' }))
  const plan = (plannedDate: string, status: AuditPlan['status']) => ({ id: plannedDate, plannedDate, status })
  const ncrs = [
    { id: 'a', status: 'closed', createdAt: '2025-12-30', verifiedAt: new Date('2025-12-31T20:00:00Z') },
    { id: 'b', status: 'closed', createdAt: '2026-01-03', updatedAt: new Date('2026-02-01') },
    { id: 'c', severity: 'critical', createdAt: '2024-01-01', dueDate: '2026-03-09' },
  ] as Nonconformity[]
  const records = [
    { id: 'r', status: 'disposed', disposedAt: new Date('2025-06-01') },
    { id: 's', status: 'active', expiryDate: '2020-01-01' },
  ] as IsoRecord[]
  const sources = {
    docs,
    ncrs,
    records,
    plans: [plan(day, 'in_progress'), plan('2026-03-09', 'in_progress'), plan('2026-01-01', 'completed')],
    readPercent: ({ id }: IsoDocument) => ({ x: 100, y: 50 })[id] ?? null,
    hasOwner: () => true,
  }
  // Document z has no known share, so the average is that of 100 and 50. Nonconformity a was
  // verified at 20:00 UTC on 31 December, which is 2026 in Vietnam, and b has no verification and
  // counts by its last change.
  expect(reviewFigures(2026, sources, day)).toMatchObject({
    docIssuedYear: 3,
    readAvg: 75,
    auditPlanned: 3,
    auditDone: 1,
    auditOverdue: 1,
    ncrOpenedYear: 1,
    ncrClosedYear: 2,
    ncrOpen: 1,
    ncrOpenMajor: 1,
    ncrOverdue: 1,
    recTotal: 2,
    recExpired: 1,
    recDisposedYear: 0,
  })
  // For 2023 no audit was planned, so its six rows carry the note. The open nonconformity and the
  // two records do not hang on the year and keep their groups without one.
  const rows = reviewRows(reviewFigures('2023', { ...sources, readPercent: () => null }, day))
  const notes = rows.filter((row) => row['Ghi chú']).map(({ Nhóm: group }) => group)
  expect(notes).toEqual(Array(6).fill('Đánh giá nội bộ'))
  expect(rows[3]).toMatchObject({ 'Chỉ tiêu': 'Tỷ lệ đã đọc trung bình (%)', 'Năm 2023': null })
})
