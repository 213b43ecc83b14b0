/*
 * Checks the pure rules of audits with plain values, without a backend: how answers merge into
 * stored items, how a plan is labelled on a given day, and how question sets are chosen, cleaned
 * and merged.
 */
import { expect, test } from 'vitest'
import type { AuditItem, AuditPlan } from '#records/iso-audits'
import { planStyle, type Answer, withAnswers } from './audits'
import { mergedSets, questionsOf, tidied } from './question-sets'

const item = (status: AuditItem['status'], evidence = ''): AuditItem => ({
  clause: '4.1',
  question: 'A?',
  status,
  evidence,
})
const result = (value: string, before: string): Answer => ({ at: 0, field: 'status', value, before })
const text = (value: string, before: string): Answer => ({ at: 0, field: 'evidence', value, before })

// Columns: stored item, answers in order, expected item, number refused. In the fourth row the
// second answer has 'pass' as its `before`, which matches only because the first was applied just
// ahead of it.
test.each<[string, AuditItem, Answer[], Partial<AuditItem>, number]>([
  ['nobody else answered', item(''), [result('pass', '')], { status: 'pass' }, 0],
  ['another device answered first', item('major'), [result('pass', '')], { status: 'major' }, 1],
  ['both gave the same answer', item('pass'), [result('pass', '')], { status: 'pass' }, 0],
  ['two answers on their way', item(''), [result('pass', ''), result('minor', 'pass')], { status: 'minor' }, 0],
  ['both typed evidence', item('', 'Sổ A'), [text('Sổ B', '')], { evidence: 'Sổ A\nSổ B' }, 0],
  ['evidence corrected', item('', 'Sổ A'), [text('Sổ AB', 'Sổ A')], { evidence: 'Sổ AB' }, 0],
])('answers: %s', (_what, stored, answers, expected, refused) => {
  const next = withAnswers([stored, item('na')], answers)
  expect(next.items[0]).toMatchObject(expected)
  // The neighbouring item must stay untouched.
  expect(next.items[1]!.status).toBe('na')
  expect(next.refused).toHaveLength(refused)
})

// The day is fixed at 2026-11-20: a plan for that same day is not late yet, one for the 19th is,
// and a completed plan is never late.
test.each<[Partial<AuditPlan>, string]>([
  [{ status: 'completed', plannedDate: '2026-01-01' }, 'Đã hoàn tất'],
  [{ status: 'in_progress', plannedDate: '2026-11-19' }, 'Quá hạn chưa xong'],
  [{ status: 'in_progress', plannedDate: '2026-11-20' }, 'Đang đánh giá'],
  [{ plannedDate: '2026-11-20' }, 'Đã lên lịch'],
])('%j reads %s', (plan, label) => expect(planStyle({ id: 'a', ...plan }, '2026-11-20').label).toBe(label))

test('question sets: the built-in ones stand in for missing ones; two people change different standards', () => {
  const one = (question: string) => [{ clause: '', question }]
  // An empty own list counts as missing, so the ten built-in questions come back.
  expect(questionsOf({ '9001': [] }, '9001')).toHaveLength(10)
  expect(questionsOf({ '9001': one('A?') }, '9001')).toEqual(one('A?'))
  expect(questionsOf(undefined, '45001')).toEqual([])
  expect(
    tidied({
      a: [
        { clause: '4', question: ' ' },
        { clause: ' 5 ', question: ' B? ' },
      ],
    }),
  ).toEqual({
    a: [{ clause: '5', question: 'B?' }],
  })
  const shown = { a: one('1'), b: one('1') }
  const theirs = { a: one('1'), b: one('2') }
  expect(mergedSets(shown, { a: one('3'), b: one('1') }, theirs)).toEqual({
    sets: { a: one('3'), b: one('2') },
    clashes: [],
  })
  // Both changed b from 1, to 3 here and to 2 there, which is a clash.
  expect(mergedSets(shown, { a: one('1'), b: one('3') }, theirs).clashes).toEqual(['b'])
})
