// A record that one person edits as a whole and that saves itself some time after the last change. Only one save runs at
// a time, and none writes over what somebody else has saved meanwhile (`NewerVersion`).
import { db, doc } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { saySame } from '#utils/together/merge'
import { sentAgain } from '#utils/documents/once'
import { NewerVersion, saveVersion } from './versioned-save'

/** `conflict` and `failed`: the changes are still here, and nowhere else. */
export type DraftState = 'saved' | 'waiting' | 'saving' | 'conflict' | 'failed'

export interface DraftEvents<Doc> {
  /** What each save adds: who and when. */
  stamps: () => object
  state: (state: DraftState) => void
  /** What is stored now. */
  saved: (id: string, stored: Doc & { _ver: number }) => void
  /** `rest`: what was changed besides the refused fields has been saved. */
  failed: (error: unknown, id: string, rest?: boolean) => void
}

/** Fields with their values as text: the record itself is changed in place. */
type Texts = Map<string, string | undefined>
const textsOf = (record: object | null): Texts =>
  new Map(Object.entries(record ?? {}).map(([name, value]) => [name, JSON.stringify(value)]))
const isRefusal = (error: unknown) =>
  ['permission-denied', 'invalid-argument', 'failed-precondition'].includes((error as { code?: string })?.code ?? '')

/** What the store takes for one document, with room for its own marks. */
const MAX_BYTES = 1_000_000

export class VersionedDraft<Doc extends object> {
  id = ''
  doc: Doc | null = null
  version = 0
  state: DraftState = 'saved'
  /** Why the last save failed. */
  failure: unknown
  events?: DraftEvents<Doc>
  private edits = 0
  private stored: Texts = new Map()
  private refused: Texts = new Map()
  private timer: ReturnType<typeof setTimeout> | undefined
  private running: Promise<boolean> | undefined

  constructor(
    readonly collection: string,
    readonly delay = 1500,
    /** May what a colleague has saved stand beside what was changed here, in other fields? These are the names of all. */
    readonly goTogether: (names: string[]) => boolean = () => false,
    /** A field that both have changed, with what each of them did; undefined where that cannot be. */
    readonly putTogether: (name: string, shown: any, mine: any, stored: any) => unknown = () => undefined,
  ) {}

  /** There are changes that are not stored. */
  get unsaved() {
    return this.edits > 0
  }

  /** Takes another record; changes of the former one that were not saved are dropped. */
  open(id: string, record: Doc | null, version = 0) {
    clearTimeout(this.timer)
    Object.assign(this, { id, doc: record, version, edits: 0, stored: textsOf(record), refused: new Map() })
    this.tell('saved')
  }
  close() {
    this.open('', null)
  }

  /** Say it after every change of `doc`. */
  changed() {
    if (!this.doc) return
    this.edits++
    if (this.state !== 'saving') this.tell('waiting')
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.save(), this.delay)
  }

  /** Saves now. True when nothing is left to be saved; never fails. */
  async save(): Promise<boolean> {
    clearTimeout(this.timer)
    while (this.running) await this.running
    if (!this.doc || !this.unsaved) return true
    this.running = this.once(this.doc)
    const done = await this.running
    this.running = undefined
    return done && this.save()
  }

  private async once(record: Doc) {
    const { id, version, edits } = this
    const isOpen = () => this.doc === record
    const texts = textsOf(record)
    this.tell('saving')
    try {
      const next = { ...record, ...this.events?.stamps() }
      if (new TextEncoder().encode(JSON.stringify(next)).length > MAX_BYTES)
        throw new Error('hồ sơ đã lớn hơn 1 MB — hãy bớt chữ ở các ô dài hoặc gỡ bản đã đọc')
      const saved = await sentAgain(() => saveVersion(doc(db, this.collection, id), next, version))
      if (isOpen()) {
        Object.assign(this, { version: saved, stored: texts, refused: new Map() })
        this.edits -= edits // those that came in meanwhile are left
        this.tell(this.unsaved ? 'waiting' : 'saved')
      }
      this.events?.saved(id, { ...next, _ver: saved })
      return true
    } catch (error) {
      if (isOpen() && error instanceof NewerVersion && this.takeIn(error.stored)) return true // and save again
      this.failure = error
      const rest = isOpen() && isRefusal(error) && (await this.saveRest(record, texts))
      if (isOpen()) this.tell((error as Error)?.name === 'NewerVersion' ? 'conflict' : 'failed')
      this.events?.failed(error, id, rest)
      return false
    }
  }

  /** What a colleague has saved in other fields than those that were changed here. */
  private takeIn(newer: Record<string, unknown> = {}) {
    const here = this.doc as Record<string, unknown>
    const marks = { _ver: 0, ...this.events?.stamps() }
    const changedIn = (record: Record<string, unknown>) =>
      Object.keys(record).filter((name) => {
        const before = this.stored.get(name)
        return !(name in marks) && !saySame({ [name]: before && JSON.parse(before) }, { [name]: record[name] })
      })
    const [theirs, own] = [changedIn(newer), changedIn(here)]
    if (!newer._ver || !this.goTogether([...theirs, ...own])) return false
    const taken = new Map(theirs.map((name) => [name, newer[name]]))
    for (const name of own.filter((one) => taken.has(one))) {
      const shown = this.stored.get(name)
      const both = this.putTogether(name, shown && JSON.parse(shown), here[name], newer[name])
      if (!both) return false
      taken.set(name, both)
    }
    for (const [name, value] of taken) {
      here[name] = value
      this.stored.set(name, JSON.stringify(newer[name]))
    }
    this.version = Number(newer._ver)
    return true
  }

  /** A refused value would keep everything from being saved that is typed after it. */
  private async saveRest(record: Doc, texts: Texts) {
    const changed = [...texts].filter(([name, text]) => text !== this.stored.get(name))
    const kept = changed.filter(([name, text]) => this.refused.get(name) === text).map(([name]) => name)
    this.refused = new Map(changed)
    if (!kept.length || kept.length === changed.length) return false
    try {
      const next = { ...record, ...this.events?.stamps() }
      const version = await saveVersion(doc(db, this.collection, this.id), next, this.version, kept)
      if (this.doc !== record) return true
      this.version = version
      for (const [name, text] of changed) if (!kept.includes(name)) this.stored.set(name, text)
      return true
    } catch {
      return false // the first refusal is told
    }
  }

  private tell(state: DraftState) {
    this.state = state
    this.events?.state(state)
  }
}

/** Nothing typed is lost by leaving the page: it is saved when the page goes out of sight, and the browser asks. */
export function saveBeforeLeaving(...drafts: VersionedDraft<any>[]) {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') for (const draft of drafts) void draft.save()
  })
  addEventListener('online', () => {
    for (const draft of drafts) if (draft.state === 'failed') void draft.save()
  })
  askBeforeLeaving(() => drafts.some((draft) => draft.unsaved))
}
