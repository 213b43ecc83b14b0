/*
 * Checks the numbering of nonconformities, the filters and order of their list, and the day on
 * which one becomes overdue. The list cases share five records and one fixed day, and `ids` joins
 * the result into a text, so each compares the choice and the order together.
 */
import { expect, test } from 'vitest'
import type { Nonconformity } from '#records/iso-audits'
import { isNcrOverdue, chosenNcrs, type NcrFilter, nextNcrCode } from './register'

// Other years and other series do not count, and after 999 the number simply grows a digit.
test.each([
  [['NCR-2026-009', 'NCR-2026-010', 'HĐKP-2026-050/QLCL', 'KPH-2026-099', undefined], 'NCR-2026-011'],
  [['NCR-2025-120'], 'NCR-2026-001'],
  [['NCR-2026-999'], 'NCR-2026-1000'],
])('after %j comes %s', (codes, next) => expect(nextNcrCode(codes, '2026')).toBe(next))

const day = '2026-11-20'
/**
 * `check` is past its `dueDate` but is being verified, so its later `verifyDueDate` counts; `lab`
 * is closed and therefore never late.
 */
const all: Nonconformity[] = [
  { id: 'none', description: 'Không có ngày ghi nhận' },
  { id: 'new', createdAt: '2026-11-19T01:00:00.000Z', dueDate: day },
  { id: 'lab', createdAt: '2026-11-18T01:00:00.000Z', domain: 'lab17025', status: 'closed', dueDate: '2026-01-01' },
  { id: 'old', createdAt: new Date('2025-02-01'), dueDate: '2026-11-19', assigneeUid: 'an' },
  {
    id: 'check',
    createdAt: new Date('2026-11-01'),
    dueDate: '2026-10-01',
    verifyDueDate: '2026-12-01',
    status: 'verifying',
  },
]
const ids = (filter: Partial<NcrFilter>) =>
  chosenNcrs(
    all,
    { q: '', st: '', mine: false, ...filter },
    { day, uid: 'an', nameOf: (id) => (id ? 'Đỗ Văn Ân' : '') },
  )
    .map(({ id }) => id)
    .join()

test.each([
  ['overdue ones first, then the newest', {}, 'old,new,lab,check,none'],
  ['what is not closed', { st: 'open_all' }, 'old,new,check,none'],
  ['without a status: open', { st: 'open' }, 'old,new,none'],
  ['overdue', { st: 'overdue' }, 'old'],
  ['mine', { mine: true }, 'old'],
  ['by the name of who is responsible, typed without accents', { q: 'do van an' }, 'old'],
])('the register: %s', (_what, filter, expected) => expect(ids(filter)).toBe(expected))

test('a day is over when it has passed', () => {
  expect(isNcrOverdue({ id: 'a', dueDate: day }, day)).toBe(false)
  expect(isNcrOverdue({ id: 'a', dueDate: day }, '2026-11-21')).toBe(true)
})
