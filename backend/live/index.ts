import type { LiveOptions, LiveValues } from './contract'

export type * from './contract'

export function openLive(options: LiveOptions): LiveValues {
  throw new Error(`under way: ${options.file}`)
}
