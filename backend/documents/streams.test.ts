/*
 * Runs `Documents` over an in-memory store and checks what it sends back to a page. A test makes
 * its own store and its own judge, talks to a stream through `receive` in the protocol's JSON, and
 * gathers the answers in the callback it gave to `listen`. Where data must change between two
 * visits, `Admin` does it, past the judge. What counts is mostly what is not sent: needless
 * documents, names that the caller may not read, a token before all is known. The time an account
 * has spent is kept outside the store, so a test that spends it has to clear it again.
 */
import { expect, test, vi } from 'vitest'
import type { Caller } from '#backend/contract'
import type { Judge } from '#backend/rules/judge'
import { forgetBusy, spendTime } from '#backend/turns'
import { Admin } from './admin'
import { StoreError } from './contract'
import { NotYet } from './searches'
import { openStore } from './store'
import type { Message } from './answers'
import { Documents } from './streams'

/**
 * The part of a judge that the tests share: its checks pass because they do not throw, and `shown`
 * hands on the document as it is. Each test spreads it and adds the members that decide its own
 * case.
 */
const open = { shown: (document: unknown) => document, known: new Map(), checkRead() {}, checkQuery() {} }
/**
 * Ends with a slash, so cutting off its length leaves a path such as `batches/7`; the parent of a
 * query is the same text without that slash.
 */
const root = 'projects/p/databases/(default)/documents/'

/** A page that follows a query, with what it holds of it; it comes back with the token of its last visit. */
function follow(documents: Documents, structuredQuery: Record<string, unknown>) {
  // Lives longer than one stream: each visit opens a new stream but goes on with this set and this
  // token, as a page with a cache does.
  const held = new Set<string>()
  let resumeToken: string | undefined
  return {
    held,
    /** Answers how many documents were sent. */
    visit() {
      let sent = 0
      const stream = documents.listen(null, ({ targetChange, documentChange, ...gone }: Message) => {
        const { targetChangeType, resumeToken: token } = (targetChange ?? {}) as Record<string, string>
        // After a RESET the list is sent from the start, so anything kept from before would
        // wrongly count as held.
        if (targetChangeType === 'RESET') held.clear()
        // Many messages carry no token; the last one seen stays valid for the next visit.
        resumeToken = token ?? resumeToken
        const { document, targetIds } = (documentChange ?? {}) as { document?: { name: string }; targetIds?: number[] }
        if (document) {
          sent++
          // With `targetIds` the document belongs to the list; without them it still exists but
          // has left the list.
          if (targetIds) held.add(document.name.slice(root.length))
          else held.delete(document.name.slice(root.length))
        }
        // Other kinds of message are told apart by content: one that names a document takes it
        // away, one without a name, such as a count, changes nothing here.
        for (const one of Object.values(gone) as { document?: string }[])
          if (one.document) held.delete(one.document.slice(root.length))
      })
      const query = { parent: root.slice(0, -1), structuredQuery }
      // On the first visit the token is undefined and the whole list comes. The answer has to
      // arrive while `receive` runs, because the stream is closed and `sent` returned right after
      // it.
      stream.receive({ database: 'projects/p/databases/(default)', addTarget: { targetId: 2, query, resumeToken } })
      stream.close()
      return sent
    },
  }
}

