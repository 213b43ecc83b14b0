// The chosen factory's departments, and the factories of an account. The administration tab adds its own members to the
// same page-wide object when it is opened.
import type { Department } from '#records/departments'
import { DEPARTMENTS } from '#records/departments'
import { FACTORY_MANAGERS, FACTORY_SETTINGS, type FactoryManagers } from '#records/shift-schedules'
import { db, doc, getDoc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { type DepartmentRow, type FactoryScope, scopeOf } from './core/organisation'
import { SanxuatFactories } from './page'
import { SxPerm } from './perm'

/** Whole, for names of departments outside the factory. */
export let allDepartments: readonly DepartmentRow[] = []
export let scope: FactoryScope = { children: [] }
/** The factory that `scope` is of; undefined before the first load. */
export let scopeFactory: string | undefined

let running: { factory: string; done: Promise<void> } | undefined

async function read(factory: string) {
  const { CatalogCache } = await import('#utils/lists/catalog-cache')
  const all = await CatalogCache.list<Department>(db, DEPARTMENTS)
  if (running?.factory !== factory) return // another factory was chosen meanwhile
  allDepartments = all
  scope = scopeOf(all, factory, SanxuatFactories.getConfig(factory)?.shortName)
}

/** Reads the departments of the chosen factory; whoever asks meanwhile waits for the same answer. */
export function loadDepartments(): Promise<void> {
  const factory = modules.currentFactory ?? ''
  if (running?.factory === factory) return running.done
  if (scopeFactory !== factory) scope = { children: [] }
  scopeFactory = factory
  const mine = { factory, done: Promise.resolve() }
  running = mine
  mine.done = read(factory).finally(() => {
    if (running === mine) running = undefined
  })
  return mine.done
}

export const hasDepartments = () => !!scope.parent || scope.children.length > 0

export async function departmentsReady() {
  if (scopeFactory !== (modules.currentFactory ?? '') || !hasDepartments()) await loadDepartments()
}

// ---- factories of an account

/** Given one by one before people had rights of their own. */
export let managers: Record<string, string[]> = {}
let managersRead = false

export async function loadFactoryManagers(again = false): Promise<Record<string, string[]>> {
  if (managersRead && !again) return managers
  try {
    const stored = await getDoc(doc(db, FACTORY_SETTINGS, FACTORY_MANAGERS))
    managers = (stored.data() as FactoryManagers | undefined)?.map ?? {}
    managersRead = true
  } catch (error) {
    console.warn('[factory managers]', (error as Error).message)
  }
  return managers
}

export const TabAdmin = {
  /** Departments of the chosen factory; `ca_sx` are its production shifts. */
  async getDepartmentsByType(type: string): Promise<DepartmentRow[]> {
    await departmentsReady()
    return scope.children.filter((one) => one.type === type)
  },
  /** The factories that an account is given; from memory. */
  getUserFactories(uid: string): string[] {
    const own = SxPerm.getUser(uid)?.factories
    return own?.length ? own : Object.hasOwn(managers, uid) ? managers[uid]! : []
  },
  loadFactoryManagers,
}

publish({ TabAdmin })
declare module '#utils/modules' {
  interface Modules {
    TabAdmin: typeof TabAdmin
  }
}
