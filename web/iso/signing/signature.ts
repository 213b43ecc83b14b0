// The person's signature: its picture, and under which number and address the signing service knows its owner.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { pictureUrl, SIGNER_IDENTITY, signatureImage, USER_SIGNATURES } from '#records/signing'
import { chooseFiles } from '#utils/offline/attachments'
import { db, deleteDoc, deleteField, doc, serverTimestamp, setDoc } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { deleteObject, fileAt } from '#utils/server/files'
import { safeUrl } from '#utils/html'
import { modules, publish } from '#utils/modules'
import { signatureProblem, storeSignature } from '#utils/papers/signer'

// ---- how the service knows the person

const phoneKey = () => `iso_signing_phone_${me.id}`
/**
 * Both keys carry the person's id, so people who share a device keep separate entries. They are
 * functions because `me.id` has to be read at each call.
 */
const emailKey = () => `iso_signing_email_${me.id}`

/** Devices remember it from before there was a record. */
export const signerIdentity = () => ({
  phone: modules.signerIdentity?.phone || deviceText(phoneKey()) || '',
  email: modules.signerIdentity?.email || deviceText(emailKey()) || '',
})

/**
 * The hint appears only when both are missing. With one of the two known, the other shows as a
 * dash.
 */
export function renderSignerIdentity() {
  const { phone, email } = signerIdentity()
  return phone || email
    ? html`SĐT: <b>${phone || '—'}</b> · Email: <b>${email || '—'}</b>`
    : 'Chưa khai — lần ký đầu tiên hệ thống sẽ hỏi'
}

/**
 * Writes the pair to both places `signerIdentity` reads from. Emptying only the module value would
 * not be enough: '' is falsy, so the device's older value would show through again. The spread
 * keeps the record's other fields.
 */
function keepIdentity(phone: string, email: string) {
  publish({ signerIdentity: { ...modules.signerIdentity, phone, email } })
  keepOnDevice(phoneKey(), phone)
  keepOnDevice(emailKey(), email)
  redraw()
}

/** True when both were stored. */
export function editSignerIdentity() {
  const { phone = '', email = '' } = modules.signerIdentity ?? {}
  // `.defaultValue` sets the starting text only. Once somebody has typed, a new drawing of the
  // dialog leaves their text alone.
  const field = (name: string, label: string, value: string, type: string) =>
    html`<label class="w-100 mb-3"
      ><span class="form-label k-req">${label}</span
      ><input class="form-control" name=${name} type=${type} .defaultValue=${value}
    /></label>`
  // The promise is answered by `closed`, not by the save. A dialog that is dismissed gives false,
  // and a save that throws leaves `stored` false, so a second try in the same dialog still counts.
  return new Promise<boolean>((answer) => {
    let stored = false
    openDialog({
      id: 'modalSignerIdentity',
      title: 'Danh tính ký số',
      body: () =>
        html`${field('phone', 'Số điện thoại đã đăng ký trong hệ thống Dorvan Open Sign:', phone, 'tel')}
        ${field('email', 'Email đã đăng ký (phải cùng trỏ về 1 user với SĐT trên):', email, 'email')}`,
      save: {
        label: 'Lưu danh tính',
        async run({ element }) {
          const typed = (name: string) => element.querySelector<HTMLInputElement>(`[name=${name}]`)!.value.trim()
          const next = { phone: typed('phone'), email: typed('email') }
          // The values are trimmed before this check, so a field with nothing but spaces counts as
          // empty.
          if (!next.phone || !next.email) throw new Error('Cần nhập đủ SĐT và email')
          try {
            const record = { ...next, updatedAt: serverTimestamp() }
            await setDoc(doc(db, SIGNER_IDENTITY, me.id), record, { merge: true })
          } catch (error) {
            throw new Error(`Lỗi lưu: ${reasonOf(error)}`, { cause: error })
          }
          // Comes after the awaited write: when that fails, page and device keep the identity they
          // had.
          keepIdentity(next.phone, next.email)
          stored = true
          showToast('Đã lưu danh tính ký số', 'success')
        },
      },
      closed: () => answer(stored),
    })
  })
}

/** The service does not know this person: the next signature asks again. */
export async function forgetIdentity() {
  // Cleared here before the server is asked, so this page forgets the identity even if the write
  // below fails. That failure is only logged, and callers do not see it.
  keepIdentity('', '')
  const none = { phone: deleteField(), email: deleteField(), updatedAt: serverTimestamp() }
  // With merge the write touches these three fields and leaves the rest of the record.
  await setDoc(doc(db, SIGNER_IDENTITY, me.id), none, { merge: true }).catch((error: unknown) =>
    console.error('isoSignerIdentity error:', error),
  )
}

