// The dialog of the corrections: the AI composes them, a person chooses, and the Word file is made.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { callAI } from '#kiemsoatvanban/ai'
import { page } from '#kiemsoatvanban/page'
import { luuBanSuaTuChinh } from '#kiemsoatvanban/revisions/save'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import type { Edit } from '#records/document-revisions'
import { apDungSua } from './core/apply'
import type { Verdict } from './core/edits'
import { chonDiemCanSua, type NumberedFinding } from './core/findings'
import { findingLabel, wordFileName, type FindingLookup } from './core/notes'
import { composeEdits } from './run'
import { type Correction, corrections } from './state'
import { download, makeWordFile, WORD_TYPE } from './word-file'

/**
 * The open dialog, or undefined; the run itself lives in `corrections`, so it outlasts this.
 */
let dialog: Dialog | undefined

/**
 * Shows the corrections for the open document, starting a run if there is none to show. The guards
 * go from the cheapest to the one that asks the user, so no question comes up when there is
 * nothing to correct.
 */
export async function openTuChinh() {
  const { currentAnalysis: analysis, extractedText: text } = page
  if (!me.writes) return
  if (!analysis?.items?.length) return showToast('Chưa có kết quả rà soát', 'warning')
  if (!text) return showToast('Không còn toàn văn gốc — hãy tải lại tệp và phân tích', 'warning')
  const findings = chonDiemCanSua(analysis.items)
  if (!findings.length) return showToast('Không có điểm vi phạm / cảnh báo / thiếu nào cần sửa', 'info')
  const { _tuChinh: known } = corrections
  // The same analysis and the same text mean that a finished or running correction is shown again,
  // with its choices. A failed run has neither edits nor a running clock, so it is started anew.
  if (known?.analysis === analysis && known.vanBan === text && (known.edits || known.dangChay)) return showDialog()
  if (isAnotherDocument(text) && !(await isWanted())) return
  // Goes before the run, so that the user sees its progress; `startCorrection` puts the new state
  // in place before its first pause.
  showDialog()
  await startCorrection(findings)
}

/** The results may be those of another document, or of an earlier state of this one. */
const isAnotherDocument = (text: string) => {
  // Text added behind the analysed part still counts as the same document: "Điều 1. Hạn" starts
  // with "Điều 1". Without an analysed text nothing can be compared, so the user is asked.
  const { text: analysed } = page.analysedDocument
  return !analysed || !text.startsWith(analysed) // a scan has no text
}

const isWanted = () =>
  showCustomConfirm({
    icon: '✍️',
    message: `Kết quả rà soát là của "${page.analysedDocument.fileName}", còn văn bản đang mở có nội dung khác.\nVẫn sửa văn bản đang mở theo kết quả này?`,
    confirmText: 'Sửa văn bản đang mở',
  })

function showDialog() {
  // One dialog at a time: an earlier one goes before its successor opens.
  dialog?.close()
  const mine = openDialog({
    id: 'tuChinhModal',
    title: '✍️ Tự chỉnh văn bản theo kết quả rà soát',
    size: 'xl',
    guard: false, // the choices stay for the next opening
    leaveOutside: true,
    cancel: '✕ Đóng',
    body: _tcVe,
    buttons: actions,
    closed: () => {
      // Should an older dialog report its closing late, the comparison keeps it from clearing the
      // newer one.
      if (dialog === mine) dialog = undefined
    },
  })
  dialog = mine
}

/** A running correction goes on. */
export const closeTuChinh = () => dialog?.close()

/**
 * Runs the AI over the findings and keeps progress, result or error in one state object. That
 * object is written to directly, so a run that has been replaced in `corrections` cannot spill
 * into its successor.
 */
