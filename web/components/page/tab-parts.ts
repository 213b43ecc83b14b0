// A tab of several parts: a bar, and a section for each, whose file is loaded when it is first opened.
import { html, nothing } from 'lit-html'
import { drawNow } from '#components/screens'
import { tabBar } from './frame'
import { partInAddress } from './place'
import { offered, openTab, type Tab } from './tab-files'

interface Parts {
  /** The key of the tab. */
  of: string
  /** What its bar is called for who does not see it. */
  label: string
  parts: readonly Tab[]
  /** By which name the address keeps the part; else `phan`. */
  name?: string
  /** How the element ids of the sections begin; else `KEY-`. */
  box?: string
  /** Further classes of the sections. */
  look?: string
}

/** The file of such a tab: `export const { view, open, prepare } = tabOfParts({ … })`. */
export function tabOfParts({ of, label, parts, name, box = `${of}-`, look = '' }: Parts) {
  const keys = parts.map(({ key }) => key)
  let chosen: string | undefined = partInAddress({ of, name, keys, read: () => chosen, open })
  const inFront = () => offered(parts).find(({ key }) => key === chosen) ?? offered(parts)[0]

  /** Without a key the part from before, else the first. */
  async function open(key = chosen) {
    chosen = key
    const part = inFront()
    chosen = part?.key
    drawNow()
    if (part) await openTab(part.file, box + part.key)
  }
  /** What the parts need without a network, opened today or not: one after the other, behind everything else. */
  async function prepare() {
    for (const { file } of offered(parts)) await (await file()).prepare?.()
  }
  function view() {
    const all = offered(parts)
    const front = inFront()
    return html`${all.length > 1 ? tabBar(all, front?.key, (key) => void open(key), label) : nothing}
    ${parts.map((part) => html`<section id=${box + part.key} class=${look} ?hidden=${part !== front}></section>`)}`
  }
  return { view, open, prepare }
}
