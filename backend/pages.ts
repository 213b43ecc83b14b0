// Serves the built pages from one folder: compressed once, kept for ever where the name carries a hash.
import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { extname, resolve, sep } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import { escapeHtml } from '#utils/html'
import { storesNothing } from './disk'
import type { Service } from './services'
import type { settings } from '#utils/settings'

const types: Record<string, string> = {
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  json: 'application/json; charset=utf-8',
  geojson: 'application/geo+json; charset=utf-8',
  webmanifest: 'application/manifest+json; charset=utf-8',
  svg: 'image/svg+xml',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  ico: 'image/x-icon',
  woff2: 'font/woff2',
  woff: 'font/woff',
  ttf: 'font/ttf',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
}
const compressible = /^(text|application\/(json|geo|manifest|wasm)|image\/svg|font\/ttf)/

/**
 * What a page may load and run. Its scripts come from here alone: markup that slips through somewhere stays text. Workers
 * are made from copies that work offline; maps, pictures, videos and the viewers of documents come from other addresses.
 */
const policy = Object.entries({
  'default-src': "'self'",
  'script-src': "'self' 'wasm-unsafe-eval'",
  'worker-src': "'self' blob:",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': '* data: blob:',
  'media-src': '* data: blob:',
  'font-src': "'self' data:",
  'connect-src': '* data: blob:',
  'frame-src': '* data: blob:',
  'object-src': "'self' blob:",
  'base-uri': "'self'",
  'form-action': "'self'",
  'frame-ancestors': "'self'",
})
  .map((rule) => rule.join(' '))
  .join('; ')
/** What the build has written into a page runs as well, letter by letter. */
const ownScripts = (markup: string) =>
  [...markup.matchAll(/<script>([^]*?)<\/script>/g)]
    .map(([, script]) => ` 'sha256-${createHash('sha256').update(script!).digest('base64')}'`)
    .join('')
/** These browsers know no word for compiled programs alone, as those that recognise faces. */
const OLDER = /Chrome\/9[56]\./

const squeeze = {
  br: (bytes: Buffer) => promisify(brotliCompress)(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: 8 } }),
  gzip: (bytes: Buffer) => promisify(gzip)(bytes),
}

interface Page {
  type: string
  policy: string
  etag: string
  bytes: Buffer
  packed: Partial<Record<'br' | 'gzip', Promise<Buffer>>>
}

/** Something more that each page knows from its start. */
export function tellPages(more: Partial<typeof settings>) {
  const told = JSON.parse(process.env.COMPANY_SETTINGS ?? '{}') as object
  process.env.COMPANY_SETTINGS = JSON.stringify({ ...told, ...more })
}

/** What the company has set for this server stands in the head of each page. */
export const companyHead = () => `<meta name="company" content="${escapeHtml(process.env.COMPANY_SETTINGS ?? '{}')}">`

export function servePages(folder: string): Service {
  const root = resolve(folder)
  const head = companyHead()
  const told = createHash('sha256').update(head).digest('base64url').slice(0, 8)
  const pages = new Map<string, Page>()

  async function find(path: string): Promise<Page | null> {
    const file = resolve(root, `.${path.endsWith('/') ? `${path}index.html` : path}`)
    if (!file.startsWith(root + sep)) return null
    for (const name of extname(file) ? [file] : [`${file}.html`, file]) {
      const found = await stat(name).catch(() => null)
      if (!found?.isFile()) continue
      const etag = `"${found.size.toString(36)}-${Math.floor(found.mtimeMs).toString(36)}-${told}"`
      const known = pages.get(name)
      if (known?.etag === etag) return known
      const type = types[extname(name).slice(1).toLowerCase()] ?? 'application/octet-stream'
      let bytes = await readFile(name)
      let allowed = ''
      if (name.endsWith('.html')) {
        const markup = bytes.toString()
        allowed = policy.replace("script-src 'self'", (own) => own + ownScripts(markup))
        bytes = Buffer.from(markup.replace('<head>', () => `<head>${head}`))
      }
      const page = { type, policy: allowed, etag, bytes, packed: {} }
      pages.set(name, page)
      return page
    }
    return null
  }

  return {
    async handle(request, response, url) {
      if (request.method !== 'GET' && request.method !== 'HEAD') return false
      const path = decodeURIComponent(url.pathname)
      const found = await find(path)
      // Who typed a wrong address gets a page that leads on, as at the hosting service.
      const page = found ?? (request.headers.accept?.includes('text/html') ? await find('/404') : null)
      if (!page) return false
      const { type, policy, etag, packed } = page
      response.setHeader('content-type', type)
      response.setHeader('x-content-type-options', 'nosniff')
      if (type.startsWith('text/html'))
        response.setHeader(
          'content-security-policy',
          OLDER.test(request.headers['user-agent'] ?? '') ? policy.replace('wasm-unsafe-eval', 'unsafe-eval') : policy,
        )
      if (storesNothing()) response.setHeader('x-storage', 'closed')
      response.setHeader('etag', etag)
      response.setHeader(
        'cache-control',
        /^\/(assets|face-models)\//.test(path) ? 'public, max-age=31536000, immutable' : 'no-cache',
      )
      response.setHeader('vary', 'accept-encoding')
      if (found && request.headers['if-none-match'] === etag) {
        response.writeHead(304).end()
        return true
      }
      let { bytes } = page
      const accepted = String(request.headers['accept-encoding'] ?? '')
      const way = (['br', 'gzip'] as const).find((one) => new RegExp(`\\b${one}\\b`).test(accepted))
      if (way && bytes.length > 1000 && compressible.test(type)) {
        bytes = await (packed[way] ??= squeeze[way](bytes))
        response.setHeader('content-encoding', way)
      }
      response.writeHead(found ? 200 : 404, { 'content-length': bytes.length })
      response.end(request.method === 'HEAD' ? undefined : bytes)
      return true
    },
  }
}
