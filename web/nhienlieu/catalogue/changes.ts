// What somebody changed in the catalogue form, put on top of what is stored at that moment.
import type { CatalogAdditions, CustomerGroup } from '#records/fuel'

export type Vehicles = NonNullable<CatalogAdditions['xe']>
type Vehicle = Vehicles[string]

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** The typed fields; those that are as the form first showed them follow the store. */
function changed<Data extends object>(typed: Data, shown: Data, stored: Data): Data {
  const names = Object.keys(typed) as (keyof Data)[]
  return Object.fromEntries(
    names.map((name) => [name, same(typed[name], shown[name]) ? stored[name] : typed[name]]),
  ) as Data
}

const groupOf = ({ id, ten, kieuThe = '', khop = [], lamSau = false }: CustomerGroup): CustomerGroup => {
  return { id, ten, kieuThe, khop, lamSau }
}
const vehicleOf = ({ to = '', soCho = '', ghiChu = '' }: Vehicle = {}) => {
  return { to: to.trim(), soCho: soCho.trim(), ghiChu: ghiChu.trim() }
}

/** `before`: as the form first showed them; `form`: as they stand there now, vehicles by the key of the plate. */
export function mergedCatalogue(
  stored: CatalogAdditions,
  before: CatalogAdditions,
  form: { nhom: readonly CustomerGroup[]; xe: Vehicles },
): Required<Pick<CatalogAdditions, 'nhom' | 'xe'>> {
  const shown = new Map((before.nhom ?? []).map((group) => [group.id, groupOf(group)]))
  const now = new Map((stored.nhom ?? []).map((group) => [group.id, groupOf(group)]))
  const kept = form.nhom.map(groupOf).flatMap((group) => {
    const [was, current] = [shown.get(group.id), now.get(group.id)]
    if (was && current) return changed(group, was, current)
    return same(group, was) ? [] : group // a colleague took it out, and nothing was typed in it
  })
  const added = [...now.values()].filter(({ id }) => !shown.has(id))
  const vehicles = { ...stored.xe }
  for (const [key, typed] of Object.entries(form.xe)) {
    const vehicle = changed(vehicleOf(typed), vehicleOf(before.xe?.[key]), vehicleOf(stored.xe?.[key]))
    const filled = Object.entries(vehicle).filter(([, text]) => text)
    if (filled.length) vehicles[key] = Object.fromEntries(filled)
    else delete vehicles[key]
  }
  return { nhom: [...kept, ...added], xe: vehicles }
}
