// The dialog in which a compiler draws up a quality report: a production day, and the lots of it that are complete.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dayPicker } from '#chatluong/frame/day-picker'
import { type Dialog, openDialog, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import type { QualityReport, ReportedLot } from '#records/quality-reports'
import { type Chosen, isChosen } from '#chatluong/reports/core/report-lots-rules'
import { factoryChoices } from '#chatluong/frame/organisation'
import { samples } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { materialSources } from '#chatluong/samples/sources'
import { openQReportDetail } from './report-detail'
import { createDraft, NOT_COMPILER, scanLots } from './report-draft'
import { loadQualityReports } from './report-store'

let type: QualityReport['type'] = 'SVR'
/**
 * Kept at module level, so the day, factory and source of the last time are still chosen when the
 * dialog is opened again. `type` is set back to SVR on each opening.
 */
let chosen: Chosen = { sampleDate: '', factory: '', materialSource: '' }
/**
 * The callback reads `type` and `chosen` when it runs, so both have to be set before `load` is
 * called. It answers null when there is nothing to scan: another type, or no day yet.
 */
const lots = reading('Chưa quét được lô của ngày này.', async () =>
  type === 'SVR' && chosen.sampleDate ? scanLots(chosen) : null,
)

/** After every choice: what is drawn up is always what the dialog shows. */
async function qrScanEligibleLots(change: Partial<Chosen> = {}) {
  chosen = { ...chosen, ...change }
  // The former answer goes first. Otherwise the lots of the previous choice could still be saved
  // under the new day or factory while the scan is running.
  lots.data = undefined
  const found = lots.load()
  if (type !== 'SVR') showToast('Latex sẽ implement Phase sau', 'info')
  else if (!chosen.sampleDate) showToast('Chọn Ngày SX', 'warning')
  // Awaited last, so the hint above appears at once while the caller's promise still lasts until
  // the scan is over.
  await found
}

/**
 * Days are marked for the factory and source chosen now, so the marks change with those fields.
 * Samples without a production day are left out, and the set merges the many lots of one day.
 */
const daysWithLots = () =>
  new Set(samples.flatMap((sample) => (sample.sampleDate && isChosen(chosen, sample) ? [sample.sampleDate] : [])))

const named = ({ pkn, nm, grade }: ReportedLot) => `${pkn} (${nm}, ${grade})`

/**
 * A null answer draws nothing, which is different from a scan that found no lots: that one gets a
 * sentence from `lotsOf`.
 */
const found = () => (lots.loading ? skeleton('Đang tải KQ KN SVR...') : lots.view((scan) => scan && lotsOf(scan)))
function lotsOf({ eligible, skipped }: Awaited<ReturnType<typeof scanLots>>) {
  // The counts cover all lots, while the names below are cut at 30 and 50. With 34 eligible and 3
  // skipped lots it says 37 and 34, names 30 followed by "…", and the draft still takes all 34.
  const total = eligible.length + skipped.length
  if (!total) return html`<p class="mb-0">Không có lô nào trong ngày SX này.</p>`
  return html`<p>
      <b>Tổng:</b> ${total} lô | <b class="text-success">${eligible.length}</b> eligible |
      <b class="text-danger">${skipped.length}</b> thiếu CT
    </p>
    ${
      eligible.length
        ? html`<p>
            <b class="text-success">✓ Đủ điều kiện (mọi CT đã Submit):</b><br />
            ${eligible.slice(0, 30).map(named).join(' · ')}${eligible.length > 30 ? ' …' : ''}
          </p>`
        : nothing
    }
    ${
      skipped.length
        ? html`<p class="mb-0">
            <b class="text-danger">⚠ Bị bỏ qua (CT chưa Submit):</b>
            ${skipped.slice(0, 50).map((lot) => html`<br />• ${named(lot)}: thiếu <b>${lot.waits}</b>`)}
            ${skipped.length > 50 ? html`<br />…` : nothing}
          </p>`
        : nothing
    }`
}

const field = (id: string, label: string, options: unknown, change: (value: string) => unknown) =>
  selectField(id, label, options, change, { look: 'col-12 col-md-6' })

/**
 * Drawn anew from the module's state each time, so the fields show what will be scanned. The type
 * handler sets `type` before it starts the scan, because the scan reads it from there.
 */
const body = () =>
  html`<div class="row g-3 mb-3">
      ${field(
        'qrCreateType',
        'Loại báo cáo',
        choices(
          [
            { value: 'SVR', label: 'SVR' },
            { value: 'LATEX', label: 'Latex' },
          ],
          type,
        ),
        (value) => {
          type = value as typeof type
          return qrScanEligibleLots()
        },
      )}
      <div class="col-12 col-md-6">
        <label class="form-label k-req" for="qrCreateSampleDate">Ngày sản xuất</label>
        ${dayPicker({
          id: 'qrCreateSampleDate',
          value: chosen.sampleDate,
          marked: daysWithLots,
          hint: 'Có lô sản xuất ngày này',
          change: (sampleDate) => void qrScanEligibleLots({ sampleDate }),
        })}
      </div>
      ${field('qrCreateFactory', 'Nhà máy', choices(factoryChoices(), chosen.factory, '— Tất cả nhà máy —'), (factory) => qrScanEligibleLots({ factory }))}
      ${field(
        'qrCreateSource',
        'Nguồn nguyên liệu',
        choices(
          materialSources.map(({ id, name }) => ({ value: id, label: name })),
          chosen.materialSource,
          '— Tất cả —',
        ),
        (materialSource) => qrScanEligibleLots({ materialSource }),
      )}
    </div>
    <div id="qrCreateLots" aria-live="polite" style="min-height:17rem">${found()}</div>`

async function qrCreateDraftReport(dialog: Dialog) {
  // Before the first scan, during a scan and after one with nothing to do there is no data, which
  // counts here as no eligible lots.
  const { eligible = [] } = lots.data ?? {}
  if (!eligible.length) {
    showToast('Không có lô đủ điều kiện', 'warning')
    return false
  }
  const next = 'Sau tạo: TKKL preview PDF + ký số #1 → gửi TPKN duyệt.'
  // False tells the dialog that nothing was saved, both here and for an empty list. Failures of
  // `createDraft` are thrown on from here, before the dialog is closed.
  if (!(await showConfirm(`Tạo báo cáo nháp cho ${eligible.length} lô?\n\n${next}`))) return false
  showToast('Đang gen PDF nháp...', 'info')
  const id = await createDraft(chosen, eligible)
  showToast('✓ Đã tạo nháp + upload PDF. Click chi tiết để ký số.', 'success')
  dialog.close()
  // Reloading comes before opening, so the detail normally finds the new draft in the list.
  // Outside the filtered period it reads the draft by its id.
  await loadQualityReports()
  await openQReportDetail(id)
  return true
}

export function openCreateQualityReportModal() {
  if (!me.may('quality.compile')) return showToast(NOT_COMPILER, 'error')
  type = 'SVR'
  // The reading object is changed in place because `found` and the save button hold on to this
  // same one. Lots and error text of an earlier opening must not show up again.
  Object.assign(lots, { data: null, problem: '' })
  // A day kept from the last time is scanned right away, since its old lots were just cleared.
  // Without one only the samples are loaded, and no hint about a missing day appears on opening.
  openDialog({
    title: '📝 Tạo báo cáo chất lượng',
    size: 'lg',
    guard: false,
    body,
    save: {
      // A getter, so the number on the button follows each scan.
      get label() {
        return lots.data?.eligible.length ? `Tạo nháp (${lots.data.eligible.length} lô)` : 'Tạo nháp'
      },
      busy: 'Đang lập…',
      disabled: () => !lots.data?.eligible.length,
      run: qrCreateDraftReport,
    },
  })
  // Else the calendar marks its days once the samples are there.
  if (chosen.sampleDate) void qrScanEligibleLots()
  else void planLoaded()
}
