// What the page loads behind the choice of the mode: the catalogs, and the modules that many tabs use.
import { redraw } from '#components/screens'
import { _seedEudrAux, loadLo, loadMaster, loadPc } from '#sanluong/catalogs'
import { frame } from '#sanluong/frame'
import { unread } from '#sanluong/page'

// Each file brings one module, or a group of them, by importing it: `import '#sanluong/alerts/alerts'`.
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])

const failed = (what: string) => (error: unknown) => console.error(`[${what}]`, error)

let catalogs: Promise<unknown> | undefined

/** Started as soon as somebody is signed in: the catalogs need no rights. */
export const startCatalogs = () =>
  (catalogs ??= Promise.all([loadMaster(), loadLo(), loadPc()]).then(_seedEudrAux, failed('bootData')))

/** Never rejects: a mode can be entered with whatever has come. */
export async function bootData() {
  try {
    const garden = import('./garden')
    await Promise.all([
      startCatalogs().then(async () => (await garden).prepareMap()),
      garden.then(({ startModules }) => startModules()).catch(failed('bootData')),
      ...Object.entries(background).map(([path, load]) => load().catch(failed(path))),
      import('#sanluong/workforce/hr-access').then(({ loadHrAccess }) => loadHrAccess()).catch(failed('hr_access')),
    ])
  } catch (error) {
    failed('bootData')(error)
  } finally {
    frame.dataReady = true
    redraw()
  }
}

frame.retry = async () => {
  const again = [...unread]
  await Promise.all([
    again.some((one) => one !== 'lo' && one !== 'phancao') && loadMaster(),
    again.includes('lo') && loadLo(),
    again.includes('phancao') && loadPc(),
  ])
  _seedEudrAux()
  redraw()
}
