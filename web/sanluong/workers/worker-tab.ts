// The workers within the person's scope, with the ways to their transfer and their history.
import { html, nothing } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { openMenu } from '#components/page/menu'
import { redraw, typed } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { loadDoiManagers, loadToManagers } from '#sanluong/catalogs'
import { isGroupWorker, doiName, toName } from '#sanluong/core/names'
import { isUnread, WORKERS } from '#sanluong/page'
import { mayManageTeam, hasScope, noScopeNotice, scopeTest } from '#sanluong/rights'
import { unitFilters } from '#sanluong/unit-filters'
import { callTab } from '#sanluong/frame'
import { me } from '#utils/me'
import { openDoiPerm, openToPerm } from './managers'
import { hasLeft } from '#records/workers'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { byText, matchesQuery } from '#utils/text'

const more = unroll()
const filters = unitFilters()

function shownWorkers() {
  const { team, point } = filters
  const inScope = scopeTest()
  const stay = (document.getElementById('cnHideNghi') as HTMLInputElement | null)?.checked
  const search = typed('cnSearch')
  return WORKERS.filter(
    (worker) =>
      !worker.la_archived &&
      worker.idphongban &&
      worker.idbophan &&
      (!team || worker.idphongban === team) &&
      (!point || worker.idbophan === point) &&
      !(stay && hasLeft(worker, today())) &&
      inScope(worker) &&
      !isGroupWorker(worker) &&
      matchesQuery(search, worker.ten_nhanvien, worker.idnhanvien),
  )
    .map((worker) => {
      const [team, point] = [doiName(worker.idphongban), toName(worker.idbophan)]
      return { ...worker, team, point, place: `${team}\n${point}\n${worker.ten_nhanvien}` }
    })
    .sort(byText(({ place }) => place))
}

/** These belong to the panels, in whose tab they are loaded. */
const button = (icon: string, title: string, name: string, { idnhanvien, ten_nhanvien }: Shown) =>
  busyButton(
    html`${icon}<span class="visually-hidden">${title}: ${ten_nhanvien}</span>`,
    () => callTab('phancao', name, idnhanvien),
    { look: 'btn btn-link', title, busy: '' },
  )

const columns: PlainColumn<Shown>[] = [
  {
    label: '',
    end: true,
    show: (worker) => [
      mayManageTeam(worker.idphongban!) && !hasLeft(worker, today())
        ? button('🔄', 'Chuyển điểm tiếp nhận (ghép phần cạo)', 'openXfer', worker)
        : nothing,
      button('📜', 'Sản lượng & lịch sử phần cạo', 'openWorkerHistory', worker),
    ],
  },
  { label: 'Mã CN', phone: 'first', show: ({ idnhanvien }) => html`<b>${idnhanvien}</b>` },
  { label: 'Họ tên', phone: 'name', show: ({ ten_nhanvien }) => ten_nhanvien },
  { label: 'Đội', phone: 'bare', show: ({ team, idphongban }) => team || idphongban },
  { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ point }) => point },
  { label: 'Vào làm', show: ({ ngay_vao_lam }) => showDay(ngay_vao_lam) },
  {
    label: 'Nghỉ việc',
    show: ({ ngay_nghi_viec: day }) => (day ? html`<span class="text-danger">${showDay(day)}</span>` : ''),
  },
]
type Shown = ReturnType<typeof shownWorkers>[number]

export function view() {
  const may = hasScope()
  const workers = may ? shownWorkers() : []
  return html`<div class="k-bar">
      ${filters.select('team', { id: 'cnFilterDoi' })} ${filters.select('point', { id: 'cnFilterTo' })}
      <div>
        <label class="form-label" for="cnSearch">Tìm</label>
        <input
          class="form-control"
          type="search"
          id="cnSearch"
          placeholder="🔍 Tên hoặc mã công nhân"
          @input=${redraw}
        />
      </div>
      <label class="form-check pb-2">
        <input class="form-check-input" type="checkbox" id="cnHideNghi" @change=${redraw} />
        <span class="form-check-label">Ẩn người đã nghỉ việc</span>
      </label>
      <span class="pb-2" id="cnCount" role="status"
        >${may && !isUnread('workers', WORKERS) ? `${showNumber(workers.length)} công nhân` : nothing}</span
      >
      <button
        type="button"
        class="btn btn-outline-secondary k-push"
        id="cnPermBtn"
        ?hidden=${!me.may('garden.grantTeams')}
        @click=${(event: Event) =>
          openMenu(event, [
            { label: '🏭 Người phụ trách đội', run: openDoiPerm },
            { label: '📍 Người phụ trách điểm tiếp nhận', run: openToPerm },
          ])}
      >
        ⚙ Phân quyền đội / điểm tiếp nhận
      </button>
    </div>
    <div class="card">
      ${drawLater(() =>
        table({
          columns,
          rows: workers,
          more,
          rest: 'công nhân',
          none: !may
            ? noScopeNotice()
            : isUnread('workers', WORKERS)
              ? 'Chưa tải được danh mục công nhân.'
              : WORKERS.length
                ? 'Không có công nhân khớp lọc.'
                : 'Chưa có công nhân. Thêm ở Đổi chế độ → Nhân sự.',
          bodyId: 'cnRows',
        }),
      )}
    </div>`
}

/** The scope rests on both maps; what is known serves where they cannot be read. */
export async function open() {
  await Promise.all([loadDoiManagers(), loadToManagers()]).catch((error: unknown) => console.warn('[managers]', error))
}

publish({ initCnSl: open, renderCnSl: redraw })
