/*
 * Drives the editor, the detail actions and the list through the real DOM, with a test backend in
 * place of the server. The first test is one long story whose steps build on each other: a record
 * of another person is opened, changed behind the form's back and saved, then a new one is made
 * and deleted. What counts is checked in the stored documents, not only on the screen. The second
 * test needs no backend, as it only asks how dates and status are labelled.
 */
import { afterEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import { setCurrentUser } from '#utils/current-user'
import { today } from '#utils/dates'
import { deleteInternalDoc } from './detail'
import { loadInternalDocs, stateOf } from './documents'
import { extractInternalFileText, openInternalDocModal, saveInternalDoc, searchRefLaws, selectRefLaw } from './editor'

const at = new Date('2026-01-05T01:00:00Z')
/**
 * Sets the value without firing an event, which is enough because saving reads the inputs
 * themselves.
 */
const type = (id: string, value: string) => ((document.getElementById(id) as HTMLInputElement).value = value)
const said = () => document.getElementById('toasts')?.textContent ?? ''
const press = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent.trim() === text)!.click()

// Dialogs and messages are attached to the body, so they would otherwise be found by the next
// test.
afterEach(() => document.body.replaceChildren())

test('a document is made, edited by two persons, and deleted by its maker alone', async () => {
  const stored = {
    number: 'QĐ-1',
    title: 'Cũ',
    department: 'Kho',
    fullText: ' Điều 1 ',
    referencedLaws: [{ number: '1/2020/QH14', title: 'Luật A' }],
    relatedInternalDocs: [{ number: 'NQ-1' }],
    createdAt: at,
    createdBy: 'binh',
  }
  const backend = await withBackend({ 'internal_documents/a': stored }, { as: { uid: 'an', role: 'user' } })
  setCurrentUser('an', { role: 'user' })
  await loadInternalDocs(true)
  expect(page.internalDocsCache).toMatchObject([{ id: 'a', hasFullText: true }])
  // The list must stay light: it knows that there is a text but does not carry it.
  expect(page.internalDocsCache[0]).not.toHaveProperty('fullText')

  page.legalDocsCache = [{ id: 'x', number: '2/2020/QH14', title: 'Luật B', hasFullText: false }]
  await openInternalDocModal('a')
  // Plays the colleague who saves while the form is open; both of these changes have to survive
  // the save below.
  backend.documents.update('internal_documents/a', { department: '', referencedLaws: [] })
  // A file without any text, as a scan, takes nothing away.
  await extractInternalFileText({ files: [new File([' '], 'scan.txt')] } as unknown as HTMLInputElement)
  type('intTitle', ' Mới ')
  searchRefLaws('luật b 2/2020')
  selectRefLaw('x', '2/2020/QH14', 'Luật B')
  expect(await saveInternalDoc()).toBe(true)
  expect(backend.documents.get('internal_documents/a')).toMatchObject({
    title: 'Mới',
    department: '',
    fullText: ' Điều 1 ',
    type: 'quydinh',
    scope: 'company',
    status: 'active',
    referencedLaws: [{ number: '2/2020/QH14', title: 'Luật B' }],
    createdBy: 'binh',
    updatedBy: 'an',
  })

  await openInternalDocModal()
  // A refused save leaves the form open, so the two lines that follow fill in the same form.
  expect(await saveInternalDoc()).toBe(false)
  type('intNumber', 'QĐ-2')
  type('intTitle', 'Của tôi')
  expect(await saveInternalDoc()).toBe(true)
  await loadInternalDocs(true)
  const mine = page.internalDocsCache.find(({ number }) => number === 'QĐ-2')!
  expect(mine).toMatchObject({ createdBy: 'an', relatedInternalDocs: [] })

  await deleteInternalDoc('a')
  expect(said()).toContain('Chỉ người tạo hoặc quản trị viên mới được xóa văn bản này')
  // Not awaited yet, since it cannot finish before the confirmation is pressed.
  const gone = deleteInternalDoc(mine.id)
  await expect.poll(() => document.getElementById('customConfirmDialog')).not.toBeNull()
  press('Xóa văn bản')
  await gone
  expect(backend.documents.list('internal_documents')).toHaveLength(1)
  await loadInternalDocs(true)
})

test('a rule of the company has ended on its last day, also when nobody has marked it', () => {
  const labels = [{}, { expiryDate: today() }, { effectiveDate: '2999-01-01' }].map((one) => stateOf(one).label)
  expect(labels).toEqual(['Đang áp dụng', 'Hết hiệu lực', 'Chưa có hiệu lực'])
})
