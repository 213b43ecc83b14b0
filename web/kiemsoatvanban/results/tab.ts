// The tab of results: scores, laws, findings, and what can be done with them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { goToTab } from '#components/page/frame'
import { empty } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { comparisonBanner } from '#kiemsoatvanban/cases/banner'
import { canBeFiled } from '#kiemsoatvanban/cases/save'
import { openCaseSaveDialog } from '#kiemsoatvanban/cases/save-dialog'
import { openTuChinh } from '#kiemsoatvanban/corrections/screen'
import { page } from '#kiemsoatvanban/page'
import { showComplianceOverlay } from '#kiemsoatvanban/references/overlay'
import type { Analysis } from '#records/assessments'
import { me } from '#utils/me'
import { STATUSES } from './core/words'
import { shown, type Sources } from './display'
import { exportExcel, exportPDF, printedAt } from './export'
import { findingsTable, inconsistencyList } from './findings'
import { expiredLaws, expiringLaws, lawsWithoutContent, stillWithoutContent, lawTree } from './laws'

const secondary = 'btn btn-outline-secondary'

/**
 * Saving to a case and correcting need the right to write; viewing the marks needs extracted text.
 * Exporting and printing are open to everybody who sees the results. The bar is kept off paper by
 * its no-print class.
 */
const buttons = () =>
  html`<div class="k-bar no-print">
    ${
      canBeFiled && me.writes
        ? button('💾 Lưu vào hồ sơ', openCaseSaveDialog, { look: 'btn btn-primary', id: 'btnSaveCase' })
        : nothing
    }
    ${page.extractedText ? button('🖍️ Xem trên văn bản', showComplianceOverlay, { look: secondary }) : nothing}
    ${me.writes ? button('✍️ Tự chỉnh & xuất Word', openTuChinh, { look: secondary }) : nothing}
    <span class="k-push"></span>
    ${busyButton('📊 Xuất Excel', exportExcel, { look: secondary, busy: 'Đang xuất…' })}
    ${button('🖨️ In / PDF', exportPDF, { look: secondary })}
  </div>`

/**
 * The three scores come from the analysis as they are, while the tiles after them count the
 * findings of each known status. A finding with an unknown status is in none of these counts, so
 * they may add up to less than the number of findings. The note tests for a number rather than for
 * truth, so that a total score of 0 still counts as assessed.
 */
const scores = ({ overallScore, externalScore, internalScore, items }: Analysis) =>
  tiles([
    {
      label: 'Điểm tổng thể',
      value: overallScore,
      unit: '/100',
      note: typeof overallScore === 'number' ? '' : 'Chưa đánh giá',
    },
    { label: 'Theo pháp luật', value: externalScore, unit: '/100' },
    { label: 'Theo văn bản nội bộ', value: internalScore, unit: '/100' },
    ...Object.entries(STATUSES).map(([status, { icon, word }]) => ({
      label: `${icon} ${word}`,
      value: items.filter((item) => item.status === status).length,
    })),
  ])

/**
 * Warns that the result rests on a part of the comparison only. With a count of 2 out of 5 it
 * reads "2/5 đợt đối chiếu không trọn vẹn", followed by the recorded error.
 */
const failedBatches = ({ _analysisBatchFail: fail }: Sources) =>
  fail
    ? html`<div class="alert alert-warning m-0" role="alert">
        <strong>${fail.count}/${fail.all} đợt đối chiếu không trọn vẹn, kết quả chưa đầy đủ.</strong>
        Lý do: ${fail.error}
      </div>`
    : nothing

/**
 * Everything is computed anew from the shared state at each drawing, so nothing here may change
 * that state. The sections on laws need the sources; an analysis without them still shows its
 * scores, summary and findings.
 */
export function view() {
  // `shown` is what displayResults was last given. Before that there is no analysis, and the tab
  // offers the two ways to get one: analysing a document or opening a stored result.
  const { analysis, sources } = shown
  if (!analysis)
    return html`<div class="card">
      ${empty(
        'Chưa có kết quả phân tích',
        html`<div class="k-bar justify-content-center mt-2">
          ${button('📄 Mở văn bản để phân tích', () => goToTab('document'), { look: 'btn btn-primary' })}
          ${button('🕘 Xem kết quả đã lưu', () => goToTab('history'), { look: secondary })}
        </div>`,
        '📋',
      )}
    </div>`
  const { fileName } = page.analysedDocument
  // Filtered once and given to both the tree and the table of laws without a text, so that the two
  // agree. A law whose text has been entered since disappears from both at the next drawing.
  const noContent = stillWithoutContent(sources?.noContent ?? [])
  // The summary stands before the laws and the findings, and the footer with the time of printing
  // comes last; it is drawn only while printedAt is set.
  return html`${buttons()} ${comparisonBanner()} ${scores(analysis)} ${sources ? failedBatches(sources) : nothing}
    <section class="card">
      <h2 class="card-header h6">📄 ${fileName || 'Kết quả phân tích'}</h2>
      <div class="card-body k-lines">${analysis.summary || 'AI không viết tóm tắt.'}</div>
    </section>
    ${sources ? [expiredLaws(sources.expired), expiringLaws(sources.expiring)] : nothing}
    <section class="card">
      <h2 class="card-header h6">📋 Các mục đã kiểm tra (${analysis.items.length})</h2>
      ${findingsTable(analysis.items)}
    </section>
    ${inconsistencyList(analysis.inconsistencies ?? [])}
    ${sources ? [lawTree(sources.used, noContent), lawsWithoutContent(noContent)] : nothing}
    ${
      printedAt
        ? html`<footer class="border-top text-end text-secondary small pt-1" id="printFooter">
            Xuất từ Rud Edad Ire Vizi Dur Ev - ${printedAt}
          </footer>`
        : nothing
    }`
}
