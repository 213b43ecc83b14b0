// The list of trucks of the day with its columns, their totals, and whether the field latex is rich enough.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { failure, redraw } from '#components/screens'
import { type Tile, tiles } from '#components/tables/tiles'
import { EudrBlending } from '#eudr/blending/blending'
import { isCompartment, ofFactory, tankLabel } from '#eudr/blending/core/tanks'
import { OLD_TANKS, type OldTank } from '#records/blending'
import { LEAST_DRC, latexCheck, miscKg, type Receipt, trucksOf } from '#sanxuat/reception/core/receipts'
import { SxPerm } from '#sanxuat/perm'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'
import { factoryReceipts, loadFactoryReceipts, reception, showReceiptsOf } from './reception-day'
import { deleteManualReceipt, openManualReceiptModal } from './manual-receipt'
import { openFactoryWexSync } from './reception-wex'
import { onChanged } from '#utils/news'

/**
 * Heading, field of the wet kilos, field of the dry ones. Head, rows and totals all run through
 * this list, which keeps their columns in line; after the wet kilos of `muNuoc` each of them adds
 * one more cell for the DRC.
 */
const kinds = [
  ['Nước', 'muNuoc', 'qkMuNuoc'],
  ['Chén', 'muChen', 'qkMuChen'],
  ['Dây', 'muDay', 'qkMuDay'],
  ['Đông', 'muDong', 'qkMuDong'],
] as const

/**
 * A missing or unreadable figure counts as zero, so that one such receipt does not turn the whole
 * sum into NaN.
 */
const total = (field: keyof Receipt) => sum(factoryReceipts.map((receipt) => Number(receipt[field]) || 0))
/** Zero is an empty cell. */
const kg = (value: number | undefined) => (value ? showNumber(value, 0) : '')

// ---- the tank or compartment that a truck went into

interface Holder {
  /**
   * Stands on the badge in the last column.
   */
  label: string
  /**
   * Shown when the pointer rests on the badge.
   */
  title: string
}

/** Tanks of former years lie in a collection of their own, by the ids or numbers of their receipts. */
const oldTanks = { of: '', holders: new Map<string, Holder[]>() }
/**
 * Reads once for each factory and day, however often the list changes, and fills `oldTanks` for
 * containers() to pick up at the next drawing. Without receipts, a day or a factory there is
 * nothing to look up.
 */
async function readOldTanks() {
  const [day, factory] = [reception.day, modules.currentFactory ?? '']
  const of = `${factory} ${day}`
  if (!factoryReceipts.length || !day || !factory || oldTanks.of === of) return
  // Marked as read before the answer is here: a change of the list meanwhile then starts no second
  // reading, and the tanks of the day before are gone at once.
  Object.assign(oldTanks, { of, holders: new Map() })
  try {
    const conditions = [where('date', '==', day), where('factory', '==', factory)]
    const { docs } = answered(await getDocs(query(collection(db, OLD_TANKS), ...conditions)))
    // Somebody has turned to another day or factory while this was on its way; the map belongs to
    // that one now.
    if (oldTanks.of !== of) return
    for (const tank of docs) {
      // A tank without a sequence counts as the first of its day: number 3 becomes H3/L1.
      const { sourceReceipts = [], tankNo, sequence = 1, batchCode = '' } = tank.data() as OldTank
      for (const id of sourceReceipts)
        oldTanks.holders.set(id, [{ label: `H${tankNo}/L${sequence}`, title: batchCode }])
    }
    // Needed because the table was drawn before the answer came; without tanks it would look the
    // same.
    if (docs.length) redraw()
  } catch (error) {
    // The badges are an extra, so a failure leaves the table as it is and goes to the console
    // only.
    console.warn('[old tanks]', (error as Error).message)
    if (oldTanks.of === of) oldTanks.of = '' // the next change of the list tries again
  }
}

/**
 * Joins the old tanks with those of the blending into one map from receipt to badges. It starts
 * from a copy and builds new arrays, for it runs at each drawing: adding to `oldTanks.holders`
 * itself would repeat the badges every time.
 */
function containers() {
  const found = new Map(oldTanks.holders)
  for (const tank of EudrBlending.getItems()) {
    if (!ofFactory(tank, modules.currentFactory ?? '')) continue
    const { tankNo, dailySeq = 1, vehicleRefs, allocations = [] } = tank
    // A compartment, or a tank without a number, goes by its full label; others by the short form,
    // such as H2/L1, with the full label as the title.
    const label = isCompartment(tank) || !tankNo ? tankLabel(tank) : `H${tankNo}/L${dailySeq}`
    // The set keeps a truck that one tank names twice from getting the same badge twice. A truck
    // that was split between two tanks still gets both.
    for (const id of new Set((vehicleRefs ?? allocations).map(({ deliveryId }) => deliveryId)))
      if (id) found.set(id, [...(found.get(id) ?? []), { label, title: tankLabel(tank) }])
  }
  return found
}

// ---- screens

/** A day whose receipts could not be read has not been without trucks. */
const isRead = () => !reception.loading && !reception.unread.size

