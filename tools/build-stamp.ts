// The stamp of a build: in the head of every page and in /version.json, by which open pages notice a new one.
// It is in no script, whose name would change with it.
import type { Plugin } from 'vite'

export function buildStamp(): Plugin {
  const vietnam = new Date(Date.now() + 7 * 3_600_000).toISOString()
  const build = vietnam.slice(0, 19).replace(/[-:]/g, '').replace('T', '-')
  return {
    name: 'build-stamp',
    apply: 'build',
    transformIndexHtml: () => [{ tag: 'meta', attrs: { name: 'app-build', content: build }, injectTo: 'head' }],
    generateBundle() {
      this.emitFile({ type: 'asset', fileName: 'version.json', source: JSON.stringify({ build }) })
    },
  }
}