test('who comes back to a list with a limit gets what changed since, and no more', () => {
  const store = openStore(':memory:')
  const judge = { ...open, mayRead: () => true, readsAll: () => true } as unknown as Judge
  const documents = new Documents(store, { verify: () => null, judge: () => judge, isKnown: () => true })
  const admin = new Admin(store)
  // The id and the place in the order are separate, so a batch can move: `write(5, 99.5)` puts
  // batch 5 just above batch 99.
  const write = (id: number, at: number, factory = 'A1') => ({ set: `batches/${id}`, data: { at, factory } })
  // Batch n starts at place n, so the first 40 in descending order are 99 down to 60.
  admin.commit(Array.from({ length: 100 }, (_, at) => write(at, at)))
  const page = follow(documents, {
    from: [{ collectionId: 'batches' }],
    where: { fieldFilter: { field: { fieldPath: 'factory' }, op: 'EQUAL', value: { stringValue: 'A1' } } },
    orderBy: [{ field: { fieldPath: 'at' }, direction: 'DESCENDING' }],
    limit: 40,
  })
  expect(page.visit()).toBe(40)

  // The steps build on each other, in one store and for one page. After the three new ones the
  // list is 103 to 101 and 99 to 63; deleting 90 lets 62 in, while 3 was never in it; then 5 takes
  // the place of 80, and when 95 sinks, 61 comes up.
  const meanwhile: [what: string, work: () => unknown][] = [
    ['nothing', () => {}],
    ['new ones push the oldest out', () => admin.commit([write(101, 101), write(102, 102), write(103, 103)])],
    ['deleted ones let older ones in', () => admin.commit([{ delete: 'batches/90' }, { delete: 'batches/3' }])],
    ['one leaves for another factory, one comes up', () => admin.commit([write(80, 80, 'A2'), write(5, 99.5)])],
    ['one sinks below the others', () => admin.commit([write(95, 1.5)])],
    ['a change outside the list', () => admin.commit([write(7, 7)])],
  ]
  for (const [what, work] of meanwhile) {
    work()
    const sent = page.visit()
    const now = admin.list('batches', { where: [['factory', '==', 'A1']], orderBy: ['at', 'desc'], limit: 40 })
    // Both sides are sorted by path, so this compares which documents are held and not their
    // order.
    expect([...page.held].sort(), what).toEqual(now.map(({ path }) => path).sort())
    // Sending the list afresh would count 40, so this bound tells a real continuation from a
    // restart.
    expect(sent, what).toBeLessThanOrEqual(6)
  }
  documents.close()
  store.close()
})

test('a page whose list took long to look up knows at the end that it has all: its other tabs wait for that', async () => {
  const store = openStore(':memory:')
  const judge = { ...open, mayRead: () => true } as unknown as Judge
  const documents = new Documents(store, { verify: () => null, judge: () => judge, isKnown: () => true })
  const admin = new Admin(store)
  admin.commit([{ set: 'notes/1', data: {} }])
  const stamps: Message[] = []
  const stream = documents.listen(null, ({ targetChange }: Message) => {
    if (targetChange) stamps.push(targetChange as Message)
  })
  const structuredQuery = { from: [{ collectionId: 'notes' }], limit: 1 }
  stream.receive({ addTarget: { targetId: 2, query: { parent: root.slice(0, -1), structuredQuery } } })
  // A second target on the same stream, for a document that does not exist yet; the commit below
  // changes it while the list is still being looked up.
  stream.receive({ addTarget: { targetId: 4, documents: { documents: [`${root}notes/2`] } } })
  const { searches } = documents
  // Set only after both targets were answered. One lookup fails as not ready, and later ones run
  // the real method, so the retry succeeds.
  vi.spyOn(searches, 'run').mockImplementationOnce((query) => {
    throw new NotYet(query)
  })
  admin.commit([{ set: 'notes/2', data: {} }]) // the list stays as it was
  // Called by hand so that the listeners hear of the commit now and not in a later turn; the flush
  // that the commit scheduled then finds nothing left.
  documents.flush()
  expect(stamps.at(-1)).not.toHaveProperty('resumeToken')
  await vi.waitFor(() => expect(stamps.at(-1)).toHaveProperty('resumeToken'))
  documents.close()
  store.close()
})

test('what has left meanwhile is named only to who may read it; nobody goes on from somebody else’s token', () => {
  const store = openStore(':memory:')
  const mayRead = (path: string) => path.endsWith('mine')
  const judge = { ...open, mayRead, readsAll: () => false } as unknown as Judge
  const callers: Record<string, Caller> = { an: { uid: 'an', claims: {} }, binh: { uid: 'binh', claims: {} } }
  const documents = new Documents(store, { verify: (uid) => callers[uid!]!, judge: () => judge, isKnown: () => true })
  const admin = new Admin(store)
  for (const id of ['mine', 'other', 'gone']) admin.set(`drivers/${id}`, { n: 1 })

  const visit = (uid: string, resumeToken?: string) => {
    const said: Message[] = []
    const stream = documents.listen(uid, (message) => said.push(message))
    const where = { fieldFilter: { field: { fieldPath: 'n' }, op: 'EQUAL', value: { integerValue: '1' } } }
    const query = { parent: '', structuredQuery: { from: [{ collectionId: 'drivers' }], where } }
    stream.receive({ addTarget: { targetId: 2, query, resumeToken } })
    stream.close()
    // Messages without a token drop out as empty arrays, and the last token is the one to go on
    // from.
    const token = said.flatMap((one) => (one.targetChange as Message | undefined)?.resumeToken ?? []).at(-1)
    return { text: JSON.stringify(said), token: token as string }
  }
  const { token } = visit('an')
  admin.delete('drivers/gone')
  // With `n` at 2 both leave the query, as the deleted one did, so three have left but only `mine`
  // may be named.
  for (const id of ['mine', 'other']) admin.set(`drivers/${id}`, { n: 2 })
  const { text } = visit('an', token)
  expect(text).toContain('drivers/mine')
  expect(text).not.toMatch(/other|gone/)
  expect(text).toContain('"filter":{"targetId":2,"count":0}') // who had them loads the list afresh
  // Right store and a plausible time, 1e9 microseconds or 1000 seconds ago, but no signature. The
  // other token is genuine but signed for `an`.
  const forged = Buffer.from(`${store.id} ${store.now() - 1e9}`).toString('base64')
  for (const strange of [token, forged]) expect(visit('binh', strange).text).toContain('RESET')
  documents.close()
  store.close()
})

