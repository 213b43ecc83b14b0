/*
 * A page that is closed to partners is replaced for a partner only; staff, and partners on a page
 * of theirs, keep the element with the id `page`.
 */
import { expect, test } from 'vitest'
import { keepPartnersOut } from './partners'

test.each([
  ['partner', '/app-sanxuat', true],
  ['partner', '/app-eudr.html', false],
  [undefined, '/app-sanxuat', false],
])('%s on %s', async (userType, pathname, out) => {
  document.body.innerHTML = '<div id="page"></div>'
  const account = { getIdTokenResult: async () => ({ claims: { userType } }) as never }
  expect(await keepPartnersOut(account, { pathname } as Location)).toBe(out)
  expect(document.getElementById('page') === null).toBe(out)
})
