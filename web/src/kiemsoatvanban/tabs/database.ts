// The register: laws here, the company's own documents there, and the types of both.
import { html, nothing } from 'lit-html'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { drawNow } from '#components/screens'
import { openTab } from '#components/page/tab-files'
import { openDocTypeManager } from '#kiemsoatvanban/document-types/manager'
import { page } from '#kiemsoatvanban/page'
import { isBuilt, SCREENS } from '#src/kiemsoatvanban/tabs'

/**
 * Shows the two halves of the register under one tab bar and remembers which is in front. `view`
 * draws the bar and a section for each half; `open` picks the half, draws, then has that half's
 * screen opened in its section. The document lists are read through functions, so counts follow
 * the caches at each draw.
 */
const halves = [
  { key: 'external', name: 'Văn bản pháp luật', documents: () => page.legalDocsCache },
  { key: 'internal', name: 'Văn bản nội bộ', documents: () => page.internalDocsCache },
].filter(isBuilt)
/**
 * Without a half from the address the first built one is taken; `current` stays undefined if none
 * is built, and `open` then opens nothing.
 */
let current: string | undefined =
  partInAddress({ of: 'database', keys: halves.map(({ key }) => key), read: () => current, open }) ?? halves[0]?.key

export function view() {
  const bar = halves.map(({ key, name, documents }) => {
    // An empty list shows the bare name, not "(0)".
    const count = documents().length
    return { key, label: count ? `${name} (${count.toLocaleString('vi-VN')})` : name }
  })
  return html`<div class="k-bar align-items-center">
      ${bar.length ? tabBar(bar, current, (key) => void open(key), 'Cơ sở dữ liệu') : nothing}
      <button type="button" class="btn btn-outline-secondary k-push" @click=${openDocTypeManager}>
        🏷️ Loại văn bản
      </button>
    </div>
    ${halves.map(({ key }) => html`<section id="dbSub-${key}" ?hidden=${key !== current}></section>`)}`
}

/** `half`: the one to show; else the one that was open. */
export async function open(half?: string, ...args: unknown[]) {
  // An unknown or missing key leaves the current half in front.
  if (halves.some(({ key }) => key === half)) current = half
  // The section has to be in the page and visible before `openTab` is given its id.
  drawNow()
  if (current) await openTab(SCREENS, current, `dbSub-${current}`, ...args)
}
