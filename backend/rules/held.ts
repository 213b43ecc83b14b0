// What records may hold (`records/declaration`), asked of what a write changes, whoever writes.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { Condition } from '#backend/documents/admin'
import type { Change, Fields, StoredDocument, Value } from '#backend/documents/contract'
import { fromFields } from '#backend/documents/plain'
import type { Declaration, Held } from '#records/declaration'
import { EQUIPMENT_PLANS } from '#records/equipment-sheets'
import { ISO_DOCUMENTS, ISO_VERSIONS } from '#records/iso-documents'
import { ISO_RECORDS, ISO_RECORD_VERSIONS } from '#records/iso-records'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { C_GOI } from '#records/procurement'
import { movedFrom } from '#records/shared-register'
import { addDays, today } from '#utils/dates'
import { faultsOf, isOther, repeatedIn, withoutOld } from '#utils/documents/declared'
import { isDocumentId } from '#utils/text'
import { newEntries } from './added'
import { shownFields } from './kinds'
import { isNotAhead } from './people'
import { folderOf } from './commit-view'

/** The documents as the commit leaves them, and what a collection held before. */
interface Seen {
  after: (path: string) => Data | null
  earlier: (collection: string, ...where: Condition) => Data[]
  inStore: (path: string) => StoredDocument | null
}

/** `own`: a field that only the server writes. */
type Offence = { own: string } | { text: string }

const keyOf = (folder: string, name: string, value: Value) => `${folder} ${name} ${JSON.stringify(value)}`
const plain = (value: Value | undefined) => value && fromFields({ value }).value
/** What forms write into fields that nobody has filled yet. */
const EMPTY = new Set(['null', '""', 'false', '[]', '{}'])
const isEmpty = (value: Value | undefined) => EMPTY.has(JSON.stringify(plain(value) ?? null))
const differ = (was: Value | undefined, is: Value | undefined) =>
  was !== is && !isDeepStrictEqual(was, is) && !isDeepStrictEqual(plain(was), plain(is)) // 5 and 5.0

/** Copies: the collection of what they begin with or keep, and the field that names it. */
const COPY_OF: Partial<Record<string, readonly [from: string, field: string]>> = {
  [C_GOI]: [C_GOI, 'sao_tu'],
  [ISO_DOCUMENTS]: [ISO_DOCUMENTS, 'revisionOfDocId'],
  [ISO_VERSIONS]: [ISO_DOCUMENTS, 'parentDocId'],
  [ISO_RECORD_VERSIONS]: [ISO_RECORDS, 'parentRecordId'],
}

/** A record that comes back: as it lies there, or as pages were shown it. */
function asItStood(fields: Fields, after: StoredDocument): Fields {
  const shown = shownFields(after.path, fields)
  const same = Object.entries(after.fields).filter(([name, value]) => isDeepStrictEqual(value, shown[name]))
  return { ...fields, ...Object.fromEntries(same) }
}
/** By which people know what lies in a bin. */
const CODES = ['batchNo', 'recordCode', 'code']
const fieldsIn = (value: Value | undefined): Fields => (value && 'mapValue' in value && value.mapValue.fields) || {}

/** Next steps are judged where they are confirmed. */
const namesOf = ({ holds, texts = [], lists = [], maps = [], tables = [], server = [] }: Declaration) =>
  new Set([...Object.keys(holds), ...texts, ...lists, ...maps, ...tables, ...server, 'buocTiep'])

/** One commit's values. */
export class Holdings {
  private known?: Set<string>

  constructor(
    private readonly changes: Change[],
    private readonly at: Seen,
  ) {}

  /** What is wrong with the document; values that stood there before are no reason to refuse it. */
  offenceOf(declaration: Declaration, { path, before, after }: Change): Offence | undefined {
    if (!after) return undefined
    const found = this.judge(declaration, before?.fields, after)
    if (!found || before) return found
    const known = this.broughtAlong({ path, after })
    return known ? this.judge(declaration, known, after) : found
  }

  /** What a new record takes over: nobody types anew what a copy, or one that was there before, has. */
  private broughtAlong({ path, after }: Pick<Change, 'path' | 'after'>): Fields | undefined {
    return after ? (this.cameBack({ path, after }) ?? this.copiedBy(after)) : undefined
  }

  /**
   * A record that comes back from the bin, or moves over from an older register, was there before: nobody changes what
   * lies in either.
   */
  cameBack({ path, after }: Pick<Change, 'path' | 'after'>): Fields | undefined {
    if (!after) return undefined
    const folder = folderOf(path)
    const older = movedFrom(path.slice(folder.length + 1), plain(after.fields.migratedFrom))
    const moved = older && this.at.inStore(older)
    if (moved) return asItStood(moved.fields, after)
    const entries = this.at.earlier(TRASH_COLLECTION, 'originalId', '==', path.slice(folder.length + 1))
    const entry = entries.find(({ originalCollection }) => originalCollection === folder)
    const stored = entry && this.at.inStore(`${TRASH_COLLECTION}/${String(entry.id)}`)
    return stored ? asItStood(fieldsIn(stored.fields.originalData), after) : undefined
  }

  /** What an entry of the bin makes of its record: another shape would come back from there, and be found by no question. */
  binned({ path, after }: Change): Change[] {
    if (!after || folderOf(path) !== TRASH_COLLECTION) return []
    const { originalCollection, originalId, originalData } = after.fields
    const record = `${String(plain(originalCollection))}/${String(plain(originalId))}`
    const binned = { ...after, path: record, fields: fieldsIn(originalData) }
    return [{ path: record, before: this.at.inStore(record), after: binned }]
  }

