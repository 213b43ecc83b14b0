// The portal offers the applications that there are: the names of all pages stand in its head.
import { readdirSync } from 'node:fs'
import type { Plugin } from 'vite'

export const pageNames = () =>
  readdirSync('web')
    .filter((file) => file.endsWith('.html'))
    .map((file) => file.slice(0, -5))

export const pageList = (): Plugin => ({
  name: 'page-list',
  transformIndexHtml: (_, { path }) =>
    path === '/index.html'
      ? [{ tag: 'meta', attrs: { name: 'pages', content: pageNames().join(' ') }, injectTo: 'head' }]
      : [],
})