export async function startCorrection(diem: NumberedFinding[]) {
  const tepGoc = page.currentFile
  // A snapshot: analysis, text and file are taken from the page now, because another document may
  // be opened while the AI is at work. `edits` stays null until the run succeeds, which is how the
  // dialog tells a failure from an empty result.
  const state: Correction = {
    analysis: page.currentAnalysis!,
    vanBan: page.extractedText,
    tepGoc,
    laDocx: /\.docx$/i.test(tepGoc?.name ?? ''),
    diem,
    edits: null,
    notDone: [],
    chon: [],
    dangChay: Date.now(),
    loiChay: '',
    soLo: 0,
    loXong: 0,
    ketQuaWord: null,
    dangXuat: false,
    dangLuu: false,
    daLuu: '',
    revId: '',
  }
  corrections._tuChinh = state
  redraw()
  // Redraws each second for the elapsed time, which changes even when no batch finishes.
  const clock = setInterval(redraw, 1000)
  try {
    const progress = (loXong: number, soLo: number) => Object.assign(state, { loXong, soLo })
    const { edits, notDone, chon } = await composeEdits(state.vanBan, diem, callAI, progress)
    // The edits must be in the state before `choose`, which applies them to the text.
    Object.assign(state, { edits, notDone })
    choose(state, chon)
  } catch (error) {
    console.error('[tu-chinh]', error)
    state.loiChay = reasonOf(error) || 'không rõ lý do'
  } finally {
    // Runs after success and failure alike; otherwise the clock would tick on and the state would
    // count as running, which blocks another attempt.
    clearInterval(clock)
    state.dangChay = 0
    redraw()
  }
}

/** Asks for all findings again. */
export async function soanLaiTuChinh() {
  const { _tuChinh: state } = corrections
  if (!state || state.dangChay) return
  // The known findings may be reused while analysis and text are unchanged. Otherwise the opening
  // is gone through again, with its checks and its question.
  if (state.analysis === page.currentAnalysis && state.vanBan === page.extractedText) await startCorrection(state.diem)
  else await openTuChinh()
}

/**
 * The one place that changes choices: it applies the edits again each time, so that count,
 * refusals and warnings match the ticks. Unticking one of two colliding edits thus frees the other
 * at once. Needs `edits` to be set.
 */
function choose(state: Correction, choices: boolean[]) {
  state.chon = choices
  state.applied = apDungSua(state.vanBan, state.edits!, choices)
  redraw()
}

export function chonSuaTuChinh(index: number, ticked: boolean) {
  const { _tuChinh: state } = corrections
  // An index without an edit is ignored, as is a click before the edits have come.
  if (state?.edits?.[index])
    choose(
      state,
      state.chon.map((was, at) => (at === index ? ticked : was)),
    )
}

export function chonTatCaTuChinh(ticked: boolean) {
  const { _tuChinh: state } = corrections
  if (state?.edits)
    choose(
      state,
      state.edits.map(() => ticked),
    )
}

/**
 * Makes the Word file from the current choices, offers it for download and then has the revision
 * stored. `danhDau` chooses between the marked and the clean version, in the content as in the
 * file name.
 */
export async function xuatWordTuChinh(danhDau: boolean) {
  const { _tuChinh: state } = corrections
  // A second click during an export does nothing.
  if (!state?.edits || state.dangXuat) return
  state.dangXuat = true
  redraw()
  try {
    showToast('Đang tạo file Word…', 'info')
    const { vanBan: text, edits, chon, tepGoc, laDocx } = state
    // The original's bytes go along for a .docx alone; for any other file, or none, the document
    // is made from the text.
    const original = laDocx && tepGoc ? new Uint8Array(await tepGoc.arrayBuffer()) : undefined
    const result = await makeWordFile({ text, edits, chon, danhDau, original, find: findingsOf(state) })
    // Kept even when no edit could be applied, so that the dialog can list the reasons the next
    // message points to.
    state.ketQuaWord = result
    if (!result.daAp.length)
      return showToast('Không có chỗ sửa nào áp được vào văn bản — xem lý do trong cửa sổ', 'warning')
    const name = wordFileName(tepGoc?.name ?? '', danhDau)
    download(result.u8, name, WORD_TYPE)
    const kept = result.tuGoc ? ' (giữ định dạng gốc)' : ''
    const left = result.loi.length ? ` — ${result.loi.length} chỗ không áp được, xem trong cửa sổ` : ''
    showToast(`Đã xuất ${name}${kept}${left}`, 'success')
    // Not awaited: the file has been handed over already, and the export buttons need not stay
    // locked while the revision is stored.
    void luuBanSuaTuChinh(true)
  } catch (error) {
    console.error('[word]', error)
    showToast(`Lỗi xuất Word: ${reasonOf(error)}`, 'error')
  } finally {
    // Also reached by the early return above, so the buttons come free in each case.
    state.dangXuat = false
    redraw()
  }
}

