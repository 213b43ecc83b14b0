// Every web/*.html is a page. Its first scripts stay few and small; what a tab brings comes in files of its own.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import purgeCSSPlugin from '@fullhuman/postcss-purgecss'
import { defineConfig } from 'vite'
import { buildStamp } from './tools/build-stamp.ts'
import { everyPage } from './tools/every-page.ts'
import { faceModels } from './tools/face-models.ts'
import { noPipelines } from './tools/no-pipelines.ts'
import { pageList, pageNames } from './tools/page-list.ts'
import { preloadInSlices } from './tools/preload-in-slices.ts'
import { quickAnswers } from './tools/quick-answers.ts'
import { serviceWorkers } from './tools/service-workers.ts'
import { wordTemplates } from './tools/word-templates.ts'

const entries = pageNames().map((name) => resolve('web', `${name}.html`))

interface Graph {
  getModuleInfo: (id: string) => { importedIds: readonly string[]; dynamicallyImportedIds: readonly string[] } | null
}

/** What each page loads behind its start, whichever tab is opened: the files of `src/<app>/background`. */
const behind = readdirSync('web/src').flatMap((app) => {
  const folder = resolve('web/src', app, 'background')
  const files = existsSync(folder) ? readdirSync(folder).filter((file) => !file.includes('.test.')) : []
  return files.map((file) => [app, resolve(folder, file)] as const)
})

/** The pages that load a module from the given files on, by the module. What a tab brings later counts only if `ever`. */
function loadedBy(files: readonly (readonly [page: string, file: string])[], ever = false) {
  const loads = new Map<string, string[]>()
  return (id: string, graph: Graph) => {
    if (!loads.size)
      for (const [name, file] of files) {
        const follow = (module: string) => {
          const known = loads.get(module) ?? []
          if (known.includes(name)) return
          loads.set(module, [...known, name])
          const info = graph.getModuleInfo(module)
          info?.importedIds.forEach(follow)
          if (ever) info?.dynamicallyImportedIds.forEach(follow)
        }
        follow(file)
      }
    return loads.get(id)
  }
}
const pages = entries.map((page) => [basename(page, '.html'), page] as const)
const startOf = loadedBy(pages)
const everOf = loadedBy(pages, true)
const behindOf = loadedBy(behind)
/**
 * What people open first on a slow network, in the garden, at the factory and in the laboratory. Each needs little of what its
 * page loads behind itself, and does not wait for files that hold all of that, or the start of other pages.
 */
const first = {
  list: ['lots/lot-tab', 'workers/worker-tab', 'handovers/handover-tab', 'map/map-kpis'].map(
    (file) => `sanluong/${file}`,
  ),
  attendance: ['sanluong/attendance/attendance-tab'],
  laboratory: ['chatluong/samples/samples-tab'],
  processing: ['sanxuat/processing/processing-tab'],
  reception: ['sanxuat/reception/reception-tab'],
  map: ['sanluong/map/map-tab'],
  minutes: ['giamsatmu/minutes/minutes-tab'],
  checkin: ['checkin', 'faces', 'offline'].map((file) => `src/diemdanh/background/${file}`),
}
function placeOf(file: string) {
  const place = resolve('web', `${file}.ts`)
  if (!existsSync(place)) throw new Error(`vite.config.ts names a file that is gone: ${file}`) // its tab would be slow, without a word
  return place
}
const firstFiles = Object.entries(first).flatMap(([name, files]) => files.map((file) => [name, placeOf(file)] as const))
const firstOf = loadedBy(firstFiles)
/** What more pages than this begin with is one file for all of them. */
const MANY = 10

/** Gardens are where lines are slowest: they do not wait for what only the factory and its laboratory share. */
const WORKS = ['laboratory', 'processing', 'reception']

const documentsSdk = /@firebase[\\/](firestore|webchannel-wrapper)[\\/]/
const needing = new Map<string, boolean>()
/** Some pages begin without documents: what brings their SDK along lies in files of its own. */
function needsDocuments(id: string, graph: Graph): boolean {
  const known = needing.get(id)
  if (known !== undefined) return known
  needing.set(id, false) // packages import in circles
  const imported = graph.getModuleInfo(id)?.importedIds ?? []
  const needs = documentsSdk.test(id) || imported.some((one) => needsDocuments(one, graph))
  needing.set(id, needs)
  return needs
}
/** What tabs share in few files: one for each page that begins with it, for that page must load no more than before. */
function commonTo(id: string, graph: Graph, needed: readonly string[], pages: readonly string[]) {
  if (pages.length) return pages.at(-1)!
  const who = needed.every((one) => WORKS.includes(one)) ? 'works' : 'first'
  return needsDocuments(id, graph) ? `${who}-documents` : who
}
/** The assistant comes to every page: what it shares with some of them must not bring their other files along. */
const assistantOf = loadedBy([['assistant', resolve('web/components/assistant/panel.ts')]])

