// The page's modules of the footprint by key ("engine/hang-so"): each runs at its first request, and only once.
import { publish } from '#utils/modules'

export interface ModuleRecord {
  exports: object
}
export type ModuleFactory = (module: ModuleRecord, exports: object, require: (path: string) => object) => void

export const CFP_MODUN: Record<string, ModuleFactory> = {}

const loaded = new Map<string, object>()

/** What the module of this key exports. */
export function napModun<Exports extends object = object>(key: string): Exports {
  const known = loaded.get(key)
  if (known) return known as Exports
  const factory = Object.hasOwn(CFP_MODUN, key) && CFP_MODUN[key]
  if (typeof factory !== 'function')
    throw new Error(`NortaneGreen: chưa nạp mô-đun "${key}". Kiểm tra thứ tự thẻ <script> trong app-nortanegreen.html.`)
  const [group = ''] = key.split('/')
  const module: ModuleRecord = { exports: {} }
  // Entered before it runs: modules that need each other get what is there so far.
  loaded.set(key, module.exports)
  factory(module, module.exports, (path) => napModun(giaiDuong(group, path)))
  loaded.set(key, module.exports)
  return module.exports as Exports
}

/** The key that a path means inside a module of this group. */
export function giaiDuong(group: string, path: string) {
  if (path.startsWith('./')) return `${group}/${path.slice(2)}`
  if (path.startsWith('../')) {
    const rest = path.slice(3)
    return rest.includes('/') ? rest : `${group}/${rest}`
  }
  return path.includes('/') ? path : `${group}/${path}`
}

publish({ CFP_MODUN, napModun })
