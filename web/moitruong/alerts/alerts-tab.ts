// The alerts tab: what the readings say of the last days, and the register of the alerts.
import { selectField } from '#components/fields/select-field'
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { stationSelect } from '#moitruong/page'
import { filter, type KindFilter } from './filters'
import { renderAlerts } from './register'
import { exWindow, renderExceedSummary, view as summary, WINDOWS } from './summary'

/**
 * Works out the summary when the tab is opened; the register is drawn from `view` and needs no
 * call here.
 */
export const open = () => renderExceedSummary()

/**
 * The values must be those of `KindFilter`: the cast in `view` lets any other text through
 * unnoticed.
 */
const kinds = [
  { value: 'all', label: 'Tất cả loại' },
  { value: 'exceed', label: 'Vượt quy chuẩn' },
  { value: 'prealarm', label: 'Cảnh báo sớm' },
  { value: 'device', label: 'Thiết bị, tín hiệu' },
]
const handled = [
  { value: 'open', label: 'Đang mở' },
  { value: 'all', label: 'Tất cả' },
]
/**
 * A select field deals in texts, so the days are turned into strings here and back into a number
 * when one is chosen.
 */
const windows = WINDOWS.map((days) => ({ value: String(days), label: days === 1 ? 'Hôm nay' : `${days} ngày qua` }))

/**
 * The span is stored before the summary is asked for again, so that it works with the new number
 * of days. The two filters only change the shared `filter`, which the register uses.
 */
export const view = () =>
  html`<div class="k-bar">
      ${stationSelect('alerts', redraw)}
      ${selectField('alKind', 'Loại', choices(kinds, filter.kind), (value) => (filter.kind = value as KindFilter))}
      ${selectField('exWindow', 'Tổng hợp', choices(windows, String(exWindow.days)), (value) => {
        exWindow.days = Number(value)
        void renderExceedSummary()
      })}
    </div>
    <h2 class="h5 mt-2 mb-0">Tổng hợp từ số đo</h2>
    ${summary()}
    <div class="k-bar align-items-center mt-3">
      <h2 class="h5 m-0">Sổ cảnh báo</h2>
      ${selectField('alHandled', 'Trạng thái', choices(handled, filter.handled), (value) => {
        filter.handled = value as typeof filter.handled
      })}
    </div>
    ${renderAlerts()}`