/** Files for these pages alone, and files that others load some day, too: who needs one small module fetches no whole page. */
function othersOf(id: string, graph: Graph, pages: readonly string[]) {
  const others = everOf(id, graph)!.filter((page) => !pages.includes(page) && !pages.includes(page.replace('app-', '')))
  return others.length ? `-${createHash('md5').update(others.join()).digest('hex').slice(0, 4)}` : ''
}

const purge = purgeCSSPlugin({ content: ['web/**/*.html', 'web/**/*.ts'] })

export default defineConfig(({ command }) => ({
  root: 'web',
  // The SDK names an older `idb` than ours, which does the same: one is enough for a page.
  resolve: { alias: { html2canvas: 'html2canvas-pro' }, dedupe: ['idb'] },
  appType: 'mpa',
  build: {
    outDir: '../dist',
    emptyOutDir: true,
    target: 'chrome95',
    chunkSizeWarningLimit: 2000,
    license: { fileName: 'licenses.txt' }, // buyers outside the company load these pages, too
    rolldownOptions: {
      checks: { ineffectiveDynamicImport: false }, // a field's files call each other late, so that no import runs in a circle
      input: entries,
      output: {
        strictExecutionOrder: true, // merged files import each other
        codeSplitting: {
          includeDependenciesRecursively: false, // else pages load what only others need
          groups: [
            { name: 'firebase', test: /@firebase[\\/](app|auth)[\\/]/ },
            { name: 'firestore', test: /@firebase[\\/]firestore[\\/]/ },
            // The portal's start, what most pages start with, and what up to three pages start with, a file each.
            {
              name: (id: string, graph: Graph) => (startOf(id, graph)?.includes('index') ? 'portal' : null),
              debugName: 'portal',
              minShareCount: 2,
            },
            {
              name(id: string, graph: Graph) {
                if (!assistantOf(id, graph)) return null
                const pages = startOf(id, graph) ?? []
                const later = behindOf(id, graph) ? 'behind' : 'more'
                return `assistant-${pages.length > 2 ? 'shared' : pages.join('-') || later}`
              },
              debugName: 'assistant',
              minShareCount: 2,
            },
            {
              name(id: string, graph: Graph) {
                const needed = firstOf(id, graph)
                if (!needed) return null
                const pages = startOf(id, graph) ?? []
                if (pages.includes('app-sanluong')) return null
                if (pages.length > 3) return null
                // The laboratory's first tab was forty files, most of them smaller than what it takes a phone to ask for one.
                if (needed.includes('laboratory') && (pages.length || needed.length > 1))
                  return `common-${commonTo(id, graph, needed, pages)}`
                // Who needs a small widget that all pages have would else fetch this one's subject with it.
                const isWidget = /web[\\/](components|utils|records)[\\/]/.test(id) && everOf(id, graph)!.length > MANY
                const apart = isWidget && needed.length === 1 ? ['widgets'] : []
                return `${[...needed, ...apart, ...pages].join('-')}${othersOf(id, graph, pages)}`
              },
              debugName: 'first',
              minShareCount: 2,
            },
            {
              name(id: string, graph: Graph) {
                const pages = startOf(id, graph)
                if (!pages) return null
                if (pages.length <= 3) return `start-${pages.join('-')}${othersOf(id, graph, pages)}`
                if (!needsDocuments(id, graph)) return 'shared'
                return pages.length > MANY ? 'documents' : 'documents-more'
              },
              debugName: 'shared',
              minShareCount: 2,
            },
            // What some pages load behind their start: else a tab waits for a hundred small files.
            {
              name(id: string, graph: Graph) {
                const pages = startOf(id, graph) ? undefined : behindOf(id, graph)
                return pages ? `behind-${pages.join('-')}${othersOf(id, graph, pages)}` : null
              },
              debugName: 'behind',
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
            // For this rule the browser looks anew at a whole tab whenever something is added to it: `kit.css` has another.
            root.walkRules(/^legend\s*\+\s*\*$/, (rule) => void rule.remove())
            if (own && command === 'build' && 'OnceExit' in purge) await purge.OnceExit?.(root, helpers)
          },
        },
      ],
    },
  },
  plugins: [
    buildStamp(),
    pageList(),
    everyPage(),
    faceModels(),
    noPipelines(),
    preloadInSlices(),
    quickAnswers(),
    wordTemplates(),
    serviceWorkers([...behind, ...firstFiles].map(([, file]) => file)),
  ],
}))
