// Asks the rules of each field: for one caller in one moment, of a read, a query or a whole commit.
import type { Change, Query, Store, StoredDocument } from '#backend/documents/contract'
import { StoreError, tooMuch } from '#backend/documents/contract'
import { type CompiledQuery, compileQuery } from '#backend/documents/query'
import { fromFields, Reference } from '#backend/documents/plain'
import type { Find } from '#backend/documents/typed'
import { parsePath } from '#backend/documents/values'
import { loadAll } from '#backend/fields'
import type { Pace } from '#backend/pace'
import type { Caller, Data } from '#backend/contract'
import { CommitView, folderOf } from './commit-view'
import { gated } from './gate'
import { gainedBy, awaitsPassword, rightsHeldBy } from './kept-rights'
import { hasRight, type Right, type Rights } from '#utils/account/rights'
import { PERSONNEL } from '#records/personnel'
import { answerOfRule, noteUnless, refuse } from './refusal'
import { rightsCollections, givingPlaces } from './rights-given'
import { isPlainId } from '#utils/text'
import type { Ask, Opening, Others, Rule, Rules } from './index'
import { type Asker, isAdmin, isStation } from './people'
import { Holdings } from './held'
import { asShown, ofOtherKind, typedData } from './kinds'

interface Entry {
  rule: Rule
  names: string[]
}

// Ids and their names become a star: `a/{x}/b`, `a/17/b`.
const pattern = (collection: string) =>
  collection
    .split('/')
    .map((part, i) => (i % 2 ? '*' : part))
    .join('/')

let loaded: Promise<Map<string, Entry>> | undefined
/** Collections without a rule that were asked for: each is reported once. */
const unknown = new Set<string>()

async function load() {
  const entries = new Map<string, Entry>()
  for (const file of await loadAll('rules'))
    for (const [collection, rule] of Object.entries(gated((file.rules ?? {}) as Rules))) {
      const key = pattern(collection)
      if (entries.has(key)) throw new Error(`Two access rules for ${collection}`)
      const names = collection.split('/').filter((_, i) => i % 2)
      entries.set(key, { rule, names: names.map((name) => name.slice(1, -1)) })
    }
  return entries
}

/** A rule stumbled over a record that no page writes. */
const UNCLEAR = 'Mục này có chỗ thiếu hoặc ghi sai, máy chủ không xét được: xem lại, hoặc báo quản trị viên.'

const NOT_OPEN =
  'Bạn chưa được làm việc này. Nếu là việc của bạn: đổi mật khẩu (bấm tên mình ở góc trên), quyền mở ngay.'

/** A rule asked what a query does not say of its results. */
class Unsaid extends Error {}
const unsaid = () => {
  throw new Unsaid()
}

/** What every result of one alternative holds, by field: the very conditions by which the store searches. */
const demanded = (branch: CompiledQuery['branches'][number]) =>
  new Map(
    branch.flatMap(({ field, operator, value }): [string, unknown][] => {
      const plain = fromFields({ value }).value
      return operator === '=' ? [[field, plain]] : operator === 'contains' ? [[field, [plain]]] : []
    }),
  )

/** A result of a query, as far as its conditions tell. */
const anyResult = (fields: Map<string, unknown>) =>
  new Proxy<Data>(
    {},
    {
      get: (_, name) => (fields.has(String(name)) ? fields.get(String(name)) : unsaid()),
      has: unsaid,
      ownKeys: unsaid,
    },
  )

/** Does it find, sort or add up by one of these fields? */
const asksBy = ({ where, orderBy }: Query['structuredQuery'], summed: readonly string[], fields: readonly string[]) => {
  if (summed.some((name) => fields.includes(parsePath(name)[0]!))) return true
  const names = JSON.stringify([where, orderBy]).matchAll(/"fieldPath":("(?:[^"\\]|\\.)*")/g)
  return [...names].some(([, name]) => fields.includes(parsePath(JSON.parse(name!) as string)[0]!))
}

