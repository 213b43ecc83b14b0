// The days that dashboard, station tabs and ledger show: usual periods, two dates, and the export. What could not be read
// of them is said here, once for all tabs.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { failure, redraw, typed } from '#components/screens'
import { isDay, showShortDay } from '#utils/dates'
import { PRESETS, soNgayGiua, tinhPreset } from '#nhienlieu/core/period'
import { shortYearDay } from '#nhienlieu/core/format'
import { page } from '#nhienlieu/page'
import { me } from '#utils/me'
import { datKhoang, detail, napTomTat, veTheoKhoang } from './load'

let preset = '30'
/** The typed dates are none of the period in front. */
let backwards = false

/** The period in front as of today: a preset moves on over midnight. */
export const periodToday = () => (preset ? tinhPreset(preset) : page.khoang)

function choose(key: string) {
  preset = key
  backwards = false
  datKhoang(tinhPreset(key))
}

/** Half a period, or one that ends before it begins, is not taken yet. */
function dated() {
  const [from, to] = [typed('tuNgay'), typed('denNgay')]
  backwards = isDay(from) && isDay(to) && from > to
  if (!isDay(from) || !isDay(to) || backwards) return redraw()
  preset = ''
  datKhoang({ tu: from, den: to })
}

async function again() {
  await napTomTat()
  await veTheoKhoang()
}

function troubles() {
  const { chiTiet } = page
  return html`${
    page.tomTatHong ? failure('Không đọc được số liệu của trạm bơm.', 'Kiểm tra mạng rồi thử lại.', again) : nothing
  }
  ${
    detail.failed
      ? failure(
          'Không tải được chi tiết của kỳ này.',
          chiTiet
            ? `Biểu đồ và bảng chi tiết vẫn là số của kỳ ${showShortDay(chiTiet.tu)} – ${showShortDay(chiTiet.den)}.`
            : 'Kiểm tra mạng rồi thử lại.',
          veTheoKhoang,
        )
      : nothing
  }`
}

/** A ledger that is read over midnight stays where it is: in January December is not "Tháng này". */
function isInFront(key: string) {
  const { tu, den } = tinhPreset(key)
  return key === preset && tu === page.khoang.tu && den === page.khoang.den
}

export function periodBar() {
  const { tu, den } = page.khoang
  return html`<div class="k-main pb-0">
    <div class="k-bar">
      <div class="btn-group" id="presets" role="group" aria-label="Chọn nhanh kỳ">
        ${PRESETS.map(({ key, label }) => {
          const chosen = isInFront(key)
          return html`<button
            type="button"
            class=${chosen ? 'preset btn btn-outline-secondary on active' : 'preset btn btn-outline-secondary'}
            data-r=${key}
            aria-pressed=${chosen}
            @click=${() => choose(key)}
          >
            ${label}
          </button>`
        })}
      </div>
      <div class="d-flex align-items-center gap-1">
        ${dateField({ id: 'tuNgay', value: tu, change: dated, label: 'Từ ngày' })} –
        ${dateField({ id: 'denNgay', value: den, change: dated, label: 'Đến ngày' })}
      </div>
      <span class="text-secondary align-self-center" role="status"
        >${backwards ? html`<b class="text-danger">Ngày cuối trước ngày đầu.</b> Đang xem ` : nothing}${shortYearDay(tu)}
        – ${shortYearDay(den)} · ${detail.loading ? 'đang tải' : `${soNgayGiua(tu, den)} ngày`}</span
      >
      ${
        me.sees('fuel.see.station')
          ? busyButton('📥 Xuất Excel', async () => (await import('./export')).xuatExcel(), {
              id: 'btXuat',
              look: 'btn btn-outline-secondary k-push',
              busy: 'Đang xuất…',
            })
          : nothing
      }
    </div>
    ${troubles()}
  </div>`
}
