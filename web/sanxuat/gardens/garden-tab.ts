// Gardens: those of other owners that sell latex to the factory, and the company's own lots on a map.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/dialog'
import { failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/search-field'
import { tiles } from '#components/tiles'
import { SxPerm } from '#sanxuat/perm'
import {
  catalog,
  deleteGarden,
  exportGardens,
  type Garden,
  gardens,
  getEudrStatusText,
  loadGardens,
} from './supplier-gardens'
import { closeGardenModal, openGardenModal, saveGardenForm } from './supplier-form'
import { filterMapBySquad, initGardenMap, mapView, toggleMapLayer } from './garden-map'
import { loadMapPlots } from './company-plots'
import { publish } from '#utils/modules'
import { readNumber, showNumber, sum } from '#utils/numbers'

let half: 'list' | 'map' = 'list'

function choose(wanted: typeof half) {
  half = wanted
  redraw()
  if (half === 'map') void initGardenMap()
}

const known = () => catalog.fresh || gardens.length > 0

function found() {
  const search = typed('gardenSearch').toLowerCase()
  return gardens.filter(({ code, ownerName, address }) =>
    [code, ownerName, address].some((text) =>
      String(text ?? '')
        .toLowerCase()
        .includes(search),
    ),
  )
}

function row(garden: Garden) {
  const { id, code, ownerName, ownerPhone, area, address, location, eudrStatus } = garden
  const status = eudrStatus || 'pending'
  const looks: Record<string, string> = { compliant: 'k-st ok compliant', pending: 'k-st warn pending' }
  const button = (icon: string, title: string, look: string, run: (id: string) => unknown) =>
    html`<button
      type="button"
      class="btn btn-link action-btn ${look}"
      title=${title}
      aria-label="${title} ${code}"
      data-write
      @click=${() => run(id)}
    >
      ${icon}
    </button>`
  return html`<tr>
    <td><strong>${code}</strong></td>
    <td>${ownerName}</td>
    <td>${ownerPhone}</td>
    <td class="k-num">${showNumber(area)}</td>
    <td><span class="d-block text-truncate" style="max-width:16rem" title=${address ?? ''}>${address}</span></td>
    <td>${location ? `${location.lat}, ${location.lng}` : ''}</td>
    <td><span class=${looks[status] ?? 'k-st bad'}>${getEudrStatusText(status)}</span></td>
    <td class="text-end">
      ${SxPerm.can('vuon', 'edit') ? button('✏️', 'Sửa', 'edit', openGardenModal) : nothing}
      ${SxPerm.can('vuon', 'delete') ? button('🗑️', 'Xóa', 'delete', deleteGarden) : nothing}
    </td>
  </tr>`
}

function list() {
  const compliant = gardens.filter(({ eudrStatus }) => eudrStatus === 'compliant').length
  const rows = found()
  return html`${tiles([
      { label: '🌳 Số vườn', value: gardens.length, id: 'totalGardens' },
      {
        label: 'Tổng diện tích',
        value: sum(gardens.map(({ area }) => readNumber(area) ?? 0)),
        unit: 'ha',
        id: 'totalArea',
      },
      { label: 'EUDR tuân thủ', value: compliant, id: 'eudrCompliant' },
      { label: 'EUDR chờ xác minh', value: gardens.length - compliant, id: 'eudrPending' },
    ])}
    <div class="k-bar">
      ${filterSearch('gardenSearch', 'Tìm mã vườn, chủ vườn, địa chỉ', 'Tìm mã vườn, chủ vườn, địa chỉ…')}
      <span class="k-push d-flex flex-wrap gap-2">
        ${busyButton('📥 Xuất Excel', exportGardens, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
        ${
          SxPerm.can('vuon', 'create')
            ? html`<button type="button" class="btn btn-primary" data-write @click=${() => openGardenModal()}>
                + Thêm vườn
              </button>`
            : nothing
        }
      </span>
    </div>
    ${
      catalog.problem
        ? failure(
            'Không tải được danh mục vườn.',
            known() ? 'Đang hiện bản lưu trên máy.' : 'Kiểm tra mạng rồi thử lại.',
            loadGardens,
          )
        : nothing
    }
    <div class="card">
      ${
        known() || catalog.problem
          ? html`<div class="k-scroll">
              <table class="table table-hover k-table">
                <thead>
                  <tr>
                    <th>Mã Vườn</th>
                    <th>Chủ Vườn</th>
                    <th>Điện Thoại</th>
                    <th class="k-num">Diện Tích (ha)</th>
                    <th>Địa Chỉ</th>
                    <th>Vị Trí</th>
                    <th>EUDR</th>
                    <th class="text-end">Thao Tác</th>
                  </tr>
                </thead>
                <tbody id="gardensTableBody">
                  ${
                    rows.length
                      ? repeat(rows, ({ id }) => id, row)
                      : html`<tr>
                          <td colspan="8" class="text-center text-secondary">Chưa có dữ liệu vườn cây</td>
                        </tr>`
                  }
                </tbody>
              </table>
            </div>`
          : skeleton()
      }
    </div>`
}

const button = (key: typeof half, label: string) =>
  html`<button
    type="button"
    class=${key === half ? 'nav-link active' : 'nav-link'}
    aria-current=${key === half ? 'page' : nothing}
    @click=${() => choose(key)}
  >
    ${label}
  </button>`

export const view = () =>
  html`<nav class="k-tabs nav nav-pills" aria-label="Vườn cây">
      ${button('list', '🌳 Vườn ngoài')} ${button('map', '🗺️ Bản đồ lô công ty')}
    </nav>
    ${
      half === 'list'
        ? html`<section class="d-grid gap-3">${list()}</section>`
        : html`<section class="d-grid gap-3">${mapView()}</section>`
    }`

export async function open() {
  if (half === 'map') void initGardenMap()
  await loadGardens()
}

export const TabGardens = {
  loadGardens,
  searchGardens: redraw,
  openGardenModal,
  editGarden: openGardenModal,
  closeGardenModal,
  saveGarden: saveGardenForm,
  deleteGarden,
  exportGardens,
  initGardenMap,
  toggleMapLayer,
  loadMapPlots,
  filterMapBySquad,
}

publish({ TabGardens })
