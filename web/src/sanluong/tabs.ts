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
  /** Who sees it: nobody else finds it, nor opens it by a link. */
  for: () => boolean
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

const all = () => true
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
      { key: 'map', icon: '🗺️', label: 'Bản đồ vườn cây', for: all, needs: LOTS },
      { key: 'alert', icon: '⚠️', label: 'Cảnh báo', for: all, badge: 'alertTabBadge' },
      { key: 'vctong', icon: '📒', label: 'Giám sát & Hiện trạng', for: all },
      { key: 'sodat', icon: '📕', label: 'Sổ đất (pháp lý)', for: all },
      { key: 'tracuu', icon: '🔎', label: 'Tra cứu & Thống kê', for: all },
      { key: 'datdai', icon: '📊', label: 'Tổng hợp đất đai', for: all },
      { key: 'quyhoach', icon: '📐', label: 'Quy hoạch SDĐ', for: planners },
      { key: 'dubao', icon: '📉', label: 'Dự báo & Tác động', for: planners },
      { key: 'theodoi', icon: '📈', label: 'Theo dõi tiến độ', for: all },
      { key: 'bonphan', icon: '🧪', label: 'Bón phân', for: all },
      { key: 'nongvu', icon: '🌱', label: 'Lịch nông vụ', for: all },
    ],
  },
  {
    key: 'baocao',
    icon: '📊',
    label: 'Báo cáo sản lượng toàn công ty',
    tabs: [
      { key: 'baocao', icon: '📊', label: 'Báo cáo sản lượng toàn công ty', for: all },
      { key: 'vcxe', icon: '🚛', label: 'Vận chuyển mủ theo xe', for: all },
    ],
  },
  {
    key: 'prod',
    icon: '📦',
    label: 'Quản lý sản lượng đội SX',
    tabs: [
      { key: 'giaoxe', icon: '🚛', label: 'Giao xe', for: all, needs: ['doi', 'to'] },
      { key: 'qkdk', icon: '📊', label: 'QK dự kiến CN', for: all, needs: [...PANELS, 'cycle'] },
      { key: 'qttra', icon: '📥', label: 'QK qui trả CN', for: all, needs: [...PANELS, 'cycle'] },
      { key: 'sanluong', icon: '📈', label: 'Năng suất theo lô', for: all, needs: [...LOTS, 'cycle'] },
    ],
  },
  {
    key: 'cat',
    icon: '🗂️',
    label: 'Danh mục vườn cây',
    tabs: [
      { key: 'cnsl', icon: '👥', label: 'Danh mục công nhân', for: all, needs: ['doi', 'to', 'workers'] },
      { key: 'lo', icon: '📋', label: 'Danh mục lô', for: all, needs: LOTS },
      { key: 'phancao', icon: '✂️', label: 'Danh mục phần cạo', for: all },
      { key: 'master', icon: '⚙', label: 'Thiết lập chung', for: all },
    ],
  },
]

/** The tabs of workforce mode: files `tabs/hr-KEY.ts`, sections `hr-KEY`. */
export const HR_TABS: readonly SubTab[] = [
  { key: 'workers', icon: '👥', label: 'Danh sách công nhân', for: all, needs: ['doi', 'to', 'workers', 'access'] },
  { key: 'chamcong', icon: '📅', label: 'Chấm công', for: all, needs: ['doi', 'to', 'workers', 'places'] },
  { key: 'luong', icon: '💰', label: 'Tiền lương', for: () => seesPay(me.sees) },
  { key: 'data', icon: '🗄', label: 'Dữ liệu nhân sự', for: all },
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
