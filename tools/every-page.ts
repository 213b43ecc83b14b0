// What runs on the portal and on every application page stands in none of them: it is put in here.
import type { Plugin } from 'vite'

export const everyPage = (): Plugin => ({
  name: 'every-page',
  transformIndexHtml: {
    order: 'pre', // the build follows the script as if the page named it
    handler: (_, { path }) =>
      /^\/(index|app-[\w-]+)\.html$/.test(path)
        ? [{ tag: 'script', attrs: { type: 'module', src: '/components/every-page.ts' }, injectTo: 'head' }]
        : [],
  },
})
