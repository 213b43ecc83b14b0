// Modules of a page find each other by name: any of them may be missing on a page.

/** What each name stands for. Whoever builds a module adds its line: `declare module '#utils/modules'`. */
export interface Modules {}

/** The page-wide names, typed. Each may be missing: call with `?.`. */
export const modules = globalThis as unknown as Partial<Modules>

/** The functions that stand under page-wide names. State is not among them: its owner publishes it again and again. */
export const publishedFunctions = new Map<string, unknown>()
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
    const before = publishedFunctions.get(name) ?? offered
    publishedFunctions.set(name, offered)
    if (before === offered || instead) continue
    const problem = `Two modules publish ${name}`
    if (import.meta.env?.DEV) throw new Error(problem)
    console.warn(problem)
  }
}

const fieldFiles: (() => Promise<unknown>)[] = []
/** The file of a form that must open without a network: `later(fieldFile(() => import('./actions')), 'openForm')`. */
export function fieldFile<File>(load: () => Promise<File>) {
  fieldFiles.push(load)
  return load
}
/** Brings those that the loaded tabs have named. The frame calls it behind each opening. */
export async function bringFieldFiles() {
  for (const load of fieldFiles.splice(0)) await load().catch(() => fieldFiles.push(load))
}

type Later<Functions> = {
  [Name in keyof Functions]: Functions[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<Awaited<Answer>>
    : never
}

/**
 * A function whose file is loaded by its first call: `publish(later(() => import('./form'), 'openForm'))`. Who presses
 * again while the file is still on its way gets one form, not two.
 */
export function later<File extends object, Name extends keyof File & string>(
  load: () => Promise<File>,
  ...names: Name[]
): Later<Pick<File, Name>> {
  const coming: { name: Name; args: unknown[]; answer: Promise<unknown> }[] = []
  const call = (name: Name, args: unknown[]) => {
    const same = coming.find((one) => one.name === name && one.args.every((arg, at) => arg === args[at]))
    if (same?.args.length === args.length) return same.answer
    const file = load()
    const one = { name, args, answer: file.then((it) => (it[name] as (...args: unknown[]) => unknown)(...args)) }
    coming.push(one)
    const here = () => void coming.splice(coming.indexOf(one), 1)
    file.then(here, here)
    return one.answer
  }
  return Object.fromEntries(
    names.map((name) => {
      const first = (...args: unknown[]) => call(name, args)
      waiting.add(first)
      return [name, first]
    }),
  ) as Later<Pick<File, Name>>
}

/** The same under page-wide names that are not the functions' own: `laterAs(() => import('./days'), { _sd: 'scatterOf' })`. */
export function laterAs<File extends object>(load: () => Promise<File>, names: Record<string, keyof File & string>) {
  const functions: Record<string, unknown> = later(load, ...Object.values(names))
  return Object.fromEntries(Object.entries(names).map(([given, name]) => [given, functions[name]]))
}
