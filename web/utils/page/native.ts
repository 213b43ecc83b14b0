// What the Android application offers to its pages, by page-wide names. Absent in a browser.
import type {} from '#utils/modules'

export interface NativeGpsStorage {
  /** Ends the position tracking of a guard's shift, which goes on by itself while the page sleeps. */
  stopTracking: (options: { reason: string }) => Promise<unknown>
}

/** The build of the application that is installed. */
export interface InstalledBuild {
  versionName?: string
  versionCode?: number
  device?: string
  androidVersion?: string
  androidSdk?: number
}

export interface NativeUpdater {
  getAppInfo: () => Promise<InstalledBuild>
  /** Whether Android lets the application install packages; `openSettings` opens the place where people allow it. */
  canInstall: () => Promise<{ allowed: boolean }>
  openSettings: () => Promise<unknown>
  addListener: (
    event: 'progress',
    take: (progress: { bytes: number; total?: number }) => void,
  ) => Promise<{ remove: () => unknown }>
  download: (options: { url: string }) => Promise<{ path: string }>
  install: (options: { path: string }) => Promise<unknown>
}

declare module '#utils/modules' {
  interface Modules {
    NativeGpsStorage: NativeGpsStorage
    NativeUpdater: NativeUpdater
  }
}
