// What one commit leaves: rules look into the store with what is being written, and as it was before.
import { type Condition, toQuery } from '#backend/documents/admin'
import type { Change, Store, StoredDocument } from '#backend/documents/contract'
import { StoreError } from '#backend/documents/contract'
import { toValue } from '#backend/documents/plain'
import { fieldAt, parsePath, textOf } from '#backend/documents/values'
import type { Data } from '#backend/contract'
import { documentsWith } from './kept-days'
import { typedData } from './kinds'

export const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/'))

type ByValue = ReadonlyMap<string, StoredDocument[]>
const dataOf = (one: StoredDocument): Data => ({
  ...typedData(one),
  id: one.path.slice(one.path.lastIndexOf('/') + 1),
})
function byValue(documents: Iterable<StoredDocument>, field: string, operator: '==' | 'array-contains'): ByValue {
  const holding = new Map<string, StoredDocument[]>()
  const path = parsePath(field)
  for (const one of documents) {
    const value = fieldAt(one.fields, path)
    const all = operator === '==' ? [value] : value && 'arrayValue' in value ? value.arrayValue.values : []
    for (const text of new Set(all?.map((item) => item && textOf(item)))) {
      if (!text) continue
      const same = holding.get(text)
      if (same) same.push(one)
      else holding.set(text, [one])
    }
  }
  return holding
}
/** Questions of one commit that take as long as reading all documents: of 20,000 lots a second. */
const MAX_QUESTIONS = 300

export class CommitView {
  /** What has been read, once each. */
  readonly known = new Map<string, Data | null>()
  /** What the commit makes of each document that it writes. */
  private readonly written = new Map<string, StoredDocument | null>()
  /** The same by collection and id, once a rule has asked for it … */
  private readonly places = new Map<string, Map<string, StoredDocument | null>>()
  private readonly data = new Map<string, Data[]>()
  /** … and by what a field of them holds. */
  private readonly holding = new Map<string, ByValue>()
  /** The same of what is stored, once the commit has asked for a list's entries so often. */
  private readonly lists = new Map<string, { asked: number; found?: ByValue }>()

  private readonly answers = new Map<string, Data[]>()

  constructor(private readonly store: Store) {}

  get isCommit() {
    return this.written.size > 0
  }

  take(changes: readonly Change[]) {
    for (const { path, after } of changes) this.written.set(path, after)
    this.places.clear()
    this.data.clear()
    this.holding.clear()
    this.lists.clear()
    this.answers.clear()
  }

  readonly get = (path: string): Data | null => {
    let data = this.known.get(path)
    if (data === undefined) {
      const document = this.inStore(path)
      this.known.set(path, (data = document && typedData(document)))
    }
    return data
  }

  /** As it lies in the store, whatever its type says. */
  readonly inStore = (path: string): StoredDocument | null => {
    try {
      return this.store.read(path)
    } catch (error) {
      if (!(error instanceof StoreError)) throw error // not a path: no such document
      return null
    }
  }

  /** A document as it will be after the whole commit. */
  readonly after = (path: string): Data | null => {
    const document = this.written.get(path)
    return document === undefined ? this.get(path) : document && typedData(document)
  }

  /** What the commit writes in a collection, by id. */
  private writtenIn(collection: string): ReadonlyMap<string, StoredDocument | null> | undefined {
    if (!this.places.size)
      for (const [path, document] of this.written) {
        const folder = folderOf(path)
        const here = this.places.get(folder) ?? new Map<string, StoredDocument | null>()
        this.places.set(folder, here.set(path.slice(folder.length + 1), document))
      }
    return this.places.get(collection)
  }

  /** What the commit stores in a collection: each of hundreds may look for its own name there. */
  readonly stored = (collection: string): Data[] => {
    let data = this.data.get(collection)
    if (!data) {
      data = [...(this.writtenIn(collection)?.values() ?? [])].flatMap((one) => (one ? [dataOf(one)] : []))
      this.data.set(collection, data)
    }
    return data
  }

  /** Hundreds of documents ask for the same: it is looked up once for all of them. Each gets a list of its own, to add to or sort. */
  private once(when: string, collection: string, where: Condition, look: () => Data[]): Data[] {
    if (!this.written.size) return look()
    const [field, operator, wanted] = where
    const key = JSON.stringify([when, collection, field, operator, toValue(wanted)])
    let found = this.answers.get(key)
    if (!found) this.answers.set(key, (found = look()))
    return [...found]
  }

  /** All documents that held this before the commit. */
  readonly earlier = (collection: string, ...where: Condition): Data[] =>
    this.once('earlier', collection, where, () => this.held(collection, where))

  private held(collection: string, where: Condition): Data[] {
    const [field, operator, wanted] = where
    if (operator !== 'array-contains' || !this.written.size) return documentsWith(this.store, collection, ...where)
    // Each question looks through the index of the lists.
    const key = `${collection} ${field}`
    const list = this.lists.get(key) ?? { asked: 0 }
    this.lists.set(key, list)
    if (++list.asked > MAX_QUESTIONS) list.found ??= byValue(this.store.run(toQuery(collection, {})), field, operator)
    const found = list.found
      ? (list.found.get(textOf(toValue(wanted))) ?? [])
      : this.store.run(toQuery(collection, { where: [where] }))
    return found.map(dataOf)
  }

  /** The same as the commit leaves the documents. */
  readonly find = (collection: string, ...where: Condition): Data[] => {
    const here = this.writtenIn(collection)
    const found = this.earlier(collection, ...where)
    if (!here) return found
    return this.once('after', collection, where, () => [
      ...found.filter(({ id }) => !here.has(id as string)),
      ...this.among(collection, here, where),
    ])
  }

  /** Of what the commit writes, those that hold this. Each of thousands may ask for its own number. */
  private among(collection: string, here: ReadonlyMap<string, StoredDocument | null>, where: Condition): Data[] {
    const [field, operator, wanted] = where
    const documents = () => [...here.values()].filter((one) => one !== null)
    if ((operator !== '==' && operator !== 'array-contains') || field === '__name__') {
      const query = toQuery(collection, { where: [where] })
      return documents()
        .filter((one) => this.store.matches(query, one))
        .map(dataOf)
    }
    const key = [collection, field, operator].join(' ')
    const holding = this.holding.get(key) ?? byValue(documents(), field, operator)
    this.holding.set(key, holding)
    return (holding.get(textOf(toValue(wanted))) ?? []).map(dataOf)
  }
}
