import { expect, test } from 'vitest'
import type { Judge } from '#backend/rules/index'
import { Admin } from './admin'
import { openStore } from './store'
import { Documents, type Message } from './streams'

const root = 'projects/p/databases/(default)/documents/'

/** A page that follows a query, with what it holds of it; it comes back with the token of its last visit. */
function follow(documents: Documents, structuredQuery: Record<string, unknown>) {
  const held = new Set<string>()
  let resumeToken: string | undefined
  return {
    held,
    /** Answers how many documents were sent. */
    visit() {
      let sent = 0
      const stream = documents.listen(null, ({ targetChange, documentChange, ...gone }: Message) => {
        const { targetChangeType, resumeToken: token } = (targetChange ?? {}) as Record<string, string>
        if (targetChangeType === 'RESET') held.clear()
        resumeToken = token ?? resumeToken
        const { document, targetIds } = (documentChange ?? {}) as { document?: { name: string }; targetIds?: number[] }
        if (document) {
          sent++
          if (targetIds) held.add(document.name.slice(root.length))
          else held.delete(document.name.slice(root.length))
        }
        for (const one of Object.values(gone) as { document?: string }[])
          if (one.document) held.delete(one.document.slice(root.length))
      })
      const query = { parent: root.slice(0, -1), structuredQuery }
      stream.receive({ database: 'projects/p/databases/(default)', addTarget: { targetId: 2, query, resumeToken } })
      stream.close()
      return sent
    },
  }
}

test('who comes back to a list with a limit gets what changed since, and no more', () => {
  const store = openStore(':memory:')
  const judge = { known: new Map(), mayRead: () => true, checkRead() {}, checkQuery() {} } as unknown as Judge
  const documents = new Documents(store, { verify: () => null, judge: () => judge, known: () => true })
  const admin = new Admin(store)
  const write = (id: number, at: number, factory = 'A1') => ({ set: `batches/${id}`, data: { at, factory } })
  admin.commit(Array.from({ length: 100 }, (_, at) => write(at, at)))
  const page = follow(documents, {
    from: [{ collectionId: 'batches' }],
    where: { fieldFilter: { field: { fieldPath: 'factory' }, op: 'EQUAL', value: { stringValue: 'A1' } } },
    orderBy: [{ field: { fieldPath: 'at' }, direction: 'DESCENDING' }],
    limit: 40,
  })
  expect(page.visit()).toBe(40)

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
    expect([...page.held].sort(), what).toEqual(now.map(({ path }) => path).sort())
    expect(sent, what).toBeLessThanOrEqual(6)
  }
  documents.close()
  store.close()
})
