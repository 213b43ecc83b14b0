// Lots that wait for results nobody will produce: their samples still ask for the number from before the quantity table was
// lowered. People take over the table's number; results stay as they are.
import { forgetPlan } from '#chatluong/sampling/sampling-plan'
import { html, nothing } from 'lit-html'
import { ask, openDialog } from '#components/dialog'
import { empty, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SAMPLES } from '#records/laboratory'
import type { SvrQuantity, SvrSample } from '#records/laboratory-samples'
import { actor, logWith } from '#chatluong/trash/action-log'
import { hasResults, resultsOf } from '#chatluong/verdicts/core/evaluate'
import { flagOf, INDICATOR_LABELS, quantityOf, svrIndicators } from '#chatluong/terms/core/indicators'
import { lotKey, productionYear } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { factoryFullName } from '#chatluong/frame/organisation'
import { samples } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { getCurrentQtyForCombo, getQtyRuleForLot } from '#chatluong/sampling/sampling-quantities'
import { mayEditSampleQuantity, whyNoSampleQuantity } from '#chatluong/sampling/sampling-rights'
import { testedLots } from './tested-lots'
import { lotStatus, isRequired, type LotStatus, requiredResults } from './verdict'
import { updateSVRStats } from './verdict-year'
import { thisMoment, today } from '#utils/dates'
import { arrayUnion, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { isEqual } from '#utils/together/merge'

/**
 * One required indicator of a lot, with counts of results: `have` is what was measured, `required`
 * what the sample asks for, `table` what the quantity table would ask for today.
 */
interface Item {
  flag: ReturnType<typeof flagOf>
  label: string
  have: number
  required: number
  /** What the quantity table says today; 0: nothing. */
  table: number
  short: boolean
  /** A rule of the table covers the lot itself. */
  ruled: boolean
  /**
   * The number to take over, or null when there is nothing to lower: the results suffice, the
   * table says nothing, or its number is no smaller than the required one.
   */
  newQty: number | null
}
/**
 * `sample` is the object from the shared sample list, not a copy, so a new quantity written to it
 * is seen wherever that list is used.
 */
export interface StuckLot {
  sample: SvrSample
  items: Item[]
  /** What the lot will be with the new quantities. */
  after?: LotStatus
}

/**
 * Turns the items into fields of the sample, leaving out those without a new number: `chkCB` with
 * a `newQty` of 3 gives `{ qtyCB: 3 }`.
 */
const changesOf = ({ items }: StuckLot) =>
  Object.fromEntries(
    items.flatMap(({ flag, newQty }) => (newQty === null ? [] : [[quantityOf(flag), newQty]])),
  ) as Partial<Record<SvrQuantity, number>>

/** The lot with other quantities, for a moment. */
function statusWith(sample: SvrSample, quantities: Partial<Record<SvrQuantity, number>>) {
  // A shallow copy is enough, because only the top level quantity fields are replaced and put
  // back.
  const before = { ...sample }
  // The shared sample itself is changed because `testedLots` is given only a key and finds the
  // sample on its own. There must be no `await` before the `finally`, or other code could see the
  // trial numbers.
  Object.assign(sample, quantities)
  try {
    const lot = testedLots(new Set([lotKey(sample)])).get(lotKey(sample))
    return lot && lotStatus(lot)
  } finally {
    // A field that was absent before is deleted, not set to undefined, so the sample ends with the
    // same keys it had. This runs even if the judging throws.
    for (const field of Object.keys(quantities) as SvrQuantity[])
      if (field in before) sample[field] = before[field]
      else delete sample[field]
  }
}

/**
 * The year decides first, then the number compared as a number, so 9 comes before 10.
 */
const byNumber = ({ sample: one }: StuckLot, { sample: other }: StuckLot) =>
  productionYear(one).localeCompare(productionYear(other)) ||
  productionNumber(one.batchPKN) - productionNumber(other.batchPKN)

/** `fixable` lots have all the results that the table asks for today. */
export function findStuckLots() {
  const found = { fixable: [] as StuckLot[], others: [] as StuckLot[] }
  // Samples without a type count as SVR. The dates are texts beginning with the year, so comparing
  // them as text keeps today and earlier days and leaves out what is prepared later.
  const prepared = samples.filter(
    ({ deletedAt, archived, type = 'SVR', prepDate, batchPKN }) =>
      !deletedAt && !archived && type === 'SVR' && !!prepDate && prepDate <= today() && !!batchPKN,
  )
  // All the lots are gathered in one call; asking for them one by one inside the loop would go
  // through the sheets again for each.
  const tested = testedLots(new Set(prepared.map(lotKey)))
  for (const sample of prepared) {
    const lot = tested.get(lotKey(sample))
    // A lot with no results at all has not been started, and one with a final status waits for
    // nothing, so neither is stuck.
    if (!lot || !hasResults(lot) || lotStatus(lot) !== 'pending') continue
    const { factory, grade, materialSource, sampleDate, batchNM } = sample
    const items = svrIndicators
      .filter((indicator) => isRequired(sample, indicator))
      .map((indicator): Item => {
        const flag = flagOf(indicator)
        const [have, required] = [resultsOf(lot, indicator).length, requiredResults(sample, indicator)]
        const table = getCurrentQtyForCombo(factory, grade, materialSource, flag)
        const short = have < required
        // Example: 5 required, 3 measured and 3 in the table make the item short with a `newQty`
        // of 3. With 5 or 0 in the table it is still short, but `newQty` is null.
        return {
          flag,
          label: INDICATOR_LABELS[flag],
          have,
          required,
          table,
          short,
          ruled: !!getQtyRuleForLot(factory, grade, materialSource, flag, sampleDate, batchNM),
          newQty: short && table > 0 && table < required ? table : null,
        }
      })
    const short = items.filter((item) => item.short)
    // A lot can be pending although it has enough results everywhere; other quantities would not
    // help it, so it is left out of both lists.
    if (!short.length) continue
    const stuck: StuckLot = { sample, items }
    // Each short indicator has to pass, so a single one that fails sends the whole lot to
    // `others`. With 2 results and a new number of 3 the lot still needs measuring. An indicator
    // whose rule covers the lot itself also keeps it out.
    const fixable = short.every(({ ruled, newQty, have }) => !ruled && newQty !== null && have >= newQty)
    // Only lots that can be released are judged on trial; the others keep `after` undefined.
    if (fixable) stuck.after = statusWith(sample, changesOf(stuck))
    found[fixable ? 'fixable' : 'others'].push(stuck)
  }
  found.fixable.sort(byNumber)
  found.others.sort(byNumber)
  return found
}

// ---- applying

async function applyTo(stuck: StuckLot, reason: string) {
  const { sample } = stuck
  // The transaction needs a document on the server, which a sample not yet sent doesn't have.
  if (!sample.id || isUnsentId(sample.id)) throw new Error('phiếu chưa đồng bộ')
  const after = changesOf(stuck)
  // The quantities as this device knows them, for the fields about to change. A missing one
  // becomes null here and in `before`, so that absent equals absent in the comparison.
  const shown = Object.fromEntries(Object.keys(after).map((field) => [field, sample[field as SvrQuantity] ?? null]))
  const { id: uid, name: by } = actor()
  // Firestore may run this function again when the document changes meanwhile, so the checks stand
  // inside it and nothing outside is altered until it has committed.
  await runTransaction(db, async (transaction) => {
    const ref = doc(db, SAMPLES, sample.id)
    const stored = (await transaction.get(ref)).data() as SvrSample | undefined
    // Throwing leaves the transaction without writing anything; the caller counts the lot as
    // failed.
    if (!stored || stored.deletedAt) throw new Error('mẫu đã bị xóa')
    const before = Object.fromEntries(Object.keys(after).map((field) => [field, stored[field as SvrQuantity] ?? null]))
    // Only the fields to be changed are compared. If this device shows 5 and the server now says
    // 4, the lot is refused; somebody's edit of another field doesn't stand in the way.
    if (!isEqual(before, shown)) throw new Error('số mẫu vừa có người khác sửa')
    // The time is taken from the device because Firestore doesn't accept a server timestamp inside
    // `arrayUnion`.
    const entry = { at: thisMoment().toISOString(), by, uid: uid ?? '', reason, before, after, tool: 'ra-soat-lo-ket' }
    transaction.update(ref, { ...after, updatedAt: serverTimestamp(), qtyAdjustLog: arrayUnion(entry) })
    const metadata = { pkn: String(sample.batchPKN), before, after }
    // Logged through the same transaction, so the new quantity and its audit entry are stored
    // together or not at all.
    logWith(transaction, 'sample_qty_adjust', SAMPLES, sample.id, { reason, metadata })
  })
  // Comes after the commit, so a refused lot keeps its old numbers on the screen too.
  Object.assign(sample, after)
}

/** False: nothing was done, the window stays. */
export async function releaseStuckLots(chosen: readonly StuckLot[], typed: string) {
  const refused = (text: string) => {
    showToast(text, 'error')
    return false
  }
  const reason = typed.trim()
  if (!reason) return refused('Nhập lý do điều chỉnh')
  if (!chosen.length) return refused('Chưa chọn lô nào')
  // The right is asked for per indicator, and only where a number would change. One missing right
  // refuses the whole choice, not just the lot concerned.
  const denied = chosen.flatMap(({ sample, items }) =>
    items.flatMap(({ newQty, flag, label }) =>
      newQty === null || mayEditSampleQuantity(flag) ? [] : [`${sample.batchPKN} · ${label}`],
    ),
  )
  if (denied.length) {
    const named = `${denied.slice(0, 5).join(', ')}${denied.length > 5 ? '…' : ''}`
    return refused(`Không có quyền ban hành số mẫu: ${named} — ${whyNoSampleQuantity()}`)
  }
  const title = `Áp số mẫu theo bảng hiện hành cho ${chosen.length} lô?`
  const text = 'Kết quả đo KHÔNG thay đổi; có ghi lịch sử và nhật ký kiểm toán.'
  if (!(await ask({ title, text, yes: 'Áp số mẫu' }))) return false
  let done = 0
  // Each lot has its own transaction, one after the other, so a failure leaves those already done
  // in place. Of three lots with one failing, the message counts 2 done and 1 failed.
  for (const stuck of chosen)
    try {
      await applyTo(stuck, reason)
      done++
    } catch (error) {
      console.warn('[rà soát lô kẹt]', stuck.sample.batchPKN, (error as Error).message)
    }
  const failed = chosen.length - done
  showToast(`Đã áp số mẫu cho ${done} lô${failed ? ` · lỗi ${failed} lô` : ''}`, failed ? 'error' : 'success')
  // The plan and the year's figures rest on the quantities, so both are renewed before the screen
  // is drawn again.
  forgetPlan()
  updateSVRStats()
  redraw()
  return true
}

// ---- the window

const statusTexts: Record<LotStatus, string> = { pending: 'Chờ KN', A: 'Đạt (A)', B: 'Đạt (B)', RH: 'Rớt hạng' }

/**
 * Shows the arrow to a new number only if there is one: 3 measured of 5 with a new number of 3
 * reads as 3, 5 and then 3 in bold.
 */
const shortages = ({ items }: StuckLot) =>
  items
    .filter(({ short }) => short)
    .map(
      ({ label, have, required, newQty }) =>
        html`<div>${label}: có ${have}, cần ${required}${newQty === null ? '' : html` → <b>${newQty}</b>`}</div>`,
    )

const lotCells = ({ sample: { batchPKN, batchNM, materialSuffix, grade, factory } }: StuckLot) =>
  html`<td><b>${batchPKN}</b></td>
    <td>${batchNM}${materialSuffix}</td>
    <td>${grade}</td>
    <td>${factoryFullName(factory)}</td>`

const heads = html`<th>P.KN</th>
  <th>Lô NM</th>
  <th>Hạng</th>
  <th>Nhà máy</th>`

export async function openStuckLotReview() {
  // A fresh read is demanded because the search compares samples, results and the table; older
  // data could offer lots that have changed since.
  if (!(await planLoaded({ again: true })))
    return showToast('Chưa đọc được dữ liệu mới nhất. Kiểm tra mạng rồi thử lại.', 'error')
  // The two lists stay as found while the window is open. Ticks are kept by object, so they would
  // not match the lots of a second search.
  const { fixable, others } = findStuckLots()
  const ticked = new Set<StuckLot>()
  let reason = ''
  const tick = (lots: readonly StuckLot[], on: boolean) => {
    for (const lot of lots)
      if (on) ticked.add(lot)
      else ticked.delete(lot)
    redraw()
  }
  // Serves single rows and the heading alike: the heading's box is given the whole list and is
  // ticked only when each lot in it is.
  const box = (label: string, lots: readonly StuckLot[]) =>
    html`<input
      class="form-check-input"
      type="checkbox"
      aria-label=${label}
      .checked=${lots.every((lot) => ticked.has(lot))}
      @change=${({ target }: Event) => tick(lots, (target as HTMLInputElement).checked)}
    />`

  const releasable = () =>
    html`<p>Các lô này đã đủ kết quả theo bảng số mẫu hiện hành, nhưng phiếu mẫu còn ghi số cũ.</p>
      <div class="k-scroll border mb-3" style="max-height:40vh">
        <table class="table k-table">
          <thead>
            <tr>
              <th>${box('Chọn tất cả', fixable)}</th>
              ${heads}
              <th>Chỉ tiêu thiếu</th>
              <th>Sau khi áp</th>
            </tr>
          </thead>
          <tbody>
            ${fixable.map(
              (lot) =>
                html`<tr>
                  <td>${box(`Chọn lô ${lot.sample.batchPKN}`, [lot])}</td>
                  ${lotCells(lot)}
                  <td>${shortages(lot)}</td>
                  <td>${lot.after ? statusTexts[lot.after] : '—'}</td>
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
      <label class="form-label k-req" for="slrReason">Lý do điều chỉnh</label>
      <input
        class="form-control"
        id="slrReason"
        autocomplete="off"
        @input=${({ target }: Event) => (reason = (target as HTMLInputElement).value)}
      />`

  // Starts unfolded when there is nothing to release. The new numbers are blanked in copies of the
  // items, so no arrow suggests that these lots could be released.
  const waiting = () =>
    html`<details class="mt-3" ?open=${!fixable.length}>
      <summary>${others.length} lô khác cần thêm kết quả đo</summary>
      <div class="k-scroll border mt-2" style="max-height:40vh">
        <table class="table k-table">
          <thead>
            <tr>
              ${heads}
              <th>Chỉ tiêu thiếu</th>
            </tr>
          </thead>
          <tbody>
            ${others.map(
              (lot) =>
                html`<tr>
                  ${lotCells(lot)}
                  <td>${shortages({ ...lot, items: lot.items.map((item) => ({ ...item, newQty: null })) })}</td>
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
    </details>`

  openDialog({
    title: '🔓 Rà soát lô kẹt',
    size: 'xl',
    // Given as a function so that each redraw builds it from the current ticks. The save button is
    // added only if something can be released; otherwise the spread adds nothing.
    body: () =>
      html`${fixable.length ? releasable() : empty('Không có lô nào chờ vì số mẫu cũ.', nothing, '✅')}
      ${others.length ? waiting() : nothing}`,
    ...(fixable.length && {
      save: {
        label: 'Áp số mẫu',
        busy: 'Đang áp…',
        // Returning false keeps the window with its ticks and reason. After a release the review
        // is opened anew from a timer, once this function has returned, and searches again with
        // fresh data.
        run: async () => {
          if (
            !(await releaseStuckLots(
              fixable.filter((lot) => ticked.has(lot)),
              reason,
            ))
          )
            return false
          // What is left, by a fresh look.
          setTimeout(() => void openStuckLotReview())
        },
      },
    }),
  })
}

publish({ openStuckLotReview })
