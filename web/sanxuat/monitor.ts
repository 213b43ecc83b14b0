// Who only watches the factory changes nothing there: every write of the page is refused, whichever module begins it, and
// the controls that would begin one are hidden. A control that writes carries `data-write`, or names its operation in
// `data-action`.
import { addHook } from '#utils/db'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { isOwnWord } from '#utils/account/read-only-guard'
import type {} from './perm'
import { SxPerm } from '#sanxuat/perm'

const REFUSAL = '🔒 Chế độ Giám sát: bạn chỉ được XEM, KHÔNG được sửa dữ liệu Sản Xuất.'
const BANNER = '👁️ Chế độ GIÁM SÁT — bạn chỉ được XEM app Sản Xuất. Cần quyền sửa? Liên hệ quản trị (🔐 Phân Quyền).'

/** Operations that change something, as controls name them. */
const operations = `
  EudrBlending.openModal EudrBlending.remove EudrBlending.markProcessing EudrBlending.markDone removeOrphan removeFill
  deleteManualVehicle openLineRecordModal createLineRecord deleteLineRecord editLineRecordAtStage advanceLineRecord
  revertLineRecord chotLo _dongNgan _moLaiNgan _xoaDotNgan _mtNewDot _mtAddTrolley _mtDelDot saveDailyShiftSchedule
  saveMuTapGiaCongSay saveSayInlineAll saveTaohatInlineAll saveCanmuInline saveLineRecord _syPopulateB5 _syRePopulateB5
  _syAutoAll _syCalcExit _syAddTempRow _syOpenCrossPicker
`
const hidden = [
  '[data-write]',
  '.action-btn.edit',
  '.action-btn.delete',
  '.dc-col-add',
  '#btnCreateBatchFromStep',
  '#blendingAddBtn',
  ...operations
    .trim()
    .split(/\s+/)
    .flatMap((name) => [`[data-action*="${name}"]`, `[onclick*="${name}"]`]),
]

let installed = false

/** Until the person is given something to do. */
export function refuseWrites() {
  publish({ __SX_RO__: true, __RO_ACTIVE__: true })
  if (installed) return
  installed = true
  addHook(
    {
      around(call, next) {
        if (!modules.__SX_RO__ || call.kind !== 'save' || isOwnWord(call)) return next()
        notify(REFUSAL, 'error')
        // The code lets whoever reports the failure say it in words.
        return Promise.reject(Object.assign(new Error('sanxuat-readonly'), { code: 'permission-denied' }))
      },
    },
    true, // the general guard would refuse with words of its own
  )
}

function hideControls() {
  document.body.classList.add('sx-monitor')
  if (document.getElementById('sxMonitorCss')) return
  const style = document.createElement('style')
  style.id = 'sxMonitorCss'
  style.textContent = `${hidden.map((one) => `.sx-monitor ${one}`).join()}{display:none!important}.sx-monitor{padding-bottom:4.5rem}`
  document.head.append(style)
}

/** After the rights are loaded, before anything can be changed, and whenever they have changed. */
export function showReadOnlyBanner() {
  if (!SxPerm.isMonitorOnly()) {
    document.getElementById('sxMonitorBanner')?.remove()
    if (modules.__SX_RO__) {
      publish({ __SX_RO__: false, __RO_ACTIVE__: false })
      document.body.classList.remove('sx-monitor')
    }
    if (!me.writes) hideControls() // an auditor, who has a banner of his own
    return
  }
  refuseWrites()
  hideControls()
  // Whose rights could not be read is told so, and not to ask for more of them.
  if (SxPerm.unread) return
  if (document.getElementById('sxMonitorBanner')) return
  const banner = document.createElement('div')
  banner.id = 'sxMonitorBanner'
  banner.className = 'k-readonly'
  banner.setAttribute('role', 'status')
  banner.style.cssText =
    'position:fixed;top:auto;left:0;bottom:0;max-width:100vw;padding:.2rem .7rem;font-size:.9375rem'
  banner.textContent = BANNER
  document.body.append(banner)
}

publish({ _enforceSanxuatReadonly: refuseWrites, _showMonitorBanner: showReadOnlyBanner })
declare module '#utils/modules' {
  interface Modules {
    /** The factory page is open for reading only. */
    __SX_RO__: boolean
  }
}
