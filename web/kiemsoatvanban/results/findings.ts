// The findings of an analysis, each with the way to its passage in the document.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { narrow } from '#components/page/narrow'
import { convertDatesInText } from '#kiemsoatvanban/core/format'
import { page } from '#kiemsoatvanban/page'
import { highlightIssueInDoc, highlightRegulationInDoc } from '#kiemsoatvanban/references/highlight'
import type { Finding, Inconsistency } from '#records/assessments'
import { severityWord, sourceWord, STATUSES } from './core/words'
import { printedAt } from './export'

/**
 * The title shared by the two controls that call highlightIssueInDoc: the status badge and the
 * quoted passage. The control for a regulation has its own wording, because it looks for the name
 * of the regulation instead.
 */
const PLACE = 'Bấm để xem vị trí trong văn bản'
const plain = 'btn btn-link m-0 p-0 text-start text-wrap'

const sourceBadge = ({ source }: Finding) =>
  html`<span class="small border rounded px-1 text-nowrap">${sourceWord(source)}</span>`

/**
 * Gives a button only when the page holds extracted text and the finding names a regulation;
 * otherwise the bare name, or an empty string, since there is nothing to search in or for. `at` is
 * the position of the finding in the list given to findingsTable, counted from zero. Sorting or
 * filtering before drawing would therefore shift the number that the highlighter receives.
 */
function regulation({ regulation: named = '' }: Finding, at: number) {
  return page.extractedText && named
    ? button(named, () => highlightRegulationInDoc(at), { look: plain, title: 'Bấm để tìm và tô vàng trong văn bản' })
    : named
}

/**
 * A status that STATUSES doesn't know is shown as it was stored, so an unexpected word from the
 * analysis stays readable: "lạ" appears as "lạ". Of the known ones only "fail" and "warning"
 * become buttons; the others are plain badges.
 */
function statusBadge({ status }: Finding, at: number) {
  const known = STATUSES[status ?? '']
  if (!known) return html`<strong>${status}</strong>`
  const badge = html`<strong class="text-nowrap ${known.look}">${known.icon} ${known.word}</strong>`
  return status === 'fail' || status === 'warning'
    ? button(badge, () => highlightIssueInDoc(at), { look: plain, title: PLACE })
    : badge
}

/**
 * Holds just the statuses with an edge of their own. With any other, or with none, content falls
 * back to the green edge.
 */
const EDGES: Record<string, string> = {
  fail: 'border-danger',
  warning: 'border-warning',
  missing: 'border-info',
}

/**
 * The quote from the document and the comparison with the database are drawn independently, so a
 * finding may show both, one or neither. Each is tested after trimming: a quote of a single space
 * leaves out its whole block, heading included. The quote can be pressed only while the page has
 * extracted text.
 */
function content({ status, quote = '', detail = '' }: Finding, at: number) {
  const said = `“${quote.trim()}”`
  return html`${
    quote.trim()
      ? html`<div class="border-start border-4 ps-2 mb-2 ${EDGES[status ?? ''] ?? 'border-success'}">
          <small class="d-block text-secondary">📄 Nội dung file upload:</small>
          ${
            page.extractedText
              ? html`<button type="button" class=${plain} title=${PLACE} @click=${() => highlightIssueInDoc(at)}>
                  ${said}
                </button>`
              : said
          }
        </div>`
      : nothing
  }${
    detail.trim()
      ? html`<div>
          <small class="d-block text-secondary">📚 Đối chiếu CSDL:</small>
          <span class="k-lines">${convertDatesInText(detail)}</span>
        </div>`
      : nothing
  }`
}

/**
 * The order of the cells must follow the seven headings in findingsTable. `at` starts from zero,
 * so the first finding is numbered 1, while the helpers still get 0.
 */
const row = (item: Finding, at: number) =>
  html`<tr>
    <td class="k-num align-top">${at + 1}</td>
    <td class="align-top">${sourceBadge(item)}</td>
    <td class="align-top k-wrap" style="min-width:11rem">${regulation(item, at)}</td>
    <td class="align-top k-wrap" style="min-width:7rem">${item.article}</td>
    <td class="align-top">${statusBadge(item, at)}</td>
    <td class="align-top k-wrap" style="min-width:22rem">${content(item, at)}</td>
    <td class="align-top k-wrap k-lines" style="min-width:12rem">${convertDatesInText(item.suggestion ?? '')}</td>
  </tr>`

/**
 * Holds the same parts as a row, built by the same helpers, for narrow layouts. Without column
 * headings an empty cell would mean nothing, so a missing article or suggestion is left out
 * altogether.
 */
const card = (item: Finding, at: number) =>
  html`<li class="list-group-item">
    <div class="d-flex flex-wrap gap-2 align-items-center mb-2">
      <strong>${at + 1}.</strong> ${statusBadge(item, at)} ${sourceBadge(item)}
    </div>
    <div>
      ${regulation(item, at)} ${item.article ? html`<span class="text-secondary">${item.article}</span>` : nothing}
    </div>
    <div class="my-2">${content(item, at)}</div>
    ${
      item.suggestion
        ? html`<div class="k-lines"><strong>Đề xuất:</strong> ${convertDatesInText(item.suggestion)}</div>`
        : nothing
    }
  </li>`

/**
 * Hands row and card straight to map, which supplies the finding and its position; a further
 * parameter on either of them would receive the array itself.
 */
export function findingsTable(items: readonly Finding[]) {
  if (!items.length) return html`<div class="card-body">Không có mục nào cần nhận xét.</div>`
  // Both conditions are read at each drawing, so a redraw while printedAt is set turns the table
  // into cards, and the next one without it brings the table back on a wide screen.
  if (narrow.matches || printedAt)
    // seven columns are too many for a phone and for paper
    return html`<ul class="list-group list-group-flush">
      ${items.map(card)}
    </ul>`
  return html`<div class="k-scroll">
    <table class="table k-table" id="resultsTable">
      <thead>
        <tr>
          ${['STT', 'Nguồn', 'Quy định', 'Điều/Khoản', 'Trạng thái', 'Nội dung', 'Đề xuất'].map(
            (head) => html`<th>${head}</th>`,
          )}
        </tr>
      </thead>
      <tbody>
        ${items.map(row)}
      </tbody>
    </table>
  </div>`
}

/**
 * Severities other than these two get the neutral look, including the empty string that stands in
 * for a missing severity.
 */
const SEVERITY_LOOKS: Record<string, string> = { high: 'k-st bad', medium: 'k-st warn' }

/**
 * Yields nothing for an empty list, so the heading with its count never appears over zero entries.
 */
export const inconsistencyList = (all: readonly Inconsistency[]) =>
  all.length
    ? html`<section class="card">
        <h2 class="card-header h6">⚡ Văn bản nội bộ trái với pháp luật (${all.length})</h2>
        <ul class="list-group list-group-flush">
          ${all.map(
            ({ internalDoc, externalDoc, issue, severity = '', suggestion }) =>
              html`<li class="list-group-item d-grid gap-1">
                <div>
                  <span class=${SEVERITY_LOOKS[severity] ?? 'k-st'}>${severityWord(severity)}</span>
                  <strong>${internalDoc}</strong> ↔ ${externalDoc}
                </div>
                <div class="k-lines">${issue}</div>
                ${suggestion ? html`<div class="k-lines"><strong>Đề xuất:</strong> ${suggestion}</div>` : nothing}
              </li>`,
          )}
        </ul>
      </section>`
    : nothing
