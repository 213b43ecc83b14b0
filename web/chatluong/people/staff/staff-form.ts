// The form of an assignment: the person, what he does at which level, his rights in the software, and for how long.
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { redraw, valueOf } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { ASSIGNMENTS_FIELDS, type LabAssignment, type LabLevel } from '#records/laboratory'
import { showDay, today } from '#utils/dates'
import { faultsOf } from '#utils/documents/declared'
import {
  latexTasks,
  type JobLevel,
  levelOf,
  jobLevels,
  otherJobs,
  permissions,
  POSITION_LABELS,
  supportJobs,
  svrTasks,
  type Task,
} from '#chatluong/frame/core/levels'
import { holdsOn } from '#chatluong/frame/core/assignments'
import { mergeEntries } from '#chatluong/frame/core/merge'
import { loadPersonnel, namesToChoose, presentPeople } from '#chatluong/frame/organisation'
import { personnelList, staffAssignments } from '#chatluong/frame/page'
import { assignments, loadStaff, mayAssign } from '#chatluong/people/staff'

type Part = 'svrIndicators' | 'latexIndicators' | 'congViec'
/**
 * Groups 3 and 4 write into the same part, congViec. Whoever collects the tasks of a part has to
 * go through all groups, not stop at the first that matches.
 */
const groups: readonly (readonly [title: string, part: Part, tasks: readonly Task[]])[] = [
  ['🧪 1. THỬ NGHIỆM CAO SU SVR', 'svrIndicators', svrTasks],
  ['💧 2. THỬ NGHIỆM MỦ LATEX', 'latexIndicators', latexTasks],
  ['🧰 3. CÔNG VIỆC HỖ TRỢ THỬ NGHIỆM', 'congViec', supportJobs],
  ['🚚 4. NGHIỆM THU MỦ NGUYÊN LIỆU & CÔNG VIỆC KHÁC', 'congViec', otherJobs],
]

const meanings: Record<JobLevel, string> = {
  chinh: 'làm chính',
  R: 'thay thế khi người chính vắng',
  C: 'có thể thực hiện (đã đánh giá năng lực Đạt)',
  G: 'làm dưới sự giám sát',
}

/**
 * Every field is present, so the inputs can bind to it directly. Empty text stands for a missing
 * person, position, day or note; save turns an empty last day into null.
 */
type Draft = Required<
  Pick<LabAssignment, 'userId' | 'name' | 'position' | Part | 'permissions' | 'validFrom' | 'validTo' | 'note'>
>

/** Every task of the grid with its level, false for none; keys of older forms go. */
function everyTask(part: Part, stored: Record<string, LabLevel> = {}) {
  // For congViec this joins the tasks of groups 3 and 4. With one of them left out, its levels
  // would be missing from the draft.
  const tasks = groups.flatMap(([, of, those]) => (of === part ? those : []))
  // Older documents keep this level under pH, the grid uses PH. The old key counts only while PH
  // is undefined: { pH: 'R' } becomes PH 'R', but { PH: false, pH: 'R' } keeps false, so a level
  // that was cleared does not come back.
  const given = part === 'latexIndicators' && stored.PH === undefined ? { ...stored, PH: stored.pH ?? false } : stored
  // A task without a level gets false instead of being left out, so that clearing a level is a
  // value that can be compared and stored.
  return Object.fromEntries(tasks.map(([key]) => [key, levelOf(given[key]) || false]))
}

/**
 * Gives stored and new assignments the same complete shape; changesOf relies on this when it
 * compares two states. A new one starts today with canInput as its single right. A stored one
 * takes a right only when it is exactly true, and a missing first day stays empty, so save asks
 * for it instead of today being filled in unnoticed.
 */
