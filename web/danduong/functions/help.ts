// The menu's "Chia sẻ vị trí" and "SOS Khẩn cấp": both also stand beside the map while somebody is guided.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { EMERGENCY } from '#danduong/constants'
import { toggle3D } from '#danduong/guidance/guidance'
import { page } from '#danduong/page'
import { centerOnMyLocation, ownLngLat } from '#danduong/position/marker'
import { showToast } from '#danduong/toast'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { ownCoordinates, messageLink, nearLot, whereText } from './where'

/**
 * Key under which the emergency contact's number is kept on this device.
 */
const CONTACT = 'ddNguoiThan'

/**
 * Used by both dialogs. The accuracy is read with "!", so this relies on page.currentPosition
 * being set whenever ownLngLat returns a place.
 */
const place = () =>
  ownLngLat()
    ? html`<p class="fs-5 mb-1"><b>${ownCoordinates()}</b></p>
        <p>${nearLot() || nothing} (sai số ${Math.round(page.currentPosition!.accuracy)} m)</p>`
    : html`<p class="text-danger">Chưa có vị trí — ra chỗ thoáng và bật định vị.</p>`

async function copy(text: string) {
  try {
    // The browser can refuse to write to the clipboard. The message then sends people to the
    // coordinates printed in the dialog, which can be copied by hand, and it stays longer.
    await navigator.clipboard.writeText(text)
    showToast('Đã chép vị trí — dán vào tin nhắn')
  } catch {
    showToast('Máy không cho chép — bấm giữ để chép tọa độ', 4000)
  }
}

export async function shareLocation() {
  // The dialog does not wait for the position. Until there is one, it shows the hint from place()
  // and no buttons for sending.
  if (!ownLngLat()) centerOnMyLocation()
  // A function, not a finished text: the share and copy buttons build it when pressed, from the
  // position known at that moment.
  const text = () => whereText('Vị trí của tôi')
  openDialog({
    title: '📤 Chia sẻ vị trí',
    leaveOutside: true,
    guard: false,
    // The button for other apps appears only where the browser has navigator.share. Closing the
    // system's share sheet rejects its promise, which is not an error here, so the rejection is
    // swallowed.
    body: () =>
      html`${place()}
      ${
        ownLngLat()
          ? html`<div class="d-grid gap-2">
              ${
                'share' in navigator
                  ? button('📤 Gửi qua ứng dụng…', () => navigator.share({ text: text() }).catch(() => {}), {
                      look: 'btn btn-primary',
                    })
                  : nothing
              }
              <a class="btn btn-outline-secondary" href=${messageLink('', text())}>✉️ Gửi bằng tin nhắn</a>
              ${button('📋 Chép vị trí', () => copy(text()))}
            </div>`
          : nothing
      }`,
  })
}

/**
 * The emergency numbers depend on neither a position nor a stored contact, so they come first and
 * are there from the first drawing; the first of them gets the focus.
 */
export function openSos() {
  if (!ownLngLat()) centerOnMyLocation()
  openDialog({
    id: 'sosDialog',
    title: '🆘 SOS Khẩn cấp',
    leaveOutside: true,
    guard: false,
    body() {
      // Read anew at each drawing. The field's change handler stores the trimmed number and asks
      // for a redraw, and that makes the call and message links appear or, once the field has been
      // emptied, vanish. The number is kept as typed; only the links are reduced to digits and
      // "+", so "09 12-34" is dialled as 091234.
      const contact = deviceText(CONTACT) ?? ''
      return html`<div class="d-grid gap-2 mb-3">
          ${EMERGENCY.numbers.map(
            ([number, who], i) =>
              html`<a class="btn btn-danger" href="tel:${number}" ?autofocus=${!i}>📞 ${number} · ${who}</a>`,
          )}
        </div>
        <p class="mb-1">Đọc cho người cứu hộ:</p>
        ${place()}
        <label class="form-label" for="sosContact">Người báo khi khẩn cấp (đội trưởng, người thân)</label>
        <input
          class="form-control mb-2"
          id="sosContact"
          type="tel"
          placeholder="Số điện thoại"
          .value=${contact}
          @change=${({ target }: Event) => {
            keepOnDevice(CONTACT, (target as HTMLInputElement).value.trim() || undefined)
            redraw()
          }}
        />
        ${
          contact
            ? html`<div class="dd-two">
                <a class="btn btn-outline-danger" href="tel:${contact.replace(/[^\d+]/g, '')}">📞 Gọi</a>
                <a
                  class="btn btn-outline-danger"
                  href=${messageLink(contact, whereText('KHẨN CẤP! Tôi cần giúp đỡ tại'))}
                >
                  ✉️ Nhắn vị trí
                </a>
              </div>`
            : nothing
        }`
    },
  })
}

/** The menu is out of reach while somebody drives. */
export const helpButtons = () =>
  page.isNavigating
    ? html`<button
          type="button"
          class="btn dd-round dd-view"
          title="Nhìn từ trên xuống hoặc dọc đường"
          aria-label="Nhìn từ trên xuống hoặc dọc đường"
          @click=${toggle3D}
        >
          <small>2D/3D</small>
        </button>
        <div class="dd-help">
          ${button('🆘', openSos, { look: 'btn dd-round', title: 'SOS Khẩn cấp' })}
          ${button('📤', shareLocation, { look: 'btn dd-round', title: 'Chia sẻ vị trí' })}
        </div>`
    : nothing
