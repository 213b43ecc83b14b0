// The quality laboratory: its records are read by everybody who works here, and written by who uses its page.
import { isDeepStrictEqual } from 'node:util'
import { AUDIT_LOG_COLLECTION, TRASH_COLLECTION } from '#records/lab-trash'
import {
  LAB_ASSIGNMENTS,
  LAB_EQUIPMENT,
  LATEX_RECEIVE_LOG,
  LATEX_SAMPLES,
  PRODUCTS,
  RECEIVE_LOG,
  SAMPLES,
  SAMPLING_TRACKING,
  SYNC_EPOCH,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import type { Ask, Rule, Rules } from './index'
import { isAdmin, mayWrite, opens, staff } from './people'

export const worksInLab = (ask: Ask) => mayWrite(ask) && opens(ask, 'chatluong')

const record: Rule = { read: (ask) => !!staff(ask), write: worksInLab }

const rowsOf = (sheet: Ask['doc']) => (Array.isArray(sheet?.rows) ? sheet.rows.length : 0)
/** Readings do not get lost by an old copy of a sheet: who takes rows out says why, each time anew. */
const sheet: Rule = {
  read: record.read,
  write: (ask) =>
    worksInLab(ask) &&
    (!ask.next ||
      rowsOf(ask.next) >= rowsOf(ask.doc) ||
      (!!ask.next.trimReason && ask.next.trimReason !== ask.doc?.trimReason)),
}

const inLab = (ask: Ask) => opens(ask, 'chatluong')

/** An entry of the trash holds a record as it is now: nobody can lay a made-up one there for others to restore. */
function isCopy({ next, get }: Ask) {
  const { originalCollection, originalId, originalData } = next ?? {}
  const record = get(`${String(originalCollection)}/${String(originalId)}`)
  return !!record && isDeepStrictEqual(record, originalData)
}
const isBack = ({ doc, after }: Ask) => !!after(`${String(doc?.originalCollection)}/${String(doc?.originalId)}`)

const trash: Rule = {
  read: inLab,
  // Restoring is for everybody who may write the record, ending it for administrators.
  write: (ask) => worksInLab(ask) && (ask.doc ? !ask.next && (isAdmin(ask) || isBack(ask)) : isCopy(ask)),
}

const actionLog: Rule = {
  read: inLab,
  write: (ask) => worksInLab(ask) && !ask.doc && ask.next?.userId === ask.caller?.uid,
}

export const rules: Rules = {
  [TRASH_COLLECTION]: trash,
  [AUDIT_LOG_COLLECTION]: actionLog,
  [SAMPLES]: record,
  [RECEIVE_LOG]: record,
  [LATEX_SAMPLES]: record,
  [LATEX_RECEIVE_LOG]: record,
  [TESTS_SVR]: sheet,
  [TESTS_LATEX]: sheet,
  [SAMPLING_TRACKING]: record,
  [LAB_EQUIPMENT]: record,
  [PRODUCTS]: record,
  [SYNC_EPOCH.split('/')[0]!]: record,
  // Rights rest on these.
  [LAB_ASSIGNMENTS]: { read: (ask) => !!staff(ask), write: isAdmin },
}
