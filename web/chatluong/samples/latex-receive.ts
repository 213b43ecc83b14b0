// The receive book of centrifuged latex: a line for each lot whose sample has reached the laboratory, typed by hand.
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { html, nothing } from 'lit-html'
import { ModalForm } from '#components/forms/modal-form'
import { LATEX_RECEIPT_FIELDS } from '#records/laboratory-fields'
import type { LatexReceipt } from '#records/laboratory-samples'
import { getFormTemplateCode } from '#chatluong/frame/form-templates'
import { latexReceiptList, latexReceiveLog } from './samples'
import { showDay, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { matchesQuery } from '#utils/text'
import { latexBook, latexGrades, removeRecord, rowButton, trimmedFields } from './latex-frame'

/**
 * One form serves new lots and corrections; `onSave` tells them apart by the id. The `latexType`
 * field has no choices in this list, as they depend on the record and are filled in by `onOpen`.
 */
const form = ModalForm.create<LatexReceipt>('latexReceiveModal', {
  fields: [
    { key: 'receiveDate', label: 'Ngày nhận', type: 'date', required: true, defaultValue: () => today() },
    { key: 'latexType', label: 'Loại latex cô đặc', type: 'select', required: true, placeholder: '-- Chọn --' },
    { key: 'batchNM', label: 'Số lô NM', required: true },
    { key: 'volume', label: 'Thể tích lô', type: 'number', unit: 'lít', amount: true, min: 0 },
    { key: 'sender', label: 'Người giao' },
    { key: 'receiver', label: 'Người nhận', defaultValue: () => me.name },
    { key: 'note', label: 'Ghi chú', type: 'textarea', rows: 2, full: true },
  ],
  holds: LATEX_RECEIPT_FIELDS,
  titleConfig: {
    // A function, so the template code is looked up when the title is needed and not when the
    // module loads.
    create: () => `Sổ Nhận Mẫu Latex - Phụ lục 6 (${getFormTemplateCode('PL6')})`,
    edit: 'Chỉnh Sửa Nhận Mẫu Latex',
  },
  missing: 'Vui lòng nhập Ngày, Loại Latex và Số Lô NM',
  // Runs at the opening because the choices differ by record: a new one gets the grades of the
  // standard, a stored one also its own.
  onOpen: (record, _id, opened) => opened.setFieldOptions('latexType', latexGrades(record?.latexType)),
  async onSave(typed, id, shown) {
    const updatedBy = me.id || null
    // Texts are trimmed, the day goes as typed. A volume of 0 or an empty one is stored as null,
    // which the table shows as a dash.
    const record = {
      ...trimmedFields(typed, 'latexType', 'batchNM', 'sender', 'receiver', 'note'),
      receiveDate: typed.receiveDate as string,
      volume: (typed.volume as number | null) || null,
      updatedBy,
    }
    // A correction sends the fields that differ from the values the form was opened with, so
    // `shown` has to come with every id. A new lot goes whole, and its creator is the same user as
    // `updatedBy`.
    if (id) await latexReceiptList.save(changedFields(record, shown!), id, 'Cập nhật nhận mẫu latex thành công!', shown)
    else await latexReceiptList.save({ ...record, createdBy: updatedBy }, undefined, 'Lưu nhận mẫu latex thành công!')
  },
})

/**
 * Passes neither a message nor a label, so the list gets undefined for both.
 */
const remove = (id: string) => removeRecord(latexReceiptList, id, 'Bạn có chắc muốn xóa bản ghi nhận mẫu latex này?')

/**
 * Seven cells in the order of `head` below, then the buttons; a column moved in one place has to
 * move in the other. The form gets a copy of the entry, not the row's own object.
 */
const line = (entry: LatexReceipt) => {
  const { id, receiveDate, latexType, batchNM, volume, sender, receiver, note } = entry
  return html`<tr>
    <td>${showDay(receiveDate)}</td>
    <td>${latexType}</td>
    <td class="k-called"><b>${batchNM}</b></td>
    <td class="k-num k-lead" data-label=${volume ? 'lít' : ''}>${volume ? showNumber(volume) : '-'}</td>
    <td data-label="Giao">${sender}</td>
    <td data-label="Nhận">${receiver}</td>
    <td class="k-wrap">${note}</td>
    <td class="text-end text-nowrap">
      ${me.writes ? [rowButton('✏️', 'Sửa', batchNM, () => form.open({ ...entry })), rowButton('🗑️', 'Xóa', batchNM, () => remove(id))] : nothing}
    </td>
  </tr>`
}

/**
 * Lives as long as the module: `latexBook` writes the typed text into it, and the next drawing
 * filters by it.
 */
const search = { id: 'latexRcvSearch', hint: 'Số lô, loại, người giao', text: '' }

/**
 * Filters the log afresh at each call. An empty table has two messages: nothing recorded so far,
 * or rows that the search hides, with their number so that nobody takes the book for empty.
 */
export const latexReceiveView = () =>
  latexBook({
    list: latexReceiptList,
    name: 'sổ nhận mẫu latex',
    search,
    shown: latexReceiveLog.filter(({ latexType, batchNM, sender, receiver, note }) =>
      matchesQuery(search.text, latexType, batchNM, sender, receiver, note),
    ),
    head: [
      'Ngày nhận',
      'Loại latex cô đặc',
      'Số lô NM',
      ['Thể tích lô (lít)', 'k-num'],
      'Người giao',
      'Người nhận',
      'Ghi chú',
    ],
    bodyId: 'latexRcvLogBody',
    line,
    nothingFound: latexReceiveLog.length
      ? `Không có dòng nhận mẫu latex nào khớp bộ lọc — có ${latexReceiveLog.length} dòng, đổi điều kiện lọc để xem.`
      : '⚠ Chưa ghi nhận lần nhận mẫu latex nào.',
    // The export module is loaded at the click, not with the page, and gets nothing of the search
    // from here.
    exported: async () => (await import('./latex-export')).exportLatexReceiveLog(),
    add: { label: 'Nhận mẫu', open: () => form.open() },
  })
