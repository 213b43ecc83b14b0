// The kinds of records whose next steps are followed. Each is registered by a file `steps-KIND.ts` beside its subject; it is loaded
// when the first badge, band or panel of its kind is asked for.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { FollowedRecord, StoredRecord } from '#records/next-steps'
import { type Evaluation, evaluateSteps, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { openPanel } from './next-steps-panel'

export interface Registration<Row extends FollowedRecord> {
  /** Code and revision of the procedure: "TT-QLCL-11/05". */
  thuTuc: string
  tenThuTuc?: string
  /** The collection of the records. */
  bang: string
  tieuDe?: (row: Row) => string
  /** A line or two above the steps. */
  phu?: (row: Row) => unknown
  buoc: (row: Row) => readonly Step<Row>[]
  /** The record's branch; '' while it is undecided. Without it the steps of all branches are shown. */
  nhanh?: (row: Row) => string | null | undefined
  /** What the branch will ask for, while it is undecided. */
  choNhanh?: string
  /** Records of which people want to hear; all that are not `deleted` when left out. */
  theoDoi?: (row: Row) => boolean
  /** What a step's `mo` names: opens the form in which the missing data are entered. */
  hanhDong?: Record<string, (row: Row) => unknown>
  nhanNut?: Record<string, string>
  /** After a tick: the register draws its list. */
  sauKhiDoi?: (row: Row) => unknown
}

const kinds = new Map<string, Registration<any>>()
const files = import.meta.glob(['../**/steps-*.ts', '!**/*.test.ts'])
const loading = new Map<string, Promise<unknown>>()
/** Whose file has come, or takes too long. */
const settled = new Set<string>()
/** A list does without its band and badges after so long, ms. */
const TIMEOUT_MS = 1500

function loadKind(kind: string) {
  const load = async () => {
    await new Promise((done) => setTimeout(done)) // behind the drawing that asks for it
    const path = Object.keys(files).find((one) => one.endsWith(`/steps-${kind}.ts`))
    const coming = files[path ?? '']?.().then(redraw, (error: unknown) => console.error(`[${path}]`, error))
    const late = setTimeout(() => settled.add(kind) && redraw(), TIMEOUT_MS)
    await coming
    clearTimeout(late)
    settled.add(kind)
  }
  const begun = loading.get(kind) ?? load()
  loading.set(kind, begun)
  return begun
}

/** Does the band above a list still come? The list waits for it, so as not to move under the finger. */
export function isComing(kind: string) {
  if (kinds.has(kind) || settled.has(kind)) return false
  void loadKind(kind)
  return true
}

export function registerSteps<Row extends FollowedRecord>(kind: string, registration: Registration<Row>) {
  kinds.set(kind, registration)
}

function registered(kind: string) {
  if (!kinds.has(kind)) void loadKind(kind)
  return kinds.get(kind)
}

/** The registers' own objects, by kind and id: a tick shows in their lists at once. */
const known = new Map<string, StoredRecord>()
const key = (kind: string, id: string) => `${kind}/${id}`
const remember = (kind: string, row: StoredRecord) => known.set(key(kind, row.id), row)
const isStored = (row: FollowedRecord | null | undefined): row is StoredRecord => !!row?.id

function isFollowed({ theoDoi }: Registration<any>, row: FollowedRecord) {
  try {
    return theoDoi ? theoDoi(row) : !(row as { deleted?: boolean }).deleted
  } catch (error) {
    console.warn('[next steps]', error)
    return true // its list says what is wrong
  }
}

function evaluate({ buoc, nhanh, choNhanh }: Registration<any>, row: FollowedRecord): Evaluation {
  const cho = {
    ten: choNhanh ?? 'Các bước tiếp theo tuỳ kết luận ở bước trước',
    ghi: 'Chờ kết luận ở bước trước.',
  }
  return evaluateSteps(() => buoc(row), { nhanh: nhanh && (() => nhanh(row)), cho }, row)
}

/** A row's badge. On a phone it has a line of its own. */
export function stepsBadge(kind: string, row: FollowedRecord | null | undefined): unknown {
  const registration = registered(kind)
  if (!registration || !isStored(row)) return nothing
  remember(kind, row)
  if (!isFollowed(registration, row)) return nothing
  const steps = evaluate(registration, row)
  return steps.total ? progressBadge(steps, 'Bước tiếp', () => openSteps(kind, row.id)) : nothing
}

export const progressBadge = ({ done, total, isComplete }: Evaluation, label: string, open: () => unknown) =>
  html`<button
    type="button"
    class="btn btn-sm rounded-pill d-block d-md-inline-block ${isComplete ? 'btn-outline-primary' : 'btn-outline-danger'}"
    @click=${(event: Event) => {
      event.stopPropagation()
      open()
    }}
  >
    ${isComplete ? `✅ Đủ ${total} bước` : `▶ ${label} ${done}/${total}`}
  </button>`

/** The band above a register's list: records with work left. */
export function unfinishedBand(kind: string, rows: readonly FollowedRecord[], label = 'hồ sơ'): unknown {
  const registration = registered(kind)
  if (!registration) return nothing
  const followed = rows.filter(isStored).filter((row) => isFollowed(registration, row))
  followed.forEach((row) => remember(kind, row))
  const open = followed
    .map((row) => ({ row, steps: evaluate(registration, row) }))
    .filter(({ steps }) => !steps.isComplete)
  if (!open.length) return nothing
  return warningBand(
    'warning',
    html`<strong>${open.length} ${label} chưa làm xong các bước theo ${registration.thuTuc}</strong>`,
    open.map(({ row, steps: { done, total } }) => [
      registration.tieuDe?.(row) || row.id,
      () => openSteps(kind, row.id),
      html` · <strong>${done}/${total}</strong> bước`,
    ]),
  )
}

const looks = { warning: 'alert alert-warning py-2 mb-2', danger: 'alert alert-danger py-2 mb-2' }

/** A warning with a list that folds out. */
export const warningBand = (
  look: keyof typeof looks,
  text: unknown,
  entries: readonly [label: unknown, open: () => unknown, more: unknown][] = [],
) =>
  html`<div class=${looks[look]}>
    ⚠ ${text}
    ${
      entries.length
        ? html`<details>
            <summary>Xem danh sách</summary>
            <ul class="k-scroll mb-0" style="max-height:16rem">
              ${entries.map(
                ([label, open, more]) =>
                  html`<li>
                    ${button(label, open, { look: 'btn btn-link p-0 align-baseline text-start text-wrap' })}${more}
                  </li>`,
              )}
            </ul>
          </details>`
        : nothing
    }
  </div>`

/** Opens the panel, for registers right after they saved a new record. An id is enough for a record that has a badge. */
export async function openSteps(kind: string, given: FollowedRecord | string) {
  if (!kinds.has(kind)) await loadKind(kind)
  const registration = kinds.get(kind)
  if (!registration) return
  if (typeof given === 'object' && isStored(given)) remember(kind, given)
  const id = (typeof given === 'object' ? given.id : given) ?? ''
  const row = () => known.get(key(kind, id))!
  if (!row()) return showToast('Không tìm thấy bản ghi', 'error')
  const { thuTuc, tenThuTuc, bang, tieuDe, phu, hanhDong, nhanNut, sauKhiDoi } = registration
  openPanel({
    bang,
    row,
    title: () => tieuDe?.(row()) || 'hồ sơ',
    head: () => phu?.(row()),
    thuTuc,
    tenThuTuc,
    evaluate: () => evaluate(registration, row()),
    action(name) {
      const run = hanhDong?.[name]
      return run && { label: nhanNut?.[name] ?? '✏️ Mở để sửa', run: () => run(row()) }
    },
    example: 'số văn bản, người được thông báo, ngày thực hiện',
    changed: () => sauKhiDoi?.(row()),
  })
}
