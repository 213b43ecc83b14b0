// Stored files of a dossier as one PDF, in their order: vouchers of a payment statement, signed copies of a package.
import type { PDFDocument } from '@cantoo/pdf-lib'
import type { StoredFile } from '#records/procurement'
import { getBytes, ref, storage } from '#utils/server/files'
import { mergeFiles } from '#utils/papers/pdf-changing'

/**
 * The pressed button takes no second press and may say how far the work is (`nut.textContent = …`); afterwards it reads
 * as before. Its own label must not change meanwhile.
 */
export async function whileButtonBusy<Result>(button: HTMLButtonElement, work: () => Promise<Result>): Promise<Result> {
  const label = [...button.childNodes]
  button.disabled = true
  try {
    return await work()
  } finally {
    button.replaceChildren(...label)
    button.disabled = false
  }
}

/** `failed` names the files that could not be read; without any page it fails. The button says which one is being added. */
export async function ghepPdf(
  files: readonly (Pick<StoredFile, 'ten' | 'path'> & { kieu?: string })[],
  button: HTMLElement,
): Promise<{ merged: PDFDocument; failed: string[] }> {
  button.textContent = '⏳ Đang tải thư viện…'
  await import('@cantoo/pdf-lib').catch((cause: unknown) => {
    throw new Error('không tải được thư viện ghép PDF — kiểm tra mạng', { cause })
  })
  const { document: merged, failed } = await mergeFiles(
    files.map(({ ten, path, kieu }) => ({
      name: ten,
      content: async () => new Blob([await getBytes(ref(storage, path))], { type: kieu }),
    })),
    (number, count) => (button.textContent = `⏳ Ghép ${number}/${count}…`),
  )
  if (!merged.getPageCount()) throw new Error('không ghép được file nào')
  return { merged, failed }
}
