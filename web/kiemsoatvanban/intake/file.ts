// Takes the file that somebody opens: its text, its citations, and its views.
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { plainText } from '#kiemsoatvanban/core/plain-text'
import { countNotes } from '#kiemsoatvanban/docx/model'
import { fileText, pagesNamed } from '#kiemsoatvanban/file-text'
import { endMarks } from '#kiemsoatvanban/marks'
import { page } from '#kiemsoatvanban/page'
import { detectLegalReferences, updateRefStats } from '#kiemsoatvanban/references/detect'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { isScan, openPdf, pagePieces } from '#utils/papers/pdf-reading'
import { pdfItemsToText } from '#utils/papers/pdf-text'
import { forgetPages, pdf, renderPdfPages, switchViewerTab } from './pdf-view'
import { intake } from './state'
import { extensionOf } from '#utils/text'
import { displayDocument, documentViewer } from './text-view'

/**
 * Turns a picked file into the text, citations and views that the tab shows, with page, pdf and
 * intake as shared state. handleFile checks the file, clears what the last one left and passes the
 * new one to extractText, which reads it by its extension, looks for citations, draws the pages of
 * a PDF and moves intake.step from open to shown or scan. A failed read leaves the step at open,
 * with the file still named. Clearing has to come before the new file is set, because removeFile
 * empties page.currentFile too.
 */
const MOST_BYTES = 10 * 1024 * 1024
/**
 * Also the list of what is accepted: handleFile refuses an extension that has no entry here.
 */
export const SIGNS: Record<string, string> = { pdf: '📕', docx: '📘', doc: '📘', jpg: '🖼️', jpeg: '🖼️', png: '🖼️' }
const isWord = (ext: string) => ext === 'docx' || ext === 'doc'

/** The register is asked for citations as soon as it is there, after six seconds with what it holds. */
const MAX_TRIES = 20
const PAUSE_MS = 300
const pause = () => new Promise((done) => setTimeout(done, PAUSE_MS))

/** The corrections are written into it later: browsers no longer read a file that was saved in Word meanwhile. */
const withBytes = async (file: File) =>
  new File([await file.arrayBuffer()], file.name, { type: file.type, lastModified: file.lastModified })

export async function handleFile(file: File) {
  if (file.size > MOST_BYTES) return showToast('File quá lớn (tối đa 10MB)', 'error')
  const ext = extensionOf(file.name)
  // With "in" instead of hasOwn, a name ending in .constructor would match what every object
  // inherits.
  if (!Object.hasOwn(SIGNS, ext)) return showToast('Định dạng file không hỗ trợ', 'error')
  let kept: File
  try {
    // Copied before removeFile runs, so that a file which cannot be read leaves the one on screen
    // in place.
    kept = await withBytes(file)
  } catch (error) {
    console.error('[intake]', error)
    return showToast(`Lỗi trích xuất: ${reasonOf(error)}`, 'error')
  }
  removeFile()
  page.currentFile = kept
  intake.step = 'open'
  redraw()
  await extractText(kept, ext)
}

/** What was read of the file; an analysis on screen stays. */
function forgetText() {
  endMarks()
  page.extractedText = ''
  page.unread = ''
  page.detectedReferences = []
  page.pdfBlobUrl = ''
  forgetPages()
  void pdf.pdfDocObj?.destroy()
  pdf.pdfDocObj = null
  pdf.pdfPageTexts = []
  documentViewer.replaceChildren()
  updateRefStats([])
}

export function removeFile() {
  page.currentFile = null
  forgetText()
  intake.step = 'empty'
  redraw()
}

export async function extractText(file: File, ext: string) {
  try {
    const found = await withProgress('Đang trích xuất văn bản...', async ({ say }) => {
      const text = isWord(ext) ? await extractDocx(file) : ext === 'pdf' ? await extractPDF(file) : ''
      page.extractedText = text.trim()
      // True of an image, and of a PDF made of scans alone: three empty pages join to two line
      // breaks, which trim turns into ''.
      if (!page.extractedText) return false
      // Not awaited, so that a slow register holds up the text no longer than the loop below
      // allows.
      if (!page.legalDocsCacheReady) void loadLegalDocs()
      for (let look = 0; look < MAX_TRIES && !page.legalDocsCacheReady; look++) await pause()
      page.detectedReferences = detectLegalReferences(page.extractedText)
      const { pdfDocObj } = pdf
      if (pdfDocObj) {
        await renderPdfPages(pdfDocObj, (pages) => say('Đang trích xuất văn bản...', pages, pdfDocObj.numPages))
        // Serves as a sign that there are pages to show, so it must be set before switchViewerTab
        // asks for it. A Word file leaves it '' and gets the text view.
        page.pdfBlobUrl = 'pdf'
      }
      displayDocument(page.extractedText, page.detectedReferences)
      switchViewerTab('original')
      updateRefStats(page.detectedReferences)
      intake.step = 'shown'
      return true
    })
    if (found) showToast(`Trích xuất thành công - ${page.detectedReferences.length} tham chiếu pháp luật`, 'success')
    else if (isWord(ext)) showToast('Không trích xuất được văn bản', 'error')
    else {
      showToast('File ảnh/scan - sẽ dùng AI để đọc nội dung', 'info')
      showOCROption()
    }
  } catch (error) {
    console.error('[intake]', error)
    // Drops what was half read, an opened PDF included, but leaves page.currentFile, so the file
    // line stays and the file can be removed there.
    forgetText()
    showToast(`Lỗi trích xuất: ${reasonOf(error)}`, 'error')
  }
  redraw()
}

export async function extractDocx(file: File) {
  const text = await fileText(file)
  const notes = await countNotes(new Uint8Array(await file.arrayBuffer()))
  if (notes) page.unread = `${notes} chú thích cuối trang`
  return text
}

/** Keeps the opened file and what its pages say. */
export async function extractPDF(file: File) {
  const opened = await openPdf(file)
  // Stored before the pages are read: if one of them fails, forgetText finds the document here and
  // destroys it.
  pdf.pdfDocObj = opened
  pdf.pdfPageTexts = []
  const scans: number[] = []
  for (let pageNum = 1; pageNum <= opened.numPages; pageNum++) {
    const sheet = await opened.getPage(pageNum)
    const items = await pagePieces(sheet)
    const text = plainText(pdfItemsToText(items))
    // Pushed in page order, empty pages too, because pageBlock takes page n from index n - 1.
    pdf.pdfPageTexts.push({ pageNum, text, items })
    if (await isScan(sheet, text)) scans.push(pageNum)
  }
  if (scans.length) page.unread = `trang ${pagesNamed(scans)} (ảnh scan, không có chữ)`
  return pdf.pdfPageTexts.map(({ text }) => text).join('\n')
}

export function showOCROption() {
  intake.step = 'scan'
  redraw()
}
