// How well production keeps the limits of a grade.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import {
  capabilityChoice,
  type CpkType,
  gradesOffered,
  initCpkTab,
  onCpkTypeChange,
  lastRun,
  runCpkAnalysis,
} from '#chatluong/statistics/capability/capability-analysis'
import { capabilityCharts } from '#chatluong/statistics/capability/capability-charts'
import { readingBox, readingButton } from '#chatluong/statistics/capability/capability-reading'
import { capabilitySummary, capabilityTable } from '#chatluong/statistics/capability/capability-table'
import { lotNumber } from '#chatluong/terms/core/lot-identity'
import { factoryChoices } from '#chatluong/frame/organisation'
import { latexSampleList, loadLatexSamples, loadSamples, sampleList } from '#chatluong/samples/samples'
import { isEqual } from '#utils/together/merge'

/**
 * Makes the change handler of one plain field. The type is kept out of the union because a new
 * type can make the chosen grade invalid, which setType takes care of. The handler changes the
 * choice and redraws but does not calculate: the figures stay those of the last run.
 */
const set = (field: 'grade' | 'factory' | 'from' | 'to') => (value: string) => {
  capabilityChoice[field] = value
  redraw()
}

function setType(type: string) {
  capabilityChoice.type = type as CpkType
  // Latex samples are fetched only when this type is chosen and the list is not fresh. The grades
  // on offer come from those samples, so the check of the grade runs twice: at once with what is
  // at hand, and again when the load is done.
  if (type !== 'SVR' && !latexSampleList.fresh) void loadLatexSamples().then(onCpkTypeChange)
  onCpkTypeChange()
}

const fields = () =>
  html`${selectField('cpkType', 'Loại', choices(['SVR', 'Latex'], capabilityChoice.type), setType)}
    ${selectField('cpkGrade', 'Hạng', choices(gradesOffered(), capabilityChoice.grade, '-- Chọn --'), set('grade'))}
    ${selectField('cpkFactory', 'Nhà máy', choices(factoryChoices(), capabilityChoice.factory, 'Tất cả'), set('factory'))}
    <div>
      <label class="form-label" for="cpkFrom">Ngày TN từ</label>
      ${dateField({ id: 'cpkFrom', value: capabilityChoice.from, change: set('from') })}
    </div>
    <div>
      <label class="form-label" for="cpkTo">đến</label>
      ${dateField({ id: 'cpkTo', value: capabilityChoice.to, change: set('to') })}
    </div>
    <span class="d-flex gap-2">
      ${busyButton('📊 Phân tích', runCpkAnalysis, { busy: 'Đang tính…' })} ${readingButton()}
    </span>`

/**
 * lastRun.of is a copy taken when the run began, so the two are different objects and have to be
 * compared by content. Changing the grade and then changing it back therefore takes the warning
 * away without a new run. Before the first run nothing counts as old.
 */
const isOld = () => !!lastRun.of && !isEqual(lastRun.of, capabilityChoice)

/**
 * The dates and the grade are settled first, so the tab can be drawn without waiting. If samples
 * still have to be loaded, the grade is checked again afterwards against the grades they bring.
 */
export function open() {
  initCpkTab()
  if (!sampleList.fresh) void loadSamples().then(onCpkTypeChange)
}

/**
 * Old figures stay in view under the warning instead of being cleared. The table, the reading and
 * the charts appear once a run has set lastRun.of, even if that run found no results.
 */
export const view = () =>
  html`<div class="k-bar align-items-end mb-2">${fields()}</div>
    ${
      isOld()
        ? html`<p class="alert alert-warning py-2">
            Bộ lọc đã đổi. Số liệu dưới đây là của lần phân tích trước — bấm <b>📊 Phân tích</b> để tính lại.
          </p>`
        : nothing
    }
    ${
      lastRun.practised.length
        ? html`<p class="alert alert-warning py-2">
            Số liệu tập luyện không được tính: lô ${lastRun.practised.map(lotNumber).join(', ')}.
          </p>`
        : nothing
    }
    ${
      lastRun.of
        ? html`<div class="mb-2">${capabilitySummary()}</div>
            ${readingBox()} ${capabilityTable()} ${capabilityCharts()}`
        : html`<div class="card">${empty('Chọn hạng và khoảng ngày, rồi bấm 📊 Phân tích.', nothing, '📊')}</div>`
    }`
