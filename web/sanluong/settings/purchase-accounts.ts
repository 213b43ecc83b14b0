// Accounts of the stations where latex is bought, with what each may do there.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { openDialog, type Dialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import {
  PERMISSION_CATALOG,
  type PermissionGroup,
  PURCHASE_ACCOUNTS,
  PURCHASE_FACTORIES,
  PURCHASE_STATIONS,
  type PurchaseAccount,
  type PurchaseFactory,
  type PurchaseStation,
} from '#records/stations'
import {
  DEPUTY,
  hasOwnPermissions,
  isGoodPassword,
  ownPermissions,
  type Permissions,
  purchaseAccountId,
  readPermissions,
  sameKeys,
} from '#sanluong/settings/core/station-accounts'
import { ThuMuaConfig } from '#thumua/config'
import { collection, db, deleteField, getDocsFromServer } from '#utils/db'
import { publish } from '#utils/modules'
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
 * The role with which a new account starts. It also stands in for a missing role when a stored
 * account is opened in the form.
 */
const WEIGHER = 'tm_weigher'
/**
 * Role names by id. A role that is not in this map is shown by its id, both in the table and in
 * the form.
 */
const roles = new Map(Object.entries(ThuMuaConfig.TM_ROLES).map(([id, { name }]) => [id, name]))

/** What the purchase application has sent: its permissions, factories and stations. */
let permissions: Permissions | undefined
/**
 * Filled by `read` with what is in use; the table cells and the form look codes up here. A code
 * that is no longer in use is therefore not found and is shown as the bare code.
 */
let factories: PurchaseFactory[] = []
let stations: PurchaseStation[] = []

/**
 * A missing `active` counts as in use; 0 and false are what switch an entry off. An entry without
 * a code is dropped, since accounts refer to factories and stations by code.
 */
const inUse = ({ code, active }: PurchaseFactory | PurchaseStation) => !!code && active !== 0 && active !== false

/**
 * Besides returning the accounts it fills `permissions`, `factories` and `stations`, on which the
 * cells and the form depend. They are replaced together at each reading.
 */
async function read(): Promise<StoredAccount<PurchaseAccount>[]> {
  // The results come in the order of the names, whichever answers first, so the order of this
  // array must match the three variables on the left.
  const [accounts, ofFactories, ofStations] = await Promise.all(
    [PURCHASE_ACCOUNTS, PURCHASE_FACTORIES, PURCHASE_STATIONS].map((name) => getDocsFromServer(collection(db, name))),
  )
  // The permission catalog is a document in the same collection as the accounts. It is picked out
  // here by its id and must be left out of the accounts below.
  permissions = readPermissions(accounts!.docs.find(({ id }) => id === PERMISSION_CATALOG)?.data())
  factories = ofFactories!.docs.map((one) => one.data() as PurchaseFactory).filter(inUse)
  factories.sort(byText(({ code }) => code))
  stations = ofStations!.docs.map((one) => one.data() as PurchaseStation).filter(inUse)
  // Left out are the catalog, entries without a username, and "admin" in whatever case it is
  // written. `docId` comes after the spread, so a stored field of that name cannot replace the
  // real document id.
  return accounts!.docs
    .filter(({ id }) => id !== PERMISSION_CATALOG)
    .map((one) => ({ ...(one.data() as PurchaseAccount), docId: one.id }))
    .filter(({ username }) => username && username.toLowerCase() !== 'admin')
}

function mayDo(account: PurchaseAccount) {
  // Tested before the account's own list: this role has everything, whatever list is stored with
  // it.
  if (account.role === DEPUTY) return html`<span class="text-danger">★ Tất cả</span>`
  if (!hasOwnPermissions(account)) return 'Theo vai trò'
  // The first number is the length of the stored list, the second the size of the catalog: 5 of 12
  // reads "5/12". Until a catalog has been read the 5 stands alone.
  return html`<b>Tùy chỉnh</b> ${account.permissions!.length}${permissions ? `/${permissions.all.length}` : nothing}`
}

/**
 * An empty code means every factory or every station. A code that is not among those in use is
 * shown itself, so the account's restriction stays visible.
 */
