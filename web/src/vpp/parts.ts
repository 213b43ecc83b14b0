// Tabs with several screens, each a file of its own that is loaded at its first opening.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { drawNow } from '#components/screens'
import { openTab, type TabFile, type TabFiles } from '#components/page/tab-files'
import { userPermissions } from '#vpp/page'
import type { SupplyTab } from './tabs'

/**
 * A part needs both a file and the right: `trends` of `reports` is offered only if `files` has
 * `./tabs/reports-trends.ts` and its `for`, where there is one, returns true.
 */
export const partsOffered = ({ key, parts = [] }: SupplyTab, files: TabFiles) =>
  parts.filter((part) => files[`./tabs/${key}-${part.key}.ts`] && (part.for?.(userPermissions) ?? true))

export function tabOfParts(tab: SupplyTab, files: TabFiles): TabFile {
  const opened: string[] = []
  let current: string =
    partInAddress({
      of: tab.key,
      keys: (tab.parts ?? []).map(({ key }) => key),
      // Must not be called before `partInAddress` has returned, because `current` is still
      // uninitialised until then.
      read: () => current,
      open,
    }) ?? ''
  async function open(asked?: string) {
    const offered = partsOffered(tab, files)
    // What was asked for wins, then the current part, then the first one offered; an unknown or
    // forbidden key also ends at the first.
    const part = offered.find(({ key }) => key === (asked || current)) ?? offered[0]
    if (!part) return
    current = part.key
    if (!opened.includes(current)) opened.push(current)
    // `view` makes the section from `opened`, so it has to be drawn before `openTab` is given that
    // section's id.
    drawNow()
    await openTab(files, `${tab.key}-${current}`, `${tab.key}-${current}`)
  }
  const view = () => {
    const offered = partsOffered(tab, files)
    // Opened sections are hidden, not removed, and keyed, so each keeps its element when the part
    // changes.
    return html`${offered.length > 1 ? tabBar(offered, current, (key) => void open(key), tab.label) : nothing}
    ${repeat(
      opened,
      (key) => key,
      (key) => html`<section id="${tab.key}-${key}" class="pt-2" ?hidden=${key !== current}></section>`,
    )}`
  }
  return { view, open }
}
