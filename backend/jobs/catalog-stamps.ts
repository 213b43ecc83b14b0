// Notes every change of a catalog that pages keep on the device, and of a large collection that they follow, so that they
// read again only what changed.
import { setImmediate as breathe } from 'node:timers/promises'
import { newId, type Operation } from '#backend/documents/admin'
import { type CatalogChange, catalogNames, changeLogPath, EVERYTHING, versionsPath } from '#records/catalogs'
import { followedNames } from '#records/followed-names'
import { ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { daily, gathered, onWrite } from './index'
import { outdated } from './night-searches'

interface Changed {
  name: string
  id: string
}

/** The entries and the stamp are one commit: a stamp without its entries would make every device read all again. */
const note = gathered<Changed>(({ documents }, changes) => {
  const versions = documents.get<Record<string, string>>(versionsPath) ?? {}
  // Two changes within one millisecond must not have the same stamp: a page may have read between them.
  const last = Math.max(0, ...Object.values(versions).map((value) => Date.parse(value) || 0))
  const at = new Date(Math.max(Date.now(), last + 1))
  const entries = changes.map(({ name, id }): Operation => ({
    set: `${changeLogPath(name)}/${newId()}`,
    data: { id, at } satisfies CatalogChange<Date>,
  }))
  const stamps = Object.fromEntries(changes.map(({ name }) => [name, at.toISOString()]))
  documents.commit([...entries, { set: versionsPath, data: stamps, merge: true }])
})

/** Some records are closed to most of those who follow the list: these hear only that something has changed. */
const isClosed = (name: string, record: object | null) =>
  name === ISO_RECORDS && !!record && (record as IsoRecord).isConfidential !== false

for (const name of [...catalogNames, ...followedNames])
  onWrite(name, ({ backend, id, before, after }) =>
    note(backend, [{ name, id: [before, after].some((one) => isClosed(name, one)) ? EVERYTHING : id }]),
  )

/** Copies on the devices are read anew within a day; pages may sleep much longer. */
const KEPT_DAYS = 30

// The last of the old entries stays: who still knows it has missed nothing. The oldest go first, so that an open page
// never takes one that comes into its sight for news.
daily('change log', '03:40', async (backend) => {
  const before = new Date(Date.now() - KEPT_DAYS * 86_400_000)
  const collections = [...catalogNames, ...followedNames].map(changeLogPath)
  const old = await outdated(backend, { collections, before })
  for (let at = 0; at < old.length; at += 500) {
    backend.documents.commit(old.slice(at, at + 500).map((path) => ({ delete: path })))
    await breathe()
  }
})