test('what a page sends again, because it was closed before the answer came, is no second entry and no refusal', () => {
  const store = openStore(':memory:')
  // Refuses any write to a document that exists, so a repeat that reached the judge would come
  // back as a refusal.
  const checkWrites = vi.fn((changes: { before: unknown }[]) => {
    if (changes.some(({ before }) => before)) throw new StoreError('PERMISSION_DENIED', 'entries are only added')
  })
  const judge = { ...open, checkWrites } as unknown as Judge
  const verify = (uid: string | null): Caller => ({ uid: uid!, claims: {} })
  const documents = new Documents(store, { verify, judge: () => judge, isKnown: () => true })
  const drawn = 'Kx81bQe0RtZ4mWv7Yp2L'
  const add = (uid: string, text: string, id = drawn) => {
    const writes = [{ update: { name: `${root}log/${id}`, fields: { text: { stringValue: text } } } }]
    try {
      return documents.save(writes, uid).time
    } catch (error) {
      return (error as StoreError).status
    }
  }
  const stored = add('an', 'x')
  const no = 'PERMISSION_DENIED'
  expect(add('an', 'x')).toBe(stored)
  expect(checkWrites).toHaveBeenCalledTimes(1) // a refusal would stand in the log
  // Another text, or the same text from another account, is no repeat: both reach the judge and
  // are refused because the entry exists.
  expect([add('an', 'y'), add('binh', 'x')]).toEqual([no, no])
  // Under an id with a meaning somebody may want the same once more.
  expect([add('an', 'x', '2026'), add('an', 'x', '2026')]).toEqual([expect.any(Number), no])
  new Admin(store).delete(`log/${drawn}`)
  expect(add('an', 'x')).toBeGreaterThan(stored as number) // it is gone: this is another one
  documents.close()
  store.close()
})

test('lists of an account that has kept everybody waiting come back by themselves: none of them is ended', () => {
  const store = openStore(':memory:')
  const judge = { ...open, mayRead: () => true, readsAll: () => true } as unknown as Judge
  const verify = (uid: string | null): Caller => ({ uid: uid!, claims: {} })
  const documents = new Documents(store, { verify, judge: () => judge, isKnown: () => true })
  const said: Message[] = []
  const stream = documents.listen('an', (message) => said.push(message))
  const query = { parent: '', structuredQuery: { from: [{ collectionId: 'drivers' }] } }
  // A whole minute is charged in advance, so the account is already over its share when it asks
  // for the list.
  spendTime('an', 60_000)
  stream.receive({ addTarget: { targetId: 2, query } })
  forgetBusy()
  expect(said.at(-1)).toMatchObject({ error: { status: 'RESOURCE_EXHAUSTED' } }) // of the whole stream
  expect(JSON.stringify(said)).not.toContain('REMOVE')
  documents.close()
  store.close()
})

test('a long list that is asked for in one call is made while it is sent: many of them would hold everybody up', async () => {
  const store = openStore(':memory:')
  // Wrapped to count its calls: it runs once for each entry that is really made.
  const shown = vi.fn(open.shown)
  const judge = { ...open, shown } as unknown as Judge
  const documents = new Documents(store, { verify: () => null, judge: () => judge, isKnown: () => true })
  new Admin(store).commit(Array.from({ length: 50 }, (_, at) => ({ set: `batches/${at}`, data: { at } })))
  const asked = { structuredQuery: { from: [{ collectionId: 'batches' }] } }
  const answer = await documents.call('runQuery', 'projects/p/databases/(default)', '', asked, null)
  // The answer is there but no entry has been made; spreading it in the next line makes all 50.
  expect(shown).not.toHaveBeenCalled()
  expect([...(answer as Iterable<unknown>)]).toHaveLength(50)
})
