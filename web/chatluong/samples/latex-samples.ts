// The sample book of centrifuged latex: what was prepared, for which tests, and how far they are.
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { askReason } from '#components/dialog'
import { goToTab } from '#components/page/frame'
import { ModalForm } from '#components/forms/modal-form'
import { selectField } from '#components/fields/select-field'
import { LATEX_SAMPLES } from '#records/laboratory'
import { LATEX_SAMPLE_FIELDS } from '#records/laboratory-fields'
import type { LatexSample } from '#records/laboratory-samples'
import { latexTests } from '#chatluong/sheets/core/latex'
import { sampleStatusTexts } from '#chatluong/samples/core/sample-book'
import { getFormTemplateCode } from '#chatluong/frame/form-templates'
import { logAuditAction } from '#chatluong/trash/action-log'
import { latexSampleList, latexSamples } from './samples'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { matchesQuery } from '#utils/text'
import { generateLatexBatchPKN, saveLatexSample } from './latex-entry'
import { latexBook, latexGrades, removeRecord, rowButton, trimmedFields } from './latex-frame'
import { printNhanMauLuu } from './sample-list'

/** An older sample without marks is tested for all but its viscosity. */
const isAsked = (sample: Partial<LatexSample>, flag: keyof LatexSample) =>
  flag === 'chkViscosity' ? sample[flag] === true : sample[flag] !== false

/**
 * The checkboxes come from `latexTests`, so a test added there gets its box here. Their defaults
 * ask `isAsked` about an empty sample: a missing mark counts as yes, for `chkViscosity` as no, so
 * a new sample starts with the rest ticked. `generateLatexBatchPKN` is passed without being
 * called; calling it here would fix one number at loading.
 */
const form = ModalForm.create<LatexSample>('latexSampleModal', {
  fields: [
    { key: 'sampleDate', label: 'Ngày soạn', type: 'date', required: true, defaultValue: () => today() },
    { key: 'batchPKN', label: 'Số lô P.KN', defaultValue: generateLatexBatchPKN },
    { key: 'batchNM', label: 'Số lô NM', required: true },
    { key: 'grade', label: 'Hạng dự kiến', type: 'select', required: true, placeholder: '-- Chọn --' },
    { key: 'storage', label: 'Nơi lưu mẫu' },
    { key: 'preparer', label: 'Người soạn', defaultValue: () => me.name },
    { key: 'tests', label: 'Chỉ tiêu kiểm nghiệm', type: 'section' },
    ...latexTests.map(([key, label]) => ({
      key,
      label,
      type: 'checkbox' as const,
      defaultValue: isAsked({}, key),
    })),
    { key: 'note', label: 'Ghi chú', type: 'textarea', rows: 2, full: true },
  ],
  holds: LATEX_SAMPLE_FIELDS,
  titleConfig: {
    create: () => `Soạn Mẫu Latex - Phụ lục 9 (${getFormTemplateCode('PL9')})`,
    edit: 'Chỉnh Sửa Soạn Mẫu Latex',
  },
  missing: 'Vui lòng nhập Ngày, Số Lô NM và Hạng Dự Kiến',
  // The field list gives `grade` no choices. They are set at each opening, together with the grade
  // the record already has.
  onOpen: (record, _id, opened) => opened.setFieldOptions('grade', latexGrades(record?.grade)),
  async onSave(typed, id, shown) {
    // `!!` writes a plain true or false for each test, so a saved mark no longer depends on what a
    // missing one means.
    const record = {
      ...trimmedFields(typed, 'batchPKN', 'batchNM', 'grade', 'storage', 'preparer', 'note'),
      ...Object.fromEntries(latexTests.map(([flag]) => [flag, !!typed[flag]])),
      sampleDate: typed.sampleDate as string,
    }
    // Two states of the same sample: `stored` is what the list holds now, `shown` what the form
    // was opened with. Dropped tests are judged by the first, changed fields by the second.
    const stored = latexSampleList.byId(id)
    if (!stored || !shown) return saveLatexSample(record)
    // An older sample gets its marks.
    const marks = latexTests.filter(([flag]) => stored[flag] === undefined).map(([flag]) => [flag, !!typed[flag]])
    // Labels, not flags, because they go into the question and into the log. A test counts as
    // dropped when its stored mark is true and its box is now empty.
    const dropped = latexTests.filter(([flag]) => stored[flag] && !typed[flag]).map(([, label]) => label)
    // A reason is asked for when a test was dropped, the sample is past `pending` and the user may
    // approve. In other cases `reason` is an empty string, which neither stops the save nor leaves
    // a log entry.
    const isAnswered = dropped.length > 0 && stored.status !== 'pending' && me.may('laboratory.canApprove')
    const reason = isAnswered ? await askReason(`Bỏ chỉ tiêu ${dropped.join(', ')} của mẫu ${stored.batchPKN}?`) : ''
    // Null means that the question was called off, unlike the empty string above. Leaving here
    // keeps the sample as it was.
    if (reason === null) return false
    // `marks` is added separately because `edit` has already filled the missing marks into the
    // shown values. A mark that was undefined, shown as true and left true is no change to
    // `changedFields` and would stay unwritten.
    await saveLatexSample({ ...changedFields(record, shown), ...Object.fromEntries(marks) }, stored, shown)
    // Comes after the save, so a save that throws leaves no entry about tests that were not
    // dropped.
    if (reason) await logAuditAction('drop_tests', LATEX_SAMPLES, stored.id, { reason, metadata: { dropped } })
  },
})

