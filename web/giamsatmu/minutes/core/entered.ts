// What somebody entered in a block, on top of what others have stored there meanwhile: a garden may be without a network for a
// whole morning, and nobody's findings are lost.
import type { MinutesBlock } from '#records/supervision-minutes'
import { merge } from '#utils/together/merge'
import { BLOCK_FIELDS, type Field } from './blocks'

/** One person's work on a block since he last saved it. */
export interface Entered {
  fields: Record<string, unknown>
  /** What these fields showed before he wrote in them. */
  seen: Record<string, unknown>
  /** When he saved. */
  luc: string
}

export const blankBlock = (block: string) =>
  Object.fromEntries((BLOCK_FIELDS[block] ?? []).map(({ name }) => [name, ''])) as Record<string, unknown>

/** Whether anything stands in the fields of a block: an empty one does not count as entered. */
export const isFilled = (fields: object) =>
  Object.entries(fields).some(
    ([name, value]) =>
      !name.startsWith('_') &&
      !(value == null || value === '' || value === false || (Array.isArray(value) && !value.length)),
  )

/** What is entered first, and again before it has arrived. */
export const joinEntered = (older: Entered | undefined, newer: Entered): Entered => ({
  fields: { ...older?.fields, ...newer.fields },
  seen: { ...newer.seen, ...older?.seen },
  luc: newer.luc,
})

const list = (value: string) => value.split('|').filter(Boolean)
const wordsOf = (field: Field, value: string) =>
  field.kind === 'tick'
    ? list(value)
        .map((one) => field.values.find(([key]) => key === one)?.[1] ?? one)
        .join(', ')
    : value

/** "Có mặt: 24 · Nhận xét: …", for people. */
export const inWords = (block: string, fields: Record<string, unknown>) =>
  (BLOCK_FIELDS[block] ?? [])
    .flatMap((field) => {
      const value = String(fields[field.name] ?? '')
      return value ? [`${field.label}: ${wordsOf(field, value) || value}`] : []
    })
    .join(' · ')

/** Two texts in one field: each keeps what it says. */
function both(stored: string, mine: string, seen: string) {
  if (!mine || stored.includes(mine)) return stored
  if (mine.includes(stored)) return mine
  const added = seen && mine.startsWith(seen) ? mine.slice(seen.length).trim() : mine
  return added ? `${stored}\n${added}` : stored
}

/**
 * The fields that the block gets. Where two people entered different values, the later one stands, and the other is noted
 * in the block's remarks with the name of who found it.
 */
export function laidOver(
  block: string,
  stored: MinutesBlock,
  { fields, seen, luc }: Entered,
  by: { uid: string; ten: string },
) {
  const next: Record<string, unknown> = {}
  const notes: string[] = []
  const known = new Map((BLOCK_FIELDS[block] ?? []).map((field) => [field.name, field]))
  for (const [name, value] of Object.entries(fields)) {
    next[name] = value
    const field = known.get(name)
    if (!field) continue // computed, or a choice that goes with it
    const [now, was, mine] = [stored[name], seen[name], value].map((one) => String(one ?? '')) as [
      string,
      string,
      string,
    ]
    if (!now || now === was || now === mine) continue
    if (field.kind === 'area') next[name] = both(now, mine, was)
    else if (field.kind === 'tick' && field.several)
      next[name] = merge({ shown: list(was), mine: list(mine), stored: list(now) }).join('|')
    else if (stored._boi !== by.uid) {
      const isLater = luc >= (stored._luc ?? '')
      const [stands, other, who] = isLater && mine ? [mine, now, stored._ten] : [now, mine, by.ten]
      next[name] = stands
      if (other) notes.push(`${field.label}: ${wordsOf(field, other)} (${who})`)
    }
  }
  const remarks = (BLOCK_FIELDS[block] ?? []).find(({ kind }) => kind === 'area')?.name
  if (remarks && notes.length) {
    const text = String(next[remarks] ?? stored[remarks] ?? '')
    next[remarks] = [text, ...notes.filter((note) => !text.includes(note))].filter(Boolean).join('\n')
  }
  return next
}
