// The dialog of a nonconformity: from what was found to the check that its correction has worked.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { ask, type Dialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { openFieldForm } from '#components/forms/field-form'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { getPersonName } from '#iso/names'
import { isOwner, ncrOf, isIsoAdmin } from '#iso/page'
import { personItemsOf } from '#iso/pickers/people'
import { NCR_FIELDS, type Nonconformity } from '#records/iso-audits'
import { ISO_NCRS } from '#records/shared-register'
import { collection, db, doc } from '#utils/db'
import { addDays, dayOf, showDay, showDayTime, today } from '#utils/dates'
import { publish } from '#utils/modules'
import {
  ncrStageIndex,
  FIELD_LABELS,
  isLaboratory,
  mayChange,
  mayChangeField,
  type Step,
  statusOf,
  STEPS,
} from './core/register'
import { EFFECTIVENESS, labChip, NCR_ACTION_LABELS, NCR_SEVERITY, NCR_STATUS_LABELS } from './labels'
import { addNcr, changeNcr, type Field, removeNcr, type Source, type Values, valuesOf } from './store'
import { isEqual } from '#utils/together/merge'

interface Form {
  /**
   * For a new entry this is chosen when the dialog opens, not when it is saved. Sending the same
   * form twice therefore meets the same document, and the store answers with the number already
   * given instead of making a second entry.
   */
  id: string
  /** Missing for a new one. */
  ncr?: Nonconformity
  /**
   * Set only when an audit finding starts a new entry; the store then derives the document's id
   * from it and ignores the id above.
   */
  source?: Source
  /**
   * What the fields write into while the person types. It must stay a separate object from shown,
   * or no change could be noticed.
   */
  values: Values
  /** What it began with. */
  shown: Values
  /**
   * Set by a step button just before it saves, and taken out again by save; a plain save leaves it
   * undefined.
   */
  step?: Step
  /**
   * Whether this person may change the entry at all. Single fields can still be closed by
   * mayChangeField.
   */
  edits: boolean
}

/** Days after the recording by which it should be corrected, and checked. */
const DAYS_TO_CORRECT = 30
const DAYS_TO_CHECK = 60

/**
 * Keyed by the entry's labKind; about falls back to the app's front page for a kind that is not
 * listed.
 */
const screens: Record<string, string> = {
  car: 'app-chatluong?tab=8&ht=4',
  nonconforming: 'app-chatluong?tab=5&kt=6',
}

export function ncrStages(status: ReturnType<typeof statusOf>) {
  // The position in NCR_STATUS_LABELS is compared with this index, so the order of those labels
  // has to match the stages. At index 2 the first two steps are marked done, the third is current
  // and the fourth stays plain. At index 3 the last one is shown as done, since nothing follows
  // it.
  const now = ncrStageIndex(status)
  return html`<ol class="list-unstyled d-flex flex-wrap gap-2 mb-3" aria-label="Các bước">
    ${Object.values(NCR_STATUS_LABELS).map(
      (label, at) =>
        html`<li
          class=${at === now ? (now === 3 ? 'k-st ok' : 'k-st info') : at < now ? 'k-st ok' : 'k-st'}
          aria-current=${at === now ? 'step' : nothing}
        >
          ${at + 1}. ${label}
        </li>`,
    )}
  </ol>`
}

export function ncrHistory({ history = [] }: Nonconformity) {
  if (!history.length) return nothing
  // Sorts a copy, because sort works in place and would reorder the history held by the entry
  // itself. The moments are ISO texts, so comparing them as text puts the oldest first.
  return html`<h3 class="h6 mt-4">Lịch sử</h3>
    <ul class="list-unstyled mb-0">
      ${[...history]
        .sort((a, b) => (a.at < b.at ? -1 : 1))
        .map(
          ({ at, action, by, note }) =>
            html`<li class="mb-1">
              <span class="text-secondary">${showDayTime(at)}</span> ${NCR_ACTION_LABELS[action] ?? action} ·
              ${getPersonName(by)}${note ? html`<div class="k-lines ms-3">${note}</div>` : nothing}
            </li>`,
        )}
    </ul>`
}

/**
 * A field with a count here becomes a textarea of that height; one without falls through to a
 * single-line input.
 */
const rows: Partial<Record<Field, number>> = {
  description: 4,
  evidence: 2,
  immediateAction: 2,
  rootCause: 3,
  similarCheck: 2,
  correctiveAction: 3,
  verifyNote: 2,
}