const draftOf = (stored: LabAssignment | undefined): Draft => ({
  userId: stored?.userId ?? '',
  name: stored?.name ?? '',
  position: stored?.position ?? '',
  svrIndicators: everyTask('svrIndicators', stored?.svrIndicators),
  latexIndicators: everyTask('latexIndicators', stored?.latexIndicators),
  congViec: everyTask('congViec', stored?.congViec),
  permissions: Object.fromEntries(
    permissions.map(([right]) => [right, stored ? stored.permissions?.[right] === true : right === 'canInput']),
  ),
  validFrom: stored ? (stored.validFrom ?? '') : today(),
  validTo: stored?.validTo ?? '',
  note: stored?.note ?? '',
})

/** Who has left keeps his assignments: they are ended, and not deleted. */
function people({ userId, name }: Partial<LabAssignment> = {}) {
  const shown = namesToChoose()
  const present = presentPeople().map(({ id }) => ({ value: id, label: shown(id) }))
  // Somebody who is no longer among the present people still needs an option, or the select could
  // not show whom the assignment belongs to. Without a stored name the option shows the user id.
  const isGone = userId && !present.some(({ value }) => value === userId)
  return isGone ? [...present, { value: userId, label: name || userId }] : present
}

const levelChoices = Object.entries(jobLevels).map(([value, { sign, name }]) => ({ value, label: `${sign} ${name}` }))

/**
 * Writes the chosen level straight into the draft and redraws, because the colour of the select
 * follows the level. The empty choice "—" is stored as false. The longer name, where a task has
 * one, appears as the tooltip.
 */
function taskField(draft: Draft, part: Part, [key, label, full]: Task) {
  const level = levelOf(draft[part][key])
  return html`<label class="d-block">
    <span class="form-label d-block text-truncate mb-1" title=${full ?? label}>${label}</span>
    <select
      class="form-select form-select-sm ${level ? `fw-bold ${jobLevels[level].look}` : ''}"
      @change=${(event: Event) => {
        draft[part][key] = levelOf(valueOf(event) as LabLevel) || false
        redraw()
      }}
    >
      ${choices(levelChoices, level, '—')}
    </select>
  </label>`
}

/**
 * live compares with what the input holds at that moment, not with what was last drawn. So a name
 * that comes from choosing a person replaces text that was typed before.
 */
const text = (id: string, label: string, value: string, change: (value: string) => void, required = false) =>
  html`<div class="col-12 col-md-6">
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <input class="form-control" id=${id} .value=${live(value)} @input=${(event: Event) => change(valueOf(event))} />
  </div>`

/**
 * Each control changes the draft in place, and save reads that same object. Choosing a person also
 * overwrites the name for the printed table, which can then be edited apart from it. The stored
 * position is put in first with itself as label and the known labels are spread over it: a known
 * position gets its proper label, and one that is no longer listed stays selectable instead of
 * being lost on the next save.
 */
