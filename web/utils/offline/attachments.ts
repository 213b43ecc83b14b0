// Files that belong to records: choosing, uploading with progress, removing.
import type { Attachment } from '#records/attachments'
import { thisMoment } from '#utils/dates'
import { deleteObject, fileAt, getDownloadURL, ref, storage, uploadBytesResumable } from '#utils/server/files'
import { networkIsAway } from '#utils/network'
import { showNumber } from '#utils/numbers'
import { pathPart } from '#utils/text'

export type { Attachment }
export { pathPart }

const MB = 1024 * 1024

/** Chrome says so since 113, and Windows 7 has 109; this came with the same release. */
const saysCancelled = () => !!globalThis.CSS?.supports('background-image', 'image-set("a.png" 1x)')

/** Asks for files; an empty list when nothing is chosen. */
export function chooseFiles(accept = 'application/pdf,image/*', { multiple = false, camera = false } = {}) {
  return new Promise<File[]>((done) => {
    const input = document.createElement('input')
    input.type = 'file'
    input.accept = accept
    input.multiple = multiple
    if (camera) input.capture = 'environment'
    input.hidden = true
    const finish = () => {
      input.remove()
      done([...(input.files ?? [])])
    }
    input.addEventListener('change', finish)
    input.addEventListener('cancel', finish)
    // Older browsers only give the focus back.
    if (!saysCancelled()) window.addEventListener('focus', () => setTimeout(finish, 1500), { once: true })
    document.body.append(input) // some browsers forget an input that is nowhere on the page
    input.click()
  })
}

/** Uploads and answers the download address. `progress` hears 0 to 1. */
export async function uploadFile(path: string, file: Blob, progress?: (part: number) => void): Promise<string> {
  if (networkIsAway()) throw new Error('Máy đang mất mạng')
  const { task, sent } = uploadBytesResumable(ref(storage, path), file, {
    contentType: file.type || 'application/octet-stream',
  })
  task.on('state_changed', ({ bytesTransferred, totalBytes }) =>
    progress?.(totalBytes && bytesTransferred / totalBytes),
  )
  try {
    await sent
  } catch (error) {
    throw (error as { code?: string }).code === 'storage/canceled'
      ? new Error('Mạng quá yếu, tệp chưa gửi được', { cause: error })
      : error
  }
  return getDownloadURL(task.snapshot.ref)
}

/**
 * The same for a file whose name nobody else uses, tried again: where it was stored and only the answer got lost, the server
 * refuses a second one, and it lies there.
 */
export const uploadOnce = (path: string, file: Blob) =>
  uploadFile(path, file).catch((error: unknown) => {
    if ((error as { code?: string }).code !== 'storage/unauthorized') throw error
    return getDownloadURL(ref(storage, path)).catch(() => {
      throw error
    })
  })

interface Attach {
  /** Megabytes; a larger file is refused with "Tệp quá 25 MB". */
  limit?: number
  /** Stands before the time in the stored name. */
  prefix?: string
  progress?: (part: number) => void
}

/** Uploads a chosen file into a folder and answers the entry for the record, which the caller saves. */
export async function attachFile(folder: string, file: File, { limit = 25, prefix = '', progress }: Attach = {}) {
  if (file.size > limit * MB) throw new Error(`Tệp quá ${limit} MB`)
  const duong = `${folder}/${prefix}${Date.now()}_${pathPart(file.name)}`
  const url = await uploadFile(duong, file, progress)
  return { ten: file.name, url, duong, co: file.size, ngay: thisMoment().toISOString() } satisfies Attachment
}

/** Removes a stored file that no record lists any more. A failure leaves only an unused file behind. */
export async function removeFile(pathOrAddress: string | undefined) {
  if (!pathOrAddress) return
  await deleteObject(fileAt(pathOrAddress)).catch((error: unknown) => console.warn('[files]', error))
}

/** "1,5 MB" */
export function showSize(bytes: number): string {
  if (bytes < 1024) return `${bytes || 0} B`
  return bytes < MB ? `${showNumber(bytes / 1024, 0)} KB` : `${showNumber(bytes / MB, 1)} MB`
}
