// What the READMEs name is there: whoever looks for a thing by its name finds it.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test } from 'vitest'

const files = ['web', 'backend', 'tools', 'bench', 'e2e']
  .flatMap((room) => readdirSync(room, { recursive: true, encoding: 'utf8' }).map((path) => `${room}/${path}`))
  .filter((path) => !path.startsWith('web/public/') && statSync(path).isFile())
const read = (path: string) => readFileSync(path, 'utf8')
/**
 * Paths and every word in these files, comments and strings included, so a name counts as present
 * wherever it is written.
 */
const known = new Set(
  files
    .filter((path) => /\.(ts|js|json|css|html)$/.test(path))
    .flatMap((path) => [path, ...(read(path).match(/[\w$]+/g) ?? [])]),
)

/** Written from the root, from its field, or from beside the README. */
const fileOf = (readme: string, name: string) =>
  ['web', 'backend', '.', dirname(readme), dirname(dirname(readme))]
    .flatMap((room) => ['.ts', '/index.ts', ''].map((end) => `${room}/${name.replace(/^#/, '')}${end}`))
    .find((path) => existsSync(path))

/** `one`, `other` of `its/file` */
const OF = /((?:`[\w$.]+(?:\([\w, …]*\))?`(?:, | and )?)+) of `([#\w./-]+)`/g

test.each(files.filter((path) => /^(web|backend).*\.md$/.test(path)))('%s names nothing that has gone', (readme) => {
  // Fenced blocks go first, since their backticks would upset the pairing of those around names.
  const text = read(readme).replace(/```[^]*?```/g, '')
  // Only spans that begin with a small letter and hold another are checked: `read(path)` is looked
  // up as read, `NAME` is passed over.
  const gone = [...text.matchAll(/`([a-z][\w$]*[a-z][\w$]*)(?:\([^`]*\))?`/g)]
    .filter(([, name]) => !known.has(name!))
    .map(([span]) => span)
  // A path such as `utils/page/slices` is found as web/utils/page/slices.ts.
  for (const [, path] of text.matchAll(/`((?:backend|records|utils|components)\/[\w./-]+)`/g))
    if (!fileOf(readme, path!)) gone.push(path!)
  for (const [, names, file] of text.matchAll(OF)) {
    const path = fileOf(readme, file!)
    // A folder has no words of its own, so names said to be of one are not checked here.
    const words = path && statSync(path).isFile() ? new Set(read(path).match(/[\w$]+/g)) : undefined
    // Without a slash the second span may be no file at all, so a miss is not reported.
    if (!path && file!.includes('/')) gone.push(file!)
    if (words)
      gone.push(
        ...[...names!.matchAll(/`([\w$]+)/g)]
          .filter(([, name]) => !words.has(name!))
          .map(([, name]) => `${name} of ${file}`),
      )
  }
  expect(gone).toEqual([])
})
