// The administration of the management system: roles, signing, repairs, the log of everything, backup and restore.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { failure, redraw } from '#components/screens'
import { loadPersonnel } from '#iso/mirrors'
import { openApiConfigModal } from '#iso/operations'
import { signingSettings, subscribeApiConfig } from '#iso/signing/mirrors'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { openSystemAuditLog } from './audit-log'
import { backupIsoData, onRestoreIsoFilePicked } from './backup'
import { renderAdminDataTools } from './bulk-tools'
import { renderIsoRoleManager } from './roles'

/**
 * Gives the host name alone, without scheme, port or path. `new URL` throws on an empty or
 * relative text, and the caller then leaves the line about the server out.
 */
function hostOf(endpoint = '') {
  try {
    return new URL(endpoint).hostname
  } catch {
    return ''
  }
}

function renderAdminSignStatus() {
  // A failed reading comes first, with a way to subscribe again. After that `undefined` means that
  // the configuration has not arrived yet, while null falls through to "not configured".
  const { problem } = signingSettings
  if (problem) return failure('Không đọc được cấu hình ký số.', problem, subscribeApiConfig)
  if (modules.apiSignConfig === undefined) return 'Đang đọc cấu hình…'
  const { useProxy, endpoint } = modules.apiSignConfig ?? {}
  const host = hostOf(endpoint)
  if (!useProxy) return html`<span class="k-st warn">Chưa cấu hình</span> Tài liệu yêu cầu ký số sẽ chưa ký được.`
  return html`<span class="k-st ok">Đã kết nối</span> Ký qua máy chủ — mật khẩu dịch vụ không xuống trình duyệt.
    ${host ? html`<div class="text-secondary">Máy chủ ký: ${host}</div>` : nothing}`
}

/**
 * Kept outside the drawing functions, so the busy state survives each redraw until the restore has
 * ended.
 */
let restoring = false
async function restore(event: Event) {
  restoring = true
  redraw()
  try {
    // The flag falls in `finally`, so the field can be used again after a refusal, a cancelled
    // question or an error too.
    await onRestoreIsoFilePicked(event)
  } finally {
    restoring = false
    redraw()
  }
}

const card = (title: string, content: unknown) =>
  html`<section class="card">
    <div class="card-header"><h2 class="h6 m-0">${title}</h2></div>
    ${content}
  </section>`

const look = 'btn btn-outline-secondary'

/**
 * The label plays the button, since the file input itself is visually hidden. Its `disabled` class
 * only changes the look; the `?disabled` on the input is what stops a second file from being
 * picked during a restore.
 */
const backup = () =>
  html`${busyButton('💾 Sao lưu dữ liệu ISO', backupIsoData, { look, busy: 'Đang sao lưu…' })}
    <label class="${look} ${restoring ? 'disabled' : ''}" aria-busy=${restoring}>
      ${restoring ? 'Đang phục hồi…' : '♻️ Phục hồi từ tệp sao lưu'}
      <input
        type="file"
        class="visually-hidden"
        accept=".json,application/json"
        ?disabled=${restoring}
        @change=${restore}
      />
    </label>`

/** Auditors see who has which role, and the log. */
export function view() {
  // Without the right to write, the role card, the signing status and the log remain;
  // configuration, data tools, backup and restore are not drawn. The role card is handed over
  // unchanged, so what it allows is decided in its own module.
  const writes = me.writes
  return html`<div class="d-grid gap-3">
    ${card('👥 Vai trò ISO', renderIsoRoleManager())}
    ${card(
      '✍️ Ký số',
      html`<div class="card-body d-flex flex-wrap gap-2 align-items-center justify-content-between">
        <div id="admSignStatus">${renderAdminSignStatus()}</div>
        ${writes ? button('⚙️ Cấu hình ký số', () => openApiConfigModal()) : nothing}
      </div>`,
    )}
    ${
      writes
        ? card('🧰 Dữ liệu', html`<div class="card-body" id="admDataTools">${drawLater(renderAdminDataTools)}</div>`)
        : nothing
    }
    ${card(
      writes ? '🛟 Nhật ký, sao lưu và phục hồi' : '📜 Nhật ký',
      html`<div class="card-body d-grid gap-3">
        ${
          writes
            ? html`<p class="m-0">
                Tệp sao lưu chứa dữ liệu của toàn hệ thống ISO; tệp PDF, Word đã tải lên không nằm trong đó. Phục hồi
                ghi đè bản ghi trùng mã và không xoá gì.
              </p>`
            : nothing
        }
        <div class="d-flex flex-wrap gap-2">
          ${button('📜 Nhật ký toàn hệ thống', openSystemAuditLog)} ${writes ? backup() : nothing}
        </div>
      </div>`,
    )}
  </div>`
}

/** Roles may have been given elsewhere since the page's start. */
export const open = () => void loadPersonnel()

// Whoever calls this name through `modules` gets a redraw of the screen, and `view` then reads the
// signing status again with everything else.
publish({ renderAdminSignStatus: redraw })
