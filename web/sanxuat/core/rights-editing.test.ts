/*
 * Checks that a tick keeps view in step with the other rights, and that storing drops entries
 * which grant nothing unless their absence would mean something else.
 */
import { expect, test } from 'vitest'
import type { FactoryRights } from '#records/factory-rights'
import { withoutEmptyRights, withTick, withFactory } from './rights-editing'

const none = { v: 0, c: 0, e: 0, d: 0 } as const
const see = { ...none, v: 1 } as const
const work = { v: 1, c: 1, e: 1, d: 0 } as const

test.each([
  ['edit brings view', {}, 'e', true, { ...see, e: 1 }],
  ['without view nothing is left', { tabs: { kho: work } }, 'v', false, none],
  ['view stays without the others', { tabs: { kho: { ...see, e: 1 } } }, 'e', false, see],
] as const)('%s', (_, before, flag, on, kho) => {
  expect(withTick(before as FactoryRights, 'tabs', 'kho', flag, on)).toEqual({ role: 'custom', tabs: { kho } })
})

test('empty entries go, but one of a tab that follows another refuses it', () => {
  const stored = withoutEmptyRights({
    factories: ['A2'],
    tabs: { mes: work, kho: none, lytam: none },
    stages: { say: none, xe: see },
  })
  // `lytam` stays although its flags are all 0, since without an entry it would follow another
  // tab; `kho` and `say` go.
  expect(stored).toEqual({ factories: ['A2'], tabs: { mes: work, lytam: none }, stages: { xe: see } })
  // Adding A3 a second time makes no duplicate.
  expect(withFactory(withFactory({ factories: ['A3', 'A1'] }, 'A3', true), 'A1', false).factories).toEqual(['A3'])
})
