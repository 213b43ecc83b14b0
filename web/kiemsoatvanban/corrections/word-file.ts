// Makes the corrected Word file: the uploaded one with the edits written into it, or a new one from the text.
import { showToast } from '#components/toast'
import { suaDocxGoc } from '#kiemsoatvanban/docx/edit-file'
import { taoDocx } from '#kiemsoatvanban/docx/build'
import type { Edit } from '#records/document-revisions'
import { me } from '#utils/me'
import { saveFile } from '#utils/papers/save-file'
import { apDungSua } from './core/apply'
import type { Verdict } from './core/edits'
import { editNotes, editAuthor, type FindingLookup } from './core/notes'

export const WORD_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

export interface WordRequest {
  text: string
  edits: readonly Edit[]
  chon: readonly boolean[]
  /** With tracked changes and comments; else a clean copy. */
  danhDau: boolean
  /** The uploaded Word file. */
  original?: Uint8Array
  find: FindingLookup
}

export interface WordResult {
  u8: Uint8Array
  danhDau: boolean
  daAp: number[]
  loi: Verdict[]
  canhBao: Verdict[]
  /** The uploaded file was edited, with its formatting. */
  tuGoc: boolean
}

export async function makeWordFile({ text, edits, chon, danhDau, original, find }: WordRequest): Promise<WordResult> {
  const options = { danhDau, chuThich: editNotes(edits, find), tacGia: editAuthor(me.name) }
  if (original) {
    try {
      return { ...(await suaDocxGoc(original, edits, chon, options)), danhDau, tuGoc: true }
    } catch (error) {
      console.error('[word]', error)
      const { message } = error as Error
      showToast(`Không sửa được trên tệp Word gốc (${message}) — xuất bản dựng từ chữ`, 'warning')
    }
  }
  const { doan, ...verdicts } = apDungSua(text, edits, chon)
  return { u8: taoDocx(doan, options), ...verdicts, danhDau, tuGoc: false }
}

export const download = (content: Uint8Array | Blob | string, name: string, type: string) =>
  saveFile(name, content as BlobPart, type)
