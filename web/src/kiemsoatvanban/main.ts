// The document-control page: documents are checked against the law and the company's own rules.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { html } from 'lit-html'
import { openLinked, startFrame } from '#components/frame'
import '#components/toast'
import { loadAIConfig } from '#kiemsoatvanban/ai'
import { analysisProgress } from '#kiemsoatvanban/analysis-progress'
import { loadDocTypeSettings } from '#kiemsoatvanban/document-types/labels'
import { backButton, hideBackToResultsBtn } from '#kiemsoatvanban/marks'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { accountChip } from '#profile/account'
import { startPage } from '#profile/start'
import type { CurrentUser } from '#utils/current-user'
import { isBuilt, SCREENS, tabs } from './tabs'

// Each file offers the page-wide names of its subject, which screens and the console call.
import.meta.glob(['./handlers/*.ts', '!**/*.test.ts'], { eager: true })

startFrame({
  title: '⚖️ Kiểm soát văn bản',
  groups: () => [{ label: 'Kiểm soát văn bản', tabs: tabs.filter(isBuilt) }],
  files: SCREENS,
  user: () => accountChip(),
  under: () => html`${backButton()} ${analysisProgress()}`,
  tabClass: 'tab',
  onTab: (key) => key === 'results' && hideBackToResultsBtn(),
})

/** Without a record the sign-in itself says who it is. */
async function open(user: CurrentUser, { displayName, email }: User) {
  user.name = (user.name !== email && user.name) || user.hoTen || displayName || email?.split('@')[0]
  void loadAIConfig()
  void loadDocTypeSettings()
  void loadLegalDocs() // citations are looked up in it as soon as a document is opened
  await openLinked()
}

startPage({ open })
