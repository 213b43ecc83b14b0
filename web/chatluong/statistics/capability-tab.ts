// How well production keeps the limits of a grade.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import {
  choice,
  type CpkType,
  gradesOffered,
  initCpkTab,
  onCpkTypeChange,
  run,
  runCpkAnalysis,
} from '#chatluong/statistics/capability/capability-analysis'
import { charts } from '#chatluong/statistics/capability/capability-charts'
import { readingBox, readingButton } from '#chatluong/statistics/capability/capability-reading'
import { summary, table } from '#chatluong/statistics/capability/capability-table'
import { numberOf } from '#chatluong/terms/core/lot-identity'
import { factoryChoices } from '#chatluong/frame/organisation'
import { latexSampleList, loadLatexSamples, loadSamples, sampleList } from '#chatluong/samples/samples'
import { same } from '#utils/together/merge'

const set = (field: 'grade' | 'factory' | 'from' | 'to') => (value: string) => {
  choice[field] = value
  redraw()
}

function setType(type: string) {
  choice.type = type as CpkType
  if (type !== 'SVR' && !latexSampleList.fresh) void loadLatexSamples().then(onCpkTypeChange)
  onCpkTypeChange()
}

const fields = () =>
  html`${selectField('cpkType', 'Loại', choices(['SVR', 'Latex'], choice.type), setType)}
    ${selectField('cpkGrade', 'Hạng', choices(gradesOffered(), choice.grade, '-- Chọn --'), set('grade'))}
    ${selectField('cpkFactory', 'Nhà máy', choices(factoryChoices(), choice.factory, 'Tất cả'), set('factory'))}
    <div>
      <label class="form-label" for="cpkFrom">Ngày TN từ</label>
      ${dateField({ id: 'cpkFrom', value: choice.from, change: set('from') })}
    </div>
    <div>
      <label class="form-label" for="cpkTo">đến</label>
      ${dateField({ id: 'cpkTo', value: choice.to, change: set('to') })}
    </div>
    <span class="d-flex gap-2">
      ${busyButton('📊 Phân tích', runCpkAnalysis, { busy: 'Đang tính…' })} ${readingButton()}
    </span>`

const isOld = () => !!run.of && !same(run.of, choice)

export function open() {
  initCpkTab()
  if (!sampleList.fresh) void loadSamples().then(onCpkTypeChange)
}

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
      run.practised.length
        ? html`<p class="alert alert-warning py-2">
            Số liệu tập luyện không được tính: lô ${run.practised.map(numberOf).join(', ')}.
          </p>`
        : nothing
    }
    ${
      run.of
        ? html`<div class="mb-2">${summary()}</div>
            ${readingBox()} ${table()} ${charts()}`
        : html`<div class="card">${empty('Chọn hạng và khoảng ngày, rồi bấm 📊 Phân tích.', nothing, '📊')}</div>`
    }`
