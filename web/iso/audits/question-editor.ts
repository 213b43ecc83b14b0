// The company's own questions for internal audits, by standard; plans that are already made keep theirs.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { ask, openDialog } from '#components/dialog'
import { isIsoAdmin } from '#iso/page'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { STANDARD_LABELS, STANDARDS } from '#iso/constants'
import { type Question, QUESTION_SETS } from '#records/iso-audits'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { allQuestions, mergedSets, questionsOf, type QuestionSets, tidied } from './core/question-sets'

/** From the server. Fails rather than taking unread questions for none: the built-in ones would stand in their place. */
export async function loadAuditChecklistConfig(): Promise<QuestionSets | undefined> {
  try {
    // A document that doesn't exist yet gives undefined without an error, which callers take as
    // "nothing stored". A failed read throws instead, so the two can't be confused.
    return ((await getDocFromServer(doc(db, QUESTION_SETS))).data() as { lists?: QuestionSets } | undefined)?.lists
  } catch (error) {
    console.error('auditChecklists load:', error)
    throw new Error(`Chưa đọc được bộ câu hỏi đánh giá: ${reasonOf(error)}`)
  }
}

/**
 * The key lets the drawn inputs follow their row when it moves or when one above it is deleted.
 * Position would shift, and texts can be empty or equal, so neither could serve.
 */
interface Row extends Question {
  key: number
}
/**
 * Here std is the selected standard, lists holds the rows being edited, and shown holds the stored
 * sets they started from. Saving compares against shown, so edits must not reach it.
 */
interface Editor {
  std: string
  lists: Record<string, Row[]>
  shown: QuestionSets
}
/**
 * Counts on for as long as the page lives, so rows made by a reset or a later opening never reuse
 * a key.
 */
let keys = 0
/**
 * Copies each question, so typing into a row leaves the one in shown as it was.
 */
const rowsOf = (questions: readonly Question[]): Row[] => questions.map((one) => ({ ...one, key: ++keys }))
const labelOf = (standard: string) => STANDARD_LABELS[standard] ?? standard

async function saveAuditChecklists(typed: QuestionSets, shown: QuestionSets) {
  const lists = tidied(typed)
  const bare = STANDARDS.filter((standard) => !lists[standard]?.length)
  // Stops before the transaction begins, so one standard without questions keeps all of them from
  // being written.
  if (bare.length) throw new Error(`Mỗi tiêu chuẩn cần ít nhất 1 câu hỏi: ${bare.map(labelOf).join(', ')}`)
  await runTransaction(db, async (transaction) => {
    const place = doc(db, QUESTION_SETS)
    // Read inside the transaction, so a change by someone else before the write makes Firestore
    // run this function again with the newer sets.
    const stored = allQuestions(((await transaction.get(place)).data() as { lists?: QuestionSets } | undefined)?.lists)
    const { sets, clashes } = mergedSets(shown, lists, stored)
    // The stored set becomes the new basis for comparison before the error ends the transaction
    // unwritten. The user's own rows stay in the editor, and the next save is measured against
    // what the other person stored.
    for (const standard of clashes) shown[standard] = stored[standard]!
    if (clashes.length)
      throw new Error(
        `Người khác vừa sửa bộ câu hỏi ${clashes.map(labelOf).join(', ')}. Lưu lần nữa để thay bằng bộ của bạn.`,
      )
    // Without a merge option this replaces the whole document, so a standard missing from sets
    // would be gone.
    transaction.set(place, { lists: sets, updatedAt: serverTimestamp(), updatedBy: me.id })
  })
}

export async function openAuditChecklistEditor() {
  if (!isIsoAdmin()) return showToast('Chỉ quản trị ISO sửa được bộ câu hỏi', 'error')
  let stored: QuestionSets | undefined
  try {
    // Loaded before the dialog opens: after a failed read there is a message and no editor.
    stored = await loadAuditChecklistConfig()
  } catch (error) {
    return showToast(reasonOf(error), 'error')
  }
  const shown = allQuestions(stored)
  const lists = Object.fromEntries(Object.entries(shown).map(([standard, rows]) => [standard, rowsOf(rows)]))
  const edit: Editor = { std: '9001', lists, shown }
  // A snapshot without keys. Adding a row and deleting it again, or retyping the same text,
  // therefore counts as unchanged.
  const start = JSON.stringify(plain(lists))
  openDialog({
    id: 'modalAuditChecklist',
    title: '📝 Bộ câu hỏi đánh giá nội bộ',
    size: 'lg',
    cancel: 'Huỷ',
    body: (dialog) => {
      dialog.changed = JSON.stringify(plain(edit.lists)) !== start
      return body(edit)
    },
    buttons: () =>
      button('↺ Dùng lại bộ mặc định', () => reset(edit), { look: 'btn btn-outline-secondary order-first me-auto' }),
    save: {
      label: '💾 Lưu bộ câu hỏi',
      run: async () => {
        // The same shown object goes into each attempt, so what a clash put there is still present
        // at the next click.
        await saveAuditChecklists(plain(edit.lists), shown)
        showToast('Đã lưu bộ câu hỏi đánh giá', 'success')
      },
    },
  })
}

