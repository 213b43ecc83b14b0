/*
 * Runs the bulk proposal for disposal from start to end against a test backend, pressing the real
 * dialogs in the page. Records and selection are laid out first, then the proposal is started and
 * its two questions are answered. A progress bar has to appear while it works and be gone
 * afterwards, with all stored records waiting for approval.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { allRecords } from '#iso/page'
import type { IsoRecord } from '#records/iso-records'
import { publish } from '#utils/modules'
import { bulkRequestDisposition, selectedRecordIds } from './selection'

test('while many records are proposed for disposal the page says how far it is', async () => {
  // Twelve is more than one batch of ten, so a second round is needed.
  const records = Array.from({ length: 12 }, (_, at) => ({ recordCode: `BM-${at}`, status: 'active', createdBy: 'an' }))
  const { documents } = await withBackend(
    Object.fromEntries(records.map((record, at) => [`isoRecords/r${at}`, { ...record, isConfidential: false }])),
    { as: { uid: 'an', role: 'user' } },
  )
  publish({ currentUser: { id: 'an' } })
  allRecords.splice(0, Infinity, ...records.map((record, at) => ({ ...record, id: `r${at}` }) as IsoRecord))
  for (const { id } of allRecords) selectedRecordIds.add(id)
  const press = (label: string) =>
    vi.waitFor(() => [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === label)!.click())

  // Not awaited yet: it finishes only after the dialogs below are answered.
  const done = bulkRequestDisposition()
  await vi.waitFor(() => {
    const field = document.querySelector<HTMLTextAreaElement>('.modal textarea')!
    field.value = 'Hết kỳ lưu'
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
  await press('Tiếp tục')
  await press('Gửi đề xuất')
  await vi.waitFor(() => expect(document.querySelector('[role=progressbar]')).toBeTruthy())
  await done
  expect(document.querySelector('[role=progressbar]')).toBeNull()
  expect(documents.list('isoRecords').every(({ data }) => data.status === 'pending_disposal')).toBe(true)
})
