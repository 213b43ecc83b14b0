/*
 * Pins down two rules for storing a tank: what may no longer change once its rubber has left, and
 * which fields a save writes. The cases vary one thing at a time against a shared form, stored
 * tank and truck list.
 */
import { expect, test } from 'vitest'
import type { BlendingTank } from '#records/blending'
import type { TankLines } from './allocations'
import { changesOf, problemOf, type TankFields } from './tank-record'

const fields: TankFields = { date: '2026-07-19', factory: 'A1', tankNo: 3, grade: 'SVR3L', status: 'filling' }
/**
 * The number is text here but numeric in the form: both are compared as strings, so '3' against 3
 * is no move.
 */
const loaded = { ...fields, id: 'a', code: 'H3/1', tankNo: '3', dailySeq: 1, totalWeight: 700 }
const lines = (kg: number): TankLines => new Map([['t', { kg, soXe: '1-25A', ngay: fields.date, tripNo: 1 }]])
const left = { by: 'lô 12, container CONT-1', fields: ['allocations', 'date', 'tankNo'] }

// Only the message up to its colon is compared, so who holds the rubber stays out of the
// expectation.
test.each<[string, string, Parameters<typeof problemOf>]>([
  [
    'may change as long as nothing of it has left',
    '',
    [fields, loaded, { stored: lines(5), next: lines(6) }, undefined],
  ],
  ['keeps its trucks', 'Xe của hồ này giữ nguyên', [fields, loaded, { stored: lines(5), next: lines(6) }, left]],
  [
    'keeps its day',
    'Ngày và số hồ giữ nguyên',
    [{ ...fields, date: '2026-07-20' }, loaded, { stored: lines(5), next: lines(5) }, left],
  ],
  ['takes another grade', '', [{ ...fields, grade: 'SVRL' }, loaded, { stored: lines(5), next: lines(5) }, left]],
])('a tank %s', (_, problem, given) => expect(problemOf(...given).split(':')[0]).toBe(problem))

test('only what the form has changed is written, and what follows from the trucks', () => {
  const record: BlendingTank = { ...fields, code: 'H3/2', dailySeq: 2, totalWeight: 900 }
  // Day, number and factory match the stored tank, so the new code H3/2 is dropped; the weight is
  // no form field and goes along.
  expect(changesOf({ ...record, grade: 'SVRL' }, fields, loaded)).toEqual({ grade: 'SVRL', totalWeight: 900 })
  expect(changesOf({ ...record, tankNo: 4 }, fields, loaded)).toMatchObject({ tankNo: 4, code: 'H3/2', dailySeq: 2 })
  expect(changesOf(record, fields, undefined)).toEqual(record)
})
