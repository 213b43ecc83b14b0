// Who may see and keep which personnel files: administrators tick it here, one person at a time.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { AUDIT_LOG } from '#records/audit-log'
import type { HrAccess, HrGrant } from '#records/garden'
import { auditEntry } from '#sanluong/audit'
import { positionAndDepartment, grantees, openGrants } from '#sanluong/grant-dialog'
import { DOIS } from '#sanluong/page'
import { distinctName, type AccountHolder } from '#sanluong/people'
import { thisMoment } from '#utils/dates'
import { arrayRemove, collection, db, deleteField, doc, runTransaction } from '#utils/db'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { grantsByAccount } from './core/hr-grants'
import { mayGrantHr, hrGrants, hrAccessRef, rereadHrAccess } from './hr-access'

const MAX_SHOWN = 50

/**
 * Takes the grant as it stands, or undefined for none, and returns the next one, with undefined
 * meaning removal. It has to be free of side effects: saveGrant runs it once on the page's copy
 * and again on the stored grant, and a transaction may repeat it.
 */
type Change = (grant: HrGrant | undefined) => HrGrant | undefined

/** Changes the grant as it is stored by now, with its entry in the log. */
async function saveGrant(uid: string, action: string, change: Change) {
  // Removal deletes the key instead of storing undefined, so the page's copy holds only accounts
  // that have a grant.
  const put = (grant: HrGrant | undefined) => {
    if (grant) hrGrants[uid] = grant
    else delete hrGrants[uid]
    redraw()
  }
  // The redraw matters here: the browser has already flipped the clicked box, and live() sets it
  // back to what is really granted.
  if (!mayGrantHr()) {
    redraw()
    return showAlert('Chỉ admin cấp được quyền HR.')
  }
  // Kept for the way back, because the change is shown on the page before the server has answered.
  const before = hrGrants[uid]
  put(change(before))
  try {
    const stored = await runTransaction(db, async (transaction) => {
      const access = (await transaction.get(hrAccessRef())).data() as HrAccess | undefined
      // Worked out again from the stored grant, so that a colleague's change to another field
      // survives. If the page still has pii false while the server has true, setting the scope
      // here keeps true.
      const next = change(grantsByAccount(access)[uid])
      // The older list grants everything: whoever is taken out must not stay in it.
      const older = access?.uids?.includes(uid) && { uids: arrayRemove(uid) }
      // A merge touches this account's key alone, but it would also leave an absent key in place,
      // hence deleteField() for a removal. When the account is not in the older list, spreading
      // false or undefined adds nothing.
      const entry = { grants: { [uid]: next ?? deleteField() }, updatedAt: thisMoment().toISOString(), ...older }
      transaction.set(hrAccessRef(), entry, { merge: true })
      // Written in the same transaction, so neither a change without its log entry nor an entry
      // without its change can be stored. Null stands for a removed grant.
      transaction.set(doc(collection(db, AUDIT_LOG)), auditEntry(action, { target: uid, grant: next ?? null }))
      return next
    })
    // What was stored may differ from what was shown at first, so it replaces the guess.
    put(stored)
  } catch (error) {
    put(before) // without a network nothing can be read again
    await rereadHrAccess().catch((reason: unknown) => console.warn('[hr_access]', reason))
    redraw()
    await showAlert(`Lỗi lưu phân quyền HR: ${reasonOf(error)}`)
  }
}

/**
 * Ticking ignores any earlier grant and starts afresh: all teams, no personal data. Unticking
 * drops the grant with its list of teams, so ticking again does not bring that list back.
 */
export const toggleHrGrant = (uid: string, on: boolean) =>
  saveGrant(uid, on ? 'hr_grant' : 'hr_revoke', () =>
    on ? { scope: '*', pii: false, by: me.id, at: thisMoment().toISOString() } : undefined,
  )

/**
 * Lets a change through only where a grant exists. If a colleague has revoked it meanwhile,
 * changing the scope or the personal data leaves it revoked instead of creating half a grant.
 */
const granted =
  (change: (grant: HrGrant) => HrGrant): Change =>
  (grant) =>
    grant && change(grant)
/**
 * '*' has no list behind it, so going from all teams to chosen ones starts with none ticked.
 */
