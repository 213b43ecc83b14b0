// The document-control page: documents are checked against the law and the company's own rules.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html } from 'lit-html'
import { openLinked, startFrame, topBar } from '#components/page/frame'
import { empty, show } from '#components/screens'
import '#components/toast'
import { loadAIConfig } from '#kiemsoatvanban/ai'
import { analysisProgress } from '#kiemsoatvanban/analysis-progress'
import { loadDocTypeSettings } from '#kiemsoatvanban/document-types/labels'
import { backButton, hideBackToResultsBtn } from '#kiemsoatvanban/marks'
import { loading, loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { accountChip } from '#profile/account'
import { startPage } from '#profile/start'
import { tabs } from './tabs'

// Each file offers the page-wide names of its subject, which screens and the console call.
import.meta.glob(['./handlers/*.ts', '!**/*.test.ts'], { eager: true })

const TITLE = '⚖️ Kiểm soát văn bản'
const gate = () =>
  html`${topBar({ title: TITLE, user: accountChip() })}
    <main class="k-main">
      ${empty(
        'Bạn chưa được dùng app Kiểm soát văn bản.',
        html`<span>Nhờ quản trị viên thêm phòng ban của bạn ở app Phân quyền → Thiết lập ứng dụng.</span>
          <span><a href="">↻ Thử lại</a> · <a href="/">← Trang chủ</a></span>`,
        '🔒',
      )}
    </main>`

startFrame({
  title: TITLE,
  groups: () => [{ label: 'Kiểm soát văn bản', tabs }],
  user: () => accountChip(),
  under: () => html`${backButton()} ${analysisProgress()}`,
  tabClass: 'tab',
  onTab: (key) => key === 'results' && hideBackToResultsBtn(),
})

async function open() {
  void loadAIConfig()
  void loadDocTypeSettings()
  // Citations are looked up in it as soon as a document is opened.
  void loadLegalDocs().then(() => loading.refused && show('page', gate))
  await openLinked()
}

startPage({ open })
