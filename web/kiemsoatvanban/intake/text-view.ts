// The document's text with its citations, which open what the register knows of them. It is drawn once for each document:
// findings are marked in it afterwards.
import { redraw } from '#components/screens'
import { type LegalReference, page } from '#kiemsoatvanban/page'
import { showRefPopup } from '#kiemsoatvanban/references/popup'
import { intake } from './state'

export const documentViewer = document.createElement('div')
documentViewer.id = 'documentViewer'
documentViewer.className = 'k-lines border rounded bg-white p-3 overflow-auto'
documentViewer.style.maxHeight = '75vh'
documentViewer.addEventListener('click', (event) => {
  const clicked = event.target as Element
  const citation = clicked.closest<HTMLElement>('.legal-ref')
  if (!citation) return
  event.preventDefault()
  if (!clicked.closest('[data-item]')) showRefPopup(event, Number(citation.dataset.ref)) // else its finding is explained
})

/** Line breaks, so that a search across them finds a blank there and no line feed. */
function addText(to: Element, text: string) {
  for (const [at, line] of text.split('\n').entries()) {
    if (at) to.append(document.createElement('br'))
    if (line) to.append(line)
  }
}

/** `refs` in the order of the text, without overlaps. */
export function displayDocument(text: string, refs: readonly LegalReference[]) {
  if (!page.pdfBlobUrl) intake.viewer = 'analysis'
  documentViewer.scrollTop = 0
  if (!refs.length) documentViewer.textContent = text
  else {
    documentViewer.replaceChildren()
    let end = 0
    for (const [at, { startIndex, endIndex }] of refs.entries()) {
      addText(documentViewer, text.slice(end, startIndex))
      const citation = document.createElement('a')
      citation.className = 'legal-ref'
      citation.href = '#ref'
      citation.dataset.ref = String(at)
      addText(citation, text.slice(startIndex, endIndex))
      documentViewer.append(citation)
      end = endIndex
    }
    addText(documentViewer, text.slice(end))
  }
  redraw()
}
