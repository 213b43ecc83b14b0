// Before a form saves: what cannot be is refused at its field, what hardly is gets asked about once.
import type { Declaration } from '#records/declaration'
import { faultOf, faultsOf, rangeOf } from '#utils/declared'
import { ask, type Dialog } from './dialog'
import { markField } from './number-field'

/** For a `numberField`: `{ id, value, ...bounds(LOTS, 'dienTich') }`. */
export const bounds = (declaration: Declaration, field: string) => ({
  range: rangeOf(declaration, field),
  wrong(value: number) {
    const fault = faultOf(declaration, field, value)
    return !!fault && !fault.unlikely
  },
})

/** What the person has confirmed in this dialog. */
const confirmed = new WeakMap<Dialog, Set<string>>()

/** `changes`: only what was changed here, so that an old value never keeps somebody from saving the rest. */
export async function stands(
  dialog: Dialog,
  declaration: Declaration,
  changes: object,
  idOf: (field: string) => string | undefined,
) {
  const faults = faultsOf(declaration, changes)
  const impossible = faults.filter(({ unlikely }) => !unlikely)
  for (const { field } of [...impossible].reverse()) {
    const input = document.getElementById(idOf(field) ?? '')
    if (!input) continue
    markField(input, true)
    input.addEventListener('input', () => markField(input, false), { once: true })
    input.focus()
  }
  if (impossible.length) {
    dialog.problem = `✕ ${impossible.map(({ text }) => text).join(' · ')}`
    return false
  }
  const known = confirmed.get(dialog) ?? new Set()
  const doubts = faults.map(({ text }) => text).filter((text) => !known.has(text))
  if (!doubts.length) return true
  const sure = await ask({ title: 'Có đúng như vậy không?', text: doubts.join('\n'), yes: 'Đúng, lưu', no: 'Xem lại' })
  if (sure) confirmed.set(dialog, new Set([...known, ...doubts]))
  return sure
}
