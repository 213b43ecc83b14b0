/*
 * Draws the choice of a tapper and runs the saving of a finding in a document, against a test
 * backend. The first test changes the team under a drawn select, the second answers the question
 * that `saveEntry` waits for.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { dates, initDates, loadMaster } from '#giamsatmu/page'
import { fillCnOptions, unitChoice } from '#giamsatmu/unit-choice'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { saveEntry } from './violations'

test('a tapper of the team that was chosen before does not seem to be chosen any more', async () => {
  const tapper = { idnhanvien: 'A1', ten_nhanvien: 'An', idphongban: 'VA' }
  const teams = { 'cansanluong_doi/VA': { ten_doi: 'VA' }, 'cansanluong_doi/UB': { ten_doi: 'UB' } }
  const other = { idnhanvien: 'B1', ten_nhanvien: 'Bình', idphongban: 'UB' }
  await withBackend({ ...teams, 'cansanluong_workers/A1': tapper, 'cansanluong_workers/B1': other })
  await loadMaster()
  const units = unitChoice({ team: 'xDoi', worker: 'xCN' })
  // Drawn into the same place each time, so lit-html updates the existing select, where an old
  // choice could linger.
  const shown = () => {
    render(units.select('worker'), document.body)
    return document.querySelector('select')!.selectedOptions[0]!.textContent
  }
  units.set({ team: 'VA', worker: 'A1' })
  expect(shown()).toBe('An · A1')
  units.set({ team: 'UB' })
  expect([shown(), units.worker]).toEqual(['— Chọn công nhân —', ''])
})

test('last year’s date, typed in January, is asked about in one question with the rest, before a finding is stored for good', async () => {
  vi.setSystemTime('2027-01-02T03:00:00Z')
  const { documents } = await withBackend()
  fillCnOptions('eCN', 'VA')
  dates.eNgay = '2026-01-02'
  // Not awaited yet: the saving goes on only after the button in the dialog is pressed.
  const saving = saveEntry()
  const question = await vi.waitFor(() => document.querySelector('.modal')!)
  expect(question.textContent).toMatch(/02\/01\/2026.*"Đạt"/s)
  ;[...question.querySelectorAll('button')].find((one) => one.textContent.trim() === 'Xem lại')!.click()
  await saving
  // Going back to look again stores nothing.
  expect(documents.list(SUPERVISION_ENTRIES)).toEqual([])
  // `dates` is shared, so the day set above is put back.
  initDates()
})
