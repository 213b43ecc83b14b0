// Sales channels of traceability, `eudrConfig/channels`; whether access is controlled; the operator's own settings.

import type { Declaration } from './declaration'

export const CHANNELS = 'eudrConfig/channels'
export const ACCESS_SWITCH = 'eudrConfig/access'
export const EUDR_SETTINGS = 'eudrSettings' // a document of `app_settings`

export type ChannelKey = 'eudr' | 'standard'

export interface ChannelProfile {
  key: ChannelKey
  label: string
  short: string
  icon: string
  bg: string
  color: string
  /** Beginning of the proposed contract codes. */
  prefix: string
  /** Certificates that source plots must hold. */
  requireCert: string[]
  /** The contract form asks for the buyer's EORI number. */
  requireEori: boolean
  /** No container leaves with a lot that is not eligible. */
  blockNonCompliant: boolean
  requireDDS: boolean
  /** The public trace page shows where the gardens are. */
  publicTraceGeo: boolean
}

export interface ChannelGlobals {
  /** Packing a container takes the quantity out of the warehouse. */
  containerShipsWarehouse: boolean
}

/** Older documents hold the profiles at their top level. */
export interface ChannelConfig {
  profiles?: Partial<Record<string, Partial<ChannelProfile>>>
  globals?: Partial<ChannelGlobals>
  updatedBy?: string
}

export interface AccessSwitch {
  enabled?: boolean
}

/** The year after which no forest may have been cut: a coming one would excuse every plot. */
export const OPERATOR_FIELDS: Declaration<EudrOperator> = {
  name: '',
  holds: { cutoffYear: { is: 'year', label: 'Năm mốc', from: 2000, ahead: 0, texts: true } },
}

export interface EudrOperator {
  operatorName: string
  eori: string
  address: string
  country: string
  hsCode: string
  certificate: string
  cutoffYear: number
  /** The statement's PDF carries signature and seal from the start. */
  ddsStampOnExport: boolean
}