/**
 * Finding numbers count from 1 over all items of the analysis, so #3 is `items[2]`. A number
 * outside the list gives undefined, and its label is then the bare number.
 */
const findingsOf =
  ({ analysis }: Correction): FindingLookup =>
  (number) =>
    analysis.items[number - 1]

// ---- what the dialog shows

function _tcVe() {
  // Called at each redraw and reads the state afresh. The order of the checks matters: while a run
  // goes on `edits` is null too, and without the check for running it would look like a failure.
  const { _tuChinh: state } = corrections
  if (!state) return nothing
  if (state.dangChay) return running(state)
  if (!state.edits)
    return html`<div class="alert alert-danger k-bar align-items-center m-0" role="alert">
      <span class="flex-fill"><strong>✕ AI chưa soạn được chỗ sửa:</strong> ${state.loiChay}</span>
      <button type="button" class="btn btn-outline-danger" @click=${soanLaiTuChinh}>🔄 Soạn lại</button>
    </div>`
  const { edits, chon, notDone, ketQuaWord, applied } = state
  return html`<div class="d-grid gap-3">
    ${ketQuaWord ? lastExport(ketQuaWord.loi, ketQuaWord.canhBao) : nothing}
    <div class="k-bar align-items-center">
      <strong class="flex-fill"
        >${edits.length} chỗ sửa cho ${state.diem.length} điểm; áp được ${applied?.daAp.length ?? 0} chỗ đang
        chọn</strong
      >
      ${button('Chọn tất cả', () => chonTatCaTuChinh(true))} ${button('Bỏ chọn tất cả', () => chonTatCaTuChinh(false))}
      ${button('🔄 Soạn lại', soanLaiTuChinh)}
    </div>
    ${edits.map((edit, index) => card(state, edit, index, chon[index] !== false))}
    ${
      notDone.length
        ? html`<section>
            <h3 class="h6">Điểm chưa sửa được (${notDone.length})</h3>
            <ul class="m-0">
              ${notDone.map(
                ({ item, why }) =>
                  html`<li>${item ? `${findingLabel(item, findingsOf(state))}: ` : nothing}${why}</li>`,
              )}
            </ul>
          </section>`
        : nothing
    }
  </div>`
}

function running({ dangChay, loXong, soLo }: Correction) {
  // 125 seconds are shown as 2:05.
  const seconds = Math.floor((Date.now() - dangChay) / 1000)
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
  return html`<div class="k-state" role="status">
    <span class="spinner-border text-success" aria-hidden="true"></span>
    <strong>AI đang soạn chỗ sửa… ${soLo > 1 ? `${loXong}/${soLo} lô · ` : nothing}${time}</strong>
    <span>Có thể đóng cửa sổ này, việc soạn vẫn tiếp tục.</span>
  </div>`
}

/**
 * The problems of the last export, kept apart from those on the cards: the cards follow the
 * current ticks, this list what was exported.
 */
