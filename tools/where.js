// `npm run where -- verdict lot`: where is it? Looks through the first lines of all files and the tables of the READMEs, for
// Vietnamese words also through the texts on the pages.
import { readdirSync, readFileSync } from 'node:fs'

const fold = (text) => text.normalize('NFD').replace(/\p{M}/gu, '').replace(/[đĐ]/g, 'd').toLowerCase()
const words = process.argv.slice(2).join(' ').normalize('NFC').toLowerCase().split(/\s+/).filter(Boolean)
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

const isVietnamese = words.some((word) => fold(word) !== word)
const spell = (text) => (isVietnamese ? text.normalize('NFC').toLowerCase() : fold(text))
/**
 * At the start of a word, so that "lot" is not found in "plot"; "trucks" finds a truck, "email" an e-mail. A Vietnamese word is a
 * whole one with its accents: "sấy" is not what people "say".
 */
const starts = words.map((word) => {
  if (isVietnamese) return new RegExp(`(?<!\\p{L})${word.replace(/[^\p{L}\d]/gu, '.')}(?!\\p{L})`, 'u')
  const letters = Array.from(word.replace(/(?<=\w{3})s$/, '').replace(/[^a-z0-9]/g, '.'))
  return new RegExp(`(?<![a-z0-9])${letters.join('-?')}`)
})
const hitsIn = (text) => starts.filter((start) => start.test(text)).length

/** Folders whose trade words the question has, by the glossary: whatever lies in "drying" is about "sấy". */
const rooms = []
for (const row of linesOf('web/GLOSSARY.md')) {
  const [terms] = row
    .slice(2)
    .replace(/ \(.*?\)/, '')
    .split(' | ')
  const term = terms.split(', ').find((one) => ` ${words.join(' ')} `.includes(` ${one} `))
  if (term) for (const [, folder] of row.matchAll(/`(.*?)`/g)) rooms.push({ folder: `web/${folder}/`, term })
}
/** In how many lines a file speaks of it. */
function timesIn(path) {
  const known = rooms.find(({ folder }) => path.startsWith(folder))?.term ?? ''
  const lines = spell(readFileSync(path, 'utf8')).split('\n')
  return lines.filter((line) => hitsIn(line) && hitsIn(`${known} ${line}`) === words.length).length
}
/** "garden.edit" is found where a file names it. */
const rightsIn = (path) =>
  words.some((word) => /\w\.\w/.test(word))
    ? (readFileSync(path, 'utf8').match(/(?<=['`])[\w-]+\.[\w.-]+/g) ?? []).join(' ')
    : ''
/** People look for "tank refused", "sample field". */
const asked = (path) => (/\/rules\/.*ts$/.test(path) ? 'refused' : path.startsWith('web/records/') ? 'field' : '')
/** The glossary's own row, "Why …", then rules, records and screens that bear the words as their name, or say them most. */
const rank = ({ path, line, times }) => {
  const name = fold(path.split('/').at(-1))
  const isHome = /^web\/records\/|\/(rules|core|tabs)\//.test(path)
  return 2 * hitsIn(name) + isHome + 4 * line.startsWith('Why ') + times + 99 * (name === 'glossary.md')
}
const found = []
for (const room of ['web', 'backend', 'tools', 'e2e', 'bench'])
  for (const entry of readdirSync(room, { recursive: true })) {
    const path = `${room}/${entry}`
    if (!/\.(ts|js|md)$/.test(path) || /\.test\.ts$|^web\/public/.test(path)) continue
    const beside = `${asked(path)} ${rightsIn(path)}`
    const times = isVietnamese && path.endsWith('.ts') && !path.includes('/seed/') ? timesIn(path) : 0
    for (const line of linesOf(path)) {
      const hits = times ? words.length : hitsIn(spell(`${path} ${line} ${beside}`))
      if (hits) found.push({ hits, times, path, line: line.replace(/^[\s/*|]+/, '') })
    }
  }
const most = Math.max(0, ...found.map(({ hits }) => hits))
const best = found.filter(({ hits }) => hits === most).sort((a, b) => rank(b) - rank(a))
for (const { path, line } of best.slice(0, 40)) console.log(`${path}\n    ${line.slice(0, 300)}`)
if (best.length > 40) console.log(`… and ${best.length - 40} more: say another word`)
if (!best.length) console.log('Nothing: try another word, English or Vietnamese.')
