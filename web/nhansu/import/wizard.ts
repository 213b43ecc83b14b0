// Identity-card numbers and personal e-mail addresses from a workbook, for people who are on record.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { fileField } from '#nhansu/file-field'
import { NhansuMain } from '#nhansu/page'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import { PERSONNEL } from '#records/personnel'
import { inBatches } from '#utils/documents/batches'
import { db, doc, serverTimestamp } from '#utils/db'
import { readSheets } from '#utils/papers/excel'
import {
  type Columns,
  guessColumns,
  type Match,
  matchRows,
  recordsOf,
  type SheetRow,
  withHolders,
} from './core/match-people'

/**
 * Limits only the rows drawn in the preview; the import writes from the full list.
 */
const MAX_SHOWN = 100
/** Each of them takes up to two writes. */
const PEOPLE_AT_ONCE = 200

/**
 * Rows without a person, with a clash or with nothing left to write are dropped; the others are
 * written in batches. The caller shows the result as the number of people updated.
 */
export function storeMatches(matches: readonly Match[]) {
  // The held card is blanked before the filter runs: a row that also has an address still writes
  // that, and a row with the card alone falls out.
  const filled = matches
    .map((one) => (one.holder ? { ...one, cccd: '' } : one))
    .filter(({ person, cccd, email, clash }) => person && !clash && (cccd || email))
  const updatedAt = serverTimestamp()
  return inBatches(
    db,
    filled,
    (batch, { person, cccd, email }) => {
      // The address goes on the person's record itself, which `update` requires to exist. The card
      // goes to a document beneath it, and `merge` creates that one where needed and keeps its
      // other fields.
      const ref = doc(db, PERSONNEL, person!.id)
      if (email) batch.update(ref, { personalEmail: email, updatedAt })
      if (cccd) batch.set(doc(ref, 'private', 'info'), { cccd, updatedAt }, { merge: true })
    },
    PEOPLE_AT_ONCE,
  )
}

/**
 * The state of the three steps lives in these variables, shared by the functions below. Set them
 * before calling `go`, since it redraws at once.
 */
