// What a buyer or inspector sees who scans a label: no sign-in, and only what the scanned code leads to.
import '#utils/page/console-gate'
import '#utils/page/sign-in-first'
import { html } from 'lit-html'
import { button } from '#components/button'
import { topBar } from '#components/page/frame'
import { empty, show } from '#components/screens'
import { settings } from '#utils/settings'
import { breathe } from '#utils/page/slices'
import { bilingual, EudrTrace, hasAsked, languageButton, traceLanguage, traceView } from '#eudr/trace/trace'

await breathe() // a weak phone has just taken the page's code in
show('page', () => {
  document.documentElement.lang = traceLanguage()
  return html`${topBar({
      title: bilingual('🌿 Truy xuất nguồn gốc', '🌿 Traceability'),
      subtitle: settings.brandName,
      home: null,
      user: languageButton('pubLangBtn'),
    })}
    <main class="container-xl py-3">
      ${
        hasAsked()
          ? traceView()
          : empty(
              bilingual('Quét mã QR trên kiện hàng hoặc container.', 'Scan the QR code on a package or container.'),
              button(bilingual('📷 Quét QR', '📷 Scan QR'), () => EudrTrace.startScan(), { look: 'btn btn-primary' }),
              '🌿',
            )
      }
    </main>`
})
void EudrTrace.init()
