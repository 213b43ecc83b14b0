// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type {} from './modules'

export interface DocsQuery {
  where?: readonly (readonly [field: string, operator: string, value: unknown])[]
  orderBy?: string
  orderDir?: 'asc' | 'desc'
  limit?: number
  source?: 'cache' | 'server'
  /** Keeps the documents of this factory and those without one. */
  factory?: string
}

declare module './modules' {
  interface Modules {
    /** The factory page: a new document code that begins with the prefix. */
    generateCode: (prefix: string) => string
    /** The factory page: the chosen factory, A1 to A4. */
    currentFactory: string
    /** Documents as plain records with their `id`; writes carry the suite's stamps. A failure rejects. */
    FirestoreService: {
      getDocs: (collection: string, options?: DocsQuery) => Promise<Record<string, any>[]>
      getDoc: (collection: string, id: string) => Promise<Record<string, any> | null>
      createDoc: (collection: string, data: object, id?: string) => Promise<string>
      updateDoc: (collection: string, id: string, data: object) => Promise<void>
      deleteDoc: (collection: string, id: string) => Promise<void>
    }
  }
}
