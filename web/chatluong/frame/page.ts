// What the laboratory page knows, for all its modules. The lists are refilled, never replaced: hold them freely.
import type { LabAssignment, LabFactory } from '#records/laboratory'
import type { LabDevice } from '#records/laboratory-devices'
import type { Personnel } from '#records/personnel'
import { modules, publish } from '#utils/modules'

/** The laboratory's staff. */
export const personnelList: (Personnel & { id: string })[] = []
/** Who does what here, and until when. */
export const staffAssignments: LabAssignment[] = []
export const factories: LabFactory[] = []
export const equipment: LabDevice[] = []

export function refill<Item>(list: Item[], items: Iterable<Item>) {
  const next = [...items] // it may come from the list itself
  list.length = 0
  for (const item of next) list.push(item)
}

/** Everybody who reads the lists by their page-wide names gets these. */
export const publishLists = () => publish({ personnelList, staffAssignments, factories, equipment })
publishLists()

const loaders = { personnelList: 'loadPersonnel', staffAssignments: 'loadStaff', equipment: 'loadEquipment' } as const

/** Loads what is still empty, one after the other. Whoever goes on works with what there is. */
export async function loadMissingLists(needsEquipment = false) {
  const lists = { personnelList, staffAssignments, ...(needsEquipment && { equipment }) }
  for (const [name, list] of Object.entries(lists)) {
    if (list.length) continue
    const load = loaders[name as keyof typeof loaders]
    try {
      await modules[load]?.()
    } catch (error) {
      console.warn(`[${load}]`, error)
    }
  }
}

publish({ _capState: loadMissingLists, _dongBoStateChoModule: publishLists })
