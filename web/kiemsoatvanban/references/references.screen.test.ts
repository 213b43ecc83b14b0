/*
 * Drives the citation screens in a DOM, with a test backend and scripted AI answers: marks in the
 * text, the compliance overlay, the popup and the lookup of missing laws. The screens share the
 * `page` object, so the viewer, its text and the analysis are set anew before each test, while
 * register and citations are set by the tests that need them. Results are read where a user would
 * see them, in marks, popups and toasts, and saved records are read from the backend.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { goBackToResults } from '#kiemsoatvanban/marks'
import { page } from '#kiemsoatvanban/page'
import { setCurrentUser } from '#utils/current-user'
import { LOOKUP_PROMPT } from './core/lookup'
import { detectLegalReferences } from './detect'
import { highlightIssueInDoc, highlightRegulationInDoc } from './highlight'
import { missingLaws, addAllMissingReferencedVbs, setMissingLaws } from './missing'
import { showComplianceOverlay } from './overlay'
import { addRefToCSDL, showRefPopup } from './popup'

/**
 * Texts of the marks in document order. A passage that runs over a line break yields one entry for
 * each piece.
 */
const marks = (look: string) =>
  [...document.querySelectorAll(`#documentViewer .${look}`)].map((mark) => mark.textContent)
/**
 * The text of all toasts together, so the tests look for a part of it and not for the whole.
 */
const said = () => document.getElementById('toasts')?.textContent ?? ''
/**
 * The citation has an element of its own and the last sentence is broken by a `br`, so passages
 * here run over several text nodes.
 */
const markup =
  'Căn cứ <mark class="legal-ref">Nghị định 24/2024/NĐ-CP</mark> về đấu thầu;<br>Phòng Hành chính<br>tự chọn nhà thầu.'

beforeEach(() => {
  document.body.innerHTML = `<div id="documentViewer">${markup}</div>`
  // The same text as the markup shows, with a line feed for each `br`, which is also how readView
  // counts them.
  page.extractedText = 'Căn cứ Nghị định 24/2024/NĐ-CP về đấu thầu;\nPhòng Hành chính\ntự chọn nhà thầu.'
  page.currentAnalysis = {
    overallScore: 50,
    externalScore: null,
    internalScore: null,
    summary: '',
    inconsistencies: [],
    items: [
      { status: 'fail', regulation: 'Luật Đấu thầu', quote: 'Phòng Hành chính  tự chọn', detail: '<b>sai</b>' },
      { status: 'pass', regulation: 'Nghị định 24/2024/NĐ-CP' },
      { status: 'missing', regulation: 'Luật Đất đai 1/2020/QH14', quote: 'không có ở đây' },
    ],
  }
})
afterEach(() => document.body.replaceChildren())

test('findings lead into the text, and the text is whole again afterwards', async () => {
  await highlightIssueInDoc(0)
  expect(marks('issue-highlight')).toEqual(['Phòng Hành chính', 'tự chọn'])
  await highlightRegulationInDoc(1)
  // The new highlight replaces the earlier one. Only the number is marked, since it is the first
  // clue, without the words "Nghị định".
  expect([marks('issue-highlight'), marks('reg-highlight')]).toEqual([[], ['24/2024/NĐ-CP']])
  await highlightRegulationInDoc(2)
  expect(said()).toContain('Không tìm thấy "Luật Đất đai 1/2020/QH14" trong văn bản')

  await showComplianceOverlay()
  expect([marks('overlay-fail'), marks('overlay-pass'), marks('overlay-missing')]).toEqual([
    ['Phòng Hành chính', 'tự chọn'],
    ['24/2024/NĐ-CP'],
    [],
  ])
  // Two of the three items have a place in the text, the failed and the passed one.
  expect(document.getElementById('overlayLegend')!.textContent).toContain('2/3')
  document.querySelector<HTMLElement>('mark.overlay-fail')!.click()
  // The tags must show as letters. Had the detail been put in as HTML, the text content would be
  // just "sai".
  expect(document.getElementById('overlayPopup')!.textContent).toContain('<b>sai</b>')
  await goBackToResults()
  expect(document.getElementById('overlayPopup')).toBeNull()
  // Equal markup proves that the marks are unwrapped and the citation's own mark is kept. It does
  // not tell whether text nodes are still split.
  expect(document.getElementById('documentViewer')!.innerHTML).toBe(markup)
})

