// The way back to the portal: without a network it asks first, since nobody can sign in again until it is back.
import { ask } from '#components/dialog'
import { stopAllCameras } from '#diemdanh/camera/camera'
import { publish } from '#utils/modules'

async function goBack() {
  const text = `Nếu thoát khỏi trang này, bạn vẫn có thể quay lại nhưng:
• Không thể đăng nhập lại (cần mạng)
• Dữ liệu điểm danh offline sẽ được giữ lại

Bạn có muốn tiếp tục?`
  if (!navigator.onLine && !(await ask({ title: '⚠️ Bạn đang OFFLINE!', text, yes: 'Thoát', no: 'Ở lại' }))) return
  stopAllCameras()
  location.assign('/')
}

document.addEventListener('click', (event) => {
  if (!(event.target as Element).closest?.('.k-top a[href="/"]')) return
  event.preventDefault()
  void goBack()
})
publish({ goBack })