/** What most people see of a document: one for all of them, so that its message is made once. */
const withoutClosed = new WeakMap<StoredDocument, StoredDocument>()

/** The rules, asked by one caller in one moment. */
export class Judge {
  private readonly view: CommitView
  private readonly get: CommitView['get']
  /** The words of the last refusal. */
  private why = ''

  constructor(
    private readonly entries: Map<string, Entry>,
    private readonly store: Store,
    private readonly caller: Caller | null,
    private readonly others: Others,
  ) {
    this.view = new CommitView(store)
    this.get = this.view.get
  }

  /** The documents that decided, beside those that were asked for. */
  get known() {
    return this.view.known
  }

  private rights?: Rights
  private readonly mine = () => (this.rights ??= rightsHeldBy(this.store, this.caller))
  private readonly may = (reading: boolean) => (right: Right) => hasRight(this.mine(), right, reading)
  private get asker(): Asker {
    return { caller: this.caller, get: this.get, may: this.may(false) }
  }

  private ask(way: 'read' | 'write', path: string, now: StoredDocument | null, next: StoredDocument | null): boolean {
    const parts = path.split('/')
    const id = parts.pop()!
    let doc: Data | null | undefined
    let after: Data | null | undefined
    // A long list that somebody reads is not looked through for it.
    const dataOf = way === 'write' ? typedData : ({ fields }: StoredDocument) => fromFields(fields)
    return this.decide(way, parts.join('/'), {
      id,
      get doc() {
        return (doc ??= now && dataOf(now))
      },
      get next() {
        return (after ??= next && dataOf(next))
      },
    })
  }

  private decide(way: 'read' | 'write', collection: string, about: Pick<Ask, 'id' | 'doc' | 'next'>): boolean {
    const entry = this.find(collection)
    this.why = ''
    if (!entry) return false
    const { rule, names } = entry
    const { caller, get, others } = this
    const { after, stored, earlier } = this.view
    const may = this.may(way === 'read')
    const parts = collection.split('/')
    const find = ((where, ...holds) => {
      if (!this.view.isCommit || where === PERSONNEL || rightsCollections.has(where)) return earlier(where, ...holds)
      const found = this.view.find(where, ...holds)
      return where === collection ? found.filter(({ id }) => id !== about.id) : found
    }) as Find
    const readsAll: Ask['readsAll'] = (name) => this.mayQuery({ collection: name, group: false, branches: [[]] })
    const shown = { caller, may, get, after, stored, find, earlier, readsAll, ...others }
    const ask = Object.defineProperties(shown as Ask, {
      ...Object.getOwnPropertyDescriptors(about),
      above: {
        get: () =>
          Object.fromEntries(names.map((name, i) => [name, parts[i * 2 + 1] === '*' ? unsaid() : parts[i * 2 + 1]])),
      },
    })
    try {
      const answer = answerOfRule(() => rule[way](ask))
      if (answer !== true) this.why = answer
      return answer === true
    } catch (error) {
      if (error instanceof Unsaid) return false
      console.error(`The access rule of ${collection} failed:`, error)
      if (way === 'write') this.why = UNCLEAR
      return false
    }
  }

  private find(collection: string): Entry | undefined {
    const key = pattern(collection)
    const entry = this.entries.get(key)
    if (!entry && !unknown.has(key)) {
      unknown.add(key)
      console.warn(`No access rule names the collection ${key}: it is closed.`)
    }
    return entry
  }

  private refused(way: string, path: string, why = this.why) {
    const { uid } = this.caller ?? {}
    return refuse(way, path, uid, why || (uid && awaitsPassword(this.store, uid) ? NOT_OPEN : ''))
  }

  mayRead(path: string, document: StoredDocument | null): boolean {
    return this.ask('read', path, document, null)
  }