  private copiedBy({ path, fields }: StoredDocument): Fields | undefined {
    const fieldsOf = (collection: string, id: Value | undefined) => {
      const name = plain(id) as string
      return isDocumentId(name) ? this.at.inStore(`${collection}/${name}`)?.fields : undefined
    }
    const folder = folderOf(path)
    const [from, field] = COPY_OF[folder] ?? []
    if (from && field) return fieldsOf(from, fields[field])
    // A year's list holds all devices as they stand in the register.
    if (folder !== EQUIPMENT_PLANS || !fields.thietBi || !('arrayValue' in fields.thietBi)) return undefined
    const values = (fields.thietBi.arrayValue.values ?? []).flatMap((row): Value[] => {
      const device = 'mapValue' in row && fieldsOf(LAB_EQUIPMENT, row.mapValue.fields?.id)
      return device ? [{ mapValue: { fields: device } }] : []
    })
    return { thietBi: { arrayValue: { values } } }
  }

  /** What a new document was before: in the bin, in an older register, or under another id that the same commit writes. */
  earlierOnes({ path, before, after }: Change): StoredDocument[] {
    if (before || !after) return []
    const known = this.broughtAlong({ path, after })
    return [
      ...(known ? [{ ...after, fields: known }] : []),
      ...this.changes.flatMap((one) => (folderOf(one.path) === folderOf(path) && one.before ? [one.before] : [])),
    ]
  }

  /** What the documents of the commit held before: a record that moves to another id, or begins a new period, brings it. */
  private brings(folder: string, name: string, value: Value) {
    this.known ??= new Set(
      this.changes.flatMap(({ path, before }) =>
        Object.entries(before?.fields ?? {}).map(([field, held]) => keyOf(folderOf(path), field, held)),
      ),
    )
    return this.known.size > 0 && this.known.has(keyOf(folder, name, value))
  }

  private judge(declaration: Declaration, old: Fields | undefined, { path, fields: now }: StoredDocument) {
    // Never taken over from another record: "approved" would be.
    const own = declaration.server?.find(
      (name) => differ(old?.[name], now[name]) && !(isEmpty(old?.[name]) && isEmpty(now[name])),
    )
    if (own) return { own }

    const { orderedBy = '' } = declaration
    if (isEmpty(now[orderedBy]) && !isEmpty(old?.[orderedBy])) return { text: `${orderedBy}: không được xóa` }
    // Lists begin with the newest, and some end there: only the server's times compare, and none lies ahead.
    const made = orderedBy === 'createdAt' && differ(old?.createdAt, now.createdAt) && plain(now.createdAt)
    if (made && !(made instanceof Date && isNotAhead(+made)))
      return { text: 'createdAt: không phải là giờ của máy chủ' }
    const folder = folderOf(path)
    const changed: Fields = {}
    const { holds } = declaration
    for (const name of namesOf(declaration))
      if (name in now && differ(old?.[name], now[name]) && (old || !this.brings(folder, name, now[name]!)))
        changed[name] = now[name]!
    const written = fromFields(changed)
    const repeated = repeatedIn(declaration, written)
    const held = holds as Record<string, Held | undefined>
    const values = withoutOld(declaration, written, (name) => plain(old?.[name]), isDeepStrictEqual)
    const whole = declaration.rising ? fromFields(now) : values
    // A device whose clock runs ahead at midnight writes tomorrow.
    const fault = faultsOf(declaration, values, addDays(today(), 1), whole).find(({ unlikely }) => !unlikely)
    if (fault) return { text: fault.text }
    const [again] = repeated.length ? newEntries(repeatedIn(declaration, fromFields(old ?? {})), repeated) : []
    if (again) return { text: `${held[again.field]?.label ?? again.field}: có hai lần "${again.name}"` }
    if (declaration.others) {
      const named = namesOf(declaration)
      const other = Object.keys(now).find(
        (name) => !named.has(name) && !isOther(plain(now[name])) && differ(old?.[name], now[name]),
      )
      if (other) return { text: `${other}: không phải là chữ` }
    }
    // What a record was made of may have gone while it lay in the bin, and be used by others: it names it anew.
    const isBack = !isEmpty(old?.deletedAt) && isEmpty(now.deletedAt)
    for (const name in isBack ? held : values) {
      const [value, before] = isBack ? [plain(now[name])] : [values[name], plain(old?.[name])]
      const lost = held[name] && this.lostIn(held[name], value, before)
      const first = isBack ? '. Khôi phục mục đó trước; nếu đã xóa hẳn thì lập lại từ đầu.' : ''
      if (lost) return { text: lost + first }
    }
    return undefined
  }

  /** What a field names that is not there, or in the bin, in words; `before`: what it named, which may be gone by now. */
  private lostIn(held: Held, value: unknown, before?: unknown): string | undefined {
    if (held.is === 'rows')
      return (value as Data[] | null)
        ?.flatMap((row) => Object.entries(held.of).map(([name, one]) => this.lostIn(one, row[name])))
        .find(Boolean)
    if (held.is !== 'reference') return undefined
    const known = new Set([before ?? []].flat())
    const faultOf = (id: string) => {
      const named = isDocumentId(id) ? this.at.after(`${held.to}/${id}`) : null
      if (!named) return `không có "${id}"`
      return named.deletedAt ? `"${String(CODES.map((code) => named[code]).find(Boolean) ?? id)}" đã xóa` : undefined
    }
    const fault = ([value ?? []].flat() as string[]).flatMap((id) => (id && !known.has(id) && faultOf(id)) || [])[0]
    return fault && `${held.label}: ${fault}`
  }
}