test('a cited law is added once, and only with a number', async () => {
  const backend = await withBackend({ 'legal_documents/a': { number: '9/2020/NĐ-CP', title: 'Có rồi' } })
  setCurrentUser('tester', { role: 'user' })
  // The cache is empty but counts as loaded, while the backend already holds 9/2020/NĐ-CP. The
  // popup therefore takes that law for unknown.
  Object.assign(page, { legalDocsCache: [], legalDocsCacheReady: true })
  // Positions used below: 0 is 24/2024/NĐ-CP, 1 is Điều 5, 2 is 9/2020/NĐ-CP and 3 is
  // 4353/QĐ-UBND.
  page.detectedReferences = detectLegalReferences(
    'Nghị định 24/2024/NĐ-CP, Điều 5, Nghị định 9/2020/NĐ-CP, Quyết định 4353/QĐ-UBND',
  )
  const open = (index: number) => {
    const event = new MouseEvent('click', { bubbles: true })
    // An event has no target until it is dispatched, and showRefPopup reads the target to place
    // the card.
    document.querySelector('.legal-ref')!.dispatchEvent(event)
    showRefPopup(event, index)
    return document.getElementById('popupAddBtn')
  }
  // An article has no number to be stored under, so no button is offered.
  expect(open(1)).toBeNull()
  expect(open(3), 'a number without a year').not.toBeNull()
  expect(open(0)).not.toBeNull()
  expect(document.getElementById('popupInfo')!.textContent).toBe('Chưa có trong CSDL.')
  await addRefToCSDL()
  open(0)
  await addRefToCSDL()
  open(2) // somebody else has added it meanwhile
  await addRefToCSDL()
  // One record was there from the start and one is new. Neither the second try with 24/2024 nor
  // the one with 9/2020 added another.
  expect(backend.documents.list('legal_documents')).toHaveLength(2)
  // The id is the number in lower case with hyphens for slashes, which would otherwise divide the
  // path.
  expect(backend.documents.get('legal_documents/24-2024-nđ-cp')).toMatchObject({
    type: 'nghidinh',
    needsReview: true,
    createdBy: 'tester',
  })
})

test('a citation whose wrong replacement was taken out is not said to have ended', () => {
  // The record has no end date or replacement field of its own. Its end follows only from the
  // summary, which names the other law, and from the day that one takes effect.
  const old = { id: 'a', number: '24/2024/NĐ-CP', summary: 'Thay thế bởi Nghị định 9/2025/NĐ-CP', hasFullText: false }
  const next = { id: 'b', number: '9/2025/NĐ-CP', effectiveDate: '2025-07-01', hasFullText: false }
  const said = (_replacedByCleared: boolean) => {
    page.legalDocsCache = [{ ...old, _replacedByCleared }, next]
    page.detectedReferences = detectLegalReferences('Nghị định 24/2024/NĐ-CP')
    const event = new MouseEvent('click', { bubbles: true })
    document.querySelector('.legal-ref')!.dispatchEvent(event)
    showRefPopup(event, 0)
    return document.getElementById('popupInfo')!.textContent
  }
  expect(said(false)).toContain('Đã hết hiệu lực từ 01/07/2025')
  // The shorter wording also rules out a notice of the end without a date.
  expect(said(true)).not.toContain('hết hiệu lực')
})

test('missing laws are looked up, shown, and saved after a yes', async () => {
  const backend = await withBackend()
  setCurrentUser('tester', { role: 'user' })
  page.legalDocsCache = [{ id: 'a', number: '9/2020/NĐ-CP', hasFullText: false }]
  // One law that was asked for, one that the register has in other letter case, and one that
  // nobody asked for.
  const found = [
    { number: '1/2020/QH14', title: 'Luật Mới', type: 'luat' },
    { number: '9/2020/nđ-cp' },
    { number: '3/2021/X' },
  ]
  // The first law is answered twice, to show that it is saved once. Other prompts get no scripted
  // answer.
  const stop = scriptAnswers('kiemsoatvanban', ({ system }) =>
    system === LOOKUP_PROMPT ? JSON.stringify({ laws: [...found, found[0]] }) : undefined,
  )
  setMissingLaws([
    { number: '1/2020/QH14', title: 'Luật' },
    { number: '9/2020/NĐ-CP', title: '' },
  ])
  // Not awaited yet: the run stops at the confirmation, which is answered only further down, so
  // waiting here would never end.
  const run = addAllMissingReferencedVbs()
  await expect.poll(() => document.getElementById('customConfirmDialog')?.textContent).toContain('Luật Mới')
  ;[...document.querySelectorAll('button')].find((one) => one.textContent.trim() === 'Thêm vào CSDL')!.click()
  await run
  stop()
  // Of four answers one is saved: the repeated, the stored and the unasked one do not count.
  expect(said()).toContain('Đã thêm 1 VB!')
  expect(missingLaws).toEqual([])
  expect(backend.documents.get('legal_documents/1-2020-qh14')).toMatchObject({ title: 'Luật Mới', hasFullText: false })
})
