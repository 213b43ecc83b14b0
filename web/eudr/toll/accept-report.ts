// What the factory found, on paper for the partner.
import { reasonOf } from '#utils/reason'
import { openWaitingPage, printIn } from '#components/print/print-window'
import { showToast } from '#components/toast'
import { companyVehicles } from '#eudr/toll/core/toll-flow'
import { EudrToll } from './toll'
import { EudrTollDelivery } from './toll-delivery'
import { TOLL_TRANSSHIPMENTS, type TollTransshipment } from '#records/toll'
import { showDay } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { escapeHtml } from '#utils/html'
import { showNumber, sum } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { settings } from '#utils/settings'
import { categoryLabel } from './toll-saves'

/**
 * Builds the whole page as one string from a single transshipment. Texts from records pass through
 * `escapeHtml` before they go in, and a newly added text needs the same, since nothing escapes it
 * later.
 */
function acceptReport(transship: TollTransshipment): string {
  const vehicles = companyVehicles(transship, [])
  // Weight and DRC are compared with null, not tested for truth: a stored 0 is printed as a
  // number, while null prints as still waiting. The dry weight gets its dash when `showNumber`
  // gives an empty text.
  const rows = vehicles.map(
    ({ vehicleNo, weighedKg, drc, dryKg }, at) =>
      `<tr><td>${at + 1}</td><td><b>${escapeHtml(vehicleNo)}</b></td>
<td class="n">${weighedKg === null ? '— chờ NT' : showNumber(weighedKg)}</td>
<td class="n">${drc === null ? '—' : `${showNumber(drc)}%`}</td><td class="n">${showNumber(dryKg, 2) || '—'}</td></tr>`,
  )
  // Adds up the same vehicles that the rows are made of, so the footer cannot count a vehicle that
  // the table leaves out.
  const total = (name: 'weighedKg' | 'dryKg', decimals?: number) =>
    showNumber(sum(vehicles.map((vehicle) => vehicle[name])), decimals)
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>Báo cáo nghiệm thu</title><style>
@page { size: A4; margin: 14mm } ${PRINT_STYLES}
body { font: 13px sans-serif; color: #111 }
h1 { font-size: 18px; text-align: center }
table { width: 100%; border-collapse: collapse }
th { background: #e9f1ec; text-align: left }
th, td { padding: 6px 8px; border-bottom: 1px solid #ccc }
.n { text-align: right }
tfoot td { font-weight: bold; border-top: 2px solid #111; border-bottom: 0 }
.g { color: #555 }
small { display: block; margin-top: 16px }
</style></head><body>
<h1>BÁO CÁO NGHIỆM THU TẠI NHÀ MÁY</h1>
<p class="g">Đối tác gia công: <b>${escapeHtml(EudrToll.nameOf(transship.tollPartnerId))}</b> · Ngày sang xe: <b>${escapeHtml(showDay(transship.ngay))}</b> · Loại: ${escapeHtml(categoryLabel(transship.category))}</p>
<table><thead><tr><th>STT</th><th>Số xe về công ty</th><th class="n">Sản lượng (kg)</th><th class="n">DRC</th><th class="n">Quy khô (kg)</th></tr></thead>
<tbody>${rows.join('')}</tbody>
<tfoot><tr><td colspan="2">TỔNG</td><td class="n">${total('weighedKg')}</td><td></td><td class="n">${total('dryKg', 2)}</td></tr></tfoot></table>
<small class="g">Phát hành tự động — ${escapeHtml(settings.brandName)}. Gửi đơn vị gia công để đối chiếu số xe &amp; khối lượng/hàm lượng.</small>
</body></html>`
}

/** As the server has it now: the factory may have weighed another vehicle since the list was read. */
async function stored({ id, tollPartnerId }: TollTransshipment) {
  // The query takes all transshipments of the partner, and the wanted one is picked by its id
  // afterwards.
  const where = [['tollPartnerId', '==', tollPartnerId]] as const
  const found = await FirestoreService.getDocs(TOLL_TRANSSHIPMENTS, { where, source: 'server' })
  // Undefined when the server no longer has it, though the list on the page still does.
  return found.find((one) => one.id === id) as TollTransshipment | undefined
}

/**
 * The list on the page serves only to find the partner's id; the figures on paper come from the
 * fresh read. If that read fails, nothing is printed from the older list.
 */
export async function printAcceptReport(id: string) {
  const known = EudrTollDelivery.getTransshipById(id)
  if (!known) return showToast('Không tìm thấy sang xe', 'error')
  // Has to come before the first `await`: browsers tend to block a window that is opened once the
  // click has been dealt with. The waiting text fills it until the figures are there.
  const page = openWaitingPage('Đang lập báo cáo…')
  if (!page) return showToast('Cho phép popup', 'error')
  try {
    const transship = await stored(known)
    // Returning here skips the `close` at the end, so the window with the report stays open.
    if (transship) return printIn(page, acceptReport(transship))
    showToast('Không tìm thấy sang xe', 'error')
  } catch (error) {
    showToast(`Chưa đọc được số liệu nghiệm thu: ${reasonOf(error)}`, 'error')
  }
  // Reached when the record is gone or the read failed: the waiting page would otherwise stay open
  // with nothing to show.
  page.close()
}
