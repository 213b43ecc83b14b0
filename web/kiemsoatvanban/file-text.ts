// The plain text of an uploaded file, by its extension.
import { plainText } from '#kiemsoatvanban/core/plain-text'
import { wordText } from '#kiemsoatvanban/docx/model'
import { runsOf } from '#utils/lists/groups'
import { extensionOf } from '#utils/text'
import { pageTexts } from '#utils/papers/pdf-reading'

/** "2–57, 60": a law may have a hundred of them. */
export const pagesNamed = (pages: readonly number[]) =>
  runsOf(pages)
    .map(([first, last]) => (first === last ? first : `${first}–${last}`))
    .join(', ')
/** What is said of pages that nobody could read. */
export const scansIn = (scans: readonly number[]) =>
  scans.length ? ` ⚠️ Trang ${pagesNamed(scans)} là ảnh scan, chưa có trong nội dung: hãy nhập thêm.` : ''

/** '' for other kinds, and for scans, whose pages stand in `scans`. A damaged file is an error, and so is a Word file of before 2007. */
export async function fileText(file: File, { betweenPages = '\n', scans = [] as number[] } = {}): Promise<string> {
  const kind = extensionOf(file.name)
  if (kind === 'txt') return plainText(await file.text())
  if (kind === 'docx' || kind === 'doc') return wordText(new Uint8Array(await file.arrayBuffer()))
  if (kind === 'pdf') return plainText((await pageTexts(file, scans)).join(betweenPages))
  return ''
}
