// The lists behind the figures of the overview, each row with the way to its record.
import { html, nothing } from 'lit-html'
import { inParts } from '#components/tables/behind'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { type Container, containerStatus } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import { whyNotCompliant, groupsOfLots, replacing, type StatementRow } from '#eudr/dashboard/core/pipeline'
import { linesOf } from '#eudr/containers/core/shipped'
import { lotCompliance } from '#eudr/containers/container-compliance'
import { lotById } from '#eudr/lots/lot-store'
import { instructionBook } from '#eudr/delivery/instruction-store'
import type { Statement } from '#records/statements'
import { changesSinceFiled } from '#eudr/dds/statement-store'
import { showDay, type StoredDate } from '#utils/dates'
import { showNumber } from '#utils/numbers'

/**
 * Caps only the rows drawn in the table of lots. The badges by factory, product and month, and the
 * total in the closing line, still count the whole list.
 */
const MAX_SHOWN = 400

export const statementStatus: Record<string, string> = {
  draft: 'Nháp',
  submitted: 'Đã nộp',
  approved: 'Đã duyệt',
  rejected: 'Từ chối',
}
/**
 * An empty or missing status reads as a draft, so it shows as 'Nháp'. A status without a label in
 * the table above is shown as it is stored.
 */
const statusOf = (status = '') => statementStatus[status || 'draft'] ?? status

/**
 * Handed in by the caller, because dashboard.ts already imports this file and passes its own
 * `moi`. Each list pairs a tab number with the module whose form opens there: 5 for lots, 6 for
 * containers, 8 for statements.
 */
type Go = (tab: number, module: 'EudrLots' | 'EudrContainers' | 'EudrDDS', id: string) => unknown

/** On a phone each row is a card: the reason and the way to the record stay in sight. */
const list = <Row>(rows: readonly Row[], columns: readonly PlainColumn<Row>[], open: (row: Row) => unknown) =>
  table({
    rows,
    columns: [
      ...columns,
      {
        label: '',
        // Each button keeps its own row, so `open` gets the record itself and does not depend on
        // the row's place in the table.
        show: (row) => html`<button type="button" class="btn btn-link" @click=${() => open(row)}>Mở ›</button>`,
        end: true,
      },
    ],
    height: '58vh',
    stack: true,
  })

/** On a phone the label stands before it. */
const blank = html`<span class="d-md-none">—</span>`

/**
 * Gives an empty cell when the lot may leave. Otherwise the first cause found is shown alone: with
 * 5 plots, all located and 3 of them compliant, it says 2 are not compliant, in the warning
 * colour. If 1 of the 5 had no location, it would say 1/5 in red and leave the others unmentioned.
 */
const reason = (lot: FinishedLot) => {
  const why = whyNotCompliant(lotCompliance(lot))
  return why ? html`<span class=${why.red ? 'text-danger' : 'text-warning-emphasis'}>${why.text}</span>` : nothing
}

/** Ordered and counted once, however often it is drawn. */
export function listOfLots(lots: readonly FinishedLot[], holding: ReadonlyMap<string, Container>, go: Go) {
  // Even without lots the answer is a function, because the caller runs the result at each
  // drawing.
  if (!lots.length) return () => html`<p>Không có lô nào.</p>`
  // A lot without a production date counts as the empty text, which is less than any date, so it
  // ends up last and is the first to fall behind the cap.
  const day = ({ productionDate }: FinishedLot) => productionDate ?? ''
  // Sorted on a copy, since the array belongs to the group that was counted and sort would reorder
  // it in place. Lots of the same day keep their order.
  const newest = [...lots].sort((one, other) => (day(one) < day(other) ? 1 : day(one) > day(other) ? -1 : 0))
  // One text each: years of stock have hundreds of them.
  const labels = groupsOfLots(lots).map(
    ({ factory, month, product, count }) =>
      `NM ${factory} · ${product} · T${month === '?' ? '?' : `${month.slice(5)}/${month.slice(0, 4)}`}: ${count}`,
  )
  // From here on it runs at each drawing. The order and the badges stay as they were at opening,
  // while the reasons are asked for again, so a verdict that changes meanwhile shows up in the
  // open list.
  return () =>
    html`<div class="k-scroll d-flex flex-wrap gap-1 mb-2" style="max-height:20vh">
        ${inParts(labels, (some) => some.map((label) => html`<span class="badge text-bg-light border">${label}</span>`), 40)}
      </div>
      ${list(
        newest.slice(0, MAX_SHOWN),
        [
          { label: 'Số lô', show: (lot) => html`<b>${lot.code || lot.lotCode || lot.id}</b>` },
          { label: 'NM', show: ({ factory }) => factory },
          { label: 'Sản phẩm', show: ({ product }) => product },
          { label: 'Ngày SX', show: ({ productionDate }) => showDay(productionDate) },
          { label: 'Lý do', show: reason, long: true },
          { label: 'Container', show: ({ id }) => holding.get(id)?.containerCode ?? blank },
        ],
        ({ id }) => go(5, 'EudrLots', id),
      )}
      ${
        lots.length > MAX_SHOWN
          ? html`<p class="text-secondary mb-0">
              Hiện ${MAX_SHOWN}/${showNumber(lots.length)} lô mới nhất — xem đủ ở tab Lô thành phẩm.
            </p>`
          : nothing
      }`
}

