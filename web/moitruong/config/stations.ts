// Names of the stations, and where they stand on the map.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { typedNumber } from '#components/fields/number-field'
import { showToast } from '#components/toast'
import type { StationSettings } from '#records/environment'
import { readNumber } from '#utils/numbers'
import { stations } from '#moitruong/constants'
import { loadDashboard } from '#moitruong/dashboard/dashboard'
import { page, stCoord, stName } from '#moitruong/page'
import { card, field, mayEdit, settingForm, type Typed, write } from './setting-form'
import { writeAudit } from './log'
import { takeStations } from './store'

/**
 * The built-in stations stand in just while page.STATIONS is empty; once it has one station, its
 * tags alone count.
 */
export const knownTags = () => (page.STATIONS.length ? page.STATIONS.map(({ tag }) => tag) : Object.keys(stations))

/**
 * Three fields a station, named `<tag> name`, `<tag> lat` and `<tag> lng`. `shown` is the stored
 * names and coordinates, against which the save finds what was changed; `typed` is what stName and
 * stCoord give for each tag. A station without coordinates yields an empty pair here instead of
 * failing.
 */
const form = settingForm<StationSettings>('stations', () => {
  const typed: Typed = {}
  for (const tag of knownTags()) {
    const [lat, lng] = stCoord(tag) ?? []
    Object.assign(typed, {
      [`${tag} name`]: stName(tag),
      [`${tag} lat`]: typedNumber(lat),
      [`${tag} lng`]: typedNumber(lng),
    })
  }
  return { shown: { names: page.stationNames, coords: page.stationCoords }, typed }
})

/**
 * A rough box with its edges left out. It catches a swapped pair: 11.2 and 106.8 pass, 106.8 and
 * 11.2 do not. A missing number passes, because a station may stand without a place.
 */
const isInVietnam = (lat: number | null, lng: number | null) =>
  lat === null || lng === null || (lat > 8 && lat < 24 && lng > 102 && lng < 110)

export async function saveStations() {
  if (!mayEdit()) return
  const { typed } = form
  const sent = { names: {} as Record<string, string>, coords: {} as Record<string, [number, number]> }
  for (const tag of knownTags()) {
    const name = typed[`${tag} name`]?.trim()
    const [lat, lng] = [readNumber(typed[`${tag} lat`]), readNumber(typed[`${tag} lng`])]
    // readNumber gives null for text that is no number, and isInVietnam lets null pass. So text
    // that is there but cannot be read must be caught apart from a blank field.
    const unread = ['lat', 'lng'].some(
      (one) => typed[`${tag} ${one}`]?.trim() && readNumber(typed[`${tag} ${one}`]) === null,
    )
    // The first wrong station ends the whole save; nothing has been sent by then, and the typed
    // text stays in the fields.
    if (unread || !isInVietnam(lat, lng)) return showToast(`Toạ độ của ${name || tag} không nằm ở Việt Nam`, 'error')
    // A blank name is left out of `sent` rather than stored as an empty one.
    if (name) sent.names[tag] = name
    // Coordinates go in as a pair or not at all.
    if (lat !== null && lng !== null) sent.coords[tag] = [lat, lng]
  }
  if (!(await form.save(sent, takeStations))) return
  // Comes after the save, when takeStations has already put the stored result on the page.
  await writeAudit('Sửa trạm (tên/toạ độ)', knownTags().map(stName).join(', '))
  showToast('Đã lưu trạm', 'success')
  await loadDashboard()
}

export function stationsCard() {
  const body = html`<div class="k-scroll">
    <table class="table k-table k-edit k-stack k-fields">
      <thead>
        <tr>
          <th>Mã trạm</th>
          <th>Tên hiển thị</th>
          <th class="k-num">Vĩ độ (lat)</th>
          <th class="k-num">Kinh độ (lng)</th>
        </tr>
      </thead>
      <tbody>
        ${repeat(
          knownTags(),
          (tag) => tag,
          (tag) =>
            html`<tr>
              <td>${tag}</td>
              <td class="k-whole">
                <input
                  class="form-control form-control-sm"
                  style="min-width:12rem"
                  aria-label="Tên hiển thị của ${tag}"
                  .value=${live(form.typed[`${tag} name`] ?? '')}
                  @input=${write(form, `${tag} name`)}
                />
              </td>
              <td data-label="Vĩ độ">${field(form, `${tag} lat`, `Vĩ độ của ${tag}`)}</td>
              <td data-label="Kinh độ">${field(form, `${tag} lng`, `Kinh độ của ${tag}`)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
  return card('Trạm quan trắc', body, busyButton('💾 Lưu trạm', saveStations))
}
