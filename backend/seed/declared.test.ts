/*
 * Runs the sample makers against a store in memory and holds what they return against the
 * declarations of the records. Accounts go in first, then each maker's records are committed
 * before the next maker runs, so later ones can read what earlier ones made. Faults are gathered
 * along the way and judged together at the end.
 */
import { expect, test } from 'vitest'
import { Admin } from '#backend/documents/admin'
import { openStore } from '#backend/documents/store'
import { loadAll } from '#backend/fields'
import { withBackend } from '#backend/testing'
import type { Declaration, Held } from '#records/declaration'
import { WORKBOOK_DAYS } from '#records/latex-workbook'
import { BOOKS_FIELDS } from '#records/latex-workbook-fields'
import { PERSONNEL } from '#records/personnel'
import { faultsOf } from '#utils/documents/declared'
import { accounts, type SampleRecords } from './index'

/**
 * Both makers are optional; a file lacking one simply adds no records in that round.
 */
interface SampleFile {
  needed?: () => SampleRecords
  sample?: (backend: unknown, small: boolean) => SampleRecords | Promise<SampleRecords>
}

/** How late something is entered says nothing of what stands there. */
const anyAge = (declaration: Declaration): Declaration => ({
  ...declaration,
  holds: Object.fromEntries(
    Object.entries(declaration.holds).map(([name, held]) => [name, { ...held!, usualPast: undefined } as Held]),
  ),
})

test('no sample record has a fault in its declaration, not even an unlikely value', async () => {
  // In a store of its own nothing follows from a write: the company stands in seconds.
  const documents = new Admin(openStore(':memory:'))
  // Claims are taken off, as they are not part of the person's record.
  for (const [uid, { claims: _, ...person }] of Object.entries(accounts))
    documents.set(`${PERSONNEL}/${uid}`, { ...person, username: uid, status: 'active' })
  // The store is swapped for the one in memory, and jobs do nothing when a sample starts one.
  const backend = { ...(await withBackend()), documents, runJob: async () => {} }
  // Collects whatever the record modules export; the next step keeps just the objects that have a
  // name and holds, which is how a declaration is recognised.
  const all = Object.values(import.meta.glob<object>('/web/records/*.ts', { eager: true })).flatMap(Object.values)
  const declared = new Map(
    all.flatMap((one: Partial<Declaration> | null) =>
      one && typeof one === 'object' && one.name && one.holds ? [[one.name, anyAge(one as Declaration)]] : [],
    ),
  )
  const faults: string[] = []
  let seen = 0
  const files = (await loadAll('seed')) as SampleFile[]
  // All needed records come before any sample, whichever files they stand in, since a sample may
  // read them.
  for (const make of [...files.map(({ needed }) => needed), ...files.map(({ sample }) => sample)]) {
    const records = (await make?.(backend, true)) ?? {}
    documents.commit(Object.entries(records).map(([path, data]) => ({ set: path, data, merge: true })))
    for (const [path, record] of Object.entries(records)) {
      // A workbook day holds several books, each a set of rows, so its rows are checked one by one
      // against the fields of their book. Other paths skip this.
      for (const [book, held] of Object.entries(path.startsWith(WORKBOOK_DAYS) ? BOOKS_FIELDS : {}))
        for (const row of Object.values((record as Record<string, Record<string, object>>)[book] ?? {}))
          faults.push(...faultsOf(held, row).map(({ text }) => `${path} ${book}: ${text}`))
      // The collection is the path up to its last slash: 'a/b' is looked up as 'a'. Collections
      // without a declaration are passed over and not counted.
      const declaration = declared.get(path.slice(0, path.lastIndexOf('/')))
      if (!declaration) continue
      seen += 1
      faults.push(...faultsOf(declaration, record).map(({ text }) => `${path}: ${text}`))
    }
  }
  // Forty faults are enough to read when it fails.
  expect(faults.slice(0, 40)).toEqual([])
  // Keeps the test from passing because hardly any record met a declaration.
  expect(seen).toBeGreaterThan(400)
})
