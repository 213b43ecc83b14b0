// Builds the pages into dist/, but only when something is newer than the last build. They take their place when all
// of them are there. Files of the builds before stay beside them: pages that are open go on loading their tabs.
import {
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'

const [NEXT, LAST] = ['dist.new', 'dist.old']
/** So many builds may have replaced the one of a page that is still open. */
const KEPT = 3

const newest = (path) => {
  const stat = statSync(path)
  if (!stat.isDirectory()) return stat.mtimeMs
  return Math.max(stat.mtimeMs, ...readdirSync(path).map((name) => newest(`${path}/${name}`)))
}

/** Their names carry a hash: none of them is in the way of a new one. `earlier.json` says how many builds ago each was in use. */
function keepEarlier() {
  let before = {}
  try {
    before = JSON.parse(readFileSync('dist/earlier.json', 'utf8'))
  } catch {
    // The first build, or a power cut has left the file empty: all count as the last one's.
  }
  const earlier = {}
  for (const name of existsSync('dist/assets') ? readdirSync('dist/assets') : []) {
    const ago = (before[name] ?? 0) + 1
    if (existsSync(`${NEXT}/assets/${name}`) || ago > KEPT) continue
    copyFileSync(`dist/assets/${name}`, `${NEXT}/assets/${name}`)
    earlier[name] = ago
  }
  writeFileSync(`${NEXT}/earlier.json`, JSON.stringify(earlier))
}

const built = statSync('dist/version.json', { throwIfNoEntry: false })?.mtimeMs ?? 0
if (Math.max(...['web', 'tools', 'package-lock.json', 'vite.config.ts'].map(newest)) > built) {
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  try {
    await build({ logLevel: 'warn', build: { outDir: `../${NEXT}` } })
  } catch (error) {
    console.error(String(error))
    console.error(
      'The pages could not be built. Is there room on the disk? Else go back to the version before: RUNNING.md',
    )
    process.exit(1)
  }
  keepEarlier()
  // Deleting takes seconds on a busy machine, and a server that runs would have no pages meanwhile.
  rmSync(LAST, { recursive: true, force: true })
  if (existsSync('dist')) renameSync('dist', LAST)
  renameSync(NEXT, 'dist')
  rmSync(LAST, { recursive: true, force: true })
}
