// Gardens: those of other owners that sell latex to the factory, and the company's own lots on a map.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { partInAddress } from '#components/page/place'
import { failure, redraw, skeleton, typed } from '#components/screens'
import { hasBeenRead } from '#components/tables/server-list'
import { filterSearch } from '#components/fields/search-field'
import { tiles } from '#components/tables/tiles'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { SxPerm } from '#sanxuat/perm'
import {
  gardenList,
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

const HALVES = ['list', 'map'] as const
/**
 * The address may name the half to start with, else it is the list. While partInAddress runs, this
 * variable has no value yet, so the two callbacks can be used only after it has returned.
 */
let half: (typeof HALVES)[number] =
  partInAddress({ of: 'vuon', keys: HALVES, read: () => half, open: choose }) ?? 'list'

function choose(wanted: typeof half) {
  // Set before the redraw, which renders the box that the map opens in. The map's loading is not
  // awaited, as initGardenMap catches a failed read and shows it in the legend.
  half = wanted
  redraw()
  if (half === 'map') void initGardenMap()
}

/**
 * Tells an empty list from one that has not been read: the tiles, the skeleton and the wording of
 * the empty table depend on it.
 */
const known = () => hasBeenRead(gardenList)

function found() {
  // An empty search finds every garden, since each text includes the empty one. Case is ignored
  // but accents count: "hoa" does not find "Hòa".
  const search = typed('gardenSearch').toLowerCase()
  return gardens.filter(({ code, ownerName, address }) =>
    [code, ownerName, address].some((text) =>
      String(text ?? '')
        .toLowerCase()
        .includes(search),
    ),
  )
}

const statusLooks: Record<string, string> = { compliant: 'k-st ok compliant', pending: 'k-st warn pending' }

/**
 * The label for screen readers carries the garden's code, because the same icons recur in each
 * row. The handler gets the id alone and looks the garden up itself.
 */
const button = (icon: string, title: string, look: string, { id, code }: Garden, run: (id: string) => unknown) =>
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

const columns: PlainColumn<Garden>[] = [
  { label: 'Mã Vườn', show: ({ code }) => html`<strong>${code}</strong>` },
  { label: 'Chủ Vườn', phone: 'bare', show: ({ ownerName }) => ownerName },
  { label: 'Điện Thoại', phone: 'bare', show: ({ ownerPhone }) => ownerPhone },
  { label: 'Diện Tích (ha)', number: true, phone: 'first', show: ({ area }) => showNumber(area) },
  { label: 'Địa Chỉ', long: true, phone: 'bare', show: ({ address }) => address },
  { label: 'Vị Trí', phone: 'none', show: ({ location }) => (location ? `${location.lat}, ${location.lng}` : '') },
  {
    label: 'EUDR',
    // A garden without a status is shown as pending. A status that is neither compliant nor
    // pending takes the "bad" look.
    show({ eudrStatus }) {
      const status = eudrStatus || 'pending'
      return html`<span class=${statusLooks[status] ?? 'k-st bad'}>${getEudrStatusText(status)}</span>`
    },
  },
  {
    label: 'Thao Tác',
    end: true,
    // Rights are asked at each drawing, not when the columns are made, so a change in them shows
    // with the next redraw.
    show: (garden) => [
      SxPerm.can('vuon', 'edit') ? button('✏️', 'Sửa', 'edit', garden, openGardenModal) : nothing,
      SxPerm.offersDeletion('vuon') ? button('🗑️', 'Xóa', 'delete', garden, deleteGarden) : nothing,
    ],
  },
]
/**
 * Made once here, because list() runs at each drawing and would hand the table a new one every
 * time.
 */
const more = unroll()

function list() {
  // The figures cover all gardens, whatever the search; the table gets the found rows alone.
  // Pending is the remainder: of 10 gardens with 6 compliant, 4 are pending, including those
  // without a status.
  const compliant = gardens.filter(({ eudrStatus }) => eudrStatus === 'compliant').length
  const rows = found()
  const figures = [
    { label: '🌳 Số vườn', value: gardens.length, id: 'totalGardens' },
    {
      label: 'Tổng diện tích',
      value: sum(gardens.map(({ area }) => readNumber(area) ?? 0)),
      unit: 'ha',
      id: 'totalArea',
    },
    { label: 'EUDR tuân thủ', value: compliant, id: 'eudrCompliant' },
    { label: 'EUDR chờ xác minh', value: gardens.length - compliant, id: 'eudrPending' },
  ]
  // After a failed read the notice and the table stand together: rows read earlier stay in use,
  // and without any the table says that the list could not be read instead of that it is empty.
  // The skeleton is for the time before either outcome.
  return html`${tiles(figures, undefined, { read: known() })}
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
      gardenList.problem
        ? failure(
            'Không tải được danh mục vườn.',
            known() ? 'Đang hiện bản lưu trên máy.' : 'Kiểm tra mạng rồi thử lại.',
            loadGardens,
          )
        : nothing
    }
    <div class="card">
      ${
        known() || gardenList.problem
          ? table({
              columns,
              rows,
              more,
              rest: 'vườn',
              none: known() ? 'Chưa có dữ liệu vườn cây' : 'Chưa đọc được danh mục vườn.',
              bodyId: 'gardensTableBody',
            })
          : skeleton()
      }
    </div>`
}

const halfButton = (key: typeof half, label: string) =>
  html`<button
    type="button"
    class=${key === half ? 'nav-link active' : 'nav-link'}
    aria-current=${key === half ? 'page' : nothing}
    @click=${() => choose(key)}
  >
    ${label}
  </button>`

/**
 * One half is in the page at a time, so leaving the map removes its box, and coming back renders a
 * new one for which begin() has to open a map again.
 */
export const view = () =>
  html`<nav class="k-tabs nav nav-pills" aria-label="Vườn cây">
      ${halfButton('list', '🌳 Vườn ngoài')} ${halfButton('map', '🗺️ Bản đồ lô công ty')}
    </nav>
    ${
      half === 'list'
        ? html`<section class="d-grid gap-3">${list()}</section>`
        : html`<section class="d-grid gap-3">${mapView()}</section>`
    }`

export async function open() {
  // The address may have chosen the map without a call of choose(), so its loading starts here
  // too. It is not awaited, and the list of gardens loads beside it.
  if (half === 'map') void initGardenMap()
  await loadGardens()
}

/**
 * Searching is a plain redraw, because found() reads the search text at each drawing. Editing and
 * adding share one function, told apart by whether an id is passed.
 */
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
