// What runs on the portal and on every application page stands in none of them: it is put in here.
import type { Plugin } from 'vite'

/** Until its scripts have come, over a weak network, a page says which one it is, and leads back. */
const opening = (title: string) =>
  `<header class="k-top"><a class="btn btn-sm" href="/" aria-label="Trang chủ">←</a><h1 class="k-title">${title}</h1></header><p class="k-state">Đang mở…</p>`

/** These begin without documents, and without their SDK. */
const LIGHT = /^\/(index|app-danduong|app-legacy)\.html$/

const firstOf = (path: string) => `/utils/${LIGHT.test(path) ? 'sign-in' : 'documents'}-first.ts`

const script = (src: string, injectTo: 'head' | 'head-prepend') => ({
  tag: 'script',
  attrs: { type: 'module', src },
  injectTo,
})

export const everyPage = (): Plugin => ({
  name: 'every-page',
  transformIndexHtml: {
    order: 'pre', // the build follows the script as if the page named it
    handler: (page, { path }) =>
      /^\/(index|app-[\w-]+)\.html$/.test(path)
        ? {
            html: page.replace(
              /(<div id="page"[^>]*>)(?=<\/div>)/,
              (box) => box + opening(/<title>(.*)<\/title>/.exec(page)?.[1] ?? ''),
            ),
            tags: [
              ...(path === '/index.html' ? [] : [script(firstOf(path), 'head-prepend')]),
              script('/components/every-page.ts', 'head'),
            ],
          }
        : page,
  },
})
