// The parts of a tab: a bar, and a section for each part, whose file is loaded when it is first opened.
import { html } from 'lit-html'
import { tabBar } from '#components/frame'
import { inAddress } from '#components/place'
import { drawNow, empty, openTab } from '#components/screens'
import { files, isOffered, type LabTab } from '#src/chatluong/tabs'

/**
 * `box` begins the element ids of the sections: `ktSub` gives `ktSub0`, `ktSub1` … `link`: the key of the tab, and by which
 * name the address keeps the part's number.
 */
export function subTabs(parts: readonly LabTab[], box: string, label: string, link: [of: string, name: string]) {
  const [of, name] = link
  const asked = inAddress(name, {
    of,
    step: 'part',
    read: () => chosen && String(parts.indexOf(chosen)),
    take: (number) => subs.open(Number(number)),
  })
  let chosen = asked ? parts[Number(asked)] : undefined

  const offered = () => parts.filter(isOffered)
  const inFront = () => (chosen && isOffered(chosen) ? chosen : offered()[0])

  const subs = {
    /** The part that comes to the front with the tab. */
    choose(number: number) {
      if (parts[number]) chosen = parts[number]
    },
    /** Opens a part by its number; the one from before, else the first, without a number. */
    async open(number?: number) {
      if (number !== undefined) subs.choose(number)
      const part = inFront()
      if (!part) return
      chosen = part
      drawNow()
      await openTab(files, part.key, `${box}${parts.indexOf(part)}`)
    },
    view: () =>
      html`${tabBar(
        offered().map(({ key, icon, label: name, badge }) => ({ key, label: [`${icon} ${name}`, badge?.()] })),
        inFront()?.key,
        (key) => void subs.open(parts.findIndex((part) => part.key === key)),
        label,
      )}
      ${offered().length ? '' : empty('Chưa có phần nào mở cho tài khoản này.')}
      ${parts.map((part, number) => html`<section id="${box}${number}" ?hidden=${part !== inFront()}></section>`)}`,
  }
  return subs
}
