// The tabs of the fuel page, who sees them, and what each consists of. A part is a file `tabs/KEY-PART.ts`, a tab of one
// piece `tabs/KEY.ts`, with `view` and `open`; what has no file is not offered.
import { html } from 'lit-html'
import { drawNow } from '#components/screens'
import { openTab, type TabFile, type TabFiles } from '#components/page/tab-files'
import { fmtL } from '#nhienlieu/core/format'
import { tongHopVi } from '#nhienlieu/core/wallets'
import { page } from '#nhienlieu/page'
import { me } from '#utils/me'
import { sum } from '#utils/numbers'

export interface FuelTab {
  key: string
  label: string
  for: () => boolean
  /** It shows the days that are chosen above it. */
  period?: true
  /** One below the other. */
  parts?: string[]
  /** What waits there, and in words. */
  count?: () => [number: number, hint: string]
}

const beyondLimit = (): [number, string] => {
  const { nVuot } = tongHopVi(page.dsVi)
  return [nVuot, `${nVuot} ví vượt hạn mức ứng trước`]
}
const waiting = (): [number, string] => {
  const { length } = page.choGan
  return [length, `${length} lượt (${fmtL(sum(page.choGan.map(({ lit }) => lit)))} L) chưa trừ được ví`]
}

export const tabs: FuelTab[] = [
  {
    key: 'tongquan',
    label: '📊 Tổng quan',
    for: () => me.sees('fuel.see.station'),
    period: true,
    parts: ['so', 'vi', 'bieudo'],
  },
  { key: 'vi', label: '👛 Ví của tôi', for: () => true },
  { key: 'cap', label: '➕ Cấp nhiên liệu', for: () => me.may('fuel.manage') },
  { key: 'taikhoan', label: '👥 Tài khoản', for: () => me.sees('fuel.see'), count: beyondLimit },
  { key: 'socai', label: '📒 Sổ cái', for: () => me.sees('fuel.see'), period: true },
  {
    key: 'luot',
    label: '🧾 Lượt đổ',
    for: () => me.sees('fuel.see.station'),
    period: true,
    parts: ['chogan', 'bang'],
    count: waiting,
  },
  { key: 'cot', label: '⛽ Cột bơm', for: () => me.sees('fuel.see.station'), period: true, parts: ['nguon', 'bang'] },
  { key: 'nhom', label: '🪪 Nhóm & thẻ', for: () => me.sees('fuel.see.station'), period: true },
  { key: 'kho', label: '🛢️ Kho', for: () => me.sees('fuel.see.station'), period: true },
  { key: 'thietlap', label: '⚙️ Thiết lập', for: () => me.may('fuel') },
]

const namesOf = ({ key, parts }: FuelTab) => parts?.map((part) => `${key}-${part}`) ?? [key]

/** The tab's name with the number of what waits there. */
export function labelled({ key, label, count }: FuelTab) {
  const [number, hint] = count?.() ?? [0, '']
  return {
    key,
    label: number ? html`${label} <span class="badge text-bg-danger" title=${hint}>${number}</span>` : label,
  }
}

export const tabsOffered = (files: TabFiles) =>
  tabs.filter((tab) => tab.for() && namesOf(tab).some((name) => files[`./tabs/${name}.ts`]))

/** The files of all tabs, those of several parts made into one each. */
export function joined(files: TabFiles): TabFiles {
  const whole = { ...files }
  for (const tab of tabs.filter(({ parts }) => parts)) {
    const names = namesOf(tab).filter((name) => files[`./tabs/${name}.ts`])
    const file: TabFile = {
      view: () => names.map((name) => html`<section id="part-${name}" class="d-grid gap-3"></section>`),
      async open() {
        drawNow()
        const load = (name: string) => files[`./tabs/${name}.ts`]!().catch(() => {}) // told at its opening
        const openings: Promise<void>[] = []
        names.forEach(load)
        for (const name of names) {
          await load(name) // from above, or each would push the others down
          openings.push(openTab(files, name, `part-${name}`))
        }
        await Promise.all(openings)
      },
    }
    whole[`./tabs/${tab.key}.ts`] = () => Promise.resolve(file)
  }
  return whole
}
