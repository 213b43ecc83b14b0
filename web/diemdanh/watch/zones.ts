// Work zones: the lots of the viewer's farm, and places that somebody who watches over others has added.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { elementOf } from '#components/pictures/map'
import { ask, openDialog } from '#components/dialog'
import { empty, redraw, skeleton, typed } from '#components/screens'
import { starred } from '#components/fields/starred'
import { showToast } from '#components/toast'
import { isAuditor, isManager, myRecord } from '#diemdanh/page'
import { gardenLots } from '#diemdanh/place/lots'
import { type AddedZone, WORK_ZONES, WORK_ZONES_FIELDS } from '#records/guards'
import { faultsOf } from '#utils/documents/declared'
import { answered, addDoc, collection, db, deleteDoc, doc, getDocs, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { readAmount, readNumber, showNumber } from '#utils/numbers'
import { MOST_ZONES } from './constants'
import { fixAt } from './core/entries'
import { lotZones, type WorkZone } from './core/zones'
import { gps, scrollToMap } from './map-state'
import { employeeLocations, judgePlace, ownPlace, viewer, workZones } from './state'

const BLUE = '#3b82f6'
/**
 * By zone id, so that a circle can be found again for its popup and all can be taken off the map
 * together.
 */
const workZoneCircles = new Map<string, Leaflet.Circle>()
let shown = false

async function addedZones(): Promise<WorkZone[]> {
  const { docs } = answered(await getDocs(collection(db, WORK_ZONES)))
  return docs.flatMap((one): WorkZone[] => {
    const zone = one.data() as AddedZone
    const [place, radius] = [fixAt(zone, null), Number(zone.radius)]
    // A zone without a usable position, or whose radius is 0 or no number, is left out: it could
    // neither be drawn nor judged.
    if (!place || !radius) return []
    const { latitude, longitude } = place
    // `type` decides how the list words the row and whether it offers deletion. Farm and area stay
    // blank, as the row shows them for lots alone.
    return [{ id: one.id, name: zone.name, latitude, longitude, radius, nongTruong: '', area: 0, type: 'added' }]
  })
}

/**
 * Kept apart from workZones for two reasons: it outlasts a failed read, and its length tells
 * `listed` how many entries at the front are added ones.
 */
let added: WorkZone[] = []
let isRead = false
export async function loadWorkZones() {
  try {
    // Assigned only once the whole read has succeeded, so a failure leaves the former list
    // complete.
    added = await addedZones()
  } catch (error) {
    console.error('[zones]', error) // those of before go on counting
  }
  // Refilled in place, because other modules hold this very array. Added zones must come first:
  // `listed` cuts from the end, so only lots can fall out of sight.
  workZones.splice(0, Infinity, ...added, ...lotZones(gardenLots(), viewer()))
  // Also set after a failed read; otherwise an empty list would show its loading state for good.
  isRead = true
  // The zone status of each person was worked out from the former zones, so it is judged again
  // before anything is drawn.
  for (const entry of employeeLocations) judgePlace(entry)
  drawWorkZonesOnMap()
  redraw()
}

/** All zones count; lists and maps of thousands would not be drawn in time. */
const listed = () => workZones.slice(0, added.length + MOST_ZONES)

/**
 * Needs a map that is already there; both callers return early without one.
 */
function circleOf({ id, name, latitude, longitude, radius }: WorkZone) {
  const look = { radius, color: BLUE, fillColor: BLUE, fillOpacity: 0.1, weight: 2 }
  // The popup gets an element instead of a string, since Leaflet would read a string as HTML while
  // lit-html puts the name in as text.
  const circle = gps.L!.circle([latitude, longitude], look).bindPopup(
    elementOf(
      html`<strong>${name}</strong>
        <div>Bán kính: ${radius}m</div>`,
    ),
  )
  workZoneCircles.set(id, circle.addTo(gps.map!))
  return circle
}

function drawWorkZonesOnMap() {
  // Without a map there is nothing to draw on yet. The zones still count for judging.
  if (!gps.L || !gps.map) return
  // Also removes circles that focusZoneOnMap drew for a single zone while the button was off.
  for (const circle of workZoneCircles.values()) circle.remove()
  workZoneCircles.clear()
  if (shown) listed().forEach(circleOf)
  gps.lots?.group.bringToFront() // the lots go on answering
}

function focusZoneOnMap(id: string) {
  const zone = workZones.find((one) => one.id === id)
  const { map, lots } = gps
  if (!zone || !map) return
  scrollToMap()
  // Finds the drawn lot by the identity of its feature. An added zone has no lot and so goes on to
  // the circle below.
  const path = lots && [...lots.paths].find(([lot]) => lot.feature === zone.lot?.feature)?.[1]
  // The circle may be absent because the button is off. It is then drawn for this zone alone and
  // stays until the circles are next redrawn.
  if (!path) {
    map.setView([zone.latitude, zone.longitude], 16)
    ;(workZoneCircles.get(id) ?? circleOf(zone)).openPopup()
    return
  }
  lots.restyle() // the one of before
  map.fitBounds(path.getBounds(), { padding: [50, 50], maxZoom: 17 })
  path.setStyle({ fillColor: '#fbbf24', fillOpacity: 0.8, weight: 4 }).openPopup()
  // The highlight ends by itself after a second and a half; the popup is left open.
  setTimeout(() => path.setStyle({ fillColor: BLUE, fillOpacity: 0.6, weight: 3 }), 1500)
}

// ---- places of one's own

function getCurrentLocationForZone() {
  // Without a position the fields keep what was typed.
  const place = ownPlace()
  if (!place) return showToast('Không thể lấy vị trí. Hãy đảm bảo GPS đang hoạt động.', 'warning')
  // Six decimals of a degree are about 11 centimetres: 106.6543214 is shown as 106.654321.
  for (const [id, value] of [
    ['workZoneLat', place.latitude],
    ['workZoneLng', place.longitude],
  ] as const)
    (document.getElementById(id) as HTMLInputElement).value = value.toFixed(6)
  showToast('Đã lấy vị trí hiện tại', 'success')
}

/** False keeps the dialog open. */
async function saveWorkZone() {
  const [latitude, longitude] = ['workZoneLat', 'workZoneLng'].map((id) => readNumber(typed(id)))
  const radius = readAmount(typed('workZoneRadius'))
  const name = typed('workZoneName')
  // A 0 counts as not filled in, just like an empty field. A radius of 0 would be dropped by
  // addedZones anyway.
  if (!name || !latitude || !longitude || !radius) {
    showToast('Vui lòng điền đầy đủ thông tin', 'warning')
    return false
  }
  // Whole metres are stored, so 120.7 becomes 120. The check that follows sees the number after
  // cutting, the same one that is saved.
  const zone = { name, latitude, longitude, radius: Math.trunc(radius) }
  const [fault] = faultsOf(WORK_ZONES_FIELDS, zone)
  if (fault) {
    showToast(fault.text, 'warning')
    return false
  }
  // When saving fails, the result is false, so the dialog stays with everything that was typed.
  try {
    await addDoc(collection(db, WORK_ZONES), {
      ...zone,
      createdBy: myRecord()?.username || 'system',
      createdAt: serverTimestamp(),
    })
  } catch (error) {
    console.error('[zones]', error)
    showToast('Lỗi khi lưu khu vực', 'error')
    return false
  }
  showToast('Đã thêm khu vực làm việc', 'success')
  // Reading again brings the new zone into list, map and people's status in one go. A failed read
  // is caught in there, and the dialog still closes since the zone is saved.
  await loadWorkZones()
  return true
}

/**
 * Id, label, hint and starting value. The ids are those by which saveWorkZone and
 * getCurrentLocationForZone find the fields, so they must change together.
 */
const fields = [
  ['workZoneName', 'Tên khu vực *', 'VD: Văn phòng chính, Lô cao su A1...', ''],
  ['workZoneLat', 'Vĩ độ (Latitude) *', 'VD: 11.123456', ''],
  ['workZoneLng', 'Kinh độ (Longitude) *', 'VD: 106.654321', ''],
  ['workZoneRadius', 'Bán kính (mét) *', '', '500'],
] as const

function openAddWorkZoneModal() {
  openDialog({
    id: 'addWorkZoneModal',
    title: '🏢 Thêm khu vực làm việc',
    body: () =>
      html`${fields.map(
        ([id, label, hint, value]) =>
          html`<div class="mb-3">
            <label class="form-label" for=${id}>${starred(label)}</label>
            <input
              class="form-control"
              id=${id}
              placeholder=${hint}
              value=${value}
              inputmode=${id === 'workZoneName' ? 'text' : 'decimal'}
            />
          </div>`,
      )}
      ${button('📍 Lấy vị trí hiện tại', getCurrentLocationForZone)}`,
    save: { label: 'Lưu khu vực', run: saveWorkZone },
  })
}

/**
 * Asks first, and does nothing when the answer is no. After a failed deletion it returns before
 * reloading, so the zone stays in the list.
 */
async function deleteWorkZone(id: string) {
  const sure = {
    title: 'Xóa khu vực',
    text: 'Xác nhận xóa khu vực này?',
    yes: 'Xóa khu vực',
    no: 'Giữ lại',
    danger: true,
  }
  if (!(await ask(sure))) return
  try {
    await deleteDoc(doc(db, WORK_ZONES, id))
  } catch (error) {
    console.error('[zones]', error)
    return showToast('Lỗi khi xóa khu vực', 'error')
  }
  showToast('Đã xóa khu vực', 'success')
  // Loading anew, rather than taking out one entry, also removes the circle and judges again the
  // people who stood in that zone.
  await loadWorkZones()
}

// ---- the list

const row = ({ id, name, nongTruong, area, type, radius }: WorkZone) =>
  html`<div class="list-group-item d-flex align-items-center gap-2">
    <button type="button" class="dd-plain flex-fill" @click=${() => focusZoneOnMap(id)}>
      ${type === 'added' ? '🏢' : '🌿'} ${name}
      <small class="d-block text-secondary"
        >${type === 'added' ? `Bán kính ${radius}m` : [nongTruong, area && `${showNumber(area)} ha`].filter(Boolean).join(' | ')}</small
      >
    </button>
    <button
      type="button"
      class="btn btn-sm btn-outline-secondary"
      title="Xem trên bản đồ"
      aria-label="Xem ${name} trên bản đồ"
      @click=${() => focusZoneOnMap(id)}
    >
      🗺
    </button>
    ${
      type === 'added' && isManager() && !isAuditor()
        ? html`<button
            type="button"
            class="btn btn-sm btn-outline-secondary"
            title="Xóa khu vực"
            aria-label="Xóa khu vực ${name}"
            @click=${() => deleteWorkZone(id)}
          >
            🗑️
          </button>`
        : nothing
    }
  </div>`

/**
 * The list shows a part, and the line below it counts the rest: with 5 lots more than MOST_ZONES
 * it says 5, however many zones were added. An empty list means loading until the first read is
 * over, and only then that nothing was found.
 */
export function zonesCard() {
  const { departmentName } = viewer()
  return html`<div class="card">
    <div class="card-header d-flex flex-wrap align-items-center gap-2">
      <h2 class="h6 m-0 me-auto">
        🏢 Khu vực làm việc <span id="workZonesDeptName">${departmentName ? `(${departmentName})` : ''}</span>
      </h2>
      <button
        type="button"
        class=${shown ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
        aria-pressed=${shown}
        @click=${() => {
          shown = !shown
          drawWorkZonesOnMap()
          redraw()
        }}
      >
        Hiện trên bản đồ
      </button>
      ${
        isManager() && !isAuditor()
          ? button('Thêm khu vực', openAddWorkZoneModal, { look: 'btn btn-sm btn-outline-secondary' })
          : nothing
      }
    </div>
    <div id="workZonesList" class="list-group list-group-flush dd-people">
      ${
        workZones.length
          ? html`${repeat(listed(), ({ id }) => id, row)}
            ${
              workZones.length > listed().length
                ? html`<p class="list-group-item text-secondary m-0">
                    … và ${workZones.length - listed().length} lô nữa cũng tính là khu vực làm việc.
                  </p>`
                : nothing
            }`
          : !isRead
            ? skeleton('Đang tải khu vực làm việc…')
            : empty(
                departmentName ? `Không tìm thấy lô thuộc "${departmentName}"` : 'Chưa có dữ liệu GeoJSON',
                nothing,
                '🏢',
              )
      }
    </div>
  </div>`
}

publish({ loadWorkZones, drawWorkZonesOnMap, focusZoneOnMap, openAddWorkZoneModal, deleteWorkZone })
