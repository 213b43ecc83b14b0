/*
 * Plays a page that is closed and opened again within one tab: two stops are added through the
 * published `addStop`, the tab's storage is copied, the stops are removed, and the copy is put
 * back for `takeStopsAgain`.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { page } from '#danduong/page'
import { modules } from '#utils/modules'
import { stopChips, takeStopsAgain } from './stops'

test('a phone that closes the page in the middle of a tour has the places that are left when it opens again', () => {
  document.body.innerHTML = '<div id="toast"></div><input id="searchInput" /><main></main>'
  const main = document.querySelector('main')!
  const shown = () => {
    render(stopChips(), main)
    return [...main.querySelectorAll('[aria-label^="Bỏ"]')].map((chip) => chip.textContent.trim())
  }
  for (const name of ['VA-1', 'VA-2']) {
    // `addStop` refuses while the field is empty and clears it after each stop, so it is filled
    // every round.
    document.querySelector('input')!.value = 'lô'
    page.selectedLot = { name, center: [11.2, 106.7] }
    ;(modules as unknown as { addStop: () => void }).addStop()
  }
  const kept = Object.fromEntries(Object.keys(sessionStorage).map((key) => [key, sessionStorage.getItem(key)!]))
  // Removing the last stop also wipes its stored entry, hence the copy beforehand. The list must
  // be empty, or `takeStopsAgain` returns at once.
  while (shown().length) main.querySelector('button')!.click()
  for (const [key, value] of Object.entries(kept)) sessionStorage.setItem(key, value)
  takeStopsAgain()
  expect(shown()).toEqual(['1. VA-1 ✕', '2. VA-2 ✕'])
})
