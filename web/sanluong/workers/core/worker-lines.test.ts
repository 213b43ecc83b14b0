/*
 * Checks which of a weighing's two panels its rubber is counted for, and how much dry rubber is
 * expected. Each case lays a few fields over the same weighing.
 */
import { expect, test } from 'vitest'
import type { Weighing } from '#records/weighings'
import { expectedLine } from './worker-lines'
import { fieldRules } from '#sanluong/yield/core/yield-factors'

const rules = fieldRules([{ loai_mu: 'chen', heso_drc: 52 } as never], 0.9)
const place = (panel: string) => ({ lo: panel && 'L1', phien: panel && 'A' })
/**
 * Two panels: the day's own, B on L2, and under `_tap` the one of session A on L1.
 */
const onTwo = {
  idvc_phancao: 'L2_B1',
  idphiencao: 'B',
  idvc_danhmuc_lo: 'L2',
  idvc_phancao_tap: 'L1_A1',
  idphiencao_tap: 'A',
}

// The `_tap` panel wins only for cup lump alone, not tapped the same day. 10 at 52 % gives 5.2.
test.each<[string, Partial<Weighing>, [pc: string, lo: string, phien: string, qk: number]]>([
  ['cup lump alone: the panel of its session', { chen: 10 }, ['L1_A1', 'L1', 'A', 5.2]],
  ['tapped the same day', { chen: '10', mu_tap_trong_ngay: 1 }, ['L2_B1', 'L2', 'B', 5.2]],
  ['with field latex, whose TSC is not measured', { chen: 10, nuoc: 80 }, ['L2_B1', 'L2', 'B', 5.2]],
  ['with scrap, which has no factor', { chen: 10, day: 2 }, ['L2_B1', 'L2', 'B', 5.2]],
  ['no panel of another session', { chen: 10, idvc_phancao_tap: '' }, ['L2_B1', 'L2', 'B', 5.2]],
  ['field latex', { nuoc: '80,5', nuoc_tsc: 30.05 }, ['L2_B1', 'L2', 'B', 21.77]],
])('a weighing’s panel and expected rubber: %s', (_, weighing, expected) => {
  // 30.05 × 0.9 is 27.045: `drc` shows 27.05, but 80.5 at the unrounded rate gives 21.77.
  const { pc, lo, phien, qk, drc } = expectedLine({ ngay: '2026-10-01', ...onTwo, ...weighing }, rules, place)
  expect([pc, lo, phien, Math.round(qk * 100) / 100]).toEqual(expected)
  expect(drc).toEqual({ nuoc: weighing.nuoc_tsc ? 27.05 : 0, chen: 52, dong: 0, day: 0 })
})