function field(form: Form, name: Field, look = 'col-12') {
  const { values, ncr } = form
  // A new entry has no status or owner to check, so the form's own right is enough; an existing
  // one is also asked field by field.
  const edits = form.edits && (!ncr || mayChangeField(ncr, name, me.id, isOwner()))
  // The redraw runs body again, which works out anew whether the dialog holds unsaved changes.
  const set = (value: string) => {
    values[name] = value
    redraw()
  }
  const id = `ncr_${name}`
  const type = ({ target }: Event) => set((target as HTMLInputElement).value)
  // Marks what any step open from the present status needs, not just one of them. The mark is only
  // a hint: the store checks the needed fields when the step is taken.
  const needed = edits && (name === 'description' || nextSteps(form).some(({ needs }) => needs.includes(name)))
  // The tests run from special to general and the first match wins, so a field that needs its own
  // control must be caught before the last two.
  const input = () => {
    if (name.endsWith('Date'))
      return dateField({ id, value: values[name], change: set, disabled: !edits, ...bounds(NCR_FIELDS, name) })
    // The value is a person's id. Without the right to edit, the name is shown in a disabled
    // input, so that the id does not appear.
    if (name === 'assigneeUid')
      return edits
        ? searchSelect({
            id,
            label: FIELD_LABELS[name],
            items: personItemsOf('', values[name]),
            value: values[name],
            choose: set,
            placeholder: '— Chưa giao —',
          })
        : html`<input class="form-control" id=${id} disabled .value=${getPersonName(values[name]) || 'Chưa giao'} />`
    if (name === 'severity')
      return html`<select class="form-select" id=${id} ?disabled=${!edits} @change=${type}>
        ${choices(
          Object.entries(NCR_SEVERITY).map(([value, one]) => ({ value, label: one.name })),
          values[name],
        )}
      </select>`
    // With live, the value is compared with what the box holds now and not with what was last
    // drawn, so text taken over from somebody else's change replaces what was typed.
    if (rows[name])
      return html`<textarea
        class="form-control"
        id=${id}
        rows=${rows[name]!}
        ?disabled=${!edits}
        .value=${live(values[name])}
        @input=${type}
      ></textarea>`
    return html`<input class="form-control" id=${id} ?disabled=${!edits} .value=${live(values[name])} @input=${type} />`
  }
  return html`<div class=${look}>
    <label class=${needed ? 'form-label k-req' : 'form-label'} for=${id}>${FIELD_LABELS[name]}</label>${input()}
  </div>`
}

/**
 * Empty for a new entry, which has to be recorded before it can move, and for a status from which
 * no step starts.
 */
const nextSteps = ({ ncr }: Form) => (ncr ? STEPS.filter(({ from }) => from === statusOf(ncr)) : [])

function about({ ncr, source }: Form) {
  // The index counts from 0 while people count questions from 1, so index 0 reads as question 1.
  if (!ncr)
    return source
      ? html`<p class="text-secondary">Phát hiện của buổi đánh giá, câu ${source.sourceItemIdx + 1}.</p>`
      : nothing
  const { createdBy, createdAt, labKind = '' } = ncr
  return html`${ncrStages(statusOf(ncr))}
    <p class="text-secondary">
      ${createdAt ? `Ghi nhận ${showDay(dayOf(createdAt))}` : nothing}${createdBy ? ` · ${getPersonName(createdBy)}` : nothing}
    </p>
    ${
      isLaboratory(ncr)
        ? html`<div class="alert alert-info">
            ${labChip} Phiếu của phòng thí nghiệm 17025.
            <a href=${screens[labKind] ?? 'app-chatluong'}>Sửa ở app Chất lượng ↗</a>
          </div>`
        : nothing
    }`
}

/** Its button stands beside the opposite one, and a closed entry is nobody's to change. */
const asksToClose = ({ ncr }: Form) =>
  ask({
    title: `Kết luận có hiệu lực và đóng ${ncr?.ncrCode || 'phiếu'}?`,
    text: [
      ncr?.assigneeUid === me.id && 'Bạn cũng là người khắc phục: nên để người ghi nhận hoặc người khác xác minh.',
      'Sau khi đóng, phiếu không sửa và không mở lại được.',
    ]
      .filter(Boolean)
      .join('\n'),
    yes: 'Đóng phiếu',
    no: 'Xem lại',
  })

function conclusion({ ncr }: Form) {
  // The step "done" empties verifiedBy in the store, so an earlier conclusion disappears once the
  // correction is handed in for checking again.
  if (!ncr?.verifiedBy) return nothing
  const { effectiveness, verifiedBy, verifiedAtStr } = ncr
  return html`<p class="col-12 mb-0">
    ${EFFECTIVENESS[effectiveness ?? '']} Kết luận bởi
    <b>${getPersonName(verifiedBy)}</b>${verifiedAtStr ? ` ngày ${showDay(verifiedAtStr)}` : nothing}
  </p>`
}

