// The factory page: who is here, what they may do, and for which factory.
import '#utils/page/console-gate'
import { breathe } from '#utils/page/slices'
import { traceIfAsked } from '#utils/page/trace-switch'
import '#utils/account/read-only-guard'
import '#components/toast'
import { startPage } from '#profile/start'
import { showReadOnlyBanner } from '#sanxuat/monitor'
import { SxPerm } from '#sanxuat/perm'
import type { CurrentUser } from '#utils/current-user'
import { whenIdle } from '#utils/page/idle'
import { later, modules, publish } from '#utils/modules'
import { applyTabPermissions, followRights, initFactorySelector, startFrame } from './frame'
import { tabs } from './tabs'
import './offline-store'

// Modules that several tabs call by name; each file imports one, or a group of them.
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])

// Code comes while the person is being recognised, also that of the tab that a link names. What fails is said later.
const names = import('./given')
names.catch(() => {})
const linked = tabs[Number(new URLSearchParams(location.search).get('tab') ?? NaN)]
linked?.file().catch(() => {})

let rightsRead: Promise<unknown>
function meanwhile() {
  void names.then(({ readOverrides }) => readOverrides()).catch(() => {})
  rightsRead = SxPerm.load()
}

async function open({ uid }: CurrentUser) {
  await rightsRead
  showReadOnlyBanner()
  // Only few accounts still have their factories from before the rights.
  if (!SxPerm.isAdmin() && !SxPerm.isMonitorOnly() && !SxPerm.getUser(uid)?.factories?.length)
    await names.then(({ loadFactoryManagers }) => loadFactoryManagers()).catch(() => {})
  initFactorySelector()
  await names.catch((error: unknown) => console.error('[given]', error)) // the tab says itself what it misses
  await applyTabPermissions()
  for (const [path, load] of Object.entries(background))
    void load().catch((error: unknown) => console.error(`[${path}]`, error))
  void whenIdle(5000).then(async () => {
    SxPerm.follow(followRights)
    ;(await names).followStandards()
  })
  // Tablets are carried to where the line ends.
  if (navigator.maxTouchPoints > 0) void whenIdle(10_000).then(prepareShift)
}

async function prepareShift() {
  if (!SxPerm.can('mes', 'edit')) return
  const { prepare } = await import('#sanxuat/processing/processing-tab')
  await prepare().catch((error: unknown) => console.warn('[shift]', error))
}

publish({ getEudrFactory: () => modules.currentFactory ?? '' }) // the traceability modules ask by this name
publish(later(() => import('#components/dialog'), 'showConfirm', 'showAlert'))
await breathe() // a weak phone has just taken the page's code in
startFrame()
await traceIfAsked(() => import('#utils/page/perf-trace'))
startPage({ meanwhile, open, field: true })
