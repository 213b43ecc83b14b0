// Stored files of the management system: `iso/DOCUMENT/…`; those of records `iso/DOCUMENT/records/RECORD/…` and
// `iso/records/RECORD/…`; of outside standards `iso/external/STANDARD/…`.
import type { FileAsk, FileRule } from '#backend/files/contract'
import { mayDelete } from '#iso/documents/core/workflow'
import { MOST_STANDARD_BYTES } from '#records/external-standards'
import { ISO_RECORDS } from '#records/iso-records'
import { colleagues } from '#backend/rules/people'
import { isoDocument, isNamedFile } from './iso-traces'
import { isIsoAdmin, keepsStandards, seesAll, uidOf, wasInForce } from './iso'
import { isOpenTo } from './iso-records'

const storedBy = ({ file }: FileAsk) => file?.custom.by

const recordOf = ({ rest }: FileAsk) => (rest[0] === 'records' ? rest[1] : rest[1] === 'records' ? rest[2] : undefined)

/** A record's file is as open as the record; before that is written, and after its deletion, it is its sender's alone. */
function readsFile(ask: FileAsk) {
  if (!ask.file) return seesAll(ask) // a list of the files in a folder: their names tell, too
  const id = recordOf(ask)
  if (id === undefined) return true
  const record = ask.get(`${ISO_RECORDS}/${id}`)
  return record ? isOpenTo(ask, () => record) : isIsoAdmin(ask) || storedBy(ask) === uidOf(ask)
}

/**
 * Nothing is written over, by administrators neither: earlier versions and signatures point to it. They remove the files of
 * what they have deleted.
 */
export const isoFiles: FileRule = {
  read: readsFile,
  write(ask) {
    if (!ask.may('open.iso-hoso')) return false
    const isNamed = isNamedFile(ask, ask.rest[0], ['iso', ...ask.rest].join('/'))
    if (ask.next) return !ask.file && !isNamed && !livesOn(ask)
    return isIsoAdmin(ask) ? !isNamed : storedBy(ask) === uidOf(ask) && isFree(ask)
  },
}

export const standardFiles: FileRule = {
  read: colleagues,
  write: (ask) => (ask.next ? keepsStandards(ask) : isIsoAdmin(ask)),
  limit: MOST_STANDARD_BYTES,
}

/** Of a revision that was deleted after it was issued: its document, or an earlier version of that, shows these files. */
const livesOn = ({ get, find, rest: [id] }: FileAsk) => !isoDocument({ get }, id) && wasInForce(find, id)

function isFree(ask: FileAsk) {
  const record = recordOf(ask)
  if (record) return !ask.get(`${ISO_RECORDS}/${record}`)
  const doc = isoDocument(ask, ask.rest[0])
  return (!doc || mayDelete(doc, { uid: uidOf(ask) })) && !wasInForce(ask.find, ask.rest[0])
}
