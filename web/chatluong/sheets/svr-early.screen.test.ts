/*
 * Plays one opening of the block rubber sheets against a test backend while the loading of the
 * sample book is held back. The sheets must stand on the day's own samples first, then take in the
 * book without losing a typed value. At the end the grid is drawn and a change event is sent from
 * a cell whose row objects have been exchanged.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES } from '#records/laboratory'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { sampleList, samples } from '#chatluong/samples/samples'
import { bookFollows, bookThere } from './early-day'
import { svrDay } from './svr'
import { open, view } from './svr-tab'

test('the sheets of today stand before the sample book has come, and keep what is typed meanwhile', async () => {
  const lot = {
    grade: 'SVR 3L',
    factory: 'A1',
    sampleDate: today(),
    prepDate: today(),
    chkCB: true,
    createdAt: new Date(),
  }
  // Lots 57 and 58 ask for 3 and 2 results, hence five rows. Lot 56 was prepared yesterday: it
  // gets no row, yet counts among the 3 samples of the book.
  await withBackend({
    [`${SAMPLES}/a`]: { ...lot, batchPKN: '57', qtyCB: 3 },
    [`${SAMPLES}/b`]: { ...lot, batchPKN: '58', qtyCB: 2 },
    [`${SAMPLES}/old`]: { ...lot, batchPKN: '56', qtyCB: 2, prepDate: addDays(today(), -1) },
  })
  setCurrentUser('an', { role: 'admin' })
  const { load } = sampleList
  let come = () => {}
  const late = new Promise<void>((done) => (come = done))
  vi.spyOn(sampleList, 'load').mockImplementation(() => late.then(load))

  // Must end while the book is still held back: `come` is called only further down, so waiting for
  // the book here would never finish.
  await open()
  const lots = () => svrDay.sheets.CB!.rows.map((row) => row.lot)
  expect(bookFollows('SVR')).toBe(true)
  expect(samples).toHaveLength(0) // a day is no book
  expect(lots()).toEqual(['57', '57', '57', '58', '58'])
  render(view(), document.body)
  expect(document.querySelector('#svrLotTags')?.textContent).toMatch(/57[^]*0\/3[^]*58[^]*0\/2/)

  svrDay.sheets.CB!.rows[1]!.m0 = 10.5
  come()
  await bookThere('SVR')
  expect(samples).toHaveLength(3)
  expect(lots()).toEqual(['57', '57', '57', '58', '58'])
  expect(svrDay.sheets.CB!.rows[1]!.m0).toBe(10.5)

  // A save ends between the typing and the next drawing: other rows stand there.
  render(view(), document.body)
  const field = await vi.waitFor(() => {
    const input = document.querySelector<HTMLInputElement>('#svrSheetBody tr:nth-child(3) td[data-col=m0] input')
    expect(input).not.toBeNull()
    return input!
  })
  // Copies take the place of the row objects that the input was drawn from. The third table row
  // must still write into `rows[2]` of the new array.
  svrDay.sheets.CB!.rows = svrDay.sheets.CB!.rows.map((row) => ({ ...row }))
  field.value = '13'
  field.dispatchEvent(new Event('change', { bubbles: true }))
  expect([svrDay.sheets.CB!.rows[2]!.m0, field.value]).toEqual([13, '13'])
})
