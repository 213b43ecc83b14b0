// The day of the test sheets, in a calendar that marks those with samples.
import { dayPicker, type DayPicker } from '#chatluong/frame/day-picker'
import type { DateKind } from '#chatluong/sheets/core/gathering'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { samplesFor } from './sheets'

/**
 * Keyed by the field of the sample that `by` picks, so the label above the calendar and the days
 * marked in it speak of the same date.
 */
const texts: Record<DateKind, { label: string; hint: string }> = {
  prepDate: { label: 'Ngày Soạn Mẫu', hint: 'Có lô thử nghiệm ngày này' },
  sampleDate: { label: 'Ngày Sản Xuất', hint: 'Có lô sản xuất ngày này' },
}

export const testDayPicker = (
  kind: SheetKind,
  { by, ...field }: Pick<DayPicker, 'id' | 'value' | 'change'> & { by: DateKind },
) =>
  dayPicker({
    ...field,
    ...texts[by],
    // A sample without this date gives an empty list and drops out of `flatMap`; several samples
    // of one day mark it once.
    marked: () => new Set(samplesFor(kind).flatMap((sample) => sample[by] || [])),
  })
