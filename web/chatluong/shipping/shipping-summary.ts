// The results behind a certificate, lot by lot.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import type { SvrLot } from '#chatluong/verdicts/core/evaluate'
import { decidingValues, deliveredLatex, deliveredLots } from '#chatluong/shipping/core/certificate'
import { type LatexLot, latexLots } from '#chatluong/sheets/core/latex'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { latexTable } from '#chatluong/verdicts/latex-summary'
import { latexSampleList, labLots } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { sheetLists, testsLatex } from '#chatluong/sheets/sheets'
import { getActiveSpecs } from '#chatluong/verdicts/standards'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus, type LotStatus } from '#chatluong/verdicts/verdict'
import { db, doc, getDocFromServer } from '#utils/db'

/** What certificates and verdicts rest on, as the server has it now: a page may be open since the morning. */
export async function resultsLoaded(latex: boolean) {
  // For latex the samples are read again just when they are not `fresh`, side by side with the
  // sheets. For block rubber the two awaits stand inside the array, so the plan is read after the
  // sheets have come.
  const read = latex
    ? await Promise.all([latexSampleList.fresh || latexSampleList.load(), sheetLists.LATEX.load()])
    : [await sheetLists.SVR.load(), await planLoaded({ again: true })]
  // Looks for exactly false, so a loader that answers undefined does not count as failed. Throwing
  // here keeps callers from judging lots by results that were not read.
  if (read.includes(false)) throw new Error('Chưa đọc được kết quả kiểm nghiệm. Kiểm tra mạng rồi thử lại.')
}

/** As it is stored now: a colleague may have issued its certificate since this page read the list. */
export async function orderOf(id: string): Promise<ShippingOrder | undefined> {
  // Answers undefined for an order that is gone. The id is added after the data, so the one of the
  // document counts.
  const found = await getDocFromServer(doc(db, SHIPPING_ORDERS, id))
  return found.exists() ? ({ ...found.data(), id } as ShippingOrder) : undefined
}

/** All results of the order's lots, in its order; a lot that nobody has tested is empty. Older orders hold bare numbers. */
export async function lotsOfOrder({ selectedLots, grade, certDate }: ShippingOrder): Promise<SvrLot[]> {
  // Must be finished first: `labLots` and `testedLots` are asked below without any wait.
  await resultsLoaded(false)
  // '2026/1' has its year and is taken as it is. A bare '1' is looked up with the date of the
  // certificate and becomes the key of the sample found; if none is found it stays '1', so the lot
  // keeps its place in the list.
  const keys = selectedLots.map((id) => {
    const sample = id.includes('/') ? undefined : labLots().latest(id, certDate)
    return sample ? lotKey(sample) : id
  })
  return deliveredLots(keys, testedLots(new Set(keys), { every: true }), labLots().get, grade)
}

/**
 * Unlike block rubber, the numbers of the lots are passed on as the order holds them, with no
 * search for a year.
 */
export async function latexLotsOfOrder({ selectedLots, grade }: ShippingOrder): Promise<LatexLot[]> {
  await resultsLoaded(true)
  return deliveredLatex(selectedLots, latexLots(testsLatex), grade)
}

/**
 * A status that is not listed here gets 'k-st bad' in `verdict`.
 */
const looks: Partial<Record<LotStatus, string>> = { A: 'k-st ok', B: 'k-st warn', pending: 'k-st' }
function verdict(lot: SvrLot) {
  // Judges by `testedLots` asked without `every`, unlike the rows, which `lotsOfOrder` reads with
  // it. The lot of the row itself is used where that finds nothing.
  const status = lotStatus(testedLots(new Set([lot.key!])).get(lot.key!) ?? lot)
  const text =
    status === 'pending' ? 'Chờ KN' : status === 'A' || status === 'B' ? `${lot.grade} (${status})` : 'Rớt hạng'
  return html`<b class=${looks[status] ?? 'k-st bad'}>${text}</b>`
}

/**
 * The keys are the texts of `kept`: true and false are coloured, and undefined, a value without a
 * verdict, stays plain.
 */
const marks = { true: 'k-num param-ok text-success', false: 'k-num param-warning text-danger', undefined: 'k-num' }
/**
 * The empty headings stand over the limits that follow 'Tạp chất' and 'Tro'. The columns line up
 * just as long as `decidingValues` gives its values in this order, with a limit for those two
 * alone.
 */
const heads = ['Tạp chất', '', 'Tro', '', 'Bay hơi', 'Nitơ', 'P₀', 'PRI', 'Màu', 'Mooney']

/**
 * Without the empty headings the index matches that of the values: the second value is 'Tro' here,
 * but would meet '' in `heads`.
 */
const named = heads.filter(Boolean)

const svrTable = (all: readonly SvrLot[]) =>
  html`<div class="k-scroll">
    <table class="table k-table k-stack k-led">
      <thead>
        <tr>
          <th>Lô PKN</th>
          <th>Lô NM</th>
          <th>Hạng</th>
          ${heads.map((head) => html`<th class="k-num">${head}</th>`)}
          <th>Kết quả</th>
        </tr>
      </thead>
      <tbody>
        ${all.map(
          (lot) =>
            html`<tr>
              <td><b>${lot.lot}</b></td>
              <td data-label="Lô NM">${lot.nm}</td>
              <td>${lot.grade}</td>
              ${decidingValues(lot, getActiveSpecs(lot.grade)).map(
                ({ text, kept, limit }, at) =>
                  html`<td class="${marks[`${kept}`]} ${text ? '' : 'k-off'}" data-label=${named[at]}>${text}</td>
                    ${limit === undefined ? '' : html`<td class="small text-secondary k-off">${limit}</td>`}`,
              )}
              <td class="k-lead">${verdict(lot)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`

/** `certified`: the lots of its certificate, where the order may have got others since. */
export async function showCertLotSummary(orderId: string, kind: 'SVR' | 'Latex', certified?: string[]) {
  // Reads the order again, so its grade and date are the stored ones even if the register was read
  // long ago.
  const stored = await orderOf(orderId)
  if (!stored) return showToast('Không tìm thấy chỉ thị', 'error')
  // Falls back to the lots of the order just when `certified` is null or undefined; an empty list
  // is kept as it is.
  const order = { ...stored, selectedLots: certified ?? stored.selectedLots }
  // The table is finished before the dialog opens, so a failed reading throws without leaving an
  // empty dialog. `body` hands out the same table on a redraw.
  const table = kind === 'Latex' ? latexTable(await latexLotsOfOrder(order)) : svrTable(await lotsOfOrder(order))
  openDialog({ title: `Kết quả các lô của CTGH ${order.orderNo}`, size: 'xl', body: () => table })
}
