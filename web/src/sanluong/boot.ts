// What the page loads behind the choice of the mode: the catalogs, and the modules that many tabs use.
import { redraw } from '#components/screens'
import { _seedEudrAux, loadLo, loadMaster, loadPc } from '#sanluong/catalogs'
import { frame } from '#sanluong/frame'
import { unread } from '#sanluong/page'
import { whenIdle } from '#utils/idle'

// Each file brings one module, or a group of them, by importing it: `import '#sanluong/alerts/alerts'`.
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])

const failed = (what: string) => (error: unknown) => console.error(`[${what}]`, error)

let catalogs: Promise<unknown> | undefined

/** Started as soon as somebody is signed in: the catalogs need no rights. */
export const startCatalogs = () =>
  (catalogs ??= Promise.all([loadMaster(), loadLo(), loadPc()]).then(_seedEudrAux, failed('bootData')))

/** A link leads into another tab: that one comes first. */
const pastMap = !['map', null].includes(new URLSearchParams(location.search).get('tab'))

let files: { garden: Promise<typeof import('./garden')>; others: Promise<unknown> } | undefined

/** The modules come while the rights are still being asked for. */
export const startModules = () =>
  (files ??= {
    garden: import('./garden'),
    others: Promise.all(Object.entries(background).map(([path, load]) => load().catch(failed(path)))),
  })

/** Never rejects: a mode can be entered with whatever has come. */
export async function bootData() {
  try {
    const { garden, others } = startModules()
    await Promise.all([
      startCatalogs().then(async () => {
        const { prepareMap } = await garden
        if (pastMap) void whenIdle(5000).then(prepareMap)
        else prepareMap()
      }),
      garden.then(({ readFirst }) => readFirst()).catch(failed('bootData')),
      others,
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
