// The one way from a form to the store: what was changed here is asked about, put together with what others changed
// meanwhile, and written; the person hears where a colleague had changed the same.
import type { Declaration } from '#records/declaration'
import { mineStays } from '#utils/together/both-told'
import { isDay, showDay } from '#utils/dates'
import { whenSent } from '#utils/network'
import { changedFields } from '#utils/together/merged-members'
import { type MergedSave, saveMerged } from '#utils/together/merged-save'
import { showNumber } from '#utils/numbers'
import { type Dialog, topDialog } from '#components/dialog-stack'
import { nameOf } from '#components/fields/field-marks'
import { holdChanges } from './held-records'
import { passesDeclaration } from './stands'
import { notify } from '#utils/notify'

export interface SaveForm<Stored extends object> extends Omit<MergedSave<Stored>, 'hold'> {
  /** Without a network single values wait on the device. */
  waits?: boolean
  /** Of the form; a `ModalForm` with `holds` has asked already. */
  dialog?: Dialog
  /** What the collection may hold. */
  holds?: Declaration<Stored>
  /** The element of a field, where it is marked and has the focus when it is refused. */
  idOf?: (field: string) => string | undefined
  /** Said when it is done: "Đã lưu lô". */
  done?: string
}

/** False: the person has to look again, and the dialog stays. What fails is thrown, and the dialog says it. */
export async function saveForm<Stored extends object>(form: SaveForm<Stored>): Promise<boolean> {
  const { dialog, holds, shown, mine, idOf, done } = form
  const changed = shown ? changedFields(mine as Record<string, unknown>, shown) : mine
  if (dialog && holds && !(await passesDeclaration(dialog, holds, changed, idOf, { ...shown, ...mine }))) return false
  const { sent, both } = await saveMerged({ ...form, hold: form.waits ? holdChanges : undefined })
  if (both.length) {
    const theirs = both.map(({ field, path, stored }) => {
      const isNamed = path === field || !!inputFor(path, { idOf: idOf ?? (() => undefined) })
      return isNamed ? { field: path, word: wordFor(path, form), stored } : { field, word: wordFor(field, form) }
    })
    // What a form stores beside its fields (the name that goes with an id) nobody has typed.
    const typed = theirs.filter(({ field, word }) => word !== field)
    const said = (typed.length ? typed : theirs).map(
      ({ field, word, stored }) => `${word}${shownAs(chosenText(inputFor(field, form), stored))}`,
    )
    notify(mineStays([...new Set(said)]), 'warning')
  } else if (!sent) notify(`Chưa gửi được: thay đổi đã giữ trên máy và sẽ được gửi ${whenSent()}.`, 'warning')
  else if (done) notify(done, 'success')
  return true
}

type Naming = Pick<SaveForm<any>, 'holds' | 'idOf'>

/** A `ModalForm` ends the ids of its inputs by the names of the fields. */
const inputFor = (field: string, { idOf }: Naming) =>
  (idOf
    ? document.getElementById(idOf(field) ?? '')
    : topDialog()?.querySelector(`[id$="_${field}"]`)) as HTMLInputElement | null

/** What people call a field. */
function wordFor(field: string, { holds, idOf }: Naming) {
  const declared = (holds?.holds as Record<string, { label: string } | undefined> | undefined)?.[field]?.label
  const input = inputFor(field, { idOf })
  return declared ?? ((input && nameOf(input)) || field)
}

/** People know a choice by its text, the store by its id. */
const chosenText = (input: Element | null | undefined, value: unknown) =>
  [...((input as HTMLSelectElement | null)?.options ?? [])].find((one) => one.value === value)?.text.trim() ?? value

/** Theirs, where it fits into a message. */
function shownAs(value: unknown) {
  if (typeof value === 'number') return ` ${showNumber(value)}`
  if (typeof value !== 'string' || !value) return ''
  const day = isDay(value) && showDay(value)
  return ` “${day || value.slice(0, 60)}”`
}