/**
 * Gives the form explicit marks in place of missing ones, so its boxes show what an older sample
 * is tested for: undefined becomes false for `chkViscosity` and true for the other tests.
 */
const edit = (sample: LatexSample) =>
  form.open({ ...sample, ...Object.fromEntries(latexTests.map(([flag]) => [flag, isAsked(sample, flag)])) })

/**
 * Names the sample for the list by its P.KN number; without one there is no label text to pass.
 */
const remove = ({ id, batchPKN }: LatexSample) =>
  removeRecord(
    latexSampleList,
    id,
    'Bạn có chắc muốn xóa mẫu soạn latex này?',
    'Đã xóa mẫu latex! Có thể khôi phục trong Thùng rác.',
    batchPKN && `Mẫu soạn Latex ${batchPKN}`,
  )

/**
 * A status outside these three gets the plain `k-st` look, and its own code as text if
 * `sampleStatusTexts` has no words for it.
 */
const looks = { pending: 'k-st warn', testing: 'k-st info', completed: 'k-st ok' }

/**
 * The cells follow the order of `head` in `latexSamplesView`, one per entry of `latexTests` in the
 * middle. Testing needs a P.KN number but no right to write; editing and deleting need that right,
 * and printing a label needs neither.
 */
const line = (sample: LatexSample) => {
  const { id, sampleDate, batchNM, batchPKN, grade, storage, preparer, status = 'pending' } = sample
  return html`<tr>
    <td>${showDay(sampleDate)}</td>
    <td data-label="Lô NM"><b>${batchNM}</b></td>
    <td class="k-called"><b>${batchPKN}</b></td>
    <td>${grade}</td>
    ${latexTests.map(
      ([flag, name]) =>
        html`<td class=${sample[flag] ? 'text-center' : 'text-center k-off'} data-label=${name}>
          ${sample[flag] ? html`<span class="text-success">✓</span>` : html`<span class="text-secondary">-</span>`}
        </td>`,
    )}
    <td data-label="Lưu">${storage}</td>
    <td>${preparer}</td>
    <td class="k-lead"><span class=${looks[status] ?? 'k-st'}>${sampleStatusTexts[status] ?? status}</span></td>
    <td class="text-end text-nowrap">
      ${batchPKN ? rowButton('🧪', 'Thử nghiệm', batchPKN, () => startLatexTest(id)) : nothing}
      ${me.writes ? rowButton('✏️', 'Sửa', batchPKN, () => edit(sample)) : nothing}
      ${rowButton('🏷️', 'In nhãn mẫu lưu', batchPKN, () => printNhanMauLuu('Latex', id))}
      ${me.writes ? rowButton('🗑️', 'Xóa', batchPKN, () => remove(sample)) : nothing}
    </td>
  </tr>`
}

/** Opens the test sheets of its day, with a row for the lot on each sheet that it needs. */
async function startLatexTest(id: string) {
  // Looks the sample up again at the click, because the list may have changed since the row was
  // drawn. If it is gone, nothing opens.
  const sample = latexSampleList.byId(id)
  if (!sample) return
  const { testSample } = await import('#chatluong/sheets/sheet-latex')
  // Before the change of tab, so the lot has been handed to the sheets when they come into view.
  testSample(sample)
  await goToTab('latex')
}

// ---- the book

const search = { id: 'latexSampleSearch', hint: 'Số lô, P.KN, người soạn', text: '' }
/**
 * An empty string lets every status through. Kept in the module, so the choice outlasts a redraw.
 */
let status = ''

/**
 * The one filter behind the table, the label button and the published function, so the three agree
 * on which samples are shown. Both conditions have to hold: the exact status, if one is chosen,
 * and the search text.
 */
const shownSamples = () =>
  latexSamples.filter(
    (sample) =>
      (!status || sample.status === status) &&
      matchesQuery(search.text, sample.batchNM, sample.batchPKN, sample.preparer),
  )

const statusFilter = () =>
  selectField(
    'latexStatusFilter',
    'Trạng thái',
    choices(
      Object.entries(sampleStatusTexts).map(([value, label]) => ({ value, label })),
      status,
      'Tất cả',
    ),
    (value) => (status = value),
  )

/**
 * The label button filters again at the click and prints what is shown at that moment. It passes a
 * list and an empty id, where the button of a row passes its id alone.
 */
export const latexSamplesView = () =>
  latexBook({
    list: latexSampleList,
    name: 'sổ soạn mẫu latex',
    search,
    filters: html`${statusFilter()}
    ${button('🏷️ In nhãn', () => printNhanMauLuu('Latex', '', shownSamples()), {
      title: 'In nhãn mẫu lưu của các mẫu đang hiện',
    })}`,
    shown: shownSamples(),
    head: [
      'Ngày soạn',
      'Số lô NM',
      'Số lô P.KN',
      'Hạng dự kiến',
      ...latexTests.map(([, label]) => [label, 'text-center'] as const),
      'Nơi lưu mẫu',
      'Người soạn',
      'Trạng thái',
    ],
    bodyId: 'latexSamplesTableBody',
    line,
    nothingFound: latexSamples.length ? 'Không có mẫu nào theo bộ lọc này.' : 'Chưa có mẫu soạn latex nào',
    exported: async () => (await import('./latex-export')).exportLatexSamples(),
    add: { label: 'Soạn mẫu', open: () => form.open() },
  })

// Publishes the function, not a result: whoever calls it gets the samples for the search and
// status of that moment.
publish({ _getFilteredLatexSamples: shownSamples })
