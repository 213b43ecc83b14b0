/*
 * Runs the read-only strip and the banner of an ended assignment against a backend filled with
 * test documents. Importing `./watching` registers its listeners, so news of rights or of a new
 * day is enough to make the strip come or go. Both tests give the user `lan` one assignment and
 * move its `validTo` around today, which is the last day it still holds.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { loadStaff } from '#chatluong/people/staff'
import { permissionBanner } from '#chatluong/sheets/sheet-submission'
import { svrView } from '#chatluong/sheets/svr'
import { setCurrentUser } from '#utils/current-user'
import { addDays, showDay, today } from '#utils/dates'
import { changed } from '#utils/news'
import { Permissions } from '#utils/account/permissions'
import './watching'

test('whose assignment ends over night reads until when it held, and works on as soon as it is renewed', async () => {
  const yesterday = addDays(today(), -1)
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan', name: 'Lan', permissions: { canInput: true }, validTo: today() },
    },
    { as: { uid: 'lan', role: 'user', department: 'lab' } },
  )
  setCurrentUser('lan', { role: 'user' })
  await Promise.all([Permissions.loadRights(), loadStaff()])
  const strip = () => document.getElementById('labWatching')?.textContent
  expect(strip()).toBeUndefined()
  // With yesterday as its last day the assignment has run out; the staff are loaded again before
  // the news of a new day goes round.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { validTo: yesterday })
  await loadStaff()
  changed('day')
  await vi.waitFor(() => expect(strip()).toContain(`đã hết hạn ngày ${showDay(yesterday)}`))
  // Nothing is reloaded by hand after the renewal: the strip has to go by itself, within ten
  // seconds.
  backend.documents.update(`${LAB_ASSIGNMENTS}/a`, { validTo: today() })
  await vi.waitFor(() => expect(strip()).toBeUndefined(), 10_000)
})

test('who compiles reports, too, reads above the test sheets that his assignment has ended', async () => {
  const yesterday = addDays(today(), -1)
  await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [APPROVAL_SETTINGS]: { tkklUids: ['lan'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan', name: 'Lan', permissions: { canInput: true }, validTo: yesterday },
    },
    { as: { uid: 'lan', role: 'user', department: 'lab' } },
  )
  setCurrentUser('lan', { role: 'user' })
  await Permissions.loadRights()
  svrView.tab = 'CB'
  const banner = document.createElement('div')
  // Staff and banner are renewed at each try, since `render` draws only what is known at that
  // moment.
  await vi.waitFor(async () => {
    await loadStaff()
    render(permissionBanner(), banner)
    expect(banner.textContent).toContain(`Phân công của bạn đã hết hạn ngày ${showDay(yesterday)}`)
  }, 5000)
})
