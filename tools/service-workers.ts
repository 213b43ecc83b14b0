// Each web/workers/NAME.ts is one classic script under the fixed address /NAME.js: as ordinary inputs of the build they
// would import shared files, which a classic worker cannot.
import { existsSync, readdirSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { rolldown } from 'rolldown'
import type { Plugin, Rolldown } from 'vite'

type Built = Rolldown.OutputBundle
type Chunk = Rolldown.OutputChunk & { viteMetadata?: { importedCss: Set<string> } }

/**
 * What an application's page may load, in the order in which a device keeps it: its start, what needs the modules `first` with
 * the forms of these, the other tabs. As places in `files`, each from the one before.
 */
function filesOfPages(built: Built, files: string[], first: readonly string[]) {
  const chunkOf = (file: string) => (built[file]?.type === 'chunk' ? (built[file] as Chunk) : undefined)
  // A package behind a button (workbooks, PDF, maps) is heavier than all tabs together.
  function isPackage(file: string): boolean {
    const { moduleIds = [], imports = [] } = chunkOf(file) ?? {}
    // One without anything of its own is the door to what lies in a file with others.
    return moduleIds.length ? moduleIds.every((id) => /node_modules|^\0/.test(id)) : imports.every(isPackage)
  }
  const pages: Record<string, number[]> = {}
  for (const start of Object.values(built)) {
    const page = start.type === 'chunk' && start.isEntry && basename(start.facadeModuleId ?? '')
    if (!page || !/^app-.*\.html$/.test(page)) continue
    const found = new Set<string>()
    const later = new Set<string>()
    const follow = (file: string) => {
      const chunk = chunkOf(file)
      if (!chunk || found.has(file)) return
      found.add(file)
      for (const sheet of chunk.viteMetadata?.importedCss ?? []) found.add(sheet)
      chunk.imports.forEach(follow)
      for (const one of chunk.dynamicImports) if (!isPackage(one)) later.add(one)
    }
    /** A tab's own file often only leads to where it lies with others. */
    const holdsFirst = (file: string): boolean => {
      const { moduleIds = [], imports = [] } = chunkOf(file) ?? {}
      return moduleIds.some((id) => first.includes(id)) || (moduleIds.length < 2 && imports.some(holdsFirst))
    }
    follow(start.fileName)
    const all = [...later]
    later.clear()
    for (const some of [all.filter(holdsFirst), all]) {
      some.forEach(follow)
      later.forEach(follow) // their forms, and what these bring
    }
    const places = [...found].map((file) => files.indexOf(`/${file}`))
    pages[`/${page.replace('.html', '')}`] = places.map((place, at) => place - (places[at - 1] ?? 0))
  }
  return pages
}

async function bundle(
  name: string,
  files: string[],
  env: Record<string, unknown>,
  pages: Record<string, number[]> = {},
) {
  const build = await rolldown({
    input: resolve('web/workers', `${name}.ts`),
    transform: { target: 'chrome95', define: { 'import.meta.env': JSON.stringify(env) } },
  })
  const { output } = await build.generate({
    format: 'iife',
    minify: files.length > 0,
    intro: `const BUILT_FILES = ${JSON.stringify(files)}, PAGE_FILES = ${JSON.stringify(pages)}`,
  })
  await build.close()
  return output[0].code
}

const names = () =>
  readdirSync('web/workers')
    .filter((file) => file.endsWith('.ts') && !/\.(d|test)\.ts$/.test(file))
    .map((file) => file.slice(0, -3))

/** `first`: modules without which a page is of little use where there is no network. */
export function serviceWorkers(first: readonly string[]): Plugin {
  let env: Record<string, unknown> = {}
  return {
    name: 'service-workers',
    enforce: 'post',
    configResolved: (config) => void (env = config.env),
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const name = /^\/([\w-]+)\.js(\?|$)/.exec(request.url ?? '')?.[1]
        if (!name || !existsSync(`web/workers/${name}.ts`)) return next()
        bundle(name, [], env).then((code) => {
          response.writeHead(200, { 'content-type': 'text/javascript', 'cache-control': 'no-cache' })
          response.end(code)
        }, next)
      })
    },
    generateBundle: {
      order: 'post',
      async handler(_, built) {
        const files = Object.keys(built)
          .filter((file) => file !== 'version.json' && !file.endsWith('.map'))
          .map((file) => `/${file}`)
          .sort()
        const pages = filesOfPages(built, files, first)
        for (const name of names())
          this.emitFile({ type: 'asset', fileName: `${name}.js`, source: await bundle(name, files, env, pages) })
      },
    },
  }
}
