// Each web/workers/NAME.ts is one classic script under the fixed address /NAME.js: as ordinary inputs of the build they
// would import shared files, which a classic worker cannot.
import { existsSync, readdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { rolldown } from 'rolldown'
import type { Plugin } from 'vite'

async function bundle(name: string, files: string[], env: Record<string, unknown>) {
  const build = await rolldown({
    input: resolve('web/workers', `${name}.ts`),
    transform: { target: 'chrome95', define: { 'import.meta.env': JSON.stringify(env) } },
  })
  const { output } = await build.generate({
    format: 'iife',
    minify: files.length > 0,
    intro: `const BUILT_FILES = ${JSON.stringify(files)}`,
  })
  await build.close()
  return output[0].code
}

const names = () =>
  readdirSync('web/workers')
    .filter((file) => file.endsWith('.ts') && !/\.(d|test)\.ts$/.test(file))
    .map((file) => file.slice(0, -3))

export function serviceWorkers(): Plugin {
  let env: Record<string, unknown> = {}
  return {
    name: 'service-workers',
    enforce: 'post',
    configResolved: (config) => void (env = config.env),
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const name = /^\/([\w-]+)\.js(\?|$)/.exec(request.url ?? '')?.[1]
        if (!name || !existsSync(`web/workers/${name}.ts`)) return next()
        bundle(name, [], env).then((code) => {
          response.writeHead(200, { 'content-type': 'text/javascript', 'cache-control': 'no-cache' })
          response.end(code)
        }, next)
      })
    },
    generateBundle: {
      order: 'post',
      async handler(_, built) {
        const files = Object.keys(built)
          .filter((file) => file !== 'version.json' && !file.endsWith('.map'))
          .map((file) => `/${file}`)
          .sort()
        for (const name of names())
          this.emitFile({ type: 'asset', fileName: `${name}.js`, source: await bundle(name, files, env) })
      },
    },
  }
}
