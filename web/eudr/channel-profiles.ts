// The rules of each sales channel: what is built in, and what the company has changed of it. Nothing is read here.
import type { ChannelConfig, ChannelKey, ChannelProfile } from '#records/channels'

const builtIn: Record<ChannelKey, ChannelProfile> = {
  eudr: {
    key: 'eudr',
    label: 'Kênh EUDR (châu Âu)',
    short: 'EUDR',
    icon: '🇪🇺',
    bg: '#dbeafe',
    color: '#1e3a8a',
    prefix: 'HD-EU-',
    requireCert: ['PEFC'],
    requireEori: true,
    blockNonCompliant: true,
    requireDDS: true,
    publicTraceGeo: true,
  },
  standard: {
    key: 'standard',
    label: 'Kênh Thường',
    short: 'Thường',
    icon: '🌐',
    bg: '#e2e8f0',
    color: '#334155',
    prefix: 'HD-TH-',
    requireCert: [],
    requireEori: false,
    blockNonCompliant: false,
    requireDDS: false,
    publicTraceGeo: false,
  },
}

export const channelKeys = Object.keys(builtIn) as ChannelKey[]
export const isChannelKey = (value: unknown): value is ChannelKey => channelKeys.includes(value as ChannelKey)

export function profilesOf(stored: ChannelConfig | null) {
  const found = stored?.profiles ?? (stored as ChannelConfig['profiles']) ?? {}
  const profiles = { ...builtIn }
  for (const key of channelKeys)
    if (found[key] && typeof found[key] === 'object') profiles[key] = { ...builtIn[key], ...found[key], key }
  return profiles
}

/** Records from before there were channels were sold under the regulation. */
export const profileOf = (stored: ChannelConfig | null, channel: unknown) =>
  profilesOf(stored)[isChannelKey(channel) ? channel : 'eudr']
