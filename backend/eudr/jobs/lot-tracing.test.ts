/*
 * Follows the tracing counts of a few lots: how many of their sources name gardens (inside) and
 * how many do not (outside). Pages write lots with setDoc and updateDoc, while tanks and batches
 * change through the backend. The counts are read right after each write, without waiting for
 * gathered jobs. The steps build on each other, so their order matters: later ones use the tanks
 * as earlier ones left them.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc, setDoc, updateDoc } from '#utils/db'

test('a lot counts its tanks without gardens, whatever a page says, and again when these are found', async () => {
  const { documents } = await withBackend({
    'eudrBlending/known': { plotCodes: ['VA1.12014'] },
    'eudrBlending/blank': { plotCodes: [] },
  })
  const lot = { factory: 'A1', batchNM: '7', code: '7', year: 2026, blendingRefs: ['known', 'blank'] }
  // The page claims that both tanks are inside. The count has to replace that, since the tank
  // blank names no garden.
  await setDoc(doc(db, 'eudrFinishedLots/l'), {
    ...lot,
    declaredSource: { plotCodes: ['VA1.12014'] },
    tracing: { outside: 0, inside: 2 },
  })
  const tracing = () => documents.get('eudrFinishedLots/l')!.tracing
  expect(tracing()).toEqual({ outside: 1, inside: 1 })
  // A latex store has no blendingRefs: its tanks are the feedingId of its daily fills, and they
  // count even with 0 kg.
  const dailyFills = ['known', 'blank'].map((feedingId) => ({ date: '2026-12-01', feedingId, kg: 0 }))
  await setDoc(doc(db, 'eudrFinishedLots/latex'), {
    latexStorage: true,
    dailyFills,
    declaredSource: { plotCodes: ['VA1.12014'] },
  })
  expect(documents.get('eudrFinishedLots/latex')!.tracing).toEqual({ outside: 1, inside: 1 })
  // One change of a tank has to reach both lots, though they refer to it in different fields.
  documents.update('eudrBlending/blank', { plotCodes: ['VA1.12015'] })
  expect(tracing()).toEqual({ outside: 0, inside: 2 })
  expect(documents.get('eudrFinishedLots/latex')!.tracing).toEqual({ outside: 0, inside: 2 })
  const trucks = (deliveryId: string) => [
    { deliveryId: 'own', plotCodes: ['VA1.12015'] },
    { deliveryId, plotCodes: [] },
  ]
  documents.set('harvestData/bought', { source: 'WEX_PURCHASE' })
  // The tank still lists VA1.12015, but a bought truck, or the key of a day's small purchases,
  // puts it outside. A truck without any record does not, so the second update brings the lot back
  // to 0 and 2.
  for (const stranger of ['bought', 'TDIEN|2026-12-01|A01']) {
    documents.update('eudrBlending/blank', { allocations: trucks(stranger) })
    expect(tracing(), 'bought latex beside the company’s').toEqual({ outside: 1, inside: 1 })
    documents.update('eudrBlending/blank', { allocations: trucks('other') })
    expect(tracing()).toEqual({ outside: 0, inside: 2 })
  }
  documents.set('eudrFinishedLots/older', { factory: 'A1', totalBales: 100, totalWeight: 3500, baleWeight: 35 })
  const prev = { totalBales: 100, totalWeight: 3500 }
  // One bale of 35 kg is added to 100: 3535 kg. prev holds no declared gardens, so the older bales
  // count as one more source outside.
  const filled = { blendingRefs: ['known'], totalBales: 101, totalWeight: 3535, topUps: [{ addBales: 1, prev }] }
  await updateDoc(doc(db, 'eudrFinishedLots/older'), { ...filled, declaredSource: { plotCodes: ['VA1.12014'] } })
  expect(documents.get('eudrFinishedLots/older')!.tracing, 'what was inside before').toEqual({ outside: 1, inside: 1 })
  const declaredSource = { plotCodes: ['VA1.12014'] }
  documents.set('eudrFinishedLots/told', { factory: 'A1', totalBales: 100, totalWeight: 3500, declaredSource })
  // Here prev does carry the gardens declared before the top-up, so the older bales add nothing
  // outside.
  const topUps = [{ addBales: 1, prev: { ...prev, declaredSource } }]
  await updateDoc(doc(db, 'eudrFinishedLots/told'), { ...filled, topUps })
  expect(documents.get('eudrFinishedLots/told')!.tracing, 'its gardens were declared').toEqual({
    outside: 0,
    inside: 1,
  })
  // This batch names an accumulation but no tank, so its froth cannot be followed to gardens.
  documents.set('productionBatches/froth', { factory: 'A1', batchNo: 'BDH', sourceCoagAccumId: 'A1_muNuoc' })
  await updateDoc(doc(db, 'eudrFinishedLots/told'), { hoBanh: { froth: 1 } })
  expect(documents.get('eudrFinishedLots/told')!.tracing, 'froth of any tank').toEqual({ outside: 1, inside: 1 })
  documents.set('productionBatches/batch', { factory: 'A1', batchNo: 'H9' })
  // The new hoBanh replaces the froth, so the one outside is now the batch without a tank.
  await updateDoc(doc(db, 'eudrFinishedLots/told'), { hoBanh: { batch: 1 } })
  expect(documents.get('eudrFinishedLots/told')!.tracing, 'of no tank').toEqual({ outside: 1, inside: 1 })
  // The lot itself is not written here: the batch gets its tank and the lot must follow. By now
  // blank names its gardens, but it is not among this lot's blendingRefs, so it counts as outside
  // all the same.
  for (const [sourceTankId, outside] of Object.entries({ known: 0, blank: 1 })) {
    documents.update('productionBatches/batch', { sourceTankId })
    expect(documents.get('eudrFinishedLots/told')!.tracing, sourceTankId).toEqual({ outside, inside: 1 })
  }
})
