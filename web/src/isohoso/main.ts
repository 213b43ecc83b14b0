// The management system's page: controlled documents and their records.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html } from 'lit-html'
import { goToTab, openLinked, startFrame } from '#components/page/frame'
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
import { startPage } from '#profile/start'
import { accountChip } from '#profile/account'
import type { CurrentUser } from '#utils/current-user'
import { later, publish } from '#utils/modules'
import { tabs } from './tabs'

/**
 * The import starts with the page's first scripts and is awaited in `open`, so it runs beside the
 * start of the page.
 */
const behind = import('./background/waiting')
let waiting: Awaited<typeof behind>

/**
 * Needs `waiting`, which is set only within `open`. A tab without a counter gives undefined and a
 * count of 0 is dropped as well, so both show nothing; 4 shows as (4).
 */
function badge(tab: string) {
  const count = waiting.counts[tab]?.()
  return count ? html`<b>(${count})</b>` : ''
}
/**
 * Copies each tab and adds its badge as a function, so the figure is counted when the tab is
 * drawn.
 */
const groups = () => [{ label: 'Hồ sơ ISO', tabs: tabs.map((tab) => ({ ...tab, badge: () => badge(tab.key) })) }]

/** The address in a document's QR code: opens it as soon as it is known. */
function openDocument(id: string) {
  // Looks every 200 ms. The wait ends when the document is there, or when the list has come
  // without it, which leads to the warning. Until one of the two happens it goes on.
  const wait = setInterval(() => {
    if (!docOf(id) && !loaded.has('docs')) return
    clearInterval(wait)
    if (docOf(id)) void waiting.openDocDetail(id)
    else showToast('Không tìm thấy tài liệu của mã QR này.', 'warning')
  }, 200)
}

async function open(user: CurrentUser) {
  publish({ userData: user })
  publish({ isAdmin: hasIsoRole('iso_admin') })
  // Must come before `startFrame`, because the frame's bell and badges read `waiting`.
  waiting = await behind
  startFrame({
    title: '📚 Hồ sơ ISO',
    groups,
    user: () => html`${waiting.bell()}${accountChip()}`,
  })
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
  // Records and versions wait until the documents are shown, which leaves the way free for the
  // subscriptions above.
  void whenDocsShown().then(() => {
    subscribeRecords()
    subscribeVersions()
  })
  const document = new URLSearchParams(location.search).get('docId')
  if (document) openDocument(document)
  await openLinked()
}

watchTables()
publish({
  switchTab: (name: string) => goToTab(name),
  hasIsoRole,
  // Filters `allDocs` at each call, so the caller gets the documents active at that moment.
  getActiveDocs: () => allDocs.filter((one) => one.status === 'active'),
})
publish(later(() => import('#components/dialog'), 'showConfirm', 'showAlert'))
startPage({ open, onlyStaff: true })
