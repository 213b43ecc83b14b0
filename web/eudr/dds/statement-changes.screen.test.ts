import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { show } from '#components/screens'
import { type Statement, STATEMENTS } from '#records/statements'
import { setCurrentUser } from '#utils/current-user'
import { Permissions } from '#utils/account/permissions'
import { setStatus, standsUnder } from './statement-changes'
import { statementBook } from './statement-store'

test('a statement that a colleague has changed since the page was opened is read again before it is filed', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('page', () => '')
  const place = `${STATEMENTS}/d`
  const { documents } = await withBackend({ [place]: { code: 'DDS-1', mitigationMeasures: '' } })
  await statementBook.latest()
  const status = () => documents.get<Statement>(place)!.status
  const agree = () => vi.waitFor(() => document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')!.click())

  documents.update(place, { mitigationMeasures: 'Khảo sát lại 3 lô' })
  await setStatus('d', 'submitted')
  expect(document.querySelector('.toast')!.textContent).toContain('biện pháp giảm thiểu (“Khảo sát lại 3 lô”)')
  // Also what is changed while the question stands there.
  const late = setStatus('d', 'submitted')
  await vi.waitFor(() => expect(document.querySelector('[role=alertdialog]')).toBeTruthy())
  documents.update(place, { euReferenceNumber: '25FR' })
  await agree()
  await agree()
  await late
  expect(status()).toBeUndefined()
  const again = setStatus('d', 'submitted')
  await agree()
  await agree()
  await again
  expect(status()).toBe('submitted')
})

test('an exported statement bears nobody’s hand but that of who signed it, or may', async () => {
  await withBackend({})
  setCurrentUser('an', { name: 'An' })
  const may = vi.spyOn(Permissions, 'may').mockReturnValue(true)
  expect([{}, { signedBy: 'An' }, { signedBy: 'Bình' }].map(standsUnder)).toEqual([true, true, false])
  may.mockReturnValue(false)
  expect(standsUnder({})).toBe(false)
})
