/*
 * Drives the contract form through its dialog and checks what ends up among the documents of a
 * test backend. Each test builds the three mount points of the page, seeds documents under their
 * paths, opens the form on contract 'a', sets a field, fires its events and saves. Saving goes on
 * after save() has returned, so the tests poll with vi.waitFor before they look at the result.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { show } from '#components/screens'
import { CONTAINERS } from '#records/containers'
import { BUYERS, ORDERS } from '#records/orders'
import { loadBuyers } from './contract-store'
import { orderForm } from './contract-form'

test('an old contract whose tonnes are corrected leaves the catalog of buyers as it was corrected since', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('page', () => '')
  // The contract keeps the buyer's old name and number, while the catalog seeded below already
  // says Rheingummi SE and DE222.
  const old = { buyerName: 'Rheingummi GmbH', buyerCountry: 'Đức', buyerEori: 'DE111' }
  const { documents } = await withBackend({
    [`${ORDERS}/a`]: { ...old, orderCode: 'HD-1', channel: 'eudr', tons: 60, contractDate: '2026-12-11' },
    [`${BUYERS}/renamed`]: { name: 'Rheingummi SE', country: 'Đức', eori: 'DE222', tollPartnerId: '' },
  })
  await loadBuyers(true)
  const correct = async (name: string, value: string) => {
    await orderForm.openModal('a')
    const field = document.querySelector<HTMLInputElement>(`#order-${name}`)!
    field.value = value
    for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }))
    orderForm.save()
    await vi.waitFor(() => expect(document.querySelector('#orderModal')).toBeNull(), 10_000)
  }
  const names = () =>
    documents
      .list<{ name: string }>(BUYERS)
      .map(({ data }) => data.name)
      .sort()
  await correct('tons', '61')
  expect(documents.get(`${ORDERS}/a`)).toMatchObject({ ...old, tons: 61 })
  await correct('buyerName', 'Caoutchouc SAS')
  // The save does not wait for the catalog, so a closed dialog does not yet mean the new name is
  // there. Had the first correction brought back 'Rheingummi GmbH', three names would stand here.
  await vi.waitFor(() => expect(names()).toEqual(['Caoutchouc SAS', 'Rheingummi SE']), 10_000)
})

test('who gives a contract another buyer after goods have left is asked first', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('page', () => '')
  const { documents } = await withBackend({
    [`${ORDERS}/a`]: { orderCode: 'HD-1', buyerName: 'Rheingummi GmbH', channel: 'eudr', tons: 60 },
    [`${CONTAINERS}/left`]: { containerCode: 'CONT-1', status: 'shipped', orderId: 'a' },
    [`${CONTAINERS}/here`]: { containerCode: 'CONT-2', status: 'packing', orderId: 'a' },
  })
  await orderForm.openModal('a')
  const field = document.querySelector<HTMLInputElement>('#order-buyerName')!
  field.value = 'Nordreifen AB'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  orderForm.save()
  const asked = () => document.querySelector('#dialogs')!.textContent
  await vi.waitFor(() => expect(asked()).toContain('CONT-1 đã xuất cho Rheingummi GmbH'), 10_000)
  // The question comes before the write, so the stored contract still names the old buyer while it
  // is open.
  expect(documents.get(`${ORDERS}/a`)).toMatchObject({ buyerName: 'Rheingummi GmbH' })
})
