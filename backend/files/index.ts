import type { Files, FilesOptions } from './contract'

export type * from './contract'

export function openFiles(options: FilesOptions): Files {
  throw new Error(`under way: ${options.file}`)
}