const teamsOf = ({ scope }: HrGrant) => (scope === '*' ? [] : scope)

export const setHrScope = (uid: string, mode: 'all' | 'list') =>
  saveGrant(
    uid,
    'hr_scope',
    granted((grant) => ({ ...grant, scope: mode === 'all' ? '*' : teamsOf(grant) })),
  )
export const toggleHrDoi = (uid: string, team: string, on: boolean) =>
  saveGrant(
    uid,
    'hr_scope',
    granted((grant) => {
      // The team is taken out first in both cases, so it can never be listed twice: from A and B,
      // ticking B gives A and B, unticking it gives A.
      const others = teamsOf(grant).filter((one) => one !== team)
      return { ...grant, scope: on ? [...others, team] : others }
    }),
  )
const toggleHrPii = (uid: string, on: boolean) =>
  saveGrant(
    uid,
    on ? 'hr_pii_grant' : 'hr_pii_revoke',
    granted((grant) => ({ ...grant, pii: on })),
  )

// ---- the dialog

const box = (label: unknown, checked: boolean, change: (on: boolean) => unknown, radio = '') =>
  html`<label class="form-check m-0">
    <input
      class="form-check-input"
      type=${radio ? 'radio' : 'checkbox'}
      name=${radio || nothing}
      .checked=${live(checked)}
      @change=${({ target }: Event) => change((target as HTMLInputElement).checked)}
    />
    <span class="form-check-label">${label}</span>
  </label>`

function controls(uid: string, grant: HrGrant) {
  const all = grant.scope === '*'
  // Radio buttons of one name exclude each other. With the account in the name, a choice for one
  // person leaves the next person's buttons alone.
  const name = `hrScope-${uid}`
  return html`<div class="ps-4 pt-1 d-grid gap-1">
    <div class="d-flex flex-wrap column-gap-3">
      ${box('Toàn bộ đơn vị', all, () => setHrScope(uid, 'all'), name)}
      ${box('Chọn đội', !all, () => setHrScope(uid, 'list'), name)}
      ${all ? html`<span class="text-secondary">— áp dụng mọi đội —</span>` : nothing}
    </div>
    ${
      all
        ? nothing
        : html`<div class="d-flex flex-wrap column-gap-3">
            ${[...DOIS]
              .sort(byText(({ ten_doi }) => ten_doi))
              .map(({ idphongban, ten_doi }) =>
                box(ten_doi || idphongban, teamsOf(grant).includes(idphongban), (on) =>
                  toggleHrDoi(uid, idphongban, on),
                ),
              )}
          </div>`
    }
    ${box('🔒 Được xem dữ liệu PII (CCCD, ngân hàng, bảo hiểm)', grant.pii, (on) => toggleHrPii(uid, on))}
  </div>`
}

function person(user: AccountHolder) {
  const name = html`<b>${distinctName(user)}</b> <span class="text-secondary">${positionAndDepartment(user)}</span>`
  // Administrators get no box at all, whatever may be stored under their account.
  if (user.role?.toLowerCase() === 'admin')
    return html`<div class="border-top py-2">${name} <span class="k-st ok">· luôn full quyền (admin)</span></div>`
  const grant = hrGrants[user.id]
  return html`<div class="border-top py-2">
    ${box(name, !!grant, (on) => toggleHrGrant(user.id, on))} ${grant ? controls(user.id, grant) : nothing}
  </div>`
}

function grantList() {
  const { search, users } = grantees('hrPerm', MAX_SHOWN, ({ id }) => !!hrGrants[id])
  if (!users.length)
    return search ? 'Không tìm thấy người dùng.' : 'Chưa cấp cho ai. Gõ tên/mã người dùng để tìm và cấp quyền.'
  // Keyed by account, so that a row keeps its own elements when a search changes the order.
  return repeat(users, ({ id }) => id, person)
}

export async function openHrPerm() {
  // Checked on opening and again in saveGrant, since the right may change while the dialog is
  // open.
  if (!mayGrantHr()) return showAlert('Chỉ admin cấp được quyền HR.')
  await openGrants({
    id: 'hrPerm',
    title: '🔐 Phân quyền nhân sự (HR)',
    list: grantList,
    load: rereadHrAccess,
  })
}

publish({ openHrPerm })