/**
 * The container's own contract code goes before that of its instruction. Instruction 12 with
 * contract A7 reads 'CT 12 · A7'; without an instruction the contract stands alone, and only when
 * both are missing does the red warning appear.
 */
function goodsOf(one: Container) {
  const instruction = instructionBook.byId(one.diId)
  const order = one.orderCode || instruction?.orderCode
  if (instruction) return `CT ${instruction.diCode}${order ? ` · ${order}` : ''}`
  return order || html`<span class="text-danger">chưa gắn chỉ thị/hợp đồng</span>`
}

/**
 * Judges the lots of a container whatever its channel, whereas the dashboard's figure of bad
 * containers looks at the EUDR channel alone. A tick here and that figure therefore answer
 * different questions.
 */
function notReady(one: Container) {
  // An entry whose lot is not in the store becomes an empty array and drops out, so the code below
  // can read each lot's fields without a check.
  const lots = linesOf(one, lotById).flatMap(({ lotId }) => lotById(lotId) ?? [])
  const bad = lots.filter((lot) => !lotCompliance(lot).ok)
  return bad.length
    ? bad.map((lot) => html`<div><b>${lot.code}</b> (${lot.factory} ${lot.product}) — ${reason(lot)}</div>`)
    : html`<span class="text-success">✓</span>`
}

/**
 * A container without a status is shown as packing, the same default by which the dashboard counts
 * it among those being packed. The number of lots is the number of its lines.
 */
export const listOfContainers = (containers: readonly Container[], go: Go) =>
  containers.length
    ? list(
        containers,
        [
          { label: 'Container', show: (one) => html`<b>${one.containerCode || one.id}</b>` },
          { label: 'Ngày', show: ({ date }) => showDay(date) },
          { label: 'Chỉ thị / Hợp đồng', show: goodsOf },
          { label: 'Trạng thái', show: ({ status = 'packing' }) => containerStatus[status] ?? status },
          { label: 'Số lô', show: (one) => linesOf(one, lotById).length },
          { label: 'Lô chưa đủ ĐK', show: notReady, long: true },
        ],
        ({ id }) => go(6, 'EudrContainers', id),
      )
    : html`<p>Không có container nào.</p>`

/**
 * Empty text when nothing replaces the statement, which the note column takes as a no. A statement
 * that names an instruction is never replaced, so it gives empty text too.
 */
const newer = (one: StatementRow, all: readonly StatementRow[]) =>
  replacing(one, all)
    .map(({ code, ddsCode, diCode, status }) => `${code || ddsCode} (CT ${diCode}, ${statusOf(status)})`)
    .join(', ')

/**
 * `all` has to be the full list of statements even when `rows` is a selection, because the
 * statements that replace a row are looked for there.
 */
export const listOfStatements = (rows: readonly StatementRow[], all: readonly StatementRow[], go: Go) =>
  rows.length
    ? list(
        rows,
        [
          { label: 'Mã DDS', show: ({ code, ddsCode }) => html`<b>${code || ddsCode}</b>` },
          { label: 'Hợp đồng', show: ({ orderCode }) => orderCode },
          {
            label: 'Chỉ thị',
            show: ({ diCode }) => diCode || html`<span class="text-secondary">cả hợp đồng</span>`,
          },
          { label: 'Trạng thái', show: ({ status }) => statusOf(status) },
          {
            label: 'Mã tham chiếu EU',
            show: ({ euReferenceNumber }) => euReferenceNumber || html`<span class="text-danger">chưa có</span>`,
          },
          { label: 'Ngày lập', show: ({ createdAt }) => showDay(createdAt as StoredDate) },
          {
            label: 'Ghi chú',
            // A replaced statement names its successors and is not compared with the goods any
            // more. This agrees with the dashboard, which looks for mismatches only among
            // statements that nothing replaces.
            show(one) {
              const others = newer(one, all)
              if (others) return html`<span class="text-info-emphasis">Đã có bản mới: ${others}</span>`
              const wrong = changesSinceFiled(one as Statement)
              return wrong.length ? html`<span class="text-danger">Hàng nay khác: ${wrong.join('; ')}</span>` : blank
            },
            long: true,
          },
        ],
        ({ id }) => go(8, 'EudrDDS', id),
      )
    : html`<p>Không có tờ khai nào.</p>`
