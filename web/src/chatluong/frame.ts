// The frame of the laboratory page: its tabs, by their numbers too, and the links that open one of them.
import { currentTab, goToTab, startFrame as start } from '#components/page/frame'
import { accountChip } from '#profile/account'
import { modules, publish } from '#utils/modules'
import { SCREENS, tabs } from './tabs'

const boxed = tabs.map((tab, number) => ({
  ...tab,
  label: `${tab.icon} ${tab.label}`,
  box: `tab${number}`,
  link: String(number),
}))

const marked = (tab: (typeof boxed)[number]) => (tab.waits?.() ? { ...tab, label: `${tab.label} ⚠️` } : tab)

export function startFrame() {
  start({
    title: '🧪 Kiểm nghiệm',
    groups: () => [{ label: 'Kiểm nghiệm', tabs: boxed.map(marked) }],
    files: SCREENS,
    user: accountChip,
    onTab: (key) => modules.PT?.mark(`tab ${key}`, '', true),
  })
}

/** By number; `part` is the number of a part inside the tab. */
export async function showTab(number: number, part?: number) {
  const tab = tabs[number]
  return !!tab && goToTab(tab.key, part)
}
const showKtSubTab = (part: number) => showTab(5, part)
const showHtSubTab = (part: number) => showTab(8, part)

/** The tab that the address names: `?tab=5&kt=3`, `?tab=8&ht=0`, `?tab=2`. */
export function linkedTab(search = location.search): [number: number, part?: number] | undefined {
  const link = new URLSearchParams(search)
  const read = (name: string) => Number.parseInt(link.get(name) ?? '', 10)
  const number = read('tab')
  if (!tabs[number]) return undefined
  const part = number === 5 ? read('kt') : number === 8 ? read('ht') : Number.NaN
  return Number.isNaN(part) ? [number] : [number, part]
}

async function _moTheoDuongDan() {
  const link = linkedTab()
  return !!link && showTab(...link)
}

/** The tab of the address, else the first one. */
export async function openFirst() {
  if (!(await _moTheoDuongDan()) && !currentTab()) await goToTab()
}

const names = { showTab, showKtSubTab, showHtSubTab, _moTheoDuongDan }
publish(names)
