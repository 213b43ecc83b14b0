// The document-control page: documents are checked against the law and the company's own rules.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { currentTab, goTo, startFrame } from '#components/frame'
import { redraw, skeleton } from '#components/screens'
import '#components/toast'
import { loadAIConfig } from '#kiemsoatvanban/ai'
import { analysisProgress } from '#kiemsoatvanban/analysis-progress'
import { loadDocTypeSettings } from '#kiemsoatvanban/document-types/labels'
import { backButton, hideBackToResultsBtn } from '#kiemsoatvanban/marks'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { accountChip, mountProfile } from '#profile/account'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { setCurrentUser } from '#utils/current-user'
import { db, doc } from '#utils/db'
import { getDocSoon } from '#utils/read-soon'
import { whenSignedIn } from '#utils/signed-in'
import { isBuilt, SCREENS, tabs } from './tabs'

// Each file offers the page-wide names of its subject, which screens and the console call.
import.meta.glob(['./handlers/*.ts', '!**/*.test.ts'], { eager: true })

startFrame({
  title: '⚖️ Kiểm soát văn bản',
  groups: () => [{ label: 'Kiểm soát văn bản', tabs: tabs.filter(isBuilt) }],
  files: SCREENS,
  user: () => accountChip(),
  under: () => html`${backButton()} ${analysisProgress()}`,
  between: () => (currentTab() ? nothing : html`<main class="k-main"><div class="card">${skeleton()}</div></main>`),
  tabClass: 'tab',
  onTab: (key) => key === 'results' && hideBackToResultsBtn(),
})

/** The record is found by the account, never by its e-mail address; without one the sign-in itself says who it is. */
async function signedIn({ uid, email, displayName }: User) {
  let record: Personnel | undefined
  try {
    record = (await getDocSoon(doc(db, PERSONNEL, uid))).data() as Personnel | undefined
    if (!record) console.warn('User not found in users collection:', email)
  } catch (error) {
    console.warn('Error loading user:', error)
  }
  const name = record?.name || record?.hoTen || displayName || email?.split('@')[0] || ''
  setCurrentUser(uid, { email: email ?? '', ...record, name })
  redraw()
  mountProfile()
  void loadAIConfig()
  void loadDocTypeSettings()
  void loadLegalDocs() // citations are looked up in it as soon as a document is opened
  const link = new URLSearchParams(location.search)
  // Somebody may have chosen a tab already.
  if (!(await goTo(currentTab() ?? link.get('tab') ?? undefined))) await goTo()
}

whenSignedIn(signedIn)
