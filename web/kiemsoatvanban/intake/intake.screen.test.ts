/*
 * Runs the intake against a real document tree: files go through handleFile, and the tests then
 * look at the shared page and intake state, the toasts and the text view. Word files are built in
 * memory. Since the state belongs to modules and outlives a test, removeFile runs before and after
 * each one. The last test opens no file and calls findPieces and placeOf directly.
 */
import { DOMParser as XmlParser } from '@xmldom/xmldom'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { taoDocx } from '#kiemsoatvanban/docx/build'
import { docZip, dongZip } from '#kiemsoatvanban/docx/container'
import { page } from '#kiemsoatvanban/page'
import { findPieces, placeOf } from './core/pdf-text'
import { handleFile, removeFile } from './file'
import { intake } from './state'
import { displayDocument, documentViewer } from './text-view'

const said = () => document.getElementById('toasts')?.textContent ?? ''
const word = (text: string, name: string) => new File([taoDocx([{ loai: 'giu', text, sua: -1 }], {}) as BlobPart], name)

beforeEach(() => removeFile()) // an earlier test file may have left one
afterEach(() => {
  removeFile()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

test('files are taken by their size and ending', async () => {
  // The size is merely declared, so the limit can be tried without filling memory: 10 * 1024 *
  // 1024 = 10485760 bytes pass, one more does not.
  const sized = (bytes: number, name: string) => Object.defineProperty(new File([], name), 'size', { value: bytes })
  await handleFile(sized(10_485_761, 'a.png'))
  expect([page.currentFile, said()]).toEqual([null, expect.stringContaining('File quá lớn (tối đa 10MB)')])
  await handleFile(new File(['x'], 'Report'))
  expect([page.currentFile, said()]).toEqual([null, expect.stringContaining('Định dạng file không hỗ trợ')])
  await handleFile(sized(10_485_760, 'To-trinh.PNG'))
  expect([page.currentFile?.name, intake.step]).toEqual(['To-trinh.PNG', 'scan'])
  expect(said()).toContain('File ảnh/scan - sẽ dùng AI để đọc nội dung')
})

test('a Word file is read, its citations are links, and nothing stays of it', async () => {
  // parseXml looks up the global DOMParser when it is called, so the stub has to stand before the
  // file is handled.
  vi.stubGlobal('DOMParser', XmlParser)
  // With this set, extractText neither loads the register nor waits for it, and citations are
  // matched against the one entry below.
  page.legalDocsCacheReady = true
  page.legalDocsCache = [{ id: 'a', number: '24/2024/NĐ-CP', hasFullText: false }]
  await handleFile(word('Căn cứ Nghị định số 24/2024/NĐ-CP;\nmua <b>máy in</b>', 'a.docx'))
  expect(said()).toContain('Trích xuất thành công - 1 tham chiếu pháp luật')
  expect(page.detectedReferences).toMatchObject([{ matchedLegalDocId: 'a' }])
  expect(documentViewer.querySelector('.legal-ref')!.textContent).toBe('Nghị định số 24/2024/NĐ-CP')
  expect(documentViewer.textContent).not.toContain('\n')
  expect(documentViewer.querySelector('b')).toBeNull()
  displayDocument('một\nhai', [])
  expect(documentViewer.textContent).toBe('một\nhai')

  vi.spyOn(console, 'error').mockReturnValue()
  // A .doc takes the same path as a .docx, so bytes that are no zip package make the read throw.
  await handleFile(new File(['not a package'], 'old.doc'))
  expect(said()).toContain('Lỗi trích xuất: ')
  // The step stays at open because the file is still there, while the text of the first file is
  // gone.
  expect([intake.step, page.extractedText, documentViewer.textContent]).toEqual(['open', '', ''])
})

test('footnotes are no part of the text, and are named as unread', async () => {
  vi.stubGlobal('DOMParser', XmlParser)
  page.legalDocsCacheReady = true
  const parts = await docZip(new Uint8Array(await word('Điều 1', 'a.docx').arrayBuffer()))
  // The separator is the line that Word draws above the notes, so these two elements count as one
  // note.
  const notes = '<w:footnotes><w:footnote w:type="separator" w:id="0"/><w:footnote w:id="2"/></w:footnotes>'
  parts.push({ ten: 'word/footnotes.xml', du: new TextEncoder().encode(notes) })
  await handleFile(new File([dongZip(parts) as BlobPart], 'b.docx'))
  expect([page.extractedText, page.unread]).toEqual(['Điều 1', '1 chú thích cuối trang'])
  removeFile()
  expect(page.unread).toBe('')
})

test('a citation is found in the pages of a PDF, whatever pieces it lies in', () => {
  const sheet = (pageNum: number, ...texts: string[]) => ({ pageNum, text: '', items: texts.map((str) => ({ str })) })
  const pages = [
    sheet(1, 'Ngh', 'ị', ' ', 'định số', '24/2024/NĐ-CP', ' ', 'ị'),
    sheet(2, 'Luật số', '22/2023/QH15 và', 'Luật số 1/2020/QH14'),
  ]
  // Blanks are dropped before comparing, so piece 2 owns no letter and is left out of the first
  // result. The second citation is not on page 1, so from there on its number alone is sought, and
  // on page 2 that lies wholly within piece 1.
  const cases: [string, ReturnType<typeof findPieces>][] = [
    ['Nghị định  số 24/2024/NĐ-CP', { pageNum: 1, pieces: [0, 1, 3, 4] }],
    ['Luật số 22/2023/QH15', { pageNum: 2, pieces: [1] }],
    ['Điều 5', undefined],
    [' ', undefined],
  ]
  for (const [citation, found] of cases) expect(findPieces(pages, citation), citation).toEqual(found)

  // The second axis is flipped, as PDF counts upwards: left is 1.5 * 100 = 150, top is 1200 - 1.5
  // * 700 - 12 * 1.5 = 132, and the letters are 1.5 * 12 = 18 high.
  const upright = [1.5, 0, 0, -1.5, 0, 1200]
  expect(placeOf(upright, { transform: [12, 0, 0, 12, 100, 700], height: 12 }, 1.5)).toEqual({
    left: 150,
    top: 132,
    size: 18,
  })
})
