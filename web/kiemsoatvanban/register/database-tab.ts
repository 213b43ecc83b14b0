// The register: laws here, the company's own documents there, and the types of both.
import { html } from 'lit-html'
import { button } from '#components/button'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { drawNow } from '#components/screens'
import { openTab } from '#components/page/tab-files'
import { openDocTypeManager } from '#kiemsoatvanban/document-types/manager'
import { page } from '#kiemsoatvanban/page'

/**
 * The documents come through functions, so each drawing counts the page's cache as it stands then.
 * The imports stand behind functions too, so loading this module does not load either list.
 */
const halves = {
  external: { name: 'Văn bản pháp luật', documents: () => page.legalDocsCache, file: () => import('./list') },
  internal: {
    name: 'Văn bản nội bộ',
    documents: () => page.internalDocsCache,
    file: () => import('#kiemsoatvanban/internal/list'),
  },
}
type Half = keyof typeof halves
const keys = Object.keys(halves) as Half[]
/**
 * `current` changes later, so `read` is a function and not a value. With no half from the address,
 * the laws open.
 */
let current: Half = partInAddress({ of: 'database', keys, read: () => current, open }) ?? 'external'

export function view() {
  const bar = keys.map((key) => {
    const { name, documents } = halves[key]
    // A count of 0 leaves the bare name; 1234 laws read as "Văn bản pháp luật (1.234)".
    const count = documents().length
    return { key, label: count ? `${name} (${count.toLocaleString('vi-VN')})` : name }
  })
  return html`<div class="k-bar align-items-center">
      ${tabBar(bar, current, (key) => void open(key), 'Cơ sở dữ liệu')}
      ${button('🏷️ Loại văn bản', openDocTypeManager, { look: 'btn btn-outline-secondary k-push' })}
    </div>
    ${keys.map((key) => html`<section id="dbSub-${key}" ?hidden=${key !== current}></section>`)}`
}

/** `half`: the one to show; else the one that was open. */
export async function open(half?: string, ...args: unknown[]) {
  // An unknown or absent `half` keeps the current one. The drawing comes before `openTab`, so the
  // section it names is already unhidden.
  current = keys.find((key) => key === half) ?? current
  drawNow()
  await openTab(halves[current].file, `dbSub-${current}`, ...args)
}
