// The parts of a tab: a bar, and a section for each part, whose file is loaded when it is first opened.
import { html } from 'lit-html'
import { tabBar } from '#components/page/frame'
import { inAddress } from '#components/page/place'
import { drawNow } from '#components/screens'
import { openTab, type TabFile, tabFiles } from '#components/page/tab-files'

export interface TabPart {
  icon: string
  label: string
  /** The file with its `view` and `open`. */
  screen: () => Promise<unknown>
  /** Only for some people; asked at every drawing. Else for everybody who opens the page. */
  may?: () => boolean
  /** Behind the label: a count. */
  badge?: () => unknown
}

const isOffered = ({ may }: TabPart) => may?.() ?? true

/**
 * `box` begins the element ids of the sections: `ktSub` gives `ktSub0`, `ktSub1` … `link`: the key of the tab, and by which
 * name the address keeps the part's number. Links name parts by it, so a new one goes to the end.
 */
export function subTabs(box: string, label: string, link: [of: string, name: string], parts: readonly TabPart[]) {
  const [of, name] = link
  const asked = inAddress(name, {
    of,
    step: 'part',
    read: () => chosen && String(parts.indexOf(chosen)),
    take: (number) => open(Number(number)),
  })
  let chosen = asked ? parts[Number(asked)] : undefined

  const offered = () => parts.filter(isOffered)
  const inFront = () => (chosen && isOffered(chosen) ? chosen : offered()[0])
  const boxOf = (part: TabPart | undefined) => part && `${box}${parts.indexOf(part)}`

  /** By its number; without one the part from before, else the first. */
  const open = async (number = -1) => {
    chosen = parts[number] ?? chosen
    chosen = inFront()
    if (!chosen) return
    drawNow()
    const own = boxOf(chosen)!
    await openTab(tabFiles({ [own]: chosen.screen }), own, own)
  }
  /** What the parts need without a line, opened today or not: one after the other, behind everything else. */
  const prepare = async () => {
    for (const part of offered()) await ((await part.screen()) as TabFile).prepare?.()
  }
  const view = () =>
    html`${tabBar(
      offered().map((part) => ({ key: boxOf(part)!, label: [`${part.icon} ${part.label}`, part.badge?.()] })),
      boxOf(inFront()),
      (key) => void open(parts.findIndex((part) => boxOf(part) === key)),
      label,
    )}
    ${parts.map((part) => html`<section id=${boxOf(part)} ?hidden=${part !== inFront()}></section>`)}`
  return { open, view, prepare }
}
