// Files of documents and records: which are taken, and how they are stored.
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { showSize } from '#utils/offline/attachments'
import { getDownloadURL, ref, storage, uploadBytesResumable } from '#utils/server/files'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { fileName, extensionOf } from '#utils/text'

export const MOST_BYTES = 20 * 1024 * 1024
export const ANNEX_KINDS = ['pdf', 'docx', 'xlsx', 'jpg', 'jpeg', 'png', 'gif', 'webp']
const SOFT_KINDS = ['docx', 'xlsx']

export const sanitizeFileName = fileName

export const formatFileSize = (bytes: number | undefined) => (bytes ? showSize(bytes) : '')

const kinds: [string[], string][] = [
  [['pdf'], '• PDF: .pdf'],
  [['docx'], '• Word: .docx'],
  [['xlsx'], '• Excel: .xlsx'],
  [['jpg', 'png'], '• Ảnh: .jpg/.png/.gif/.webp'],
]
const listed = (allowed: readonly string[]) =>
  kinds.filter(([some]) => some.some((kind) => allowed.includes(kind))).map(([, text]) => text)

/** Says why a file is not taken, and how older office files can be. `what`: "Phụ lục chỉ chấp nhận:" */
export function isAccepted(file: Pick<File, 'name' | 'size'>, allowed: readonly string[], what: string): boolean {
  const kind = extensionOf(file.name)
  if (!allowed.includes(kind)) {
    const older =
      kind === 'doc' || kind === 'xls'
        ? `\n\nFile của bạn là định dạng cũ (.doc/.xls). Mở bằng Office desktop → Save As → .docx/.xlsx rồi upload lại.`
        : ''
    void showAlert(`❌ ${what}\n${listed(allowed).join('\n')}\n\nFile bạn chọn: .${kind}${older}`, 'Không nhận tệp này')
    return false
  }
  if (file.size > MOST_BYTES) showToast('File quá 20MB', 'error')
  return file.size <= MOST_BYTES
}
export const isSoftFileAccepted = (file: File) => isAccepted(file, SOFT_KINDS, 'Chỉ chấp nhận định dạng:')

export function isPdf(file: File): boolean {
  if (!/\.pdf$/i.test(file.name)) void showAlert(`❌ Chỉ chấp nhận file .pdf\nFile bạn chọn: ${file.name}`)
  else if (file.size > MOST_BYTES)
    void showAlert(`❌ File PDF quá 20MB (file của bạn ${showNumber(file.size / 1024 / 1024, 1)}MB)`)
  else return true
  return false
}

/** How far the running uploads are, for the button that waits for them. */
const running = new Map<object, number>()
export function uploadProgress() {
  const shares = [...running.values()]
  return shares.length ? `${Math.round((shares.reduce((sum, share) => sum + share, 0) / shares.length) * 100)}%` : ''
}

/** Under a name that no other upload has: nothing is written over, because earlier versions point to their files. */
export async function storeFile(
  file: File,
  folder: string,
  name = `${Date.now().toString(36)}_${sanitizeFileName(file.name)}`,
): Promise<{ url: string; path: string }> {
  const place = ref(storage, `${folder}/${name}`)
  const { task, sent } = uploadBytesResumable(place, file, { contentType: file.type, customMetadata: { by: me.id } })
  running.set(task, 0)
  task.on('state_changed', ({ bytesTransferred, totalBytes }) => {
    running.set(task, totalBytes ? bytesTransferred / totalBytes : 0)
    redraw()
  })
  try {
    await sent
    return { url: await getDownloadURL(place), path: place.fullPath }
  } finally {
    running.delete(task)
  }
}
