// First step of the document editor: what the document is, whose it is, and who must read it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { inParts } from '#components/tables/behind'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { STANDARD_LABELS, STANDARDS, TYPE_LABELS } from '#iso/constants'
import { proposeCode } from '#iso/documents/core/codes'
import { calcNextReview } from '#iso/documents/core/review-day'
import { getDeptName } from '#iso/names'
import { allDocs, allPersonnel, whenAllListed } from '#iso/page'
import { choosesDepartment, departmentItems, personItemsOf } from '#iso/pickers/people'
import { DOCUMENT_FIELDS } from '#records/iso-documents'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import type { DocForm } from './form'
import { labelledField, radioButton, setText, textInput, tickBoxes } from './fields'
import { presetReviewer } from './sending-step'

/**
 * Fills in a code for the kind and department chosen so far. It runs from the button beside the
 * code field, which is disabled for a revision just as the field is read-only.
 */
async function suggest(form: DocForm) {
  // The proposal is made against `allDocs`; with a list still loading, a code that is already
  // taken could look free.
  if (!(await whenAllListed())) return showToast('Danh sách tài liệu chưa tải xong, thử lại sau', 'warning')
  // Built after the wait, so it uses what the form holds by then and not what it held when the
  // button was pressed.
  const { code, hint } = proposeCode({ typed: form.docCode, type: form.type, department: form.department }, allDocs)
  // Without a proposal the typed code stays as it is, and the hint tells why.
  if (code) {
    form.docCode = code
    // A mark left from an earlier check would otherwise stay on a field that has just been filled.
    form.wrong.delete('docCode')
  }
  // Replaced on each successful run of this step, so a reason from an earlier attempt does not
  // linger beside a new code.
  form.codeHint = hint
  form.codeWarns = !code
  redraw()
}

/**
 * The department comes first, then the owner, then the reviewer: presetReviewer is handed the form
 * and has to find the new department and owner in it.
 */
function chooseDepartment(form: DocForm, id: string) {
  form.department = id
  // An owner who is not in the personnel list gives undefined here, and is then treated like one
  // from another department.
  const owner = allPersonnel.find((person) => person.id === form.owner)
  // An owner from "kt" stays when "kt" is chosen and is cleared for another department, so the
  // form does not keep a person from outside it. Clearing the department leaves the owner.
  if (id && owner?.department !== id) form.owner = ''
  presetReviewer(form)
  redraw()
}

/** Departments that come with the form; a company has more than a hundred, which nobody sees before he has scrolled. */
const FIRST_DEPARTMENTS = 16

/** A revision leaves its document's department and owner as they are. */
const isRevision = ({ shown }: DocForm) => !!shown?.revisionOfDocId

/**
 * Three outcomes: a searchable list for those who may choose, the name of the fixed department, or
 * a warning when the form has none.
 */
function departmentField(form: DocForm) {
  // Both must hold: even a person who may choose departments gets the fixed field in a revision.
  if (choosesDepartment() && !isRevision(form))
    return searchSelect({
      id: 'docDept',
      label: 'Phòng ban',
      items: departmentItems(),
      value: form.department,
      choose: (id) => chooseDepartment(form, id),
      placeholder: '— Chọn phòng ban —',
    })
  // The note about one's own department is added just when the form's department equals that of
  // the signed-in person; an administrator looking at another department's revision sees the bare
  // name.
  const own = form.department
    ? `${getDeptName(form.department)}${form.department === me.record?.department ? ' [phòng ban của bạn]' : ''}`
    : '⚠️ Bạn chưa được gán phòng ban — liên hệ admin'
  // Disabled and with a single option: it shows the department and writes nothing to the form. It
  // keeps the id of the searchable list, so the field is found under the same name either way.
  return html`<select class="form-select" id="docDept" disabled>
    <option>${own}</option>
  </select>`
}

/**
 * Drawn anew on each redraw from the form alone, so a handler that changes something visible
 * elsewhere in this step has to call redraw.
 */
