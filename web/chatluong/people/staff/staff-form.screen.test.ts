/*
 * Drives the assignment form and the issuing of a job table through the page, against documents
 * that withBackend is given. Each test seeds those documents, signs in as an admin, loads what the
 * screen reads and then fills fields by hand and presses the primary button. The outcome is read
 * from the stored documents or from the text of the question that appears. As loading and saving
 * run on after a click, the checks wait and retry instead of looking once.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { loadPersonnel } from '#chatluong/frame/organisation'
import { loadStaff } from '#chatluong/people/staff'
import { openStaffModal } from './staff-form'
import { QlclPC } from './staff-jobs'

// The tests look fields up by id or class in the whole document, so a dialog left over from one
// would be found by the next.
afterEach(() => document.body.replaceChildren())

test('the assignment of somebody who has left can be ended', async () => {
  // The person is inactive in the personnel book, so the form has to offer him from the assignment
  // itself. The saved document must still hold all of these values beside the new last day.
  const given = {
    userId: 'an',
    name: 'An',
    position: 'knvSVR',
    validFrom: '2026-01-01',
    permissions: { canInput: true },
  }
  const backend = await withBackend({
    [`${LAB_ASSIGNMENTS}/a`]: given,
    'categoryPersonnel/an': { hoTen: 'An', status: 'inactive' },
  })
  setCurrentUser('tester', { role: 'admin' })
  await loadStaff()
  await openStaffModal('a')
  const end = document.querySelector<HTMLInputElement>('#staffTo')!
  end.value = '2026-12-31'
  // Setting value from a script fires no event, so the form would not hear of the new day without
  // this.
  end.dispatchEvent(new Event('change', { bubbles: true }))
  document.querySelector<HTMLElement>('#staffModal .btn-primary')!.click()
  await vi.waitFor(() =>
    expect(backend.documents.get(`${LAB_ASSIGNMENTS}/a`)).toMatchObject({ ...given, validTo: '2026-12-31' }),
  )
})

test('who extends an assignment by its first day as well hears that the work stops until then', async () => {
  // The assignment still runs for two days, and the new first day is the third from today: he
  // works now but would be shut out once it is saved.
  const given = { userId: 'an', name: 'An', position: 'knvSVR', validFrom: '2026-01-01', validTo: addDays(today(), 2) }
  const backend = await withBackend({ [`${LAB_ASSIGNMENTS}/a`]: given, 'categoryPersonnel/an': { hoTen: 'An' } })
  setCurrentUser('tester', { role: 'admin' })
  await loadStaff()
  await openStaffModal('a')
  for (const [id, day] of [
    ['#staffFrom', addDays(today(), 3)] as const,
    ['#staffTo', addDays(today(), 300)] as const,
  ]) {
    const field = document.querySelector<HTMLInputElement>(id)!
    field.value = day
    field.dispatchEvent(new Event('change', { bubbles: true }))
  }
  document.querySelector<HTMLElement>('#staffModal .btn-primary')!.click()
  const question = await vi.waitUntil(() => document.querySelector('[role=alertdialog]'))
  expect(question.textContent).toContain('An không nhập được kết quả')
  // The question is still unanswered here, so nothing may have been written yet.
  expect(backend.documents.get(`${LAB_ASSIGNMENTS}/a`)).toEqual(given)
})

test('a table of jobs that is issued for the new year names who works then', async () => {
  // An's last day is the one before the table starts and Bình's first day is the start itself, so
  // the two meet without overlapping. Chi has no end; Dung has none either, but has resigned.
  const [last, next] = [addDays(today(), 5), addDays(today(), 6)]
  const backend = await withBackend({
    [`${LAB_ASSIGNMENTS}/a`]: { userId: 'an', name: 'An', validTo: last },
    [`${LAB_ASSIGNMENTS}/b`]: { userId: 'binh', name: 'Bình', validFrom: next },
    [`${LAB_ASSIGNMENTS}/c`]: { userId: 'chi', name: 'Chi', validTo: null },
    [`${LAB_ASSIGNMENTS}/d`]: { userId: 'dung', name: 'Dung', validTo: null },
    'categoryPersonnel/dung': { hoTen: 'Dung', status: 'resigned' }, // nobody has ended his tasks
  })
  await loadPersonnel()
  setCurrentUser('tester', { role: 'admin' })
  void QlclPC.banHanh()
  const type = (id: string, value: string) => {
    const field = document.querySelector<HTMLInputElement>(id)!
    field.value = value
    // The number field listens to input, the form's other fields in these tests to change, so one
    // helper sends both.
    for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }))
  }
  // Until the dialog is open the field is null and type throws, which makes waitFor try again.
  await vi.waitFor(() => type('#staffPcNumber', '01/27'))
  type('#staffPcDay', next)
  document.querySelector<HTMLElement>('.modal .btn-primary')!.click()
  await vi.waitFor(() => document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')!.click())
  await vi.waitFor(() => {
    const [table] = backend.documents.list<{ rows: { name: string }[] }>(LAB_SETTINGS)
    expect(table!.data.rows.map(({ name }) => name)).toEqual(['Bình', 'Chi'])
  })
  // Issuing ends by opening the print preview, which is closed here so that it does not outlast
  // the test.
  await vi.waitFor(() => document.querySelector<HTMLElement>('#reportPreview .btn-light')!.click())
})
