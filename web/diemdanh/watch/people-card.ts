// The people with their positions: four figures, and a list that can be filtered and searched.
import { html, nothing } from 'lit-html'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { longList } from '#components/tables/unroll'
import { formatDistance } from '#diemdanh/page'
import { getTimeAgo } from '#diemdanh/place/lots'
import { publish } from '#utils/modules'
import { compareText, matchesQuery } from '#utils/text'
import { showEmployeeGpsDetail } from './detail'
import { colourOf } from './markers'
import { refreshGpsLocations } from './map-card'
import { positionsLoad } from './people'
import { employeeLocations, type Tracked } from './state'

const filters = {
  all: ['Tất cả', () => true],
  inZone: ['Trong KV', ({ isOffline, zoneStatus }: Tracked) => !isOffline && !!zoneStatus?.inZone],
  outZone: ['Ngoài KV', ({ isOffline, zoneStatus }: Tracked) => !isOffline && !!zoneStatus && !zoneStatus.inZone],
  offline: ['Offline', ({ isOffline }: Tracked) => isOffline],
} as const
type Filter = keyof typeof filters
let filter: Filter = 'all'

function filterGpsEmployees(wanted: Filter) {
  filter = wanted
  redraw()
}

/** Nothing before the first answer: that is no 0. */
const count = (key: Filter, but?: Filter) => {
  const of = (one: Filter) => employeeLocations.filter(filters[one][1]).length
  return positionsLoad.done ? of(key) - (but ? of(but) : 0) : null
}

export const statsView = () =>
  tiles(
    [
      { label: 'Đang online', id: 'gpsActiveCount', value: count('all', 'offline') },
      { label: 'Trong khu vực', id: 'gpsInZoneCount', value: count('inZone') },
      { label: 'Ngoài khu vực', id: 'gpsOutZoneCount', value: count('outZone'), colour: 'var(--k-warn)' },
      { label: 'Offline', id: 'gpsOfflineCount', value: count('offline'), colour: 'var(--k-idle)' },
    ],
    'Vị trí nhân viên',
  )

const stateOf = ({ guardSignal, isOffline, isGpsDenied, zoneStatus }: Tracked) => {
  if (guardSignal) return guardSignal.label
  if (isGpsDenied) return 'Từ chối GPS'
  if (isOffline) return 'Offline'
  return zoneStatus?.inZone ? 'Trong khu vực' : 'Ngoài khu vực'
}

const row = (entry: Tracked) => {
  const { name, departmentName, location, nearestLot, isSecurity, distance } = entry
  const lot = nearestLot && `📍 ${nearestLot.name}${distance ? ` (${formatDistance(distance)})` : ''}`
  return html`<button
    type="button"
    class="list-group-item list-group-item-action d-flex gap-2 text-start text-body"
    @click=${() => showEmployeeGpsDetail(entry.id)}
  >
    <span class="dd-key round mt-1 flex-shrink-0" style="background:${colourOf(entry)}" aria-hidden="true"></span>
    <span class="flex-fill">
      <span class="d-flex justify-content-between gap-2"
        ><strong>${isSecurity ? '🛡️ ' : ''}${name}</strong><span class="text-end">${stateOf(entry)}</span></span
      >
      <small class="text-secondary"
        >${[departmentName, lot, location ? getTimeAgo(location.timestamp) : 'chưa có vị trí'].filter(Boolean).join(' · ')}</small
      >
    </span>
  </button>`
}

function list() {
  const words = typed('gpsEmployeeSearch')
  const found = employeeLocations
    .filter((one) => filters[filter][1](one) && matchesQuery(words, one.name, one.departmentName))
    .sort((a, b) => +a.isOffline - +b.isOffline || compareText(a.name, b.name))
  if (!found.length)
    return words || filter !== 'all'
      ? empty('Không tìm thấy nhân viên', 'Đổi bộ lọc hoặc từ khóa.', '🔍')
      : empty('Chưa có vị trí nào', 'Bảo vệ hiện ở đây khi bắt đầu ca.', '📍')
  return html`<div class="list-group list-group-flush">${longList(found, 0, row, ({ id }) => id)}</div>`
}

export const peopleCard = () =>
  html`<div class="card">
    <div class="card-header">
      <h2 class="h6 mb-2">👥 Vị trí nhân viên</h2>
      <div class="btn-group btn-group-sm d-flex mb-2" role="group" aria-label="Lọc">
        ${(Object.keys(filters) as Filter[]).map(
          (key) =>
            html`<button
              type="button"
              class=${key === filter ? 'btn btn-outline-secondary px-1 active' : 'btn btn-outline-secondary px-1'}
              aria-pressed=${key === filter}
              @click=${() => filterGpsEmployees(key)}
            >
              ${filters[key][0]}
            </button>`,
        )}
      </div>
      <input
        class="form-control"
        type="search"
        id="gpsEmployeeSearch"
        placeholder="Tìm nhân viên..."
        aria-label="Tìm nhân viên"
        @input=${redraw}
      />
    </div>
    <div id="gpsEmployeeList" class="dd-people">
      ${
        positionsLoad.state === 'failed'
          ? failure('Không tải được vị trí.', 'Kiểm tra mạng rồi thử lại.', refreshGpsLocations)
          : nothing
      }
      ${positionsLoad.done ? list() : positionsLoad.state === 'loading' ? skeleton('Đang tải dữ liệu vị trí...') : nothing}
    </div>
  </div>`

publish({ filterGpsEmployees, searchGpsEmployee: redraw, renderGpsEmployeeList: redraw, updateGpsStats: redraw })
