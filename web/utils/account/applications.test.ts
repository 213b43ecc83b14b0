/*
 * Runs `mayOpen` over the real list with invented people and a small access table, then compares
 * that list with the HTML files in `web`. The directory is read by a relative path, so the tests
 * must start from the folder that contains it.
 */
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { applications, mayOpen, type Person } from './applications'

const access = {
  sanluong: { allowAll: false, departments: ['vuon'] },
  hosomuasam: { allowAll: true },
  itam: { allowAll: false, departments: ['cntt'] },
}
const offers = (person: Person, named: Parameters<typeof mayOpen>[2] = access) =>
  applications.filter((one) => mayOpen(one, person, named)).map(({ id }) => id)

test('the menu follows the departments, the roles and the kind of person', () => {
  expect(offers({ partner: true, seesAll: true })).toEqual(['eudr'])
  expect(offers({ seesAll: true })).toHaveLength(applications.length)
  const menus = {
    gardener: offers({ department: 'vuon' }),
    driver: offers({}),
    itStaff: offers({ department: 'cntt' }),
    withRoles: offers({ granted: ['sanluong', 'itam', 'phanquyen'] }),
    nothingNamed: offers({ granted: ['hosomuasam'] }, {}),
  }
  // Turns each menu into what it lacks, so a new application without `for` leaves these
  // expectations unchanged.
  const hidden = Object.fromEntries(
    Object.entries(menus).map(([who, menu]) => [who, applications.flatMap(({ id }) => (menu.includes(id) ? [] : id))]),
  )
  // `withRoles` lacks `phanquyen` although it is granted, since `admins` is decided before roles.
  // `nothingNamed` lacks `hosomuasam` because `departments` ignores roles.
  expect(hidden).toEqual({
    gardener: ['itam', 'phanquyen'],
    driver: ['sanluong', 'itam', 'phanquyen'],
    itStaff: ['sanluong', 'phanquyen'],
    withRoles: ['phanquyen'],
    nothingNamed: ['hosomuasam', 'itam', 'phanquyen'],
  })
})

test('every application page has its place in the menu, and what is offered has a page', () => {
  const pages = readdirSync('web').flatMap((file) => /^(app-.+)\.html$/.exec(file)?.[1] ?? [])
  expect(pages.filter((page) => !applications.some((one) => one.page === page))).toEqual([])
  // An unfinished entry may lack its file, but a file must be listed even if unfinished.
  expect(applications.filter(({ page, unfinished }) => !unfinished && !pages.includes(page))).toEqual([])
})
