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
