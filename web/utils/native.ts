// What the Android application offers to its pages, by page-wide names. Absent in a browser.
import type {} from './modules'

export interface NativeGpsStorage {
  /** Ends the position tracking of a guard's shift, which goes on by itself while the page sleeps. */
  stopTracking: (options: { reason: string }) => Promise<unknown>
}

declare module './modules' {
  interface Modules {
    NativeGpsStorage: NativeGpsStorage
  }
}
