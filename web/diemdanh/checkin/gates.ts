// What keeps a guard from checking people in.
import { showToast } from '#components/toast'
import { showGpsDenialPopup } from '#diemdanh/guard/denial'
import { guard } from '#diemdanh/guard/state'
import { isSecurityGuard } from '#diemdanh/page'

/** True after saying so: a guard whose location is refused checks nobody in. */
export function isGuardBlocked() {
  if (!isSecurityGuard() || !guard.securityGpsDenied) return false
  showToast('🚫 Bảo vệ phải bật GPS để điểm danh!', 'error')
  showGpsDenialPopup()
  return true
}
