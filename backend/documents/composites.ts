// The hosted service answers a query over several fields only with a composite index that was declared to it. This
// finds what a query needs there, and keeps the file that declares it (the format of its own tools).
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { StoreError } from './contract'
import type { CompiledQuery, Condition } from './query'

interface IndexField {
  fieldPath: string
  order?: 'ASCENDING' | 'DESCENDING'
  arrayConfig?: 'CONTAINS'
}
interface Composite {
  collectionGroup: string
  queryScope: 'COLLECTION' | 'COLLECTION_GROUP'
  fields: IndexField[]
}
interface Override {
  collectionGroup: string
  fieldPath: string
  indexes: { order?: string; arrayConfig?: string; queryScope: string }[]
}
export interface Declaration {
  indexes: Composite[]
  fieldOverrides: Override[]
}

const name = '__name__'
const scope = 'COLLECTION_GROUP'
/** The hosted service takes no more. */
const most = 1000

/** Fields that the index of one alternative must have; fewer than two need no composite. */
function fieldsFor({ orders }: CompiledQuery, conditions: Condition[], summed: string[]): IndexField[] {
  const fixed = new Set(conditions.filter(({ operator }) => operator === '=').map(({ field }) => field))
  const contained = new Set(conditions.filter(({ operator }) => operator === 'contains').map(({ field }) => field))
  const sorted = orders.filter(({ field }) => !fixed.has(field))
  const named = sorted.findIndex(({ field }) => field === name)
  // The document's name is always the last column, in the direction of the one before it.
  const own = named > 0 && sorted[named]!.descending !== sorted[named - 1]!.descending
  const ordered = sorted.slice(0, own ? named + 1 : Math.max(named, 0))
  const more = summed.filter((field) => !fixed.has(field) && ordered.every((order) => order.field !== field))
  const filters: IndexField[] = [
    ...[...fixed]
      .filter((field) => field !== name)
      .sort()
      .map((fieldPath) => ({ fieldPath, order: 'ASCENDING' as const })),
    ...[...contained].map((fieldPath) => ({ fieldPath, arrayConfig: 'CONTAINS' as const })),
  ]
  // Equalities alone are answered from the indexes that every field has by itself.
  if (!ordered.length && !more.length) return filters.slice(0, 1)
  return [
    ...filters,
    ...ordered.map(({ field, descending }) => ({
      fieldPath: field,
      order: descending ? ('DESCENDING' as const) : ('ASCENDING' as const),
    })),
    ...more.map((fieldPath) => ({ fieldPath, order: 'ASCENDING' as const })),
  ]
}

/** What the query needs beyond the indexes that the hosted service makes by itself. */
export function neededIndexes(query: CompiledQuery, summed: string[] = []): Declaration {
  const collectionGroup = query.collection.slice(query.collection.lastIndexOf('/') + 1)
  const declaration: Declaration = { indexes: [], fieldOverrides: [] }
  for (const conditions of query.branches) {
    const fields = fieldsFor(query, conditions, summed)
    if (fields.length > 1)
      declaration.indexes.push({ collectionGroup, queryScope: query.group ? scope : 'COLLECTION', fields })
    else if (query.group && fields[0] && fields[0].fieldPath !== name)
      declaration.fieldOverrides.push({
        collectionGroup,
        fieldPath: fields[0].fieldPath,
        indexes: [
          { order: 'ASCENDING', queryScope: 'COLLECTION' },
          { order: 'DESCENDING', queryScope: 'COLLECTION' },
          { arrayConfig: 'CONTAINS', queryScope: 'COLLECTION' },
          { order: 'ASCENDING', queryScope: scope },
          { order: 'DESCENDING', queryScope: scope },
          { arrayConfig: 'CONTAINS', queryScope: scope },
        ],
      })
  }
  return declaration
}

const textOf = ({ collectionGroup, queryScope, fields }: Composite) =>
  [collectionGroup, queryScope, ...fields.map((one) => `${one.fieldPath} ${one.order ?? one.arrayConfig}`)].join('\n')
const overrideOf = ({ collectionGroup, fieldPath }: Override) => `${collectionGroup}\n${fieldPath}`

export class CompositeIndexes {
  private known = new Set<string>()

  /** With `strict`, a query whose index is not in the file is refused, as the hosted service would. */
  constructor(
    private readonly file: string | undefined,
    private readonly strict: boolean,
  ) {
    this.learn(this.read())
  }

  private read(): Declaration {
    const { file } = this
    if (!file || !existsSync(file)) return { indexes: [], fieldOverrides: [] }
    try {
      const { indexes = [], fieldOverrides = [] } = JSON.parse(readFileSync(file, 'utf8')) as Partial<Declaration>
      return { indexes, fieldOverrides }
    } catch (error) {
      console.warn(`${file} cannot be read, and is written anew:`, String(error)) // a power cut may leave it empty
      return { indexes: [], fieldOverrides: [] }
    }
  }

  private learn({ indexes, fieldOverrides }: Declaration) {
    this.known = new Set([...indexes.map(textOf), ...fieldOverrides.map(overrideOf)])
  }

  meet(query: CompiledQuery, summed?: string[]) {
    const { indexes, fieldOverrides } = neededIndexes(query, summed)
    const missing = [...indexes.map(textOf), ...fieldOverrides.map(overrideOf)].find((text) => !this.known.has(text))
    if (missing === undefined) return
    if (this.strict)
      throw new StoreError('FAILED_PRECONDITION', `The query requires an index: ${missing.replaceAll('\n', ', ')}`)
    if (!this.file || this.known.size >= most) return
    const declared = this.read() // others may write the same file
    for (const one of indexes)
      if (!declared.indexes.some((other) => textOf(other) === textOf(one))) declared.indexes.push(one)
    for (const one of fieldOverrides)
      if (!declared.fieldOverrides.some((other) => overrideOf(other) === overrideOf(one)))
        declared.fieldOverrides.push(one)
    declared.indexes.sort((a, b) => (textOf(a) < textOf(b) ? -1 : 1))
    declared.fieldOverrides.sort((a, b) => (overrideOf(a) < overrideOf(b) ? -1 : 1))
    this.learn(declared)
    try {
      writeFileSync(`${this.file}.new`, `${JSON.stringify(declared, null, 2)}\n`)
      renameSync(`${this.file}.new`, this.file)
    } catch (error) {
      console.warn('A needed index is not written down:', String(error)) // on a full disk people still read
    }
  }
}
