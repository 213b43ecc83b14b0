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
  documents.update('eudrFinishedLots/b', { deletedAt: 'now' })
  expect(state()).toBe('taodong_done 2000')
})

test('the input of a batch follows its blending tank, unless somebody typed another one', async () => {
  const { documents } = await withBackend({
    'eudrBlending/t': { totalWeight: 16_693 },
    'productionBatches/a': { sourceTankId: 't', inputWeight: 16_693 },
    'productionBatches/b': { sourceTankId: 't', inputWeight: 9000 },
  })
  documents.update('eudrBlending/t', { totalWeight: 9795.9 })
  const input = (id: string) => documents.get<{ inputWeight: number }>(`productionBatches/${id}`)!.inputWeight
  expect([input('a'), input('b')]).toEqual([9795.9, 9000])
})
