// The tabs of the page, each drawn into the section `tab-KEY`. Its screen is the file that `SCREENS` below names, or `tabs/KEY.ts`.
import { tabFiles } from '#components/page/tab-files'
import { seesPay } from '#sanluong/core/rights'
import { frame } from '#sanluong/frame'
import type { Catalog } from '#sanluong/page'
import { me } from '#utils/me'

/**
 * What is read at the start of the page: catalogs, whose each panel is (of the panels no more than that), the first day of
 * the yield cycle, rights in workforce mode.
 */
export type Reading = Catalog | 'places' | 'cycle' | 'access'

export interface SubTab {
  key: string
  icon: string
  label: string
  /** Who sees it; nobody named: everybody. Others don't find it, nor open it by a link. */
  for?: () => boolean
  /** Element id of its count of open alerts. */
  badge?: string
  /**
   * All that it rests on: it opens as soon as this is there. Without the line it waits for everything. Whatever counts
   * panels or places people by them needs `phancao`: it would say 0 or "none" while they are still on their way.
   */
  needs?: readonly Reading[]
}
export interface Group {
  key: string
  icon: string
  label: string
  badge?: string
  tabs: SubTab[]
}

const planners = () => me.sees('planning.see')
const supervisors = () => frame.mayGiamSat

const LOTS = ['doi', 'to', 'lo'] as const
const PANELS = [...LOTS, 'workers', 'phiencao', 'phancao'] as const

export const GROUPS: readonly Group[] = [
  {
    key: 'dienbien',
    icon: '⚡',
    label: 'Diễn biến trực tiếp',
    tabs: [{ key: 'dienbien', icon: '⚡', label: 'Diễn biến trực tiếp các đội', for: supervisors, needs: [] }],
  },
  {
    key: 'vuon',
    icon: '🌳',
    label: 'Thông tin vườn cây',
    badge: 'alertGroupBadge',
    tabs: [
      { key: 'map', icon: '🗺️', label: 'Bản đồ vườn cây', needs: LOTS },
      { key: 'alert', icon: '⚠️', label: 'Cảnh báo', badge: 'alertTabBadge' },
      { key: 'vctong', icon: '📒', label: 'Giám sát & Hiện trạng' },
      { key: 'sodat', icon: '📕', label: 'Sổ đất (pháp lý)' },
      { key: 'tracuu', icon: '🔎', label: 'Tra cứu & Thống kê' },
      { key: 'datdai', icon: '📊', label: 'Tổng hợp đất đai' },
      { key: 'quyhoach', icon: '📐', label: 'Quy hoạch SDĐ', for: planners },
      { key: 'dubao', icon: '📉', label: 'Dự báo & Tác động', for: planners },
      { key: 'theodoi', icon: '📈', label: 'Theo dõi tiến độ' },
      { key: 'bonphan', icon: '🧪', label: 'Bón phân' },
      { key: 'nongvu', icon: '🌱', label: 'Lịch nông vụ' },
    ],
  },
  {
    key: 'baocao',
    icon: '📊',
    label: 'Báo cáo sản lượng toàn công ty',
    tabs: [
      { key: 'baocao', icon: '📊', label: 'Báo cáo sản lượng toàn công ty' },
      { key: 'vcxe', icon: '🚛', label: 'Vận chuyển mủ theo xe' },
    ],
  },
  {
    key: 'prod',
    icon: '📦',
    label: 'Quản lý sản lượng đội SX',
    tabs: [
      { key: 'giaoxe', icon: '🚛', label: 'Giao xe', needs: ['doi', 'to'] },
      { key: 'qkdk', icon: '📊', label: 'QK dự kiến CN', needs: [...PANELS, 'cycle'] },
      { key: 'qttra', icon: '📥', label: 'QK qui trả CN', needs: [...PANELS, 'cycle'] },
      { key: 'sanluong', icon: '📈', label: 'Năng suất theo lô', needs: [...LOTS, 'cycle'] },
    ],
  },
  {
    key: 'cat',
    icon: '🗂️',
    label: 'Danh mục vườn cây',
    tabs: [
      { key: 'cnsl', icon: '👥', label: 'Danh mục công nhân', needs: ['doi', 'to', 'workers'] },
      { key: 'lo', icon: '📋', label: 'Danh mục lô', needs: LOTS },
      { key: 'phancao', icon: '✂️', label: 'Danh mục phần cạo' },
      { key: 'master', icon: '⚙', label: 'Thiết lập chung' },
    ],
  },
]

/** The tabs of workforce mode: files `tabs/hr-KEY.ts`, sections `hr-KEY`. */
export const HR_TABS: readonly SubTab[] = [
  { key: 'workers', icon: '👥', label: 'Danh sách công nhân', needs: ['doi', 'to', 'workers', 'access'] },
  { key: 'chamcong', icon: '📅', label: 'Chấm công', needs: ['doi', 'to', 'workers', 'places'] },
  { key: 'luong', icon: '💰', label: 'Tiền lương', for: () => seesPay(me.sees) },
  { key: 'data', icon: '🗄', label: 'Dữ liệu nhân sự' },
]

const tabs = new Map([
  ...GROUPS.flatMap((group) => group.tabs.map((tab) => [tab.key, tab] as const)),
  ...HR_TABS.map((tab) => [`hr-${tab.key}`, tab] as const),
])
/** By the key that the address names: `lo`, `hr-luong`. */
export const needsOf = (tab?: string) => tabs.get(tab ?? '')?.needs

/** Where the tabs' screens lie, beside the rules and prints of their subject. */
export const SCREENS = tabFiles({
  alert: () => import('#sanluong/alerts/alert-tab'),
  baocao: () => import('#sanluong/report/report-tab'),
  vcxe: () => import('#sanluong/transport/transport-tab'),
  giaoxe: () => import('#sanluong/handovers/handover-tab'),
  qkdk: () => import('#sanluong/workers/expected-tab'),
  qttra: () => import('#sanluong/workers/returned-tab'),
  sanluong: () => import('#sanluong/yield/yield-tab'),
  cnsl: () => import('#sanluong/workers/worker-tab'),
  lo: () => import('#sanluong/lots/lot-tab'),
  phancao: () => import('#sanluong/panels/panel-tab'),
  master: () => import('#sanluong/settings/settings-tab'),
})
