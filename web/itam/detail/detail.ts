// One computer with everything that its agent found, in six tabs.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { tabBar } from '#components/page/frame'
import { failure, redraw } from '#components/screens'
import { installedApps, isSysApp } from '#itam/core/software'
import { fmtBytes } from '#itam/devices/cells'
import { type Device, deviceById, deviceName, devDeptLabel } from '#itam/page'
import {
  IT_INVENTORY,
  type Inventory,
  type InventoryGroups,
  type Program,
  type ReportedState,
  type SoftwareChange,
} from '#records/it-assets'
import { answered, collection, db, doc, getDoc, getDocs, limit, orderBy, query } from '#utils/db'
import { showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { defenderSect, usageSect } from './defender'
import { crackSect, licHtml, statusBadge } from './licences'
import { fmtDuration, fmtTime, kvObj, section, rowsTable } from './pieces'

const MOST_CHANGES = 50
const MOST_REPORTS = 30
const LOADING = 'Đang tải…'

interface Open {
  device: Device
  state: 'loading' | 'ready' | 'none' | 'failed'
  inventory: Inventory
  tab: number
  changes: unknown
  history: unknown
}
let open: Open | undefined

// ---- tabs

const watchListHtml = (hits: readonly string[] = []) =>
  html`<ul class="m-0">
    ${hits.map((one) => html`<li>${one}</li>`)}
  </ul>`

interface Shown extends Open {
  groups: InventoryGroups
}

const tabs: [label: string, view: (now: Shown) => unknown][] = [
  [
    '📊 Tổng quan',
    ({ device }) => {
      const { watchCount = 0, watchHits } = device.summary ?? {}
      return [
        watchCount ? section(`⚠ Phần mềm cần kiểm soát (${watchCount})`, watchListHtml(watchHits)) : nothing,
        section('📊 Tín hiệu sử dụng', usageSect(device)),
      ]
    },
  ],
  [
    '🖥 Phần cứng',
    ({ groups: { hardware, os } }) => [
      section(
        '🖥 Phần cứng',
        kvObj(hardware?.system_info),
        rowsTable(
          hardware?.disks,
          ['device_id', 'file_system', 'size', 'free_space'],
          ['Ổ', 'FS', 'Dung lượng', 'Trống'],
          {
            size: fmtBytes,
            free_space: fmtBytes,
          },
        ),
        rowsTable(hardware?.network, ['interface', 'mac'], ['Card', 'MAC']),
      ),
      section('🪟 Hệ điều hành', kvObj(os?.os_version)),
    ],
  ],
  [
    '🔑 Bản quyền',
    ({ device, groups }) => [
      section('🔑 Kích hoạt', licHtml(groups.license)),
      section('🕵 Dấu vết bẻ khóa (crack)', crackSect(device)),
    ],
  ],
  [
    '🛡 An ninh',
    ({ groups }) => [
      section(
        '🛡 Bảo mật',
        kvObj(groups.security?.security_center),
        rowsTable(groups.security?.security_products, ['type', 'name', 'state'], ['Loại', 'Sản phẩm', 'Trạng thái']),
      ),
      section('🦠 Defender & Mối đe dọa', defenderSect(groups)),
    ],
  ],
  [
    '💿 Phần mềm',
    ({ groups, changes }) => {
      const apps = installedApps(groups)
      return [
        section(
          `💿 Phần mềm cài thêm (${apps.length})`,
          rowsTable(apps, ['name', 'version', 'publisher'], ['Tên', 'Phiên bản', 'Nhà phát hành']),
        ),
        section('📦 Thay đổi phần mềm', html`<div id="swChangeBox">${changes}</div>`),
      ]
    },
  ],
  ['📈 Lịch sử', ({ history }) => section('📈 Lịch sử', html`<div id="histBox">${history}</div>`)],
]

/** The tab's button is marked from the state. */
export function showDetailTab(_button: unknown, at: number) {
  if (!open) return
  open.tab = at
  redraw()
}

function body() {
  if (!open) return nothing
  const { state, device, inventory, tab } = open
  if (state === 'loading') return 'Đang tải inventory…'
  if (state === 'failed')
    return failure('Không đọc được inventory của máy này.', 'Kiểm tra mạng rồi thử lại.', () => void load(device))
  if (state === 'none') return 'Chưa có dữ liệu inventory cho máy này (chờ agent gửi).'
  const now = { ...open, groups: inventory.groups ?? {} }
  return html`${tabBar(
      tabs.map(([label], at) => ({ key: String(at), label })),
      String(tab),
      (key) => showDetailTab(undefined, Number(key)),
      'Thông tin máy',
    )}
    ${tabs.map(([, view], at) => html`<div id="dpane-${at}" class="pt-3" ?hidden=${at !== tab}>${view(now)}</div>`)}
    <small class="text-secondary"
      >Thu thập lúc: ${showDayTime(inventory.collectedAt) || inventory.collectedAt} · Agent
      v${inventory.agentVersion}</small
    >`
}

// ---- opening

export async function openDetail(id: string) {
  const device = deviceById(id) ?? { id }
  const title = [deviceName(device) || 'Máy', devDeptLabel(device)].filter(Boolean).join(' — ')
  const reading = load(device)
  openDialog({
    id: 'ovDetail',
    size: 'xl',
    title: html`<span id="dTitle">${title}</span>`,
    body: () => html`<div id="dBody">${body()}</div>`,
    closed: () => (open = undefined),
  })
  await reading
}

async function load(device: Device) {
  const mine: Open = { device, state: 'loading', inventory: {}, tab: 0, changes: LOADING, history: LOADING }
  open = mine
  redraw()
  try {
    const found = await getDoc(doc(db, IT_INVENTORY, device.id))
    mine.inventory = (found.data() as Inventory | undefined) ?? {}
    mine.state = found.exists() ? 'ready' : 'none'
  } catch (error) {
    console.error('[ITAM]', error)
    mine.state = 'failed'
  }
  redraw()
  if (mine.state === 'ready') await Promise.all([loadSwChanges(device.id), loadHistory(device.id)])
}

const newest = async <Row>(id: string, name: string, most: number) =>
  answered(await getDocs(query(collection(db, IT_INVENTORY, id, name), orderBy('ts', 'desc'), limit(most)))).docs.map(
    (one) => one.data() as Row,
  )

/** Fills a box of the view that was open when the reading began. */
async function fill(id: string, box: 'changes' | 'history', read: () => Promise<unknown>, trouble: string) {
  const mine = open
  if (mine?.device.id !== id) return
  try {
    mine[box] = await read()
  } catch (error) {
    mine[box] = html`<span class="text-danger">${trouble}${reasonOf(error)}</span>`
  }
  redraw()
}

const named = ({ name, version }: Program) => (version ? `${name} (${version})` : name)

function changeView({ ts, installed = [], removed = [], updated = [] }: SoftwareChange) {
  const lines = [
    ...installed.filter((one) => !isSysApp(one)).map((one) => ['text-success', `+ ${named(one)}`]),
    ...removed.filter((one) => !isSysApp(one)).map((one) => ['text-danger', `− ${named(one)}`]),
    ...updated
      .filter((one) => !isSysApp(one))
      .map(({ name, from, to }) => ['text-warning-emphasis', `↻ ${name} ${from} → ${to}`]),
  ]
  return lines.length
    ? [
        html`<div class="mb-2">
          <strong>${fmtTime(ts)}</strong>${lines.map(([look, text]) => html`<div class=${look!}>${text}</div>`)}
        </div>`,
      ]
    : []
}

export const loadSwChanges = (id: string) =>
  fill(
    id,
    'changes',
    async () => {
      const all = await newest<SoftwareChange>(id, 'changes', MOST_CHANGES)
      if (!all.length) return 'Chưa ghi nhận thay đổi phần mềm nào.'
      const shown = all.flatMap(changeView)
      return shown.length ? shown : 'Chưa ghi nhận thay đổi phần mềm chính (đã lọc thành phần hệ thống).'
    },
    'Lỗi: ',
  )

export const loadHistory = (id: string) =>
  fill(
    id,
    'history',
    async () => {
      const all = await newest<ReportedState>(id, 'history', MOST_REPORTS)
      if (!all.length) return 'Chưa có lịch sử (chờ các lần gửi sau).'
      return rowsTable(
        all.map(({ ts, summary = {} }) => ({
          at: fmtTime(ts),
          ram: fmtBytes(summary.ramBytes),
          free: fmtBytes(summary.diskFreeBytes),
          antivirus: summary.antivirus,
          windows: summary.windowsActivated ? '✓' : '✗',
          programs: summary.programCount ?? 0,
          build: summary.osBuild,
        })),
        ['at', 'ram', 'free', 'antivirus', 'windows', 'programs', 'build'],
        ['Thời gian', 'RAM', 'Đĩa trống', 'AV', 'Win', '#PM', 'OS build'],
      )
    },
    'Lỗi tải lịch sử: ',
  )

publish({
  openDetail,
  showDetailTab,
  loadSwChanges,
  loadHistory,
  licHtml,
  statusBadge,
  defenderSect,
  usageSect,
  fmtDuration,
  tbl: rowsTable,
})
