// Long searches, which a thread beside does while people go on writing.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Judge } from '#backend/rules/judge'
import { Threads } from '#backend/threads/index'
import { Admin, type ListOptions, toQuery } from './admin'
import type { Message } from './answers'
import { openStore } from './store'
import { Documents } from './streams'

test('a long list shows what was written while it was looked up, and follows what comes after', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'searches-'))
  // The store and the threads open the same file. A database in memory could not be shared with
  // them.
  const store = openStore(join(folder, 'documents.db'))
  const threads = new Threads(join(folder, 'documents.db'))
  // This judge lets everything through and shows documents unchanged, so the lists depend on the
  // searches alone.
  const open = { known: new Map(), checkRead() {}, checkQuery() {}, mayRead: () => true }
  const judge = { ...open, shown: (document: unknown) => document } as unknown as Judge
  const documents = new Documents(store, { verify: () => null, judge: () => judge, isKnown: () => true }, threads)
  // The order matters: first the streams that use the threads, then the threads, then the store,
  // and the folder only when nobody has its file open.
  onTestFinished(async () => {
    documents.close()
    await threads.close()
    store.close()
    rmSync(folder, { recursive: true })
  })
  const admin = new Admin(store)
  const write = (id: number, at: number) => ({ set: `weighings/${id}`, data: { at, odd: at % 2 === 1 } })
  admin.commit(Array.from({ length: 4000 }, (_, at) => write(at, at)))

  const lists: ListOptions[] = [
    { where: [['odd', '==', true]] },
    { orderBy: ['at', 'desc'], limit: 10 },
    { where: [['odd', '==', true]], orderBy: 'at', limit: 30 },
  ]
  const pages = lists.map((options) => {
    const query = toQuery('weighings', options)
    // This makes sure that the queries take the way through the threads; an answer at once would
    // leave nothing to test.
    expect(store.soon(query).found).toBeNull() // others would wait
    // The list is rebuilt from the messages as a client would do it.
    const held = new Map<string, unknown>()
    const said: string[] = []
    const path = (name: unknown) => String(name).split('/documents/')[1]!
    const stream = documents.listen(
      null,
      ({ targetChange, documentChange, documentDelete, documentRemove }: Message) => {
        said.push(String((targetChange as Message | undefined)?.targetChangeType))
        const { document, targetIds } = (documentChange ?? {}) as { document?: { name: string }; targetIds?: number[] }
        if (document && targetIds) held.set(path(document.name), document)
        // A change without `targetIds` means that the document exists but has left the list, so it
        // goes just like a deleted or removed one.
        const gone = document?.name ?? ((documentDelete ?? documentRemove) as Message | undefined)?.document
        if (gone && !targetIds) held.delete(path(gone))
      },
    )
    stream.receive({ database: 'projects/p/databases/(default)', addTarget: { targetId: 2, query } })
    const expected = () => admin.list('weighings', options).map((one) => one.path)
    return { options, held, said, expected }
  })
  // The threads begin their search in between: before, during and after it.
  for (let i = 0; i < 40; i++) {
    // In round 1 document 1 jumps from 1 to 4999, document 3998 is deleted and 6001 comes in with
    // 1. So both ends of the ordered lists lose and gain documents.
    admin.commit([write(i, 5000 - i), { delete: `weighings/${3999 - i}` }, write(6000 + i, i)])
    await new Promise((done) => setTimeout(done, 20))
  }
  for (const { options, held, said, expected } of pages) {
    await vi.waitFor(() => expect(said).toContain('CURRENT'), 20_000)
    // Messages come in any order and a client sorts for itself, so only the set of paths is
    // compared.
    const sorted = () => [...held.keys()].sort()
    await vi.waitFor(() => expect(sorted(), JSON.stringify(options)).toEqual(expected().sort()), 20_000)
  }
})
