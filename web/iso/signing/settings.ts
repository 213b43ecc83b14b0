// The administrators' settings of the signing service. Its credentials are on the server and never come here.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { isIsoAdmin } from '#iso/page'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { SIGNING_SETTINGS } from '#records/signing'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { settings } from '#utils/settings'

/**
 * Returns silently for anybody who is not an administrator. A blank name or a failed write is
 * thrown to the caller, here the dialog's save action.
 */
export async function saveApiConfig(typedName: string, typedAddress: string) {
  if (!isIsoAdmin()) return
  const clientUsername = typedName.trim()
  if (!clientUsername) throw new Error('Vui lòng nhập Client Username')
  // An address of nothing but spaces counts as blank and gives way to the usual one.
  const endpoint = typedAddress.trim() || settings.signingAddress
  const next = { apiKey: '', clientUsername, clientPassword: '', endpoint, useProxy: true, updatedBy: me.id }
  try {
    // Without a merge option setDoc replaces the whole record, so a field missing from next would
    // be lost on saving.
    await setDoc(doc(db, SIGNING_SETTINGS), { ...next, updatedAt: serverTimestamp() })
  } catch (error) {
    throw new Error(`Lỗi lưu: ${reasonOf(error)}`, { cause: error })
  }
  showToast('✅ Đã lưu cấu hình Open API', 'success')
}

export function openApiConfigModal() {
  if (!isIsoAdmin()) return showToast('Chỉ admin được cấu hình', 'error')
  // A save would put the usual address over the stored one.
  if (modules.apiSignConfig === undefined)
    return showToast('Chưa đọc được cấu hình hiện có. Hãy thử lại sau ít giây.', 'warning')
  // Undefined was turned away above as not yet read. Null passes and opens the form with a blank
  // name and the usual address.
  const { clientUsername = '', endpoint } = modules.apiSignConfig ?? {}
  // Sets defaultValue rather than value, so drawing the form again does not overwrite what has
  // been typed.
  const field = (name: string, label: string, value: string, required: boolean) =>
    html`<label class="w-100 mb-3"
      ><span class=${required ? 'form-label k-req' : 'form-label'}>${label}</span
      ><input class="form-control" name=${name} .defaultValue=${value}
    /></label>`
  openDialog({
    id: 'modalApiConfig',
    title: '⚙️ Cấu hình ký số',
    body: () =>
      html`${field('clientUsername', 'Client Username', clientUsername, true)}
        ${field('endpoint', 'Địa chỉ dịch vụ ký số', endpoint || settings.signingAddress, false)}
        <p class="form-text">
          Để trống địa chỉ để dùng địa chỉ mặc định. Khóa và mật khẩu của dịch vụ nằm ở máy chủ.
        </p>`,
    save: {
      label: 'Lưu cấu hình',
      // Finds the inputs by name when saving, so the names here must match those given to field.
      // The promise is returned, which hands errors to the dialog.
      run({ element }) {
        const typed = (name: string) => element.querySelector<HTMLInputElement>(`[name=${name}]`)!.value
        return saveApiConfig(typed('clientUsername'), typed('endpoint'))
      },
    },
  })
}
