import '#utils/page/console-gate'
import { initApp } from '#danduong/start'

// Each file there brings a subject that the page does not need to show its map.
const subjects = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])
const load = ([file, bring]: [string, () => Promise<unknown>]) =>
  bring().catch((error: unknown) => console.error(`[${file}]`, error))

void initApp(Promise.all(Object.entries(subjects).map(load)))
