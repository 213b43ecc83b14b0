// The list of the traceability change log: who changed what, newest first.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { empty, redraw, typed } from '#components/screens'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { type AuditEntry, labelOf, matchesAudit } from '#eudr/audit-entry'
import { AUDIT_LOG } from '#records/traceability'
import { dayOf, showDayTime } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { reasonOf } from '#utils/reason'

/**
 * The filters work on the loaded entries alone, so an entry beyond these 500 cannot be found by
 * searching.
 */
const MAX_READ = 500

type Entry = AuditEntry & { id: string }
/**
 * Replaced as a whole by each successful load; after a failed one the earlier entries stay here,
 * though the message is drawn in place of the table.
 */
let entries: Entry[] = []
/** The kinds found by the first load. */
let kinds: { value: string; label: string }[] = []
/**
 * While it is not empty, `view` shows it instead of the table and leaves out the count.
 */
let message = ''

const ACTIONS: Record<string, { label: string; look: string }> = {
  create: { label: 'Thêm', look: 'text-success' },
  update: { label: 'Sửa', look: 'text-info' },
  delete: { label: 'Xóa', look: 'text-danger' },
}

const newestBy = (orderBy: string) => FirestoreService.getDocs(AUDIT_LOG, { orderBy, limit: MAX_READ })

/**
 * Draws twice: at once with the loading message, then with the entries or the error. It serves the
 * first load as well as the reload and retry buttons.
 */
export async function open() {
  message = 'Đang tải nhật ký…'
  redraw()
  try {
    // If reading by `ts` fails for whatever reason, `at` is tried; only when that fails too does
    // the error reach the message.
    entries = (await newestBy('ts').catch(() => newestBy('at'))) as unknown as Entry[]
    message = ''
    // One option for each collection, however many entries it has; where their names differ, the
    // entry that comes last in the list gives the label.
    const found = new Map(entries.map((entry) => [entry.collection, entry.entity || entry.collection]))
    // Filled once, so a reload does not change the options under a choice already made. While no
    // entry has been found it stays empty and the next load tries again.
    if (!kinds.length) kinds = [...found].map(([value, label]) => ({ value, label }))
  } catch (error) {
    // `view` recognises an error by the leading 'Lỗi' and offers the retry button only then, so
    // the two texts must be changed together.
    message = `Lỗi tải: ${reasonOf(error)}`
  }
  redraw()
}

/**
 * The ids are those of the inputs in `view`. The filters are read afresh at each drawing, which is
 * why every input only has to call `redraw`.
 */
function chosen() {
  const filter = {
    action: typed('eudrAuditAction'),
    collection: typed('eudrAuditEntity'),
    from: typed('eudrAuditFrom'),
    to: typed('eudrAuditTo'),
    search: typed('eudrAuditSearch'),
  }
  return entries.filter((entry) => matchesAudit(entry, filter, dayOf))
}

/**
 * Takes any value, so callers can pass a condition such as `byPartner && partnerId`; false and ''
 * draw nothing.
 */
const below = (text: unknown) => (text ? html`<div class="text-secondary">${text}</div>` : nothing)

function details({ changes, summary }: Entry) {
  // An update in which nothing differed has an empty list here and no summary, so it ends as '—'
  // below.
  if (changes?.length)
    return changes.map(
      ({ label, from, to }) =>
        html`<div><strong>${label}</strong>: <span class="text-secondary">${from}</span> → ${to}</div>`,
    )
  // Summaries are stored by field name, and the label is added here: { code: '12' } reads 'Mã:
  // 12'.
  const fields = Object.entries(summary ?? {}).map(([field, value]) => `${labelOf(field)}: ${value}`)
  return fields.join(' · ') || '—'
}

const columns: PlainColumn<Entry>[] = [
  { label: 'Thời gian', phone: 'bare', show: ({ ts, at }) => showDayTime(ts || at) },
  {
    label: 'Người thực hiện',
    phone: 'bare',
    // Shows the name, or else the email, the id or a question mark. The email goes on the second
    // line only when there is a name, so that it does not appear twice.
    show: ({ userName, userEmail, userId, byPartner, partnerId }) =>
      html`${userName || userEmail || userId || '?'} ${below(userName && userEmail)}
      ${byPartner ? html`<div><span class="k-st warn">🤝 ĐỐI TÁC</span></div>` : nothing}
      ${below(byPartner && partnerId)}`,
  },
  {
    label: 'Thao tác',
    phone: 'first',
    // An action that `ACTIONS` does not know is shown as stored, in the muted colour.
    show: ({ action }) =>
      html`<strong class=${ACTIONS[action]?.look ?? 'text-secondary'}>${ACTIONS[action]?.label ?? action}</strong>`,
  },
  {
    label: 'Loại hồ sơ',
    phone: 'bare',
    show: ({ entity, collection, factory }) => html`${entity || collection} ${below(factory)}`,
  },
  {
    label: 'Mã',
    phone: 'name',
    show: ({ code, docId }) => html`<strong>${code || '—'}</strong> ${below(docId)}`,
  },
  { label: 'Chi tiết', long: true, phone: 'bare', show: details },
]
/**
 * Made once outside `view`, so that every drawing hands the same one to the table.
 */
const more = unroll()

export const view = () => {
  // Filtered once for both uses: the rows of the table and the count, which reads for example '12
  // / 500 dòng'.
  const found = chosen()
  return html`<div class="k-bar mb-2" role="search">
      <label
        ><span class="form-label">Tìm</span
        ><input
          id="eudrAuditSearch"
          class="form-control"
          type="search"
          placeholder="Tên, mã, nhà máy, đối tác…"
          @input=${redraw}
      /></label>
      <label
        ><span class="form-label">Thao tác</span
        ><select id="eudrAuditAction" class="form-select" @change=${redraw}>
          ${choices(
            Object.entries(ACTIONS).map(([value, { label }]) => ({ value, label })),
            undefined,
            'Tất cả',
          )}
        </select></label
      >
      <label
        ><span class="form-label">Loại hồ sơ</span
        ><select id="eudrAuditEntity" class="form-select" @change=${redraw}>
          ${choices(kinds, undefined, 'Tất cả')}
        </select></label
      >
      <label><span class="form-label">Từ ngày</span>${dateField({ id: 'eudrAuditFrom', change: redraw })}</label>
      <label><span class="form-label">Đến ngày</span>${dateField({ id: 'eudrAuditTo', change: redraw })}</label>
      <span class="k-push d-flex gap-2 align-items-center">
        <span id="eudrAuditCount" role="status">${message ? nothing : `${found.length} / ${entries.length} dòng`}</span>
        <button type="button" class="btn btn-outline-secondary" @click=${open}>↻ Tải lại</button>
      </span>
    </div>
    <div class="card">
      ${message ? empty(message, message.startsWith('Lỗi') ? html`<button type="button" class="btn btn-link" data-again @click=${open}>↻ Thử lại</button>` : nothing) : table({ columns, rows: found, more, none: 'Không có dòng nào khớp', bodyId: 'eudrAuditBody' })}
    </div>`
}
