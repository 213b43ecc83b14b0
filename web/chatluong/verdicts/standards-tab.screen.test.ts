import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { cutNetwork, withBackend } from '#backend/testing'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { disableNetwork, enableNetwork } from 'firebase/firestore'
import { db } from '#utils/db'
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
  await enableNetwork(db)
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  const came = new Promise<void>((done) => onChanged('standards', () => done()))
  dispatchEvent(new Event('online'))
  await came
  expect(rows()).toBe(0)
  document.querySelector<HTMLElement>('[data-again]')!.click()
  await expect.poll(rows).toBe(1)
})
