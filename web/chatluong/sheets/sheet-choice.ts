// Above the test sheets: which indicator, and the sheets of which day.
import { keepInSight } from '#components/page/frame'
import { html, nothing } from 'lit-html'
import { failure, skeleton } from '#components/screens'
import { choices } from '#components/choices'
import { filterSelect } from '#components/fields/select-field'
import type { DateKind } from '#chatluong/sheets/core/gathering'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { networkIsAway } from '#utils/network'
import { enterSheet } from './sheet-grid'
import { testDayPicker } from './test-day'

/** Instead of "no lots on this day", as long as nobody knows: the sample book has not been read, or the tab is not `ready`. */
export function unreadBook(book: { fresh: boolean; problem: string }, ready: boolean, open: () => unknown) {
  if (book.fresh && ready) return undefined
  const what = networkIsAway() ? 'Máy này chưa biết mẫu nào của ngày này.' : 'Không đọc được sổ mẫu.'
  return book.problem && ready ? failure(what, 'Kiểm tra mạng rồi thử lại.', open) : skeleton('Đang tải dữ liệu...')
}

/** `id` begins with the kind in small letters, as `svrIndicatorTabs`. */
const prefix = (kind: SheetKind) => kind.toLowerCase()

export const indicatorTabs = (
  kind: SheetKind,
  tabs: readonly (readonly [key: string, label: string])[],
  current: string,
  choose: (key: string) => unknown,
) =>
  html`<nav class="k-tabs nav nav-pills" id="${prefix(kind)}IndicatorTabs" aria-label="Chỉ tiêu" ${keepInSight()}>
    ${tabs.map(
      ([key, label]) =>
        html`<button
          type="button"
          class=${key === current ? 'nav-link ind-tab active' : 'nav-link ind-tab'}
          aria-current=${key === current ? 'page' : nothing}
          @click=${({ detail }: MouseEvent) => {
            choose(key)
            if (!detail) enterSheet(`${prefix(kind)}SheetBody`) // pressed by a key
          }}
        >
          ${label}
        </button>`,
    )}
  </nav>`

/** Writes the choice into `day` and says `changed`. */
export const sheetDayChoice = (kind: SheetKind, day: { by: DateKind; date: string }, changed: () => unknown) =>
  html`${filterSelect(
      `${prefix(kind)}DateType`,
      'Loại ngày',
      choices(
        [
          { value: 'prepDate', label: 'Ngày Soạn Mẫu' },
          { value: 'sampleDate', label: 'Ngày Sản Xuất' },
        ],
        day.by,
      ),
      (value) => {
        day.by = value === 'sampleDate' ? 'sampleDate' : 'prepDate'
        changed()
      },
    )}
    <div style="width:11rem">
      ${testDayPicker(kind, {
        id: `${prefix(kind)}TestDate`,
        by: day.by,
        value: day.date,
        change(date) {
          day.date = date
          changed()
        },
      })}
    </div>`
