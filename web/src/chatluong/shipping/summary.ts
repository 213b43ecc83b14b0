// The results behind a certificate, lot by lot.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import { emptyLot, type SvrLot } from '#src/chatluong/core/evaluate'
import { latexIndicators, latexLots } from '#src/chatluong/core/latex'
import { lotKey, numberOf } from '#src/chatluong/core/lot-identity'
import { analysisTable, analyzeIndicators } from '#src/chatluong/grading/recommendation'
import { lots } from '#src/chatluong/samples'
import { loadTestsSVR, sheetLists, testsLatex } from '#src/chatluong/sheets'
import { testedLots } from '#src/chatluong/tested-lots'
import { _getLotStatus } from '#src/chatluong/verdict'
import { db, doc, getDoc } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { orders } from './store'

/**
 * Looks an order up, gathers the results of its lots and shows them in a dialog. The order comes
 * from the local rows if they hold it, else from the database; undefined tells the caller there is
 * none. For SVR the lots are filled out with the order's grade, then judged when the dialog is
 * drawn. Latex skips that path and reads its figures straight from the Latex tests. On both paths
 * a list of tests that isn't fresh is loaded before it is read.
 */
export async function orderOf(id: string): Promise<ShippingOrder | undefined> {
  const known = orders.byId(id)
  if (known) return known
  const found = await getDoc(doc(db, SHIPPING_ORDERS, id))
  return found.exists() ? ({ ...found.data(), id } as ShippingOrder) : undefined
}

/** All results of the order's lots, in its order; a lot that nobody has tested is empty. Older orders hold bare numbers. */
export async function lotsOfOrder({ selectedLots, grade }: ShippingOrder): Promise<SvrLot[]> {
  if (!sheetLists.SVR.fresh) await loadTestsSVR()
  // An id with a slash already counts as a key. A bare number takes the key of the latest sample
  // found for it, or stays as it is.
  const keys = selectedLots.map((id) => {
    const sample = id.includes('/') ? undefined : lots().latest(id)
    return sample ? lotKey(sample) : id
  })
  const results = testedLots(new Set(keys), { every: true })
  // Going through keys and not the results keeps the order's sequence, and a lot listed twice
  // comes out twice.
  return keys.map((key) => {
    const lot = results.get(key) ?? emptyLot(numberOf(key), { key })
    // The order's grade fills in only where the lot has none, and on a copy, so the lot that was
    // looked up stays unchanged.
    return { ...lot, grade: lot.grade || grade }
  })
}

const looks = { A: 'k-st ok', B: 'k-st warn', RH: 'k-st bad', pending: 'k-st' } as const

export async function showCertLotSummary(orderId: string, kind: 'SVR' | 'Latex') {
  const order = await orderOf(orderId)
  if (!order) return showToast('Không tìm thấy chỉ thị', 'error')
  const title = `Kết quả các lô của CTGH ${order.orderNo}`
  if (kind === 'Latex') {
    if (!sheetLists.LATEX.fresh) await sheetLists.LATEX.load()
    const found = latexLots(testsLatex)
    // The cells follow this list but the headings follow latexIndicators, so both must name the
    // same indicators in the same order.
    const values = ['tsc', 'drc', 'nh3', 'vfa', 'koh', 'mst', 'viscosity'] as const
    openDialog({
      title,
      size: 'lg',
      body: () =>
        html`<div class="k-scroll">
          <table class="table k-table">
            <thead>
              <tr>
                <th>Lô</th>
                ${latexIndicators.map((key) => html`<th class="k-num">${key}</th>`)}
              </tr>
            </thead>
            <tbody>
              ${order.selectedLots.map(
                (id) =>
                  html`<tr>
                    <td><b>${id}</b></td>
                    ${values.map((key) => html`<td class="k-num">${showNumber(found.get(id)?.[key])}</td>`)}
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>`,
    })
    return
  }
  const all = await lotsOfOrder(order)
  openDialog({
    title,
    size: 'xl',
    body: () =>
      all.map((lot) => {
        // This lookup leaves out `every`; a lot it doesn't return is judged by the results
        // gathered above.
        const judged = testedLots(new Set([lot.key!])).get(lot.key!) ?? lot
        const status = _getLotStatus(judged)
        const text =
          status === 'pending' ? 'Chờ KN' : status === 'A' || status === 'B' ? `${lot.grade} (${status})` : 'Rớt hạng'
        return html`<section class="mb-4">
          <h3 class="h6">
            Lô ${lot.lot} ${lot.nm ? `(${lot.nm})` : ''} — ${lot.grade}
            <span class=${looks[status as keyof typeof looks] ?? 'k-st bad'}>${text}</span>
          </h3>
          ${analysisTable(analyzeIndicators(judged, lot.grade))}
        </section>`
      }),
  })
}
