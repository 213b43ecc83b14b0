// One cell of the quantity table: its versions, a new one with what it would change, and the withdrawal of the newest.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { capped } from '#components/tables/unroll'
import { QTY_RULE_FIELDS } from '#records/laboratory-fields'
import { QTY_RULES, type QtyRule } from '#records/laboratory-plan'
import type { SvrFlag } from '#records/laboratory-samples'
import { actor } from '#chatluong/trash/action-log'
import { INDICATOR_LABELS } from '#chatluong/terms/core/indicators'
import type { AffectedLot, Candidate } from '#chatluong/sampling/core/rule-impact'
import { sheetLists } from '#chatluong/sheets/sheets'
import { sourceOf } from '#chatluong/samples/sources'
import { collection, db, doc, setDoc, updateDoc } from '#utils/db'
import { showDay, thisMoment, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { whenSaved } from '#utils/documents/when-saved'
import { planLoaded } from './sampling-loaded'
import { autoUpdateReducedSampleQty } from './sampling-repair'
import { currentRule, ruleBook, ruleList, sampleQtyRules } from './sampling-quantities'
import { mayEditSampleQuantity, whyNoSampleQuantity } from './sampling-rights'
import { fromText, impactOf, scopeText, shortWarning } from './rule-table'

/**
 * Opens one cell in a dialog whose typed values live inside openQtyRuleEdit. A change redraws the
 * body, which reads the rule in force and the history again and, once the results are loaded,
 * counts the lots that the typed version would touch. Saving checks the fields, repeats that
 * count, asks, and adds a new record beside the older ones. Withdrawing marks a record and keeps
 * it. Both write to the database first and to ruleList second, so that the open dialog shows the
 * outcome.
 */
interface Context {
  factory: string
  grade: string
  source: string
  indicator: SvrFlag
}

const suffixOf = ({ source }: Context) => sourceOf(source)?.suffix ?? ''
/**
 * The name 'Unknown' is stored as '', and the history then leaves out the words for who issued the
 * version.
 */
const signed = () => {
  const { id, name } = actor()
  return { id, name: name === 'Unknown' ? '' : name }
}

// ---- the versions

const until = (next: QtyRule | undefined, context: Context) =>
  !next
    ? ' → đang áp dụng'
    : next.fromBatchNM > 0
      ? ` → đến lô ${next.fromBatchNM - 1}${suffixOf(context)}`
      : ` → đến ${showDay(next.fromDate)}`

function history(context: Context) {
  const { factory, grade, source, indicator } = context
  // The versions have to come oldest first: each is said to last until its successor begins, and
  // the last one counts as the newest. The position is therefore used before the list is reversed
  // for display. A successor from lot 121 makes the line before it end at lot 120.
  const versions = ruleBook().of(factory, grade, source, indicator)
  // Withdrawn versions are counted from the raw list. A rule may lack the field for its source
  // while the context holds '' for it; without the default such rules would be missed.
  const withdrawn = sampleQtyRules.filter(
    (rule) =>
      rule.archivedAt &&
      rule.factory === factory &&
      rule.grade === grade &&
      (rule.materialSource ?? '') === source &&
      rule.indicator === indicator,
  ).length
  // Both must be empty: when all versions are withdrawn, the count of them still has to show.
  if (!versions.length && !withdrawn) return html`<p class="text-secondary mb-0">Chưa có phiên bản nào.</p>`
  // The button stands at the last version alone, so versions are taken back from the newest down.
  return html`<ul class="list-group">
      ${versions
        .map(
          (rule, at) =>
            html`<li class="list-group-item d-flex align-items-start gap-2">
              <span class="flex-fill">
                <b>${rule.qty} mẫu</b> · ${fromText(rule)}${until(versions[at + 1], context)}<br />
                <small class="text-secondary"
                  >Ban hành
                  ${showDay(rule.fromDate)}${rule.createdByName && ` bởi ${rule.createdByName}`}${
                    rule.reason && ` — ${rule.reason}`
                  }</small
                >
              </span>
              ${
                at === versions.length - 1
                  ? busyButton('Thu hồi', () => archiveQtyRule(rule.id), {
                      look: 'btn btn-outline-danger btn-sm',
                      busy: 'Đang thu hồi…',
                    })
                  : nothing
              }
            </li>`,
        )
        .reverse()}
    </ul>
    ${
      withdrawn
        ? html`<p class="form-text mb-0">${withdrawn} phiên bản đã thu hồi (vẫn lưu để truy vết hồ sơ cũ).</p>`
        : nothing
    }`
}

/**
 * Known by its id alone, so the right is checked against the indicator of the rule itself. The
 * question comes before the write, and the write before the change in the list.
 */
export async function archiveQtyRule(id: string) {
  const rule = ruleList.byId(id)
  if (!rule) return
  if (!mayEditSampleQuantity(rule.indicator)) return showToast(whyNoSampleQuantity(rule.indicator), 'error')
  const text = 'Phiên bản liền trước sẽ có hiệu lực trở lại.\nBản ghi vẫn được lưu để truy vết.'
  if (!(await ask({ title: 'Thu hồi phiên bản này?', text, yes: 'Thu hồi', no: 'Giữ lại', danger: true }))) return
  const { id: archivedBy, name: archivedByName } = signed()
  // archivedAt is the mark that counts: code that wants live rules leaves out records that have
  // it. The other two tell who did it.
  const marks = { archivedAt: thisMoment().toISOString(), archivedBy, archivedByName }
  try {
    await updateDoc(doc(db, QTY_RULES, id), marks)
  } catch (error) {
    // The list is not touched yet, so after a failed write the table still shows the version as
    // before.
    return showToast(`Lỗi thu hồi: ${(error as Error).message}`, 'error')
  }
  ruleList.put(id, marks)
  showToast('Đã thu hồi phiên bản', 'info')
  // Devices may have noted its quantity on samples meanwhile: these would wait for results that nobody makes.
  const { factory, grade, materialSource } = rule
  // Not awaited: the withdrawal is already done, and a failure here is logged without making the
  // withdrawal look failed.
  autoUpdateReducedSampleQty(factory, grade, materialSource).catch((error: unknown) =>
    console.warn('[số mẫu]', (error as Error).message),
  )
}

// ---- what a new one would change

const MAX_SHOWN = 40
/**
 * The colours are found by the lot object itself, so toShort and toOk must hold the same objects
 * as affected; a copy would lose its colour. Taking look first leaves a function of one lot, as
 * capped needs it.
 */
const line = (look: ReadonlyMap<AffectedLot, string>) => (lot: AffectedLot) =>
  html`<tr>
    <td><b>${lot.pkn}</b></td>
    <td>${lot.lotNM}</td>
    <td>${showDay(lot.date)}</td>
    <td>${lot.oldQty} → <b>${lot.newQty}</b></td>
    <td class=${look.get(lot) ?? ''}>đã nhập ${lot.filled}</td>
  </tr>`

function preview(candidate: Candidate) {
  const { affected, toShort, toOk } = impactOf(candidate)
  if (!affected.length)
    return html`<p class="text-success mb-0">
      ✔ Không lô nào đã tạo bị đổi số mẫu. Phiên bản này chỉ ảnh hưởng lô tạo về sau.
    </p>`
  const look = new Map([
    ...toShort.map((lot) => [lot, 'text-danger'] as const),
    ...toOk.map((lot) => [lot, 'text-success'] as const),
  ])
  // The sentences count the whole lists, and only the table is cut after MAX_SHOWN rows: of 55
  // lots, 15 are left for its closing line.
  return html`<p class="mb-1"><b>${affected.length} lô đã tạo nằm trong hiệu lực</b></p>
    ${
      toShort.length
        ? html`<p class="text-danger mb-1">
            ⚠️ ${toShort.length} lô đang ĐỦ mẫu sẽ thành THIẾU mẫu ở chỉ tiêu này → chuyển "Chờ KN" cho tới khi nhập bù.
          </p>`
        : nothing
    }
    ${
      toOk.length
        ? html`<p class="text-success mb-1">✔ ${toOk.length} lô đang thiếu mẫu sẽ thành đủ ở chỉ tiêu này.</p>`
        : nothing
    }
    <div class="k-scroll" style="max-height:16rem">
      <table class="table table-sm k-table">
        <thead>
          <tr>
            <th>P.KN</th>
            <th>Lô NM</th>
            <th>NSX</th>
            <th>Số mẫu</th>
            <th>Thực tế</th>
          </tr>
        </thead>
        <tbody>
          ${capped(affected, MAX_SHOWN, 5, line(look), (rest) => `... và ${rest} lô nữa`)}
        </tbody>
      </table>
    </div>`
}

// ---- the dialog

export function openQtyRuleEdit(factory: string, grade: string, source: string, indicator: SvrFlag) {
  // Asked here as well as in the cell of the table, because this function can be called without
  // the cell.
  if (!mayEditSampleQuantity(indicator)) return showToast(whyNoSampleQuantity(indicator), 'error')
  const context: Context = { factory, grade, source, indicator }
  // A function, because the rule in force can change while the dialog is open: after issuing or
  // withdrawing, the next redraw reads the new one.
  const now = () => currentRule(factory, grade, source, indicator)
  // The quantity starts at the one in force, or empty without a rule. An empty lot number means
  // that the day decides.
  const typed = { qty: String(now()?.qty ?? ''), batch: '', date: today(), reason: '' }
  /** Something was typed since the last version was issued. */
  let asked = false
  /** What could be read is there. */
  let loaded = sheetLists.SVR.fresh

  // Digits with spaces around them and nothing else: " 12 " gives 12, while "", "1.5" and "-3"
  // give undefined. 0 is a valid answer, so callers compare with undefined.
  const whole = (text: string) => (/^\s*\d+\s*$/.test(text) ? Number(text) : undefined)
  // A fromBatchNM of 0 stands for a version that applies by day.
  const candidate = (qty: number): Candidate => {
    return { ...context, qty, fromBatchNM: whole(typed.batch) ?? 0, fromDate: typed.date }
  }
  // Names the first thing that is missing, in the order quantity, day, results. While results are
  // still loading, the count of entered samples would be incomplete, so a waiting line stands in
  // for the preview.
  const impact = () => {
    const qty = whole(typed.qty)
    if (!asked) return nothing
    if (qty === undefined) return html`<p class="text-danger mb-0">Nhập số mẫu trước.</p>`
    if (!typed.date) return html`<p class="text-danger mb-0">Nhập ngày áp dụng trước.</p>`
    if (!loaded) return html`<p class="text-secondary mb-0">⏳ Đang tải kết quả KN để đối chiếu...</p>`
    return preview(candidate(qty))
  }
  // The reason changes no lot, so typing it does not open the preview. Any other field does, and
  // the preview then stays until a version is issued.
  const set = (field: keyof typeof typed) => (value: string) => {
    typed[field] = value
    asked ||= field !== 'reason'
    redraw()
  }
  const input = (id: string, label: string, field: 'qty' | 'batch', hint = '') =>
    html`<div class="col-6 col-md-3">
      <label class=${field === 'qty' ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
      <input
        class="form-control text-end"
        id=${id}
        inputmode="numeric"
        autocomplete="off"
        placeholder=${hint}
        .value=${live(typed[field])}
        @input=${({ target }: Event) => set(field)((target as HTMLInputElement).value)}
      />
    </div>`

  // Field checks come first, then the count, the question and the write. Returning false keeps the
  // dialog open, after a refusal as well as after success.
  async function saveQtyRule(dialog: Dialog) {
    const qty = whole(typed.qty)
    const reason = typed.reason.trim()
    if (qty === undefined) throw new Error('Nhập số mẫu hợp lệ')
    // candidate would turn "12a" into 0, and the version would apply by day instead of from a lot.
    if (typed.batch.trim() && whole(typed.batch) === undefined) throw new Error('Số lô NM: chỉ nhập chữ số')
    if (!typed.date) throw new Error('Nhập ngày áp dụng')
    if (!reason) throw new Error('Nhập lý do ban hành (bắt buộc để truy vết hồ sơ)')
    // Leads from the field names of the record to the ids of the inputs in this dialog; other
    // fields give undefined.
    const idOf = (field: string) => ({ qty: 'qtyRuleQty', fromDate: 'qtyRuleFromDate' })[field]
    if (!(await passesDeclaration(dialog, QTY_RULE_FIELDS, { qty, fromDate: typed.date }, idOf))) return false
    await planLoaded() // without the results the warning below would be silent
    const version = candidate(qty)
    // Counted again and not taken from the preview, which is missing when nothing but the reason
    // was typed.
    const { affected, toShort } = impactOf(version)
    const from = version.fromBatchNM ? `lô ${version.fromBatchNM}${suffixOf(context)}` : `ngày ${showDay(typed.date)}`
    // shortWarning gives '' when no lot becomes short; trim then removes the blank lines left at
    // the end.
    const text = `${scopeText(factory, grade, source, indicator)}
Số mẫu: ${qty}
Áp dụng từ: ${from}
Số lô đã tạo bị ảnh hưởng: ${affected.length}

${await shortWarning(toShort)}`.trim()
    if (!(await ask({ title: 'Ban hành số mẫu mới?', text, yes: 'Ban hành' }))) return false
    const { id: createdBy, name: createdByName } = signed()
    // The count speaks of source, the stored rule of materialSource. The rest of the version goes
    // into the record as it is.
    const { source: materialSource, ...rest } = version
    const record = { ...rest, materialSource, reason, createdAt: thisMoment().toISOString(), createdBy, createdByName }
    // The id exists before the write, so the list can take the record under the same one.
    const ref = doc(collection(db, QTY_RULES))
    const saved = await whenSaved(setDoc.later(ref, record))
    // Done whatever saved says: a version that was kept offline appears in the list, too.
    ruleList.put(ref.id, record)
    // The next version needs a reason of its own; quantity, lot number and day stay as typed.
    typed.reason = ''
    // Closes the preview, which would otherwise go on counting for the version just issued.
    asked = false
    dialog.changed = false
    showToast(
      saved ? `Đã ban hành: ${qty} mẫu ${INDICATOR_LABELS[indicator]}` : 'Đã lưu offline!',
      saved ? 'success' : 'warning',
    )
    return false // stays open, with the new version in its history
  }

  // The dialog opens without waiting for this. The redraw then puts the preview in place of the
  // waiting line, if something has been typed.
  void planLoaded().then(() => {
    loaded = true
    redraw()
  })
  openDialog({
    id: 'qtyRuleEditModal',
    title: `Ban hành số mẫu — ${INDICATOR_LABELS[indicator]}`,
    size: 'lg',
    cancel: 'Đóng',
    body: () => {
      const rule = now()
      return html`<p class="mb-1">${scopeText(factory, grade, source, indicator)}</p>
        <p>
          Đang áp dụng:
          ${rule ? html`<b>${rule.qty} mẫu</b> (${fromText(rule)})` : html`<b class="text-danger">chưa có quy định</b>`}
        </p>
        <div class="row g-2">
          ${input('qtyRuleQty', 'Số mẫu mỗi lô', 'qty')}
          ${input('qtyRuleFromBatch', 'Từ số lô NM', 'batch', 'theo ngày')}
          <div class="col-12 col-md-6">
            <label class="form-label k-req" for="qtyRuleFromDate">Áp dụng từ ngày sản xuất</label>
            ${dateField({ id: 'qtyRuleFromDate', value: typed.date, change: set('date') })}
          </div>
          <div class="col-12">
            <label class="form-label k-req" for="qtyRuleReason">Lý do ban hành</label>
            <input
              class="form-control"
              id="qtyRuleReason"
              autocomplete="off"
              .value=${live(typed.reason)}
              @input=${({ target }: Event) => set('reason')((target as HTMLInputElement).value)}
            />
          </div>
        </div>
        <p class="form-text">Có số lô NM: áp dụng từ lô đó trong năm của ngày đã chọn. Để trống: áp dụng theo ngày.</p>
        <div id="qtyRuleImpact" class="my-2">${impact()}</div>
        <h3 class="h6 mt-3">Lịch sử phiên bản</h3>
        ${history(context)}`
    },
    save: { label: 'Ban hành', busy: 'Đang ban hành…', run: saveQtyRule },
  })
}

publish({ openQtyRuleEdit, archiveQtyRule })