  /** Whose closed fields the caller sees, by collection. */
  private readonly openings = new Map<string, Opening>()
  private openingOf(collection: string): Opening {
    let opening = this.openings.get(collection)
    if (!opening) {
      const to = this.entries.get(pattern(collection))?.rule.closed?.to
      this.openings.set(collection, (opening = to?.(this.asker) ?? true))
    }
    return opening
  }

  /** The document without what the caller may not see of it. */
  shown(document: StoredDocument): StoredDocument {
    const { path } = document
    const opening = this.openingOf(folderOf(path))
    if (opening === true) return document // a long list is not read for this
    const { fields } = document
    const field = (name: string) => (name in fields ? fromFields({ name: fields[name]! }).name : undefined)
    if (opening(path.slice(path.lastIndexOf('/') + 1), field)) return document
    let rest = withoutClosed.get(document)
    if (!rest) {
      const closed = this.entries.get(pattern(folderOf(path)))!.rule.closed!.fields
      const left = Object.entries(fields).filter(([name]) => !closed.includes(name))
      withoutClosed.set(document, (rest = { ...document, fields: Object.fromEntries(left) }))
    }
    return rest
  }

  /** May the caller read whatever lies where the query looks? */
  readsAll(query: Query) {
    return this.mayQuery({ ...compileQuery(query), branches: [[]] })
  }

  /** Refuses a query by what it asks for, whatever the documents hold. `summed`: fields of which it wants sum or mean. */
  checkQuery(query: Query, summed: readonly string[] = []) {
    const compiled = compileQuery(query)
    if (!this.mayQuery(compiled) || !this.mayAskBy(query, summed, compiled))
      throw this.refused('reading', compiled.collection)
  }

  private looksAt({ collection, group }: Pick<CompiledQuery, 'collection' | 'group'>) {
    return group ? [...this.entries.keys()].filter((key) => key.split('/').at(-1) === collection) : [collection]
  }

  /** Whoever could list people by a closed field, or add up one person's, would learn what it holds. */
  private mayAskBy({ structuredQuery }: Query, summed: readonly string[], compiled: CompiledQuery) {
    return this.looksAt(compiled).every((collection) => {
      const fields = this.entries.get(pattern(collection))?.rule.closed?.fields
      return !fields || !asksBy(structuredQuery, summed, fields) || this.openingOf(collection) === true
    })
  }

  private mayQuery(compiled: Pick<CompiledQuery, 'collection' | 'group' | 'branches'>) {
    const looksAt = this.looksAt(compiled)
    const { branches } = compiled
    const mayAll = (branch: CompiledQuery['branches'][number]) => {
      const fields = demanded(branch)
      const about = {
        get id() {
          const name = fields.get('__name__')
          return name instanceof Reference ? name.path.split('/').at(-1)! : unsaid()
        },
        doc: anyResult(fields),
        next: null,
      }
      return looksAt.every((one) => this.decide('read', one, about))
    }
    // What can have no results is no way around the question.
    return looksAt.length > 0 && (branches.length ? branches : [[]]).every(mayAll)
  }

  checkRead(path: string, document: StoredDocument | null) {
    if (!this.mayRead(path, document)) throw this.refused('reading', path)
  }

  checkWrites(changes: Change[]) {
    this.view.take(changes)
    const holdings = new Holdings(changes, this.view)
    this.checkNames(changes, holdings)
    this.checkKinds(changes, holdings)
    this.checkReturns(changes)
    for (const { path, before, after } of changes) {
      // A colleague has deleted it already. Whoever may not look there learns nothing by it.
      const isGone = !before && !after && this.mayRead(path, null)
      if (!isGone && !this.ask('write', path, before, after)) throw this.refused(after ? 'writing' : 'deleting', path)
    }
    this.checkRights(changes)
    this.checkHeld(changes, holdings)
    this.checkPace(changes)
  }

