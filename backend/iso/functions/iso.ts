// Reads the form that lies in an annex of a controlled document, and proposes its online fields.
import { askAi, scriptAnswers } from '#backend/outside/ai'
import { Pace } from '#backend/pace'
import { onFileThread } from '#backend/threads/index'
import { unpacked } from '#backend/unpack'
import { docxText } from '#iso/core/docx-text'
import { keyFromLabel, type FormProposal } from '#iso/records/core/field-keys'
import { type FormSchemaField, ISO_DOCUMENTS, type IsoDocument } from '#records/iso-documents'
import { readSheets } from '#utils/papers/excel'
import { isDocumentId } from '#utils/text'
import { callable, FunctionError, only } from '#backend/functions/registry'

/**
 * Finds the annex of a document, hands its content to the AI and returns the fields that it
 * proposes. Word and Excel files go as text, read on a file thread; other files go as they are.
 * The answer that `scriptAnswers` registers at the end works without a model, from labels and
 * table heads alone, and returns JSON of the same form. This name ties the parts together: it is
 * in the permission, in the question to the AI and in that registration.
 */
const APP = 'iso-hoso'
/** Forms that one person has read: each costs a question to the AI. */
const readings = new Pace(30, 60_000)
/** Bytes of an annex, and of what a workbook unpacks to. */
const MAX_BYTES = 20 << 20
/**
 * A limit of its own, since a small compressed file can unpack to a very large one.
 */
const MAX_UNPACKED_BYTES = 50 << 20

/**
 * The keys asked for here are those of FormProposal, which printedForm fills too; they must change
 * together.
 */
const PROMPT = `Đây là một biểu mẫu của hệ thống quản lý ISO. Liệt kê các ô mà người lập hồ sơ phải điền.
Trả về JSON {"headerFields":[…],"tableColumns":[…],"signatures":[{"name","label"}],"title":"","notes":""}.
Mỗi trường: {"name": khóa không dấu bắt đầu bằng chữ, "label": tên như trên mẫu, "type": text|number|date|time|select|textarea|checkbox, "required": true|false, "options": [], "unit": ""}.
"tableColumns" là các cột của bảng nhiều dòng. "notes" nêu điều chưa chắc. Không bịa trường không có trên mẫu.`

/** One line for each paragraph or row; cells stand apart by tabs. */
export const textOf = onFileThread(
  import.meta.url,
  'textOf',
  async ({ bytes, kind }: { bytes: Uint8Array; kind: string }) => {
    // printedForm splits at these tabs and line breaks again. Empty cells stay as empty text, so
    // `STT`, null, `Tên` becomes `STT`, two tabs, `Tên`.
    if (kind === 'xlsx') {
      const sheets = await readSheets(unpacked(bytes, MAX_UNPACKED_BYTES), { shown: true })
      return sheets
        .flatMap(({ rows }) => rows.map((row) => row.map((cell) => String(cell ?? '').trim()).join('\t')))
        .join('\n')
    }
    return docxText(bytes)
  },
)

const usersOnly = only((ask) => ask.may(`open.${APP}`), 'Bạn không dùng được ứng dụng Hồ sơ ISO')
callable('isoAnalyzeFormTemplate', usersOnly, async (call) => {
  const { backend, data } = call
  // Taken before anything is looked up, so a request for an annex that isn't there uses up a turn
  // as well.
  if (!readings.take(call.caller.uid))
    throw new FunctionError(
      'RESOURCE_EXHAUSTED',
      'Bạn đã nhờ AI đọc nhiều biểu mẫu liền nhau. Chờ ít phút rồi thử lại.',
    )
  const { docId, attId } = (data ?? {}) as { docId?: unknown; attId?: unknown }
  // A bad id is not refused here: it leads to no document, no annex and an empty path, and so to
  // the NOT_FOUND below once storage has nothing for it.
  const id = typeof docId === 'string' && isDocumentId(docId) ? docId : ''
  const doc = id ? backend.documents.get<IsoDocument>(`${ISO_DOCUMENTS}/${id}`) : null
  const annex = doc?.attachments?.find((one) => one.id === attId)
  // The path comes from a record that people write: only annexes are read.
  const path = /^iso\/[^/]+\/attachments\//.test(annex?.filePath ?? '') ? annex!.filePath! : ''
  // Asks for the size before the bytes are loaded. A file that isn't found counts as 0 and is
  // refused after the next step.
  if ((backend.files.find(path)?.size ?? 0) > MAX_BYTES)
    throw new FunctionError('INVALID_ARGUMENT', 'File của phụ lục lớn hơn 20 MB, không phân tích được')
  const stored = await backend.files.get(path)
  if (!stored) throw new FunctionError('NOT_FOUND', 'Không tìm thấy file của phụ lục')
  const kind = annex!.fileType ?? ''
  const isOffice = kind === 'docx' || kind === 'xlsx'
  const { text } = await askAi({
    app: APP,
    system: PROMPT,
    json: true,
    ...(isOffice
      ? { text: await textOf({ bytes: stored.bytes, kind }) }
      : { files: [{ mimeType: stored.type, base64: stored.bytes.toString('base64') }] }),
  })
  try {
    // Models like to wrap JSON in a Markdown fence, which would break the parsing.
    return { schema: JSON.parse(text.replace(/^```(?:json)?|```$/g, '').trim()) as FormProposal }
  } catch {
    throw new FunctionError('INTERNAL', 'AI trả lời không đúng dạng, hãy thử lại')
  }
})