function stats() {
  // Trucks are counted by trucksOf and not by rows, here as in the checks and the foot of the
  // table, so that the three numbers agree.
  const all: Tile[] = [
    { label: '🚛 Số xe', value: trucksOf(factoryReceipts).length, id: 'totalVehicles' },
    { label: '💧 Mủ nước', value: total('muNuoc'), decimals: 0, unit: 'kg', id: 'totalLatexWeight' },
    {
      label: '🧱 Mủ tạp',
      value: miscKg(factoryReceipts),
      decimals: 0,
      unit: 'kg',
      id: 'totalMiscWeight',
    },
    {
      label: '⚖️ Quy khô',
      value: total('tongQKho'),
      decimals: 0,
      unit: 'kg',
      id: 'totalDryWeightReceipt',
    },
  ]
  // The tiles are told whether the day has been read, since a sum of zero alone cannot say whether
  // no truck came or the reading failed.
  return tiles(all, 'Trong ngày', { read: isRead() })
}

/** Outside the table: the day's field latex against the standard. */
function validation() {
  // Without anything to check the section stays in the page, hidden and under the same id.
  const check = latexCheck(factoryReceipts)
  if (!check) return html`<section id="tccs111ValidationPanel" hidden></section>`
  // Leaving out `good` makes a plain figure; true or false adds colour and a mark, so that the
  // verdict does not hang on colour alone.
  const tile = (label: string, value: string | number, note: string, good?: boolean) =>
    html`<div class="k-kpi">
      ${label}<b class=${good === undefined ? '' : good ? 'text-success' : 'text-danger'}>${value}</b>
      <small>${good === undefined ? nothing : html`<span aria-hidden="true">${good ? '✓' : '✕'}</span> `}${note}</small>
    </div>`
  // The mean is compared as it is and only rounded for showing, so a figure just below the limit
  // can look as if it reached it. A single truck below the limit fails the second tile, whatever
  // the mean.
  return html`<section id="tccs111ValidationPanel" aria-label="Kiểm tra DRC mủ nước">
    <div class="k-kpis" id="factoryValidationGrid">
      ${tile('DRC TB', `${showNumber(check.mean, 1)}%`, 'TCCS 111: ≥ 20%', check.mean >= LEAST_DRC)}
      ${tile('Xe DRC<20%', check.low, 'Phải = 0 (Bảng 9.6)', !check.low)}
      ${tile('Tổng Xe MN', check.count, 'Mủ nước hôm nay')}
      ${tile('Tổng Xe', trucksOf(factoryReceipts).length, 'Tất cả loại')}
    </div>
  </section>`
}

/**
 * The holders are handed in, so that table() gathers them once for a drawing and not once for each
 * row.
 */
function row(receipt: Receipt, holders: ReturnType<typeof containers>) {
  const { id, stt, receiptNo, vehicleNo, plantation, drcPercent, source, netWeight, dryWeight, weighedAs } = receipt
  // Only receipts typed by hand can be corrected or deleted here; all others are marked as WEX.
  const typed = source === 'MANUAL'
  // A typed receipt may have a net weight and no kind of latex. Its kilos then stand below the
  // plantation, as no column would show them.
  const inColumns = !!(receipt.muNuoc || receipt.muChen || receipt.muDay || receipt.muDong)
  const may = typed && SxPerm.can('tiepnhan', 'edit')
  const edit = () => openManualReceiptModal(id)
  // Tanks may name a truck by the id of its receipt or by its number, so both are tried, the id
  // first.
  return html`<tr>
    <td class="k-num k-off" title=${receiptNo}>${stt}</td>
    <td class="k-called">
      ${
        may
          ? html`<button type="button" class="btn btn-link ps-0" title="Sửa phiếu ${receiptNo}" @click=${edit}>
              ${vehicleNo || '-'}
            </button>`
          : vehicleNo || '-'
      }
    </td>
    <td>
      ${plantation}${
        typed && netWeight && !inColumns
          ? html`<small class="d-block text-secondary"
              >${kg(netWeight)} kg${dryWeight ? ` → khô ${kg(dryWeight)} kg` : ''}</small
            >`
          : nothing
      }${
        weighedAs
          ? html`<small class="d-block text-danger">⚠ Đã có phiếu WEX (STT ${weighedAs}): xóa phiếu này được</small>`
          : nothing
      }
    </td>
    ${kinds.map(
      ([name, wet, dry]) =>
        html`<td class="k-num" data-label=${receipt[wet] ? name : nothing}>${kg(receipt[wet])}</td>
          ${
            wet === 'muNuoc'
              ? html`<td class="k-num" data-label=${drcPercent ? 'DRC' : nothing}>
                  ${drcPercent ? showNumber(drcPercent, 2) : ''}
                </td>`
              : nothing
          }
          <td class="k-num k-off"><strong>${kg(receipt[dry])}</strong></td>`,
    )}
    <td class="k-num table-active k-lead" data-label=${receipt.tongQKho ? 'kg khô' : nothing}>
      <strong>${kg(receipt.tongQKho)}</strong>
    </td>
    <td>
      <span class=${typed ? 'k-st warn' : 'k-st info'}>${typed ? 'Tay' : 'WEX'}</span>
      ${
        typed && SxPerm.offersDeletion('tiepnhan')
          ? button('🗑️', () => deleteManualReceipt(receipt), {
              look: 'btn btn-link text-danger',
              title: `Xóa phiếu ${receiptNo}`,
              writes: true,
            })
          : nothing
      }
    </td>
    <td>
      ${(holders.get(id) ?? holders.get(receiptNo) ?? []).map(
        ({ label, title }) =>
          html`<span class="badge fs-6 fw-normal text-bg-light border" title=${title}>${label}</span> `,
      )}
    </td>
  </tr>`
}

