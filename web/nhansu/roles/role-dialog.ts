// A role of an application: its name and what it allows.
import { html, nothing } from 'lit-html'
import { suggestions } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { askOnce, openDialog } from '#components/dialog'
import { saveForm } from '#components/forms/save-form'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import type { RoleDefinition } from '#records/rights'
import { db, doc } from '#utils/db'
import { unaccented } from '#utils/text'
import { known, knownRoles } from './constants'
import { appName, heirsOf, logAudit, refresh, rolesOf } from './page'
import { isEqual } from '#utils/together/merge'

/** "Thủ kho" becomes "thu_kho". */
const idOf = (name: string) =>
  unaccented(name)
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')

/** What is wrong with a typed permission; '' for a good one. */
export function problemOf(permission: string, appId: string) {
  // Own keys are asked for, so an inherited name such as "constructor" does not pass. This check
  // has to come first: an application that lists `vpp:*` among its own permissions gets '' here,
  // before the next line would refuse it.
  if (permission === '*' || Object.hasOwn(known[appId] ?? {}, permission)) return ''
  if (permission === `${appId}:*`) return `"${permission}" không cấp quyền gì. Muốn cấp mọi quyền, ghi "*".`
  // "order:approve" and "order:*" fit; "order" lacks the colon and "a:b:c" has one too many.
  return /^[\w-]+:([\w-]+|\*)$/.test(permission) ? '' : `"${permission}" không đúng dạng "đối tượng:việc".`
}

/** Where the dialog shows what is stored. */
const inputs: Record<string, string> = { roleName: 'role-name', description: 'role-about', color: 'role-color' }

/**
 * The variables here are the state of one opened dialog: `all` holds the permissions on offer,
 * `chosen` the ticked ones, `active` the last switch. Handlers change them and call redraw(), and
 * save reads them, while the text fields are read from their inputs. Without an id, or with one
 * that is not found, the dialog creates a role.
 */
