// The menu's "Lịch sử": favourites and the latest destinations, each one press from its routes.
import { html, nothing } from 'lit-html'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { empty, redraw } from '#components/screens'
import { startNavigation } from '#danduong/guide'
import { page } from '#danduong/page'
import { toLngLat, putPin } from '#danduong/search/destination'
import { formatTimeAgo } from '#danduong/search/words'
import { showToast } from '#danduong/toast'
import { formatDistance } from '#danduong/turns/words'
import {
  favourites,
  forgetTrips,
  isFavourite,
  isGoneFromMap,
  placeKey,
  latestPlaces,
  lotOfPlace,
  type Place,
  placeOf,
  toggleFavourite,
  trips,
} from './log'

/**
 * Counts different destinations, not trips: the cut comes after `latestPlaces` has dropped the
 * repeats.
 */
const MAX_PLACES = 30

/**
 * Looks the kept place up on today's map first, so that the pin and the route use its present
 * position and outline if it is still there. A place that is gone is driven to at its kept
 * coordinates, after a warning.
 */
export function goToPlace(place: Place) {
  const lot = (page.selectedLot = lotOfPlace(place))
  // `_navTarget` is already longitude first, while `center` is latitude first and has to be turned
  // round.
  putPin(lot._navTarget ?? toLngLat(lot.center), place.kind === 'truso' ? '#14532d' : '#EA4335')
  // For a lot this stays false while the map has not loaded, so a missing map does not pass for a
  // missing lot.
  if (isGoneFromMap(place)) {
    const why = place.kind ? 'đã đóng hoặc dời đi' : 'đã thanh lý hoặc đổi mã'
    showToast(`${place.name} không còn trên bản đồ: có thể ${why}. Hỏi lại trước khi đi.`, 6000)
  }
  void startNavigation()
}

/**
 * One entry with two buttons: the star keeps the dialog open and redraws it, the name closes it
 * and starts guidance. `about` is the small second line, the farm or the facts of the last trip.
 */
const row = (dialog: Dialog, place: Place, about: unknown) => {
  // Read from the device at each drawing, which is why the click above needs no more than `redraw`
  // to turn the star.
  const starred = isFavourite(place)
  return html`<li class="dd-place">
    <button
      type="button"
      class="btn btn-link"
      aria-pressed=${starred}
      aria-label=${starred ? `Bỏ ${place.name} khỏi yêu thích` : `Thêm ${place.name} vào yêu thích`}
      @click=${() => {
        toggleFavourite(place)
        redraw()
      }}
    >
      ${starred ? '★' : '☆'}
    </button>
    <button
      type="button"
      class="dd-hit"
      @click=${() => {
        dialog.close()
        goToPlace(place)
      }}
    >
      <b>${place.name}</b><small>${about}</small>
    </button>
  </li>`
}

export const openHistory = () =>
  openDialog({
    title: '🕘 Lịch sử',
    leaveOutside: true,
    guard: false,
    body(dialog) {
      // Read anew each time the body is drawn, so a changed star or a cleared history shows
      // without reopening.
      const [stars, driven, chosen] = [favourites(), latestPlaces(trips()).slice(0, MAX_PLACES), page.selectedLot]
      // Compared by `placeKey`, since the selected lot and a kept place are different objects. The
      // chosen place gets its own section only if it is in neither list; a favourite driven to
      // lately does appear in both.
      const known =
        chosen && [...stars, ...driven.map(({ place }) => place)].some((one) => placeKey(one) === placeKey(chosen))
      if (!stars.length && !driven.length && !chosen)
        return empty('Chưa có chuyến nào.', 'Nơi bạn đến sẽ nằm ở đây. Bấm ☆ để giữ nơi hay đi.', '🕘')
      return html`${
        chosen && !known
          ? html`<h3 class="h6">Đang chọn</h3>
              <ul class="dd-places">
                ${row(dialog, placeOf(chosen), chosen.farm)}
              </ul>`
          : nothing
      }
      ${
        stars.length
          ? html`<h3 class="h6">Yêu thích</h3>
              <ul class="dd-places">
                ${stars.map((place) => row(dialog, place, place.farm))}
              </ul>`
          : nothing
      }
      ${
        driven.length
          ? html`<h3 class="h6">Gần đây</h3>
              <ul class="dd-places">
                ${driven.map(({ place, at, metres, arrived }) =>
                  row(
                    dialog,
                    place,
                    `${formatTimeAgo(at)} · ${formatDistance(metres)}${arrived ? '' : ' · dừng giữa đường'}`,
                  ),
                )}
              </ul>`
          : nothing
      }`
    },
    // Offered only while there are trips. `forgetTrips` removes their list alone, so favourites,
    // kept under another key, survive.
    buttons: () =>
      trips().length
        ? html`<button
            type="button"
            class="btn btn-outline-danger"
            @click=${async () => {
              const sure = await ask({
                title: 'Xóa lịch sử các chuyến đi?',
                text: 'Thống kê cũng bắt đầu lại. Nơi yêu thích vẫn còn.',
                yes: 'Xóa lịch sử',
                no: 'Giữ lại',
                danger: true,
              })
              if (sure) forgetTrips()
              redraw()
            }}
          >
            Xóa lịch sử
          </button>`
        : nothing,
  })
