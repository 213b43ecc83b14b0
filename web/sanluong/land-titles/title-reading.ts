// Reads a scan of the open form with AI: fills the fields, marks them, and tells what to look at.
import { html, nothing } from 'lit-html'
import { showAlert } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { callFunction } from '#utils/server/functions'
import { settings } from '#utils/settings'
import { deviation, fieldsRead, hectaresOf, notesOf, type TitleReading } from './core/title-reading'
import { areaOfLots, scansOf, type TextField, type TitleDraft, uploadNext } from './title-draft'

/**
 * Needs a waiting file or a stored scan. Failures in the upload, the call or the filling all end
 * in the same alert, and the form stays usable by hand.
 */
export async function readWithAi(form: TitleDraft) {
  if (!form.pending.length && !scansOf(form).length)
    return showAlert('Chọn tệp bản scan trước (nút 📎 Chọn tệp), rồi bấm đọc bằng AI.')
  const say = (busy: string) => {
    form.busy = busy
    redraw()
  }
  // A copy, taken before the first await. `apply` compares it with the live fields to tell which
  // ones a person has typed in while the upload and the reading ran.
  const before = { ...form.texts }
  try {
    if (form.pending.length) say('Đang tải tệp lên…')
    // Each press reads the next file that waits; once there is none, the first scan again.
    const scan = form.pending.length ? await uploadNext(form) : scansOf(form)[0]!
    say('🤖 Đang đọc giấy…')
    const imageUrl = scan.url
    const answer = await callFunction<{ data?: TitleReading }>(
      'extractSoDatFromImage',
      { imageUrl },
      settings.plainRegion,
    )
    // An answer without data is applied as an empty reading, so the marks, entries and hints of
    // the former one still go.
    apply(form, answer?.data ?? {}, before)
  } catch (error) {
    await showAlert(`Không đọc được giấy:\n\n${reasonOf(error)}\n\nVẫn nhập tay bình thường được.`)
  } finally {
    // Runs after success and failure alike. `apply` does not redraw, so this call is also what
    // brings the filled fields to the screen.
    say('')
  }
}

/** `before`: the fields when the reading began. What somebody has typed since stays. */
function apply(form: TitleDraft, reading: TitleReading, before: TitleDraft['texts']) {
  // Both are the form's own objects and are changed in place, while entries and hints are replaced
  // by new arrays.
  const { texts, marked } = form
  form.entries = []
  marked.clear()
  form.hints = []
  if (form.dialog) form.dialog.changed = true
  const fill = (field: TextField, value: string) => {
    // If a field was '' at the start and holds 'CX 1' when the answer comes, 'CX 1' stays and gets
    // no mark. The note is exempt because the value passed for it already contains what the person
    // wrote.
    if (texts[field] !== before[field] && field !== 'ghiChu') return
    texts[field] = value
    marked.add(field)
  }
  for (const { field, label, value, read } of fieldsRead(reading)) {
    // The entry is added even where `fill` has declined. Without a mark, the report then shows
    // that field as corrected by hand.
    fill(field, value)
    form.entries.push({ field, label, src: read.src, tin: read.tin })
  }
  if (reading.loai) {
    fill('loai', reading.loai)
    form.entries.push({ field: 'loai', label: 'Loại giấy tờ', tin: 1 })
  }
  const paper = hectaresOf(reading.dienTichM2)
  if (paper) {
    const { src, tin } = reading.dienTichM2!
    fill('dienTich', String(paper))
    form.entries.push({ field: 'dienTich', label: 'Diện tích', src, tin })
  }
  const notes = notesOf(reading)
  if (notes) {
    // What a person has noted there stands on no paper.
    const own = texts.ghiChu.trim()
    // A second reading with the same notes finds them in the text and adds nothing. Otherwise 'A'
    // and 'B' become two lines, and an empty own note leaves no blank line in front.
    fill('ghiChu', own.includes(notes) ? own : [own, notes].filter(Boolean).join('\n'))
    form.entries.push({ field: 'ghiChu', label: 'Ghi chú' })
  }
  const { toaDo, kinhTuyenTruc, muiChieu } = reading
  // An outline needs at least three points. The test for typing is made here as well as in `fill`,
  // because the column order, the suggestion and the warning may only change together with the
  // coordinates.
  if (Array.isArray(toaDo) && toaDo.length >= 3 && texts.toado === before.toado) {
    fill('toado', toaDo.map(({ x, y }) => `${x} ${y}`).join('\n'))
    texts.swap = '0' // the reader answers north first, whatever the paper's columns are
    form.suggestion = undefined
    form.entries.push({ field: 'toado', label: `Toạ độ (${toaDo.length} điểm)` })
    if (kinhTuyenTruc?.v) fill('ktt', String(kinhTuyenTruc.v))
    // A 6, as number or as text, gives '6'; any other value that is present gives '3'.
    if (muiChieu?.v) texts.mui = Number(muiChieu.v) === 6 ? '6' : '3'
    form.hints.push(
      html`<p class="alert alert-danger py-2 px-3 mb-2">
        <b>⚠ Bảng toạ độ do máy đọc — phải rà từng dòng.</b> Sai một chữ số là ranh thửa lệch vài chục mét mà bộ kiểm
        không bắt được. Có bản mềm của bản trích đo thì nên chép thẳng từ đó.
      </p>`,
    )
  }
  if (paper) form.hints.push(areaCheck(form, paper))
}

