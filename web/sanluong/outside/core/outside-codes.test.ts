/*
 * Checks what stops a garden from being saved, and how typed codes and pasted lots are read. Rows
 * of the table are merged over one valid draft and give the start of the expected message; several
 * rows have two faults, which pins the order of the checks.
 */
import { expect, test } from 'vitest'
import type { Lot } from '#records/lots'
import { furtherCodes, gardenProblem, pastedLots, type GardenDraft, type RegisteredGarden } from './outside-codes'

const garden = (ma: string, lo: string[], active?: boolean) => ({ ma, lo, active }) as RegisteredGarden
/**
 * OLD is stopped, so its lot L2 is free and the draft below may have it.
 */
const register = [garden('VĐ4', ['L1']), garden('OLD', ['L2'], false), garden('TLL', ['L3'])]
/**
 * A lot's name is its code without the first letter, so L1 shows as 1 in messages.
 */
const lot = (idvc_danhmuc_lo: string, chung_chi?: Lot['chung_chi'], ten_lo = idvc_danhmuc_lo.slice(1)) => ({
  idvc_danhmuc_lo,
  ten_lo,
  chung_chi,
})
const good: GardenDraft = {
  isNew: true,
  ma: 'NB2',
  ten: 'Vườn',
  idphongban: 'J',
  idbophan: 'J.1',
  chungChi: '100P',
  lots: [lot('L2', 'PEFC')],
}

test.each<[string, Partial<GardenDraft>]>([
  ['', {}],
  ['', { ma: 'VĐ4', isNew: false, lots: [lot('L1', 'PEFC')] }],
  ['Mã vườn: 1–8', { ma: 'A-1', ten: '' }],
  ['Mã VĐ4 đã có', { ma: 'VD4', ten: '' }],
  ['Mã 100P không dùng được', { ma: '100P' }],
  ['Mã 12 không dùng được', { ma: '12' }],
  ['Nhập tên', { ten: '', idphongban: '' }],
  ['Chọn đội', { idphongban: '', idbophan: '' }],
  ['Anh/chị chỉ được', { idphongban: 'K', idbophan: '' }],
  ['Chọn điểm', { idbophan: '', lots: [] }],
  ['Tick ít nhất', { lots: [] }],
  ['Lô đang thuộc vườn khác: 1 → VĐ4, 3 → TLL. Bỏ', { lots: [lot('L1'), lot('L2'), lot('L3')] }],
  ['', { ma: 'OLD', isNew: false, active: false, lots: [lot('L1', 'PEFC')] }],
  [
    'Vườn khai 100P nhưng 2 lô trong danh mục lô là CS (5, 6)',
    { lots: [lot('L2', 'PEFC'), lot('L5', 'CS'), lot('L6')] },
  ],
  ['', { lots: [lot('L5', 'CS')], chungChi: 'CS' }],
])('%s', (problem, change) => {
  const found = gardenProblem({ ...good, ...change }, register, (team) => team === 'J')
  // An empty expectation has length 0, which becomes undefined and compares the whole message: no
  // problem may be found.
  expect(found.slice(0, problem.length || undefined)).toBe(problem)
})

test('typed codes and pasted lots', () => {
  expect(furtherCodes(' tll, vđ4;VĐ4\nx ', 'TLL')).toEqual(['VĐ4', 'X'])
  const lots = [lot('A12.1', 'CS'), lot('A12.2', 'CS'), lot('B12.2', 'CS')]
  // Two lots are named 12.2; a12.1 finds by code the lot already found by name.
  expect(pastedLots('Lô 12.1; LÔ12.2\n\t9, a12.1', lots)).toEqual({
    found: new Set(['A12.1', 'A12.2', 'B12.2']),
    missing: ['9'],
    double: ['12.2 (2 lô)'],
  })
})
