// An auditor sees every page as an administrator does and changes nothing. This is the barrier on the device;
// the access rules of the back end know the real role. Every page imports this file before anything that reads people.
import { FirebaseError } from 'firebase/app'
import { onAuthStateChanged } from 'firebase/auth'
import { PERSONNEL } from '#records/personnel'
import { auth, isOnPage } from '#utils/server/backend'
import { db, doc, DocumentSnapshot, getDoc, addHook, type StoreCall, type SnapshotOptions, type Write } from '#utils/db'

const refusal = '🔒 Chế độ Giám sát: bạn chỉ được XEM, không được chỉnh sửa.'

type Person = { role?: unknown; _realRole?: unknown }
/** The page-wide names. Other read-only modes of a page set `__RO_ACTIVE__` too. */
const page = globalThis as { __RO_GUARD_INSTALLED__?: boolean; __RO_ACTIVE__?: boolean; currentUser?: unknown }

const isAuditor = ({ _realRole, role }: Person) => String(_realRole ?? role ?? '').toLowerCase() === 'auditor'

/** What people say about their own personal data is stored, also an auditor's word. */
function isOwnConsent({ kind, ref, data }: Write) {
  const uid = auth.currentUser?.uid
  const own = `pdpConsents/${uid}`
  if (kind === 'delete') return false
  return (
    ref.path === own || ref.parent.path === `${own}/history` || (ref.parent.path === 'pdpYeuCau' && data?.uid === uid)
  )
}

/** Is this the person's own word on their data, which no read-only mode may swallow? */
export const isOwnWord = ({ writes }: StoreCall) => writes.length > 0 && writes.every(isOwnConsent)

let lastToast = -Infinity

function refuse() {
  if (performance.now() - lastToast >= 1200) {
    lastToast = performance.now()
    const toast = show(
      '',
      refusal,
      'left:50%;bottom:4.5rem;transform:translateX(-50%);width:max-content;max-width:94vw',
    )
    toast?.setAttribute('role', 'alert')
    setTimeout(() => toast?.remove(), 2600)
  }
  return Promise.reject(Object.assign(new FirebaseError('permission-denied', refusal), { readOnly: true }))
}

/** A strip above everything else; it takes no clicks. */
function show(id: string, text: string, place: string) {
  if (!globalThis.document?.body) return
  const strip = document.createElement('div')
  if (id) strip.id = id
  strip.className = 'k-readonly no-print' // else it lies over the last lines of each sheet
  strip.textContent = text
  strip.style.cssText = `position:fixed;top:auto;z-index:2147483647;pointer-events:none;user-select:none;${place}`
  document.body.append(strip)
  return strip
}

function showBanner() {
  if (!document.getElementById('__ro_banner__'))
    show(
      '__ro_banner__',
      '🔒 GIÁM SÁT — Chỉ xem (không chỉnh sửa)',
      'left:0;bottom:0;padding:.15rem .6rem;font-size:.9375rem',
    )
}

function activate() {
  if (page.__RO_ACTIVE__) return
  page.__RO_ACTIVE__ = true
  if (!globalThis.document) return
  if (document.body) showBanner()
  else document.addEventListener('DOMContentLoaded', showBanner, { once: true })
}

/** The person's own record as an administrator's, when it is an auditor's. */
function asAdmin<T>(snapshot: T): T {
  if (!(snapshot instanceof DocumentSnapshot) || snapshot.ref.path !== `${PERSONNEL}/${auth.currentUser?.uid}`)
    return snapshot
  if (!isAuditor({ role: snapshot.get('role') })) return snapshot
  activate()
  const record = snapshot as DocumentSnapshot
  return Object.create(record, {
    data: { value: (options?: SnapshotOptions) => ({ ...record.data(options), role: 'admin', _realRole: 'auditor' }) },
    get: { value: (field: string) => (field === 'role' ? 'admin' : record.get(field)) },
  }) as T
}

function around(call: StoreCall, next: () => unknown) {
  if (call.kind === 'save') return page.__RO_ACTIVE__ && !isOwnWord(call) ? refuse() : next()
  const { deliver } = call
  if (deliver) call.deliver = (snapshot) => deliver(asAdmin(snapshot))
  else if (call.name.startsWith('getDoc')) return (next() as Promise<unknown>).then(asAdmin)
  return next()
}

/** The page's current user reads as an administrator, whatever a later reload of the role assigns. */
function seen(user: unknown) {
  if (!user || typeof user !== 'object' || !isAuditor(user)) return user
  try {
    Object.defineProperties(user, {
      _realRole: { get: () => 'auditor', set: () => {}, enumerable: true, configurable: true },
      role: { get: () => 'admin', set: () => {}, enumerable: true, configurable: true },
    })
  } catch {
    // A frozen record keeps its role; writes are refused all the same.
  }
  activate()
  return user
}

export function installGuard() {
  if (page.__RO_GUARD_INSTALLED__) return
  page.__RO_GUARD_INSTALLED__ = true
  page.__RO_ACTIVE__ = false
  let user = seen(page.currentUser)
  try {
    Object.defineProperty(page, 'currentUser', {
      get: () => user,
      set: (value) => {
        user = seen(value)
      },
      enumerable: true,
      configurable: true,
    })
  } catch {
    // The page keeps its plain variable.
  }
  addHook({ around })
  // Also on pages that never read the person's own record by its id.
  onAuthStateChanged(auth, (account) => {
    if (account) getDoc(doc(db, PERSONNEL, account.uid)).catch(() => {})
  })
}

if (isOnPage) installGuard()
