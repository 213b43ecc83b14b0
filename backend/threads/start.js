// How a thread begins: it learns TypeScript, which it does not have from the process.
import { register } from 'tsx/esm/api'

register()
await import('./thread.ts')