const body = (draft: Draft, stored?: LabAssignment) =>
  html`<div class="row g-3">
      ${selectField(
        'staffUser',
        'Nhân viên',
        choices(people(stored), draft.userId, '-- Chọn nhân viên --'),
        (value) => {
          draft.userId = value
          draft.name = people(stored).find((one) => one.value === value)?.label ?? ''
        },
        { look: 'col-12 col-md-6', required: true },
      )}
      ${text('staffName', 'Họ tên trên bảng phân công', draft.name, (name) => (draft.name = name), true)}
      ${selectField(
        'staffPosition',
        'Chức vụ KN',
        choices(
          Object.entries({ ...(draft.position && { [draft.position]: draft.position }), ...POSITION_LABELS }).map(
            ([value, label]) => ({ value, label }),
          ),
          draft.position,
          '-- Chọn chức vụ --',
        ),
        (value) => (draft.position = value),
        { look: 'col-12 col-md-6', required: true },
      )}
      <div class="col-6 col-md-3">
        <label class="form-label k-req" for="staffFrom">Từ ngày</label>
        ${dateField({ id: 'staffFrom', value: draft.validFrom, ...bounds(ASSIGNMENTS_FIELDS, 'validFrom'), change: (day) => (draft.validFrom = day) })}
      </div>
      <div class="col-6 col-md-3">
        <label class="form-label" for="staffTo">Đến ngày</label>
        ${dateField({ id: 'staffTo', value: draft.validTo, ...bounds(ASSIGNMENTS_FIELDS, 'validTo'), change: (day) => (draft.validTo = day) })}
        <div class="form-text">Để trống: không thời hạn</div>
      </div>
    </div>
    <div id="staffPcBox">
      <p class="form-text mt-3 mb-0">
        Theo <b>Phụ lục 2 TT-QLCL-20/02</b>:
        ${Object.entries(meanings).map(
          ([level, meaning], at) =>
            html`${at ? ' · ' : ''}<b class=${jobLevels[level as JobLevel].look}
                >${jobLevels[level as JobLevel].sign}︎</b
              >
              ${meaning}`,
        )}.
        Có mức nào ở mục 1–2 thì người đó được mở chỉ tiêu đó trong app.
      </p>
      ${groups.map(
        ([title, part, tasks]) =>
          html`<fieldset class="mt-4">
            <legend class="h6">${title}</legend>
            <div
              class="d-grid gap-2"
              style="grid-template-columns:repeat(auto-fill,minmax(${part === 'congViec' ? 13 : 8.5}rem,1fr))"
            >
              ${tasks.map((task) => taskField(draft, part, task))}
            </div>
          </fieldset>`,
      )}
    </div>
    <fieldset class="mt-4">
      <legend class="h6">Quyền trên phần mềm</legend>
      <div class="d-flex flex-wrap column-gap-4 row-gap-2">
        ${permissions.map(
          ([right, , full]) =>
            html`<label class="form-check">
              <input
                type="checkbox"
                class="form-check-input"
                .checked=${live(draft.permissions[right] === true)}
                @change=${({ target }: Event) => (draft.permissions[right] = (target as HTMLInputElement).checked)}
              />
              <span class="form-check-label">${full}</span>
            </label>`,
        )}
      </div>
    </fieldset>
    <div class="row mt-3">${text('staffNote', 'Ghi chú', draft.note, (note) => (draft.note = note))}</div>`

/** Who extends an assignment for the new year by moving its first day, too, takes the person's work away until then. */
function pausedUntil(stored: LabAssignment, { userId, name, validFrom }: Draft) {
  const day = today()
  // Another assignment of the same person that holds today keeps him working, so moving this one
  // interrupts nothing. The edited one is left out by its id, or it would count as its own
  // replacement.
  const others = staffAssignments.some((one) => one.id !== stored.id && one.userId === userId && holdsOn(day, one))
  // Warns only if the stored assignment holds today and the new first day lies ahead. With today
  // 10 March, an assignment until 12 March and a new first day of 13 March, the person would be
  // out from today until the 13th. A first day of 10 March or earlier gives empty text, which save
  // takes as nothing to ask. The days compare correctly as text because they are written year
  // first.
  return others || !validFrom || validFrom <= day || !holdsOn(day, stored)
    ? ''
    : `${name} đang làm theo phân công này. Lưu "Từ ngày" ${showDay(validFrom)} thì từ hôm nay đến ngày đó ${name} không nhập được kết quả. Muốn gia hạn: giữ "Từ ngày", chỉ đổi "Đến ngày".`
}

/**
 * Goes from required fields over rights and dates to the question about a pause, and writes after
 * all of them have passed. Each refusal returns false with the draft untouched, so the user can
 * correct it and press again; true comes after the save.
 */
