// Every web/*.html is a page. Its first scripts stay few and small; what a tab brings comes in files of its own.
import { basename, resolve } from 'node:path'
import purgeCSSPlugin from '@fullhuman/postcss-purgecss'
import { defineConfig } from 'vite'
import { buildStamp } from './tools/build-stamp.ts'
import { pageList, pageNames } from './tools/page-list.ts'
import { serviceWorkers } from './tools/service-workers.ts'

const entries = pageNames().map((name) => resolve('web', `${name}.html`))

interface Graph {
  getModuleInfo: (id: string) => { importedIds: readonly string[] } | null
}

/** The pages that load a module at their start, by the module; what a tab brings later is not in it. */
function firstLoads(pages: string[]) {
  const loads = new Map<string, string[]>()
  return (id: string, graph: Graph) => {
    if (!loads.size)
      for (const page of pages) {
        const name = basename(page, '.html')
        const follow = (module: string) => {
          const known = loads.get(module) ?? []
          if (known.includes(name)) return
          loads.set(module, [...known, name])
          graph.getModuleInfo(module)?.importedIds.forEach(follow)
        }
        follow(page)
      }
    return loads.get(id)
  }
}
const startOf = firstLoads(entries)

const purge = purgeCSSPlugin({ content: ['web/**/*.html', 'web/**/*.ts'] })

export default defineConfig(({ command }) => ({
  root: 'web',
  appType: 'mpa',
  build: {
    outDir: '../dist',
    emptyOutDir: true,
    target: 'chrome95',
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      input: entries,
      output: {
        strictExecutionOrder: true, // merged files import each other
        codeSplitting: {
          // A group also takes what its modules import: with Firestore first, the portal would load it.
          groups: [
            { name: 'firebase', test: /@firebase[\\/](app|auth)[\\/]/ },
            { name: 'firestore', test: /@firebase[\\/]firestore[\\/]/ },
            // The portal's start, what most pages start with, and what one or two pages start with, a file each.
            {
              name: (id: string, graph: Graph) => (startOf(id, graph)?.includes('index') ? 'portal' : null),
              debugName: 'portal',
              minShareCount: 2,
            },
            {
              name(id: string, graph: Graph) {
                const pages = startOf(id, graph)
                return pages && (pages.length > 2 ? 'shared' : `start-${pages.join('-')}`)
              },
              debugName: 'shared',
              minShareCount: 2,
            },
          ],
        },
      },
    },
  },
  css: {
    postcss: {
      plugins: [
        {
          // Style sheets of packages stay whole: their classes are made at run time.
          postcssPlugin: 'unused-rules',
          async OnceExit(root, helpers) {
            const own = /components[\\/]look\.css/.test(root.source?.input.file ?? '')
            if (own && command === 'build' && 'OnceExit' in purge) await purge.OnceExit?.(root, helpers)
          },
        },
      ],
    },
  },
  plugins: [buildStamp(), pageList(), serviceWorkers()],
}))
