// The frame of the laboratory page: its tabs, by their numbers too, and the links that open one of them.
import { currentTab, goToTab, startFrame as start } from '#components/page/frame'
import { linkedTab as linkedName } from '#components/page/place'
import { accountChip } from '#profile/account'
import { modules, publish } from '#utils/modules'
import { tabs } from './tabs'

const numbered = tabs.map((tab, number) => ({ ...tab, link: String(number) }))

export function startFrame() {
  start({
    title: '🧪 Kiểm nghiệm',
    groups: () => [{ label: 'Kiểm nghiệm', tabs: numbered }],
    box: (key) => `tab${tabs.findIndex((tab) => tab.key === key)}`,
    user: accountChip,
    onTab: (key) => modules.PT?.mark(`tab ${key}`, '', true),
  })
}

/** By number; `part` is the number of a part inside the tab. */
export async function showTab(number: number, part?: number) {
  const tab = tabs[number]
  return !!tab && goToTab(tab.key, part?.toString())
}
const showKtSubTab = (part: number) => showTab(5, part)
const showHtSubTab = (part: number) => showTab(8, part)

/** The number of the tab that the address names; a tab of several parts finds its own there: `?tab=5&kt=3`. */
export function linkedTab() {
  const number = Number.parseInt(linkedName(), 10)
  return tabs[number] && number
}

async function openLinkedTab() {
  const number = linkedTab()
  return number !== undefined && showTab(number)
}

/** The tab of the address, else the first one. */
export async function openFirst() {
  if (!(await openLinkedTab()) && !currentTab()) await goToTab()
}

const names = { showTab, showKtSubTab, showHtSubTab, _moTheoDuongDan: openLinkedTab }
publish(names)
