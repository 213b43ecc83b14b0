// Accounts of the weighing stations at the reception points.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog, type Dialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { type StoredFlag, STATION_ACCOUNTS, type StationAccount } from '#records/stations'
import { receptionPointOf, toName, teamName, pointName } from '#sanluong/core/names'
import { stationAccountId } from '#sanluong/settings/core/station-accounts'
import { DOIS, TOS } from '#sanluong/page'
import { collection, db, getDocsFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { pointLabel } from '#utils/map/reception-points'
import { byText } from '#utils/text'
import { changedPart } from './own-part'
import {
  accountList,
  mayOpenForm,
  passwordField,
  passwordIn,
  loginProblem,
  saveAccount,
  labelledField,
  type StoredAccount,
} from './account-lists'

/**
 * Lists the accounts of the weighing stations and edits them in a dialog. `accountList` is given
 * the collection, the columns and how to read and draw a row, and returns the loading, finding,
 * switching and removing that are published at the end. The form starts from an account found in
 * that list and keeps the chosen team and point in an object that it passes to `save`. The other
 * fields are read from the page at the moment of saving, and a successful save loads the list
 * again.
 */
const roles = { user: 'Nhân viên cân', admin: 'Quản trị đội' }
/**
 * Keyed by the id of the checkbox, with the stored field and its label. The form draws its boxes
 * from here, but `save` and the table cells name the flags themselves, so a further flag needs an
 * entry in all three.
 */
const flags = {
  tkManual: ['allowManualInput', 'Được nhập tay số cân'],
  tkEdit: ['allowEdit', 'Được sửa phiếu đã ghi'],
  tkHaoHut: ['allowHaoHut', 'Được ghi hao hụt'],
} as const

const list = accountList<StationAccount>({
  collection: STATION_ACCOUNTS,
  ids: { rows: 'tkRows', count: 'tkCount', search: 'tkSearch' },
  refusal: 'Chỉ admin được quản lý tài khoản trạm cân.',
  deletion: 'Máy trạm sẽ xóa theo khi đồng bộ.',
  columns: ['Tài khoản', 'Họ tên', 'Vai trò', 'Đội', 'Điểm tiếp nhận', 'Nhập tay', 'Sửa phiếu', 'Hao hụt'],
  // Fills the last six of the eight columns, from the role on, so the cells must keep the order of
  // `columns`. A point that still has a name but is no longer found by `receptionPointOf` is
  // marked as closed.
  cells: ({ role, defaultDoi, defaultTo, allowManualInput, allowEdit, allowHaoHut }) =>
    html`<td>${role === 'admin' ? html`<span class="k-st info">${roles.admin}</span>` : roles.user}</td>
      <td>${teamName(defaultDoi)}</td>
      <td>
        ${pointName(defaultTo)}${toName(defaultTo) && !receptionPointOf(defaultTo) ? html` <span class="text-danger">(đã đóng)</span>` : nothing}
      </td>
      <td data-label="Nhập tay">${allowManualInput ? '✓' : nothing}</td>
      <td data-label="Sửa phiếu">${allowEdit ? '✓' : nothing}</td>
      <td data-label="Hao hụt" class=${allowHaoHut ? 'text-warning-emphasis' : 'text-secondary'}>
        ${allowHaoHut ? '✓' : '🔒'}
      </td>`,
  // Asks the server and not the local cache, so without a connection this fails instead of showing
  // old accounts. `docId` comes after the spread so that a stored field of that name cannot
  // replace the real id; an account without a username goes by its document id.
  async read() {
    const { docs } = await getDocsFromServer(collection(db, STATION_ACCOUNTS))
    return docs.map((one) => {
      const account = one.data() as StationAccount
      return { ...account, username: account.username || one.id, docId: one.id }
    })
  },
  open: openTkForm,
})
export const { load: open, view } = list

/**
 * Opens the form on the account with this document id, or an empty form when the list finds none.
 * The account as found at opening is also what `save` later passes to `changedPart` and
 * `saveAccount`.
 */
export async function openTkForm(docId?: string) {
  if (!(await mayOpenForm())) return
  const account = list.find(docId)
  // Lives outside `body`, which is a function run again for a redraw; inside it, the choice would
  // fall back to the stored team and point each time.
  const chosen = { team: account?.defaultDoi ?? '', point: account?.defaultTo ?? '' }
  const teams = () =>
    [...DOIS]
      .sort(byText((team) => team.ten_doi))
      .map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban }))
  // Empty until a team is chosen, and then only the points of that team.
  const points = () =>
    TOS.filter(({ idphongban }) => chosen.team && idphongban === chosen.team)
      .sort(byText((point) => point.ten_to))
      .map(({ idbophan, ten_to }) => ({ value: idbophan, label: pointLabel(ten_to) || idbophan }))
  // `readonly` is set for the name of an existing account. Such a box still has its value, so
  // `save` can read the username from it in both cases.
  const input = (id: string, value: string | undefined, readonly = false) =>
    html`<input class="form-control" id=${id} autocomplete="off" ?readonly=${readonly} .value=${unlessTyped(value)} />`
  // A new team clears the point, which belonged to the team before, and the redraw then offers the
  // new team's points. Choosing a point leaves the team alone.
  const choose = (key: keyof typeof chosen) => (event: Event) => {
    chosen[key] = (event.target as HTMLSelectElement).value
    if (key === 'team') chosen.point = ''
    redraw()
  }
  openDialog({
    id: 'tkOv',
    size: 'lg',
    title: html`<span id="tkFormTitle">${account ? `Sửa tài khoản: ${account.username}` : 'Thêm tài khoản'}</span>`,
    body: () =>
      html`<input type="hidden" id="tkDocId" value=${docId ?? ''} />
        <div class="row g-3">
          ${labelledField('tkUser', 'Tên tài khoản', input('tkUser', account?.username, !!account))}
          ${labelledField('tkName', 'Họ tên', input('tkName', account?.fullName))} ${passwordField('tkPw', !account)}
          ${labelledField(
            'tkRole',
            'Vai trò',
            html`<select class="form-select" id="tkRole" .value=${unlessTyped(account?.role || 'user')}>
              ${choices(Object.entries(roles).map(([value, label]) => ({ value, label })))}
            </select>`,
          )}
          ${labelledField(
            'tkDoi',
            'Đội mặc định',
            html`<select class="form-select" id="tkDoi" @change=${choose('team')}>
              ${choices(teams(), chosen.team, '— Đội —')}
            </select>`,
          )}
          ${labelledField(
            'tkTo',
            'Điểm tiếp nhận mặc định',
            html`<select class="form-select" id="tkTo" @change=${choose('point')}>
              ${choices(points(), chosen.point, '— Điểm tiếp nhận —')}
            </select>`,
          )}
          <div class="col-12">
            ${Object.entries(flags).map(
              ([id, [key, label]]) =>
                html`<label class="form-check">
                  <input class="form-check-input" type="checkbox" id=${id} .checked=${unlessTyped(!!account?.[key])} />
                  <span class="form-check-label">${label}</span>
                </label>`,
            )}
          </div>
        </div>`,
    save: { id: 'tkSaveBtn', label: '💾 Lưu', run: (dialog) => save(dialog, account, chosen) },
  })
}

