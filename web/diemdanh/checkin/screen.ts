// The camera card of the check-in tab with all its buttons.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { redraw } from '#components/screens'
import {
  cameraView,
  cameraFacing,
  isCameraOn,
  stopAllCameras,
  switchCamera,
  toggleFlash,
} from '#diemdanh/camera/camera'
import { faceModels } from '#diemdanh/faces/models'
import { addCard, whenOpened } from '#diemdanh/page'
import { publish } from '#utils/modules'
import { captureAndRecognize } from './capture'
import { photoControls, photoMode, photoPreview, togglePhotoMode } from './photo-mode'

/** Height of the tabs at the thumb: on small telephones the button stands above them, and over the picture. */
const NAVIGATION = '6rem'
/** What the buttons below the picture take. */
const ROOM = '17.25rem'
const READY = 'Face ID sẵn sàng - Đưa khuôn mặt vào khung'
/**
 * While this is empty the card chooses its own text when it is drawn: READY once the face models
 * are ready, before that the bare request to bring the face into the frame.
 */
let hint = ''
/** Empty: what the camera is for. */
export function updateCameraHint(text: string) {
  hint = text
  // The hint is a plain variable, so the new text shows only after the card is drawn again.
  redraw()
}

/** A mode that scans by itself: the button then rests. */
export const scanning = { busy: () => false, dimmed: () => false, controls: () => nothing as unknown }

/**
 * Drawn in a 400 by 300 field, the same 4:3 as the camera box, so the oval keeps its place over
 * the picture at any size: from 118 to 282 across and from 27 to 243 down. Without
 * pointer-events:none it would catch the taps meant for what lies beneath.
 */
const guide = html`<svg
  viewBox="0 0 400 300"
  preserveAspectRatio="xMidYMid meet"
  aria-hidden="true"
  style="position:absolute;inset:0;pointer-events:none"
>
  <ellipse cx="200" cy="135" rx="82" ry="108" fill="none" stroke="#fff" stroke-width="3" stroke-dasharray="12 8" />
</svg>`

/**
 * The bar sticks above the tabs only while the camera runs; otherwise it stays in the flow of the
 * page. A scanning mode can act on the shutter in two separate ways: dimmed() makes it pale but
 * leaves it usable, busy() disables it. The switch button names the camera one would get, not the
 * present one: facing 'user' it offers "Sau".
 */
const liveControls = () =>
  html`<div
    id="liveControls"
    class="d-flex align-items-center justify-content-around py-2 my-1 bg-white"
    style=${isCameraOn('cameraVideo') ? `position:sticky;bottom:${NAVIGATION};z-index:4` : ''}
  >
    <button type="button" id="flashBtn" class="btn btn-outline-secondary" title="Đèn" @click=${() => toggleFlash()}>
      ⚡
    </button>
    <button
      type="button"
      id="captureBtn"
      class="k-shoot"
      style=${scanning.dimmed() ? 'opacity:.5' : ''}
      ?disabled=${scanning.busy()}
      @click=${captureAndRecognize}
    >
      <span class="k-icon" aria-hidden="true">📷</span>Chụp
    </button>
    ${button(`📷 ${cameraFacing.mode === 'user' ? 'Sau' : 'Trước'}`, () => switchCamera(), {
      id: 'switchCameraBtn',
      title: 'Chuyển camera',
    })}
  </div>`

// The template reads photoMode, hint and the state of the models anew at each drawing. Photo mode
// swaps the live buttons for its own, while the controls of a scanning mode follow in both cases.
addCard(
  'checkin',
  20,
  'checkinCamera',
  () =>
    html`<h2 class="h5 d-flex justify-content-between align-items-center">
        📷 Điểm danh bằng Face ID
        ${button(photoMode.on ? '🎥 Live Mode' : '📸 Photo Mode', togglePhotoMode, {
          look: photoMode.on ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary',
          id: 'photoModeBtn',
        })}
      </h2>
      <div id="cameraContainer" class="k-cam" style="aspect-ratio:4/3">
        ${cameraView(
          'cameraVideo',
          html`<canvas id="faceOverlayCanvas" class="k-cam-over"></canvas>${photoPreview()}${guide}
            <div class="k-cam-say" id="cameraHint" role="status">
              ${hint || (faceModels.ready ? READY : 'Đưa khuôn mặt vào khung')}
            </div>`,
        )}
      </div>
      <div class="k-room" style="height:${ROOM}"></div>
      ${drawLater(() => [photoMode.on ? photoControls() : liveControls(), scanning.controls()])}`,
)
// Stops the cameras on the way to these three tabs; a tab that is not named here does not stop
// them through this line.
whenOpened(['review', 'report', 'gpsTracking'], stopAllCameras)

publish({ updateCameraHint })
