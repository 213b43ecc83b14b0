// The workers within the person's scope, with the ways to their transfer and their history.
import { html, nothing } from 'lit-html'
import { openMenu } from '#components/menu'
import { redraw, typed } from '#components/screens'
import { unroll } from '#components/unroll'
import { loadDoiManagers, loadToManagers } from '#sanluong/catalogs'
import { _isDaidien, doiName, toName } from '#sanluong/core/names'
import { WORKERS } from '#sanluong/page'
import { _canGrantTeams, _canManageDoi, _canViewScope, NO_SCOPE, scopeTest } from '#sanluong/rights'
import { unitFilters } from '#sanluong/unit-filters'
import { callTab } from '#sanluong/frame'
import { openDoiPerm, openToPerm } from './managers'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { byText, matches } from '#utils/text'

const more = unroll()
const COLUMNS = 7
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
      !(stay && worker.ngay_nghi_viec) &&
      inScope(worker) &&
      !_isDaidien(worker) &&
      matches(search, worker.ten_nhanvien, worker.idnhanvien),
  )
    .map((worker) => ({ ...worker, team: doiName(worker.idphongban), point: toName(worker.idbophan) }))
    .sort(byText(({ team, point, ten_nhanvien }) => `${team}\n${point}\n${ten_nhanvien}`))
}

const line = (text: string) =>
  html`<tr>
    <td colspan=${COLUMNS} class="k-wrap"><div class="text-center py-3">${text}</div></td>
  </tr>`

function row({ idnhanvien: code, ten_nhanvien, idphongban, team, point, ngay_vao_lam, ngay_nghi_viec }: Shown) {
  // These belong to the panels, in whose tab they are loaded.
  const open = (name: string) => () => callTab('phancao', name, code)
  const button = (icon: string, title: string, name: string) =>
    html`<button
      type="button"
      class="btn btn-link"
      title=${title}
      aria-label="${title}: ${ten_nhanvien}"
      @click=${open(name)}
    >
      ${icon}
    </button>`
  return html`<tr>
    <td>
      ${
        _canManageDoi(idphongban!) && !ngay_nghi_viec
          ? button('🔄', 'Chuyển điểm tiếp nhận (ghép phần cạo)', 'openXfer')
          : nothing
      }${button('📜', 'Sản lượng & lịch sử phần cạo', 'openWorkerHistory')}
    </td>
    <td><b>${code}</b></td>
    <td>${ten_nhanvien}</td>
    <td>${team || idphongban}</td>
    <td>${point}</td>
    <td>${showDay(ngay_vao_lam)}</td>
    <td class="text-danger">${showDay(ngay_nghi_viec)}</td>
  </tr>`
}
type Shown = ReturnType<typeof shownWorkers>[number]

export function view() {
  const may = _canViewScope()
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
      <span class="pb-2" id="cnCount" role="status">${may ? `${showNumber(workers.length)} công nhân` : nothing}</span>
      <button
        type="button"
        class="btn btn-outline-secondary k-push"
        id="cnPermBtn"
        ?hidden=${!_canGrantTeams()}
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
      <div class="k-scroll">
        <table class="table table-hover k-table m-0">
          <thead>
            <tr>
              <th></th>
              <th>Mã CN</th>
              <th>Họ tên</th>
              <th>Đội</th>
              <th>Điểm tiếp nhận</th>
              <th>Vào làm</th>
              <th>Nghỉ việc</th>
            </tr>
          </thead>
          <tbody id="cnRows">
            ${
              may
                ? workers.length
                  ? more(workers, COLUMNS, row, 'công nhân')
                  : line('Không có công nhân khớp lọc.')
                : line(NO_SCOPE)
            }
          </tbody>
        </table>
      </div>
    </div>`
}

/** The scope rests on both maps; what is known serves where they cannot be read. */
export async function open() {
  await Promise.all([loadDoiManagers(), loadToManagers()]).catch((error: unknown) => console.warn('[managers]', error))
}

publish({ initCnSl: open, renderCnSl: redraw })
