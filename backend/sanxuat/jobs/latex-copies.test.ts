/*
 * Checks that the copy of a latex storage lot among the finished lots keeps up with the lot and
 * with the workbook days behind it. The records hang together by keys: the filling in a day's tc
 * names the lot, a ho with that ngayLT belongs to the day, and a truck's ho names the hoSo it was
 * poured into. Through them the plot codes of the trucks reach the copy. The copies are made after
 * the write has returned, so settled must be awaited before they are read.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FINISHED_LOTS } from '#records/finished-lots'
import { STORAGE_LOTS, WORKBOOK_DAYS } from '#records/latex-workbook'
import { callFunction } from '#utils/server/functions'

test('a storage lot is copied for traceability after each change, with what others wrote there, and asks about a digit too many', async () => {
  const day = '2026-03-10'
  const id = 'A2_2026_B03_1'
  const copy = `${FINISHED_LOTS}/LT_${id}`
  const book = `${WORKBOOK_DAYS}/A2_2026-03-09`
  // The trucks stand in the book of 9 March, whose ngayLT points to the filling on 10 March. The
  // copy exists beforehand with a note that must survive.
  const { documents, settled } = await withBackend({
    [`${WORKBOOK_DAYS}/A2_${day}`]: { factory: 'A2', ngay: day, tc: { t: { loId: id, loai: 'HA', kg: 900 } } },
    [book]: {
      factory: 'A2',
      ngay: '2026-03-09',
      ho: { h: { hoSo: '1', ngayLT: day } },
      xe: { x: { ho: '1', nhan: 3000, drc: 30, plotCodes: ['A1'] } },
    },
    [copy]: { notes: 'của EUDR', latexStorage: true },
  })
  const lot = { factory: 'A2', bon: 3, loai: 'HA', nam: 2026, lan: 1, code: '3.1', status: 'nap', ngayBatDau: day }
  documents.set(`${STORAGE_LOTS}/${id}`, { ...lot, nhap: { [day]: { kg: 900, lit: 950, n: 2 } } })
  await settled()
  expect(documents.get(copy)).toMatchObject({ notes: 'của EUDR', totalKg: 900, plotCodes: ['A1'], status: 'open' })
  // The result is also written back to the storage lot: one garden plot, and no truck without one.
  expect(documents.get(`${STORAGE_LOTS}/${id}`)).toMatchObject({ eudr: { soLoVuon: 1, xeThieuLo: 0 } })

  // Nothing in the lot itself changes here; the correction of a truck in the workbook must be
  // enough to renew the copy.
  documents.update(book, { 'xe.x.plotCodes': ['A1', 'B2'] })
  await settled()
  expect(documents.get(copy)).toMatchObject({ plotCodes: ['A1', 'B2'] })

  // Bought latex comes from gardens that nobody knows.
  documents.update(book, { 'xe.y': { ho: '1', nhan: 10, drc: 30, wex: { id: 'w', thuMua: true } } })
  await settled()
  expect(documents.get(copy)).toMatchObject({ tracing: { outside: 1, inside: 1 } })
  // Without thuMua truck y no longer counts as outside, though it still names no plot.
  documents.update(book, { 'xe.y.wex': { id: 'w' }, 'xe.x.wex': { id: 'v' } })
  await settled()
  expect(documents.get(copy)).toMatchObject({ tracing: { outside: 0, inside: 1 } })

  // A digit too many
  const loi = () => documents.get<{ eudr: { loi?: string } }>(`${STORAGE_LOTS}/${id}`)!.eudr.loi
  // The backticks keep the day, with its hyphens, as one key of the path.
  documents.update(`${STORAGE_LOTS}/${id}`, { [`nhap.\`${day}\`.kg`]: 90_000 })
  await settled()
  // The copy stays at the last believable 900, and the storage lot says in eudr.loi why.
  expect([documents.get(copy)!.totalKg, loi()]).toEqual([900, expect.stringContaining('90.000 kg latex')])
  await callFunction('copyLatexLot', { lot: id }) // an administrator answers for it
  expect([documents.get(copy)!.totalKg, loi()]).toEqual([90_000, undefined])

  // A container that has left with a part of it keeps the gardens with which it was declared.
  const lotEntries = [{ lotId: `LT_${id}`, bales: 500, weight: 500 }]
  // The container must be there before the next correction, since it is what makes the copy hold
  // on to the earlier plots.
  documents.set('eudrContainers/c', { containerCode: 'C', status: 'shipped', lotIds: [`LT_${id}`], lotEntries })
  documents.update(book, { 'xe.x.plotCodes': ['C3'] })
  await settled()
  const plotCodes = ['A1', 'B2', 'C3']
  // The book now names C3 alone, yet the copy still lists A1 and B2 beside it, and declaredSource
  // has the same three.
  expect(documents.get(copy)).toMatchObject({ plotCodes, declaredSource: { plotCodes } })
})

test('latex that was pumped into another tank brings its gardens and trucks along, also when these are corrected later', async () => {
  const [early, late] = ['2026-03-10', '2026-03-20']
  // The wex id equals the plot code, so vehicleRefs shows which truck came along.
  const truck = (code: string) => ({ ho: '1', nhan: 3000, drc: 30, plotCodes: [code], wex: { id: code } })
  const book = (day: string, code: string, lot: string) => ({
    [`${WORKBOOK_DAYS}/A2_${day}`]: {
      factory: 'A2',
      ngay: day,
      ho: { h: { hoSo: '1', ngayLT: day } },
      xe: { x: truck(code) },
      tc: { t: { loId: lot, loai: 'HA', kg: 900 } },
    },
  })
  const [from, into] = ['A2_2026_B03_1', 'A2_2026_B04_1']
  // The receiving tank was filled on 10 March from A1, the giving one on 20 March from B2.
  const { documents, settled } = await withBackend({ ...book(early, 'A1', into), ...book(late, 'B2', from) })
  const lot = { factory: 'A2', loai: 'HA', nam: 2026, lan: 1, status: 'day' }
  const fill = (day: string) => ({ ngayBatDau: day, nhap: { [day]: { kg: 900, lit: 950, n: 1 } } })
  documents.set(`${STORAGE_LOTS}/${from}`, { ...lot, bon: 3, code: '3.1', ...fill(late) })
  documents.set(`${STORAGE_LOTS}/${into}`, { ...lot, bon: 4, code: '4.1', ...fill(early) })
  // A move is two entries, plus 500 in one tank and minus 500 in the other, on the same day.
  const change = (id: string, kgThayDoi: number) =>
    documents.update(`${STORAGE_LOTS}/${id}`, { 'xuLy.l': { ngay: '2026-03-21', kgThayDoi, noiDung: 'Chuyển bồn' } })
  const copy = () => documents.get(`${FINISHED_LOTS}/LT_${into}`)
  change(into, 500)
  await settled()
  // 900 + 500 = 1400 kg, but no plot beside A1 yet, as no tank has given the 500.
  expect(copy()).toMatchObject({ totalKg: 1400, plotCodes: ['A1'] })
  change(from, -500)
  await settled()
  expect(copy()).toMatchObject({ plotCodes: ['A1', 'B2'], vehicleRefs: [{ deliveryId: 'A1' }, { deliveryId: 'B2' }] })
  // The correction is in the book of the giving tank and must reach the copy of the receiving one,
  // where C3 takes the place of B2.
  documents.update(`${WORKBOOK_DAYS}/A2_${late}`, { 'xe.x.plotCodes': ['C3'] })
  await settled()
  expect(copy()).toMatchObject({ plotCodes: ['A1', 'C3'], tracing: { outside: 0 } })
})
