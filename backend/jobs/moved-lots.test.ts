/*
 * Moves a lot from team VA1 to SV2 in a backend that holds two farming plans for it, and checks
 * that this year's plan takes the new department and team while last year's keeps the old ones.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FARMING_PLANS } from '#records/farming-calendar'
import { COL } from '#records/garden'
import { today } from '#utils/dates'

test('a lot that goes to another team takes its farming year along, not those of before', async () => {
  const year = Number(today().slice(0, 4))
  const va = { idphongban: 'VA', idbophan: 'VA1' }
  const sv = { idphongban: 'SV', idbophan: 'SV2' }
  const plan = (nam: number) => ({ nam, loCode: 'VA1.12014', loKey: 'VA1.12014', ...va, vc: 'KD', viec: [] })
  const { documents, settled } = await withBackend({
    [`${COL.lo}/VA1.12014`]: { idvc_danhmuc_lo: 'VA1.12014', ...va },
    [`${FARMING_PLANS}/now`]: plan(year),
    [`${FARMING_PLANS}/before`]: plan(year - 1),
  })
  documents.update(`${COL.lo}/VA1.12014`, sv)
  // The plans change in a follow-up of the write, so they are read after it has ended.
  await settled()
  expect(documents.get(`${FARMING_PLANS}/now`)).toMatchObject(sv)
  expect(documents.get(`${FARMING_PLANS}/before`)).toMatchObject(va)
})
