// The first day of the yield cycle: what was weighed, handed over or accepted before it is hidden and does not count.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { saveForm } from '#components/forms/save-form'
import { redraw, show, typed } from '#components/screens'
import { COL, type CycleStart } from '#records/garden'
import { showDay, thisMoment } from '#utils/dates'
import { db, doc, getDoc } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { whenNetworkReturns } from '#utils/network'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { DEFAULT_CYCLE_START } from '#sanluong/core/constants'
import { guardEdit } from '#sanluong/rights'
import { SanluongYield } from './yield'

/** `YYYY-MM-DD`; empty: every day counts. */
export let cycleStart = ''
const ref = () => doc(db, COL.config, 'cycle_reset')

let unread = false
/** On the device: the day that was read last. The SDK's copy says nothing of a day that nobody has ever set. */
const LAST_READ = 'cycleStart'

/** Never rejects: what cannot be read is the last one or the default, and is read again when the network is back. */
export async function loadCycleStart() {
  try {
    const stored = (await getDoc(ref())).data() as CycleStart | undefined
    cycleStart = stored ? (stored.date ?? '') : DEFAULT_CYCLE_START
    keepOnDevice(LAST_READ, cycleStart)
    unread = false
  } catch (error) {
    console.warn('[cycle_reset]', error)
    const last = deviceText(LAST_READ)
    cycleStart = last ?? DEFAULT_CYCLE_START
    const from = showDay(cycleStart)
    if (last === null && !unread)
      notify(`Chưa đọc được ngày bắt đầu chu kỳ sản lượng: đang tạm tính từ ${from}.`, 'warning')
    unread = true
  }
  publish({ _cycleStart: cycleStart })
  SanluongYield.setCutoff(cycleStart)
  redraw()
  return cycleStart
}

/** For tables whose period begins on this day: half a month must not pass for a whole one. */
export const hiddenDaysNotice = (from: string) =>
  from < cycleStart
    ? html`<div class="alert alert-warning py-2 mb-0" role="status">
        Chu kỳ sản lượng đang tính từ ${showDay(cycleStart)}: mủ cân trước ngày đó không có trong bảng này.
      </div>`
    : nothing

whenNetworkReturns(async () => {
  if (!unread) return
  const assumed = cycleStart
  if ((await loadCycleStart()) !== assumed) changed('yield')
})

async function saveCycleStart() {
  if (!me.may('garden.manage')) return notify('Chỉ admin.', 'warning')
  if (!guardEdit()) return
  const date = typed('cycleStartInput')
  const question = date
    ? `Đặt NGÀY BẮT ĐẦU CHU KỲ = ${date}?
Mọi phiếu cân TRƯỚC ngày này sẽ bị ẨN + KHÔNG tính (năng suất / qui trả / lương / QK dự kiến).
KHÔNG xóa dữ liệu — đổi lại được bất cứ lúc nào.`
    : 'Bỏ ngày bắt đầu chu kỳ → tính lại TẤT CẢ dữ liệu từ trước đến nay?'
  if (!(await showConfirm(question))) return
  try {
    const stamps = { updatedAt: thisMoment().toISOString(), updatedBy: me.id }
    await saveForm<CycleStart>({
      at: ref(),
      settings: true,
      shown: { date: cycleStart },
      mine: { date },
      stamps,
      idOf: () => 'cycleStartInput',
    })
  } catch (error) {
    return notify(`Lỗi lưu mốc: ${reasonOf(error)}`, 'error')
  }
  await loadCycleStart()
  changed('yield')
  await showAlert(`✅ Đã lưu mốc chu kỳ = ${date || '(bỏ)'}.
Zid Oze sẽ tự đồng bộ để ẩn dữ liệu cũ ở Lịch sử/Tổng hợp.
Bấm “Tính lại SL/lô” ở tab năng suất theo lô để cập nhật bảng sản lượng đã tính sẵn.`)
}

show('cycleCard', () =>
  me.may('garden.manage')
    ? html`<h2 class="card-header h5 m-0">📅 Ngày bắt đầu chu kỳ sản lượng</h2>
        <div class="card-body">
          <p class="mb-2">
            Đang áp dụng:
            <strong id="cycleStartLbl">${cycleStart ? showDay(cycleStart) : '(chưa đặt — tính tất cả)'}</strong>
          </p>
          <div class="k-bar align-items-end" ?hidden=${!me.writes}>
            <div>
              <label class="form-label" for="cycleStartInput">Ngày bắt đầu</label>
              ${dateField({ id: 'cycleStartInput', value: cycleStart })}
            </div>
            ${busyButton('💾 Lưu mốc chu kỳ', saveCycleStart)}
          </div>
          <p class="form-text mb-0">Phiếu cân trước ngày này bị ẩn và không tính. Để trống: tính tất cả.</p>
        </div>`
    : nothing,
)

publish({ loadCycleStart, saveCycleStart, _cycleStart: cycleStart })
declare module '#utils/news' {
  interface News {
    /** The cycle start has changed, or the server has computed anew: kept yield figures are old. */
    yield: void
  }
}