function table() {
  const holders = containers()
  // Three columns in front, two for each kind, then DRC, total, source and tank: 3 + 8 + 4 = 15. A
  // column added to the head has to be counted here too, or the single line of an empty table no
  // longer spans it.
  const columns = 3 + kinds.length * 2 + 4
  const only = (text: string) =>
    html`<tr>
      <td colspan=${columns} class="text-center text-secondary">${text}</td>
    </tr>`
  // Rows are keyed by id, so an element stays with its receipt when others come in between.
  // Without rows the text tells apart a day still loading, one that could not be read and one
  // without trucks. The totals wait until everything is read, as a sum of half the receipts would
  // pass for that of the day.
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led k-named">
        <thead>
          <tr>
            <th class="k-num">STT</th>
            <th>Xe</th>
            <th>Đơn vị giao</th>
            ${kinds.map(
              ([name, wet]) =>
                html`<th class="k-num">${name} (kg)</th>
                  ${wet === 'muNuoc' ? html`<th class="k-num">DRC %</th>` : nothing}
                  <th class="k-num">Khô</th>`,
            )}
            <th class="k-num">Tổng khô (kg)</th>
            <th>Nguồn</th>
            <th>Hồ / ngăn</th>
          </tr>
        </thead>
        <tbody id="factoryReceiptBody">
          ${
            factoryReceipts.length
              ? repeat(
                  factoryReceipts,
                  ({ id }) => id,
                  (receipt) => row(receipt, holders),
                )
              : reception.loading
                ? only('Đang tải...')
                : only(isRead() ? 'Chưa có dữ liệu' : 'Chưa đọc được phiếu cân của ngày này')
          }
        </tbody>
        <tfoot id="factoryReceiptFoot">
          ${
            factoryReceipts.length && isRead()
              ? html`<tr>
                  <td colspan="3">TỔNG (${trucksOf(factoryReceipts).length} xe)</td>
                  ${kinds.map(
                    ([, wet, dry]) =>
                      html`<td class="k-num k-off">${kg(total(wet))}</td>
                        ${wet === 'muNuoc' ? html`<td class="k-num k-off">-</td>` : nothing}
                        <td class="k-num k-off">${kg(total(dry))}</td>`,
                  )}
                  <td class="k-num k-lead" data-label=${total('tongQKho') ? 'kg khô' : nothing}>
                    ${kg(total('tongQKho'))}
                  </td>
                  <td></td>
                  <td></td>
                </tr>`
              : nothing
          }
        </tfoot>
      </table>
    </div>
  </div>`
}

/**
 * The keys are the names that `reception.unread` holds; one that is not listed here would show as
 * "undefined" in the message.
 */
const unreadNames: Record<string, string> = { harvestData: 'phiếu cân WEX', factoryReceipts: 'phiếu cân thủ công' }

/**
 * If one of the sources fails, the message with its retry stands above whatever the other one
 * brought. The button for a new receipt calls the form without an argument, since an id would open
 * an existing receipt.
 */
export const receiptsPanel = () =>
  html`<div class="k-bar">
      ${dateField({ id: 'factoryReceiptDate', label: 'Ngày tiếp nhận', value: reception.day, change: showReceiptsOf })}
      <span class="k-push d-flex flex-wrap gap-2">
        ${
          SxPerm.can('tiepnhan', 'create')
            ? html`${button('🔄 Đồng bộ WEX', openFactoryWexSync, { writes: true })}
              ${button('+ Thêm phiếu cân', () => openManualReceiptModal(), { look: 'btn btn-primary', writes: true })}`
            : nothing
        }
      </span>
    </div>
    ${
      reception.unread.size
        ? failure(
            `Không đọc được ${[...reception.unread].map((name) => unreadNames[name]).join(' và ')}.`,
            'Danh sách dưới đây còn thiếu.',
            loadFactoryReceipts,
          )
        : nothing
    }
    ${stats()} ${validation()} ${table()}`

/** After a change of the list; also when the tanks that hold its trucks are there. */
function renderFactoryReceiptTable() {
  // The list is drawn at once with the tanks known so far; the old ones draw it again if any are
  // found.
  redraw()
  void readOldTanks()
}
onChanged('receipts', renderFactoryReceiptTable)

// Stats and checks are drawn along with the whole screen, so their names lead to the same redraw;
// only the first also looks for old tanks.
publish({
  renderFactoryReceiptTable,
  updateFactoryReceiptStats: redraw,
  renderFactoryValidation: redraw,
})
