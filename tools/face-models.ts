// The face models that come with their package are served from our own site, in a folder that changes with them.
import { createReadStream, existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'
import type { Plugin } from 'vite'

const { resolve } = createRequire(import.meta.url)
/**
 * The resolved entry lies in a folder below the package's root, where `model` and `package.json`
 * are found; hence the step up.
 */
const home = join(dirname(resolve('@vladmandic/face-api')), '..')
const versionOf = (folder: string) => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')).version as string

const models = ['tiny_face_detector', 'face_landmark_68', 'face_recognition', 'face_expression']
const engine = join(dirname(resolve('@tensorflow/tfjs-backend-wasm')), 'tfjs-backend-wasm-simd.wasm')
/**
 * From bare file name to its place on the disk. The server and the build both go by this map, so a
 * file not listed here is in neither.
 */
const files = new Map(
  [
    ...models.flatMap((name) => ['-weights_manifest.json', '.bin'].map((end) => `${home}/model/${name}_model${end}`)),
    engine,
  ].map((file) => [basename(file), file]),
)
const folder = `/face-models/${versionOf(home)}`

export const faceModels = (): Plugin => ({
  name: 'face-models',
  // `define` puts the text into the code as it stands, so it needs the quotes that
  // `JSON.stringify` adds.
  config: () => ({ define: { 'import.meta.env.FACE_MODELS': JSON.stringify(folder) } }),
  configureServer(server) {
    server.middlewares.use((request, response, next) => {
      // The query is cut off before the lookup, and whatever is not in the map goes on to the next
      // handler.
      const path = (request.url ?? '').split('?')[0]!
      const file = path.startsWith(`${folder}/`) && files.get(path.slice(folder.length + 1))
      if (!file || !existsSync(file)) return next()
      const type = file.endsWith('.wasm') ? 'application/wasm' : 'application/octet-stream'
      response.writeHead(200, { 'content-type': type })
      createReadStream(file).pipe(response)
    })
  },
  // In a build the files are emitted under the same path, without the leading slash, as names are
  // relative to the output folder.
  generateBundle() {
    for (const [name, file] of files)
      this.emitFile({ type: 'asset', fileName: `${folder.slice(1)}/${name}`, source: readFileSync(file) })
  },
})
