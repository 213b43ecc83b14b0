// Asks the person before the camera to blink, smile and turn, so that a photo does not pass for him.
import { html } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { drawNow, redraw } from '#components/screens'
import { playVideo } from '#diemdanh/camera/camera'
import { atRest, checkBlinkChallenge, checkSmileChallenge, checkTurnLeftChallenge } from './core/liveness'
import { type Face, faceEngine } from './engine'
import { faceModelsReady } from './models'

export const LIVENESS_CHALLENGES = [
  { type: 'blink', instruction: 'Chớp mắt 2 lần', icon: '😉' },
  { type: 'smile', instruction: 'Hãy mỉm cười', icon: '😊' },
  { type: 'turnLeft', instruction: 'Quay đầu sang trái', icon: '👈' },
] as const

const INTERVAL_MS = 300
const TIMEOUT_MS = 10_000
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** One check; a cancelled one is no longer `current` and goes no further. */
interface Check {
  step: number
  passed: number
  instruction: string
  icon: string
  progress: number
  stream?: MediaStream
  dialog?: Dialog
}
let current: Check | undefined

const marks = {
  plain: 'badge text-bg-light fs-5',
  now: 'badge text-bg-primary fs-4',
  done: 'badge text-bg-success fs-5',
}

const view = (check: Check) =>
  html`<div class="text-center">
    <div class="display-5" id="livenessIcon" aria-hidden="true">${check.icon}</div>
    <p id="livenessInstruction" class="h5" role="status">${check.instruction}</p>
    <div class="k-cam">
      <video id="livenessVideo" muted playsinline style="transform:scaleX(-1)" @loadedmetadata=${playVideo}></video>
      <canvas
        id="livenessCanvas"
        style="position:absolute;inset:0;width:100%;height:100%;object-fit:cover;transform:scaleX(-1);pointer-events:none"
      ></canvas>
    </div>
    <div class="d-flex justify-content-center align-items-center gap-3 my-2">
      ${LIVENESS_CHALLENGES.map((_, at) => {
        const look = at < check.passed ? marks.done : at === check.step ? marks.now : marks.plain
        return html`<span id="livenessStep${at + 1}" class=${look}>${at < check.passed ? '✓' : at + 1}</span>`
      })}
    </div>
    <div class="progress">
      <div id="livenessProgressBar" class="progress-bar" style="width:${check.progress}%"></div>
    </div>
    <b id="livenessProgressText">${Math.round(check.progress)}%</b>
  </div>`

function say(check: Check, instruction: string, icon: string, progress: number) {
  Object.assign(check, { instruction, icon, progress })
  redraw()
}

export function cancelLivenessCheck() {
  const check = current
  current = undefined
  for (const track of check?.stream?.getTracks() ?? []) track.stop()
  check?.dialog?.close()
}

/** Tells `callback` whether all was done in time; nothing when the person leaves or the camera does not start. */
export async function startLivenessCheck(callback: (passed: boolean) => unknown) {
  cancelLivenessCheck()
  const check: Check = { step: -1, passed: 0, instruction: '', icon: '', progress: 0 }
  current = check
  const left = () => current !== check
  say(check, 'Đang khởi động camera...', '🛡️', 0)
  check.dialog = openDialog({
    id: 'livenessModal',
    title: 'Xác thực khuôn mặt thật',
    cancel: '',
    buttons: () => button('❌ Hủy bỏ', cancelLivenessCheck, { id: 'livenessCancelBtn' }),
    guard: false,
    body: () => view(check),
    closed: () => left() || cancelLivenessCheck(),
  })
  drawNow()
  try {
    const size = { width: { ideal: 640 }, height: { ideal: 480 } }
    const stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'user', ...size } })
    check.stream = stream
    if (left()) return stream.getTracks().forEach((track) => track.stop())
    document.querySelector<HTMLVideoElement>('#livenessVideo')!.srcObject = stream
    say(check, 'Đang đợi AI models...', '⏳', 0)
    if (!(await faceModelsReady())) throw new Error('Không thể tải AI models')
    await pause(1000)
  } catch (error) {
    if (left()) return
    cancelLivenessCheck()
    return showAlert(`Không thể khởi động liveness check: ${reasonOf(error)}`)
  }
  for (const [at, { type, instruction, icon }] of LIVENESS_CHALLENGES.entries()) {
    if (left()) return
    check.step = at
    say(check, instruction, icon, (at / LIVENESS_CHALLENGES.length) * 100)
    const done = await challenge(type, left)
    if (left()) return
    if (!done) {
      say(check, '⏱️ Hết thời gian! Thử lại...', '❌', 0)
      await pause(2000)
      return end(check, false, callback)
    }
    check.passed = at + 1
    redraw()
    await pause(500)
  }
  await end(check, true, callback)
}

async function end(check: Check, passed: boolean, callback: (passed: boolean) => unknown) {
  if (current !== check) return
  if (passed) say(check, '✅ Xác thực thành công!', '✅', 100)
  else say(check, '❌ Xác thực thất bại', '❌', 0)
  await pause(passed ? 1500 : 2000)
  if (current !== check) return
  cancelLivenessCheck()
  callback(passed)
}

/** Looks again and again until it is done or the time is over. */
async function challenge(type: (typeof LIVENESS_CHALLENGES)[number]['type'], left: () => boolean) {
  const signs = atRest()
  const tests = {
    blink: ({ points }: Face) => checkBlinkChallenge(points, signs),
    smile: ({ happy }: Face) => checkSmileChallenge(happy),
    turnLeft: ({ points }: Face) => checkTurnLeftChallenge(points, signs),
  }
  const start = Date.now()
  while (!left() && Date.now() - start <= TIMEOUT_MS) {
    const next = pause(INTERVAL_MS)
    try {
      const video = document.querySelector<HTMLVideoElement>('#livenessVideo')
      const [face] = video?.videoWidth ? await (await faceEngine()).look(video, { expressions: true }) : []
      if (face && video && !left()) {
        outline(video, face.box)
        if (tests[type](face)) return true
      }
    } catch (error) {
      console.warn('[liveness]', error)
    }
    await next
  }
  return false
}

function outline({ videoWidth, videoHeight }: HTMLVideoElement, { x, y, width, height }: DOMRectInit) {
  const canvas = document.querySelector<HTMLCanvasElement>('#livenessCanvas')
  if (!canvas) return
  Object.assign(canvas, { width: videoWidth, height: videoHeight }) // also clears it
  const pen = canvas.getContext('2d')!
  Object.assign(pen, { strokeStyle: '#4ade80', lineWidth: 3 })
  pen.strokeRect(x!, y!, width!, height!)
}
