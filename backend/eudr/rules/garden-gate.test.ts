/*
 * Runs the container rules against a seeded backend and checks which lots a channel that bars lots
 * lets in. Three map gardens and six lots are stored first, then screening verdicts are written
 * per plot. Containers are then packed, alone and in batches, and each refusal is matched by the
 * lot code in its message. The steps share one store and build on each other: containers packed
 * early are changed, moved to another channel or shipped later, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { companyPlots, forgetPlots } from '#backend/eudr/trace/plots'
import { shapesOf } from '#eudr/plots/core/screening'
import { db, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

/**
 * A closed ring, first point repeated last as GeoJSON requires. 106 gives a triangle from 106 to
 * 106.01 east, so gardens a whole degree apart never overlap.
 */
const at = (east: number) => [[east, 11], [east + 0.01, 11], [east + 0.01, 11.01], [east, 11]] // prettier-ignore
const feature = (Malo: string, east: number) => ({
  type: 'Feature',
  properties: { Malo, Namtrong: 2010, DOI: 'VA' },
  geometry: { type: 'Polygon', coordinates: [at(east)] },
})

test('a channel that bars them takes no lots of gardens that are unknown, unchecked or cleared of forest', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const lot = (code: string, ...plotCodes: string[]) => ({ code, totalBales: 9, declaredSource: { plotCodes } })
  const { documents } = await withBackend({
    'app_settings/gardenGeoJson': {
      data: JSON.stringify({ features: [feature('VA-1', 106), feature('VA-2', 107), feature('VA-3', 108)] }),
    },
    'eudrFinishedLots/good': lot('1', 'VA-1'),
    'eudrFinishedLots/cut': lot('2', 'VA-1', 'VA-2'),
    'eudrFinishedLots/unchecked': lot('3', 'VA-3'),
    'eudrFinishedLots/lost': lot('4', 'VA-1', 'nowhere'),
    'eudrFinishedLots/silent': lot('5'),
    'eudrFinishedLots/half': { ...lot('6', 'VA-1'), tracing: { outside: 1, inside: 1 } },
    'eudrOrders/usual': { orderCode: 'HD', channel: 'standard' },
  })
  const plot = (code: string) => companyPlots(documents).find(code)![0]!
  const verdict = (code: string, risk: string) => [
    plot(code).id,
    { risk, shape: shapesOf([plot(code)]).get(plot(code).id) },
  ]
  const screen = (...verdicts: unknown[][]) => {
    documents.set('app_settings/eudrWhisp', { results: Object.fromEntries(verdicts) as object })
    // Verdicts changed in the store count only once the plots are read anew.
    forgetPlots()
  }
  // VA-3 gets no verdict, which is what makes lot 3 unchecked.
  screen(verdict('VA-1', 'low'), verdict('VA-2', 'high'))

  const packed = (id: string, more = {}) => ({
    containerCode: id.toUpperCase(),
    lotIds: [id],
    lotEntries: [{ lotId: id, bales: 1 }],
    ...more,
  })
  const pack = (id: string, more?: object) => setDoc(doc(db, 'eudrContainers', id), packed(id, more))
  await pack('good')
  await expect(pack('cut')).rejects.toThrow('lô chưa đủ điều kiện EUDR: 2.')
  for (const id of ['unchecked', 'lost', 'silent', 'half']) await expect(pack(id)).rejects.toThrow('chưa đủ điều kiện')
  const both = writeBatch(db)
  // The codes GOOD2 and CUT2 are new, so no refusal for a code already taken can hide the one
  // expected here.
  for (const id of ['good', 'cut'])
    both.set(doc(db, 'eudrContainers', `${id}2`), packed(id, { containerCode: `${id.toUpperCase()}2` }))
  await expect(both.commit()).rejects.toThrow('EUDR: 2.')

  documents.set('eudrBlending/t', { plotCodes: ['VA-2'] })
  documents.update('eudrFinishedLots/cut', { blendingRefs: ['t'] })
  const relabelled = writeBatch(db).set(doc(db, 'eudrContainers/cut'), packed('cut'))
  // The gate reads the lot as it stood before the commit, so VA-2 still counts although this batch
  // drops it.
  relabelled.update(doc(db, 'eudrFinishedLots/cut'), { declaredSource: { plotCodes: ['VA-1'] } })
  await expect(relabelled.commit(), 'with other gardens in the same go').rejects.toThrow('EUDR: 2.')

  const filed = writeBatch(db)
  documents.set('eudrDeliveryInstructions/j', { diCode: '2' })
  documents.set('eudrDDS/j', { status: 'draft', diId: 'j', plotCodes: [], netMassKg: 5 })
  const silent = { lotIds: ['silent'], lotEntries: [{ lotId: 'silent', bales: 1, weight: 5 }], diId: 'j' }
  filed.set(doc(db, 'eudrContainers/filed'), packed('silent', { ...silent, status: 'shipped' }))
  // Only statements filed before the commit exempt a container; here it is still a draft.
  filed.update(doc(db, 'eudrDDS/j'), { status: 'submitted' })
  await expect(filed.commit(), 'declared as it leaves').rejects.toThrow('EUDR: 5.')

  // Elsewhere it is sold; it does not come to Europe by another contract.
  const usual = { orderId: 'usual', channel: 'standard', publicTraceGeo: false }
  await pack('cut', usual)
  const cut = doc(db, 'eudrContainers/cut')
  // The old channel barred nothing, so lots already inside are judged as if newly packed.
  await expect(updateDoc(cut, { orderId: '', channel: 'eudr', publicTraceGeo: true })).rejects.toThrow('EUDR: 2.')
  await updateDoc(cut, { status: 'shipped' })

  // What was fine when it was packed is asked again at the gate, and what was declared is not.
  screen(verdict('VA-1', 'high'))
  const good = doc(db, 'eudrContainers/good')
  // Neither channel nor departure changes, so the lot is not judged again despite its new verdict.
  await updateDoc(good, { sealCode: 'S1' })
  await expect(updateDoc(good, { status: 'shipped' })).rejects.toThrow('EUDR: 1.')
  documents.set('eudrDeliveryInstructions/i', { diNo: '1' })
  documents.update('eudrContainers/good', { diId: 'i' })
  // With a submitted statement for its delivery the same shipment passes.
  documents.set('eudrDDS/d', { status: 'submitted', diId: 'i' })
  await updateDoc(good, { status: 'shipped' })
})
