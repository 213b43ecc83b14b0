// Giving an alert to somebody: at level 1 to a head of department, at level 2 to who does the work.
import { html, nothing } from 'lit-html'
import { type Choice, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { openDialog } from '#components/dialog'
import { typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { type Alert, SanluongAlerts } from './alerts'
import { alertHolder } from './core/alert-rules'
import { cannotActNote, nameOfPerson } from '#records/personnel'
import { doiName, toName } from '#sanluong/core/names'
import { DOIS, TOS } from '#sanluong/page'
import {
  departmentName,
  distinctName,
  positionName,
  allPeople,
  canHandleAlerts,
  departmentId,
  positionLevel,
  loadPermMeta,
  loadPeople,
  type AccountHolder,
} from '#sanluong/people'
import { byText } from '#utils/text'

/**
 * Compared for equality, so somebody of any other level is offered as a head only where the alert
 * already names him as its primary one.
 */
const HEAD_LEVEL = 3
/**
 * The hint for a department without such staff spells these levels out in its text: change both
 * together.
 */
const STAFF_LEVELS = [5, 6]

const named = (user: AccountHolder) => `${distinctName(user)} — ${positionName(user) || 'chưa rõ chức vụ'}`
/**
 * Reads `allPeople` when called, so the people must be loaded before. `filter` makes a new list,
 * and the sort leaves the shared one in its order.
 */
const people = (test: (user: AccountHolder) => boolean) =>
  allPeople.filter((user) => canHandleAlerts(user) && test(user)).sort(byText(nameOfPerson))
/**
 * The pair that `SanluongAlerts.assign` takes for a person, whatever his level: the executor goes
 * through here too. Undefined when the id is not in `allPeople`; each caller deals with that in
 * its own way.
 */
const head = (id: string) => {
  const user = allPeople.find((one) => one.id === id)
  return user && { toId: id, name: nameOfPerson(user) }
}

/** Who has the alert already stays in the list. */
const withStored = (offered: Choice[], id: string, name = '') =>
  !id || offered.some(({ value }) => value === id)
    ? offered
    : [
        ...offered,
        { value: id, label: `${name}${cannotActNote(allPeople.find((one) => one.id === id)) || ' (đã giao)'}` },
      ]

/** Teams by name, then reception points: what is stored is the name. */
const _alTeamOptions = () => [
  ...DOIS.map(({ idphongban }) => doiName(idphongban))
    .sort(byText(String))
    .map((name) => ({ value: name, label: `${name} (cả đội)` })),
  ...[...TOS]
    .sort(byText(({ ten_to = '' }) => ten_to))
    .map(({ idbophan, ten_to = '' }) => ({ value: ten_to, label: toName(idbophan) })),
]

/** Staff of the primary head's department. */
function _alRefreshExec(primaryId: string, chosen: string, chosenName: string) {
  // Without a known primary head there is no department to filter by: the list is then a single
  // disabled hint, without the stored executor.
  const primary = allPeople.find(({ id }) => id === primaryId)
  if (!primary) return [{ value: '-', label: '(Chọn trưởng phòng chính để lọc nhân viên cùng phòng)', disabled: true }]
  const department = departmentId(primary)
  // Somebody without a level counts as 0, which is no staff level, and so is left out.
  const staff = people((user) => departmentId(user) === department && STAFF_LEVELS.includes(positionLevel(user) ?? 0))
  const options: Choice[] = staff.map((user) => ({
    value: user.id,
    label: named(user),
  }))
  // The hint goes in before the stored executor is added: with no staff and a stored "u7", the
  // list is the disabled hint and then u7, who can still be kept.
  if (!staff.length)
    options.push({ value: '-', label: '(Phòng này chưa có nhân viên bậc 5/6 trong danh mục)', disabled: true })
  return withStored(options, chosen, chosenName)
}

/** `done`: once it is given. */
export async function openAssign(alert: Alert, mode: 'tp' | 'exec', done: () => unknown) {
  // Both loads must be over before `people` runs for `heads` below and before the dialog is drawn.
  await loadPermMeta()
  await loadPeople({ again: false })
  const { primaryAssignment, executor, cooperations = [] } = alert
  // Working copies: the fields write to these variables and saving reads them, so the alert itself
  // stays as it was when the dialog is closed without saving.
  let primary = primaryAssignment?.assignedToId ?? ''
  let exec = executor?.assignedToId ?? ''
  let team = alert.assignedTeam ?? ''
  let due = alert.dueDate ?? ''
  // Holds ids, also of people who get no checkbox below. A head who becomes primary stays in it
  // and is left out on saving, so his tick is back if another primary is chosen.
  const coops = new Set(cooperations.map(({ assignedToId }) => assignedToId))
  const heads = people((user) => positionLevel(user) === HEAD_LEVEL)

  async function doAssignAlert() {
    // Note and name are not kept in variables as the other fields are: they are read from their
    // inputs at this moment.
    const note = typed('alAsgNote')
    const name = typed('alAsgName')
    const primaryHead = head(primary)
    if (mode === 'exec' && !exec) throw new Error('Chọn nhân viên thực hiện.')
    // One of the three is enough. A primary whose id is no longer in `allPeople` counts as not
    // chosen.
    if (mode === 'tp' && !primaryHead && !team && !name)
      throw new Error('Chọn Trưởng phòng xử lý chính, hoặc Điểm tiếp nhận/Đội · người phụ trách.')
    // An executor missing from `allPeople` can only be the stored one, so he is sent with his
    // stored name. Cooperating people who are missing are dropped: of a, b and c, with b as
    // primary and c unknown, only a is sent.
    try {
      await SanluongAlerts.assign(
        alert.id,
        mode === 'exec'
          ? { mode, executor: head(exec) ?? { toId: exec, name: executor?.assignedToName ?? '' }, due, note }
          : {
              mode,
              team,
              assigneeName: name,
              primary: primaryHead,
              coops: [...coops].filter((id) => id !== primary).flatMap((id) => head(id) ?? []),
              due,
              note,
            },
      )
    } catch (error) {
      throw new Error(`Lỗi giao việc: ${(error as Error).message}`, { cause: error })
    }
    // Reached only when the assignment succeeded. What `done` returns is not awaited, so saving
    // does not last until the caller has refreshed.
    void done()
  }

  // The stored head is added to the list, not the one chosen now, so he can be picked again after
  // a change. The name field starts empty when there is a primary head, as the holder's name would
  // repeat him.
  const firstLevel = () =>
    html`${selectField(
        'alAsgPrimary',
        'Trưởng phòng xử lý chính',
        choices(
          withStored(
            heads.map((user) => ({ value: user.id, label: `${named(user)}, ${departmentName(user)}` })),
            primaryAssignment?.assignedToId ?? '',
            primaryAssignment?.assignedToName,
          ),
          primary,
          '— Chưa chọn —',
        ),
        (value) => (primary = value),
      )}
      <fieldset id="alAsgCoops">
        <legend class="form-label fs-6">Phối hợp (theo dõi)</legend>
        <div class="border rounded p-2 k-scroll" style="max-height:9rem">
          ${heads.map((user) =>
            user.id === primary
              ? nothing
              : html`<label class="form-check">
                  <input
                    class="form-check-input alCoopChk"
                    type="checkbox"
                    value=${user.id}
                    .checked=${coops.has(user.id)}
                    @change=${({ target }: Event) =>
                      (target as HTMLInputElement).checked ? coops.add(user.id) : coops.delete(user.id)}
                  />
                  ${named(user)}, ${departmentName(user)}
                </label>`,
          )}
        </div>
      </fieldset>
      <div class="row g-2">
        ${selectField(
          'alAsgTeam',
          'Đội / điểm tiếp nhận',
          choices(_alTeamOptions(), team, '— Không tự giao —'),
          (value) => (team = value),
          { look: 'col-sm-6' },
        )}
        <div class="col-sm-6">
          <label class="form-label" for="alAsgName">Người phụ trách khác</label>
          <input
            class="form-control"
            id="alAsgName"
            value=${primaryAssignment ? '' : alertHolder(alert).assignedToName}
            autocomplete="off"
          />
        </div>
      </div>`

  // The primary head is only shown: nothing in this mode changes `primary`, so the staff offered
  // are those of the stored head's department. The empty choice is refused on saving.
  const secondLevel = () =>
    html`<dl class="k-facts m-0">
        <dt>Trưởng phòng chính</dt>
        <dd>${primaryAssignment?.assignedToName}</dd>
      </dl>
      ${selectField(
        'alAsgExec',
        'Nhân viên thực hiện',
        choices(_alRefreshExec(primary, exec, executor?.assignedToName ?? ''), exec, '— Chưa giao nhân viên —'),
        (value) => (exec = value),
        { required: true },
      )}`

  openDialog({
    id: 'alAssignOv',
    title: mode === 'exec' ? '📌 Giao nhân viên thực hiện' : '📌 Giao xử lý cảnh báo',
    save: { id: 'alAsgBtn', label: '📌 Giao', busy: 'Đang giao…', run: doAssignAlert },
    // The date comes through a callback, which therefore marks the dialog as changed itself. The
    // note starts empty each time.
    body: (dialog) =>
      html`<div class="d-grid gap-3">
        ${mode === 'exec' ? secondLevel() : firstLevel()}
        <div>
          <label class="form-label" for="alAsgDue">Hạn xử lý</label>
          ${dateField({
            id: 'alAsgDue',
            value: due,
            change: (value) => {
              due = value
              dialog.changed = true
            },
          })}
        </div>
        <div>
          <label class="form-label" for="alAsgNote">Ghi chú</label>
          <textarea class="form-control" id="alAsgNote" rows="2"></textarea>
        </div>
      </div>`,
  })
}
