// The management system's page: controlled documents and their records.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { html } from 'lit-html'
import { goTo, startFrame } from '#components/frame'
import { noRecord } from '#components/no-record'
import { redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import {
  loadPersonnel,
  subscribeAuditPlans,
  subscribeDocs,
  subscribeExternalStandards,
  subscribeFolders,
  subscribeNCRs,
  subscribeReadAcks,
  subscribeRecords,
  subscribeTemplates,
  subscribeVersions,
  whenDocsShown,
} from '#iso/mirrors'
import { allDocs, docOf, hasIsoRole, loaded } from '#iso/page'
import { subscribeApiConfig, subscribeUserSignature } from '#iso/signing/mirrors'
import { watchTables } from '#iso/table-labels'
import { accountChip, UserProfile } from '#profile/user-profile'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { auth } from '#utils/backend'
import { setCurrentUser } from '#utils/current-user'
import { db, doc } from '#utils/db'
import { later, modules, publish } from '#utils/modules'
import { Permissions } from '#utils/permissions'
import { getDocSoon } from '#utils/read-soon'
import { whenSignedIn } from '#utils/signed-in'
import { SCREENS, tabs } from './tabs'

const behind = import('./background/waiting')
let waiting: Awaited<typeof behind>

const offered = () => [
  {
    label: 'Hồ sơ ISO',
    tabs: tabs
      .filter(({ key, for: whom }) => SCREENS[`./tabs/${key}.ts`] && (!whom || modules.isAdmin))
      .map(({ key, label }) => {
        const count = waiting.counts[key]?.()
        return { key, label: count ? html`${label} <b>(${count})</b>` : label }
      }),
  },
]

/** The address in a document's QR code: opens it as soon as it is known. */
function openLinked(id: string) {
  const wait = setInterval(() => {
    if (!docOf(id) && !loaded.has('docs')) return
    clearInterval(wait)
    if (docOf(id)) void waiting.openDocDetail(id)
    else showToast('Không tìm thấy tài liệu của mã QR này.', 'warning')
  }, 200)
}

async function signedIn({ uid, email }: User) {
  let record: Personnel | undefined
  try {
    record = (await getDocSoon(doc(db, PERSONNEL, uid))).data() as Personnel | undefined
  } catch (error) {
    console.error(error)
  }
  if (!record) return show('page', noRecord)
  const user = setCurrentUser(uid, { email: email ?? '', ...record })
  Permissions.initFromUserData(user)
  publish({ userData: user })
  publish({ isAdmin: hasIsoRole('iso_admin') })
  waiting = await behind
  startFrame({
    title: '📚 Hồ sơ ISO',
    groups: offered,
    files: SCREENS,
    user: () => html`${waiting.bell()}${accountChip()}`,
  })
  UserProfile.init({ db, auth, getCurrentUser: () => modules.currentUser, onUpdated: redraw })
  // In this order they arrive: what waits for the person comes first.
  subscribeDocs()
  subscribeReadAcks()
  subscribeNCRs()
  subscribeAuditPlans()
  subscribeFolders()
  subscribeTemplates()
  subscribeExternalStandards()
  subscribeUserSignature()
  subscribeApiConfig()
  void loadPersonnel()
  void whenDocsShown().then(() => {
    subscribeRecords()
    subscribeVersions()
  })
  const link = new URLSearchParams(location.search)
  const linked = link.get('docId')
  if (linked) openLinked(linked)
  if (!(await goTo(link.get('tab') ?? undefined))) await goTo()
}

watchTables()
publish({
  switchTab: (name: string) => goTo(name),
  hasIsoRole,
  getActiveDocs: () => allDocs.filter((one) => one.status === 'active'),
})
publish(later(() => import('#components/dialog'), 'showConfirm', 'showAlert'))
whenSignedIn(signedIn)
