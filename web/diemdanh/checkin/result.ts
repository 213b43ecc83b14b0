// The dialog that says how a check-in ended, with a button for the next one.
import { html } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'
import { here } from '#diemdanh/page'
import { findNearestLot } from '#diemdanh/place/lots'
import { publish } from '#utils/modules'
import { lotNameOf, nearLot, type Person } from './core/record'
import { clockText } from './watermark'

export type ResultKind = 'success' | 'warning' | 'error' | 'pending'

interface Shown {
  kind: ResultKind
  person?: Person
  message?: string
  /** Without a face; a record that waits is one by hand, unless it says otherwise. */
  byHand?: boolean
}

const nameOf = ({ name, employeeCode }: Person) => `${name} - ${employeeCode ?? ''}`

function wordsOf({ kind, person, message }: Shown): [icon: string, title: string, subtitle: string] {
  if (kind === 'success') return ['✅', 'Điểm danh thành công!', person ? nameOf(person) : '']
  if (kind === 'warning') return ['⚠️', message || 'Cảnh báo', 'Vui lòng thử lại']
  if (kind === 'error') return ['❌', 'Lỗi', message || 'Đã xảy ra lỗi']
  return person ? ['⏳', 'Chờ duyệt', nameOf(person)] : ['⏳', 'Đã lưu offline', message ?? '']
}

function placeText() {
  if (!here.position) return 'N/A'
  const { latitude, longitude } = here.position
  const lot = findNearestLot(latitude, longitude)
  if (!lot || !nearLot(lot)) return `${latitude.toFixed(4)}, ${longitude.toFixed(4)}`
  return lot.nongTruong ? `${lotNameOf(lot)} - ${lot.nongTruong}` : lotNameOf(lot)
}

const wayOf = ({ kind, byHand = kind === 'pending' }: Shown) =>
  byHand ? 'Thủ công' : kind === 'success' || kind === 'pending' ? 'Face ID' : '--'

let dialog: Dialog | undefined

const captureAgain = async () => (await import('./capture')).captureAndRecognize()

export function showResult(
  kind: ResultKind,
  person?: Person,
  message?: string,
  byHand?: boolean,
  next: () => unknown = captureAgain,
) {
  const shown = { kind, person, message, byHand }
  openResult({
    title: 'Kết quả điểm danh',
    words: wordsOf(shown),
    facts: { 'Thời gian': clockText(), 'Vị trí': placeText(), 'Phương thức': wayOf(shown) },
    next: ['Điểm danh tiếp', next],
  })
}

interface Result {
  title: string
  words: [icon: string, title: string, subtitle: string]
  facts: Record<string, unknown>
  next: [label: string, run: () => unknown]
}

/** Of any look at a face. */
export function openResult({ title, words: [icon, head, subtitle], facts, next: [label, run] }: Result) {
  dialog?.close()
  dialog = openDialog({
    id: 'resultModal',
    title,
    guard: false,
    body: () =>
      html`<div class="text-center" role="status">
          <div class="display-4" id="resultIcon" aria-hidden="true">${icon}</div>
          <p class="h4 k-lines" id="resultTitle">${head}</p>
          <p class="k-lines" id="resultSubtitle">${subtitle}</p>
        </div>
        <dl class="k-facts">
          ${Object.entries(facts).map(
            ([name, value]) =>
              html`<dt>${name}</dt>
                <dd>${value}</dd>`,
          )}
        </dl>`,
    buttons: ({ close }) =>
      html`<button
        type="button"
        class="btn btn-primary"
        @click=${() => {
          close()
          void run()
        }}
      >
        ${label}
      </button>`,
    closed: () => (dialog = undefined),
  })
}
const closeResultModal = () => dialog?.close()

publish({ showResult, closeResultModal })