const lastExport = (problems: readonly Verdict[], warnings: readonly Verdict[]) =>
  problems.length || warnings.length
    ? html`<div class="alert alert-warning m-0" id="tuChinhXuat">
        <strong>Lần xuất Word gần nhất:</strong>
        <ul class="m-0">
          ${problems.map(({ sua, lyDo }) => html`<li>⛔ Chỗ ${sua + 1}: ${lyDo}</li>`)}
          ${warnings.map(({ sua, lyDo }) => html`<li>⚠ Chỗ ${sua + 1}: ${lyDo}</li>`)}
        </ul>
      </div>`
    : nothing

/**
 * A kind that is not listed is shown by its own name.
 */
const KINDS: Record<string, string> = { replace: 'Sửa', insert_after: 'Bổ sung', delete: 'Xoá' }

function card(state: Correction, { kind, items, find, replace, reason }: Edit, index: number, ticked: boolean) {
  // An unticked card shows no verdicts, whatever was found for it.
  const said = (verdicts: readonly Verdict[] = []) =>
    ticked ? verdicts.filter(({ sua }) => sua === index).map(({ lyDo }) => lyDo) : []
  const refused = said(state.applied?.loi)
  const warned = said(state.applied?.canhBao)
  // The gravest state sets the colour: an edit both refused and warned about is red.
  const edge = !ticked ? 'secondary' : refused.length ? 'danger' : warned.length ? 'warning' : 'success'
  const labels = items.map((number) => findingLabel(number, findingsOf(state))).join(', ')
  // An insertion goes behind the passage, so of a long one the last 160 characters are shown, next
  // to which the new text will stand.
  const behind = find.length > 160 ? `…${find.slice(-160)}` : find
  return html`<label
    class="card d-block p-2 border-${edge} ${ticked ? '' : 'opacity-50'}"
    style="border-left-width:.4rem"
    data-sua=${index}
  >
    <span class="d-flex gap-2">
      <input
        type="checkbox"
        class="form-check-input flex-shrink-0"
        .checked=${ticked}
        @change=${({ target }: Event) => chonSuaTuChinh(index, (target as HTMLInputElement).checked)}
      />
      <strong>${index + 1}. ${KINDS[kind] ?? kind} · theo điểm ${labels}</strong>
    </span>
    ${
      kind === 'insert_after'
        ? html`<span class="d-block k-lines text-secondary">Chèn sau: “${behind}”</span>`
        : html`<del class="d-block k-lines text-danger">${find}</del>`
    }
    ${kind === 'delete' ? nothing : html`<span class="d-block k-lines text-success">${replace.replace(/^\n+/, '')}</span>`}
    ${reason ? html`<span class="d-block">📌 ${reason}</span>` : nothing}
    ${refused.map((why) => html`<span class="d-block text-danger">⛔ ${why}</span>`)}
    ${warned.map((why) => html`<span class="d-block">⚠ ${why}</span>`)}
  </label>`
}

/**
 * No buttons until there are edits to save or export.
 */
function actions() {
  const { _tuChinh: state } = corrections
  if (!state?.edits) return nothing
  const { dangXuat, dangLuu, daLuu, chon } = state
  // Compares the ticks themselves, such as "[true,false]", with those last saved. Changing one
  // tick makes saving possible again, and changing it back shows the state as saved.
  const saved = daLuu === JSON.stringify(chon)
  const word = (marked: boolean, label: string, look: string) =>
    button(label, () => xuatWordTuChinh(marked), { look: `btn ${look}`, disabled: dangXuat })
  // Saving is locked while it runs and when nothing has changed; the two exports are locked by a
  // running export alone.
  return html`${button(dangLuu ? 'Đang lưu…' : saved ? '✓ Đã lưu' : '💾 Lưu', () => luuBanSuaTuChinh(), {
    disabled: dangLuu || saved,
  })}
  ${word(false, '📄 Word bản sạch', 'btn-outline-secondary')} ${word(true, '📄 Word có đánh dấu sửa', 'btn-primary')}`
}
