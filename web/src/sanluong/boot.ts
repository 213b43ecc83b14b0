// What the page reads at its start: first what the tab in front rests on, then all the rest, which other tabs wait for.
import { linkedTab } from '#components/page/place'
import { redraw } from '#components/screens'
import { shareNamesWithTracing, loadCatalog, panelPlaces } from '#sanluong/catalogs'
import { frame } from '#sanluong/frame'
import { unreadCatalogs } from '#sanluong/page'
import { whenIdle } from '#utils/page/idle'
import { type Reading, tabsByLink } from './tabs'

// Each file brings one module, or a group of them, by importing it: `import '#sanluong/alerts/alerts'`.
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])

const failed = (what: string) => (error: unknown) => console.error(`[${what}]`, error)

async function load(what: Reading): Promise<unknown> {
  if (what === 'cycle') return (await import('#sanluong/yield/cycle-start')).loadCycleStart()
  if (what === 'access') return (await import('#sanluong/workforce/hr-access')).loadHrAccess()
  if (what === 'places') return (await panelPlaces()) ?? readings(['phancao'])
  return loadCatalog(what)
}

const begun = new Map<Reading, Promise<unknown>>()
function begin(what: Reading) {
  const reading = load(what).catch(failed(what))
  begun.set(what, reading)
  return reading
}
/** Each is read once, whoever needs it first. Never rejects: `unreadCatalogs` names what is missing. */
const readings = (all: readonly Reading[]) => Promise.all(all.map((one) => begun.get(one) ?? begin(one)))

frame.retry = async () => {
  await Promise.all([...unreadCatalogs].map(begin))
  shareNamesWithTracing()
  redraw()
}

/** The panels come behind them: they weigh as much as all others together, twice over. */
const LISTS: readonly Reading[] = ['doi', 'to', 'lo', 'workers', 'phiencao']

/** Begun as soon as somebody is signed in: catalogs need no rights. */
export const readAhead = (tab: string) => readings(tabsByLink.get(tab)?.needs ?? LISTS)

/** A link leads into another tab: that one comes first. */
const pastMap = !['map', ''].includes(linkedTab())

async function readEverything() {
  try {
    const garden = import('./garden')
    await Promise.all([
      readings(LISTS).then(async () => {
        shareNamesWithTracing()
        const panels = readings(['phancao'])
        const { prepareMap } = await garden
        if (pastMap) void whenIdle(5000).then(prepareMap)
        else prepareMap()
        await panels
      }),
      garden.then(({ readFirst }) => readFirst()).catch(failed('bootData')),
      ...Object.entries(background).map(([path, bring]) => bring().catch(failed(path))),
      readings(['cycle', 'access']),
    ])
  } catch (error) {
    failed('bootData')(error)
  } finally {
    frame.dataReady = true
    redraw()
  }
}

let everything: Promise<void> | undefined
/** Never rejects: a tab is opened with whatever has come. */
export const bootData = () => (everything ??= readEverything())

frame.readyFor = (tab) => {
  if (frame.dataReady) return undefined
  const needs = tabsByLink.get(tab)?.needs
  return needs ? readings(needs) : bootData()
}
