// What stands open, in the page's address: F5, Back and a sent link lead there again. A screen names such a place once,
// and nobody writes the address by hand: it follows the state, behind every redraw.
//
//   let day = inAddress('ngay', { of: 'tron', read: () => day, take: chooseDay }) || today()
import { isDay, today } from '#utils/dates'
import { closeLayer } from './back-button'
import { onDrawn } from './drawing'

interface Place {
  /** The key of the tab that it belongs to; without one it stands in the address of every tab. */
  of?: string
  /** As text; nothing where there is nothing to come back to. */
  read: () => string | undefined
  /** Back or Forward leads there; '' where the address says nothing. */
  take: (text: string) => unknown
  /**
   * Back leads from one such place to the one before: `part` of a tab, or a `record`, whose opening is a step, too.
   * Without it the address only keeps up: a day, a filter.
   */
  step?: 'part' | 'record'
}
interface Tabs {
  /** The key of the tab in front; '' where the page shows something else, undefined before it has opened one. */
  front: () => string | undefined
  open: (key?: string) => unknown
  /** By which links name a tab, where that is not its key. */
  nameOf?: (key: string) => string
  /** `#key` in place of `?tab=key`. */
  hash?: boolean
}

const places: (Place & { name: string; hasLived?: true })[] = []
let tabs: Tabs | undefined

const nameOf = (key: string) => tabs?.nameOf?.(key) ?? key
const asked = () => new URLSearchParams(globalThis.location?.search)
/** The tab that the address names, as it names it. */
export const linkedTab = () => (tabs?.hash ? location.hash.slice(1) : (asked().get('tab') ?? ''))

/** For frames: the tabs of the page. */
export const tabsInAddress = (of: Tabs) => void (tabs = of)

/** Answers what the address says when the page or the tab opens; '' for nothing. Any text may stand there. */
export function inAddress(name: string, place: Place): string {
  const known = places.findIndex((one) => one.name === name && one.of === place.of)
  places.splice(known < 0 ? places.length : known, known < 0 ? 0 : 1, { ...place, name })
  return !place.of || nameOf(place.of) === linkedTab() ? (asked().get(name) ?? '') : ''
}

interface Part<Key extends string> {
  /** The key of the tab. */
  of: string
  keys: readonly Key[]
  read: () => Key | undefined
  open: (key: Key) => unknown
  name?: string
}
/** The parts of a tab: Back leads to the one before. Answers the one that the address names. */
export function partInAddress<Key extends string>({ of, keys, read, open, name = 'phan' }: Part<Key>) {
  const known = (text: string) => keys.find((key) => key === text)
  return known(inAddress(name, { of, step: 'part', read, take: (text) => open(known(text) ?? keys[0]!) }))
}

/** A day of a tab, if it is not the present one. Answers the one that the address names, or ''. */
export function dayInAddress(
  of: string | undefined,
  read: () => string,
  take: (day: string) => unknown,
  name = 'ngay',
) {
  const day = inAddress(name, {
    of,
    read: () => (read() === today() ? '' : read()),
    take: (text) => take(isDay(text) ? text : today()),
  })
  return isDay(day) ? day : ''
}

interface Choice {
  value: string
  change: (value: string) => unknown
  /** By a person or a link. What stands there anyway goes on with the days. */
  isChosen: boolean
}
const choices = new Map<string, Choice>()
/** For the field of a filter, at each drawing: once somebody `isChosen` a value in it, the address of its tab names it. */
export function keepChoice(name: string, value: string, change: Choice['change']): Choice {
  const of = tabs?.front() || undefined
  const known = choices.get(`${of} ${name}`)
  if (known) return Object.assign(known, { value, change })
  const one: Choice = { value, change, isChosen: false }
  choices.set(`${of} ${name}`, one)
  const read = () => (one.isChosen ? one.value : '')
  const linked = inAddress(name, { of, read, take: (text) => text && one.change(text) })
  one.isChosen = !!linked
  if (linked && linked !== value) queueMicrotask(() => one.change(linked))
  return one
}

interface DayField {
  id: string
  value?: string | null
  month?: boolean
  change?: (day: string) => void
}
/** `dateField(keptOverReload({ id: 'day', value, change }))`: the day, or month, on which a tab stands outlives F5. */
export function keptOverReload<Field extends DayField>(field: Field): Field {
  const { id, value, month, change } = field
  const now = month ? today().slice(0, 7) : today()
  const one = keepChoice(id, value ?? '', (text) => isDay(month ? `${text}-01` : text) && change?.(text))
  const choose = (text: string) => {
    one.isChosen = text !== now
    change?.(text)
  }
  return { ...field, change: choose }
}

// ---- the address follows the state

/** What was written last; a place that has just come into being is no step. */
let last = new Map<object, string>()
/** Of the page's entries in the browser's history. */
let here = 0
let started = false
let following = false

const inFront = () => places.filter(({ of }) => !of || of === tabs?.front())

function write() {
  const front = tabs?.front()
  if (following || (tabs && front === undefined)) return
  const isMoved = front !== undefined && nameOf(front) !== linkedTab()
  // What only a link has asked for goes with the tab that it opened.
  const next = isMoved && (started || linkedTab()) ? new URLSearchParams() : asked()
  if (isMoved && !tabs?.hash) {
    if (front) next.set('tab', nameOf(front))
    else next.delete('tab')
  }
  let isStep = isMoved
  const now = new Map<object, string>()
  for (const place of inFront()) {
    const text = place.read() ?? ''
    if (text) next.set(place.name, text)
    else if (place.hasLived) next.delete(place.name)
    if (text) place.hasLived = true // until then a link's record may still be on its way
    now.set(place, text)
    const before = last.get(place)
    if (place.step && before !== undefined && before !== text && (before || place.step === 'record')) isStep = true
  }
  last = now
  const isNew = isMoved || String(next) !== String(asked())
  if (!isNew && started) return
  const search = String(next) && `?${String(next)}`
  const hash = tabs?.hash && front ? `#${nameOf(front)}` : isMoved ? '' : location.hash
  const isPushed = started && isStep
  here = isPushed ? here + 1 : started ? here : ((history.state as { place?: number } | null)?.place ?? 0)
  started = true
  address = location.pathname + search + hash
  tell(isPushed ? 'pushState' : 'replaceState')
}

let address = ''
function tell(how: 'pushState' | 'replaceState') {
  try {
    history[how]({ place: here }, '', address)
  } catch (error) {
    console.warn('[place]', error) // a browser that was told too much at once
  }
}

// ---- Back and Forward

/** A place may have to ask first, or to read: then the address waits for it, ms. */
const TIMEOUT_MS = 1500

async function follow() {
  following = true
  try {
    const key = linkedTab()
    if (tabs && key !== nameOf(tabs.front() ?? '')) void tabs.open(key || undefined)
    const link = asked()
    const taken = inFront().map(({ name, read, take }) => {
      const text = link.get(name) ?? ''
      return text === (read() ?? '') ? undefined : take(text)
    })
    await Promise.race([Promise.allSettled(taken), new Promise((done) => setTimeout(done, TIMEOUT_MS))])
  } finally {
    following = false
    last = new Map()
    write()
  }
}

globalThis.addEventListener?.('popstate', ({ state }) => {
  if (!started) return
  const at = (state as { place?: number } | null)?.place ?? here
  // A form or a photo that lies above the page closes first, and the page stays.
  if (at < here && closeLayer()) {
    here = at + 1
    return tell('pushState')
  }
  here = at
  address = location.pathname + location.search + location.hash
  void follow()
})
onDrawn(write)
