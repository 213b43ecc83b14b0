// The departments of a factory, found in the company's catalog.
import type { Department } from '#records/departments'
import { compareText } from '#utils/text'

export type DepartmentRow = Department & { id: string }

export interface FactoryScope {
  /** The factory itself, as a department. */
  parent?: DepartmentRow
  /** What belongs to it, by name. */
  children: DepartmentRow[]
}

/** Small letters, one blank between words: names are written with and without a dash. */
const plain = (name: unknown) =>
  String(name ?? '')
    .toLowerCase()
    .replace(/[\s–-]+/g, ' ')
    .trim()

export function scopeOf(all: readonly DepartmentRow[], factory: string, shortName?: string): FactoryScope {
  const short = factory && plain(shortName)
  const parent = short
    ? all.find(({ name }) => plain(name).includes('nhà máy') && plain(name).includes(short))
    : undefined
  const children = all.filter(
    (one) => one !== parent && ((!!parent && one.parentId === parent.id) || (!!factory && one.factory === factory)),
  )
  return { parent, children: children.sort((a, b) => compareText(a.name, b.name)) }
}
