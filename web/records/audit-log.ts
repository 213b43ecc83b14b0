// What happened on the garden-and-yield page and must be traceable: `sanluong_audit_log`. Entries are only added.
import type { StoredTime } from './values'

export const AUDIT_LOG = 'sanluong_audit_log'

export interface AuditEntry<Detail = Record<string, unknown>> {
  action: string
  detail: Detail
  /** Account, and name at that time. */
  by: string
  byName: string
  at: StoredTime
}

/** "pc_import": tapping panels from a workbook, written when it has ended. At its beginning it leaves a "pc_import_begun". */
export interface PanelImport {
  importId: string
  /** ISO text, also `updatedAt` of every record that the import wrote. */
  importAt: string
  fileName: string
  /** Names of the reception points. */
  toNames: string
  /** Plan items of each kind. */
  summary: Partial<Record<string, number>>
  /** What marks the import's lines in the assignment ledger; without it "import-pc:" and the import's id. */
  src?: string
  /** Why it stopped half-way. */
  loi?: string
}

/** "pc_import_undo" */
export interface PanelImportUndo {
  importId: string
  /** Panel records put back, and the ids of those left alone. */
  ops: number
  skip: string[]
  ledger: { removed: number; reopened: number }
}
