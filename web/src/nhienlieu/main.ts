// The fuel page: who is here and what he may do, what the page reads at its start, and the tabs.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { nothing } from 'lit-html'
import { currentTab, goToTab, startFrame } from '#components/page/frame'
import { linkedTab } from '#components/page/place'
import { offered } from '#components/page/tab-files'
import { page } from '#nhienlieu/page'
import { napTomTat, veTheoKhoang } from '#nhienlieu/station/load'
import { periodToday, periodBar } from '#nhienlieu/station/period-bar'
import { lamMoiVi } from '#nhienlieu/wallets/load'
import { accountChip } from '#profile/account'
import { startPage } from '#profile/start'
import { FUEL_CATALOGS, type WalletSettings } from '#records/fuel'
import { db, doc } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { getDocSoon } from '#utils/lists/read-soon'
import { onNewDay } from '#utils/page/present'
import { tabs } from './tabs'

/** What the page reads before its first tab: each file has a `nap` that says itself what failed. */
const starts: Record<string, { nap: () => Promise<unknown> }> = import.meta.glob('./start/*.ts', { eager: true })

const TAB = 'nl_tab'

/** A tab that this person does not have becomes the first that everybody of his rights has. */
async function moTab(key: string) {
  const keys = offered(tabs).map((tab) => tab.key)
  await goToTab([key, 'tongquan', 'vi'].find((one) => keys.includes(one)))
}

const read = async <T>(path: string) => {
  try {
    return ((await getDocSoon(doc(db, path))).data() as T | undefined) ?? null
  } catch (error) {
    console.error(`[${path}]`, error)
    return undefined
  }
}

async function readSettings() {
  const settings = await read<WalletSettings>(`${FUEL_CATALOGS}/vi`)
  page.cfgVi = settings ?? {}
  page.cfgViHong = settings === undefined
}

export async function initApp() {
  await readSettings()
  await Promise.all(
    Object.entries(starts).map(([path, { nap }]) => nap().catch((error) => console.error(`[${path}]`, error))),
  )
  startFrame({
    title: '⛽ Nhiên liệu',
    groups: () => [{ label: 'Nhiên liệu', tabs }],
    between: () => (tabs.find(({ key }) => key === currentTab())?.period ? periodBar() : nothing),
    user: accountChip,
    onTab: (key) => keepOnDevice(TAB, key),
    hash: true,
  })
  await moTab(linkedTab() || deviceText(TAB) || '')
  await veTheoKhoang()
  setInterval(lookAgain, 60_000)
  document.addEventListener('visibilitychange', lookAgain)
}

/** Minutes between two looks for what the station has told: it does so each hour, and pages stay open over days. */
const GAP_MINUTES = 15
let looked = Date.now()

async function lookAgain() {
  // A ledger that is being read stays where it is.
  if (document.hidden || currentTab() === 'socai' || Date.now() - looked < GAP_MINUTES * 60_000) return
  looked = Date.now()
  const before = JSON.stringify([page.tomTat.capNhat, page.khoang])
  await napTomTat()
  page.khoang = periodToday()
  if (JSON.stringify([page.tomTat.capNhat, page.khoang]) !== before) await Promise.all([lamMoiVi(), veTheoKhoang()])
}

onNewDay(() => {
  looked = 0
  return lookAgain()
})

publish({ moTab })
startPage({ open: initApp, onlyStaff: true })
