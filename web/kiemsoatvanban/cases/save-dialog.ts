// Files the analysis on screen: as a new case, or as the next round of one.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { page } from '#kiemsoatvanban/page'
import type { AssessmentCase } from '#records/assessments'
import { showDay } from '#utils/dates'
import { caseNameOf, titleOf } from './core/round'
import { type CaseRow, readCases } from './read'
import { addRoundToCase, createNewCase } from './save'

/**
 * Set only while the dialog is open: its closed callback clears it, and closing again then does
 * nothing.
 */
let dialog: Dialog | undefined
/**
 * This state lives outside the template, because body is drawn anew from it at each redraw;
 * opening the dialog resets the option and the choice.
 */
let option: 'new' | 'existing' = 'new'
let cases: CaseRow[] = []
/** Stands in the list before a case is chosen. */
let firstChoice = 'Đang tải...'
/**
 * True only after a failed load; it brings up the button that loads again.
 */
let isUnread = false
let chosen = ''

const score = ({ latestScore }: Partial<AssessmentCase>) => `${latestScore ?? '--'}/100`
const signs: Record<string, string> = { approved: ' ✅', pending_approval: ' ⏳' }
/**
 * A case with score 85, two rounds and status approved ends in "(85/100, 2 lượt) ✅". Without a
 * score it reads "--/100", and a status missing from signs adds nothing.
 */
const optionText = (one: CaseRow) =>
  `${titleOf(one)} (${score(one)}, ${one.totalRounds ?? 0} lượt)${signs[one.status] ?? ''}`

export function openCaseSaveDialog() {
  option = 'new'
  chosen = ''
  dialog = openDialog({
    id: 'caseSaveDialog',
    title: '💾 Lưu kết quả vào hồ sơ',
    body,
    save: { label: 'Lưu vào hồ sơ', run: confirmSaveToCase },
    closed: () => (dialog = undefined),
  })
  // Not awaited, so a new case can be named while the list still loads. A failed read is caught
  // inside and shown in the list.
  void loadExistingCases()
}

/** A text may come back for its next round after a year. */
const MAX_OFFERED = 300

export const closeCaseSaveDialog = () => dialog?.close()

/**
 * Without an argument it flips the option; the radio buttons pass their own value, so repeating a
 * call with it changes nothing.
 */
export function toggleCaseOption(to: typeof option = option === 'new' ? 'existing' : 'new') {
  option = to
  redraw()
}

/**
 * Clears the list and redraws before reading, so a second try shows the loading text instead of
 * the former error.
 */
export async function loadExistingCases() {
  cases = []
  firstChoice = 'Đang tải...'
  isUnread = false
  redraw()
  try {
    cases = await readCases(MAX_OFFERED)
    firstChoice = cases.length ? '-- Chọn hồ sơ --' : 'Chưa có hồ sơ nào'
  } catch (error) {
    console.error(error)
    firstChoice = 'Lỗi tải danh sách'
    isUnread = true
  }
  redraw()
}

/**
 * The checked state is bound as a property, since the attribute would only set the default and no
 * longer move the mark once somebody has clicked.
 */
const choice = (value: typeof option, label: string) =>
  html`<label class="form-check ${option === value ? 'fw-bold text-primary' : ''}">
    <input
      class="form-check-input"
      type="radio"
      name="caseOption"
      value=${value}
      .checked=${option === value}
      @change=${() => toggleCaseOption(value)}
    />
    ${label}
  </label>`

/**
 * Both sections stay in the page and the unused one is merely hidden, so a typed name outlasts a
 * switch of option. The form text about a case appears only when the chosen id is in the loaded
 * list.
 */
function body() {
  const known = cases.find(({ id }) => id === chosen)
  return html`<div class="d-grid gap-3">
    <div class="d-flex flex-wrap gap-4">
      ${choice('new', 'Hồ sơ mới')} ${choice('existing', 'Thêm lượt vào hồ sơ đã có')}
    </div>
    <div ?hidden=${option !== 'new'}>
      <label class="form-label k-req" for="newCaseName">Tên hồ sơ</label>
      <input
        class="form-control"
        id="newCaseName"
        maxlength="200"
        .value=${unlessTyped(caseNameOf(page.analysedDocument.fileName))}
      />
    </div>
    <div ?hidden=${option !== 'existing'}>
      ${selectField(
        'existingCase',
        'Hồ sơ',
        choices(
          cases.map((one) => ({ value: one.id, label: optionText(one) })),
          chosen,
          firstChoice,
        ),
        (value) => (chosen = value),
        { required: true },
      )}
      ${
        known
          ? html`<div class="form-text">
              Điểm hiện tại: ${score(known)} • ${known.totalRounds ?? 0} lượt đánh giá • Cập nhật:
              ${showDay(known.updatedAt)}
            </div>`
          : nothing
      }
      ${
        isUnread
          ? html`<button type="button" class="btn btn-outline-secondary mt-2" data-again @click=${loadExistingCases}>
              ↻ Thử lại
            </button>`
          : nothing
      }
    </div>
  </div>`
}

/** False: the dialog stays. */
export async function confirmSaveToCase() {
  // Returning false along with the message is what keeps the dialog open.
  const refuse = (message: string) => {
    showToast(message, 'warning')
    return false
  }
  if (!me.id || !page.currentAnalysis) return refuse('Chưa có kết quả để lưu')
  const name = typed('newCaseName')
  // Each option checks only its own field: an empty name does not stop a round for an existing
  // case.
  if (option === 'new' && !name) return refuse('Vui lòng nhập tên hồ sơ')
  if (option === 'existing' && !chosen) return refuse('Vui lòng chọn hồ sơ')
  try {
    // The write is awaited before the dialog closes. If it fails, the catch below reports the
    // reason and the entries remain for another try.
    await (option === 'new' ? createNewCase(name) : addRoundToCase(chosen))
    closeCaseSaveDialog()
    return true
  } catch (error) {
    console.error(error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    return false
  }
}
