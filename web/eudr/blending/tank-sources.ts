// The sources of raw material as the laboratory's settings name them; this device keeps a copy.
import { html } from 'lit-html'
import type { Choice } from '#components/choices'
import { isBought, MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { deviceValue } from '#utils/device-store'
import { modules } from '#utils/modules'
import { normCode } from '#utils/text'
import type {} from '#eudr/page'
import { EudrToll } from '#eudr/toll/toll'

/** On a new device nothing is kept yet: a tank without its source would give its lots the wrong suffix. */
export async function readSources() {
  const partners = EudrToll.ensureLoaded().catch((error: Error) => console.warn('[EUDR] đối tác:', error.message))
  if (!materialSources().length && !modules.eudrIsPartner) await EudrToll._loadMatSources()
  await partners
}

export function materialSources(): MaterialSource[] {
  if (modules.eudrIsPartner) return EudrToll.ownSources()
  const kept = deviceValue<MaterialSource[]>(MATERIAL_SOURCES)
  return Array.isArray(kept) ? kept : []
}

/** The processing partner whose rubber it brings, by the laboratory's settings or the partner's record; '' for the company's. */
export function partnerOfSource({ id, name, suffix, partnerId }: MaterialSource): string {
  if (partnerId) return partnerId
  // One that was removed may have been entered anew.
  const partners = [...EudrToll.getPartners()].sort((a, b) => Number(!!a.deletedAt) - Number(!!b.deletedAt))
  const found =
    (suffix && partners.find(({ materialSuffix }) => materialSuffix === suffix)) ||
    partners.find(({ materialSourceId }) => materialSourceId === id) ||
    partners.find((one) => {
      const own = normCode(one.name)
      return !one.materialSourceId && !one.materialSuffix && !!own && normCode(name).includes(own)
    })
  return found ? found.id : ''
}
/** Undefined: the settings do not name this source. */
export function partnerOf(id: string): string | undefined {
  const source = materialSources().find((one) => one.id === id)
  return source && partnerOfSource(source)
}

const older: Record<string, string> = { company: '🏭 Công ty', purchase: '🛒 Thu mua', toll: '🤝 Gia công' }
const labelOf = ({ id, name, suffix }: MaterialSource) => `${name || id}${suffix ? ` (${suffix})` : ''}`

export const sourceName = (id = '') => {
  const found = materialSources().find((source) => source.id === id)
  return found ? labelOf(found) : (older[id] ?? id)
}

/** The name of a source and the look of its badge: purchase, toll processing, the company. */
export function sourceBadge(id = '') {
  const label = materialSources().find((source) => source.id === id)?.name || older[id]?.slice(3).trim() || id || '—'
  const kind = label.toLowerCase()
  const look = /thu ?mua/.test(kind)
    ? 'bg-warning-subtle text-warning-emphasis'
    : /gia ?c|toll/.test(kind)
      ? 'bg-info-subtle text-info-emphasis'
      : 'bg-success-subtle text-success-emphasis'
  return html`<span class="px-2 rounded text-nowrap ${look}">${label}</span>`
}

export const isPurchase = (id: string) => {
  if (id === 'purchase') return true
  const found = materialSources().find((source) => source.id === id)
  return !!found && isBought(found)
}
export const purchaseSource = () => materialSources().find(({ id }) => isPurchase(id))?.id ?? 'purchase'

/** The company's own source: the one without a suffix, if there is one. */
export function companySource() {
  const own = materialSources().filter((source) => !partnerOfSource(source))
  return (own.find(({ suffix }) => !suffix) ?? own[0])?.id ?? 'company'
}

/** For the form of a latex tank; a source that is no longer offered stays in front. */
export function latexSources(chosen: string): Choice[] {
  const offered = materialSources().map((source) => ({ value: source.id, label: labelOf(source) }))
  if (!offered.length) offered.push(...Object.entries(older).map(([value, label]) => ({ value, label })))
  if (chosen && !offered.some(({ value }) => value === chosen))
    offered.unshift({ value: chosen, label: older[chosen] ?? chosen })
  return offered
}

/** For the form of a compartment, partners marked. */
export function compartmentSources(chosen: string): Choice[] {
  const offered = materialSources().map((source) => ({
    value: source.id,
    label: `${partnerOfSource(source) ? '🤝' : '🏭'} ${labelOf(source)}`,
  }))
  if (!offered.length) offered.push({ value: 'company', label: older.company! })
  if (chosen && !offered.some(({ value }) => value === chosen))
    offered.unshift({ value: chosen, label: older[chosen] ?? chosen })
  return offered
}

/** The source that the form of a tank or compartment opens with. */
export function sourceOfTank(stored?: { sourceType?: string; origin?: string; tollPartnerId?: string }) {
  const ofPartner = (partner?: string) =>
    materialSources().find((source) => partner && partnerOfSource(source) === partner)?.id ?? 'toll'
  if (stored) {
    if (stored.sourceType) return stored.sourceType
    return stored.origin === 'toll' && stored.tollPartnerId ? ofPartner(stored.tollPartnerId) : companySource()
  }
  const partner = modules.getEudrMode?.() === 'toll' ? modules.getTollPartner?.() : ''
  return partner ? ofPartner(partner) : companySource()
}