function placeOf({ factoryCode, stationCode }: PurchaseAccount) {
  const factory = factories.find(({ code }) => code === factoryCode)
  const station = stations.find(({ code }) => code === stationCode)
  return html`<td>${factoryCode ? factory?.shortName || factory?.name || factoryCode : 'Mọi nhà máy'}</td>
    <td>${stationCode ? station?.name || stationCode : 'Mọi trạm'}</td>`
}

/**
 * The list calls `read` for its accounts and `openTkTmForm` for its form. Both are function
 * declarations, so they can be handed over here although the form stands further down.
 */
const list = accountList<PurchaseAccount>({
  collection: PURCHASE_ACCOUNTS,
  ids: { rows: 'tkTmRows', count: 'tkTmCount', search: 'tkTmSearch' },
  refusal: 'Chỉ admin được quản lý tài khoản trạm cân thu mua.',
  deletion: 'Máy trạm sẽ khóa theo khi đồng bộ.',
  columns: ['Tài khoản', 'Họ tên', 'Vai trò', 'Quyền', 'Nhà máy', 'Trạm'],
  cells: (account) =>
    html`<td>${roles.get(account.role ?? '') ?? account.role}</td>
      <td>${mayDo(account)}</td>
      ${placeOf(account)}`,
  read,
  open: openTkTmForm,
})
/**
 * Opening the screen is a new reading from the server, not a mere redraw.
 */
export const { load: open, view } = list

// ---- the form

interface Form {
  /**
   * Undefined for a new account. Otherwise it is the record as the form first showed it, against
   * which `save` finds out what was changed.
   */
  account?: StoredAccount<PurchaseAccount>
  role: string
  /**
   * Empty stands for all factories, as the empty station does for all stations.
   */
  factory: string
  station: string
  /**
   * Keys of the ticked permissions. It may hold keys the catalog does not have; these get no box
   * and are left out of the count.
   */
  ticked: Set<string>
}
/**
 * One form at a time: `openTkTmForm` replaces the whole object. Username, full name and password
 * are not kept here; `save` reads them from their fields.
 */
let form: Form = { role: WEIGHER, factory: '', station: '', ticked: new Set() }

/**
 * Empty as long as no catalog has been read.
 */
const preset = (role: string) => permissions?.preset(role) ?? []

/**
 * If the former role gives a and b by default and just these are ticked, they make way for the
 * defaults of the new role. Once c has been ticked as well, a, b and c stay. Coming from DEPUTY
 * the ticks are always replaced, as its boxes cannot be set by hand.
 */
function chooseRole({ target }: Event) {
  // Remembered before it is overwritten, because the ticks have to be compared with the defaults
  // of the former role.
  const before = form.role
  form.role = (target as HTMLSelectElement).value
  // Ticks that somebody has set stay; those of the former role go with it.
  if (before === DEPUTY || sameKeys(form.ticked, preset(before))) form.ticked = new Set(preset(form.role))
  redraw()
}

/** Ticks a whole group, or clears it. */
function tickGroup({ permissions: keys }: PermissionGroup, ticked: boolean) {
  for (const { key } of keys) form.ticked[ticked ? 'add' : 'delete'](key)
  redraw()
}

/**
 * With 12 permissions in the catalog and 5 of them ticked it gives "5/12", followed by whether the
 * ticks equal the defaults of the role. That comparison takes the whole set, including keys
 * unknown to the catalog.
 */
function count() {
  if (!permissions) return ''
  if (form.role === DEPUTY) return 'Tất cả'
  const known = permissions.all.filter((key) => form.ticked.has(key)).length
  const own = sameKeys(form.ticked, preset(form.role)) ? ' · đúng mặc định vai trò' : ' · tùy chỉnh'
  return `${known}/${permissions.all.length}${own}`
}

