// Field pages open on weak phones: what a page loads before its first screen stays within its limit.
import { readdirSync, readFileSync } from 'node:fs'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'

/** KB of script, gzipped: of the pages that begin without the documents' SDK, and of the others. */
const LIMITS: Record<string, number> = {
  'index.html': 120,
  'app-danduong.html': 120,
  'app-legacy.html': 120,
  'trace-eudr.html': 120,
}
const OTHERS = 218

/**
 * Read while the file loads, so `dist` must have been built, or not even the first test starts.
 */
const pages = readdirSync('dist').filter((name) => name.endsWith('.html'))

test.each(pages)('%s starts with few scripts', (page) => {
  const markup = readFileSync(`dist/${page}`, 'utf8')
  // `href` counts as well as `src`, so that preloaded modules are weighed too.
  const scripts = [...markup.matchAll(/(?:src|href)="(\/[^"]+\.js)"/g)].map(([, path]) => path!)
  const weights = scripts.map((path) => [gzipSync(readFileSync(`dist${path}`)).length / 1024, path] as const)
  const sum = weights.reduce((total, [weight]) => total + weight, 0)
  const list = weights.map(([weight, path]) => `${weight.toFixed(1)} KB ${path}`).join('\n')
  expect(sum, `\n${list}\n`).toBeLessThanOrEqual(LIMITS[page] ?? OTHERS)
})

test('what a page loads later is kept on the device, also where a small file leads to it', () => {
  const worker = readFileSync('dist/firebase-messaging-sw.js', 'utf8')
  // The worker holds its file list as one template string, separated by commas.
  const built = /`(\/404[^`]*)`/.exec(worker)![1]!.split(',')
  let place = 0
  const places = /"\/app-sanluong":\[([-\de,]*)\]/.exec(worker)![1]!.split(',')
  // Each number is the distance from the place before, not an index: "3,2,-1" means the files 3, 5
  // and 4.
  const kept = new Set(places.map((further) => built[(place += Number(further))]!))
  const textOf = (file: string) => readFileSync(`dist${file}`, 'utf8')
  const named = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(([, name]) => `/assets/${name}`)
  const later = [...kept]
    .filter((file) => file.endsWith('.js'))
    .flatMap((file) => named(textOf(file), /import\(.\.\/([\w.-]+\.js)/g))
  const lost = later.filter((file) => {
    // A file counts as lost when it is not kept, is shorter than 500 characters and all its
    // `behind` or `start` imports are kept. One without such imports is passed over, since `every`
    // would be true of an empty list.
    const first = named(textOf(file), /from"\.\/((?:behind|start)-[\w.-]+\.js)"/g)
    return !kept.has(file) && first.length && first.every((one) => kept.has(one)) && textOf(file).length < 500
  })
  expect(lost).toEqual([])
})
