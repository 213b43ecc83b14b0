// What the lists of station accounts have in common: reading, searching, locking, deleting and saving.
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import type { StoredFlag, PurchaseAccount, StationAccount } from '#records/stations'
import { thisMoment } from '#utils/dates'
import { db, doc, runTransaction, setDoc } from '#utils/db'
import { tellOfBoth } from '#utils/together/merged-members'
import { notify } from '#utils/notify'
import { byText } from '#utils/text'

type Account = StationAccount | PurchaseAccount
/**
 * The document's id travels beside the fields because it can differ from the username, and writes
 * go by the id.
 */
export type StoredAccount<One extends Account> = One & { docId: string }

/**
 * An account without the field counts as active; only a stored 0 locks it.
 */
export const isActive = ({ active }: Account) => active !== 0

/**
 * What one kind of account brings to the shared list; the list itself adds the status, the buttons
 * and the rights.
 */
interface AccountList<One extends Account> {
  collection: string
  /** Element ids of rows, count and search. */
  ids: { rows: string; count: string; search: string }
  /**
   * Stands in place of the rows for whoever lacks garden.manage.
   */
  refusal: string
  /** What the stations do with a deleted account. */
  deletion: string
  /**
   * Headings of username, full name and then the cells; the status and the buttons get theirs from
   * the list.
   */
  columns: string[]
  /**
   * Must give two table cells fewer than there are columns, since the row draws username and full
   * name itself; otherwise the headings shift.
   */
  cells: (account: StoredAccount<One>) => TemplateResult
  /** Everything that the list shows; deleted accounts are left out here. */
  read: () => Promise<StoredAccount<One>[]>
  /**
   * Without an id it is called for a new account.
   */
  open: (docId?: string) => unknown
}

/**
 * Keeps the accounts and one note in its closure: load fills them, view draws them, and the
 * buttons of a row write through change, which loads again. Each caller gets its own list, with no
 * state shared between kinds of account.
 */
export function accountList<One extends Account>(list: AccountList<One>) {
  const { ids, collection, columns } = list
  // The status and the buttons are the two extra columns, so five columns make a message row that
  // spans seven.
  const width = columns.length + 2
  let accounts: StoredAccount<One>[] = []
  // Any text here takes the place of the rows, so it has to be emptied before they can be seen.
  let note = 'Đang tải…'

  async function load() {
    if (!me.may('garden.manage')) return
    // Rows that are already there stay visible while they are read again. After a failure the note
    // hides them until a reading succeeds, though accounts still holds the older ones.
    if (!accounts.length) note = 'Đang tải…'
    redraw()
    try {
      accounts = (await list.read()).filter(({ deleted }) => !deleted).sort(byText(({ username }) => username))
      note = ''
    } catch (error) {
      note = `Lỗi tải: ${reasonOf(error)}`
    }
    redraw()
  }

  // Writes the flags into the document and leaves its other fields alone, the password hash among
  // them. A failure is told and the list stays as it was; after a success it is read anew rather
  // than altered here.
  async function change(docId: string, fields: { active: StoredFlag; deleted?: StoredFlag }) {
    try {
      const updatedAt = thisMoment().toISOString()
      await setDoc(doc(db, collection, docId), { ...fields, updatedAt }, { merge: true })
    } catch (error) {
      return notify(`Lỗi: ${reasonOf(error)}`, 'error')
    }
    await load()
  }

  const find = (docId?: string) => accounts.find((account) => account.docId === docId)

  // The direction comes from the row as last read: active or without the field becomes 0, and 0
  // becomes 1.
  async function toggle(docId: string) {
    const account = find(docId)
    if (account && me.may('garden.manage')) await change(docId, { active: isActive(account) ? 0 : 1 })
  }

  // Nothing is erased: the document stays, marked as deleted and locked, and load leaves it out
  // from then on. A new account with the same id can take it over in saveAccount.
  async function remove(docId: string) {
    const account = find(docId)
    if (!account || !me.may('garden.manage')) return
    const title = `Xóa tài khoản "${account.username}"?`
    if (await ask({ title, text: list.deletion, yes: 'Xóa tài khoản', no: 'Giữ lại', danger: true }))
      await change(docId, { deleted: 1, active: 0 })
  }

  const row = (account: StoredAccount<One>) => {
    const { docId, username } = account
    // The username goes into the spoken label, since the same three words repeat in each row.
    const button = (label: string, run: (docId: string) => unknown, look = 'btn btn-link') =>
      html`<button type="button" class=${look} aria-label="${label} ${username}" @click=${() => run(docId)}>
        ${label}
      </button>`
    return html`<tr>
      <td><b>${username}</b></td>
      <td>${account.fullName}</td>
      ${list.cells(account)}
      <td class="k-lead">
        <span class=${isActive(account) ? 'k-st ok' : 'k-st bad'}>${isActive(account) ? 'Hoạt động' : 'Khóa'}</span>
      </td>
      <td class="text-end">
        ${button('Sửa', list.open)} ${button(isActive(account) ? 'Khóa' : 'Mở', toggle)}
        ${button('Xóa', remove, 'btn btn-link text-danger')}
      </td>
    </tr>`
  }

  function view() {
    // Both sides are compared in lower case, and an empty search matches every account because
    // every text includes ''.
    const search = typed(ids.search).toLowerCase()
    const found = accounts.filter(({ username, fullName = '' }) =>
      [username, fullName].some((name) => name.toLowerCase().includes(search)),
    )
    // One message at most, in this order: the refusal, then the note on loading or failure, then
    // the empty list. While there is one, the count is left out and the message fills the table.
    const said = !me.may('garden.manage')
      ? list.refusal
      : note || (found.length ? '' : 'Chưa có tài khoản. Bấm + Thêm tài khoản.')
    return html`<div class="k-bar align-items-center" ?hidden=${!me.may('garden.manage')}>
        ${filterSearch(ids.search, 'Tìm tài khoản', '🔍 Tên tài khoản, họ tên')}
        <span id=${ids.count} role="status">${said ? nothing : `${found.length} tài khoản`}</span>
        <button type="button" class="btn btn-primary k-push" @click=${() => list.open()}>+ Thêm tài khoản</button>
      </div>
      <div class="card">
        <div class="k-scroll">
          <table class="table table-hover k-table k-stack k-led m-0">
            <thead>
              <tr>
                ${columns.map((name) => html`<th>${name}</th>`)}
                <th>Trạng thái</th>
                <th></th>
              </tr>
            </thead>
            <tbody id=${ids.rows}>
              ${
                said
                  ? html`<tr>
                      <td colspan=${width} class="k-wrap"><div class="text-center py-3">${said}</div></td>
                    </tr>`
                  : repeat(found, ({ docId }) => docId, row)
              }
            </tbody>
          </table>
        </div>
      </div>`
  }

  return { load, view, toggle, remove, find, all: () => accounts }
}

