import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { dates, initDates } from '#giamsatmu/page'
import { fillCnOptions } from '#giamsatmu/unit-choice'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { saveEntry } from './violations'

test('last year’s date, typed in January, is asked about before a finding is stored for good', async () => {
  vi.setSystemTime('2027-01-02T03:00:00Z')
  const { documents } = await withBackend()
  fillCnOptions('eCN', 'VA')
  dates.eNgay = '2026-01-02'
  const saving = saveEntry()
  const question = await vi.waitFor(() => document.querySelector('.modal')!)
  expect(question.textContent).toContain('02/01/2026')
  ;[...question.querySelectorAll('button')].find((one) => one.textContent.trim() === 'Xem lại')!.click()
  await saving
  expect(documents.list(SUPERVISION_ENTRIES)).toEqual([])
  initDates()
})
