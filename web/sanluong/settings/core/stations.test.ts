/*
 * Covers the accounts of the stations and the wording of their change logs. The account tests go
 * from user names to ids, then from a permission document through `readPermissions` to the list
 * `ownPermissions` would store. The log tests pass single entries to `stationRow` and
 * `purchaseRow` and compare only the `change` text.
 */
import { expect, test } from 'vitest'
import {
  isGoodPassword,
  ownPermissions,
  purchaseAccountId,
  readPermissions,
  stationAccountId,
} from './station-accounts'
import { purchaseRow, stationRow } from './station-log'

test('user names become document ids, and some of them the same one', () => {
  // A run of separators becomes one underscore, so " # " counts no more than a single blank.
  expect(['can 1', 'can/1', 'can # 1'].map(stationAccountId)).toEqual(['can_1', 'can_1', 'can_1'])
  // "__" stays as it is: the pattern needs two underscores at each end, four in all.
  expect(['__x__', 'tm.can1', '__'].map(purchaseAccountId)).toEqual(['u_x', 'tm.can1', '__'])
  expect(['abcdefgh', '12345678', 'abc123', 'abcd1234'].map(isGoodPassword)).toEqual([false, false, false, true])
})

test('a purchase account keeps a list only where it differs from its role', () => {
  const groups = [{ key: 'g', label: 'G', permissions: ['a', 'b', 'c'].map((key) => ({ key, label: key })) }]
  const known = readPermissions({ nhom: JSON.stringify(groups), preset: '{"tm_weigher":["a","b"]}' })
  // Ticked in another order than the preset, yet the same set, so the role decides.
  expect(ownPermissions('tm_weigher', new Set(['b', 'a']), known)).toBeUndefined()
  expect(ownPermissions('tm_weigher', new Set(['a', 'b', 'c']), known)).toEqual(['a', 'b', 'c'])
  // A role without a preset counts as having no keys, which equals nothing ticked.
  expect(ownPermissions('tm_guard', new Set(), known)).toBeUndefined()
  expect(ownPermissions('tm_deputy', new Set(['a']), known)).toBeUndefined()
  expect(readPermissions({ nhom: '[', preset: '{}' })).toBeUndefined()
})

const ngay = '2026-11-20'
test.each([
  ['first TSC', { fieldName: 'nuoc_tsc', oldValue: '0', newValue: '31' }, undefined],
  ['later TSC', { fieldName: 'nuoc_tsc', oldValue: '30', newValue: '31' }, 'TSC mủ nước: 30 → 31'],
  ['emptied field', { fieldName: 'x', oldValue: 0, newValue: '' }, 'x: 0 → (trống)'],
  ['deleted', { fieldName: 'DELETE', oldValue: '{"nuoc":12.5,"day":1}' }, 'N:12.5 C:0 Đ:0 D:1'],
  ['damaged', { fieldName: 'DELETE', oldValue: '{"nuoc' }, '(đã xóa)'],
])('log of a weighing station: %s', (_, entry, change) => {
  // `?.` turns the null of a skipped entry into the undefined that the first case expects.
  expect(stationRow({ ngay, ...entry })?.change).toBe(change)
})

test.each([
  [
    'deleted',
    { fieldName: 'DELETE_SLIP', oldValue: '{"netWeight":412,"kg":0}', lyDo: 'Trùng' },
    'Phiếu cân · KL tịnh 412 — Trùng',
  ],
  ['damaged', { fieldName: 'DELETE', oldValue: 'null' }, '(đã xóa)'],
  ['changed', { fieldName: 'kg', oldValue: '', newValue: '5' }, 'Phiếu cân · Khối lượng: (trống) → 5'],
])('log of a purchase station: %s', (_, entry, change) => {
  expect(purchaseRow({ ngay, bang: 'weighings', ...entry }).change).toBe(change)
})
