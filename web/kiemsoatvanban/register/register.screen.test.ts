/*
 * Runs the register's loading, form, detail dialog and deletion against records handed to
 * withBackend(), then checks the stored documents, the cache in `page` or the text on screen. The
 * cache outlives a single test, so tests that depend on it load with `true` after setting up their
 * own records. The user set by setCurrentUser() decides what is allowed, and must be in place
 * before the action tested. Form fields are found by id in the document, which is emptied after
 * each test.
 */
import { render } from 'lit-html'
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { deleteDuplicateDocs } from './clean-up'
import { loadLegalDocs, loading } from './documents'
import { showLegalDetail } from './detail'
import { closeLegalDocModal, openLegalDocModal, saveLegalDoc } from './editor'
import { lawState } from './state'

/**
 * Minutes after 01:00 UTC on 5 January 2026 (months count from 0), so a higher number is a newer
 * record.
 */
const at = (minute: number) => new Date(Date.UTC(2026, 0, 5, 1, minute))
/**
 * Sets the value without firing an input event; saving therefore has to read the fields
 * themselves.
 */
const type = (id: string, value: string) => ((document.getElementById(id) as HTMLInputElement).value = value)
const said = () => document.getElementById('toasts')?.textContent ?? ''

// A dialog or toast left in the body could satisfy the next test's lookups. Restoring mocks does
// not undo stubGlobal(), which is why the first test calls unstubAllGlobals() itself.
afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

test('the list holds every dated record, newest first, without full texts', async () => {
  // Minutes 0 to 50 give 51 records; the odd ones have a full text, and each has its replacement
  // cleared.
  const laws = Object.fromEntries(
    Array.from({ length: 51 }, (_, minute) => [
      `legal_documents/${minute}`,
      {
        number: `${minute}/2020/NĐ-CP`,
        createdAt: at(minute),
        fullText: minute % 2 ? 'Điều 1' : '',
        replacedBy: '_cleared',
      },
    ]),
  )
  // The extra record has no createdAt and is missing from the expected ids 50 to 0.
  await withBackend({ ...laws, 'legal_documents/undated': { number: '99/2020/NĐ-CP' } })
  await loadLegalDocs(true) // other tests may have read theirs
  expect(page.legalDocsCache.map(({ id }) => Number(id))).toEqual(Array.from({ length: 51 }, (_, at) => 50 - at))
  // Place 1 holds record 49, an odd one with a text. The stored mark '_cleared' arrives as an
  // empty `replacedBy` and a flag of its own, so that it is never shown as a number.
  expect(page.legalDocsCache[1]).toMatchObject({ hasFullText: true, replacedBy: '', _replacedByCleared: true })
  expect(page.legalDocsCache[1]).not.toHaveProperty('fullText')
  expect(page.legalDocsCache[0]!.hasFullText).toBe(false)

  vi.spyOn(console, 'error').mockReturnValue()
  // Cut off only after a good load: the second must report its failure and still leave the 51 laws
  // in the cache.
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')))
  await loadLegalDocs(true)
  vi.unstubAllGlobals()
  expect([loading.failed, page.legalDocsCache.length]).toEqual([true, 51])
})

test('two persons edit a law at the same time, and an unread full text stays', async () => {
  // The unparsable date and the \r\n are there to be kept: neither is edited, so saving must not
  // write back what a form field would make of them.
  const stored = {
    number: '1/2020/NĐ-CP',
    title: 'Cũ',
    issuedDate: 'không rõ',
    fullText: 'Điều 1.\r\nĐiều 2.',
    relatedDocs: [{ title: 'a' }],
    needsReview: true,
    createdAt: at(1),
  }
  const backend = await withBackend({ 'legal_documents/a': stored }, { as: { uid: 'an', role: 'user' } })
  setCurrentUser('an', { role: 'user' })
  await openLegalDocModal('a')
  // Happens after the form was filled, so the form holds an older copy. Saving must keep this
  // issuer and the related document 'b'.
  backend.documents.update('legal_documents/a', {
    issuedBy: 'Chính phủ',
    relatedDocs: [{ title: 'a' }, { title: 'b' }],
  })
  type('ldTitle', ' Mới ')
  type('ldRelNumber', '7') // and never added by its own button
  expect(await saveLegalDoc()).toBe(true)
  // Later keys override those spread from `stored`. `needsReview` stays true after saving; it is
  // `updatedBy` that ends the warning on the law's card.
  expect(backend.documents.get('legal_documents/a')).toMatchObject({
    ...stored,
    createdAt: expect.anything(),
    title: 'Mới',
    type: 'luat',
    status: 'active',
    issuedBy: 'Chính phủ',
    relatedDocs: expect.arrayContaining([{ title: 'a' }, { title: 'b' }, expect.objectContaining({ number: '7' })]),
    updatedBy: 'an',
  })

  await loadLegalDocs(true)
  // The same role that could save a law is refused here, and the refusal is told in a toast.
  await deleteDuplicateDocs()
  expect(said()).toContain('Chỉ quản trị viên mới được xóa văn bản pháp luật')
  closeLegalDocModal()
})

