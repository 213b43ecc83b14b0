// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type {} from './modules'

declare module './modules' {
  interface Modules {
    /** The factory page: a new document code that begins with the prefix. */
    generateCode: (prefix: string) => string
    /** The factory page: the chosen factory, A1 to A4. */
    currentFactory: string
    /** The traceability change log: never rejects, and nobody waits for it. */
    EudrAudit: {
      log: (
        action: 'create' | 'update' | 'delete',
        collection: string,
        id: string,
        before: object | null,
        after: object | null,
      ) => Promise<void>
    }
  }
}
