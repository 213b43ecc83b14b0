// An outdated page could damage records: the administration may name the oldest build that may still work.
import { html, render } from 'lit-html'
import { VERSION_GATE } from '#records/laboratory'
import { publish } from '#utils/modules'
import { readTogether } from './setting'

/** The time of the build, as text; builds sort by it. Empty while developing, when every page is the newest. */
const APP_VERSION = () => document.querySelector<HTMLMetaElement>('meta[name=app-build]')?.content ?? ''

/** Locks the page and fails when it is too old; a gate that cannot be read locks nothing. */
export async function refuseOldVersion() {
  let oldest: string
  try {
    oldest = String((await readTogether(VERSION_GATE))?.minVersion ?? '')
  } catch (error) {
    return console.warn('[VersionGate] Check failed (non-fatal):', error)
  }
  const own = APP_VERSION()
  if (!own || own >= oldest) return
  lock(own, oldest)
  throw new Error('VERSION_GATE_BLOCKED')
}

function lock(own: string, oldest: string) {
  document.body.replaceChildren()
  document.body.className = 'bg-warning-subtle'
  render(
    html`<main class="k-state" style="min-height:100vh;align-content:center">
      <span class="k-icon" aria-hidden="true">⚠️</span>
      <h1 class="h3">App phiên bản cũ</h1>
      <p class="m-0">
        Phiên bản hiện tại: <strong>${own}</strong><br />
        Yêu cầu tối thiểu: <strong>${oldest}</strong>
      </p>
      <p>Để tránh corrupt dữ liệu, app đã bị khóa. Vui lòng tải lại.</p>
      <button type="button" class="btn btn-primary" @click=${() => location.reload()}>🔄 Tải lại ngay</button>
    </main>`,
    document.body,
  )
}

publish({ _enforceAppVersion: refuseOldVersion })
