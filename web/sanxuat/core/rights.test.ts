/*
 * Checks `allows` and its helpers with plain rights objects and no mocks. The table feeds it one
 * row at a time, mixing action words with letters, and fixes the order in which a stage, its tab
 * and the fallback tab are asked. The later tests cover flag texts, presets and the list of
 * administrators.
 */
import { expect, test } from 'vitest'
import { allows, flagsOf, listedIdentifiers, isListed, mayChange, presetTabs } from './rights'

const view = { v: 1, c: 0, e: 0, d: 0 } as const
const closed = { v: 0, c: 0, e: 0, d: 0 } as const
const edit = { ...view, e: 1 } as const

test.each([
  ['without an entry: watches every tab', undefined, 'mes', 'view', undefined, true],
  ['without an entry: enters nothing', undefined, 'mes', 'edit', undefined, false],
  ['without an entry: no administration', undefined, 'quantri', 'v', undefined, false],
  ['the stage goes before the tab', { tabs: { mes: edit }, stages: { say: view } }, 'mes', 'edit', 'say', false],
  [
    'a stage without an entry follows the tab',
    { tabs: { mes: edit }, stages: { say: view } },
    'mes',
    'e',
    'canmu',
    true,
  ],
  ['other tabs have no stages', { tabs: { donggoi: edit }, stages: { say: view } }, 'donggoi', 'edit', 'say', true],
  ['an older entry: the workbook follows processing', { tabs: { mes: edit } }, 'lytam', 'edit', 'xe', true],
  ['a closed workbook stays closed', { tabs: { mes: edit, lytam: closed } }, 'lytam', 'view', undefined, false],
  ['no entry for the tab', { tabs: { mes: edit } }, 'kcs', 'view', undefined, false],
  [
    'the laboratory keeps its book of the centrifuge',
    { role: 'kiemnghiem', tabs: { mes: view } },
    'lytam',
    'c',
    'ptn',
    true,
  ],
  ['and only looks at the others', { role: 'kiemnghiem', tabs: { mes: view } }, 'lytam', 'c', 'tc', false],
  ['unknown words allow nothing', { tabs: { mes: edit } }, 'constructor', 'toString', undefined, false],
])('%s', (_, rights, tab, action, stage, answer) => {
  // A found entry decides even when it refuses: `say` has e 0, so the tab's e of 1 is not reached,
  // while `canmu` has no entry and gets it. The laboratory's right to `ptn` comes from its
  // preset's books.
  expect(allows(rights, tab, action, stage)).toBe(answer)
})

test('flag texts and presets', () => {
  expect(flagsOf('cev')).toEqual({ v: 1, c: 1, e: 1, d: 0 })
  expect(flagsOf('R')).toEqual(view)
  expect(flagsOf('CRUD')).toEqual({ v: 1, c: 1, e: 1, d: 1 })
  // Unknown letters are skipped, so not even v is set.
  expect(flagsOf('xyz')).toEqual(closed)
  const all = presetTabs('quandoc')!
  expect([all.quantri, all.quanlyca?.d, all.mes?.c]).toEqual([undefined, 1, 1])
  expect(presetTabs('toString')).toBeUndefined()
})

test('who only watches, and who is listed as an administrator', () => {
  expect(mayChange()).toBe(false)
  expect(mayChange({ tabs: { mes: view }, stages: { say: edit } })).toBe(true)
  expect(mayChange({ tabs: { mes: view } })).toBe(false)
  // Both sides are trimmed and lowercased, and blanks drop out.
  expect(isListed(listedIdentifiers([' Truc.Nguyen ', '', null]), { id: 'a7', username: 'truc.nguyen' })).toBe(true)
  // A bare string is no array and gives an empty list, so even the same id does not match.
  expect(isListed(listedIdentifiers('a7'), { id: 'a7' })).toBe(false)
})
