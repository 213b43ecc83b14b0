// Leads to the field or the button where something is to be done, whatever tab it stands on.
import { standNear } from './far-rows'
import { drawNow, redraw } from '#components/screens'
import { buocCuaVanBan, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { on } from '#hosomuasam/events'
import { page } from '#hosomuasam/page'
import { rememberLine } from './goods-tab'
import { shownStep } from './steps'

/** The documents' step in which a path is filled in. */
function stepOf(path: string) {
  // Two kinds of path lead to a code. ngay.bbtt matches the pattern and gives bbtt; yc_han does
  // not, and the table turns its first part into yc. A path such as items.0.dg gives undefined,
  // and with it no step.
  const code =
    /^(?:ngay|so)\.(\w+)$/.exec(path)?.[1] ??
    { tm: 'tm', yc_han: 'yc', bbtt: 'bbtt', nt: 'nt', sd_ds: 'nt' }[path.split('.')[0]!]
  const found = code && vanBanCuaGoi(page.package!).find((paper) => paper.dayCode === code || paper.numberCode === code)
  return found ? buocCuaVanBan(found, page.package!) : undefined
}

/**
 * The order matters: tab, open groups, price column and remembered line are set first, then
 * drawNow puts them on the screen, and only then can the field be looked up. If neither field nor
 * button is found, the view scrolls to the top of the tab.
 */
export function denO(tab: string, k?: string, button?: string) {
  if (!page.package) return
  Object.assign(page, { tab, pane: '' })
  if (tab === 'vb') {
    // Without a path, or with one that belongs to no document, the step shown at present is
    // opened. Groups that are already open stay so.
    const step = (k && stepOf(k)) || shownStep(page.package)
    page.openGroups = new Set([...(page.openGroups ?? [shownStep(page.package)]), step])
  }
  // The contractor's prices may be hidden, and a hidden column has no field to find.
  if (k?.endsWith('.dg')) page.showsContractorPrices = true
  // items.12.dg remembers the line at index 12. For other paths the index is NaN, which yields
  // undefined and so clears a line remembered earlier.
  rememberLine(page.package.items[Number(/^items\.(\d+)/.exec(k ?? '')?.[1])])
  drawNow()
  const field = k ? document.querySelector<HTMLElement>(`#chinh [data-k="${CSS.escape(k)}"]`) : null
  const element = field ?? (button ? document.getElementById(button) : null)
  if (!element) return document.getElementById('thanTab')?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  if (standNear(element)) redraw()
  element.scrollIntoView({ behavior: 'smooth', block: 'center' })
  const flashed = element.closest('.mb-2, td') ?? element
  flashed.animate?.([{ background: 'var(--bs-warning-bg-subtle)', offset: 0.6 }, { background: 'transparent' }], 2200)
  field?.focus({ preventScroll: true }) // at once: whoever presses and types loses no letter
}

on('click', '[data-den]', ({ dataset }) => denO(dataset.den!, dataset.denK, dataset.denNut))
