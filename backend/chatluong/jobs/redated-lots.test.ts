/*
 * Seeds lots and samples in a test backend, corrects a lot's day through updateDoc as a client
 * would, and reads the samples back. One correction must reach its sample, the other must be
 * refused and change nothing.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import { db, doc, updateDoc } from '#utils/db'

test('samples follow a lot whose day is corrected; one of which a result is published keeps its day', async () => {
  const lot = (batchNM: string) => ({
    factory: 'A1',
    batchNM,
    code: batchNM,
    year: 2026,
    product: 'SVR3L',
    productionDate: '2026-07-06',
    packDate: '2026-07-06',
  })
  const sample = (batchNM: string, batchPKN: string) => ({
    factory: 'A1',
    batchNM,
    batchPKN,
    grade: 'SVR 3L',
    sampleDate: '2026-07-06',
    prepDate: '2026-07-08',
    liquidDate6: '2027-01-06',
    liquidDate9: '2028-01-01',
  })
  // The published list goes by batchPKN, not batchNM: its 659 is the sample of lot 196.
  const { documents } = await withBackend({
    'eudrFinishedLots/a': lot('195'),
    'eudrFinishedLots/b': lot('196'),
    // Of another lot with that number, whose grade was corrected.
    'eudrFinishedLots/c': { ...lot('195'), product: 'SVRCV60', sampledAs: ['SVRCV50'] },
    'qualitySamples/c': { ...sample('195', '660'), grade: 'SVR CV50' },
    'qualitySamples/a': sample('195', '658'),
    'qualitySamples/b': sample('196', '659'),
    [`${PUBLISHED_LOTS}/2026`]: { lots: { 659: { report: '2026-07-06' } } },
  })
  const correct = async (id: string, day: string) =>
    updateDoc(doc(db, `eudrFinishedLots/${id}`), { productionDate: day, packDate: day })
  await correct('a', '2026-07-07')
  await expect(correct('b', '2026-07-07')).rejects.toThrow('Lô 196 giữ ngày 06/07/2026: kết quả đã công bố')
  // liquidDate6 stood six months after the sample day and moves with it, from 2027-01-06 to
  // 2027-01-07; liquidDate9 stays as entered.
  expect(documents.get('qualitySamples/a')).toMatchObject({
    sampleDate: '2026-07-07',
    liquidDate6: '2027-01-07',
    liquidDate9: '2028-01-01',
  })
  // Same factory, number and day as sample a: only the grade tells that it belongs to lot c.
  expect(documents.get('qualitySamples/c')).toMatchObject({ sampleDate: '2026-07-06' })
  expect(documents.get('qualitySamples/b')).toMatchObject({ sampleDate: '2026-07-06' })
})
