// Every web/*.html is a page. Its first scripts stay few and small; what a tab brings comes in files of its own.
import { resolve } from 'node:path'
import purgeCSSPlugin from '@fullhuman/postcss-purgecss'
import { defineConfig } from 'vite'
import { buildStamp } from './tools/build-stamp.ts'
import { pageList, pageNames } from './tools/page-list.ts'
import { serviceWorkers } from './tools/service-workers.ts'

const entries = pageNames().map((name) => resolve('web', `${name}.html`))

interface Graph {
  getModuleInfo: (id: string) => { importedIds: readonly string[] } | null
}

/** What these pages load at their start; what a tab brings later stays apart. */
function firstLoad(name: string, pages: string[]) {
  const first = new Set<string>()
  return (id: string, graph: Graph) => {
    const follow = (module: string) => {
      if (first.has(module)) return
      first.add(module)
      graph.getModuleInfo(module)?.importedIds.forEach(follow)
    }
    if (!first.size) pages.forEach(follow)
    return first.has(id) ? name : null
  }
}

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
            {
              name: firstLoad('portal', [resolve('web/index.html')]),
              debugName: 'portal',
              minShareCount: 2,
            },
            {
              name: firstLoad('shared', entries),
              debugName: 'shared',
              minShareCount: 3, // what only two pages share is not loaded by all the others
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
