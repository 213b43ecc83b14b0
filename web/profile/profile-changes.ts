// What a saved profile changes, against the record that the form was filled from.
import type { Personnel } from '#records/personnel'
import type { FieldChange } from '#records/profile-changes'
import { dayOf, instantOf } from '#utils/dates'

const texts = [
  'phone',
  'personalEmail',
  'gender',
  'maritalStatus',
  'placeOfBirth',
  'ethnicity',
  'religion',
  'permanentAddress',
  'currentAddress',
] as const

/** The form's texts; the date of birth as `YYYY-MM-DD`. */
export type Typed = Record<
  (typeof texts)[number] | 'dateOfBirth' | 'emergencyName' | 'emergencyRelation' | 'emergencyPhone',
  string
>

export type Edited = Pick<Personnel, (typeof texts)[number] | 'dateOfBirth' | 'emergencyContact' | 'photoUrl'>

/** Only what differs is written: the page's copy of the rest may be old. */
export function profileChanges(me: Edited, typed: Typed): { update: Edited; changes: FieldChange[] } {
  const update: Record<string, unknown> = {}
  const changes: FieldChange[] = []
  const change = (field: keyof Edited, oldValue: unknown, value: unknown) => {
    update[field] = value
    changes.push({ field, oldValue: oldValue || null, newValue: value instanceof Date ? value.toISOString() : value })
  }
  for (const field of texts) if (typed[field] !== (me[field] ?? '')) change(field, me[field], typed[field])

  if (typed.dateOfBirth !== dayOf(me.dateOfBirth))
    change('dateOfBirth', instantOf(me.dateOfBirth)?.toISOString(), instantOf(typed.dateOfBirth) ?? null)

  const { name = '', relation = '', phone = '' } = me.emergencyContact ?? {}
  const contact = { name: typed.emergencyName, relation: typed.emergencyRelation, phone: typed.emergencyPhone }
  if (contact.name !== name || contact.relation !== relation || contact.phone !== phone)
    change('emergencyContact', me.emergencyContact, contact)
  return { update: update as Edited, changes }
}
