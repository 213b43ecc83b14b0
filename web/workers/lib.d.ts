/** The addresses of all files of this build; empty in development. */
declare const BUILT_FILES: string[]
/** What each application's page may load but for heavy packages, as places in `BUILT_FILES`, each from the one before: `/app-x`. */
declare const PAGE_FILES: Record<string, number[]>

interface ImportMeta {
  env: { VITE_BACKEND?: string }
}
