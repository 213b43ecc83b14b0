/*
 * Checks that changes to lots and blending tanks carry over into the batches that depend on them.
 * Each test fills a backend of its own, writes to the source documents and reads the batch at
 * once. Nothing is awaited in between, so the batch has to be up to date when `update` or `commit`
 * returns.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'

test('a batch is finished once its tank is closed and its bales are in lots; its output follows them', async () => {
  const { documents } = await withBackend({
    'productionBatches/ho-1.2': {
      product: 'SVR 10',
      status: 'taodong_done',
      outputWeight: 0,
      soBanhByCa: { '2026-03-02|SX-1': 100 },
    },
  })
  // At 33.33 a bale, 60 bales weigh 1999.8, expected as 2000, and all 100 weigh 3333.
  const lot = (bales: number, more = {}) => ({
    hoBanh: { 'ho-1.2': bales },
    grade: 'SVR 10',
    baleWeight: 33.33,
    ...more,
  })
  const state = () => {
    const { status, outputWeight } = documents.get<any>('productionBatches/ho-1.2')
    return `${status} ${outputWeight}`
  }
  documents.commit([{ set: 'eudrFinishedLots/a', data: lot(60) }])
  expect(state()).toBe('taodong_done 2000')
  documents.update('productionBatches/ho-1.2', { hoChot: true })
  documents.commit([{ set: 'eudrFinishedLots/b', data: lot(40) }])
  expect(state()).toBe('completed 3333')
  // A lot marked as deleted no longer counts: its 40 bales are missing again, so the batch reopens
  // although its tank stays closed.
  documents.update('eudrFinishedLots/b', { deletedAt: 'now' })
  expect(state()).toBe('taodong_done 2000')
})

test('the input of a batch follows its blending tank, unless somebody typed another one', async () => {
  const { documents } = await withBackend({
    'eudrBlending/t': { totalWeight: 16_693 },
    'productionBatches/a': { sourceTankId: 't', inputWeight: 16_693 },
    'productionBatches/b': { sourceTankId: 't', inputWeight: 9000 },
  })
  // Batch b had 9000 when its tank held 16,693, so its input counts as typed and stays.
  documents.update('eudrBlending/t', { totalWeight: 9795.9 })
  const input = (id: string) => documents.get<{ inputWeight: number }>(`productionBatches/${id}`)!.inputWeight
  expect([input('a'), input('b')]).toEqual([9795.9, 9000])
})

test('weights that a batch took from its tank follow a corrected truck into the troughs; what was measured stays', async () => {
  const trough = (muong: number, klTuoi: number, klKho: number) => ({ muong, klTuoi, klKho, ph: 5 })
  // The figures fit together for 8000: with 2000 of water 10,000, less 100 and shared by two
  // troughs 4950, of which 24% is 1188.
  const stages = (paramKLHoThucTe: number) => ({
    xulymu: { params: { paramKLHoThucTe, paramNuocPhaLoang: 2000, paramDRCSau: 24, paramKLSauPhaLoang: 10_000 } },
    taodong: {
      params: {
        paramKLPhaLoang_TD: 10_000,
        paramKLBotDayHo: 100,
        paramKLMoiMuong: 4950,
        channels: [trough(1, 4950, 1188), trough(2, 4950, 1188)],
      },
    },
  })
  const { documents } = await withBackend({
    'eudrBlending/t': { totalWeight: 8000.4 },
    'productionBatches/a': { sourceTankId: 't', inputWeight: 8000.4, stageData: stages(8000) },
    'productionBatches/b': { sourceTankId: 't', inputWeight: 8000.4, stageData: stages(7950) },
  })
  // Now 7000 and 2000 give 9000, dry 2160; each trough gets (9000 − 100) / 2 = 4450, dry 1068.
  documents.update('eudrBlending/t', { totalWeight: 7000.4 })
  const { xulymu, taodong } = documents.get<any>('productionBatches/a').stageData
  expect(xulymu.params).toMatchObject({ paramKLHoThucTe: 7000, paramKLSauPhaLoang: 9000, paramQuyKhoSauPL: 2160 })
  expect(taodong.params).toMatchObject({
    paramKLPhaLoang_TD: 9000,
    paramKLMoiMuong: 4450,
    channels: [trough(1, 4450, 1068), trough(2, 4450, 1068)],
  })
  // Its 7950 is not the tank's rounded 8000, so the stages stay while the input weight still
  // follows.
  expect(documents.get<any>('productionBatches/b')).toMatchObject({ inputWeight: 7000.4, stageData: stages(7950) })
})
