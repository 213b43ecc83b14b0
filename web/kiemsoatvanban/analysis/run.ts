// Checks the open document against the laws and the company's own rules.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { html, nothing } from 'lit-html'
import { goToTab } from '#components/page/frame'
import { withProgress } from '#components/page/progress'
import { redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import { callAI } from '#kiemsoatvanban/ai'
import {
  type Batch,
  hideAnalysisProgress,
  showAnalysisProgress,
  updateAnalysisStep,
} from '#kiemsoatvanban/analysis-progress'
import { showComparisonBanner } from '#kiemsoatvanban/cases/banner'
import { saveAnalysis } from '#kiemsoatvanban/cases/save'
import { page } from '#kiemsoatvanban/page'
import { matchLaw } from '#kiemsoatvanban/references/core/citations'
import { displayResults } from '#kiemsoatvanban/results/display'
import type { Analysis } from '#records/assessments'
import { INTERNAL_DOCUMENTS, type InternalDocument } from '#records/internal-documents'
import { LEGAL_DOCUMENTS } from '#records/legal-documents'
import { today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { readMany } from '#utils/lists/whole-collection'
import { runBatches } from './batches'
import { mergeAnswers, readAnswer, readScanAnswer } from './core/answers'
import { cleanFindings } from './core/clean'
import { buildSharedContext, cutBatches, SCAN_PROMPT, SCAN_TEXT } from './core/request'
import { type Law, selectDocuments, type Selection } from './core/select'

const STEPS = ['Gửi AI đối chiếu từng đợt văn bản', 'Tổng hợp kết quả', 'Kiểm tra lại trích dẫn', 'Lưu kết quả']

/**
 * Shared by both entry points below, so a text analysis and a scan cannot run at the same time. It
 * also disables the button in analysisActions, which is why changes to it go with a redraw.
 */
let running = false

/** The texts are read when they are needed: the page keeps none. */
async function chooseDocuments(upload: string): Promise<Selection> {
  const [laws, rules] = await Promise.all([
    readMany<Omit<Law, 'id'>>(collection(db, LEGAL_DOCUMENTS)),
    readMany<InternalDocument>(collection(db, INTERNAL_DOCUMENTS)),
  ])
  // The id is spread last, so the key of the record wins over an id field that its data may hold.
  const register = laws.map(({ id, data }): Law => ({ ...data, id }))
  // The register may not have been there yet when the document was opened.
  const references = page.detectedReferences.map((one) => ({
    ...one,
    matchedLegalDocId: one.matchedLegalDocId || (matchLaw(one.text, register)?.id ?? ''),
  }))
  // The day is passed in rather than read inside, which lets the tests fix it and check laws that
  // begin or end on a given day.
  return selectDocuments({ upload, references, register, internal: rules.map(({ data }) => data), today: today() })
}

/**
 * Both entry points hand over their result here. The page is filled first because saveAnalysis
 * gets no argument. The case id is cleared and the banner hidden, as a fresh analysis belongs to
 * no case until somebody files it.
 */
async function take(analysis: Analysis, document: typeof page.analysedDocument) {
  page.currentAnalysis = analysis
  page.analysedDocument = document
  page.currentCaseId = null
  showComparisonBanner()
  await saveAnalysis()
}

/** Goes with the analysis: whoever approves the document must know of it. */
export const unreadWords = () => page.unread && `⚠️ Chưa đối chiếu: ${page.unread}.`

export async function runAIAnalysis() {
  if (running) return
  // Text and file are taken once, before the first await. If another document is opened while the
  // AI works, the result is still stored with the text and name that it was made from.
  const { extractedText: text, currentFile } = page
  if (!text) return showToast('Chưa có văn bản để phân tích', 'warning')
  const unread = unreadWords()
  // No await lies between the check of this flag and this line, so a second click cannot slip in
  // between.
  running = true
  redraw()
  try {
    const selection = await withProgress('Đang chọn văn bản để đối chiếu...', () => chooseDocuments(text))
    const batches = cutBatches(selection.allLegalDocs)
    // One entry for each batch, in the same order. A batch without laws has no numbers to list, so
    // it appears under its label.
    const entries: Batch[] = batches.map(({ laws, label }) => ({
      docs: laws.length ? laws.map(({ number }) => number) : [label],
      status: 'pending',
    }))
    showAnalysisProgress(STEPS, entries)
    const progress = (finished: number) => updateAnalysisStep(0, 'active', `${finished}/${batches.length} đợt`)
    const shared = buildSharedContext(text, selection.intPriority, selection.intOther)
    const { answers, failed, firstError } = await runBatches(batches, shared, entries, progress)
    // One batch that went through is enough to go on: with 2 of 3 failed the rest is still
    // evaluated, with 3 of 3 the first error ends the run.
    if (failed.length === batches.length) throw firstError!
    updateAnalysisStep(0, 'done')

    updateAnalysisStep(1, 'active')
    // The position in answers is the position in batches, so failed ones stay as null here.
    // Filtering them out at this point would attach the wrong labels to what follows.
    const read = answers.map((answer, at) => (answer === null ? null : readAnswer(answer, batches[at]!.label)))
    const readable = read.filter((answer) => answer !== null)
    if (!readable.length) throw new Error('Không đọc được kết quả AI')
    // A batch counts as unchecked if it failed, could not be read or was cut off. With three
    // batches, the second failed and the third cut, both labels are listed, yet the findings of
    // the third are still merged.
    const unchecked = batches.flatMap(({ label }, at) => (!read[at] || read[at].cut ? [label] : []))
    const merged = mergeAnswers(readable)
    updateAnalysisStep(1, 'done', `${merged.items.length} mục`)

    updateAnalysisStep(2, 'active')
    const incomplete = !!unchecked.length && `⚠️ Chưa đối chiếu hết với: ${unchecked.join('; ')}.`
    // Empty parts drop out: unread may be an empty string and incomplete is false when every batch
    // was read in full.
    const summary = [unread, incomplete, merged.summary].filter(Boolean).join(' ')
    // Findings are cleaned against the text and the documents that were sent, so the number of
    // items shown for this step may differ from that of the step before.
    const analysis = { ...merged, summary, items: cleanFindings(merged.items, text, selection.sent) }
    updateAnalysisStep(2, 'done', `${analysis.items.length} mục`)

    updateAnalysisStep(3, 'active')
    // Saving is awaited before anything is displayed: if it throws, the catch reports the run as
    // failed and the results tab is not opened.
    await take(analysis, { fileName: currentFile?.name ?? '', text })
    // firstError is unset when all calls succeeded but an answer was cut or unreadable; the fixed
    // sentence then gives the reason. Without unchecked batches the whole field is undefined.
    const _analysisBatchFail = unchecked.length
      ? {
          count: unchecked.length,
          all: batches.length,
          error: firstError?.message ?? 'Câu trả lời của AI bị cắt hoặc không đọc được',
        }
      : undefined
    displayResults(analysis, { ...selection, _analysisBatchFail })
    showToast(`Phân tích hoàn tất! Điểm: ${analysis.overallScore ?? 'chưa đánh giá'}`, 'success')
    await goToTab('results')
  } catch (error) {
    console.error('[phan-tich]', error)
    showToast(`Phân tích không thành công: ${reasonOf(error)}`, 'error')
  } finally {
    running = false
    hideAnalysisProgress()
  }
}

/**
 * The reader yields a data URL such as "data:image/png;base64,AAAA"; what follows the first comma,
 * here "AAAA", is the bare content. A read error rejects the promise and so reaches the catch of
 * the caller.
 */
async function base64Of(file: Blob) {
  const reader = new FileReader()
  await new Promise((done, fail) => {
    reader.onload = done
    reader.onerror = () => fail(reader.error)
    reader.readAsDataURL(file)
  })
  const address = reader.result as string
  return address.slice(address.indexOf(',') + 1)
}

/** A scan or a photo: the AI reads the file itself. */
export async function runOCRAndAnalysis() {
  const file = page.currentFile
  if (!file || running) return
  running = true
  try {
    const analysis = await withProgress('AI đang đọc và phân tích văn bản...', async () => {
      // Browsers leave the type empty for files they do not recognise. Then the ending decides:
      // "SCAN.PDF" counts as a PDF, anything else as a JPEG image.
      const mimeType = file.type || (/\.pdf$/i.test(file.name) ? 'application/pdf' : 'image/jpeg')
      const part = { mode: 'inline', mimeType, base64: await base64Of(file) }
      const read = readScanAnswer(await callAI(SCAN_PROMPT, SCAN_TEXT, [part]))
      // A scan has no extracted text, so the analysis is stored with an empty one.
      await take(read, { fileName: file.name, text: '' })
      return read
    })
    displayResults(analysis)
    showToast(`Phân tích hoàn tất! Điểm: ${analysis.overallScore ?? 'chưa đánh giá'}`, 'success')
    await goToTab('results')
  } catch (error) {
    console.error('[phan-tich]', error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  } finally {
    running = false
    redraw()
  }
}

/** The buttons below the open document, in `analysisActions`. */
export const showAnalysisActions = () => show('analysisActions', analysisActions)

/**
 * Readers without the right to write get no button, nor does a document without extracted text,
 * since runAIAnalysis would turn it down anyway.
 */
function analysisActions() {
  if (!me.writes || !page.extractedText) return nothing
  return html`<button
    type="button"
    class="btn btn-primary"
    ?disabled=${running}
    aria-busy=${running}
    @click=${runAIAnalysis}
  >
    ${running ? 'Đang phân tích…' : '🔍 Phân tích tuân thủ'}
  </button>`
}
