// Which departments may use an application at all.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { ask } from '#components/dialog'
import { busyButton } from '#components/busy-button'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { DepartmentAccess } from '#records/rights'
import { db, doc, runTransaction, type Transaction } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { applications, appChoices, appName, failed, page, refresh, unitName } from './page'

/**
 * Empty means the first application of the list, as appId() reads it.
 */
let chosen = ''
const appId = () => chosen || applications[0]!.id

/** Departments that were ticked or unticked, and the switch for all; not saved yet. */
let turned = new Map<string, boolean>()
/**
 * Undefined means the switch was not touched. False is a real change, so isChanged compares with
 * undefined instead of testing for truth.
 */
let all: boolean | undefined
const isChanged = () => turned.size > 0 || all !== undefined
// The function itself is handed over, so the state is read at the time of leaving and not now.
askBeforeLeaving(isChanged)

/**
 * Undefined when nothing is stored for the application. allowsAll then falls back to the
 * application's own `open`, while a stored document without allowAll means no.
 */
const stored = () => page.access.get(appId())
/** Nobody named any: as the application is from the start. */
const allowsAll = () => all ?? (stored() ? !!stored()!.allowAll : applications.find(({ id }) => id === appId())!.open)
/**
 * A pending tick wins over the stored list, and without either the department is not allowed. The
 * switch for all plays no part here.
 */
const allows = (department: string) => turned.get(department) ?? !!stored()?.departments?.includes(department)

/**
 * Asks if nobody would be left, then applies the pending ticks to the freshly read list and
 * reloads. An untouched switch is saved too, with the value shown.
 */
async function save() {
  // The application and the switch are read once, before any wait, so the question and the
  // document written concern the same application.
  const [id, sent, sentAll] = [appId(), turned, allowsAll()]
  const title = `Không phòng ban nào được dùng ${appName(id)}?`
  const text = 'Ứng dụng sẽ biến khỏi Trang chủ của mọi người không có vai trò riêng trong đó.'
  // The question appears just when the switch is off and no department shown is allowed. Answering
  // no returns before anything is written, and the ticks stay pending.
  if (
    !sentAll &&
    !page.departments.some((one) => allows(one.id)) &&
    !(await ask({ title, text, yes: 'Lưu', danger: true }))
  )
    return
  try {
    const store = async (transaction: Transaction) => {
      const place = doc(db, 'appPermissions', `${id}_department_access`)
      const now = (await transaction.get(place)).data() as DepartmentAccess | undefined
      // Starts from what is stored at this moment; with no document the set is empty.
      const departments = new Set(now?.departments)
      // Just the pending ticks are applied. Stored lab and kho, with kho: false and office: true,
      // become lab and office, and a colleague's other departments stay.
      for (const [department, allowed] of sent)
        if (allowed) departments.add(department)
        else departments.delete(department)
      // The departments are written even when the switch is on, so the list is still there once it
      // is turned off. Merging keeps other fields of the document, but the list itself is replaced
      // whole.
      transaction.set(place, { appId: id, allowAll: sentAll, departments: [...departments] }, { merge: true })
    }
    // A department ticked meanwhile would be dropped with those that are saved.
    await withProgress('Đang lưu…', () => runTransaction(db, store))
  } catch (error) {
    // Returns before the pending changes are dropped, so a failed save can be repeated.
    return void failed(error)
  }
  if (turned === sent) drop()
  showToast('Đã lưu phòng ban được dùng ứng dụng', 'success')
  await refresh()
}

/**
 * Puts a new map in place instead of emptying the old one, because a save under way may still be
 * reading that one.
 */
function drop() {
  turned = new Map()
  all = undefined
}

/**
 * Draws the switch and, while it is off, a checkbox for each department. Ticks are keyed by
 * department alone, not by application; the select is therefore locked while something is pending,
 * and picking another application drops what is left.
 */
export function settingsTab() {
  const open = allowsAll()
  // Locks the select and brings up the two buttons. A box ticked and unticked again still counts,
  // since its entry stays in the map.
  const changed = isChanged()
  return html`<section class="card">
    <h2 class="card-header h6 mb-0">🏢 Phòng ban được dùng ứng dụng</h2>
    <div class="card-body">
      <div class="k-bar mb-3">
        <select
          class="form-select w-auto"
          aria-label="Ứng dụng"
          ?disabled=${changed}
          @change=${({ target }: Event) => {
            chosen = (target as HTMLSelectElement).value
            drop()
            redraw()
          }}
        >
          ${choices(appChoices(), appId())}
        </select>
        ${changed ? html`<span class="align-self-center">Lưu hoặc bỏ thay đổi trước khi chọn ứng dụng khác.</span>` : nothing}
      </div>
      <fieldset ?disabled=${!me.writes}>
        <label class="form-check form-switch mb-3">
          <input
            class="form-check-input"
            type="checkbox"
            .checked=${open}
            @change=${() => {
              all = !open
              redraw()
            }}
          />
          <span class="form-check-label"><b>Tất cả phòng ban</b></span>
        </label>
        ${
          open
            ? nothing
            : html`<div class="row row-cols-1 row-cols-md-2 row-cols-xl-3">
                ${repeat(
                  page.departments,
                  ({ id }) => id,
                  (one) =>
                    html`<label class="form-check col ps-5">
                      <input
                        class="form-check-input"
                        type="checkbox"
                        .checked=${allows(one.id)}
                        @change=${() => {
                          turned.set(one.id, !allows(one.id))
                          redraw()
                        }}
                      />
                      <span class="form-check-label">${unitName(one)}</span>
                    </label>`,
                )}
              </div>`
        }
      </fieldset>
      <p class="form-text">
        Người có vai trò riêng trong ứng dụng vẫn mở được, dù phòng của họ không có trong danh sách.
      </p>
      ${
        changed
          ? html`<div class="k-bar">
              ${busyButton('Lưu phòng ban', save)}
              ${button('Bỏ thay đổi', () => {
                drop()
                redraw()
              })}
            </div>`
          : nothing
      }
    </div>
  </section>`
}
