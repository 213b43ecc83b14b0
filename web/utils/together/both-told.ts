// Two people changed the same value, each in another way: the one who comes second hears what the other one entered.
import { isDay, showDay } from '#utils/dates'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'

/** His own entry stands. */
export const mineStays = (said: readonly string[]) =>
  `Lúc bạn sửa, người khác cũng vừa ghi: ${said.join('; ')}. Đã lưu theo bạn, hãy kiểm tra lại.`

/** One entry comes much later than the other. */
export const theirsStays = (said: readonly string[]) =>
  new Error(`Máy khác vừa ghi số khác, và số đó được giữ: ${said.join('; ')}.`)

/** Who wrote last, and when, is always another. */
export const isStamp = (name: string) => /^(updated|created|sua(Luc|Boi)|tao(Luc|Boi)|luc$|boi(Id)?$)/.test(name)

/** A value as people read it; undefined where they cannot. */
export function inWords(value: unknown) {
  if (value === undefined || value === null || value === '') return 'trống'
  if (typeof value === 'number') return showNumber(value)
  if (typeof value === 'boolean') return value ? 'có' : 'không'
  if (typeof value !== 'string' || /^\w+:\D|^\d+-\d\d-\d\dT/.test(value)) return undefined // addresses, times of the store
  const day = isDay(value) && showDay(value)
  return day || `“${value.slice(0, 60)}”`
}

const waiting = new Set<string>()
/** For those who have no message of their own: a store that has to try again puts the same together twice. */
export function tellBoth(path: string, { mine, stored }: { mine: unknown; stored: unknown }) {
  const [own, theirs] = [mine, stored].map(inWords)
  if (isStamp(path.split('.').at(-1)!) || !own || !theirs) return
  if (!waiting.size)
    setTimeout(() => {
      notify(mineStays([...waiting]), 'warning')
      waiting.clear()
    }, 300)
  waiting.add(`${theirs} (bạn nhập ${own})`)
}
