// Scans and photos that belong to the laboratory's records. The record lists each as { ten, url, duong, co, ngay }.
//
//   ${attachments({ files: record.tep, folder: `qlcl/chemicals/${id}`, add, remove })}   // a list with its buttons
//   const file = await uploadAttachment(folder, chosen)                                 // or one by one
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { Attachment } from '#records/attachments'
import { attachFile, chooseFiles, removeFile, showSize } from '#utils/offline/attachments'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'

const ATTACHMENT_LIMIT = 25 * 1024 * 1024
const isAccepted = ({ type, name }: File) => /^(application\/pdf|image\/.+)$/.test(type) || /\.pdf$/i.test(name)

/** Why a file cannot be attached; '' for one that can. */
export const refusal = (file: File) =>
  file.size > ATTACHMENT_LIMIT ? 'Tệp quá 25 MB' : isAccepted(file) ? '' : 'Chỉ nhận tệp PDF hoặc ảnh'

/** Uploads a PDF or an image and answers its entry, which the caller stores. Throws what went wrong. */
export async function uploadAttachment(folder: string, file: File, prefix = ''): Promise<Attachment> {
  const wrong = refusal(file)
  if (wrong) throw new Error(wrong)
  showToast('Đang tải tệp…', 'info')
  return attachFile(folder, file, { prefix })
}

export interface AttachmentList {
  files: readonly Attachment[] | undefined
  /** `qlcl/chemicals/ID`; a function stores a new record first, and answers '' when that fails. */
  folder: string | (() => Promise<string>)
  /** Stands before the time in the stored name. */
  prefix?: string
  /** Stores the new entry in the record; when it fails the file goes again. Without it nothing can be added. */
  add?: (file: Attachment) => unknown
  /** Takes the entry out of the record; the file is removed after it. */
  remove?: (file: Attachment) => unknown
  label?: string
  /** In front of each name. */
  icon?: string
  /** Says what removing one does. */
  removes?: string
  /** Asked before a file is removed. */
  removing?: string
  added?: string
  /** Stands before what went wrong. */
  failed?: string
}

async function addTo({ folder, prefix, add, added, failed = 'Lỗi tải tệp: ' }: AttachmentList) {
  // Browsers open the picker only right after the press: a new record is stored when the file is there.
  const [chosen] = await chooseFiles()
  if (!chosen) return
  const wrong = refusal(chosen)
  if (wrong) return showToast(wrong, 'error')
  let file: Attachment | undefined
  try {
    const place = typeof folder === 'function' ? await folder() : folder
    if (!place) return
    file = await uploadAttachment(place, chosen, prefix)
    await add!(file)
  } catch (error) {
    if (file) void removeFile(file.duong)
    return showToast(failed + reasonOf(error), 'error')
  }
  if (added) showToast(added, 'success')
}

async function removeFrom({ remove, removing = 'Xóa tệp này?' }: AttachmentList, file: Attachment) {
  if (!(await ask({ title: removing, text: file.ten, yes: 'Xóa tệp', no: 'Giữ lại', danger: true }))) return
  try {
    await remove!(file)
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  void removeFile(file.duong)
}

/** The files of a record, with buttons for those who may change it. */
export function attachments(list: AttachmentList) {
  const { files = [], add, remove, label = '📎 Đính kèm tệp', icon = '📎', removes = 'Xóa tệp' } = list
  const mayWrite = me.writes
  return html`<ul class="list-unstyled m-0">
      ${files.map(
        (file) =>
          html`<li class="d-flex gap-2 align-items-center py-1">
            <a href=${safeUrl(file.url)} target="_blank" rel="noopener" class="text-break">${icon} ${file.ten}</a>
            <span class="small text-secondary">
              ${[showSize(file.co), showDay(file.ngay), file.nguoi].filter(Boolean).join(' · ')}
            </span>
            ${
              remove && mayWrite
                ? html`<button
                    type="button"
                    class="btn btn-link text-danger p-0"
                    title=${removes}
                    aria-label="${removes}: ${file.ten}"
                    @click=${() => removeFrom(list, file)}
                  >
                    🗑
                  </button>`
                : nothing
            }
          </li>`,
      )}
    </ul>
    ${
      add && mayWrite
        ? busyButton(label, () => addTo(list), { look: 'btn btn-outline-secondary btn-sm', busy: 'Đang tải tệp…' })
        : nothing
    }`
}
