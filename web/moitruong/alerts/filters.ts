// What of the alerts is shown, and which cards are open: both survive every reload.
import { redraw } from '#components/screens'
import { chosenStation } from '#moitruong/page'
import type { AlertKind } from '#records/environment'

/** `device`: sensors and silent stations together. */
export type KindFilter = 'all' | 'exceed' | 'prealarm' | 'device'

export const filter = { handled: 'open' as 'open' | 'all', kind: 'all' as KindFilter }
export const curStation = () => chosenStation.alerts
export const curKind = () => filter.kind

/** The kind that is chosen already is given up again. */
export function alSetKind(kind: KindFilter) {
  filter.kind = filter.kind === kind ? 'all' : kind
  redraw()
}

export const isWanted = (kind: AlertKind, wanted = filter.kind) =>
  wanted === 'all' || kind === wanted || (wanted === 'device' && (kind === 'sensor' || kind === 'offline'))

/** Keys of open cards: `r|` and an alert's id, `s|` and a summary's station, parameter and kind. */
const opened = new Set<string>()
export const isOpen = (key: string) => opened.has(key)
export function alToggle(key: string) {
  if (!opened.delete(key)) opened.add(key)
  redraw()
}