const plain = (lists: Editor['lists']): QuestionSets =>
  Object.fromEntries(
    Object.entries(lists).map(([standard, rows]) => [
      standard,
      rows.map(({ clause, question }) => ({ clause, question })),
    ]),
  )

/**
 * Passing undefined asks for the questions as if none were stored. Only the selected standard in
 * the editor is replaced; the stored set stays until the user saves.
 */
async function reset(edit: Editor) {
  const title = `Thay bộ câu hỏi ${labelOf(edit.std)} đang sửa bằng bộ mặc định?`
  if (!(await ask({ title }))) return
  edit.lists[edit.std] = rowsOf(questionsOf(undefined, edit.std))
  redraw()
}

function body(edit: Editor) {
  // This is the array inside edit.lists, not a copy, so the splice and push calls below change the
  // edited set directly.
  const rows = edit.lists[edit.std]!
  const change = (work: () => void) => () => {
    work()
    redraw()
  }
  const input = (row: Row, name: 'clause' | 'question', label: string, hint: string) =>
    html`<input
      class="form-control form-control-sm"
      aria-label=${label}
      placeholder=${hint}
      .value=${live(row[name])}
      @input=${({ target }: Event) => {
        row[name] = (target as HTMLInputElement).value
        redraw()
      }}
    />`
  // Moving up replaces two neighbours with the same two swapped: in A, B, C with at = 2, B and C
  // give way to C and B. The neighbour is read before splice removes it. The first row has none,
  // so its button is disabled.
  const line = (row: Row, at: number) =>
    html`<div class="d-flex gap-1 align-items-start">
      <div style="flex:0 0 6rem">${input(row, 'clause', `Điều khoản câu ${at + 1}`, 'VD: 7.5.3')}</div>
      <div class="flex-fill">${input(row, 'question', `Câu hỏi ${at + 1}`, 'Nội dung câu hỏi')}</div>
      <button
        type="button"
        class="btn btn-sm btn-link"
        title="Lên"
        ?disabled=${!at}
        @click=${change(() => rows.splice(at - 1, 2, row, rows[at - 1]!))}
      >
        ↑</button
      ><button type="button" class="btn btn-sm btn-link" title="Xoá câu này" @click=${change(() => rows.splice(at, 1))}>
        ✕
      </button>
    </div>`
  return html`<div class="alert alert-info">
      <b>Lưu ý</b> Bộ câu hỏi được <b>chép vào kế hoạch lúc tạo</b>. Sửa ở đây chỉ áp dụng cho kế hoạch tạo sau này; các
      buổi đã lên lịch hoặc đã đánh giá giữ nguyên câu hỏi cũ.
    </div>
    <div class="d-flex flex-wrap gap-2 mb-3" role="group" aria-label="Tiêu chuẩn">
      ${STANDARDS.map(
        (standard) =>
          html`<button
            type="button"
            class=${standard === edit.std ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
            aria-pressed=${standard === edit.std}
            @click=${change(() => (edit.std = standard))}
          >
            ${labelOf(standard)} (${edit.lists[standard]!.length})
          </button>`,
      )}
    </div>
    <div class="d-flex gap-1 text-secondary mb-1" aria-hidden="true">
      <span style="flex:0 0 6rem">Điều khoản</span><span>Câu hỏi đánh giá</span>
    </div>
    <div class="d-grid gap-2">${repeat(rows, ({ key }) => key, line)}</div>
    <button
      type="button"
      class="btn btn-outline-secondary mt-3"
      @click=${change(() => rows.push(...rowsOf([{ clause: '', question: '' }])))}
    >
      + Thêm câu hỏi
    </button>`
}

publish({ openAuditChecklistEditor })
