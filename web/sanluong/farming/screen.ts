// The frame of the farming calendar: year, team and point, the choice of views, and what is wrong or worth knowing.
import { html, nothing } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { fromDeviceNote } from '#components/page/offline-bar'
import { partInAddress } from '#components/page/place'
import { failure, redraw, skeleton } from '#components/screens'
import { viewSwitch } from '#components/tables/view-switch'
import { DOIS, TOS } from '#sanluong/page'
import { whenPlotsRead } from '#sanluong/when-read'
import { yearsBack } from '#utils/dates'
import { me } from '#utils/me'
import { byText } from '#utils/text'
import { pointName } from '#sanluong/core/names'
import { farmingYear, chooseView, SanluongNongVu, calendarView, type CalendarView } from './calendar'
import { PROPOSED_MARK } from './constants'
import { mildewBanner } from './mildew-banner'
import { taskView } from './task-view'
import { templateView } from './template-view'
import { yearView } from './year-view'

const VIEWS: Record<CalendarView, readonly [title: string, body: () => unknown]> = {
  lich: ['📅 Lịch năm', yearView],
  viec: ['✅ Việc theo lô', taskView],
  mau: ['📚 Danh mục việc', templateView],
}

const named = partInAddress({
  of: 'nongvu',
  keys: Object.keys(VIEWS) as CalendarView[],
  read: () => calendarView.view,
  open: (key) => SanluongNongVu.xem(key),
})
if (named) chooseView(named)

const select = (id: string, label: string, options: Parameters<typeof choices>, change: (value: string) => unknown) =>
  html`<select
    class="form-select w-auto"
    id=${id}
    aria-label=${label}
    ?disabled=${id === 'nvTo' && !calendarView.doi}
    @change=${({ target }: Event) => change((target as HTMLSelectElement).value)}
  >
    ${choices(...options)}
  </select>`

function bar() {
  const teams = DOIS.map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban })).sort(
    byText(({ label }) => label),
  )
  const points = TOS.filter(({ idphongban }) => calendarView.doi && idphongban === calendarView.doi).map(
    ({ idbophan }) => ({
      value: idbophan,
      label: pointName(idbophan),
    }),
  )
  return html`<div class="k-bar align-items-center mb-2">
    <h2 class="h5 m-0">🌱 Lịch nông vụ vườn cây</h2>
    ${select('nvNam', 'Năm', [yearsBack({ ahead: 1, shown: farmingYear.nam }), String(farmingYear.nam)], (year) => void SanluongNongVu.doiNam(year))}
    ${select('nvDoi', 'Đội', [teams, calendarView.doi, 'Mọi đội'], (team) => SanluongNongVu._locDoi(team))}
    ${select('nvTo', 'Điểm tiếp nhận', [points, calendarView.to, 'Mọi điểm tiếp nhận'], (point) => SanluongNongVu._locTo(point))}
    ${busyButton('↻', SanluongNongVu.taiLai, { look: 'btn btn-outline-secondary', busy: '', title: 'Tải lại' })}
    ${
      me.may('garden.manage')
        ? busyButton(`⚙ Sinh kế hoạch ${farmingYear.nam}`, SanluongNongVu.sinhKeHoach, {
            look: 'btn btn-outline-secondary k-push',
            busy: 'Đang sinh kế hoạch…',
          })
        : nothing
    }
  </div>`
}

function body() {
  if (!farmingYear.loaded) return skeleton(`Đang tải lịch nông vụ ${farmingYear.nam}…`)
  return html`${bar()}
    ${viewSwitch(
      'Phần của lịch nông vụ',
      Object.entries(VIEWS).map(([key, [title]]) => [key as CalendarView, title] as const),
      calendarView.view,
      (key) => SanluongNongVu.xem(key),
    )}
    ${fromDeviceNote(farmingYear.asOf)}
    ${
      farmingYear.problem
        ? failure(
            `Không tải được: ${farmingYear.problem}.`,
            'Số liệu bên dưới có thể thiếu.',
            () => void SanluongNongVu.taiLai(),
          )
        : nothing
    }
    ${
      farmingYear.templates.some(({ canCu }) => canCu?.startsWith(PROPOSED_MARK))
        ? html`<div class="alert alert-light border py-2 mt-2">
            📝 Danh mục việc đang là <b>bộ đề xuất ban đầu</b> (khung tháng Đông Nam Bộ) — chờ phòng KTNN đối chiếu QTKT
            2020 và sửa ở <b>📚 Danh mục việc</b>.
          </div>`
        : nothing
    }
    <div id="nvWx">${mildewBanner()}</div>
    ${drawLater(VIEWS[calendarView.view][1])}`
}

export { prepare } from './calendar'
export function open() {
  whenPlotsRead(redraw)
  return SanluongNongVu.open()
}

export const view = () => html`<div id="nvRoot">${body()}</div>`
