// Troughs on the factory's screens: choices, the hint of how a tank is poured, and marks in the rolling sheet.
import { choices } from '#components/choices'
import { markupOf } from '#components/print/markup'
import type { LineRecord } from '#records/line-records'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { recordTroughs, troughChoices, troughSplit } from './core/troughs'

/** "6 mương × 142,9 kg + mương cuối 142,6 kg"; all weights in kg, `foam` went elsewhere before. */
export function splitText(usable: number, each: number, count: number, foam = 0): string {
  const { last, equal } = troughSplit(usable, each, count)
  const kg = (weight: number) => `${showNumber(weight)} kg`
  const before = foam > 0 ? `Trừ bọt/đáy ${kg(foam)} → ` : ''
  return before + (equal ? `${count} mương × ${kg(each)}` : `${count - 1} mương × ${kg(each)} + mương cuối ${kg(last)}`)
}

export const troughOptions = (numbers: readonly unknown[]) =>
  choices(
    troughChoices(numbers).map((number) => ({ value: String(number), label: `Mương ${number}` })),
    undefined,
    '-- Mương --',
  )

/** What a day of rolling means; `expected` is the day in view where another one was chosen, else empty. */
export const otherDayText = (expected: string, day: string) =>
  expected && day && expected !== day
    ? `Ngày cán KHÁC ngày đang xem (${showDay(expected)}) — sẽ tách phiếu riêng cho ngày ${showDay(day)}`
    : 'Ngày cán = ngày sản xuất đang xem; chỉ đổi nếu mương này thực tế cán sang NGÀY KHÁC'

/** A trough that is rolled on another day than the one in view goes to a record of its own. */
export function markOtherDay(input: HTMLInputElement) {
  const expected = input.dataset.auto ?? ''
  const other = !!input.value && !!expected && input.value !== expected
  input.style.borderColor = other ? 'var(--k-c3)' : ''
  input.style.background = other ? 'var(--k-warn-soft)' : ''
  input.title = otherDayText(expected, input.value)
}

/** Opens or closes the box behind the button. */
export function toggleTroughs(button: HTMLElement) {
  const box = button.nextElementSibling as HTMLElement | null
  if (!box) return
  const show = button.dataset.shown !== '1'
  box.style.display = show ? 'flex' : 'none'
  button.dataset.shown = show ? '1' : '0'
  button.setAttribute('aria-expanded', String(show))
  const [from, to] = show ? ['▸', '▾'] : ['▾', '▸']
  // Only the text node: the button may belong to a template.
  const arrow = [...button.childNodes].find((node) => node.nodeType === 3 && node.nodeValue?.includes(from))
  if (arrow) arrow.nodeValue = arrow.nodeValue!.replace(from, to)
}

publish({
  _updateMuongHint: (hint: Element | null, ...split: Parameters<typeof splitText>) => {
    if (hint) hint.textContent = splitText(...split)
  },
  _buildMuongOpts: (numbers: readonly unknown[]) => markupOf(troughOptions(numbers)),
  _btMuongOpts: (record: Partial<LineRecord>) => markupOf(troughOptions(recordTroughs(record))),
  _cmDayMarkSpill: markOtherDay,
  _cmDMY: showDay,
  _toggleDashMuong: toggleTroughs,
})
