// What an entry of the factory's rights allows. The tabs, presets and books are the company's to confirm.
import { type FactoryRights, type RightFlag, RIGHT_FLAGS, type RightFlags } from '#records/factory-rights'
import { factories, type FactoryCode, isFactory } from '#records/factories'
import type { Personnel } from '#records/personnel'

export const tabLabels = {
  giaonhan: 'Giao nhận',
  vuon: 'Vườn cây',
  tiepnhan: 'Tiếp nhận',
  mes: 'Chế biến',
  kcs: 'Kiểm nghiệm',
  donggoi: 'Lô thành phẩm',
  kho: 'Kho',
  quantri: 'Quản trị',
  candoi: 'Cân đối NL-TP',
  lytam: 'Ly Tâm Latex',
  vattu: 'Vật tư',
  quanlyca: 'Quản lý ca',
} as const
export type TabKey = keyof typeof tabLabels
export const tabKeys = Object.keys(tabLabels) as TabKey[]

/** Entries from before these tabs existed follow the processing tab. */
export const tabFallback: Partial<Record<string, TabKey>> = { lytam: 'mes', vattu: 'mes' }

/** The books of the centrifuge workbook, by the key under `stages`. */
export const bookLabels: Record<string, string> = {
  pl1: 'Phiếu triển khai sản xuất',
  ptn: 'Phòng thí nghiệm',
  xe: 'Xe mủ',
  ho: 'Hồ tiếp liệu',
  may: 'Máy ly tâm',
  tc: 'Bồn trung chuyển',
  cl: 'Chất lượng latex ngày',
  bon: 'Bồn tồn trữ',
  xuat: 'Phiếu xuất',
}

export const rightActions: readonly (readonly [RightFlag, string])[] = [
  ['v', 'Xem'],
  ['c', 'Nhập'],
  ['e', 'Sửa'],
  ['d', 'Xóa'],
]

export interface Preset {
  label: string
  tabs: 'CRUD_ALL' | Partial<Record<TabKey, string>>
  /** Books of the centrifuge where the preset gives more than on the tab. */
  books?: Record<string, string>
}
export const presets: Record<string, Preset> = {
  quandoc: { label: 'Quản đốc', tabs: 'CRUD_ALL' },
  truongca: {
    label: 'Trưởng ca',
    tabs: {
      giaonhan: 'VCE',
      vuon: 'V',
      tiepnhan: 'VCE',
      mes: 'VCE',
      kcs: 'V',
      donggoi: 'VCE',
      kho: 'V',
      quanlyca: 'VCE',
    },
  },
  kiemnghiem: {
    label: 'Kiểm nghiệm',
    tabs: { giaonhan: 'V', tiepnhan: 'V', mes: 'V', kcs: 'CRUD', donggoi: 'V' },
    books: { ptn: 'CRUD', cl: 'VCE' },
  },
  thukho: { label: 'Thủ kho', tabs: { mes: 'V', donggoi: 'VCE', kho: 'CRUD', candoi: 'V', vattu: 'VCE' } },
  xem: {
    label: 'Chỉ xem',
    tabs: { giaonhan: 'V', vuon: 'V', tiepnhan: 'V', mes: 'V', kcs: 'V', donggoi: 'V', kho: 'V', candoi: 'V' },
  },
}

const none = (): RightFlags => ({ v: 0, c: 0, e: 0, d: 0 })
const all = (): RightFlags => ({ v: 1, c: 1, e: 1, d: 1 })
const letters: Record<string, RightFlag> = { V: 'v', R: 'v', C: 'c', E: 'e', U: 'e', D: 'd' }

/** "VCE" or "CRUD" as flags: who may change something sees it too. */
export function flagsOf(text = ''): RightFlags {
  if (text === 'CRUD_ALL' || text === 'CRUD') return all()
  const flags = none()
  for (const letter of text.toUpperCase()) {
    const flag = letters[letter]
    if (flag) flags[flag] = flags.v = 1
  }
  return flags
}

const presetBooks = new Map(
  Object.entries(presets).map(([role, { books = {} }]) => [
    role,
    Object.fromEntries(Object.entries(books).map(([book, text]) => [book, flagsOf(text)])),
  ]),
)
/** Rights of single stages and books, with those of the person's preset: it may have got them since it was chosen. */
export const stageRights = ({ role = '', stages }: FactoryRights = {}): NonNullable<FactoryRights['stages']> => ({
  ...presetBooks.get(role),
  ...stages,
})

export function presetTabs(role: string): Record<string, RightFlags> | undefined {
  const tabs = Object.hasOwn(presets, role) ? presets[role]!.tabs : undefined
  if (!tabs) return undefined
  if (tabs === 'CRUD_ALL')
    return Object.fromEntries(tabKeys.filter((key) => key !== 'quantri').map((key) => [key, all()]))
  return Object.fromEntries(Object.entries(tabs).map(([key, text]) => [key, flagsOf(text)]))
}

const words: Record<string, RightFlag> = { view: 'v', create: 'c', edit: 'e', delete: 'd' }
const entry = <Value>(map: Record<string, Value> | undefined, key: string) =>
  map && Object.hasOwn(map, key) ? map[key] : undefined

/** `action`: view, create, edit, delete or their letters. For administrators nobody asks. */
export function allows(rights: FactoryRights | undefined, tab: string, action: string, stage?: string | null): boolean {
  const flag = entry(words, action) ?? (action as RightFlag)
  if (!rights) return flag === 'v' && tab !== 'quantri'
  const { tabs } = rights
  let flags = stage && (tab === 'mes' || tab === 'lytam') ? entry(stageRights(rights), stage) : undefined
  flags ??= entry(tabs, tab)
  const other = tabFallback[tab]
  if (!flags && other && !Object.hasOwn(tabs ?? {}, tab)) flags = entry(tabs, other)
  return !!flags && !!entry(flags, flag)
}

/** Is there anything that the person may change? */
export const mayChange = ({ tabs, stages }: FactoryRights = {}) =>
  [...Object.values(tabs ?? {}), ...Object.values(stages ?? {})].some((flags) =>
    RIGHT_FLAGS.some((flag) => flag !== 'v' && !!flags?.[flag]),
  )

/** The factories that somebody chooses from: those of the first list that names any, "*" for all. */
export function factoriesAtWork(...given: (readonly string[] | undefined)[]): FactoryCode[] {
  const codes = Object.keys(factories) as [FactoryCode]
  const real = (list: readonly string[] = []) => codes.filter((code) => list.includes(code) || list.includes('*'))
  return given.map(real).find((list) => list.length) ?? [isFactory('A3') ? 'A3' : codes[0]]
}

export const listedIdentifiers = (listed: unknown): string[] =>
  Array.isArray(listed)
    ? listed
        .map((one) =>
          String(one ?? '')
            .trim()
            .toLowerCase(),
        )
        .filter(Boolean)
    : []

/** Listed people are administrators of the factory page. `listed` comes from `listedIdentifiers`. */
export const isListed = (listed: readonly string[], person: (Personnel & { id?: string }) | null | undefined) =>
  !!person && listedIdentifiers([person.id, person.username, person.email]).some((one) => listed.includes(one))
