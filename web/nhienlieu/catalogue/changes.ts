// What somebody changed in the catalogue form, put on top of what is stored at that moment.
import type { CatalogAdditions, CustomerGroup } from '#records/fuel'
import { merge, type Versions, isEqual } from '#utils/together/merge'
import { unaccented } from '#utils/text'

export type Vehicles = NonNullable<CatalogAdditions['xe']>
type Vehicle = Vehicles[string]

const groupOf = ({ id, ten, kieuThe = '', khop = [], lamSau = false }: CustomerGroup): CustomerGroup => {
  return { id, ten, kieuThe, khop, lamSau }
}
const vehicleOf = ({ to = '', soCho = '', ghiChu = '' }: Vehicle = {}) => {
  return { to: to.trim(), soCho: soCho.trim(), ghiChu: ghiChu.trim() }
}

/** A customer of the station that stands in two groups: all litres would go to one of them. */
export const customerOfTwo = (groups: readonly CustomerGroup[] = []) =>
  groups
    .flatMap(({ khop = [] }) => [...new Map(khop.map((name) => [unaccented(name), name])).values()])
    .find((name, at, all) => all.findIndex((one) => unaccented(one) === unaccented(name)) < at)

interface CatalogueVersions extends Omit<Versions<CatalogAdditions>, 'mine'> {
  /** Vehicles by the key of the plate. */
  mine: { nhom: readonly CustomerGroup[]; xe: Vehicles }
}
export function mergedCatalogue({
  shown: before,
  mine: form,
  stored,
}: CatalogueVersions): Required<Pick<CatalogAdditions, 'nhom' | 'xe'>> {
  const shown = new Map((before.nhom ?? []).map((group) => [group.id, groupOf(group)]))
  const now = new Map((stored.nhom ?? []).map((group) => [group.id, groupOf(group)]))
  const kept = form.nhom.map(groupOf).flatMap((group) => {
    const [was, current] = [shown.get(group.id), now.get(group.id)]
    if (was && current) return merge({ shown: was, mine: group, stored: current })
    return isEqual(group, was) ? [] : group // a colleague took it out, and nothing was typed in it
  })
  const added = [...now.values()].filter(({ id }) => !shown.has(id))
  const vehicles = { ...stored.xe }
  for (const [key, typed] of Object.entries(form.xe)) {
    const [mine, shown, theirs] = [typed, before.xe?.[key], stored.xe?.[key]].map(vehicleOf)
    const vehicle = merge({ shown, mine, stored: theirs })!
    const filled = Object.entries(vehicle).filter(([, text]) => text)
    if (filled.length) vehicles[key] = Object.fromEntries(filled)
    else delete vehicles[key]
  }
  return { nhom: [...kept, ...added], xe: vehicles }
}