/**
 * Checks the login, gathers the fields and stores them. A refusal sets the problem on the dialog
 * and returns false; success returns undefined.
 */
async function save(
  dialog: Dialog,
  account: StoredAccount<StationAccount> | undefined,
  { team, point }: { team: string; point: string },
) {
  const refuse = (problem: string) => {
    dialog.problem = problem
    return false
  }
  const [username, password] = [typed('tkUser'), passwordIn('tkPw')]
  // Compares with the accounts that the list holds now, before anything is written.
  const wrong = loginProblem(list.all(), account, username, password)
  if (wrong) return refuse(wrong)
  // Flags are stored as 1 or 0, not as booleans.
  const ticked = (id: string): StoredFlag => ((document.getElementById(id) as HTMLInputElement).checked ? 1 : 0)
  // The username is sent each time, while the rest passes through `changedPart` in groups. Team
  // and point form one group because a point has meaning only within its team; each flag is a
  // group of its own.
  const fields = {
    username,
    ...changedPart({ fullName: typed('tkName') }, account),
    ...changedPart({ role: typed('tkRole') || 'user' }, account),
    ...changedPart({ defaultDoi: team, defaultTo: point }, account),
    ...changedPart({ allowManualInput: ticked('tkManual') }, account),
    ...changedPart({ allowEdit: ticked('tkEdit') }, account),
    ...changedPart({ allowHaoHut: ticked('tkHaoHut') }, account),
  }
  try {
    // An existing account stays in its document. Only a new one gets an id made from the username.
    const docId = account?.docId ?? stationAccountId(username)
    // Failure comes in two ways, as a returned problem or as an exception, and both end in
    // `refuse`.
    const problem = await saveAccount(STATION_ACCOUNTS, docId, { isNew: !account, password, fields, shown: account })
    if (problem) return refuse(problem)
  } catch (error) {
    return refuse(`Lỗi lưu: ${reasonOf(error)}`)
  }
  // Not awaited, so the save counts as done without waiting for the list.
  void list.load()
}

publish({
  loadTaiKhoan: list.load,
  renderTaiKhoan: redraw,
  openTkForm,
  toggleTkActive: list.toggle,
  deleteTaiKhoan: list.remove,
})
