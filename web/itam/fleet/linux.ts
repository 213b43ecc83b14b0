// Old computers whose Windows is not licensed: which of them could move to Linux, and what holds the others back.
import { html, nothing } from 'lit-html'
import { drawNow, failure, redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import {
  linuxBlockers,
  windowsLicenceReason,
  byMove,
  isLinuxCandidate,
  type LinuxRow,
  linuxRow,
} from '#itam/core/fleet'
import { installedApps } from '#itam/core/software'
import { amberBadge, configLabel, greenBadge, redBadge } from '#itam/devices/cells'
import { exCard } from '#itam/devices/executive'
import { type Device, deviceName, devDeptLabel, page } from '#itam/page'
import { IT_INVENTORY, type Inventory, type ItDevice } from '#records/it-assets'
import { showDayTime, thisMoment, today } from '#utils/dates'
import { db, doc, getDoc } from '#utils/db'
import { saveSheets } from '#utils/papers/excel'
import { publish } from '#utils/modules'

/** Kept for the export when the panel is closed. */
let rows: LinuxRow<Device>[] = []
/**
 * One object changed in place and read by view() on each draw. When failed is set, the error with
 * its retry button takes the place of text.
 */
const state = { at: '', text: '', failed: false }
/**
 * Number of the latest renderLinux call. A call that finds a higher number here knows it has been
 * overtaken.
 */
let run = 0

export const couldRunLinux = (device: ItDevice) => isLinuxCandidate(device, page.volume)

export async function renderLinux() {
  // If the report is started again while the first call is reading, run becomes 2, the first still
  // holds 1, and it returns after its current read without touching rows.
  const mine = ++run
  const candidates = page.devices.filter(couldRunLinux)
  // Emptied before reading, so the old table does not stand beside the new progress text, and an
  // export in the meantime is refused.
  rows = []
  Object.assign(state, {
    at: showDayTime(thisMoment()),
    failed: false,
    text: candidates.length
      ? `Đang đọc inventory & phân tích phần mềm trên ${candidates.length} máy…`
      : 'Không có máy nào khớp tiêu chí (cũ + Windows chưa bản quyền). 🎉',
  })
  redraw()
  // Collected apart from rows, so the table appears complete and sorted. A failure halfway leaves
  // rows empty instead of showing part of the computers.
  const found: LinuxRow<Device>[] = []
  try {
    // Inventories are read one after another, which lets an overtaken call stop between two reads.
    for (const device of candidates) {
      const inventory = (await getDoc(doc(db, IT_INVENTORY, device.id))).data() as Inventory | undefined
      if (mine !== run) return
      // A missing inventory is passed on as undefined, not as an empty list of apps: having read
      // nothing is different from having found nothing.
      found.push(linuxRow(device, inventory && installedApps(inventory.groups)))
    }
  } catch (error) {
    console.error('[ITAM]', error)
    // An error in an overtaken call is logged but does not mark the newer one as failed.
    if (mine === run) state.failed = true // an unread inventory must not free a computer of its Windows
    return redraw()
  }
  // Without candidates the message set at the start is the final result, so it must not be cleared
  // as it is below.
  if (!found.length) return
  rows = found.sort(byMove)
  state.text = ''
  redraw()
}

/**
 * The second number is the remainder, so the two always add up to the total: 10 rows with 7
 * movable leave 3. The last card warns while any remain and turns green at zero.
 */
function figures() {
  const can = rows.filter(({ canMove }) => canMove).length
  const rest = rows.length - can
  return html`<div class="k-kpis">
    ${exCard(rows.length, 'Máy ứng viên', 'Cũ + Windows chưa bản quyền')}
    ${exCard(can, 'Chuyển Linux được', `Không thấy phần mềm Windows-only → tiết kiệm ${can} license`, '', 'ok')}
    ${exCard(
      rest,
      'Cần giữ Windows',
      'Có phần mềm nghiệp vụ Windows-only — mua license nếu giữ',
      rest ? 'var(--k-warn)' : '',
      rest ? '' : 'ok',
    )}
  </div>`
}

const blockersOf = ({ blockers, knownApps }: LinuxRow) => {
  // Checked before the blockers, because their list says nothing about a computer whose apps are
  // unknown. It would otherwise read as having none.
  if (!knownApps) return html`<span class="text-secondary">chưa có inventory</span>`
  return blockers.length
    ? blockers.map((name) => html`${redBadge(name)} `)
    : html`<span class="text-secondary">— không có —</span>`
}

const line = (row: LinuxRow<Device>) =>
  html`<tr>
    <td><strong>${deviceName(row.device) || '(chưa đặt)'}</strong></td>
    <td>${devDeptLabel(row.device) || '—'}</td>
    <td data-label="Cấu hình">${configLabel(row.device)}</td>
    <td><small>${row.reason}</small></td>
    <td class="text-wrap" data-label="Phần mềm cản trở">${blockersOf(row)}</td>
    <td>${row.canMove ? greenBadge('🐧 Chuyển được') : amberBadge('⊠ Giữ Windows')}</td>
  </tr>`

/**
 * Message and table are separate slots: during reading there is text and no table, afterwards a
 * table and no text. Retrying calls renderLinux, which starts the whole reading again.
 */
const view = () =>
  html`<div class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">🐧 Máy có thể chuyển sang Linux</h2>
      <small id="linuxDate" class="text-secondary">Tính đến ${state.at}</small>
      <button type="button" class="btn btn-outline-secondary k-push" @click=${exportLinux}>📥 Xuất Excel</button>
    </div>
    <div class="card-body d-grid gap-2">
      ${
        state.failed
          ? failure('Không đọc được inventory của các máy.', 'Kiểm tra mạng rồi thử lại.', () => void renderLinux())
          : state.text
      }
      ${
        rows.length
          ? html`${figures()}
              <div class="k-scroll">
                <table class="table k-table k-stack">
                  <thead>
                    <tr>
                      ${['Tên máy', 'Đơn vị', 'Cấu hình', 'Lý do', 'Phần mềm cản trở', 'Kết luận'].map(
                        (head) => html`<th>${head}</th>`,
                      )}
                    </tr>
                  </thead>
                  <tbody>
                    ${rows.map(line)}
                  </tbody>
                </table>
              </div>`
          : nothing
      }
    </div>
  </div>`

export async function toggleLinux() {
  page.panel = page.panel === 'linux' ? '' : 'linux'
  // The panel is shown and drawn before the reading starts, so the user sees the progress and
  // there is an element to scroll to.
  show('linuxPanel', view)
  drawNow()
  // Closing stops here and leaves rows in place, so the last report can still be exported.
  if (page.panel !== 'linux') return
  document.getElementById('linuxPanel')?.scrollIntoView({ behavior: 'smooth' })
  await renderLinux()
}

export async function exportLinux() {
  // Rows are also empty while a report is being read or after it failed, and the same warning
  // covers those cases.
  if (!rows.length) return showToast('Chưa có dữ liệu — mở lại báo cáo.', 'warning')
  // Writes the stored rows without reading inventories again, so the sheet holds the report as it
  // was last worked out.
  const sheet = rows.map(({ device, ci, reason, blockers, canMove }) => ({
    'Tên máy': deviceName(device),
    'Đơn vị': devDeptLabel(device),
    'Cấu hình': ci.label,
    'Lý do': reason,
    'Phần mềm cản trở': blockers.join(', '),
    'Kết luận': canMove ? 'Chuyển Linux được' : 'Giữ Windows',
  }))
  await saveSheets([{ name: 'Ung vien Linux', rows: sheet }], `ITAM_UngVienLinux_${today()}.xlsx`)
}

// The last two names hand out functions of the fleet core directly, and couldRunLinux goes out as
// _isLinuxCandidate with the page's volume already filled in.
publish({
  toggleLinux,
  renderLinux,
  exportLinux,
  _isLinuxCandidate: couldRunLinux,
  _linuxBlockers: linuxBlockers,
  _winLicReason: windowsLicenceReason,
})
