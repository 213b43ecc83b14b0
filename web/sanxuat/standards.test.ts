/*
 * Holds the checks of entered values to the limits of each product's standard, with and without
 * changes by administrators. The changed limits sit in one variable of the module under test, so a
 * test that applies some affects each later check until they are replaced; the clearing after each
 * test keeps the tests independent. The backend test follows the same path as an open page: a
 * stored change arrives through the listener and then shows in `getForProduct`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import { followOverrides, TCCSSpecs, TCCSValidator } from './standards'

afterEach(() => TCCSSpecs.applyOverrides({}))

/**
 * They can be taken off the object because none of them uses `this`.
 */
const { validateParam, validateStage, validateBatch, validateAcidConcentration, validateMuongPH } = TCCSValidator

test('an override changes single bounds of its own standard', () => {
  const drying = (product: string) => TCCSSpecs.getForProduct(product).say?.paramNhietDoSay
  const usual = drying('SVR3L')
  // The same change goes under two stages: it must hold in canmu, while taodong, which this
  // product's table lacks, must not come into being.
  const rolling = { paramKheCan1: { max: 9 }, paramMoi: { min: 1 } }
  TCCSSpecs.applyOverrides({
    102: { specs: { say: { paramNhietDoSay: { max: 110 } }, canmu: rolling, taodong: rolling } },
  })
  // The override names only `max`, so the unit still has to come from the table.
  expect(drying('SVR20*')).toEqual({ max: 110, unit: '°C' })
  expect(TCCSSpecs.getForProduct('SVR10').canmu).toMatchObject({
    paramKheCan1: { min: 4, max: 9 },
    paramMoi: { min: 1 },
  })
  expect(TCCSSpecs.getForProduct('SVR10').taodong).toBeUndefined()
  // `toBe` compares identity: a standard without overrides gives the very same limits as before.
  expect(drying('SVR3L')).toBe(usual)
  // The merge must not write into the shared table, which keeps its 6 while `getForProduct` gives
  // 9.
  expect(TCCSSpecs.SPECS_102.canmu!.paramKheCan1!.max).toBe(6)
})

test('a limit that an administrator changes holds on the pages that are open', async () => {
  const { documents } = await withBackend()
  const redraw = vi.fn()
  const stop = followOverrides(redraw)
  // The first call shows that the listener is at work before the change is committed.
  await vi.waitFor(() => expect(redraw).toHaveBeenCalled())
  documents.commit([{ set: `${TCCS_OVERRIDES}/101`, data: { specs: { say: { paramNhietDoSay: { max: 118 } } } } }])
  await vi.waitFor(() => expect(TCCSSpecs.getForProduct('SVR3L').say?.paramNhietDoSay?.max).toBe(118))
  stop()
})

test('values on a bound and what is no number pass; a decimal comma is read', () => {
  const limit = { min: 5.2, max: 5.6 }
  const passes = [5.2, 5.6, '5,6', 'abc', '', null].map((value) => validateParam('paramPH', value, limit).ok)
  expect(passes).toEqual([true, true, true, true, true, true])
  expect(validateParam('paramPH', '5,7', limit)).toEqual({ ok: false, message: 'pH: 5.7 (chuẩn: 5.2 - 5.6)' })
})

test('a dose is compared for each tonne of dry rubber, and only when that is known', () => {
  // 10,000 kg at 30% are 3 tonnes of dry rubber, so 3.6 kg counts as 1.2 kg/t and 6 kg as 2 kg/t.
  const weights = { paramKLHoThucTe: 10_000, paramDRCTruoc: 30 }
  const warnings = (params: object) =>
    validateStage('xulymu', { ...params }, 'SVR3L').warnings.map(({ paramId }) => paramId)
  expect(warnings({ ...weights, paramNa2S2O5: 3.6 })).toEqual([])
  expect(warnings({ ...weights, paramNa2S2O5: 6, _note: 1, channels: [] })).toEqual(['paramNa2S2O5'])
  expect(warnings({ paramNa2S2O5: 6 })).toEqual([])

  const say = { params: { paramNhietDoSay: 140 } }
  const techParams = { paramKheCan1: 9 }
  const batch = { product: 'SVR3L', stageData: { say }, processStage: 'canmu', techParams }
  expect(validateBatch(batch).totalWarnings).toBe(2)
  // The stored entry of say takes precedence over `techParams`, so the 9 is no longer checked.
  expect(validateBatch({ ...batch, processStage: 'say' }).totalWarnings).toBe(1)
})

test('acid and the pH of troughs by product', () => {
  const acid = (type: string, value: number | null) => validateAcidConcentration(type, value, 'SVR3L')
  expect(acid('acetic', 3).message).toBe('Acetic (CH₃COOH): 3% ≤ 3% ✓')
  expect(acid('acetic', 3.5)).toMatchObject({ ok: false, message: 'Acetic (CH₃COOH): 3.5% > 3% VƯỢT CHUẨN' })
  expect(acid('formic', null).message).toBe('Formic (HCOOH): ≤ 2% theo TCCS 101:2025')
  expect(acid('sulfuric', 9)).toMatchObject({ ok: true, maxVal: null, acidName: 'sulfuric' })
  expect(validateAcidConcentration('acetic', 9, 'SVR10')).toMatchObject({ ok: true, maxVal: null, acidName: '' })

  // One row for each pH, one column for each product.
  const within = (ph: number) => ['SVRL', 'SVRCV60', 'SVR10'].map((product) => validateMuongPH(ph, product).ok)
  expect([within(5), within(5.4), within(5.8)]).toEqual([
    [false, true, false],
    [false, true, true],
    [true, false, false],
  ])
  expect(TCCSValidator.getPHSpecText('SVRCV60')).toBe('5.0 - 5.6')
  expect([TCCSValidator.getDryTempHint('SVR20*', 'DO'), TCCSSpecs.getName('SVR20*')]).toEqual([
    'TCCS 101: ≤ 120°C (DO)',
    'TCCS 102:2015',
  ])
})
