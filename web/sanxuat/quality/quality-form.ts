// The form of a quality test: the chosen batch decides which readings it asks for.
import { type Form, type FormField, ModalForm } from '#components/forms/modal-form'
import { redraw } from '#components/screens'
import { QUALITY_TEST_FIELDS, sampleTypes } from '#records/quality-tests'
import { latexReadings, type QualityReading, readingFault, svrReadings } from '#sanxuat/quality/core/quality-readings'
import { SxPerm } from '#sanxuat/perm'
import { dayOf, today } from '#utils/dates'
import { notify } from '#utils/notify'
import { testsReading, offeredBatches, saveTest, takesLatex, type StoredTest, tests } from './quality-tests'

/**
 * The test being edited, undefined for a new one. openTestModal sets it before the modal opens,
 * because the hidden rules of the fields and onSave both read it.
 */
let stored: StoredTest | undefined
let form: Form | undefined

/**
 * Passing `stored` lets a test whose batch is no longer offered keep its own set of readings. An
 * empty choice becomes '' before the lookup.
 */
const latex = (batchId: unknown) => takesLatex(String(batchId ?? ''), stored)
const reading =
  (ofLatex: boolean) =>
  ({ key, id, label, max, usual }: QualityReading): FormField => ({
    key,
    id,
    label,
    max,
    usual,
    type: 'number',
    // Evaluated against the batch chosen at that moment: for a latex batch the SVR fields
    // (`ofLatex` false) are hidden and the latex fields show, and the other way round.
    hidden: ({ batchId }) => latex(batchId) !== ofLatex,
  })

const modal = ModalForm.create<Record<string, unknown>>('testModal', {
  reopen: (id) => openTestModal(id),
  titleConfig: { create: 'Nhập Kết Quả Kiểm Tra', edit: 'Chỉnh Sửa Kết Quả Kiểm Tra' },
  missing: 'Vui lòng nhập đầy đủ thông tin bắt buộc',
  holds: QUALITY_TEST_FIELDS,
  fields: [
    { key: 'testNo', id: 'testNo', label: 'Số phiếu', required: true, autoGenerate: 'KQ' },
    { key: 'date', id: 'testDate', label: 'Ngày kiểm tra', type: 'date', required: true, defaultValue: () => today() },
    { key: 'batchId', id: 'testBatchId', label: 'Lô sản xuất', type: 'select', required: true },
    {
      key: 'sampleType',
      id: 'testSampleType',
      label: 'Loại mẫu',
      type: 'select',
      defaultValue: 'raw',
      options: Object.entries(sampleTypes).map(([value, label]) => ({ value, label })),
    },
    { key: 'readings', type: 'section', label: 'Chỉ tiêu' },
    ...svrReadings.map(reading(false)),
    ...latexReadings.map(reading(true)),
    {
      key: 'result',
      id: 'testResult',
      label: 'Kết quả',
      type: 'select',
      defaultValue: 'passed',
      options: [
        { value: 'passed', label: 'Đạt' },
        { value: 'failed', label: 'Không đạt' },
      ],
    },
    { key: 'notes', id: 'testNotes', label: 'Ghi chú', type: 'textarea', rows: 2, full: true },
  ],
  onChange: redraw,
  onOpen: (_record, _id, opened) => {
    // Kept so that saveOpenTest and closeTestModal can reach the form from outside the modal.
    form = opened
    redraw()
  },
  onSave: async ({ testNo, date, batchId, sampleType, result, notes, ...readings }) => {
    // Only the set that the batch asks for counts here, so a value left in a hidden field of the
    // other set can't pass for a reading.
    const asked = (latex(batchId) ? latexReadings : svrReadings).map(({ key }) => readings[key])
    // A 0 is a reading: impurities of 0 with all else blank may be saved, six blanks may not.
    if (asked.every((value) => value === null || value === undefined)) {
      notify('Nhập ít nhất một chỉ tiêu', 'error')
      return false
    }
    const fault = readingFault(readings)
    if (fault) {
      notify(fault, 'error')
      return false
    }
    const values = { testNo: testNo.trim(), date, batchId, sampleType, notes: notes.trim(), readings }
    // The choice 'passed' or 'failed' ends here; the record holds a boolean. `stored` goes along
    // so that saveTest can write the differences alone.
    await saveTest({ ...values, passed: result === 'passed' }, stored)
  },
})

/** Without an id for a new test. */
export function openTestModal(id?: string): void {
  stored = id ? tests.find((test) => test.id === id) : undefined
  // An id that is not in the loaded list opens nothing.
  if (id && !stored) return
  if (!SxPerm.guard('kcs', id ? 'edit' : 'create')) return
  // Held for the callback below, since a later opening gives `stored` another value.
  const of = stored
  modal.setFieldOptions('batchId', () => {
    const list = offeredBatches.map((batch) => ({ value: batch.id, label: `${batch.batchNo} - ${batch.product}` }))
    if (of?.batchId && !list.some(({ value }) => value === of.batchId))
      list.push({ value: of.batchId, label: of.batchNo || of.batchId }) // an older batch than those offered
    // An empty list says that batches are still being read only until the first reading is done.
    const label = list.length || testsReading.done ? '-- Chọn lô sản xuất --' : 'Đang đọc các lô…'
    return [{ value: '', label }, ...list]
  })
  if (!stored) return modal.open()
  // The readings lie nested in the record but are flat fields in the form, so they are spread out,
  // and `passed` turns back into a choice.
  const { testResults, passed, date, sampleType, ...rest } = stored
  modal.open({
    ...rest,
    ...testResults,
    sampleType: sampleType || 'raw',
    date: dayOf(date),
    result: passed === true ? 'passed' : 'failed',
  })
}
/**
 * Does nothing before a form was first opened.
 */
export const saveOpenTest = () => form?.save()
export const closeTestModal = () => form?.close()
