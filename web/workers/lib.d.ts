/** The addresses of all files of this build; empty in development. */
declare const BUILT_FILES: string[]

interface ImportMeta {
  env: { VITE_BACKEND?: string }
}
