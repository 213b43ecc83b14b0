import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import type { SvrSample } from '#records/laboratory-samples'
import { lotOfSample } from './known-by'

test('a sample was taken from one lot, not from one that is called alike', () => {
  const lot = (id: string, more: Partial<FinishedLot> = {}): FinishedLot => ({
    id,
    factory: 'A1',
    product: 'SVR3L',
    materialSource: 'own',
    batchNM: '7',
    productionDate: '2026-12-24',
    ...more,
  })
  const sample = { factory: 'A1', grade: 'SVR 3L', materialSource: 'own', batchNM: '7', sampleDate: '2026-12-24' }
  const [own, bought] = [lot('own'), lot('bought', { materialSource: 'others', origin: 'external' })]
  const run = lot('run', { ...bought, id: 'run', isRange: true, fromBatchNM: '6', toBatchNM: '9' })
  const ofMaker = { ...sample, materialSource: 'others', sampleDate: '2026-12-02' } // it came on another day than it was made
  const unsourced = lot('unsourced', { materialSource: '' })
  const regraded = lot('regraded', { product: 'SVR10', sampledAs: ['SVR3L'] })
  const other = lot('other', { product: 'SVR10' })
  const older = { ...other, productionDate: '2026-11-02' }
  const cases: [why: string, sample: object, lots: FinishedLot[], id: string | undefined, samples?: object[]][] = [
    ['its source', sample, [bought, unsourced, own], 'own'],
    ['its day was corrected', sample, [bought, { ...own, productionDate: '2026-12-23' }], 'own'],
    ['packed after the sample', { ...sample, prepDate: '2026-12-23' }, [own], undefined],
    ['bought in', ofMaker, [run], 'run'],
    ['one of two', ofMaker, [run, { ...bought, productionDate: '2026-12-12' }], undefined],
    ['an older book without sources', sample, [bought, unsourced], 'unsourced'],
    ['which has its own sample', sample, [unsourced], undefined, [{ ...sample, materialSource: '' }]],
    ['regraded by the factory', sample, [other, regraded], 'regraded'],
    ['regraded by the laboratory', { ...sample, grade: 'SVR 10', testedAs: ['SVR 3L'] }, [older, own], 'own'],
    ['regraded before anybody kept it', sample, [other], 'other'],
    [
      'one of two with one name by now',
      sample,
      [lot('before', { sampledAs: ['SVR10'] }), own],
      'own',
      [{ ...sample, grade: 'SVR 10' }],
    ],
    ['another one, tested itself', sample, [other], undefined, [{ ...sample, grade: 'SVR 10' }]],
  ]
  for (const [why, one, lots, id, samples = []] of cases)
    expect(lotOfSample(one, lots, samples as SvrSample[])?.id, why).toBe(id)
})
