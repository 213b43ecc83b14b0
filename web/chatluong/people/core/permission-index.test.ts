/*
 * Checks which rights records `rightsToStore` would change, given the assignments, the accounts
 * and what is stored. `run` flattens the map of changes into one object beside `unresolved`, so an
 * account missing from the result means that nothing is to be written for it.
 */
import { expect, test } from 'vitest'
import type { LabAssignment, LabRights } from '#records/laboratory'
import { rightsToStore } from './permission-index'

/**
 * u1 and u3 share the user name "an", which therefore finds nobody; their full addresses still do.
 */
const people = [
  { id: 'u1', email: 'an@vung.vn' },
  { id: 'u2', email: 'binh@vung.vn' },
  { id: 'u3', email: 'an@khac.vn' },
]
const none = { canManageHR: false, canApprove: false, assigned: false, assignments: [] }
const day = '2026-05-10'
const run = (assignments: Partial<LabAssignment>[], stored: Record<string, Partial<LabRights>> = {}) => {
  // Ids follow the position in the list, a0, a1 and so on, which is what the expected
  // `assignments` name.
  const list = assignments.map((one, at) => ({ id: `a${at}`, ...one }))
  const { changes, unresolved } = rightsToStore(day, list, people, new Map(Object.entries(stored)))
  return { ...Object.fromEntries(changes), unresolved }
}

test('rights of all assignments that hold today, by id, e-mail or user name', () => {
  const approve = { permissions: { canApprove: true } }
  // Both days of a period count: a0 ends and a1 begins on the day itself, and their rights add up
  // for u2. a2 ended a day earlier, so u1 gets no record.
  expect(
    run([
      { userId: 'u2', ...approve, validTo: day },
      { userId: 'binh', permissions: { canManageHR: true }, validFrom: day },
      { userId: 'u1', ...approve, validTo: '2026-05-09' },
      { userId: 'an@khac.vn', validFrom: '2026-01-01' },
    ]),
  ).toEqual({
    u2: { canManageHR: true, canApprove: true, assigned: true, assignments: ['a0', 'a1'] },
    u3: { canManageHR: false, canApprove: false, assigned: true, assignments: ['a3'] },
    unresolved: 0,
  })
})

test('a right goes with its last assignment, but not while one belongs to nobody known', () => {
  const stored = { u1: { canApprove: true, assigned: true }, u2: none }
  // u2 already holds no right, so only u1 is cleared.
  expect(run([], stored)).toEqual({ u1: none, unresolved: 0 })
  // The unresolved assignment might be u1's, so the stored right stays.
  expect(run([{ userId: 'an', permissions: { canManageHR: true } }], stored)).toEqual({ unresolved: 1 }) // two are called so
  const kept = { canManageHR: false, canApprove: false, assigned: true, assignments: ['a0'] }
  // Equal records are not written again.
  expect(run([{ userId: 'u2' }], { u2: kept })).toEqual({ unresolved: 0 })
})
