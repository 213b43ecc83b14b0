// How far the teams have come today, from what the reception points have weighed. Also shown inside the garden page.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html, nothing } from 'lit-html'
import { topBar } from '#components/page/frame'
import { table } from '#components/tables/plain-table'
import { failure, redraw, show, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { loadMaster } from '#sanluong/catalogs'
import { teamProgress, type TeamProgress } from '#sanluong/core/team-progress'
import { DOIS, TOS, unreadCatalogs } from '#sanluong/page'
import { COL } from '#records/garden'
import type { Weighing } from '#records/weighings'
import { showDay, timeNow, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { whenSignedIn } from '#utils/account/signed-in'
import { readWhole } from '#utils/lists/whole-collection'

const INTERVAL_MS = 60_000

let rows: TeamProgress[] | undefined
let day = today()
let asOf = ''
let failed = false

async function refresh() {
  try {
    const now = today()
    const weighed = await readWhole(collection(db, COL.weighings), [['ngay', '==', now]])
    if (unreadCatalogs.has('doi') || unreadCatalogs.has('to')) await loadMaster()
    if (unreadCatalogs.has('doi') || unreadCatalogs.has('to')) throw new Error('Units unread')
    day = now
    rows = teamProgress(
      weighed.map(({ data }) => data as unknown as Weighing),
      DOIS,
      TOS,
    )
    asOf = timeNow()
    failed = false
  } catch (error) {
    console.error('[dienbien]', error)
    failed = true
  }
  redraw()
}

const kg = (value: number) => (value ? showNumber(value, 1) : '')
const sum = (key: 'workers' | 'nuoc' | 'tap' | 'points') => rows!.reduce((total, row) => total + row[key], 0)

const view = () =>
  html`${self === top ? topBar({ title: '⚡ Diễn biến trực tiếp các đội', subtitle: showDay(day) }) : nothing}
    <main class=${self === top ? 'k-main' : 'k-main px-0 pt-0'}>
      ${
        failed
          ? failure(
              rows ? `Chưa cập nhật được, số liệu lúc ${asOf}.` : 'Không tải được số liệu.',
              'Kiểm tra mạng rồi thử lại.',
              refresh,
            )
          : nothing
      }
      ${rows ? figures() : failed ? nothing : html`<div class="card">${skeleton()}</div>`}
    </main>`

const figures = () =>
  html`${tiles([
      { label: '👥 Công nhân đã cân', value: sum('workers') },
      { label: '💧 Mủ nước', value: sum('nuoc'), decimals: 0, unit: 'kg' },
      { label: '🥣 Mủ tạp', value: sum('tap'), decimals: 0, unit: 'kg' },
      { label: '📍 Điểm tiếp nhận đã cân', value: sum('points'), note: `trên ${TOS.length} điểm` },
    ])}
    <section class="card">
      <div class="card-header d-flex flex-wrap gap-2 justify-content-between">
        <b>Các đội, ngày ${showDay(day)}</b
        ><span class="text-secondary" role="status">Cập nhật lúc ${asOf}, tự làm mới mỗi phút</span>
      </div>
      ${table({
        columns: [
          { label: 'Đội', show: (row) => html`<b>${row.name}</b>` },
          { label: 'Điểm đã cân', show: (row) => html`${row.points}/${row.allPoints}`, number: true },
          { label: 'Công nhân', show: (row) => row.workers || '', number: true },
          { label: 'Mủ nước (kg)', show: (row) => kg(row.nuoc), number: true, phone: 'first' },
          { label: 'Mủ tạp (kg)', show: (row) => kg(row.tap), number: true },
          {
            label: 'Phiếu gần nhất',
            show: (row) => row.last || html`<span class="k-st">Chưa cân</span>`,
            number: true,
          },
        ],
        rows: rows!,
        none: 'Chưa có đội sản xuất nào.',
      })}
    </section>`

whenSignedIn(() => {
  show('page', view)
  void refresh()
  setInterval(() => !document.hidden && void refresh(), INTERVAL_MS)
  document.addEventListener('visibilitychange', () => !document.hidden && void refresh())
})
