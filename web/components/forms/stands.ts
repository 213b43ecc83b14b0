// Before a form saves: what cannot be is refused at its field, what hardly is gets asked about once.
import type { Declaration, Held } from '#records/declaration'
import { faultOf, faultsOf } from '#utils/documents/declared'
import { askOnce, type Dialog } from '#components/dialog'
import { markField, refusalOf } from '#components/fields/field-marks'

const isReckonedWith = (held?: Held) => held?.is === 'year' || (held?.is === 'number' && !!held.usual)

/** For a `numberField` or `dateField`, which then speak for themselves: `{ id, value, ...bounds(LOTS, 'dienTich') }`. */
export const bounds = (declaration: Declaration, field: string) => ({
  judge: (value: number | string) => faultOf(declaration, field, value),
  counts: isReckonedWith((declaration.holds as Record<string, Held | undefined>)[field]),
})

/**
 * For what no field judges by itself: choices, rows, begin and end. `changes`: only what was changed here, so that an old
 * value never keeps somebody from saving the rest; `record`: what comes out.
 */
export async function passesDeclaration(
  dialog: Dialog,
  declaration: Declaration,
  changes: object,
  idOf: (field: string) => string | undefined = () => undefined,
  record: object = changes,
) {
  const inputOf = (field: string) => document.getElementById(idOf(field) ?? '')
  for (const field in declaration.holds) {
    const input = inputOf(field)
    if (input instanceof HTMLInputElement && refusalOf(input)) markField(input)
  }
  const faults = faultsOf(declaration, changes, undefined, record)
  const impossible = faults.filter(({ unlikely }) => !unlikely)
  for (const { field, text } of [...impossible].reverse()) {
    const input = inputOf(field)
    if (input instanceof HTMLInputElement) markField(input, { text, again: true })
    input?.focus()
  }
  if (impossible.length) {
    dialog.problem = `✕ ${impossible.map(({ text }) => text).join(' · ')}`
    return false
  }
  return askOnce(
    faults.map(({ text }) => text),
    dialog,
  )
}
