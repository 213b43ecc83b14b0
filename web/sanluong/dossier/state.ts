// What the drawer shows: its tabs, the lot in front, the tab in front.
import { redraw } from '#components/screens'
import type { StoredDate } from '#utils/dates'
import { whenIdle } from '#utils/page/idle'
import type { DossierContext, DossierRecord } from './record'

type Action = (lot: DossierRecord, context: Partial<DossierContext>, argument: string) => unknown

/** Something that happened in a lot, for its diary. */
export interface LotEvent {
  /** Any stored date, or a year. */
  day: StoredDate
  icon: string
  text: string
  note?: string
  by?: string
}

export interface DossierTab {
  id: string
  /** An emoji. */
  icon: string
  label: string
  /** Its place in the strip; without one it stands last. */
  order?: number
  /**
   * What the tab shows, as a lit template. It is asked again at every `redraw()`, so it answers from memory. A tab that
   * reads first answers a promise: the drawer shows "Đang tải…" and asks again only when the tab or the lot is opened
   * anew or changed. The promise gives a template, or a function that answers one at every `redraw()`.
   */
  render: (lot: DossierRecord, context: Partial<DossierContext>) => unknown
  /** A short text beside the label, like a count. */
  badge?: (lot: DossierRecord, context: Partial<DossierContext>) => string | number
  /** True: this person does not get the tab. */
  an?: () => boolean
  /** Reads what the tab will show, as soon as a lot is open: its count and its content are then there at once. */
  ahead?: (lot: DossierRecord) => Promise<unknown>
  /** What the tab adds to the lot's diary. */
  events?: (lot: DossierRecord, context: Partial<DossierContext>) => LotEvent[] | Promise<LotEvent[]>
  /** What elements with `data-act="NAME"` in the tab do; `data-arg` is the argument. */
  actions?: Record<string, Action>
}

export const drawer = {
  context: {} as Partial<DossierContext>,
  tabs: [] as DossierTab[],
  lot: undefined as DossierRecord | undefined,
  tab: '',
  open: false,
  /** The answer of a tab that reads first. */
  answer: undefined as { of: string; content: unknown } | undefined,
  /** The one before, shown until a newer one of the same tab and lot has come. */
  before: undefined as { of: string; content: unknown } | undefined,
}

export function addDossierTab(tab: DossierTab) {
  if (!tab.id) return
  const others = drawer.tabs.filter(({ id }) => id !== tab.id)
  drawer.tabs = [...others, tab].sort((one, other) => (one.order || 99) - (other.order || 99))
  if (drawer.open) redraw()
}

export const visibleTabs = () =>
  drawer.tabs.filter(({ an, id }) => {
    try {
      return !an?.()
    } catch (error) {
      console.warn(`[${id}]`, error)
      return false
    }
  })

/** A failure is told by the tab itself, when it is opened. */
export async function readAhead(lot: DossierRecord) {
  await whenIdle(300)
  if (drawer.lot?.key !== lot.key) return
  for (const { ahead } of visibleTabs()) ahead?.(lot).then(redraw, () => {})
}

/** The tab is asked again for what it shows. */
export function reloadTab() {
  drawer.before = drawer.answer ?? drawer.before
  drawer.answer = undefined
  redraw()
}