function body(form: Form, dialog: Dialog) {
  // Set at each drawing by comparing contents, so typing something and taking it back counts as no
  // change.
  dialog.changed = !isEqual(form.values, form.shown)
  const half = 'col-12 col-md-6'
  const third = 'col-12 col-md-4'
  // The note of the check appears from the third stage on. It also shows at an earlier stage if
  // there is already a conclusion or a note, as when a correction was found not to work and is
  // being redone.
  const checks =
    form.ncr && (ncrStageIndex(statusOf(form.ncr)) >= 2 || !!form.ncr.verifiedBy || !!form.values.verifyNote)
  // A step button only remembers its step and then saves through the dialog, so typed changes and
  // the new status are written together. Closing asks first, and a refusal leaves step unset.
  return html`${about(form)}
    <div class="row g-3">
      ${field(form, 'description')} ${field(form, 'severity', third)} ${field(form, 'clause', third)}
      ${field(form, 'dueDate', third)} ${field(form, 'evidence', half)} ${field(form, 'immediateAction', half)}
      ${field(form, 'assigneeUid', half)} ${field(form, 'verifyDueDate', half)}
      ${
        form.ncr
          ? [field(form, 'rootCause', half), field(form, 'similarCheck', half), field(form, 'correctiveAction')]
          : nothing
      }
      ${checks ? field(form, 'verifyNote') : nothing} ${conclusion(form)}
    </div>
    ${
      form.edits && form.ncr
        ? html`<div class="k-bar mt-4" role="group" aria-label="Chuyển bước">
            ${nextSteps(form).map((step) =>
              button(
                step.label,
                async () => {
                  if (step.to === 'closed' && !(await asksToClose(form))) return
                  form.step = step
                  void dialog.save()
                },
                { disabled: dialog.saving },
              ),
            )}
          </div>`
        : nothing
    }
    ${form.ncr ? ncrHistory(form.ncr) : nothing}`
}

/**
 * Failure is reported by throwing, both here and in the store.
 */
async function save(form: Form) {
  const { id, ncr, values, shown, step, source } = form
  // Cleared before anything can fail. Otherwise a step that was refused would be taken by the next
  // plain save.
  form.step = undefined
  // An older entry may lack it, and who corrects that cannot add it.
  if (!values.description.trim() && (!ncr || shown.description)) throw new Error('Nhập mô tả sự không phù hợp.')
  if (ncr) {
    // The form's own objects are passed on purpose: when somebody else changed a field meanwhile,
    // the store updates shown, and in some cases values, before it throws. The next try then
    // compares with what is stored now.
    await changeNcr(id, values, shown, step)
    return showToast(step ? `${ncr.ncrCode ?? 'Phiếu'}: ${NCR_STATUS_LABELS[step.to]}` : 'Đã lưu phiếu', 'success')
  }
  showToast(`Đã ghi nhận ${await addNcr(id, values, source)}`, 'success')
}

/** For an entry, or a new one, which an audit begins with what was found. */
export function openNCRModal(id?: string | null, found?: { source: Source; values: Partial<Values> }) {
  const ncr = ncrOf(id)
  // Only an id that was asked for and not found is an error; no id at all means a new entry.
  if (id && !ncr) return showToast('Không tìm thấy NCR', 'error')
  const day = today()
  // What an audit found is spread last and so wins over these days. Recorded on 2025-03-01, an
  // entry is due on 2025-03-31 and to be checked by 2025-04-30.
  const start = { dueDate: addDays(day, DAYS_TO_CORRECT), verifyDueDate: addDays(day, DAYS_TO_CHECK), ...found?.values }
  const shown = valuesOf(ncr ?? start)
  // An id is made locally for a new entry, and values is a copy of shown so that typing leaves the
  // starting point untouched.
  const form: Form = {
    id: id || doc(collection(db, ISO_NCRS)).id,
    ncr,
    source: found?.source,
    values: { ...shown },
    shown,
    edits: me.writes && (!ncr || mayChange(ncr, me.id, isOwner())),
  }
  // The name tells one unfinished form from another: by the entry's id, or by plan and question
  // for a finding. The ?? matters there, since question index 0 is a real one and must not turn
  // into an empty part.
  const typed = {
    name: `iso-ncr/${id || form.source?.sourcePlanId || ''}/${form.source?.sourceItemIdx ?? ''}`,
    // The id is kept along with the texts, so a restored new entry is sent under the id it had
    // before. Keeping shown lets the store still notice what others changed since the typing
    // began.
    read: () => ({ id: form.id, values: form.values, shown: form.shown }),
    restore: (kept: Pick<Form, 'id' | 'values' | 'shown'>) => Object.assign(form, kept),
  }
  openFieldForm(typed, {
    id: 'modalNCR',
    title: ncr ? `⚠️ ${ncr.ncrCode || 'NCR'}` : '⚠️ Ghi nhận sự không phù hợp',
    size: 'lg',
    body: (dialog) => body(form, dialog),
    buttons: (dialog) =>
      ncr && isIsoAdmin()
        ? button('🗑️ Xoá phiếu', () => deleteNCR(ncr, dialog), { look: 'btn btn-outline-danger' })
        : nothing,
    save: form.edits ? { label: '💾 Lưu phiếu', run: () => save(form) } : undefined,
  })
}

export async function deleteNCR(ncr: Nonconformity, dialog: Dialog) {
  if (!isIsoAdmin()) return
  // An entry with signed copies is refused before the question is even asked; they have to be
  // removed first.
  if (ncr.tepDaKy?.length) return showToast('Phiếu đã có bản ký. Gỡ bản ký ở app Chất lượng trước khi xoá.', 'warning')
  if (!(await ask({ title: 'Xoá NCR này?', yes: 'Xoá phiếu', no: 'Giữ lại', danger: true }))) return
  try {
    await removeNcr(ncr.id)
    showToast('Đã xoá', 'success')
    // Reached only after the removal went through; on failure the dialog stays open behind the
    // message.
    dialog.close()
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

publish({ openNCRModal })
