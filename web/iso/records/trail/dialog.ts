// What happened to a record, from its making on.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import { RECORD_STEP_COLOURS, RECORD_STEP_LABELS } from '#iso/constants'
import { getPersonName } from '#iso/names'
import { recordOf } from '#iso/page'
import { ISO_RECORD_STEPS, type IsoRecord, type IsoRecordStep } from '#records/iso-records'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { instantOf, showDay, showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'

type Step = Omit<IsoRecordStep, 'action'> & { action: string }

/** The making of a record has no entry of its own: the record tells. */
const making = (record: IsoRecord): Step => ({
  recordId: record.id,
  action: 'create',
  fromUid: record.createdBy || record.filledBy || '',
  comment: record.remarks,
  timestamp: record.createdAt,
})

export async function trailOf(record: IsoRecord): Promise<Step[]> {
  const { docs } = await getDocsFromServer(query(collection(db, ISO_RECORD_STEPS), where('recordId', '==', record.id)))
  const time = ({ timestamp }: Step) => instantOf(timestamp)?.getTime() ?? 0
  return [making(record), ...docs.map((one) => one.data() as Step)].sort((a, b) => time(a) - time(b))
}

const line = ({ action, fromUid, fromName, comment, timestamp }: Step) =>
  html`<li
    class="ps-3 pb-3 border-start border-3"
    style="border-color:${RECORD_STEP_COLOURS[action] ?? 'var(--k-ok)'} !important"
  >
    <b>${RECORD_STEP_LABELS[action] ?? action}</b>
    <div class="text-secondary">${getPersonName(fromUid) || fromName} · ${showDayTime(timestamp) || '—'}</div>
    ${comment ? html`<div class="border rounded p-2 mt-1 k-lines">${comment}</div>` : nothing}
  </li>`

export function openRecordAuditModal(id: string) {
  const record = recordOf(id)
  if (!record) return showToast('Không tìm thấy hồ sơ', 'error')
  const steps = reading('Lỗi tải nhật ký', () => trailOf(recordOf(id) ?? record))
  openDialog({
    id: 'modalRecordAudit',
    title: '🕒 Nhật ký hồ sơ',
    guard: false,
    body: () =>
      html`<p>
          <b>${record.recordCode}</b> — ${record.title}<br /><span class="text-secondary"
            >Tạo: ${getPersonName(record.filledBy || record.createdBy)} · ${showDay(record.createdAt)}</span
          >
        </p>
        ${steps.view(
          (found) =>
            html`<ol class="list-unstyled mb-0">
              ${found.map(line)}
            </ol>`,
        )}`,
  })
  void steps.load()
}

publish({ openRecordAuditModal })
