// What runs on the portal and on every application page stands in none of them: it is put in here.
import type { Plugin } from 'vite'

/** Until its scripts have come, over a weak network, a page says which one it is, and leads back. */
const opening = (title: string) =>
  `<header class="k-top"><a class="btn btn-sm" href="/" aria-label="Trang chủ">←</a><h1 class="k-title">${title}</h1></header><p class="k-state">Đang mở…</p>`

/**
 * A page's start is one script with all that it imports. Where a file of it does not come, as while the server is started anew,
 * nothing of the page runs, and it would stay blank or at "Đang mở…" for good. This loads it again once the server answers. It lies
 * in the page itself, or it would be missing as well. Only the start is a module: what a page puts in while somebody works may fail.
 */
function comeBack() {
  const soon = () => setTimeout(look, 3000)
  const look = () =>
    fetch('/version.json', { cache: 'no-store' }).then(({ ok }) => (ok ? location.reload() : soon()), soon)
  addEventListener('error', ({ target }) => (target as HTMLScriptElement).type === 'module' && soon(), true)
}

const opensAgain = { tag: 'script', children: `(${comeBack})()`, injectTo: 'head-prepend' as const }

/** These begin without documents, and without their SDK. */
const LIGHT = /^\/(index|app-danduong|app-legacy)\.html$/

const firstOf = (path: string) => (LIGHT.test(path) ? '/utils/page/sign-in-first.ts' : '/utils/page/documents-first.ts')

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
              opensAgain,
              ...(path === '/index.html' ? [] : [script(firstOf(path), 'head-prepend')]),
              script('/components/page/every-page.ts', 'head'),
            ],
          }
        : [opensAgain],
  },
})
