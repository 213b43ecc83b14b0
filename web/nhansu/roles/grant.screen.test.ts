/*
 * Plays through two saves on a simulated page with a test backend. First the dialog gives a role
 * to two people, and the application is switched while that save is under way; the stored records
 * must show the application chosen at the press. Then the settings tab saves departments, and the
 * page must be blocked until that is done. The second part uses the departments and applications
 * set up for the first.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import type { Personnel } from '#records/personnel'
import type { DepartmentAccess } from '#records/rights'
import { publish } from '#utils/modules'
import { openAssign } from './grant'
import { applications, loadAll } from './page'
import { settingsTab } from './settings-tab'

/**
 * Compares the whole trimmed text, because 'Lưu' is also the beginning of 'Lưu phòng ban'. A
 * button that is not there makes the test fail at once.
 */
const press = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === name)!.click()
const box = (label: string) =>
  [...document.querySelectorAll('label')].find((one) => one.textContent!.includes(label))!.querySelector('input')!
/**
 * Draws straight away, so that the next step finds the form as this click left it.
 */
function tick(label: string) {
  box(label).click()
  drawNow()
}

test('who goes on while rights are being saved changes neither whom nor for what they were given', async () => {
  // Both applications have a role with the same id and name, so the ticked role alone would not
  // reveal a mix-up of applications.
  const role = (appId: string) => ({ appId, roleId: 'xem', roleName: 'Người xem', permissions: ['*'] })
  const { documents } = await withBackend({
    'categoryPersonnel/a': { hoTen: 'Lê An', status: 'active' },
    'categoryPersonnel/b': { hoTen: 'Lê Bình', status: 'active' },
    'categoryDepartments/kt': { name: 'Kỹ thuật' },
    'roleDefinitions/vpp_xem': role('vpp'),
    'roleDefinitions/itam_xem': role('itam'),
  })
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin' } })
  document.body.innerHTML = '<div id="page"><div id="tab"></div></div><div id="dialogs"></div>'
  applications.push(...['vpp', 'itam'].map((id) => ({ id, icon: '', name: id, open: false })))
  await loadAll()
  openAssign(undefined, 'vpp')
  const search = document.querySelector<HTMLInputElement>('.modal [type=search]')!
  // Setting the value from code fires no event, so the input event is sent by hand. 'Lê' finds
  // both people.
  search.value = 'Lê'
  search.dispatchEvent(new Event('input', { bubbles: true }))
  drawNow()
  for (const label of ['Lê An', 'Lê Bình', 'Người xem']) tick(label)
  press('Lưu')
  // Switched without waiting for the save. The form takes up itam, but the running save must go on
  // with vpp.
  const apps = document.querySelector<HTMLSelectElement>('#asgApp')!
  apps.value = 'itam'
  apps.dispatchEvent(new Event('change', { bubbles: true }))
  await vi.waitFor(() => expect(document.querySelector('.modal')).toBeNull())
  // Compares all applications in the record, so an additional itam would fail as well as a missing
  // vpp.
  const given = (id: string) => Object.keys(documents.get<Personnel>(`categoryPersonnel/${id}`)!.appRolesCache ?? {})
  expect([given('a'), given('b')]).toEqual([['vpp'], ['vpp']])

  // The tab's ticks go with the save: nobody reaches them meanwhile.
  show('tab', settingsTab)
  drawNow()
  tick('Kỹ thuật')
  press('Lưu phòng ban')
  expect(document.getElementById('page')!.inert).toBe(true)
  // The stored departments are read only after the page is released, when the save has ended.
  await vi.waitFor(() => expect(document.getElementById('page')!.inert).toBe(false))
  expect(documents.list<DepartmentAccess>('appPermissions')[0]!.data.departments).toEqual(['kt'])
})