export function openRoleModal(appId: string, id?: string) {
  const stored = rolesOf(appId).find((one) => one.id === id)
  const all = new Map(Object.entries(known[appId] ?? {}))
  // What the application's roles already use gets a checkbox too, with no label. A known
  // permission keeps its label, because has() is asked first.
  for (const { permissions = [] } of rolesOf(appId)) for (const one of permissions) if (!all.has(one)) all.set(one, '')
  const chosen = new Set(stored?.permissions)
  // A role stored without isActive counts as active; just an explicit false turns it off.
  let active = stored?.isActive !== false
  const name = stored?.roleName || stored?.roleId
  const { description = '', color = '#1f7a4d' } = stored ?? {}
  // This is the state before any edit, which saving compares with. The permissions are copied out
  // of the set, so later ticks do not change them. It is undefined for a new role.
  const shown = stored && { roleName: name, description, color, isActive: active, permissions: [...chosen] }

  const field = (name: string, label: string, value: string | undefined, type = 'text') =>
    html`<div class="col-12 col-md-6">
      <label class=${name === 'name' ? 'form-label k-req' : 'form-label'} for="role-${name}">${label}</label>
      <input class="form-control" id="role-${name}" type=${type} .value=${unlessTyped(value ?? '')} />
    </div>`

  // Takes several permissions at once, parted by spaces, commas or semicolons. Everything is
  // checked before anything is added: "order:approve, order" throws for the second word, adds
  // neither, and leaves the text in the input to be corrected.
  const add = (element: HTMLElement) => {
    const input = element.querySelector<HTMLInputElement>('#role-more')!
    const typed = input.value.split(/[\s,;]+/).filter(Boolean)
    const problem = typed.map((one) => problemOf(one, appId)).find(Boolean)
    if (problem) throw new Error(problem)
    for (const one of typed) {
      if (!all.has(one)) all.set(one, '')
      chosen.add(one)
    }
    input.value = ''
    redraw()
  }

  async function save(element: HTMLElement) {
    // A permission that was typed but not yet added with its button is taken along here. An empty
    // input yields an empty list and changes nothing; a malformed one stops the save.
    add(element)
    const value = (name: string) => element.querySelector<HTMLInputElement>(`#role-${name}`)!.value.trim()
    const roleName = value('name')
    if (!roleName) throw new Error('Nhập tên vai trò')
    // The code of a stored role never changes here, whatever its new name. A new role takes the
    // typed code, or else one made from the name: "Thủ kho" gives "thu_kho".
    const roleId = stored?.roleId ?? (idOf(value('id')) || idOf(roleName))
    if (!roleId) throw new Error('Tên vai trò phải có chữ hoặc số')
    // Ticked permissions are checked again, since those copied from stored roles into `all` were
    // never passed through problemOf. Such a one must be unticked before the role can be saved.
    const useless = [...chosen].map((one) => problemOf(one, appId)).find(Boolean)
    if (useless) throw new Error(useless)
    // The code is part of the document's id, so a second role with the same code would land on the
    // first one's document.
    const twin = !stored && rolesOf(appId).find((one) => one.roleId === roleId)
    if (twin) throw new Error(`Vai trò "${twin.roleName || roleId}" đã có trong ứng dụng này.`)
    // People can still carry the code of a role that is gone. They would gain the new role's
    // permissions at once, so their names are put into a question first; editing a stored role
    // skips this.
    const heirs = stored ? '' : heirsOf(appId, roleId)
    const doubt = `Mã "${roleId}" của một vai trò trước đây vẫn gán cho: ${heirs}. Lưu thì họ có ngay quyền của vai trò mới; nếu không muốn vậy, xem lại và đặt mã khác.`
    if (!(await askOnce(heirs ? [doubt] : [], element))) return false
    const typed = { roleName, description: value('about'), color: value('color'), isActive: active }
    // A new role of "vpp" with the code "thu_kho" is stored at "vpp_thu_kho". The application and
    // the code are sent just at creation, so an edit does not write them again.
    await saveForm<RoleDefinition>({
      at: doc(db, 'roleDefinitions', stored?.id ?? `${appId}_${roleId}`),
      shown,
      mine: { ...(!stored && { appId, roleId }), ...typed, permissions: [...chosen] },
      idOf: (name) => inputs[name],
      done: 'Đã lưu vai trò',
      // Rights are given by whoever sees all of them.
      allow({ permissions = [] }) {
        // Unchanged permissions let the save go on. If they differ from what the dialog opened
        // with, the throw stops it, since writing `chosen` would undo a change this user never
        // saw.
        if (isEqual(permissions, shown!.permissions)) return
        void refresh() // else the form would open with the old ones again
        throw new Error('Người khác vừa sửa quyền của vai trò này. Đóng rồi mở lại để xem bản mới.')
      },
    })
    // Reached after the save has succeeded, so a refused or failed one leaves no entry in the log.
    await logAudit(stored ? 'UPDATE_ROLE' : 'CREATE_ROLE', appId, { roleId, roleName })
    void refresh()
    return true
  }
  openDialog({
    title: `${stored ? 'Sửa vai trò' : 'Tạo vai trò'} · ${appName(appId)}`,
    size: 'lg',
    save: { label: 'Lưu vai trò', run: ({ element }) => save(element) },
    body: ({ element }) =>
      html`<div class="row g-3">
          ${field('name', 'Tên vai trò', name)}
          <div class="col-12 col-md-6">
            <label class="form-label" for="role-id">Mã</label>
            <input
              class="form-control"
              id="role-id"
              list="role-ids"
              ?disabled=${!!stored}
              placeholder="Tự đặt theo tên"
              .value=${unlessTyped(stored?.roleId ?? '')}
            />
            <datalist id="role-ids">${suggestions(Object.keys(knownRoles[appId] ?? {}))}</datalist>
            ${
              knownRoles[appId] && !stored
                ? html`<div class="form-text">
                    Ứng dụng biết sẵn:
                    ${Object.entries(knownRoles[appId])
                      .map(([role, name]) => `${role} (${name})`)
                      .join(', ')}.
                  </div>`
                : nothing
            }
          </div>
          ${field('color', 'Màu', color, 'color')}
          <div class="col-12 col-md-6">
            <label class="form-label" for="role-about">Mô tả</label>
            <input class="form-control" id="role-about" .value=${unlessTyped(description)} />
          </div>
        </div>
        <h3 class="h6 mt-3">Quyền</h3>
        <div class="row row-cols-1 row-cols-md-2">
          ${[...all].map(
            ([permission, label]) =>
              html`<label class="form-check col ps-5">
                <input
                  class="form-check-input"
                  type="checkbox"
                  .checked=${chosen.has(permission)}
                  @change=${() => {
                    if (!chosen.delete(permission)) chosen.add(permission)
                    redraw()
                  }}
                />
                <span class="form-check-label"><code>${permission}</code> ${label}</span>
              </label>`,
          )}
        </div>
        <div class="input-group mt-2">
          <input class="form-control" id="role-more" placeholder="VD: order:approve" aria-label="Quyền khác" />
          ${busyButton('Thêm quyền', () => add(element), { look: 'btn btn-outline-secondary' })}
        </div>
        <label class="form-check mt-3">
          <input
            class="form-check-input"
            type="checkbox"
            .checked=${active}
            @change=${() => {
              active = !active
              redraw()
            }}
          />
          <span class="form-check-label">Đang dùng (gán được theo chức vụ)</span>
        </label>`,
  })
}