export function openImport() {
  let step: 1 | 2 | 3 = 1
  let file = ''
  let rows: SheetRow[] = []
  let columns: Columns = { match: '', cccd: '', email: '' }
  let matches: Match[] = []
  const go = (next: 1 | 2 | 3) => {
    step = next
    redraw()
  }

  async function read(chosen: File) {
    try {
      const sheets = (await readSheets(chosen, { merged: true })).map(({ rows }) => recordsOf(rows))
      // The match column falls back to the first heading, so nearly every sheet scores 1. More
      // than 1 takes a card or address column: "Ghi chú" alone gives 1, "Họ tên" with "CCCD" gives
      // 2.
      const named = (rows: SheetRow[]) => Object.values(guessColumns(Object.keys(rows[0] ?? {}))).filter(Boolean).length
      const found = sheets.find((rows) => named(rows) > 1) ?? sheets[0] ?? [] // a cover may stand first
      if (!found.length) return showToast('File rỗng', 'error')
      ;[rows, file] = [found, chosen.name]
      // The first row is enough, because `recordsOf` gives all rows of a sheet the same keys.
      columns = guessColumns(Object.keys(found[0]!))
      go(2)
    } catch (error) {
      console.error('[import]', error)
      showToast(`Lỗi đọc file: ${reasonOf(error)}`, 'error')
    }
  }

  async function preview() {
    if (!columns.match) return showToast('Chọn cột khớp', 'error')
    if (!columns.cccd && !columns.email) return showToast('Chọn ít nhất 1 cột CCCD/Email', 'error')
    const people = NhansuState.allPersonnel
    const found = matchRows(rows, columns, people)
    // Only cards of matched people are looked up, each once. The order matters: the answer is
    // joined to them by position below.
    const cards = [...new Set(found.flatMap(({ person, cccd }) => (person && cccd ? cccd : [])))]
    try {
      const holders = cards.length ? await NhansuServices.holdersOfCards(cards) : []
      matches = withHolders(found, new Map(cards.map((card, at) => [card, holders[at] ?? []])), people)
    } catch (error) {
      console.error('[import]', error)
      // Without the lookup nobody knows whose cards these are, so the step stays at 2, where
      // nothing can be written.
      return showToast(`Chưa kiểm tra được số CCCD: ${reasonOf(error)}`, 'error')
    }
    go(3)
  }

  async function execute() {
    // Guards only against a list that matched nobody; `storeMatches` still leaves out clashes and
    // held cards.
    if (!matches.some(({ person }) => person)) return showToast('Không có dòng nào khớp', 'error')
    let updated: number
    try {
      updated = await storeMatches(matches)
    } catch (error) {
      console.error('[import]', error)
      // The dialog stays open with the matches kept, so the same import can be started again; what
      // was already written is written with the same values.
      return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    }
    showToast(`Đã cập nhật ${updated} nhân sự`, 'success')
    // `dialog` is declared further down, which works because this runs only after a click, when it
    // has been set.
    dialog.close()
    await NhansuMain.loadAll()
  }

  // A choice replaces `columns` without a redraw; `preview` reads the new value when its button is
  // pressed.
  const select = (key: keyof Columns, label: string, first?: string) =>
    html`<label class="col-12 col-md-4"
      >${label}
      <select
        class="form-select"
        @change=${({ target }: Event) => {
          columns = { ...columns, [key]: (target as HTMLSelectElement).value }
        }}
      >
        ${choices(Object.keys(rows[0] ?? {}), columns[key], first)}
      </select>
    </label>`

  // Functions and not ready templates, so that each drawing reads the current state. Step 2 may
  // rely on `rows[0]`, since `read` refuses an empty file.
  const steps = {
    1: () =>
      html`<p>Chọn file Excel chứa dữ liệu CCCD/Email cần import.</p>
        ${fileField('📁 Chọn file Excel', read)}`,
    2: () =>
      html`<p>📄 <b>${file}</b> · ${rows.length} dòng · ${Object.keys(rows[0]!).length} cột</p>
        <div class="row g-2">
          ${select('match', 'Cột khớp (Tên/Mã NV)')} ${select('cccd', 'Cột CCCD', '-- Bỏ qua --')}
          ${select('email', 'Cột Email', '-- Bỏ qua --')}
        </div>`,
    3: () => {
      // A clash counts as not found: of 10 rows with 2 unmatched and 2 clashing, the line says 6
      // and 4.
      const found = matches.filter(({ person, clash }) => person && !clash).length
      // What is not written stands first: of long lists not all rows are shown.
      const isWritten = ({ person, clash, unreadCard, unreadEmail, holder }: Match) =>
        !!person && !clash && !unreadCard && !unreadEmail && !holder
      // Sorts a copy, as `matches` is still to be written. False comes before true, and rows of
      // equal rank keep the order of the sheet. A row with one value left out counts as not
      // written here, even if its other value goes through.
      const rows = [...matches].sort((a, b) => Number(isWritten(a)) - Number(isWritten(b)))
      return html`<p>✅ ${found} tìm thấy &nbsp; ❌ ${matches.length - found} không tìm thấy</p>
        <p class="form-text">
          Tên trùng của hai người, hay một phần tên hợp với nhiều người, tính là không tìm thấy: dùng mã NV để chỉ đúng
          người.
        </p>
        ${table({
          columns: [
            { label: '', show: ({ person, clash }) => (person && !clash ? '✅' : '❌') },
            { label: columns.match, show: ({ value }) => value },
            {
              label: 'CCCD',
              show: ({ cccd, unreadCard, holder }) =>
                unreadCard
                  ? html`<span class="text-danger">✕ ${unreadCard}: không phải số CCCD, bỏ qua</span>`
                  : holder
                    ? html`<span class="text-danger"
                        >✕ ${cccd}: là của ${holder.hoTen} (${holder.employeeCode}), bỏ qua</span
                      >`
                    : cccd,
            },
            {
              label: 'Email',
              show: ({ email, unreadEmail }) =>
                unreadEmail ? html`<span class="text-danger">✕ ${unreadEmail}: không phải email, bỏ qua</span>` : email,
            },
            {
              label: 'Khớp',
              show: ({ person, clash }) =>
                clash
                  ? html`<span class="text-danger">✕ ${person!.hoTen}: hai dòng ghi khác nhau, bỏ qua</span>`
                  : (person?.hoTen ?? '-'),
            },
          ],
          rows: rows.slice(0, MAX_SHOWN),
          height: '50vh',
        })}`
    },
  }

  const dialog = openDialog({
    title: '📥 Import CCCD/Email',
    size: 'lg',
    guard: false,
    cancel: 'Hủy',
    body: () => steps[step](),
    // Back leads to the choice of a file from step 3 as well. The button that writes is offered
    // only at step 3, so the check of holders has run by then.
    buttons: () =>
      html`${step > 1 ? button('← Quay lại', () => go(1)) : nothing}
      ${step === 2 ? busyButton('Xem trước →', preview) : step === 3 ? busyButton('✅ Thực thi', execute) : nothing}`,
  })
}