function boxes() {
  if (!permissions)
    return html`<p class="text-secondary mb-0">
      Chưa có danh mục quyền — mở app Trạm Cân (bản mới) trên một máy có mạng, app tự gửi danh mục lên. Tạm thời tài
      khoản dùng quyền mặc định theo vai trò.
    </p>`
  // For this role the boxes are shown ticked and disabled and the group links are hidden, while
  // `form.ticked` itself stays as it was.
  const all = form.role === DEPUTY
  const link = (label: string, run: () => void) =>
    html`<button type="button" class="btn btn-link btn-sm" ?hidden=${all} @click=${run}>${label}</button>`
  // The group colour comes from the stored catalog, so it enters the style only if it is a hex
  // colour such as #c00; anything else gives no style. `live` compares with the box as it stands
  // in the page, which a click has changed since the last drawing.
  return html`${all ? html`<p class="text-danger">Vai trò Quản trị / Phó ban luôn có MỌI quyền.</p>` : nothing}
  ${permissions.groups.map((group) => {
    const colour = /^#[\da-f]{3,8}$/i.test(group.color ?? '') ? `color:${group.color}` : nothing
    return html`<fieldset class="mb-2">
      <legend class="fs-6 m-0">
        <b style=${colour}>${group.label} (${group.permissions.length})</b>
        ${link('tích nhóm', () => tickGroup(group, true))} ${link('bỏ nhóm', () => tickGroup(group, false))}
      </legend>
      <div class="row row-cols-1 row-cols-md-2 g-0">
        ${group.permissions.map(
          ({ key, label }) =>
            html`<label class="col form-check">
              <input
                class="form-check-input"
                type="checkbox"
                ?disabled=${all}
                .checked=${live(all || form.ticked.has(key))}
                @change=${({ target }: Event) => {
                  form.ticked[(target as HTMLInputElement).checked ? 'add' : 'delete'](key)
                  redraw()
                }}
              />
              <span class="form-check-label">${label}</span>
            </label>`,
        )}
      </div>
    </fieldset>`
  })}`
}

/** Stations that belong to the chosen factory. */
const stationsHere = () =>
  stations.filter(
    ({ factories: codes = '' }) =>
      !form.factory ||
      codes
        .split(',')
        .map((code) => code.trim())
        .includes(form.factory),
  )

/**
 * Without an account found for `docId` the form is one for a new account.
 */
export async function openTkTmForm(docId?: string) {
  if (!(await mayOpenForm())) return
  const account = list.find(docId)
  const role = account?.role || WEIGHER
  // Ticks start from the account's own list if it has one, otherwise from the defaults of its
  // role. The new Set is a copy, so ticking does not alter the account in the list.
  form = {
    account,
    role,
    factory: account?.factoryCode ?? '',
    station: account?.stationCode ?? '',
    ticked: new Set(account && hasOwnPermissions(account) ? account.permissions : preset(role)),
  }
  // Read-only is used for the username of an existing account; for a new one the document id is
  // derived from that name.
  const input = (id: string, value: string | undefined, readonly = false) =>
    html`<input class="form-control" id=${id} autocomplete="off" ?readonly=${readonly} .value=${unlessTyped(value)} />`
  const title = account ? `Sửa tài khoản: ${account.username}` : 'Thêm tài khoản trạm cân thu mua'
  const roleChoices = [...roles].map(([value, label]) => ({ value, label }))
  // A stored role that is not among the known ones gets a choice of its own. Without it the select
  // could not show the role the account has.
  if (!roles.has(role)) roleChoices.push({ value: role, label: role })
  openDialog({
    id: 'tkTmOv',
    size: 'lg',
    title: html`<span id="tkTmFormTitle">${title}</span>`,
    // A function, so that a redraw can build the fields anew from `form`. Choosing a factory
    // clears a station that does not belong to it. A station lists its factories as "A1, B2"; one
    // without such a list is offered while no factory is chosen.
    body: () =>
      html`<input type="hidden" id="tkTmDocId" value=${docId ?? ''} />
        <div class="row g-3">
          ${labelledField('tkTmUser', 'Tên tài khoản', input('tkTmUser', account?.username, !!account))}
          ${labelledField('tkTmName', 'Họ tên', input('tkTmName', account?.fullName))}
          ${passwordField('tkTmPw', !account)}
          ${labelledField(
            'tkTmRole',
            'Vai trò',
            html`<select class="form-select" id="tkTmRole" @change=${chooseRole}>
              ${choices(roleChoices, form.role)}
            </select>`,
          )}
          ${labelledField(
            'tkTmFactory',
            'Nhà máy',
            html`<select
              class="form-select"
              id="tkTmFactory"
              @change=${({ target }: Event) => {
                form.factory = (target as HTMLSelectElement).value
                if (!stationsHere().some(({ code }) => code === form.station)) form.station = ''
                redraw()
              }}
            >
              ${choices(
                factories.map(({ code = '', shortName, name }) => ({
                  value: code,
                  label: `${code} · ${shortName || name || ''}`,
                })),
                form.factory,
                '— Mọi nhà máy —',
              )}
            </select>`,
          )}
          ${labelledField(
            'tkTmStation',
            'Trạm',
            html`<select
              class="form-select"
              id="tkTmStation"
              @change=${({ target }: Event) => (form.station = (target as HTMLSelectElement).value)}
            >
              ${choices(
                stationsHere().map(({ code = '', name }) => ({ value: code, label: name || code })),
                form.station,
                '— Mọi trạm —',
              )}
            </select>`,
          )}
        </div>
        <h3 class="h6 mt-4">Quyền <span class="text-secondary" id="tkTmQuyenDem">${count()}</span></h3>
        <div id="tkTmQuyen">${boxes()}</div>`,
    save: { id: 'tkTmSaveBtn', label: '💾 Lưu', run: save },
  })
}

