// `npm run where -- verdict lot`: where is it? Looks through the first lines of all files and the tables of the READMEs.
import { readdirSync, readFileSync } from 'node:fs'

const fold = (text) => text.normalize('NFD').replace(/\p{M}/gu, '').replace(/[đĐ]/g, 'd').toLowerCase()
const words = process.argv.slice(2)
if (!words.length) {
  console.error('npm run where -- WORDS')
  process.exit(2)
}

/** What a file says of itself: its first lines, else what its first function says; of a README, each row of its tables. */
function* linesOf(path) {
  const lines = readFileSync(path, 'utf8').split('\n')
  if (path.endsWith('.md')) yield* lines.filter((line) => line.startsWith('| '))
  else {
    const at = lines.slice(0, 5).findIndex((line) => line.startsWith('//'))
    if (at >= 0)
      yield lines
        .slice(at, at + 3)
        .filter((line) => line.startsWith('//'))
        .join(' ')
        .replaceAll('// ', '')
    else
      yield (
        /^\/\*\*(.*?)\*\//ms
          .exec(lines.slice(0, 30).join('\n'))?.[1]
          .replace(/\s*\n \* ?/g, ' ')
          .trim() ?? ''
      )
  }
}

/**
 * At the start of a word, so that "lot" is not found in "plot"; "trucks" finds a truck, "email" an e-mail. A Vietnamese word is a
 * whole one: "hồ" is no house.
 */
const starts = words.map((word) => {
  const letters = fold(word)
  const isVietnamese = letters !== word.toLowerCase()
  const pattern = [...letters.replace(/(?<=\w{3})s$/, '').replace(/[^a-z0-9 ]/g, '.')].join('-?')
  return new RegExp(`(?<![a-z0-9])${pattern}${isVietnamese ? '(?![a-z0-9])' : ''}`)
})
/** "garden.edit" is found where a file names it. */
const rightsIn = (path) =>
  words.some((word) => /\w\.\w/.test(word))
    ? (readFileSync(path, 'utf8').match(/(?<=['`])[\w-]+\.[\w.-]+/g) ?? []).join(' ')
    : ''
/** People look for "tank refused", "sample field". */
const asked = (path) => (/\/rules\/.*ts$/.test(path) ? 'refused' : path.startsWith('web/records/') ? 'field' : '')
/** Rules, records and screens that bear the words as their name come before files that speak of them; "Why …" answers first. */
const rank = ({ path, line }) => {
  const name = fold(path.split('/').at(-1))
  const isHome = /^web\/records\/|\/(rules|core|tabs)\//.test(path)
  return 2 * starts.filter((start) => start.test(name)).length + isHome + 4 * line.startsWith('Why ')
}
const found = []
for (const room of ['web', 'backend', 'tools', 'e2e', 'bench'])
  for (const entry of readdirSync(room, { recursive: true })) {
    const path = `${room}/${entry}`
    if (!/\.(ts|js|md)$/.test(path) || /\.test\.ts$|^web\/public/.test(path)) continue
    const beside = `${asked(path)} ${rightsIn(path)}`
    for (const line of linesOf(path)) {
      const text = fold(`${path} ${line} ${beside}`)
      const hits = starts.filter((start) => start.test(text)).length
      if (hits) found.push({ hits, path, line: line.replace(/^[\s/*|]+/, '') })
    }
  }
const most = Math.max(0, ...found.map(({ hits }) => hits))
const best = found.filter(({ hits }) => hits === most).sort((a, b) => rank(b) - rank(a))
for (const { path, line } of best.slice(0, 40)) console.log(`${path}\n    ${line.slice(0, 300)}`)
if (best.length > 40) console.log(`… and ${best.length - 40} more: say another word`)
if (!best.length) console.log('Nothing: try another word, English or Vietnamese.')
