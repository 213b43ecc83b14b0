/*
 * Seeds two records of one delivery, corrects the deliverer through the dialog, and checks that
 * both records take the new name and that no message speaks of another person.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { RECEIVE_LOG } from '#records/laboratory'
import type { SampleDelivery } from '#records/laboratory-samples'
import { loadReceiveLog, openReceiveMetaModal } from './sample-receive'

test('what two people wrote of one delivery is corrected without a word about the other', async () => {
  const day = { receiveDate: '2027-01-02', factory: 'A4' }
  const backend = await withBackend({
    [`${RECEIVE_LOG}/a`]: { ...day, deliveredBy: '', receiveBy: 'Lan', createdAt: new Date('2027-01-02T01:00:00Z') },
    [`${RECEIVE_LOG}/b`]: { ...day, deliveredBy: 'Nam', receiveBy: '', createdAt: new Date('2027-01-02T01:00:01Z') },
  })
  await loadReceiveLog()
  openReceiveMetaModal('2027-01-02|A4')
  const field = await vi.waitFor(() => document.querySelector<HTMLInputElement>('#rcv-deliveredBy')!)
  // Neither record is complete: the first lacks the deliverer and the second the receiver. The
  // form shows them joined, hence Nam.
  expect(field.value).toBe('Nam')
  field.value = 'Bình'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  ;[...document.querySelectorAll<HTMLButtonElement>('#receiveModal button')].at(-1)!.click()
  const stored = () => backend.documents.list<SampleDelivery>(RECEIVE_LOG).map(({ data }) => data.deliveredBy)
  // Both records have to change. Were only one corrected, the other would still say Nam or
  // nothing.
  await vi.waitFor(() => expect(stored()).toEqual(['Bình', 'Bình']))
  await vi.waitFor(() => expect(document.body.textContent).toContain('Cập nhật thành công!'))
  await new Promise((done) => setTimeout(done, 500)) // what two people changed is told a moment later
  expect(document.body.textContent).not.toContain('người khác')
})
