// Imports of tapping panels from a workbook, written panel by panel with their lines in the ledger, and their undo.
import { AUDIT_LOG, type AuditEntry, type PanelImport, type PanelImportUndo } from '#records/audit-log'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import { newCode } from '#utils/codes'
import { collection, db, doc, getDocsFromServer, query, runTransaction, where, type WriteBatch } from '#utils/db'
import { me } from '#utils/me'
import { parseStored } from '#utils/documents/stored-json'
import { whenSaved } from '#utils/documents/when-saved'
import { readWhole } from '#utils/lists/whole-collection'
import { SanluongAssign } from './assign'
import { auditEntry, slAudit } from '#sanluong/audit'
import { thisMoment } from '#utils/dates'
import {
  importSteps,
  type ImportMark,
  importSource,
  type Step,
  type UndoPlan,
  undoSteps,
} from './core/panel-import-changes'
import type { Period, ImportPlan } from './core/panel-plan'

export type Progress = (done: number, total: number) => void

/** The panel catalog as the server has it now. */
export interface PanelCatalog {
  /** All records as they are stored, by id. */
  stored: Map<string, Panel>
  /** Those that are not in the trash. */
  periods: Period[]
}

export async function readPanels(): Promise<PanelCatalog> {
  const rows = (await readWhole(collection(db, COL.phancao))) as { id: string; data: unknown }[]
  const stored = new Map(rows.map(({ id, data }) => [id, data as Panel]))
  const periods = [...stored].flatMap(([id, panel]) =>
    panel.la_archived ? [] : { ...panel, id, idvc_phancao: panel.idvc_phancao || id },
  )
  return { stored, periods }
}

/** Panels that are written in one transaction. */
const BATCH_SIZE = 50

const textOf = (panel: object | null | undefined) =>
  JSON.stringify(panel && Object.entries(panel).sort(([one], [other]) => (one < other ? -1 : 1)))

/**
 * Writes the steps and answers the codes of panels that somebody else has changed meanwhile: those stay as they are.
 * A failure leaves the earlier ones written.
 */
async function write(steps: readonly Step[], progress?: Progress) {
  const passed: string[] = []
  const lines = await SanluongAssign.prepareAssignments(steps.flatMap(({ ledger }) => ledger))
  const linesOf = new Map(steps.map((step) => [step, lines.splice(0, step.ledger.length)]))
  for (let at = 0; at < steps.length; at += BATCH_SIZE) {
    progress?.(at, steps.length)
    const part = steps.slice(at, at + BATCH_SIZE)
    const changed = await runTransaction(db, async (transaction) => {
      const isSame = async ({ id, before }: Step['changes'][number]) => {
        const now = await transaction.get(doc(db, COL.phancao, id))
        return textOf(now.data() ?? null) === textOf(before)
      }
      const same = await Promise.all(
        part.map(async ({ changes }) => !(await Promise.all(changes.map(isSame))).includes(false)),
      )
      part.forEach((step, place) => {
        if (!same[place]) return
        for (const { id, after } of step.changes) {
          const ref = doc(db, COL.phancao, id)
          if (after) transaction.set(ref, after)
          else transaction.delete(ref)
        }
        for (const add of linesOf.get(step)!) add(transaction as unknown as WriteBatch) // the same writes
      })
      return part.filter((_, place) => !same[place])
    })
    passed.push(...changed.map(({ ma }) => ma))
  }
  progress?.(steps.length, steps.length)
  return passed
}

export interface ImportOf {
  plan: ImportPlan
  catalog: PanelCatalog
  fileName: string
  toNames: string
}

/** What an import will write, under a new id. */
export function prepareImport({ plan, catalog, fileName, toNames }: ImportOf) {
  const mark: ImportMark = {
    importId: newCode('pc').slice(0, 12),
    importAt: thisMoment().toISOString(),
    by: me.id,
  }
  const { importId, importAt } = mark
  const summary = Object.fromEntries(Object.entries(plan.by).map(([kind, items]) => [kind, items.length]))
  const detail: PanelImport = { importId, importAt, fileName, toNames, summary, src: importSource(importId) }
  return { steps: importSteps(plan, catalog, mark), detail }
}

/**
 * Writes it. The log knows of the import before the first record changes: a page that is closed half-way leaves one that
 * can be undone.
 */
export async function runImport({ steps, detail }: ReturnType<typeof prepareImport>, progress?: Progress) {
  const begun = auditEntry('pc_import_begun', { ...detail, loi: 'chưa ghi xong' })
  await runTransaction(db, async (transaction) => void transaction.set(doc(collection(db, AUDIT_LOG)), begun))
  let problems: string | undefined
  try {
    return await write(steps, progress)
  } catch (error) {
    problems = (error as Error).message
    throw error
  } finally {
    await whenSaved(slAudit('pc_import', { ...detail, ...(problems && { loi: problems }) }))
  }
}

export interface PastImport extends PanelImport {
  undone: boolean
}

/** The latest fifteen imports, the newest first. */
export async function pastImports(): Promise<PastImport[]> {
  const entries = async <Detail>(action: string) => {
    const { docs } = await getDocsFromServer(query(collection(db, AUDIT_LOG), where('action', '==', action)))
    const found = docs.map((entry) => entry.data() as AuditEntry<Detail>)
    return found.sort((one, other) => +one.at.toDate() - +other.at.toDate()).map(({ detail }) => detail)
  }
  const [begun, ended, undos] = await Promise.all([
    entries<PanelImport>('pc_import_begun'),
    entries<PanelImport>('pc_import'),
    entries<PanelImportUndo>('pc_import_undo'),
  ])
  const undone = new Set(undos.map(({ importId }) => importId))
  // How an import ended is told by its second entry.
  return [...new Map([...begun, ...ended].map((detail) => [detail.importId, detail])).values()]
    .sort((one, other) => ((one.importAt ?? '') < (other.importAt ?? '') ? 1 : -1))
    .slice(0, 15)
    .map((detail) => ({ ...detail, undone: undone.has(detail.importId) }))
}

/** What the undo of an import would do now. */
export const planUndo = async (detail: PanelImport) =>
  undoSteps((await readPanels()).stored, detail, (json) => parseStored<Panel>(db, json))

/** Does it. Doing it again is safe: it only finds what still bears the import's id. */
export async function runUndo({ importId, src }: PanelImport, { steps, skip, kept }: UndoPlan, progress?: Progress) {
  const passed = new Set(await write(steps, progress))
  const left = [...skip]
  let ops = 0
  for (const { ma, changes } of steps) {
    if (passed.has(ma)) left.push(...changes.map(({ id }) => id))
    else ops += changes.length
  }
  const ledger = await SanluongAssign.undoSource(src || importSource(importId), new Set([...kept, ...passed]))
  await whenSaved(slAudit('pc_import_undo', { importId, ops, skip: left, ledger } satisfies PanelImportUndo))
  return { ops, skip: left, ledger }
}
