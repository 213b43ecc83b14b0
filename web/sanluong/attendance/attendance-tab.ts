// "Chấm công" of the workforce mode: a day, a day's plan beside its weighings, a month, a year.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { partInAddress } from '#components/page/place'
import { empty } from '#components/screens'
import { viewSwitch } from '#components/tables/view-switch'
import { hasScope, noScopeNotice, unreadManagers } from '#sanluong/rights'
import { me } from '#utils/me'
import { ccRecompute, ccSetMode, initChamCong, type Mode, NO_SCOPE, attendanceTab } from './attendance'
import { dayView } from './day-view'
import { monthView } from './month-view'
import { planView } from './plan-view'
import { yearView } from './year-view'

/**
 * One row per mode: key, label and the function that draws it. The switch, the keys accepted in
 * the address and the lookup in `view` all use this table, so a new mode is added here.
 */
const MODES: readonly (readonly [Mode, string, () => unknown])[] = [
  ['day', '📅 Theo ngày', dayView],
  ['kh', '📋 Kế hoạch – phiếu cân', planView],
  ['month', '🗓️ Theo tháng', monthView],
  ['year', '📆 Theo năm', yearView],
]

attendanceTab.mode =
  partInAddress({
    of: 'hr-chamcong',
    keys: MODES.map(([key]) => key),
    // A function rather than a value, so that the address part sees the mode as it is when asked.
    read: () => attendanceTab.mode,
    open: ccSetMode,
  }) ?? attendanceTab.mode

/**
 * The lookup assumes that the current mode is in `MODES`; another value would throw. Without any
 * scope no mode is drawn, only a notice, which differs when some managers could not be read.
 */
export const view = () =>
  html`<div class="k-bar align-items-center">
      ${viewSwitch('Cách xem', MODES, attendanceTab.mode, ccSetMode)}
      ${
        me.may('garden.manage')
          ? html`<div class="k-push">
              ${busyButton('♻️ Tính sẵn', ccRecompute, { look: 'btn btn-outline-secondary', busy: '⏳ Đang tính…' })}
            </div>`
          : nothing
      }
    </div>
    ${
      hasScope()
        ? MODES.find(([mode]) => mode === attendanceTab.mode)![2]()
        : html`<section class="card">${empty(unreadManagers.size ? noScopeNotice() : NO_SCOPE, nothing, '')}</section>`
    }`

export { prepare } from './day-view'
export const open = initChamCong
