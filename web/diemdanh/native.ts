// `NativeGps`: the Android application's guard service, which records a shift by itself, also with the screen off.
// Absent in a browser. All calls but `isNativeApp` answer later and may fail.
import type {} from '#utils/modules'

export interface NativePoint {
  employeeId: string
  employeeName: string
  latitude: number
  longitude: number
  accuracy: number
  timestamp: number
}

/** Of the running shift; times in ms. */
export interface ShiftStatus {
  shiftActive?: boolean
  running?: boolean
  permissionOk?: boolean
  gpsEnabled?: boolean
  lastFixAt?: number
  accuracy?: number
  authOk?: boolean
  lastUploadError?: string
  pendingPoints?: number
  lastUploadOkAt?: number
  shiftStartedAt?: number
  shiftDistanceM?: number
  battery?: number
  charging?: boolean
}

export interface DeviceStatus {
  locationEnabled?: boolean
  fineLocation?: boolean
  coarseOnly?: boolean
  backgroundLocation?: boolean
  batteryUnrestricted?: boolean
  backgroundRestricted?: boolean
  notifications?: boolean
  needsAutostart?: boolean
  autostartConfirmed?: boolean
  powerSaveMode?: boolean
  manufacturer?: string
  model?: string
  androidVersion?: string
  appVersion?: string
}

type Action = () => Promise<unknown>

export interface NativeGpsBridge {
  isNativeApp: () => boolean
  hookTokenRefresh: Action
  onLocation: (take: (position: Pick<NativePoint, 'latitude' | 'longitude' | 'accuracy'>) => void) => unknown
  getStatus: () => Promise<ShiftStatus>
  getDeviceStatus: () => Promise<DeviceStatus>
  /** Starts the shift, or resumes the running one. */
  startShift: (user: object) => Promise<{ resumed?: boolean } | undefined>
  stopShift: (reason: string) => Promise<unknown>
  openLocationSettings: Action
  openAppSettings: Action
  openBatterySettings: Action
  openAutostartSettings: Action
  requestLocationPermission: Action
  requestBackgroundLocation: Action
  requestNotificationPermission: Action
  confirmAutostart: Action
  init: (uid: string, name: string) => Promise<boolean>
  getStoredPoints?: () => Promise<{ count: number; points: NativePoint[] } | undefined>
  clearStoredPoints: Action
}

declare module '#utils/modules' {
  interface Modules {
    NativeGps: NativeGpsBridge
  }
}
