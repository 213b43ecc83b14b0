// The camera of the daily roll: it shows its picture only. Nobody is recognised, and nothing is recorded.
import { ErrorHandler } from '#legacy/data/error-handler'
import { UI } from '#legacy/kit/ui'

let stream: MediaStream | null = null

export function stopCamera() {
  for (const track of stream?.getTracks() ?? []) track.stop()
  stream = null
}

export async function openFaceIdCamera() {
  let open = true
  const close = () => {
    open = false
    stopCamera()
  }
  const modal = UI.createModal({
    id: 'faceIdModal',
    title: 'Điểm danh Face ID',
    size: 'md',
    content: `<div class="text-center"><video id="faceIdVideo" playsinline muted style="width:100%;max-width:400px"></video>
      <p id="faceIdStatus" class="mt-2 mb-0" role="status">Đang khởi tạo camera...</p></div>`,
    onClose: close,
  })
  const status = modal.querySelector<HTMLElement>('#faceIdStatus')!
  try {
    const video = { facingMode: 'user', width: 640, height: 480 }
    const started = await navigator.mediaDevices.getUserMedia({ video })
    stopCamera()
    stream = started
    if (!open || !modal.isConnected) return stopCamera() // signing out takes the dialog away
    const picture = modal.querySelector<HTMLVideoElement>('#faceIdVideo')!
    picture.srcObject = started
    picture.play().catch(console.warn) // with `autoplay` it would stand still while it is scrolled away
    status.textContent = 'Đưa khuôn mặt vào khung hình để điểm danh'
    setTimeout(() => {
      // Nobody must go away believing that he is checked in.
      status.textContent = 'Trang này không nhận diện khuôn mặt: hãy bấm "Điểm danh" ở danh sách'
    }, 2000)
  } catch (error) {
    status.textContent = 'Không thể truy cập camera'
    ErrorHandler.handle(error, 'Attendance.openFaceIdCamera', { customMessage: 'Không thể truy cập camera' })
  }
}
