// The tabs of the page, each drawn into the section `tab-KEY`.
import { html } from 'lit-html'
import type { Tab } from '#components/page/tab-files'
import { seesPay } from '#sanluong/core/rights'
import { frame } from '#sanluong/frame'
import type { Catalog } from '#sanluong/page'
import { me } from '#utils/me'

/**
 * What is read at the start of the page: catalogs, whose each panel is (of the panels no more than that), the first day of
 * the yield cycle, rights in workforce mode.
 */
export type Reading = Catalog | 'places' | 'cycle' | 'access'

export interface SubTab extends Tab {
  /**
   * All that it rests on: it opens as soon as this is there. Without a network it waits for everything. Whatever counts
   * panels or places people by them needs `phancao`: it would say 0 or "none" while they are still on their way.
   */
  needs?: readonly Reading[]
}
export interface Group {
  key: string
  label: string
  badge?: Tab['badge']
  tabs: SubTab[]
}

/** Counts open alerts, by its element id (`sanluong/alerts/alert-badges`). */
const alerts = (id: string) => () => html`<span class="badge rounded-pill text-bg-danger" id=${id} hidden></span>`
const planners = () => me.sees('planning.see')
const supervisors = () => frame.mayGiamSat

const LOTS = ['doi', 'to', 'lo'] as const
const PANELS = [...LOTS, 'workers', 'phiencao', 'phancao'] as const

export const GROUPS: readonly Group[] = [
  {
    key: 'dienbien',
    label: '⚡ Diễn biến trực tiếp',
    tabs: [
      {
        key: 'dienbien',
        label: '⚡ Diễn biến trực tiếp các đội',
        for: supervisors,
        needs: [],
        file: () => import('./live-tab'),
      },
    ],
  },
  {
    key: 'vuon',
    label: '🌳 Thông tin vườn cây',
    badge: alerts('alertGroupBadge'),
    tabs: [
      { key: 'map', label: '🗺️ Bản đồ vườn cây', needs: LOTS, file: () => import('./map-tab') },
      {
        key: 'alert',
        label: '⚠️ Cảnh báo',
        badge: alerts('alertTabBadge'),
        file: () => import('#sanluong/alerts/alert-tab'),
      },
      { key: 'vctong', label: '📒 Giám sát & Hiện trạng', file: () => import('#sanluong/overview/overview-tab') },
      { key: 'sodat', label: '📕 Sổ đất (pháp lý)', file: () => import('#sanluong/land-titles/title-tab') },
      { key: 'tracuu', label: '🔎 Tra cứu & Thống kê', file: () => import('#sanluong/lot-query/query-tab') },
      { key: 'datdai', label: '📊 Tổng hợp đất đai', file: () => import('#sanluong/land-summary/summary-tab') },
      {
        key: 'quyhoach',
        label: '📐 Quy hoạch SDĐ',
        for: planners,
        file: () => import('#sanluong/planning/planning-tab'),
      },
      {
        key: 'dubao',
        label: '📉 Dự báo & Tác động',
        for: planners,
        file: () => import('#sanluong/forecast/forecast-tab'),
      },
      { key: 'theodoi', label: '📈 Theo dõi tiến độ', file: () => import('#sanluong/tracking/tracking-tab') },
      { key: 'bonphan', label: '🧪 Bón phân', file: () => import('#sanluong/fertiliser/screen') },
      { key: 'nongvu', label: '🌱 Lịch nông vụ', file: () => import('#sanluong/farming/screen') },
    ],
  },
  {
    key: 'baocao',
    label: '📊 Báo cáo sản lượng toàn công ty',
    tabs: [
      { key: 'baocao', label: '📊 Báo cáo sản lượng toàn công ty', file: () => import('#sanluong/report/report-tab') },
      { key: 'vcxe', label: '🚛 Vận chuyển mủ theo xe', file: () => import('#sanluong/transport/transport-tab') },
    ],
  },
  {
    key: 'prod',
    label: '📦 Quản lý sản lượng đội SX',
    tabs: [
      {
        key: 'giaoxe',
        label: '🚛 Giao xe',
        needs: ['doi', 'to'],
        file: () => import('#sanluong/handovers/handover-tab'),
      },
      {
        key: 'qkdk',
        label: '📊 QK dự kiến CN',
        needs: [...PANELS, 'cycle'],
        file: () => import('#sanluong/workers/expected-tab'),
      },
      {
        key: 'qttra',
        label: '📥 QK qui trả CN',
        needs: [...PANELS, 'cycle'],
        file: () => import('#sanluong/workers/returned-tab'),
      },
      {
        key: 'sanluong',
        label: '📈 Năng suất theo lô',
        needs: [...LOTS, 'cycle'],
        file: () => import('#sanluong/yield/yield-tab'),
      },
    ],
  },
  {
    key: 'cat',
    label: '🗂️ Danh mục vườn cây',
    tabs: [
      {
        key: 'cnsl',
        label: '👥 Danh mục công nhân',
        needs: ['doi', 'to', 'workers'],
        file: () => import('#sanluong/workers/worker-tab'),
      },
      { key: 'lo', label: '📋 Danh mục lô', needs: LOTS, file: () => import('#sanluong/lots/lot-tab') },
      { key: 'phancao', label: '✂️ Danh mục phần cạo', file: () => import('#sanluong/panels/panel-tab') },
      { key: 'master', label: '⚙ Thiết lập chung', file: () => import('#sanluong/settings/settings-tab') },
    ],
  },
]

/** The tabs of workforce mode, in the sections `hr-KEY`. */
export const HR_TABS: readonly SubTab[] = [
  {
    key: 'workers',
    label: '👥 Danh sách công nhân',
    needs: ['doi', 'to', 'workers', 'access'],
    file: () => import('#sanluong/workforce/register-tab'),
  },
  {
    key: 'chamcong',
    label: '📅 Chấm công',
    needs: ['doi', 'to', 'workers', 'places'],
    file: () => import('#sanluong/attendance/attendance-tab'),
  },
  { key: 'luong', label: '💰 Tiền lương', for: () => seesPay(me.sees), file: () => import('#sanluong/pay/pay-tab') },
  { key: 'data', label: '🗄 Dữ liệu nhân sự', file: () => import('#sanluong/workforce/data-tab') },
]

/** As the address names them: `lo`, `hr-luong`. */
export const tabsByLink: ReadonlyMap<string | undefined, SubTab> = new Map([
  ...GROUPS.flatMap((group) => group.tabs.map((tab) => [tab.key, tab] as const)),
  ...HR_TABS.map((tab) => [`hr-${tab.key}`, tab] as const),
])
