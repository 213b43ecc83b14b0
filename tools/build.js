// Builds the pages into dist/, but only when something in web/ is newer than the last build.
import { readdirSync, statSync } from 'node:fs'

const newest = (path) => {
  const stat = statSync(path)
  if (!stat.isDirectory()) return stat.mtimeMs
  return Math.max(stat.mtimeMs, ...readdirSync(path).map((name) => newest(`${path}/${name}`)))
}
const built = statSync('dist/version.json', { throwIfNoEntry: false })?.mtimeMs ?? 0
if (Math.max(...['web', 'package-lock.json', 'vite.config.ts'].map(newest)) > built) {
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  await build({ logLevel: 'warn' })
}
