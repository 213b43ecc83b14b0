// The company's computers as the agent on each of them reports them, and the settings of the console that shows them.
import type { Declaration } from './declaration'
import { DEPARTMENTS } from './departments'
import type { StoredDate } from './values'

/** By device id: what the list shows. The agent writes it, the IT staff the office fields. */
export const IT_DEVICES = 'itamDevices'
/** By the same id: everything that the agent found; below it `changes` and `history`. */
export const IT_INVENTORY = 'itamInventory'
export const IT_CONFIG = 'itamConfig'

export interface Signal {
  /** Short code: `kms_win`. */
  c: string
  /** `high` and `mid` count. */
  s: string
  t: string
  /** A volume-licence agreement of the company explains it. */
  vl?: boolean
}

export interface DeviceSummary {
  cpu?: string
  ramBytes?: number
  /** 0: unknown. */
  biosYear?: number
  osName?: string
  osCaption?: string
  osBuild?: string | number
  windowsActivated?: boolean
  /** `Good`: protected. */
  antivirus?: string
  diskTotalBytes?: number
  diskFreeBytes?: number
  loggedInUsers?: string[]
  /** Seconds since 1970. */
  lastLoginTs?: number
  uptimeSeconds?: number
  windowsLicenseType?: string
  officeLicenseType?: string
  windowsSuspect?: boolean
  officeSuspect?: boolean
  windowsKey?: string
  officeKey?: string
  crackSignals?: Signal[]
  crackScore?: number
  crackVerdict?: string
  /** Milliseconds since 1970; 0: none. */
  lastPatchTs?: number
  patchCount?: number
  watchHits?: string[]
  watchCount?: number
  /** Defender threats that are not dealt with. */
  openThreats?: number
}

/** What the IT staff write. */
export interface OfficeData {
  displayName?: string
  department?: string
  departmentId?: string
  location?: string
  machineType?: string
  ownership?: string
}

export interface ItDevice extends OfficeData {
  windowsHostname?: string
  osCaption?: string
  summary?: DeviceSummary
  /** Counts of the last software change. */
  swChange?: { installed?: number; removed?: number; updated?: number }
  swChangedAt?: StoredDate
  /** The last report. */
  lastSeenAt?: StoredDate
  /** SHA-256 of the key that only this computer's agent has; none for agents without one. */
  agentKeyHash?: string
}

export const DEVICES_FIELDS: Declaration<ItDevice> = {
  name: IT_DEVICES,
  holds: {
    departmentId: { is: 'reference', label: 'Đơn vị', to: DEPARTMENTS },
    machineType: { is: 'choice', label: 'Loại máy', of: ['laptop', 'pc'] },
    ownership: { is: 'choice', label: 'Sở hữu', of: ['company', 'personal'] },
  },
}

export interface Program {
  name?: string
  version?: string
  publisher?: string
}

export interface Licence {
  name?: string
  description?: string
  productKeyChannel?: string
  /** "1" licensed, "0" unlicensed, others: grace or notification. */
  status?: string | number
  statusText?: string
  partialKey?: string
}

export interface LicenceGroup {
  windows?: Licence
  office?: Licence[]
}

export interface Threat {
  name?: string
  severityId?: number
  statusId?: number
  detectedAt?: string
}

export type Facts = Record<string, unknown>

export interface InventoryGroups {
  software?: { programs?: Program[]; patches?: { installed_on?: string }[] }
  hardware?: {
    system_info?: Facts
    disks?: { device_id?: string; file_system?: string; size?: number; free_space?: number }[]
    network?: { interface?: string; mac?: string }[]
    bios?: { release_date?: string }
  }
  os?: { os_version?: Facts }
  license?: LicenceGroup
  security?: { security_center?: Facts; security_products?: { type?: string; name?: string; state?: string }[] }
  defender?: {
    status?: {
      realTimeProtectionEnabled?: boolean
      antivirusEnabled?: boolean
      behaviorMonitorEnabled?: boolean
      isTamperProtected?: boolean
      /** Days. */
      antivirusSignatureAge?: number
      quickScanAge?: number
      amRunningMode?: string
      antivirusSignatureVersion?: string
    }
    threats?: Threat[]
  }
}

export interface Inventory {
  collectedAt?: string
  agentVersion?: string
  windowsHostname?: string
  groups?: InventoryGroups
}

/** `itamInventory/{device}/changes`: installed software that differs from the report before. */
export interface SoftwareChange {
  ts?: StoredDate
  installed?: Program[]
  removed?: Program[]
  updated?: { name?: string; from?: string; to?: string }[]
}

/** `itamInventory/{device}/history`: one for each report. */
export interface ReportedState {
  ts?: StoredDate
  summary?: Pick<DeviceSummary, 'ramBytes' | 'diskFreeBytes' | 'antivirus' | 'windowsActivated' | 'osBuild'> & {
    programCount?: number
  }
}

export interface Viewer {
  uid: string
  name?: string
  email?: string
}

/** `itamConfig/main`. */
export interface ItSettings {
  /** SHA-256 of the key that agents show, as lower-case hexadecimal text; the key itself is stored nowhere. */
  enrollKeyHash?: string
  /** Activation through the company's key server counts as licensed. */
  hasVolumeLicensing?: boolean
  /** Names of software to look out for. */
  watchlist?: string[]
  /** Who may read the devices, besides administrators. */
  viewerUids?: string[]
  viewers?: Viewer[]
  updatedAt?: StoredDate
  updatedBy?: string
}

/** What everybody may know of the settings about himself. */
export interface ItReach {
  /** Reads the computers, all or those of some departments. */
  views: boolean
  /** Without it a licensed computer would look cracked. */
  hasVolumeLicensing: boolean
}

/** `itamConfig/access`: whether roles and departments decide over the console. */
export interface ItAccess {
  enabled?: boolean
  updatedAt?: StoredDate
  updatedBy?: string
}
