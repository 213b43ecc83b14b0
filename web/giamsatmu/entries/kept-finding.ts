// A finding's form stands in its page: what is typed comes back when Android has dropped the page meanwhile.
import { keptForm, takenBackNote } from '#components/forms/field-form'
import { begunOn, dates } from '#giamsatmu/page'
import type { unitChoice } from '#giamsatmu/unit-choice'
import { today } from '#utils/dates'

type Units = ReturnType<typeof unitChoice>

export function keptFinding<Form extends object>(
  name: string,
  form: Form,
  units: Units,
  day: 'eNgay' | 'ktNgay',
  isTyped: () => unknown,
) {
  const read = () => ({
    form,
    units: { team: units.team, point: units.point, worker: units.worker },
    day: dates[day],
  })
  const kept = keptForm({
    name: `giamsat/${name}`,
    read,
    restore(state: ReturnType<typeof read>) {
      Object.assign(form, state.form)
      units.set(state.units)
      // The day of this finding alone: the next one is of today.
      dates[day] = today()
      begunOn[day] = state.day
    },
  })
  let since = ''
  const drop = () => {
    delete begunOn[day]
    kept.drop()
  }
  return {
    /** Of everything in the form, behind its own listeners. */
    changed: () => {
      if (!isTyped()) return drop()
      begunOn[day] = dates[day]
      kept.keepSoon()
    },
    drop() {
      since = ''
      drop()
    },
    async takeBack() {
      since = (await kept.takeBack(() => !!isTyped())) || since
    },
    note: () => takenBackNote(since),
  }
}
