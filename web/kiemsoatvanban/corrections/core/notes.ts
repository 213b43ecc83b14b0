// What goes into a corrected Word file besides its text: a comment at each edit, the author, and the file's name.
import type { Edit } from '#records/document-revisions'
import { TRANG_THAI_CAN_SUA } from './findings'

/** What an edit mends, by the finding's number: from the analysis, or as a stored revision keeps it. */
export type FindingLookup = (
  number: number,
) => { status?: string; regulation?: string; article?: string } | null | undefined

/** "#3 Vi phạm" */
export function findingLabel(number: number, find: FindingLookup) {
  const label = TRANG_THAI_CAN_SUA[find(number)?.status ?? '']
  return label ? `#${number} ${label}` : `#${number}`
}

export const editNotes = (edits: readonly Edit[], find: FindingLookup) =>
  edits.map(({ items, reason }) => {
    const lines = items.map((number) => {
      const { status = '', regulation, article } = find(number) ?? {}
      const label = TRANG_THAI_CAN_SUA[status]
      return `Điểm #${number}${label ? ` (${label})` : ''}${regulation ? `: ${regulation}` : ''}${article ? ` — ${article}` : ''}`
    })
    return [...lines, reason].filter(Boolean).join('\n')
  })

/** Who chose the edits; the AI worded them. */
export const editAuthor = (name: string) => name && `${name} (AI rà soát)`

/** Without its last extension; "VanBan" for a file that had no name. */
export const baseName = (fileName: string) =>
  (fileName === 'unknown' ? '' : fileName.replace(/\.[^.]*$/, '')) || 'VanBan'

export const wordFileName = (fileName: string, marked: boolean) =>
  `${baseName(fileName)}${marked ? '_danh-dau-sua' : '_ban-sach'}.docx`
