/*
 * Draws the list for a form with one annex, presses its delete button and reads the question that
 * follows.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { drawNow } from '#components/screens'
import { allRecords } from '#iso/page'
import { publish } from '#utils/modules'
import { annexList } from './annex-list'
import { newForm } from './form'

test('who deletes an annex to put a new one in its place reads what becomes of its records', async () => {
  publish({ currentUser: { id: 'an' } })
  const form = newForm()
  // Without a cycle the records would not be counted and the warning would not appear.
  form.annexes.push({ id: 'a', code: 'BM-05', name: 'Sổ nhiệt độ', recordCycle: 'monthly' })
  // Both records belong to one document but to different annexes, so the expected count is 1, not
  // 2.
  allRecords.push({ id: 'r', documentId: 'd', attachmentId: 'a' }, { id: 's', documentId: 'd', attachmentId: 'b' })
  const place = document.body.appendChild(document.createElement('div'))
  render(annexList(form), place)
  place.querySelector<HTMLElement>('[data-annex] .btn-outline-danger')!.click()
  drawNow()
  expect(document.body.textContent).toContain('Đã có 1 hồ sơ lập theo phụ lục này')
})