// ---- the picture

/** An address that shows it; '' for none. */
export function signaturePicture() {
  const own = modules.userSignatureData
  // A stored address wins. Otherwise one is made from the image data and its type; without a
  // record `signatureImage` is called with undefined.
  return own?.signatureImageUrl || pictureUrl(signatureImage(own), own?.mimeType)
}

/** The share that has been sent while a picture is on its way. */
let sent: number | undefined

/**
 * Needs no more of the event than its target, so `openUserSignatureModal` can pass a plain object
 * with `files` and `value` in place of an input.
 */
export async function onPickUserSignature(event: { target: unknown }) {
  const field = event.target as HTMLInputElement
  const file = field.files?.[0]
  if (!file) return
  const problem = signatureProblem(file)
  if (problem === 'type') return showToast('Chỉ chấp nhận PNG hoặc JPG', 'error')
  // Every problem other than 'type' is reported as a file that is too large.
  if (problem) return showToast('File chữ ký không được lớn hơn 1MB', 'error')
  const progress = (share: number) => {
    sent = share
    redraw()
  }
  // Shows the bar at once, before the upload reports anything. 0 is a share like others; only
  // undefined means that nothing is on its way.
  progress(0)
  try {
    await storeSignature(file, { uid: me.id, userName: me.name, progress })
    showToast('✅ Đã cập nhật chữ ký cá nhân', 'success')
  } catch (error) {
    showToast(`Lỗi upload chữ ký: ${reasonOf(error)}`, 'error')
  } finally {
    // Runs after success and failure alike. The bar goes, and the emptied field lets the same file
    // be picked again, since browsers report a change only when the selection differs.
    sent = undefined
    field.value = ''
    redraw()
  }
}

/** True when it has gone. */
export async function removeUserSignature() {
  const text = 'Bạn sẽ không ký số được cho tới khi cập nhật ảnh mới.'
  if (!(await ask({ title: 'Xoá ảnh chữ ký?', text, yes: 'Xoá chữ ký', no: 'Giữ lại', danger: true }))) return false
  const path = modules.userSignatureData?.signaturePath
  // A file that cannot be deleted does not keep the record from going. The result returned below
  // speaks of the record alone.
  if (path) await deleteObject(fileAt(path)).catch((error: unknown) => console.warn('[signature]', error))
  try {
    await deleteDoc(doc(db, USER_SIGNATURES, me.id))
  } catch (error) {
    showToast(`Lỗi xoá: ${reasonOf(error)}`, 'error')
    return false
  }
  showToast('Đã xoá chữ ký', 'success')
  return true
}

export function openUserSignatureModal() {
  const pick = async () => {
    const files = await chooseFiles('image/png,image/jpeg')
    // Hands the chosen files on in the shape of an input field. An empty choice ends at the
    // `!file` check there.
    await onPickUserSignature({ target: { files, value: '' } })
  }
  openDialog({
    id: 'modalUserSignature',
    title: '✍️ Chữ ký của tôi',
    guard: false,
    // Reads the picture and `sent` anew at each drawing, which is how `redraw` in the progress
    // callback moves the bar: a share of 0.25 gives a width of 25%.
    body: (dialog) => {
      const picture = signaturePicture()
      return html`<p id="signerIdentityBox">${renderSignerIdentity()}</p>
        ${button('Sửa danh tính ký số', editSignerIdentity, { look: 'btn btn-outline-secondary mb-3' })}
        <div class="border rounded p-3 text-center bg-white">
          ${
            picture
              ? html`<img alt="Chữ ký của tôi" src=${safeUrl(picture)} style="max-width:280px;max-height:120px" />`
              : html`<span class="text-secondary">Chưa có chữ ký</span>`
          }
        </div>
        ${
          sent === undefined
            ? nothing
            : html`<div class="progress mt-2" role="progressbar" aria-label="Đang tải chữ ký lên">
                <div class="progress-bar" style="width:${Math.round(sent * 100)}%"></div>
              </div>`
        }
        <p class="form-text">Ảnh PNG hoặc JPG, tối đa 1MB. PNG nền trong suốt lên văn bản đẹp nhất.</p>
        <div class="k-bar">
          ${busyButton('🖼️ Chọn ảnh chữ ký', pick, { busy: 'Đang tải lên…' })}
          ${
            picture
              ? busyButton('Xoá chữ ký', async () => (await removeUserSignature()) && dialog.close(), {
                  look: 'btn btn-outline-danger',
                  busy: 'Đang xoá…',
                })
              : nothing
          }
        </div>`
    },
  })
}