async function save(dialog: Dialog, draft: Draft, stored: LabAssignment | undefined) {
  // Shows the reason in the dialog and as a toast, and returns false so that a check can end with
  // return stop(...).
  const stop = (message: string) => {
    dialog.problem = `✕ ${message}`
    showToast(message, 'error')
    return false
  }
  const name = draft.name.trim()
  // The name is trimmed first, so one of blanks alone counts as missing. The last day is not
  // required: empty means no end.
  if (!draft.userId || !name || !draft.position || !draft.validFrom)
    return stop('Vui lòng chọn Nhân viên, Chức vụ KN và Ngày bắt đầu')
  if (!me.may('laboratory.canManageHR'))
    return stop('Chỉ admin hoặc người có quyền Quản lý NS mới phân công được nhân sự kiểm nghiệm')
  // The form can change the person, so the draft and the stored assignment are both checked. With
  // the draft alone, a user could edit his own assignment by handing it to somebody else.
  if (!mayAssign(draft) || (stored && !mayAssign(stored)))
    return stop('Không tự phân công cho mình: nhờ admin hoặc người khác có quyền Quản lý NS')
  // Checks both days against the declared fields, and shows the first fault alone.
  const [fault] = faultsOf(ASSIGNMENTS_FIELDS, { validFrom: draft.validFrom, validTo: draft.validTo })
  if (fault) return stop(fault.text)
  // A new assignment replaces nothing, so it cannot interrupt anybody's work and raises no
  // question.
  const pause = stored ? pausedUntil(stored, draft) : ''
  if (pause && !(await askOnce([pause], draft))) return false
  // An empty last day is stored as null, the form in which an assignment has no end.
  const record = { ...draft, name, note: draft.note.trim(), validTo: draft.validTo || null }
  const updatedBy = me.id || null
  if (!stored) await assignments.save({ ...record, updatedBy }, undefined, 'Phân công thành công!')
  else {
    await loadStaff() // a right that somebody else took away meanwhile stays away
    // Has to come after loadStaff: changesOf looks the assignment up in the list again, and before
    // the reload it would merge with outdated levels and rights.
    const changes = { ...changesOf(record, stored), updatedBy }
    await assignments.save(changes, stored.id, 'Cập nhật phân công thành công!', stored)
  }
  void loadStaff()
  return true
}

/**
 * These hold many independent entries, so they are merged entry by entry. As whole fields, one
 * changed level would overwrite what a colleague has set for the other tasks.
 */
const maps = ['svrIndicators', 'latexIndicators', 'congViec', 'permissions'] as const

/** Levels and rights one by one over those that the assignment has now. */
function changesOf(record: object & Pick<Draft, (typeof maps)[number]>, stored: LabAssignment) {
  // shown is what the form started from, now what the list holds after the reload, or the stored
  // copy when it is no longer there. Both pass through draftOf like the draft did, so a missing
  // level or an old key does not look like an edit.
  const [shown, now] = [draftOf(stored), draftOf(assignments.byId(stored.id) ?? stored)]
  // Three states per part: at opening, as edited, and now. If canInput was true at opening, was
  // not touched here and is false by now, the colleague's false is kept.
  const merged = maps.map((part) => [part, mergeEntries<unknown>(shown[part], record[part], now[part])])
  // The merged parts are spread last, so they replace any whole map that changedFields took from
  // the record. All four are in the result even when none of their entries changed.
  return { ...changedFields(record, shown), ...Object.fromEntries(merged) } as Record<string, unknown>
}

/**
 * Without an id the form is for a new assignment. An id that the list does not know opens nothing,
 * so that an edit cannot turn into a new assignment by mistake.
 */
export async function openStaffModal(id?: string) {
  const found = assignments.byId(id)
  if (id && !found) return
  const stored = found && { ...found } // the list's own follows what others save
  // Comes before the dialog opens, because the choice of people is built during its first drawing.
  if (!personnelList.length) await loadPersonnel()
  const draft = draftOf(stored)
  openDialog({
    id: 'staffModal',
    title: stored ? 'Chỉnh Sửa Phân Công' : 'Phân Công Nhân Sự Kiểm Nghiệm',
    size: 'xl',
    // The draft is made once outside and drawn again on each redraw; made in here, it would lose
    // what was typed.
    body: () => body(draft, stored),
    save: { label: 'Lưu phân công', run: (dialog) => save(dialog, draft, stored) },
  })
}
export const editStaff = (id: string) => openStaffModal(id)