/**
 * The order decides: `Ngày giờ nhận` is a date, although it also speaks of an hour. A unit in
 * brackets is enough for a number, as in `Độ ẩm (%)`.
 */
const looksLike = (label: string): FormSchemaField['type'] =>
  /ngày/i.test(label)
    ? 'date'
    : /^giờ|thời gian/i.test(label)
      ? 'time'
      : /số lượng|khối lượng|nhiệt độ|\(.*(%|kg|°c).*\)/i.test(label)
        ? 'number'
        : 'text'

/** Without a hosted model: labels before a colon are fields, the widest row without one is the head of a table. */
export function printedForm(text: string): FormProposal {
  // One set for header fields and columns, so that keys can be kept apart across the whole form.
  const taken = new Set<string>()
  const field = (label: string): FormSchemaField => ({
    name: keyFromLabel(label, taken),
    label,
    type: looksLike(label),
  })
  const lines = text.split('\n').map((line) => line.split('\t').map((cell) => cell.trim()))
  const headerFields = lines.flat().flatMap((cell) => {
    const dense = cell.replace(/\s+/g, ' ')
    // A label starts the cell or follows at least two filling signs, and ends at a colon. `Họ tên:
    // ........ Bộ phận: ......` gives `Họ tên` and `Bộ phận`; the look-behind lets a run of dots
    // count only from its first one.
    const labels = [...dense.matchAll(/(?:^|(?<![._…])[._…]{2,} ?)([^:._…]{2,60}?) ?:/g)].map(([, label]) =>
      label!.trim(),
    )
    return labels.filter(Boolean).map(field)
  })
  // Needs at least three short cells without a colon. Between rows of equal width the upper one
  // wins, because the sort is stable; without such a row there are no columns.
  const heads = lines
    .map((cells) => cells.filter((cell) => cell && !cell.includes(':') && cell.length < 60))
    .filter((cells) => cells.length > 2)
    .sort((a, b) => b.length - a.length)[0]
  // Figures and signs equal their own capitals, so a date would pass for a title if no letter were
  // asked for.
  const title = lines.flat().find((cell) => cell.length > 5 && cell === cell.toUpperCase() && /\p{L}/u.test(cell)) ?? ''
  // The column of row numbers is dropped only now, so it still counted for the width above.
  const columns = (heads ?? []).filter((head) => !/^(stt|tt)$/i.test(head))
  return { headerFields, tableColumns: columns.map(field), signatures: [], title }
}

export const readForm = onFileThread(
  import.meta.url,
  'readForm',
  async ({ text, pdf }: { text?: string; pdf?: string }) => {
    // Text and not an object, since the caller of askAi parses whatever answer it gets.
    if (text) return JSON.stringify(printedForm(text))
    const { pageTexts } = await import('#utils/papers/pdf-reading')
    return JSON.stringify(printedForm((await pageTexts(Buffer.from(pdf!, 'base64'))).join('\n')))
  },
)

// Without text only a PDF can be read here, which is why readForm may rely on `pdf`; for a picture
// there is no answer.
scriptAnswers(APP, ({ text, files: [file] = [] }) =>
  text || file?.mimeType === 'application/pdf' ? readForm({ text, pdf: file?.base64 }) : undefined,
)