  private checkPace(changes: Change[]) {
    const made = new Map<Pace, number>()
    for (const { path, before, after } of changes) {
      const pace = !before && after && this.entries.get(pattern(folderOf(path)))?.rule.pace
      if (pace) made.set(pace, (made.get(pace) ?? 0) + 1)
    }
    for (const [pace, count] of made) if (!pace.take(this.caller?.uid ?? '', count)) throw tooMuch()
  }

  /** Many documents lie under the code of what they tell of. Administrators bring old ones back as they were called. */
  private checkNames(changes: Change[], holdings: Holdings) {
    const odd = changes.find(({ path, before, after }) => {
      const isNew = !before && !!after && !isPlainId(path.slice(path.lastIndexOf('/') + 1))
      return isNew && !holdings.cameBack({ path, after })
    })
    if (!odd || isAdmin(this.asker)) return
    const id = odd.path.slice(odd.path.lastIndexOf('/') + 1)
    throw this.refused('writing', odd.path, `Mã "${id}" có dấu cách hoặc dấu ẩn thừa: gõ lại.`)
  }

  /** Administrators bring old ones back. */
  private checkReturns(changes: Change[]) {
    const back = changes.find(({ path, before, after }) => {
      const { once } = this.entries.get(pattern(folderOf(path)))?.rule ?? {}
      if (before || !after || !once) return false
      const others = once === true ? [] : once.map((name) => `${name}${path.slice(path.lastIndexOf('/'))}`)
      return [path, ...others].some((one) => this.store.wasDeleted(one)) || others.some((one) => this.get(one))
    })
    if (!back || isAdmin(this.asker)) return
    throw this.refused('writing', back.path, 'Mục này đã lên máy chủ từ lần gửi trước, rồi có người xóa.')
  }

  /** Nobody brings about a right that he may not give. */
  private checkRights(changes: Change[]) {
    const source = changes.find(({ path }) => givingPlaces.has(folderOf(path)))
    if (!this.caller || !source) return
    const written = Object.fromEntries(changes.map(({ path, after }) => [path, after && typedData(after)]))
    const gain = gainedBy(this.store, this.caller.uid, written)
    if (!gain) return
    noteUnless(false, `it would bring about "${gain}"`)
    const words = 'Việc này đem lại một quyền mà bạn không được trao: hãy nhờ quản trị viên.'
    throw this.refused('writing', source.path, words)
  }

  /** Asked first: rules may trust the kinds of what they look at. Stations leave null for a text, and a number for a code. */
  private checkKinds(changes: Change[], holdings: Holdings) {
    for (const change of isStation(this.asker) ? changes.map(asShown) : changes) {
      const kind = pattern(folderOf(change.path))
      const [odd] = holdings.binned(change).flatMap((one) => ofOtherKind(pattern(folderOf(one.path)), one) ?? [])
      const faultOf = (one: Change) => odd ?? ofOtherKind(kind, one)
      const fault = faultOf(change)
      if (!fault || holdings.earlierOnes(change).some((before) => !faultOf({ ...change, before }))) continue
      noteUnless(false, fault)
      throw this.refused('writing', change.path, fault)
    }
  }

  private checkHeld(changes: Change[], holdings: Holdings) {
    for (const change of changes) {
      const declaration = this.entries.get(pattern(folderOf(change.path)))?.rule.holds
      const offence = declaration && holdings.offenceOf(declaration, change)
      if (!offence) continue
      if ('text' in offence) throw new StoreError('INVALID_ARGUMENT', offence.text)
      noteUnless(false, `only the server writes "${offence.own}"`)
      throw this.refused('writing', change.path)
    }
  }
}

/** Gives a judge for each question; the rules are loaded once. */
export async function openRules(
  store: Store,
  others: Others = { file: () => null, fileAt: () => null, live: () => null },
): Promise<(caller: Caller | null) => Judge> {
  const entries = await (loaded ??= load())
  return (caller) => new Judge(entries, store, caller, others)
}