/** The area on the paper beside that of the chosen lots. */
function areaCheck(form: TitleDraft, paper: number) {
  const total = areaOfLots(form)
  // Without an area for the chosen lots there is nothing to compare, and `nothing` among the hints
  // draws nothing.
  if (!total) return nothing
  const { percent, far } = deviation(paper, total)
  return html`<p class="alert py-2 px-3 mb-2 ${far ? 'alert-warning' : 'alert-success'}">
    ${far ? '⚠' : '✓'} Diện tích trên sổ <b>${paper.toFixed(4)} ha</b> · tổng ${form.chosen.size} lô đã chọn
    <b>${total.toFixed(2)} ha</b> — lệch
    ${percent.toFixed(1)}%.${far ? ' Kiểm lại số diện tích máy đọc, hoặc danh sách lô thuộc sổ.' : ''}
  </p>`
}

/**
 * The certainty is a share of 1. The colour follows the rounded number, so it agrees with the
 * figure shown: 0.796 becomes 80% and counts as high. A 0 is shown as 0%, unlike a missing value,
 * which gets a dash.
 */
function sure(certainty: number | null | undefined) {
  if (certainty === undefined || certainty === null) return html`<span class="text-secondary">—</span>`
  const percent = Math.round(certainty * 100)
  const look = percent >= 80 ? 'text-success' : percent >= 50 ? 'text-warning-emphasis' : 'text-danger'
  return html`<b class=${look}>${percent}%</b>`
}

/** What the last reading has filled in. */
export function readingReport({ hints, entries, marked }: TitleDraft) {
  if (!entries.length) return hints
  return html`${hints}
    <div class="alert alert-warning p-2 mb-0">
      <p class="mb-2">
        <b>🤖 AI đã điền ${entries.length} trường</b> — ô nền vàng là máy đọc, chạm vào sửa là hết vàng.
        <b>Kiểm kỹ các con số trước khi lưu.</b>
      </p>
      ${table({
        columns: [
          { label: 'Trường', show: ({ label }) => html`<b>${label}</b>` },
          { label: 'Chắc chắn', show: ({ tin }) => sure(tin), phone: 'first' },
          { label: 'Căn cứ trên giấy', show: ({ src = '' }) => src.slice(0, 90), long: true, phone: 'bare' },
          {
            label: '',
            show: ({ field }) => (marked.has(field) ? nothing : html`<span class="text-success">đã sửa tay</span>`),
          },
        ],
        rows: entries,
        rowClass: ({ field }) => (marked.has(field) ? '' : 'sd-done'),
      })}
    </div>`
}
