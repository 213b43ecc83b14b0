import type { Identity, IdentityOptions } from './contract'

export type * from './contract'
export { IdentityError } from './contract'

export function openIdentity(options: IdentityOptions): Identity {
  throw new Error(`under way: ${options.file}`)
}