test('a corrected number is corrected in the laws that name it, too', async () => {
  // Records without createdAt do not get into the list, as the first test shows, so each law here
  // needs one.
  const dated = { title: 'a', createdAt: at(1) }
  const { documents } = await withBackend({
    'legal_documents/new': { ...dated, number: '24/2024/NĐ-CP' },
    'legal_documents/old': { ...dated, number: '63/2014/NĐ-CP', replacedBy: '24/2024/NĐ-CP' },
    'legal_documents/other': {
      ...dated,
      number: '1/2020/NĐ-CP',
      amendedBy: '7/2021/NĐ-CP, 24/2024/nđ-cp',
      relatedDocs: [{ relation: 'suadoi', number: '24/2024/NĐ-CP' }, { title: 'b' }],
    },
  })
  setCurrentUser('tester', { role: 'admin' })
  await loadLegalDocs(true)
  await openLegalDocModal('new')
  type('ldNumber', '214/2025/NĐ-CP')
  expect(await saveLegalDoc()).toBe(true)
  expect(documents.get('legal_documents/old')).toMatchObject({ replacedBy: '214/2025/NĐ-CP' })
  // The old number is found despite its lower-case letters and takes the new spelling, while its
  // neighbour and the order of the list stay.
  expect(documents.get('legal_documents/other')).toMatchObject({
    amendedBy: '7/2021/NĐ-CP, 214/2025/NĐ-CP',
    relatedDocs: [{ relation: 'suadoi', number: '214/2025/NĐ-CP' }, { title: 'b' }],
  })
})

// The two laws take different ways. The one marked as expired becomes active and loses the field;
// the one without a status gets the '_cleared' mark, which also stops a replacement from being
// read out of its other fields.
test('a law that was marked as replaced by mistake is put right where it is shown', async () => {
  const wrong = { number: '1/2020/NĐ-CP', title: 'a', createdAt: at(1), replacedBy: '2/2025/NĐ-CP' }
  const { documents } = await withBackend({
    'legal_documents/out': { ...wrong, status: 'expired', expiredDate: '2025-07-01' },
    'legal_documents/named': { ...wrong, number: '3/2020/NĐ-CP' },
  })
  setCurrentUser('tester', { role: 'user' })
  await loadLegalDocs(true)
  // A click does not wait for the save behind it, so the dialog's disappearance serves as the
  // signal that the stored record can be read. The button is found by the beginning of its title.
  const press = async (id: string, title: string) => {
    await showLegalDetail(id)
    document.querySelector<HTMLElement>(`#legalDetailModal [title^="${title}"]`)!.click()
    await expect.poll(() => document.getElementById('legalDetailModal')).toBeNull()
  }
  await press('out', 'Văn bản vẫn còn hiệu lực')
  expect(documents.get('legal_documents/out')).toMatchObject({ status: 'active' })
  expect(documents.get('legal_documents/out')).not.toHaveProperty('replacedBy')
  await press('named', 'Xóa thông tin thay thế')
  expect(documents.get('legal_documents/named')).toMatchObject({ replacedBy: '_cleared' })
})

test('a law that begins tomorrow, or has ended today, is not said to be in force', () => {
  const place = document.createElement('p')
  // Draws into the same paragraph each time, so the text is always that of the latest law. It
  // hides the `said` that reads toasts.
  const said = (name: 'effectiveDate' | 'expiredDate', days: number) => {
    render(lawState({ status: 'active', [name]: addDays(today(), days) }), place)
    return place.textContent!.trim()
  }
  // A law is in force on its first day, but no longer on the day entered as its end: lawState()
  // compares that end with `<=`.
  expect([said('effectiveDate', 0), said('effectiveDate', 1)]).toEqual(['Còn hiệu lực', 'Chưa có hiệu lực'])
  expect([said('expiredDate', 0), said('expiredDate', 1)]).toEqual(['Hết hiệu lực', 'Còn hiệu lực'])
})
