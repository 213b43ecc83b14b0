// Ids of material sources. Lots, samples, rules and tracking hold them, so a source keeps its id for good.
import type { MaterialSource } from '#records/material-sources'
import { plainCode } from '#utils/text'

export interface SourceRow extends Partial<MaterialSource> {
  name: string
}

const slug = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

/** The rows of the editor as they are stored; those without a name are left out, and new ones get an id of their name. */
export function sourcesOf(rows: readonly SourceRow[]): MaterialSource[] {
  const named = rows.map((row, at) => ({ row, at, name: row.name.trim() })).filter(({ name }) => name)
  const taken = new Set(named.map(({ row }) => row.id).filter(Boolean))
  const idOf = (name: string, suffix: string, at: number) => {
    const base = slug(name).slice(0, 20) || `src${at}`
    let id = base
    if (taken.has(id)) id = `${base}${slug(suffix) || at}`.slice(0, 30)
    for (let k = 1; taken.has(id); k++) id = `${base}${at}_${k}`.slice(0, 30)
    taken.add(id)
    return id
  }
  return named.map(({ row, name, at }) => {
    const suffix = plainCode(row.suffix)
    return {
      id: row.id || idOf(name, suffix, at),
      name,
      suffix,
      partnerId: row.partnerId ?? '',
      straightReduced: !!row.straightReduced,
    }
  })
}
