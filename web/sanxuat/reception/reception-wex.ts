// Brings the weighbridge system's records of some days in, on request.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { factories } from '#records/factories'
import { type HarvestImported, importHarvest } from '#sanluong/yield/yield-server'
import { auth } from '#utils/server/backend'
import { lastDay, thisMonth, today } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { showReceiptsOf } from './reception-day'
import { getFactoryName } from '#sanxuat/page'

type StatusType = 'info' | 'success' | 'error' | 'loading'
const looks: Record<StatusType, string> = {
  info: 'alert alert-info',
  success: 'alert alert-success',
  error: 'alert alert-danger',
  loading: 'alert alert-warning',
}

/**
 * The dialog opened last, until it closes. The published close function acts on this one.
 */
let dialog: Dialog | undefined
/**
 * Undefined hides the status line.
 */
let status: { message: string; type: StatusType } | undefined

/** The message is plain text; its line breaks start new lines. */
function showFactoryWexStatus(message: string, type: StatusType = 'info') {
  // The function is published, so a caller may pass a type that is not in `looks`; it then gets
  // the look of `info`.
  status = { message, type: type in looks ? type : 'info' }
  redraw()
}

const closeFactoryWexSync = () => dialog?.close()

/**
 * Drawn again with each status change. The fields start with the chosen factory, or A3 without
 * one, and the whole current month.
 */
const body = () =>
  html`<p id="wexModalDesc">Lấy dữ liệu phiếu cân từ hệ thống WEX cho ${getFactoryName()}</p>
    <div class="row g-3">
      <div class="col-12">
        <label class="form-label" for="factoryWexDvcs">Đơn vị</label>
        <select class="form-select" id="factoryWexDvcs">
          ${choices(
            Object.entries(factories).map(([value, { name }]) => ({ value, label: `${value} · ${name}` })),
            modules.currentFactory || 'A3',
          )}
        </select>
      </div>
      <div class="col-6">
        <label class="form-label" for="factoryWexDateFrom">Từ ngày</label>
        ${dateField({ id: 'factoryWexDateFrom', value: `${thisMonth()}-01` })}
      </div>
      <div class="col-6">
        <label class="form-label" for="factoryWexDateTo">Đến ngày</label>
        ${dateField({ id: 'factoryWexDateTo', value: lastDay(thisMonth()) })}
      </div>
      <label class="form-check col-12 ms-2">
        <input class="form-check-input" type="checkbox" id="factoryWexClear" />
        <span class="form-check-label">Xóa phiếu không còn trên WEX</span>
      </label>
    </div>
    <div id="factoryWexStatus" class="mt-3" role="status" ?hidden=${!status}>
      ${status ? html`<div class="${looks[status.type]} k-lines m-0">${status.message}</div>` : nothing}
    </div>`

export function openFactoryWexSync() {
  // A message from the last time would otherwise show in the new dialog.
  status = undefined
  const mine = openDialog({
    id: 'factoryWexModal',
    title: '🔄 Đồng bộ WEX',
    guard: false,
    cancel: 'Đóng',
    body,
    save: {
      id: 'btnFactoryWexSync',
      label: '🔄 Đồng bộ',
      busy: '⏳ Đang đồng bộ...',
      async run() {
        // A failed import is caught in there and told in the status line, so it does not surface
        // here as an error.
        await syncFactoryWexData()
        return false // what came in is read first
      },
    },
    closed() {
      // An older dialog that closes late must not clear the reference to a newer one.
      if (dialog === mine) dialog = undefined
    },
  })
  dialog = mine
}

/**
 * The lines are joined with breaks, which the status line keeps. A count of 0 leaves its line
 * empty: 12 and 0 give the message, the line for 12 and an empty one.
 */
const answerText = ({ message, harvestImported, purchaseImported }: HarvestImported) =>
  [
    `✅ ${message ?? ''}`,
    harvestImported > 0 ? `🌿 Khai thác: ${harvestImported} records` : '',
    purchaseImported > 0 ? `🏭 Thu mua: ${purchaseImported} records` : '',
  ].join('\n')

/**
 * Takes its input from the fields on the page, found by id, not from arguments. Each check that
 * fails sets the status and ends the call before anything is sent.
 */
export async function syncFactoryWexData() {
  const [dvcs, from, to] = [typed('factoryWexDvcs'), typed('factoryWexDateFrom'), typed('factoryWexDateTo')]
  // A missing checkbox counts as not ticked, so clearing is asked for only by an explicit tick.
  const clearExisting = !!(document.getElementById('factoryWexClear') as HTMLInputElement | null)?.checked
  if (!from || !to) return showFactoryWexStatus('⚠️ Vui lòng chọn ngày', 'error')
  // Compared as text, which orders dates written year first correctly. Equal dates pass and fetch
  // a single day.
  if (from > to) return showFactoryWexStatus('⚠️ Ngày bắt đầu phải nhỏ hơn ngày kết thúc', 'error')
  showFactoryWexStatus(`⏳ Đang kết nối WEX API (${dvcs})...`, 'loading')
  if (!auth.currentUser) return showFactoryWexStatus('❌ Vui lòng đăng nhập', 'error')
  // Kept from before the wait: by the time the answer is here, `dialog` may be another one or
  // none.
  const asked = dialog
  try {
    const answer = await importHarvest({ dvcs, ngay1: from, ngay2: to, clearExisting })
    // No answer at all is treated like a refusal.
    if (!answer?.success) return showFactoryWexStatus(`❌ ${answer?.message || 'Đồng bộ thất bại'}`, 'error')
    showFactoryWexStatus(answerText(answer), 'success')
  } catch (error) {
    console.error('[wex]', error)
    return showFactoryWexStatus(`❌ Lỗi: ${reasonOf(error)}`, 'error')
  }
  // Leaves 1.5 seconds to read the counts. The function itself returns before that, so its promise
  // does not wait for the dialog to close.
  setTimeout(() => {
    asked?.close()
    const now = today()
    // Shows a day that was just fetched. On 2026-02-14, a range of 1 to 28 February shows the
    // 14th, while one of 1 to 31 January shows 1 January.
    showReceiptsOf(now >= from && now <= to ? now : from)
    showToast('Đồng bộ WEX thành công!', 'success')
  }, 1500)
}

publish({ openFactoryWexSync, showFactoryWexStatus, closeFactoryWexSync })
