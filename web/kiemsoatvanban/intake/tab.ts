// The tab of the document: a file is opened here, read, looked through, and sent to be checked.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { uploadZone } from '#components/fields/upload-zone'
import { runOCRAndAnalysis, showAnalysisActions, unreadWords } from '#kiemsoatvanban/analysis/run'
import { formatFileSize } from '#kiemsoatvanban/core/format'
import { page } from '#kiemsoatvanban/page'
import { me } from '#utils/me'
import { handleFile, removeFile, SIGNS } from './file'
import { pdfPagesContainer, switchViewerTab } from './pdf-view'
import { intake } from './state'
import { extensionOf } from '#utils/text'
import { documentViewer } from './text-view'

/**
 * Draws the tab from the shared intake and page state, which the file module changes before it
 * asks for a redraw. The step decides what is seen: the upload zone when empty, an offer of
 * reading by AI for a scan, and the statistics and viewers once shown. The two viewers are nodes
 * made once elsewhere and merely placed here, so their contents last from one draw to the next.
 */
export function open() {
  showAnalysisActions()
  redraw()
}

export function view() {
  const { step, viewer } = intake
  const shown = step === 'shown'
  // Parts are hidden and not left out, so pdfPagesContainer has its scrolling parent in every
  // step; renderPdfPages needs that parent while the step is still open. Of the notices at most
  // one appears: a PDF with unread pages gets the offer of AI, a Word file with unread footnotes
  // just the advice to look at them.
  return html`<div id="uploadZone" ?hidden=${step !== 'empty'}>
      ${uploadZone({
        id: 'fileInput',
        text: '📎 Kéo thả hoặc chọn văn bản cần kiểm tra',
        note: 'Word, PDF hoặc ảnh chụp, nhiều nhất 10 MB',
        pick: ([file]) => handleFile(file!),
      })}
    </div>
    ${fileLine()}
    ${
      step === 'scan'
        ? scanOffer('Tệp này là ảnh hoặc bản scan, không có chữ để đọc thẳng. AI có thể đọc và đối chiếu nội dung.')
        : shown && page.unread
          ? page.pdfBlobUrl
            ? scanOffer(`${unreadWords()} AI có thể đọc cả tệp, kể cả những trang này.`)
            : html`<div class="alert alert-info m-0">${unreadWords()} Hãy tự xem lại phần này.</div>`
          : nothing
    }
    <div id="refStats" ?hidden=${!shown}></div>
    <nav class="k-tabs nav nav-pills" id="viewerTabs" aria-label="Cách xem" ?hidden=${!shown || !page.pdfBlobUrl}>
      ${viewerTab('tabOriginal', 'original', '📕 File gốc')} ${viewerTab('tabAnalysis', 'analysis', '📝 Văn bản')}
    </nav>
    <div
      id="originalViewer"
      class="border rounded bg-body-secondary p-3 overflow-auto"
      style="max-height:75vh"
      ?hidden=${!shown || viewer !== 'original'}
    >
      ${pdfPagesContainer}
    </div>
    <div ?hidden=${!shown || viewer !== 'analysis'}>${documentViewer}</div>`
}

function fileLine() {
  const file = page.currentFile
  // Without a file this is '', for which SIGNS has no entry; the card is hidden then, so the empty
  // icon and name are not seen.
  const ext = file ? extensionOf(file.name) : ''
  return html`<div class="card" id="fileInfo" ?hidden=${!file}>
    <div class="card-body py-2 k-bar align-items-center">
      <span class="fs-3" id="fileIcon" aria-hidden="true">${SIGNS[ext]}</span>
      <span class="flex-fill" style="flex-basis:12rem;min-width:0">
        <strong class="d-block text-break" id="fileName">${file?.name}</strong>
        <small class="text-secondary" id="fileMeta"
          >${file ? `${formatFileSize(file.size)} • ${ext.toUpperCase()}` : nothing}</small
        >
      </span>
      <span id="analysisActions" ?hidden=${intake.step !== 'shown'}></span>
      <button type="button" class="btn btn-outline-secondary" @click=${removeFile}>✕ Bỏ tệp</button>
    </div>
  </div>`
}

/**
 * Both the look and aria-current follow intake.viewer, so they change with the draw that
 * switchViewerTab starts; nothing takes the attribute away from the tab behind.
 */
const viewerTab = (id: string, tab: string, label: string) =>
  html`<button
    type="button"
    class=${tab === intake.viewer ? 'nav-link active' : 'nav-link'}
    id=${id}
    aria-current=${tab === intake.viewer ? 'true' : nothing}
    @click=${() => switchViewerTab(tab)}
  >
    ${label}
  </button>`

/**
 * Used for whole scans and for a PDF with some unread pages. Whoever may not write still sees the
 * text, but without the button.
 */
const scanOffer = (text: string) =>
  html`<div class="alert alert-info m-0 k-bar align-items-center" id="ocrOption">
    <span class="flex-fill" style="flex-basis:14rem">${text}</span>
    ${me.writes ? button('🤖 Đọc bằng AI', runOCRAndAnalysis, { look: 'btn btn-primary' }) : nothing}
  </div>`
