/*
 * Plays the corrections dialog through on a test backend: a scripted AI answers, choices are
 * changed, the Word file is exported, and the stored revision is read back. The steps share the
 * module state in `page` and `corrections`, so each builds on what the one before left there, and
 * the clean-up resets both after each test. A second, plain test checks the names of exported
 * files.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import { readRevision } from '#kiemsoatvanban/revisions/read'
import { luuBanSuaTuChinh } from '#kiemsoatvanban/revisions/save'
import type { DocumentRevision } from '#records/document-revisions'
import { setCurrentUser } from '#utils/current-user'
import { TU_CHINH_PROMPT } from './core/prompt'
import { wordFileName } from './core/notes'
import { chonSuaTuChinh, chonTatCaTuChinh, closeTuChinh, openTuChinh, xuatWordTuChinh } from './screen'
import { corrections } from './state'

const said = () => document.getElementById('toasts')?.textContent ?? ''
/**
 * One string per card, in the order of the edits, so that index 1 is the card headed "2.".
 */
const cards = () => [...document.querySelectorAll<HTMLElement>('[data-sua]')].map(({ textContent }) => textContent)
/**
 * Does nothing until a test scripts the AI, so the clean-up can call it without asking.
 */
let stop = () => {}

// Dialog, run and page are module state that would otherwise reach into the next test.
afterEach(() => {
  stop()
  closeTuChinh()
  corrections._tuChinh = null
  Object.assign(page, { currentAnalysis: null, currentFile: null, extractedText: '' })
  document.body.replaceChildren()
})

/**
 * The open text equals the analysed one, so no confirmation holds up the opening. The file is
 * named .docx but holds no package, which forces the export from text. The passed item in front
 * makes the two findings numbers 2 and 3, not 1 and 2.
 */
function opened(text: string) {
  page.extractedText = text
  page.analysedDocument = { fileName: 'to-trinh.v2.docx', text }
  page.currentFile = new File(['not a package'], 'to-trinh.v2.docx')
  page.currentAnalysis = {
    overallScore: 40,
    externalScore: null,
    internalScore: null,
    summary: '',
    inconsistencies: [],
    items: [{ status: 'pass' }, { status: 'fail', regulation: 'Luật A', article: 'Điều 2' }, { status: 'missing' }],
  }
}

test('corrections are composed once, chosen, exported and stored', async () => {
  const backend = await withBackend({}, { as: { uid: 'an', role: 'user' } })
  setCurrentUser('an', { role: 'user', name: 'An' })
  // By index: 0 can be placed, 1 names a passage that the text lacks, and 2 inserts at the very
  // end of the text.
  const edits = [
    { items: [2], kind: 'replace', find: 'hai mươi', replace: 'ba mươi', reason: 'Sai số' },
    { items: [2], kind: 'delete', find: 'không có ở đây', replace: '', reason: '' },
    { items: [3], kind: 'insert_after', find: 'máy in.', replace: '\nĐiều 2.', reason: '' },
  ]
  // Counts calls with the correction prompt alone; a second run would raise it above 1.
  let asked = 0
  stop = scriptAnswers('kiemsoatvanban', ({ system }) => {
    if (system !== TU_CHINH_PROMPT) return undefined
    asked++
    return JSON.stringify({ edits, notDone: [] })
  })
  opened('Mua hai mươi máy in.')
  // Not awaited on purpose: the state is marked as running before the first pause, so the next
  // call finds it and starts no second run.
  const run = openTuChinh()
  await openTuChinh() // shows the run that goes on
  // Closing the dialog must not stop the run, which is awaited after it.
  closeTuChinh()
  await run
  await openTuChinh()
  expect(asked).toBe(1)
  await expect.poll(cards).toHaveLength(3)
  expect(cards()[0]).toMatch(/1\. Sửa · theo điểm #2 Vi phạm/)
  expect(cards()[1]).toContain('⛔ Không tìm thấy đoạn gốc')
  // An unticked edit is no longer tried, so its refusal goes from the card.
  chonSuaTuChinh(1, false)
  await expect.poll(() => cards()[1]).not.toContain('⛔')

  // What cannot be edited as a Word file is built from its text.
  vi.spyOn(console, 'error').mockReturnValue()
  await xuatWordTuChinh(true)
  expect(said()).toContain('Không sửa được trên tệp Word gốc (Tệp không phải Word .docx')
  expect(said()).toContain('Đã xuất to-trinh.v2_danh-dau-sua.docx')
  const stored = () => backend.documents.list('document_revisions')
  // The export starts the storing without waiting for it, hence the polling for an id.
  await expect.poll(() => corrections._tuChinh!.revId).toBeTruthy()
  const { revId } = corrections._tuChinh!
  // `soLoi` is 0 because the edit that cannot be placed was unticked before the export; `daAp`
  // holds indexes from 0, while `diemRef` is keyed by finding numbers from 1.
  expect(backend.documents.get(`document_revisions/${revId}`)).toMatchObject({
    fileName: 'to-trinh.v2.docx',
    kieuGoc: 'docx',
    createdBy: 'an',
    soDiem: 2,
    chon: [true, false, true],
    daAp: [0, 2],
    soLoi: 0,
    diemRef: { 2: { status: 'fail', regulation: 'Luật A', article: 'Điều 2' }, 3: { status: 'missing' } },
    originalPath: `kiemsoatvanban/ban-sua/${revId}/goc.docx`,
    luuXong: true,
  } satisfies Partial<Record<keyof DocumentRevision, unknown>>)
  expect((await readRevision(revId))._nd.revisedText).toBe('Mua ba mươi máy in.\nĐiều 2.')

  // The choices are those already stored, so a second save adds no revision.
  await luuBanSuaTuChinh()
  expect(said()).toContain('Bản chỉnh sửa này đã lưu trong Lịch sử')
  // With nothing chosen, neither saving nor exporting may store anything: the count below stays at
  // 1.
  chonTatCaTuChinh(false)
  await luuBanSuaTuChinh()
  await xuatWordTuChinh(false)
  expect(said()).toContain('Không có chỗ sửa nào áp được vào văn bản')
  expect(stored()).toHaveLength(1)

  // Long texts lie in the file store.
  chonSuaTuChinh(0, true)
  // The passage of edit 0 still opens the new text, so that edit can be applied to it.
  corrections._tuChinh!.vanBan = `hai mươi${'x'.repeat(225_000)}`
  await luuBanSuaTuChinh()
  expect(stored()).toHaveLength(2)
  const long = corrections._tuChinh!.revId
  expect(backend.documents.get(`document_revisions/${long}`)!.textPath).toBe(
    `kiemsoatvanban/ban-sua/${long}/toan-van.json`,
  )
  expect((await readRevision(long))._nd.revisedText).toMatch(/^ba mươix/)
})

// "a.b.pdf" loses its last extension alone; "unknown" and an empty name both fall back to
// "VanBan".
test('names of exported files', () => {
  expect([wordFileName('a.b.pdf', true), wordFileName('unknown', false), wordFileName('', false)]).toEqual([
    'a.b_danh-dau-sua.docx',
    'VanBan_ban-sach.docx',
    'VanBan_ban-sach.docx',
  ])
})
