// Times in the factory's forms, shaped while they are typed: `HH:MM`, and `HH:MM:SS` for trolleys of the coagulum line.
import { shapeTime } from '#components/fields/time-cell'
import { maskTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { SanxuatCalculations } from './calculations'

export const maskMinutes = (typed: string) => SanxuatCalculations.maskTime24(typed).formatted

/** The same in the tables of the stages, where some type 1:30 or 1h30. */
export const maskEntry = (typed: string) => (/^\D*\d\D/.test(typed) ? maskTime(typed) : maskMinutes(typed))

export function maskSeconds(typed: string) {
  const digits = typed.replace(/\D/g, '')
  const padded = digits[0]! > '2' ? `0${digits}` : digits
  const minutes = maskMinutes(padded.slice(0, 4))
  const seconds = padded.slice(4, 6)
  return seconds ? `${minutes}:${+seconds > 59 ? '59' : seconds}` : minutes
}

const mark = (input: HTMLInputElement, valid?: boolean) => {
  input.classList.toggle('param-ok', valid === true)
  input.classList.toggle('param-warning', valid === false)
}

/** When a field for times of rolling is left: "7" is 07:00, "23h5" 23:05. What is no time would be saved as a wrong one. */
export function fixTime(input: HTMLInputElement) {
  const typed = input.value.trim()
  mark(input)
  if (!typed) return
  const [, hour, minute = '0'] = /^(\d{1,2})\D*(\d{1,2})?$/.exec(typed) ?? []
  if (hour && +hour < 24 && +minute < 60) {
    input.value = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`
    return mark(input, true)
  }
  input.value = ''
  notify(`Giờ "${typed}" không hợp lệ — nhập dạng HH:MM (ví dụ 04:07). Ô đã được xoá để không lưu số sai.`, 'warning')
}

publish({
  formatTimeInput: (input: HTMLInputElement) => shapeTime(input, maskMinutes),
  maskTime24(input: HTMLInputElement) {
    shapeTime(input, maskMinutes)
    mark(input, input.value.length === 5 ? SanxuatCalculations.maskTime24(input.value).valid : undefined)
  },
  _cmFixTime: fixTime,
  _maskHMS: (input: HTMLInputElement) => shapeTime(input, maskSeconds),
})