// ---- the forms

/** The hasher comes with the first form; without it none opens, so that no password is ever stored as it was typed. */
export async function mayOpenForm() {
  if (!me.may('garden.manage')) {
    notify('Chỉ admin', 'warning')
    return false
  }
  try {
    // A module that has loaded once is not fetched again, so the import in saveAccount then gets
    // the same one.
    await import('bcryptjs')
    return true
  } catch (error) {
    console.error('[bcryptjs]', error)
    notify('Thư viện mã hóa mật khẩu (bcrypt) chưa tải xong — thử lại sau vài giây.', 'warning')
    return false
  }
}

/** What is wrong with a typed name and password, '' when nothing; `account`: the one that is open in the form. */
export function loginProblem(
  accounts: readonly Account[],
  account: Account | undefined,
  name: string,
  password: string,
) {
  // Names that differ only in upper and lower case are twins: Can1 is refused where can1 exists.
  const twin = accounts.find(({ username }) => username.toLowerCase() === name.toLowerCase())
  if (!name) return 'Nhập tên tài khoản'
  if (name === 'admin') return 'Không quản lý tài khoản admin ở đây (mỗi máy giữ riêng).'
  // The twin matters for a new account only; an open one would find itself here.
  if (!account && twin) return `Tài khoản "${twin.username}" đã có.`
  return account || password ? '' : 'Tài khoản mới cần đặt mật khẩu'
}

/**
 * Stores what a form holds, and answers what is wrong, '' when it is saved. A new account never takes the place of a
 * live one to whose document its name leads; a deleted one comes back with the new password.
 */
export async function saveAccount(
  collection: string,
  docId: string,
  { isNew, password, fields, shown }: { isNew: boolean; password: string; fields: object; shown?: object },
): Promise<string> {
  // Hashed before the transaction, whose function may run more than once. An empty password stays
  // '' and leads to no hash below.
  const hash = password && (await (await import('bcryptjs')).default.hash(password, 10))
  const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
  // Whether the account is live is decided from the document as read inside the transaction, so a
  // deletion or creation elsewhere is noticed, even when the list on the page is older.
  return runTransaction(db, async (transaction) => {
    const ref = doc(db, collection, docId)
    const stored = (await transaction.get(ref)).data() as Account | undefined
    const isLive = !!stored && !stored.deleted
    if (isNew && isLive) return `Tài khoản "${stored.username}" đã có.`
    if (!isNew && !isLive) return 'Tài khoản này vừa bị xóa ở nơi khác.'
    if (stored && shown) tellOfBoth({ shown, mine: fields, stored })
    // A new or revived account starts unlocked; an edited one keeps its lock, and counts as active
    // where the field was missing.
    const state = { active: isNew ? 1 : (stored?.active ?? 1), deleted: 0 }
    // State and stamps come after the fields, so a form cannot override them. With an empty
    // password nothing is spread for the hash, and the merge keeps the stored one.
    transaction.set(ref, { ...fields, ...state, ...(hash && { password_hash: hash }), ...stamps }, { merge: true })
    return ''
  })
}

/**
 * The input that is passed in has to carry the same id, or the label points at nothing.
 */
export const labelledField = (id: string, label: string, input: unknown, note: unknown = nothing) =>
  html`<div class="col-12 col-md-6">
    <label class="form-label" for=${id}>${label}</label>
    ${input} ${note}
  </div>`

/**
 * The field starts empty and the stored password is not shown; the note beneath says whether empty
 * is allowed, in line with loginProblem and saveAccount.
 */
export const passwordField = (id: string, isNew: boolean) =>
  labelledField(
    id,
    'Mật khẩu',
    html`<input class="form-control" type="password" id=${id} autocomplete="new-password" />`,
    html`<div class="form-text" id="${id}Note">${isNew ? '(bắt buộc)' : '(để trống = giữ mật khẩu cũ)'}</div>`,
  )

/** Not trimmed: a blank may belong to it. */
export const passwordIn = (id: string) => (document.getElementById(id) as HTMLInputElement).value
