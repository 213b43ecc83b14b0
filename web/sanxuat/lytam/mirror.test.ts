/*
 * Copies a storage lot into the finished lots and follows the copy as the books behind it change.
 * The lot is filled on one day from a feed tank and a truck written in the book of the day before,
 * so the copy is right only if earlier books are read too. The steps build on each other: first
 * copy, changed garden lots, then a container that has left.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FINISHED_LOTS } from '#records/finished-lots'
import { STORAGE_LOTS, WORKBOOK_DAYS } from '#records/latex-workbook'
import { _dongBoEudr, _dongBoEudrTheoNgay } from './mirror'
import { leaveDay, openDay } from './testing'
import { TabLyTam } from './workbook'

afterEach(leaveDay)

test('a lot is copied for traceability with what others wrote into its copy, and again when its trucks change', async () => {
  const day = '2026-03-10'
  const id = 'A2_2026_B03_1'
  const copy = `${FINISHED_LOTS}/LT_${id}`
  const backend = await withBackend({
    [`${STORAGE_LOTS}/${id}`]: {
      factory: 'A2',
      bon: 3,
      loai: 'HA',
      nam: 2026,
      lan: 1,
      code: '3.1',
      status: 'nap',
      ngayBatDau: day,
      nhap: { [day]: { kg: 900, lit: 950, n: 2 } },
    },
    [`${WORKBOOK_DAYS}/A2_2026-03-09`]: {
      factory: 'A2',
      ngay: '2026-03-09',
      ho: { h: { hoSo: '1', ngayLT: day } },
      xe: { x: { ho: '1', nhan: 900, plotCodes: ['A1'] } },
    },
    [copy]: { notes: 'của EUDR' },
  })
  await openDay(day)
  await vi.waitFor(() => expect(TabLyTam._lots).toHaveLength(1))
  // The same id twice, null and an unknown id are allowed in the list; the count is of lots
  // copied, here 1.
  expect(await _dongBoEudr([id, id, null, 'gone'], true)).toBe(1)
  // The notes were in the copy beforehand and must stay. The 900 kg come from the lot's filling,
  // the garden lot A1 from the truck.
  expect(backend.documents.get(copy)).toMatchObject({
    notes: 'của EUDR',
    totalKg: 900,
    plotCodes: ['A1'],
    status: 'open',
  })
  expect(backend.documents.get(`${STORAGE_LOTS}/${id}`)).toMatchObject({
    eudr: { id: `LT_${id}`, soLoVuon: 1, xeThieuLo: 0 },
  })

  backend.documents.update(`${WORKBOOK_DAYS}/A2_2026-03-09`, { 'xe.x.plotCodes': ['A1', 'B2'] })
  // The lot was filled on the 10th and its latex can be at most two days older. The book of the
  // 7th therefore concerns no lot, that of the 9th does.
  expect(await _dongBoEudrTheoNgay('2026-03-07')).toBe(0)
  expect(await _dongBoEudrTheoNgay('2026-03-09')).toBe(1)
  expect(backend.documents.get(copy)).toMatchObject({ plotCodes: ['A1', 'B2'] })

  // A container that has left with a part of it keeps the gardens with which it was declared.
  const lotEntries = [{ lotId: `LT_${id}`, bales: 500, weight: 500 }]
  const container = { containerCode: 'C', status: 'shipped', lotIds: [`LT_${id}`], lotEntries }
  backend.documents.set('eudrContainers/c', container)
  backend.documents.update(`${WORKBOOK_DAYS}/A2_2026-03-09`, { 'xe.x.plotCodes': ['C3'] })
  // The truck now names C3 alone, yet A1 and B2 stay beside it, because the shipped container was
  // declared with them.
  expect(await _dongBoEudr([id], true)).toBe(1)
  const plotCodes = ['A1', 'B2', 'C3']
  expect(backend.documents.get(copy)).toMatchObject({ plotCodes, declaredSource: { plotCodes } })
})
