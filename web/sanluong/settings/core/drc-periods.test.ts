/*
 * Checks how a new factor is fitted into the stored periods of a team and kind, and how those
 * periods are read back. `factor` builds a stored row for team J, and each test passes such rows
 * to the functions with a fixed day. Nothing is stored here: `planFactors` only returns a plan, so
 * the cases compare plain objects.
 */
import { expect, test } from 'vitest'
import { factorBefore, factorState, planFactors, shownFactors, type StoredFactor } from './drc-periods'

const factor = (id: string, from: string, to: string | null = null, more = {}): StoredFactor => ({
  id,
  loai_mu: 'chen',
  idphongban: 'J',
  heso_drc: 55,
  ngay_hieuluc: from,
  ngay_hethieuluc: to,
  ...more,
})
const change = { team: 'J', kind: 'chen', value: 57 } as const
/**
 * `until` stays null as long as no later period of the same team and kind is planned.
 */
const added = { ...change, until: null }

test.each([
  ['the open period ends the day before', [factor('a', '2026-10-01')], { closes: ['a'], adds: [added] }],
  ['on its own first day it is changed in place', [factor('a', '2026-11-20')], { edits: [{ id: 'a', ...added }] }],
  ['the factor of all teams stays', [factor('a', '2026-10-01', null, { idphongban: '' })], { adds: [added] }],
  [
    'what is closed or switched off stays',
    [factor('a', '2026-01-01', '2026-09-30'), factor('b', '2026-10-01', null, { active: 0 })],
    { adds: [added] },
  ],
  ['a period that only ends later is cut', [factor('a', '2026-10-01', '2026-12-31')], { closes: ['a'], adds: [added] }],
  [
    'a later one that is planned already begins on its day',
    [factor('a', '2026-10-01', '2026-12-31'), factor('b', '2027-01-01')],
    { closes: ['a'], adds: [{ ...change, until: '2026-12-31' }] },
  ],
])('a new factor from 20 November: %s', (_, all, expected) => {
  // The empty lists come first, so a case names only what it expects and any further write in the
  // plan fails it.
  expect(planFactors(all, [change], '2026-11-20')).toEqual({ edits: [], closes: [], adds: [], ...expected })
})

test('shown is the newest that has not ended, the own one first', () => {
  const all = [
    factor('general', '2026-12-01', null, { idphongban: '' }),
    factor('old', '2026-01-01', '2026-09-30'),
    factor('now', '2026-10-01', '2026-12-31'),
    factor('next', '2027-01-01'),
  ]
  // "old" ended before the day and drops out; "next" beats "now" because it begins later, though
  // "now" is still valid.
  const shown = shownFactors(all, '2026-11-20')
  // K has no factor of its own and gets the one stored under the empty team.
  expect([shown('chen', 'J')?.id, shown('chen', 'K')?.id, shown('day', 'J')]).toEqual(['next', 'general', undefined])
  expect(all.map((one) => factorState(one, '2026-11-20'))).toEqual(['planned', 'closed', 'valid', 'planned'])
})

test('a factor that is switched off gives its days back to the one before', () => {
  const all = [
    factor('older', '2026-01-01', '2026-09-30'),
    factor('before', '2026-10-01', '2062-12-23'),
    factor('other kind', '2026-10-01', '2062-12-23', { loai_mu: 'day' }),
    factor('slip', '2062-12-24'),
  ]
  // 2062-12-24 less one day is 2062-12-23; "other kind" ends then too, but its kind differs.
  expect(factorBefore(all, all[3]!)?.id).toBe('before')
  expect(factorBefore(all, all[0]!)).toBeUndefined()
})