export function generalStep(form: DocForm) {
  // Worked out at each drawing and not stored in the form. The date and the months both redraw
  // when changed, so the sentence below the months follows them; without a day it says that no
  // reminder will come.
  const next = calcNextReview(form.effectiveDate, form.reviewCycleMonths)
  // The tick boxes receive the form's own arrays, because tickBoxes changes them in place; a copy
  // would lose the ticks. The box of departments is drawn just for the mode "departments", while
  // its ticks stay in the form under the other modes.
  return html`<div class="row g-3">
    ${labelledField(
      'Mã tài liệu',
      html`<span class="input-group"
        >${textInput(form, 'docCode', 'docCode')}${button('Đề xuất mã', () => suggest(form), {
          disabled: !!form.shown?.revisionOfDocId,
        })}</span
      >`,
      'col-12 col-md-6',
      true,
      form.codeHint
        ? html`<div class=${form.codeWarns ? 'form-text text-danger' : 'form-text'}>${form.codeHint}</div>`
        : nothing,
    )}
    ${labelledField('Số lần soát xét', textInput(form, 'currentVersion', 'docVersion'), 'col-6 col-md-3', true)}
    ${labelledField(
      'Ngày ban hành',
      dateField({
        id: 'docEffectiveDate',
        value: form.effectiveDate,
        ...bounds(DOCUMENT_FIELDS, 'effectiveDate'),
        invalid: form.wrong.has('effectiveDate'),
        change: (day) => {
          form.effectiveDate = day
          form.wrong.delete('effectiveDate')
          redraw()
        },
      }),
      'col-6 col-md-3',
      true,
    )}
    ${labelledField('Tên tài liệu', textInput(form, 'title', 'docTitle'), 'col-12', true)}
    ${labelledField(
      'Loại tài liệu',
      html`<select
        class="form-select"
        id="docType"
        @change=${({ target }: Event) => {
          form.type = (target as HTMLSelectElement).value
          redraw()
        }}
      >
        ${choices(
          Object.entries(TYPE_LABELS).map(([value, label]) => ({ value, label })),
          form.type,
        )}
      </select>`,
    )}
    <div class="col-12 col-md-6"><span class="form-label">Phòng ban</span>${departmentField(form)}</div>
    <div class="col-12 col-md-6">
      <span class="form-label">Chủ tài liệu</span>${searchSelect({
        id: 'docOwner',
        label: 'Chủ tài liệu',
        items: personItemsOf(form.department, form.owner),
        value: form.owner,
        choose: (id) => (form.owner = id),
        placeholder: '— Chọn người phụ trách —',
        disabled: isRevision(form),
      })}
    </div>
    ${labelledField(
      'Rà lại sau (tháng)',
      numberField({
        id: 'docReviewCycle',
        value: form.reviewCycleMonths,
        decimals: 0,
        ...bounds(DOCUMENT_FIELDS, 'reviewCycleMonths'),
        change: (months) => {
          form.reviewCycleMonths = String(months ?? '')
          redraw()
        },
      }),
      'col-12 col-md-6',
      false,
      html`<div class="form-text">
        ${next ? html`Sẽ nhắc rà lại vào <b>${showDay(next)}</b>` : 'Tài liệu này sẽ không được nhắc rà lại'}
      </div>`,
    )}
    <fieldset class="col-12">
      <legend class="form-label fs-6">Tiêu chuẩn áp dụng</legend>
      ${tickBoxes(
        STANDARDS.map((value) => ({ value, text: STANDARD_LABELS[value]! })),
        form.standards,
        'docStandard',
      )}
    </fieldset>
    ${labelledField(
      'Mô tả',
      html`<textarea
        class="form-control"
        id="docDescription"
        rows="2"
        .value=${live(form.description)}
        @input=${setText(form, 'description')}
      ></textarea>`,
      'col-12',
    )}
    <fieldset class="col-12">
      <legend class="form-label fs-6">Ai phải đọc và xác nhận</legend>
      ${distribution(form)}
      ${
        form.distributionMode === 'departments'
          ? html`<div class="border rounded p-2 mt-1" id="distDeptsBox">
              ${inParts(departmentItems(), (some) => tickBoxes(some, form.distributionDepts, 'distDeptCheck'), FIRST_DEPARTMENTS)}
              <div class="form-text">Gồm cả các ca, tổ thuộc đơn vị đã chọn.</div>
            </div>`
          : nothing
      }
    </fieldset>
  </div>`
}

/**
 * The three choices share one group name, so the browser keeps a single one selected, and the
 * form's value decides which.
 */
function distribution(form: DocForm) {
  const one = (value: DocForm['distributionMode'], label: string) =>
    radioButton('distributionMode', value, label, form.distributionMode === value, () => {
      // Changes the mode alone; the ticked departments are left for a person who switches back.
      form.distributionMode = value
      // Without this the box of departments would not appear or vanish with the choice.
      redraw()
    })
  // A document stored without a mode opens on the last choice, as formOf gives it "none".
  return [one('departments', 'Theo phòng ban'), one('all', 'Toàn công ty'), one('none', 'Không yêu cầu xác nhận đọc')]
}
