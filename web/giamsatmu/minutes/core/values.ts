// Values of the form as they are stored.
import { rightNow } from '#utils/server/server-clock'

/** "7" → 07:00, "730" → 07:30, "12:5" → 01:25. '' for nothing typed, undefined for what is no time. */
export function readTime(typed: string) {
  const digits = typed.replace(/\D/g, '')
  if (!digits) return ''
  const [hours, minutes] = digits.length < 3 ? [digits, '0'] : [digits.slice(0, -2), digits.slice(-2)]
  if (Number(hours) > 23 || Number(minutes) > 59) return undefined
  return `${hours.padStart(2, '0').slice(-2)}:${minutes.padStart(2, '0')}`
}

/** A list "a|b" after one of its values was ticked or unticked, in the order of the ticks. */
export const afterTick = (list: string, value: string, on: boolean) =>
  [...list.split('|').filter((one) => one && one !== value), ...(on ? [value] : [])].join('|')

/** Vietnam's time to the second, without a zone. */
export const minutesStamp = (now = rightNow()) => new Date(now + 7 * 3_600_000).toISOString().slice(0, 19)
export const stampMs = (text = '') => Date.parse(`${text}Z`) - 7 * 3_600_000
/** As screens show it. */
export const showStamp = (text = '') => text.slice(0, 16).replace('T', ' ')
