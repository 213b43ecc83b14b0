// Members that are called here and built elsewhere later. Whoever builds a module takes its lines out of this file.
import type {} from './modules'

declare module './modules' {
  interface Modules {
    // ---- the document-control page

    /** `button`: the one pressed, in the row of the law. */
    markAsExpired: (id: string, button?: HTMLButtonElement) => unknown
    restoreDocStatusAndRefreshBanner: (id: string) => unknown

    // ---- the portal

    /** Opens an application as a press on its tile does: `navigateToApp('sanluong', '?tab=giaoxe')`. */
    navigateToApp: (app: string, query?: string) => unknown
  }
}
