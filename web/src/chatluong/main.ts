// The laboratory page: who is here, what was saved without a network, and the first tab.
import '#utils/page/console-gate'
import { traceIfAsked } from '#utils/page/trace-switch'
import '#utils/account/read-only-guard'
import '#utils/documents/change-stamps'
import { redraw } from '#components/screens'
import '#components/toast'
import { startPage } from '#profile/start'
import { watchOnly } from '#chatluong/frame/watch-only'
import { askEarly, dayFirst } from '#chatluong/samples/day-first'
import { datedCode } from '#utils/codes'
import { today } from '#utils/dates'
import { whenOthersRest } from '#utils/page/idle'
import { networkIsAway } from '#utils/network'
import { later, publish, laterAs } from '#utils/modules'
import { linkedTab, openFirst, startFrame } from './frame'
import { tabs } from './tabs'

// What several tabs call by name: each file imports a module, or a group of them. They are there before the first tab.
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])
const loadBackground = () =>
  Promise.all(
    Object.entries(background).map(([path, load]) =>
      load().catch((error: unknown) => console.error(`[${path}]`, error)),
    ),
  )

/** Goes on by itself; the others do not wait for it. */
const start = (name: string, work: () => Promise<unknown>) =>
  work().catch((error: unknown) => console.error(`[${name}]`, error))
const opening = () => import('./opening')

const loadModules = () => Promise.all([loadBackground(), opening().catch(() => {})])

/** The tab in front, where it shows its books before all else is there. */
let firstThere: Promise<unknown> | undefined
let modulesThere: Promise<unknown>
let staffRead: Promise<unknown>
let staffKnown: Promise<unknown>
let waited: Promise<unknown>

function meanwhile() {
  const tab = linkedTab() ?? 0
  const file = tabs[tab]!.file().catch(() => {}) // the frame says it
  if (tabs[tab]!.key === 'svr') askEarly(today())
  if (!tab) firstThere = file
  modulesThere = tab ? loadModules() : dayFirst(today(), loadModules)
  // Readings are typed with it, on the tabs behind the first one.
  if (navigator.maxTouchPoints > 0)
    void (tab ? Promise.resolve() : modulesThere).then(() =>
      start('numpad', async () => (await import('#chatluong/sheets/numpad')).startNumpad()),
    )
  staffRead = modulesThere.then(() => {
    void start('settings', async () => (await opening()).settingsLoaded())
    return start('staff', async () => (await opening()).loadStaff())
  })
  staffKnown = modulesThere.then(() => start('own', async () => (await opening()).staffKnown()))
  waited = modulesThere.then(() => new Promise((done) => setTimeout(done, 3000)))
}

async function open() {
  watchOnly() // who only reads finds no buttons on the first tab
  const first = firstThere?.then(openFirst)
  await modulesThere
  void start('offline', async () => (await opening()).syncLocalToFirestore())
  void start('readings', async () => (await opening()).sendSheets())
  const linked = linkedTab() ?? 0
  // Who opens a test sheet types: no other list holds it up.
  const types = ['svr', 'latex'].includes(tabs[linked]!.key) && !networkIsAway()
  const sheetStands = types ? whenOthersRest() : Promise.resolve()
  // Their names are offered and shown on every tab.
  void sheetStands.then(() => {
    void start('people', async () => (await opening()).loadPersonnel())
    void start('factories', async () => (await opening()).loadFactories())
  })
  // On a slow network they would hold up the sample book, which needs none of them.
  void (linked || networkIsAway() ? sheetStands : whenOthersRest()).then(() => {
    void start('equipment', async () => (await import('#chatluong/equipment/equipment')).loadEquipment())
    // Every register prints the code of its form.
    void start('forms', async () => (await import('#chatluong/frame/form-templates')).loadFormTemplates()).then(redraw)
  })
  const staff = staffRead.then(redraw)
  // Which indicators a tester sees is known only then; the first tab shows its books to everybody.
  if (!first) await Promise.race([staff, staffKnown, waited])
  await (first ?? openFirst())
  void whenOthersRest().then(() => start('entry', prepareEntry))
}

/** Readings are typed where the network comes and goes: the tabs for it are on the device, opened today or not. */
async function prepareEntry() {
  for (const { key, file } of tabs)
    if (['mau', 'svr', 'latex', 'kythuat'].includes(key)) await (await file()).prepare?.()
}

publish({ generateCode: datedCode })
publish(later(() => import('#components/dialog'), 'showConfirm', 'showAlert'))
publish(laterAs(() => import('#chatluong/frame/preview'), { _showReportPreview: 'showReportPreview' }))
publish(later(() => import('#chatluong/samples/sample-labels'), 'printNhanMauLuu'))
publish(later(() => import('#chatluong/first-tab'), 'loadTab0'))
publish(later(() => import('#chatluong/catalogs/guides'), 'napHuongDanPhuongPhap', 'moHoSoISO', 'moHoSoISOTheoMa'))
startFrame()
await traceIfAsked(() => import('#utils/page/perf-trace'))
startPage({ meanwhile, open, field: true })
