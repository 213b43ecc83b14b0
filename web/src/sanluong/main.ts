// Start of the garden-and-yield page.
import '#utils/page/console-gate'
import { traceIfAsked } from '#utils/page/trace-switch'
import '#utils/account/read-only-guard'
import { bringFieldFiles } from '#utils/modules'
import { breathe } from '#utils/page/slices'
import type { TabFile } from '#components/page/tab-files'
import '#components/toast'
import { frame } from '#sanluong/frame'
import { startFrame } from './frame'
import { startSession } from './start'
import { tabsByLink } from './tabs'

await breathe() // a weak phone has just taken the page's code in
startFrame()
await traceIfAsked(() => import('#utils/page/perf-trace'))
startSession()

// The page is used in gardens without a network: the worker keeps the files of the tabs that nobody has opened yet, too.
// On a weak network the catalogs come before them.
const ignored = () => {}
const timer = setInterval(async () => {
  if (!frame.dataReady) return
  clearInterval(timer)
  const loaded: TabFile[] = []
  for (const { file } of tabsByLink.values()) await file().then((one) => loaded.push(one), ignored)
  await bringFieldFiles()
  for (const { prepare } of loaded) await Promise.resolve(prepare?.()).catch(ignored)
}, 10_000)
