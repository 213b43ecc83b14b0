// Modules of a page find each other by name: any of them may be missing on a page.

/** What each name stands for. Whoever builds a module adds its line: `declare module '#utils/modules'`. */
export interface Modules {}

/** The page-wide names, typed. Each may be missing: call with `?.`. */
export const modules = globalThis as unknown as Partial<Modules>

/** The functions that stand under page-wide names. State is not among them: its owner publishes it again and again. */
export const taken = new Map<string, unknown>()
/** Functions that only wait for their file, which takes the name over when it comes. */
const waiting = new WeakSet<object>()
/** A test puts stand-ins where a module's function is. */
const isStandIn = () => /\.test\.ts|tools\/screen/.test(new Error().stack?.split('\n')[3] ?? '')

/**
 * Offers objects and functions under page-wide names, to other modules, the console and the Android shell. A function's
 * name that another module has taken is refused in development and in tests; on a user's page the console tells.
 * `instead`: the page has a way of its own, which goes before the shared one.
 */
export function publish(names: Record<string, unknown>, instead?: 'instead') {
  Object.assign(globalThis, names)
  if (import.meta.env?.DEV && isStandIn()) return
  for (const [name, offered] of Object.entries(names)) {
    if (typeof offered !== 'function' || waiting.has(offered)) continue
    const before = taken.get(name) ?? offered
    taken.set(name, offered)
    if (before === offered || instead) continue
    const problem = `Two modules publish ${name}`
    if (import.meta.env?.DEV) throw new Error(problem)
    console.warn(problem)
  }
}

/** A function whose file is loaded by its first call: `publish(later(() => import('./form'), 'openForm'))`. */
export function later<File extends object, Name extends keyof File & string>(
  load: () => Promise<File>,
  ...names: Name[]
) {
  return Object.fromEntries(
    names.map((name) => {
      const first = async (...args: unknown[]) => ((await load())[name] as (...args: unknown[]) => unknown)(...args)
      waiting.add(first)
      return [name, first]
    }),
  )
}
