// A tab's first opening asks for up to a hundred files, and each request takes a phone half a millisecond. Vite sends them all
// in one task, and looks again at those it knows: here the page answers the person's hand between them. A device that keeps the
// tab's own file has the others, too: the browser finds them by itself, in two thirds of the time.
import { resolve } from 'node:path'
import type { Plugin } from 'vite'

const HEAD = 'export const __vitePreload ='

const inSlices = `
import { slicePause } from ${JSON.stringify(resolve('web/utils/page/slices.ts'))}
const pause = slicePause()
const nothing = async () => {}
const known = new Set()
const unknown = (files) => files.filter((file) => !known.has(file))
const isStyle = (file) => file.endsWith('.css')
const isKept = async (file) =>
  !!navigator.serviceWorker?.controller && !!(await caches.match('/' + file, { ignoreVary: true }).catch(nothing))
export const __vitePreload = async (load, files = [], importer) => {
  const coming = []
  let rest = unknown(files)
  if (rest.length > 6 && (await isKept(files[0]))) {
    for (const file of rest) if (!isStyle(file)) known.add(file)
    rest = rest.filter(isStyle)
  }
  for (let at = 0; at < rest.length; at += 6) {
    await pause()
    const some = unknown(rest.slice(at, at + 6))
    const there = preload(nothing, some, importer)
    there.then(() => some.forEach((file) => known.add(file)), nothing) // a style sheet is there when it has come
    coming.push(there)
  }
  await Promise.all(coming)
  return preload(load, [], importer)
}`

/**
 * The second time that a device opens a page, the browser stores what it has made of the scripts: in one task for each that the
 * page names, with all that it imports. So the page names them all, in front of its own.
 */
const nameAll = (page: string) =>
  page.replace(
    /(<script type="module".*?<\/script>)((?:\s*<link rel="modulepreload".*?>)+)/,
    (_, own: string, others: string) =>
      others.replace(/<link rel="modulepreload"(.*?) href=(.*?)>/g, '<script type="module"$1 src=$2></script>') + own,
  )

export const preloadInSlices = (): Plugin => ({
  name: 'preload-in-slices',
  apply: 'build',
  transformIndexHtml: { order: 'post', handler: nameAll },
  transform: {
    filter: { id: /^\0vite\/preload-helper/ },
    handler(code) {
      if (!code.includes(HEAD)) this.error('Vite asks for files in another way now: see tools/preload-in-slices.ts')
      return { code: code.replace(HEAD, 'const preload =') + inSlices, map: null }
    },
  },
})
