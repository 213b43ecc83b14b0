/*
 * Checks that laboratory results reach the storage lots they belong to, and that samples follow
 * the code and kind of their lot. The tests change sheets of results, samples or lots in a backend
 * and then read the lot, mostly through exportCheck, which names the test that counts and its
 * verdict. Much turns on whether latex has left: a result by which it left must stay as it was,
 * while later corrections stand beside it.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { exportCheck } from '#sanxuat/lytam/core/lot-tests'
import type { StorageLot } from '#records/latex-workbook'
import { addDays, today } from '#utils/dates'
import { db, doc, updateDoc } from '#utils/db'

test('a storage lot follows what the laboratory corrects; the result by which latex left stays beside it', async () => {
  const [now, day] = [today(), addDays(today(), -2)]
  const number = 'LTX261225-180'
  const sheet = { indicator: 'DRC', testDate: day, rows: [{ lot: number, sampleNo: 1, result: 60.32 }] }
  const taken = { ngay: day, pkn: number, nguon: 'QLCL', drc: 60.32, suaLuc: `${day}T08:00:00.000Z` }
  // The result sits under a key made of the sample's number, and the test looks for it there after
  // each correction.
  const lot = { loai: 'HA', status: 'day', nhap: { [day]: { kg: 9000 } }, kn: { [`kQLCL${number}`]: taken } }
  const place = 'latexLyTamLo/A2_2026_B06_1'
  const { documents } = await withBackend({
    [`qualityLatexSamples/${number}`]: { batchPKN: number, prepDate: day, lyTamLoId: 'A2_2026_B06_1' },
    'qualityTestsLatex/drc': sheet,
    [place]: lot,
  })
  const correct = (result: number) =>
    documents.update('qualityTestsLatex/drc', { rows: [{ lot: number, sampleNo: 1, result }] })
  const stored = () => documents.get<StorageLot>(place)!

  correct(58.33)
  // Corrected in place: still one entry, still with the day of the first measurement.
  expect(Object.values(stored().kn!)).toEqual([expect.objectContaining({ ngay: day, drc: 58.33 })])
  expect(exportCheck(stored())!.verdict.dat).toBe(false)
  // The row disappears from the sheet, which must not turn the failed lot into a good one.
  documents.update('qualityTestsLatex/drc', { rows: [] })
  expect(exportCheck(stored())!.verdict.dat, 'taken back, and not measured anew').toBe(false)
  correct(60.4)
  expect(stored().kn).toMatchObject({ [`kQLCL${number}`]: { drc: 60.4 } })
  correct(58.33)
  // The factory adds what the laboratory does not measure: the result is its own, and still follows.
  const { pkn: _, ...edited } = { ...taken, drc: 58.33, mg: 20 }
  // Without pkn only the key still ties the entry to its sample. The next correction has to change
  // drc alone and leave the mg of 20 that the factory added.
  documents.update(place, { kn: { [`kQLCL${number}`]: edited } })
  correct(60.5)
  expect(stored().kn).toMatchObject({ [`kQLCL${number}`]: { drc: 60.5, mg: 20 } })
  expect(exportCheck(stored())!.verdict.dat).toBe(true)

  // From here on latex has left by the 60.5. The correction to 58.33 must not overwrite that; it
  // comes in as a further test of today, and what remains in the tank is judged by it.
  documents.update(place, { xuat: { slip: { ngay: addDays(now, -1), kg: 5000 } } })
  correct(58.33)
  expect(stored().kn).toMatchObject({ [`kQLCL${number}`]: { drc: 60.5 } })
  expect(exportCheck(stored())).toMatchObject({ test: { ngay: now, drc: 58.33 }, verdict: { dat: false } })
})

test('a result by which latex may not leave comes into its lot by itself', async () => {
  const [number, day, place] = ['LTX261225-181', today(), 'latexLyTamLo/A2_2026_B06_1']
  const { documents } = await withBackend({
    [`qualityLatexSamples/${number}`]: { batchPKN: number, prepDate: day, lyTamLoId: 'A2_2026_B06_1' },
    [place]: { loai: 'HA', status: 'day', nhap: { [day]: { kg: 9000 } } },
  })
  const measure = (result: number) =>
    documents.set('qualityTestsLatex/drc', { indicator: 'DRC', testDate: day, rows: [{ lot: number, result }] })
  const check = () => exportCheck(documents.get<StorageLot>(place)!)
  // The lot has no tests of its own, so null shows that the good result was not entered.
  measure(60.3)
  expect(check(), 'a good one is taken over by the factory').toBe(null)
  measure(58.33)
  expect(check()).toMatchObject({ test: { pkn: number, drc: 58.33 }, verdict: { dat: false } })
  // Once the bad result has brought the sample into the lot, the good one that corrects it is
  // followed there.
  measure(60.3)
  expect(check()!.verdict.dat).toBe(true)
})

// This sample has no lyTamLoId, so only batchNM tells its tank, and correcting that moves the
// result. Tank 6 also has a good test of the same day, 60.3, which counts again as soon as the
// 58.33 has gone over to tank 5.
test('a sample that was written down for the wrong tank takes its results along', async () => {
  const [number, day] = ['LTX261226-183', addDays(today(), -3)]
  const tank = (bon: number) => ({
    code: `${bon}.1`,
    nam: +day.slice(0, 4),
    bon,
    loai: 'HA',
    status: 'day',
    nhap: { [day]: { kg: 9 } },
  })
  const good = { ngay: day, pkn: 'LTX261226-182', nguon: 'QLCL', drc: 60.3 }
  const { documents } = await withBackend({
    [`qualityLatexSamples/a`]: { batchPKN: number, sampleDate: day, prepDate: day, batchNM: '6.1' },
    'latexLyTamLo/A2_2026_B05_1': tank(5),
    'latexLyTamLo/A2_2026_B06_1': { ...tank(6), kn: { other: good } },
  })
  const drcOf = (bon: number) => exportCheck(documents.get<StorageLot>(`latexLyTamLo/A2_2026_B0${bon}_1`)!)?.test.drc
  documents.set('qualityTestsLatex/drc', { indicator: 'DRC', testDate: day, rows: [{ lot: number, result: 58.33 }] })
  expect([5, 6].map(drcOf)).toEqual([undefined, 58.33])
  documents.update('qualityLatexSamples/a', { batchNM: '5.1' })
  expect([5, 6].map(drcOf)).toEqual([58.33, 60.3])

  // Latex that has left by it keeps it; the rest goes by its own tests, until the sample is found to be its own after all.
  documents.update('latexLyTamLo/A2_2026_B05_1', { xuat: { slip: { ngay: addDays(today(), -1), kg: 5 } } })
  documents.update('qualityLatexSamples/a', { batchNM: '6.1' })
  // Tank 5 has no other test, so nothing counts for the rest of its latex, although the 58.33 by
  // which some left is still in the lot, as the next check shows.
  expect([5, 6].map(drcOf)).toEqual([undefined, 58.33])
  expect(Object.values(documents.get<StorageLot>('latexLyTamLo/A2_2026_B05_1')!.kn!)).toMatchObject([{ drc: 58.33 }])
  documents.update('qualityLatexSamples/a', { batchNM: '5.1' })
  expect([5, 6].map(drcOf)).toEqual([58.33, 60.3])
})

test('samples of a storage lot bear its code and kind, also once these are corrected, up to the certificate', async () => {
  const [place, day] = ['latexLyTamLo/A2_2026_B08_1', '2026-12-26']
  // The two samples are found in different ways: `sent` bears the id of the lot and follows its
  // code, `own` has no id and follows its kind by the grade it bears.
  const sample = { sampleDate: day, batchNM: '8/1', lyTamLoId: 'A2_2026_B08_1' }
  const { documents } = await withBackend({
    [place]: { code: '8/1', nam: 2026, bon: 8, factory: 'A2', loai: 'HA', status: 'day' },
    'qualityLatexSamples/sent': { ...sample, batchPKN: 'LTX261226-001' },
    'qualityLatexSamples/own': { sampleDate: day, batchNM: '8/1', batchPKN: 'LTX261226-002', grade: 'Zudor AD' },
  })
  const ofKind = async (loai: string) => {
    documents.update(place, { loai })
    return documents.get<{ grade: string }>('qualityLatexSamples/own')!.grade
  }
  expect(await ofKind('LA')).toBe('Latex LA')
  const certify = (lot: string) => documents.set('qualityCertRegisterLatex/c', { certNo: '9', selectedLots: [lot] })
  certify('LTX261226-002')
  // Goes through updateDoc, as a page would, because the refusal is expected there. The
  // certificate names only `own`, yet that is enough to hold the kind of the whole lot.
  const relabel = updateDoc(doc(db, place), { loai: 'HA' })
  await expect(relabel, 'administrators, too').rejects.toThrow('giấy chứng nhận 9: giữ nguyên mã lô và loại mủ')
  documents.delete('qualityCertRegisterLatex/c') // it was taken back
  expect(await ofKind('HA')).toBe('Zudor AD')
  const correct = (code: string) => updateDoc(doc(db, place), { code })
  // With the certificate gone the code may change, and `sent` goes from 8/1 to 8.1 with it.
  // Certified in its turn, it then holds the code in place.
  await correct('8.1')
  expect(documents.get('qualityLatexSamples/sent')).toMatchObject({ batchNM: '8.1' })
  certify('LTX261226-001')
  await expect(correct('AD8')).rejects.toThrow('giấy chứng nhận 9: giữ nguyên mã lô')
})
