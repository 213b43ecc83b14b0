// What the open form of a batch or line record holds: texts as they stand in its fields, by the ids of the fields. Rules
// read and write them here, and the fields are drawn from here. One form is open at a time.
import { redraw } from '#components/screens'
import { readTyped } from '#components/fields/number-field'
import { mostOf, parameterField } from '#sanxuat/core/parameter-fields'
import { merge } from '#utils/together/merge'
import { readNumber, round, showNumber } from '#utils/numbers'

interface Held {
  texts: Record<string, string>
  /** What stands below a field after a calculation, by the id of the hint. */
  hints: Record<string, unknown>
  /** Lists beside the fields. Replaced, never changed in place. */
  lists: Record<string, readonly unknown[]>
}

export const formState = {
  /** Stages whose saved parameters are shown to look back at. */
  review: [] as string[],
  texts: {},
  hints: {},
  lists: {},
} as Held & { review: string[] }

/** Fields beside the parameters that hold weights. */
const weights = /^(batch(In|Out)putWeight|klTuoi_\d+|klKho_\d+|boSungKL(Goc)?)$/

const isAmount = (id: string) => weights.test(id) || !!parameterField(id).amount
const isNumeric = (id: string) =>
  isAmount(id) || id.startsWith('phMuong_') || (id.startsWith('param') && parameterField(id).kind === 'number')

export const fieldText = (id: string) => formState.texts[id]?.trim() ?? ''
/** Null for an empty field, and for what is no number. */
export const fieldNumber = (id: string) => readTyped(fieldText(id), { amount: isAmount(id) })
/** The same as a weight that counts: nothing below zero. */
export const fieldAmount = (id: string) => Math.max(0, fieldNumber(id) ?? 0)

/** As the value is written in its field; `fieldNumber` reads the same from it. */
function shown(id: string, value: unknown) {
  // A text comes from a field: "2.000" kg are two thousand.
  const reads = typeof value === 'string' ? () => readTyped(value, { amount: isAmount(id) }) : () => readNumber(value)
  const read = isNumeric(id) ? reads() : null
  if (read === null) return String(value ?? '')
  // Three decimals would be read as thousands.
  return isAmount(id) ? showNumber(round(read, 2)) : String(read).replace('.', ',')
}

// ---- typing

let typing = ''
let before: Held | undefined
let following = false
const followers: Record<string, ((row: number) => void) | undefined> = {}

/** What a change of a field brings with it, by the field's id; "klTuoi_*" stands for that field of every row. */
export const onFieldChange = (rules: Record<string, (row: number) => void>) => void Object.assign(followers, rules)

const copy = ({ texts, hints, lists }: Held): Held => ({
  texts: { ...texts },
  hints: { ...hints },
  lists: { ...lists },
})

/**
 * At each key. What followed from the half-typed value is taken back first: with 3 on the way to 30 the tank would get
 * water that no later key takes out again.
 */
export function typeInField(id: string, value: string) {
  if (typing === id && before) Object.assign(formState, copy(before))
  else {
    typing = id
    before = copy(formState)
  }
  formState.texts[id] = value
  following = true
  try {
    const [, column, row] = /^(.+_)(\d+)$/.exec(id) ?? []
    followers[column ? `${column}*` : id]?.(Number(row))
  } finally {
    following = false
  }
  redraw()
}

/** When the field is left: the number in our own form. */
export function leaveField(id: string) {
  typing = ''
  const value = fieldNumber(id)
  if (value !== null && isNumeric(id)) formState.texts[id] = shown(id, value)
  redraw()
}

/** Writes a value into a field. */
export function setField(id: string, value: unknown) {
  if (!following) typing = ''
  formState.texts[id] = shown(id, value)
}

export function setFieldList(name: string, list: readonly unknown[]) {
  if (!following) typing = ''
  formState.lists[name] = list
}

/** Something stands in the field that is no number, or cannot be; not while it is being typed. */
export function isMisread(id: string) {
  if (typing === id || !isNumeric(id) || !fieldText(id)) return false
  const value = fieldNumber(id)
  return value === null || value < 0 || value > mostOf(id)
}

export interface TypedFields extends Pick<Held, 'texts' | 'lists'> {
  /** The same lists as they were before. */
  listsBefore?: Held['lists']
}
/** What differs from now on: the rest may have been changed by others when it comes back. */
export function typedSince() {
  const [texts, lists] = [{ ...formState.texts }, { ...formState.lists }]
  const since = <Value>(now: Record<string, Value>, before: Record<string, Value>) =>
    Object.fromEntries(Object.entries(now).filter(([name, value]) => value !== before[name]))
  return (): TypedFields => {
    const changed = since(formState.lists, lists)
    const listsBefore = Object.fromEntries(Object.keys(changed).map((name) => [name, lists[name] ?? []]))
    return { texts: since(formState.texts, texts), lists: changed, listsBefore }
  }
}
const isTicks = (list: readonly unknown[]) => list.every((one) => typeof one !== 'object')
/** Of what can be ticked, others may have ticked more by now. */
export function restoreTyped({ texts, lists, listsBefore = {} }: TypedFields) {
  Object.assign(formState.texts, texts)
  for (const [name, mine] of Object.entries(lists)) {
    const [shown, stored] = [listsBefore[name], formState.lists[name]]
    formState.lists[name] = shown && stored && isTicks(mine) ? merge({ shown, mine, stored }) : mine
  }
}

export function clearForm() {
  typing = ''
  Object.assign(formState, { texts: {}, hints: {}, lists: {}, review: [] })
}
