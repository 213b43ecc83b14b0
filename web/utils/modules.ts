// Modules of a page find each other by name: any of them may be missing on a page.

/** What each name stands for. Whoever builds a module adds its line: `declare module '#utils/modules'`. */
export interface Modules {}

/** The page-wide names, typed. Each may be missing: call with `?.`. */
export const modules = globalThis as unknown as Partial<Modules>

/** Offers objects and functions under page-wide names, to other modules, the console and the Android shell. */
export function publish(names: Record<string, unknown>) {
  Object.assign(globalThis, names)
}

/** A function whose file is loaded by its first call: `publish(later(() => import('./form'), 'openForm'))`. */
export function later<File extends object, Name extends keyof File & string>(
  load: () => Promise<File>,
  ...names: Name[]
) {
  return Object.fromEntries(
    names.map((name) => [
      name,
      async (...args: unknown[]) => ((await load())[name] as (...args: unknown[]) => unknown)(...args),
    ]),
  )
}
