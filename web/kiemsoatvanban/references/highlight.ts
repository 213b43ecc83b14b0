// Leads from a finding to its passage in the document, or to where the document cites the finding's regulation.
import { goToTab } from '#components/page/frame'
import { showToast } from '#components/toast'
import { switchViewerTab } from '#kiemsoatvanban/intake/pdf-view'
import { removeMarks, showBackToResultsBtn, SINGLE_MARKS } from '#kiemsoatvanban/marks'
import { page } from '#kiemsoatvanban/page'
import { finder, findingClues, flexSearch, regulationClues, type Span } from './core/find'
import { markPassage, readView } from './view-marks'

/** The text view of the document, in front; undefined, and said so, where there is none. */
export async function openDocumentText() {
  await goToTab('document')
  // Offered before the checks below, so the way back is there even when no text can be shown.
  showBackToResultsBtn()
  const view = document.getElementById('documentViewer')
  if (!view || !page.extractedText) {
    showToast('Chưa có văn bản để tìm kiếm', 'warning')
    return undefined
  }
  switchViewerTab('analysis')
  return view
}

/**
 * The keys are the class names in `SINGLE_MARKS`, by which `removeMarks` finds a mark again. A
 * look whose class is not listed there would stay in the text.
 */
const LOOKS = {
  'reg-highlight': 'background:#fff3bf;border:1px solid #e0b000',
  'issue-highlight': 'background:#ffe3e3;border:1px solid #e03131',
}

/**
 * Without a mark nothing scrolls or flashes; a DOM that lacks `scrollIntoView` or `animate` still
 * gets its mark.
 */
function markOne(view: Element, span: Span, look: keyof typeof LOOKS) {
  const mark = markPassage(view, span, look, { style: `${LOOKS[look]};border-radius:.2rem;padding:0 .1rem` })
  mark?.scrollIntoView?.({ behavior: 'smooth', block: 'center' })
  mark?.animate?.([{ boxShadow: '0 0 0 .4rem #ffd43b' }, { boxShadow: '0 0 0 0 transparent' }], 3000)
}

/** `index`: the finding's place in the analysis, counted from 0. */
export async function highlightRegulationInDoc(index: number) {
  const item = page.currentAnalysis?.items[index]
  // With no analysis or an index outside it, `item` is undefined and the user stays on the current
  // tab.
  const view = item && (await openDocumentText())
  if (!view) return
  // Old marks go before the view is read, because their removal joins the split text nodes again
  // and the span has to fit the view as it then is.
  removeMarks(SINGLE_MARKS)
  const find = finder(readView(view).text)
  // The first clue that occurs wins, so their order matters: the regulation's number comes before
  // its article, the quote and borrowed words.
  for (const clue of regulationClues(item, page.extractedText)) {
    const span = find(clue)
    if (span) return markOne(view, span, 'reg-highlight')
  }
  showToast(`Không tìm thấy "${(item.regulation ?? '').slice(0, 40)}" trong văn bản`, 'info')
}

export async function highlightIssueInDoc(index: number) {
  const item = page.currentAnalysis?.items[index]
  const view = item && (await openDocumentText())
  if (!view) return
  removeMarks(SINGLE_MARKS)
  const { text } = readView(view)
  const find = finder(text)
  const quote = item.quote?.trim()
  // The stricter search goes first: it keeps letter case and only lets blanks differ. This is also
  // the one place where a quote under 8 characters is tried, since `findingClues` leaves those
  // out.
  let span = quote ? (flexSearch(text, quote) ?? find(quote)) : null
  // Once `span` is set, `??=` no longer calls `find`, so later clues cannot replace an earlier
  // hit.
  for (const clue of findingClues(item)) span ??= find(clue)
  if (span) markOne(view, span, 'issue-highlight')
  else showToast('Không tìm thấy đoạn này trong văn bản', 'info')
}
