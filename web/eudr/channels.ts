// Contracts are sold under the European deforestation regulation or without it: each channel has its rules.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { type ChannelConfig, type ChannelGlobals, type ChannelKey, CHANNELS } from '#records/channels'
import { today } from '#utils/dates'
import { db, doc, getDoc, serverTimestamp, setDoc } from '#utils/db'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { isChannelKey, channelKeys, profilesOf } from './channel-profiles'
import type {} from './page'

/** Without those that look alike. */
const SIGNS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
/** Easily read, and said on the telephone. */
export const randomSigns = (count: number) =>
  Array.from(crypto.getRandomValues(new Uint8Array(count)), (byte) => SIGNS[byte % SIGNS.length]).join('')

const builtInGlobals: ChannelGlobals = { containerShipsWarehouse: true }

let profiles = profilesOf(null)
let globals = builtInGlobals
let filter: 'all' | ChannelKey = 'all'
/** Before that the built-in profiles hold; saving them would replace the stored ones. */
let read = false

export interface OfChannel {
  channel?: string
}

async function load() {
  try {
    const stored = (await getDoc(doc(db, CHANNELS))).data() as ChannelConfig | undefined
    if (stored) {
      profiles = profilesOf(stored)
      globals = { ...builtInGlobals, ...stored.globals }
    }
    read = true
  } catch (error) {
    console.warn('[EUDR] channels config:', (error as Error).message)
  }
  redraw()
  return profiles
}

export const EudrChannels = {
  load,
  isRead: () => read,
  /** Writes the profiles and flags and reads them back. */
  async saveConfig(changed: typeof profiles, flags: Partial<ChannelGlobals>) {
    const { email, id } = me.record ?? {}
    const record = { profiles: changed, globals: { ...builtInGlobals, ...globals, ...flags } }
    await setDoc(
      doc(db, CHANNELS),
      { ...record, updatedAt: serverTimestamp(), updatedBy: email || id || '' },
      { merge: true },
    )
    return load()
  },
  keys: () => channelKeys,
  profile: (key: string) => profiles[isChannelKey(key) ? key : 'eudr'],
  /** The filter: "all" or a channel. */
  get: () => filter,
  set(next: string) {
    filter = isChannelKey(next) ? next : 'all'
    EudrChannels.applyUI()
  },
  match: (record: OfChannel) => filter === 'all' || EudrChannels.channelOf(record) === filter,
  /** Records from before there were channels were sold under the regulation. */
  channelOf: ({ channel }: OfChannel): ChannelKey => (isChannelKey(channel) ? channel : 'eudr'),
  isEudr: (key: string) => key === 'eudr',
  defaultForNew: (): ChannelKey => (filter === 'all' ? 'eudr' : filter),
  /** "HD-EU-261223-K7QX4M": the public page shows buyer and gardens to whoever has the code, so nobody may guess it. */
  genCode: (key: string) =>
    `${EudrChannels.profile(key).prefix}${today().slice(2).replaceAll('-', '')}-${randomSigns(6)}`,
  chip(key: string, { full }: { full?: boolean } = {}) {
    const { icon, short, label, bg, color } = EudrChannels.profile(key)
    return html`<span class="badge" style="background:${bg};color:${color}" title=${label}
      >${icon} ${full ? label : short}</span
    >`
  },
  chipOf: (record: OfChannel) => EudrChannels.chip(EudrChannels.channelOf(record)),
  shipsWarehouse: () => globals.containerShipsWarehouse,
  /** The switch and the tab of statements are drawn from the filter. */
  applyUI: redraw,
  /** Statements concern the regulated channel alone; a partner's page keeps its tabs. */
  showsStatements: () => !!modules.eudrIsPartner || filter !== 'standard',
}

publish({ EudrChannels })
