import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'

test('a lot declares the gardens of the trucks that its tanks hold by now, until it leaves', async () => {
  const lot = {
    code: '1',
    totalBales: 9,
    productionDate: '2026-12-02',
    coc: 'PEFC',
    declaredSource: { plotCodes: ['A'] },
  }
  const fill = (date: string, plotCodes: string[]) => ({ date, plotCodes })
  const { documents, settled } = await withBackend({
    'eudrBlending/tank': { plotCodes: ['A'], coc: 'PEFC' },
    'eudrBlending/bin': { materialType: 'coagulum', fills: [fill('2026-12-01', ['A'])], coc: 'PEFC' },
    'eudrBlending/exchanged': { plotCodes: ['A'], coc: 'PEFC', allocations: [{ deliveryId: 't', plotCodes: ['A'] }] },
    'harvestData/bought': { source: 'WEX_PURCHASE', muNuoc: 9 },
    'eudrFinishedLots/bought': { ...lot, blendingRefs: ['exchanged'] },
    'eudrFinishedLots/here': { ...lot, blendingRefs: ['tank'] },
    'eudrFinishedLots/left': { ...lot, blendingRefs: ['tank'] },
    'eudrFinishedLots/scrap': { ...lot, blendingRefs: ['bin'] },
    'eudrContainers/c': {
      containerCode: 'C',
      lotIds: ['left'],
      lotEntries: [{ lotId: 'left', bales: 9 }],
      status: 'shipped',
    },
  })
  documents.update('eudrBlending/tank', { plotCodes: ['B'], coc: 'CS' })
  documents.update('eudrBlending/exchanged', { plotCodes: [], coc: null, allocations: [{ deliveryId: 'bought' }] })
  documents.update('eudrBlending/bin', { fills: [fill('2026-12-01', ['A', 'B']), fill('2026-12-03', ['C'])] })
  await settled()
  const says = (id: string) => {
    const { coc, declaredSource } = documents.get<{ coc: string; declaredSource: object }>(`eudrFinishedLots/${id}`)!
    return [coc, declaredSource]
  }
  expect(says('bought')).toEqual([null, { plotCodes: [] }])
  expect(says('here')).toEqual(['CS', { plotCodes: ['A', 'B'] }])
  expect(says('left')).toEqual(['PEFC', { plotCodes: ['A'] }])
  expect(says('scrap')).toEqual(['PEFC', { plotCodes: ['A', 'B'] }])
})
