// A page kept on the device with all that it needs: what the workers of pages that start without a network share.
import { settings } from '#utils/settings'
import { keptMarkup } from './kept-markup'

const BY_PATH_ALONE = { ignoreVary: true, ignoreSearch: true }

export const isAsset = (path: string) => path.startsWith('/assets/')
const named = (files: string[]) => new Map(files.map((file) => [file.slice(file.lastIndexOf('/') + 1), file]))
const assets = named(BUILT_FILES.filter(isAsset))

export interface KeptPage {
  page: string
  /** The cache of the page's files; `cacheOf` may name another for some of them. */
  cache: string
  cacheOf?: (path: string) => string
  /** After so many ms a kept file is better than none. */
  patience?: number
}

export function keptPage({ page, cache: main, cacheOf = () => main, patience = 5000 }: KeptPage) {
  const storeOf = (path: string) => caches.open(cacheOf(path))

  /** Keeps a file with all that it names in turn: scripts load others when they are needed. */
  async function keepWhole(path: string, seen: Set<string>): Promise<void> {
    if (seen.has(path)) return
    seen.add(path)
    const cache = await storeOf(path)
    let response = await cache.match(path, BY_PATH_ALONE)
    if (!response) {
      response = await fetch(path)
      if (!response.ok) throw new Error(`${path}: ${response.status}`)
      await cache.put(path, response.clone())
    }
    if (path.endsWith('.js')) await keepNamed(await response.text(), seen)
  }
  async function keepNamed(text: string, seen: Set<string>) {
    const names = new Set([...text.matchAll(/[\w.-]+\.(?:m?js|css)\b/g)].map(([name]) => name))
    await Promise.all([...names].flatMap((name) => assets.get(name) ?? []).map((file) => keepWhole(file, seen)))
  }

  async function fromNetwork(request: Request, key: string): Promise<Response> {
    const cache = await storeOf(key)
    const kept = await cache.match(key, BY_PATH_ALONE)
    const fresh = fetch(request).then((response) => {
      if (response.status === 200 && key !== page) cache.put(key, response.clone()).catch(() => {}) // the disk may be full
      return response
    })
    if (!kept) return fresh
    const late = new Promise<undefined>((done) => setTimeout(done, patience))
    const answer = await Promise.race([fresh, late]).catch(() => undefined)
    return answer?.ok ? answer : kept
  }

  return {
    /** Files that change under one name. */
    async keepData(paths: string[]) {
      const cache = await caches.open(main)
      await Promise.all(
        paths.map(async (path) => {
          const response = await fetch(path, { cache: 'no-cache' })
          if (!response.ok) throw new Error(`${path}: ${response.status}`)
          await cache.put(path, response)
        }),
      )
    },
    /** `more` comes before the page, which is only kept together with what it needs. */
    async install(more: () => Promise<unknown> = async () => {}) {
      const answer = await fetch(page, { cache: 'no-cache' })
      if (!answer.ok) throw new Error(`${page}: ${answer.status}`)
      const markup = await answer.text()
      await keepNamed(markup, new Set())
      await more()
      await (await caches.open(main)).put(page, keptMarkup(markup, answer))
    },
    /** Files of former builds go. */
    async tidy(names = [main]) {
      for (const name of names) {
        const cache = await caches.open(name)
        for (const request of await cache.keys()) {
          const path = new URL(request.url).pathname
          if (isAsset(path) && !BUILT_FILES.includes(path)) await cache.delete(request)
        }
      }
    },
    fromNetwork,
    /** Built files carry a hash: under one name there is only one content. */
    fromDevice: async (request: Request, path: string) =>
      (await (await storeOf(path)).match(path, BY_PATH_ALONE)) ?? fromNetwork(request, path),
  }
}

const tileHosts = Object.values(settings.mapTiles).map((tiles) => new URL(tiles).host.replace('%7Bs%7D', '{s}'))
/** A piece of the map's ground. */
export const isMapTile = ({ host }: URL) =>
  tileHosts.some((known) => known === host || known === host.replace(/^[abc]\./, '{s}.'))
