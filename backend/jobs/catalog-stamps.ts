// Notes every change of a catalog that pages keep on the device, so that they read again only what changed.
import { type Admin, newId, type Operation } from '#backend/documents/admin'
import { type CatalogChange, catalogNames, changeLogPath, versionsPath } from '#records/catalogs'

const catalogs = new Set<string>(catalogNames)

/** The entries and the stamp are one commit: a stamp without its entries would make every device read all again. */
export function stampCatalogs(admin: Admin, paths: string[]) {
  const changed = paths.flatMap((path) => {
    const [name, id, ...deeper] = path.split('/') as [string, string]
    return catalogs.has(name) && !deeper.length ? { name, id } : []
  })
  if (!changed.length) return
  const versions = admin.get<Record<string, string>>(versionsPath) ?? {}
  // Two changes within one millisecond must not have the same stamp: a page may have read between them.
  const last = Math.max(0, ...Object.values(versions).map((stamp) => Date.parse(stamp) || 0))
  const at = new Date(Math.max(Date.now(), last + 1))
  const entries = changed.map(({ name, id }): Operation => ({
    set: `${changeLogPath(name)}/${newId()}`,
    data: { id, at } satisfies CatalogChange<Date>,
  }))
  const stamps = Object.fromEntries(changed.map(({ name }) => [name, at.toISOString()]))
  admin.commit([...entries, { set: versionsPath, data: stamps, merge: true }])
}