/**
 * A refusal puts its reason into `dialog.problem` and returns false; a successful save returns
 * nothing.
 */
async function save(dialog: Dialog) {
  const refuse = (problem: string) => {
    dialog.problem = problem
    return false
  }
  const { account, role, factory, station, ticked } = form
  // Lower case, so "Tram01" and "tram01" are the same account name.
  const [username, password] = [typed('tkTmUser').toLowerCase(), passwordIn('tkTmPw')]
  // The strength of the password is tested after this and only if one was typed, so an existing
  // account can be saved with the field left empty, as far as `loginProblem` allows it.
  const wrong = loginProblem(list.all(), account, username, password)
  if (wrong) return refuse(wrong)
  if (password && !isGoodPassword(password)) return refuse('Mật khẩu tối thiểu 8 ký tự, có cả chữ và số.')
  // No list here means that the account follows its role: it is then stored with `quyenTheoVaiTro`
  // 1 and without `permissions`. With a list it is stored with 0 and that list.
  const own = ownPermissions(role, ticked, permissions)
  // Role, mark and list must all agree for the rights to count as unchanged. A new account never
  // agrees, and neither does a record without the mark, so their rights are written.
  const sameRights =
    account?.role === role &&
    account.quyenTheoVaiTro === (own ? 0 : 1) &&
    (own ? sameKeys(own, account.permissions ?? []) : !account.permissions)
  // A field left out here stays as others may have changed it meanwhile. Factory and station go
  // together, since a station chosen under one factory need not fit another. A record that lacks
  // either code differs from the form's empty text, so both are written.
  const fields = {
    username,
    ...changedPart({ fullName: typed('tkTmName') }, account),
    ...changedPart({ factoryCode: factory, stationCode: station }, account),
    ...(!account && { purchasePoint: '' }),
    ...(!sameRights && { role, quyenTheoVaiTro: own ? 0 : 1, permissions: own ?? deleteField() }),
    nguon: 'web',
  }
  try {
    // An existing account keeps its document; the id is derived from the username for a new one
    // alone.
    const docId = account?.docId ?? purchaseAccountId(username)
    const problem = await saveAccount(PURCHASE_ACCOUNTS, docId, { isNew: !account, password, fields, shown: account })
    if (problem) return refuse(problem)
  } catch (error) {
    return refuse(`Lỗi lưu: ${reasonOf(error)}`)
  }
  // Not awaited: the save counts as done while the table is still being read again.
  void list.load()
}

publish({
  loadTkTm: list.load,
  renderTkTm: redraw,
  openTkTmForm,
  toggleTkTmActive: list.toggle,
  deleteTkTm: list.remove,
})
