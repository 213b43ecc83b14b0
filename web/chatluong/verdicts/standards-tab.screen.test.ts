/*
 * Opens the standards tab with the network cut, then lets it return, and counts the rows of the
 * decision rules at each stage. The tab must show no editable rules until the stored ones have
 * been read.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { cutNetwork, networkReturns, withBackend } from '#backend/testing'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { db, disableNetwork } from '#utils/db'
import { onChanged } from '#utils/news'
import { open, view } from './standards-tab'

test('rules that came late are edited as the company has them, not as the usual ones that stood there before', async () => {
  await withBackend({ [`${LAB_SETTINGS}/decisionRules`]: { rules: [{ key: 'CB', label: 'Tạp chất', rules: ['D'] }] } })
  const rows = () => {
    render(view(), document.body)
    return document.querySelectorAll('#decisionRules tbody tr').length
  }
  cutNetwork()
  await disableNetwork(db)
  await open()
  expect(rows()).toBe(0)
  // Collects the row count at each piece of `standards` news. A set holding only 0 proves that the
  // table was still hidden whenever the news came, before the stored single row appeared.
  const meanwhile = new Set<number>()
  onChanged('standards', () => meanwhile.add(rows()))
  await networkReturns()
  await expect.poll(rows, { timeout: 10_000 }).toBe(1)
  expect(meanwhile).toEqual(new Set([0]))
})
