// Withdrawn documents, and the versions that others have replaced.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { choices } from '#components/choices'
import { empty, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import { STANDARD_LABELS, STANDARDS } from '#iso/constants'
import { downloadDocPdfWithWatermark, downloadVersionStamped } from '#iso/detail/downloads'
import { getDocStandards } from '#iso/names'
import { openDocDetail } from '#iso/operations'
import { allDocs, allVersions, isKnown } from '#iso/page'
import { missingDocs, unknownDocs, unknownVersions } from '#iso/unknown'
import type { IsoDocument, IsoVersion } from '#records/iso-documents'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { unaccented } from '#utils/text'

/**
 * Made once here and not inside lists, which runs again when the tab is drawn. Each of the two
 * lists has its own.
 */
const more = unroll()
const moreDocs = unroll()

/**
 * The title promises a stamped copy, so the function passed in has to be one of the stamped
 * downloads.
 */
const copyButton = (download: () => unknown) =>
  button('📄', download, { look: 'btn btn-link', title: 'Tải bản sao có dấu' })

/**
 * The search must already have gone through unaccented, as lists does it, because only the
 * document's side is treated here. An empty search or standard lets everything through. Code,
 * title and note are joined by spaces, so missing ones add no text and a search may run from the
 * code into the title.
 */
const fits = (doc: IsoDocument | IsoVersion, search: string, standard: string) =>
  (!search || unaccented([doc.docCode, doc.title, doc.changeNote].join(' ')).includes(search)) &&
  (!standard || getDocStandards(doc).includes(standard))

const table = (title: string, heads: string[], rows: unknown) =>
  html`<div class="card mb-3">
    <h2 class="card-header h6">${title}</h2>
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack tbl">
        <thead>
          <tr>
            ${heads.map((head) => html`<th>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows}
        </tbody>
      </table>
    </div>
  </div>`

/**
 * Without matches it draws nothing, not even the card, so the other list can stand alone.
 */
function withdrawn(docs: IsoDocument[]) {
  if (!docs.length) return nothing
  const heads = ['Mã', 'Tên', 'Lần SX cuối', 'Ngày HL trước đó', 'File']
  const row = (doc: IsoDocument) =>
    html`<tr>
      <td>${button(html`<b>${doc.docCode}</b>`, () => openDocDetail(doc.id), { look: 'btn btn-link' })}</td>
      <td class="k-wrap">${doc.title}</td>
      <td>${doc.currentVersion}</td>
      <td>${showDay(doc.effectiveDate)}</td>
      <td>${doc.pdfUrl ? copyButton(() => downloadDocPdfWithWatermark(doc.id)) : '—'}</td>
    </tr>`
  // The heading counts all documents that passed the filters, whatever part of them moreDocs
  // draws.
  return table(`📛 Tài liệu hết hiệu lực (${docs.length})`, heads, moreDocs(docs, 5, row, 'tài liệu'))
}

/**
 * The rows come from the versions themselves, with their own code and title, so no document has to
 * be looked up for them. The PDF leaves with a stamp, while the Word or Excel file is opened by a
 * plain link.
 */
function earlier(versions: IsoVersion[]) {
  if (!versions.length) return nothing
  const heads = ['Mã', 'Tên', 'Lần SX', 'Hiệu lực từ → đến', 'Ghi chú', 'File']
  const row = (version: IsoVersion) =>
    html`<tr>
      <td><b>${version.docCode}</b></td>
      <td class="k-wrap">${version.title}</td>
      <td>Lần ${version.version}</td>
      <td>${showDay(version.effectiveFrom)} → ${showDay(version.effectiveTo)}</td>
      <td class="k-wrap">${version.changeNote}</td>
      <td>
        ${version.pdfUrl ? copyButton(() => downloadVersionStamped(version)) : nothing}
        ${
          version.softUrl
            ? html`<a
                href=${safeUrl(version.softUrl)}
                target="_blank"
                rel="noopener"
                title="Mở file Word/Excel"
                aria-label="Mở file Word/Excel"
                >📝</a
              >`
            : nothing
        }
      </td>
    </tr>`
  return table(`🕒 Các lần soát xét trước đó (${versions.length})`, heads, more(versions, 6, row, 'bản'))
}

/**
 * Reads both filters anew on each drawing, so the two lists follow what is typed and chosen
 * without any state of their own.
 */
function lists() {
  const search = unaccented(typed('searchArchive'))
  const standard = typed('filterArchiveStd')
  const docs = allDocs.filter(
    (doc) => ['expired', 'obsolete'].includes(doc.status ?? '') && fits(doc, search, standard),
  )
  // Backups from before a signature are left out here, although versionFrame shows them with a
  // mark. The latest end of validity comes first, and versions without one go last.
  const versions = allVersions
    .filter((version) => !version.isSignatureBackup && fits(version, search, standard))
    .sort((a, b) => ((a.effectiveTo ?? '') < (b.effectiveTo ?? '') ? 1 : -1))
  // The card for an empty archive needs both lists to be empty and both sources to be known. If
  // one is still unknown, two empty results are returned, so the tab does not claim that nothing
  // is archived.
  if (docs.length || versions.length || !isKnown('docs', 'versions')) return [withdrawn(docs), earlier(versions)]
  const text = 'Khi tài liệu hết hiệu lực hoặc soát xét mới, sẽ hiển thị tại đây.'
  return html`<div class="card">${empty('Lưu trữ trống', text, '🗃️')}</div>`
}

export function view() {
  // As long as unknownDocs has something to show, it takes the place of the whole tab, filters
  // included.
  const unknown = unknownDocs()
  if (unknown) return unknown
  // lists is handed to drawLater as a function and not called here. The names of the two fields
  // must be the ones that lists reads through typed, or the filters would have no effect.
  return html`${missingDocs()}
    <div class="k-bar">
      ${filterSearch('searchArchive', 'Tìm trong lưu trữ', '🔍 Tìm mã, tên, ghi chú…')}
      ${filterSelect(
        'filterArchiveStd',
        'Tiêu chuẩn',
        choices(
          STANDARDS.map((value) => ({ value, label: STANDARD_LABELS[value]! })),
          typed('filterArchiveStd'),
          'Mọi tiêu chuẩn',
        ),
      )}
    </div>
    ${unknownVersions()} ${drawLater(lists)}`
}
