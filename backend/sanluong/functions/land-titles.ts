// Reads the scan of a land title for the form that somebody has open.
import { AiError, askAi } from '#backend/outside/ai'
import { TITLE_KINDS } from '#sanluong/land-titles/core/title-rules'
import { NOTED_FIELDS, type ReadValue, type TitleReading } from '#sanluong/land-titles/core/title-reading'
import { dayOf } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { titleReader } from './printed-titles'
import { callable, FunctionError, only } from '#backend/functions/registry'

const MB = 1024 ** 2
const MAX_BYTES = 20 * MB

/**
 * The names of the fields, and v, src and tin within them, are the ones that titleReadingIn looks
 * up, so both have to change together. The kinds are listed from TITLE_KINDS, against which the
 * answer is checked later.
 */
const task = `Bạn đọc giấy tờ đất đã scan của một công ty cao su (giấy chứng nhận quyền sử dụng đất, quyết định giao đất, hợp đồng
thuê đất, bản vẽ pháp lý, giấy phép kinh doanh). Trả về JSON. Chỉ chép những gì in trên giấy, không suy đoán; ô không có thì bỏ trống.
Mỗi ô là {"v": giá trị, "src": nguyên văn trên giấy, "tin": độ chắc chắn từ 0 đến 1}. Các ô: soHieu, ngayCap, coQuanCap,
thoiHan (ngày dạng YYYY-MM-DD; nếu là chữ như "Lâu dài" thì chép chữ), dienTichM2 (số, mét vuông), soThua, toBanDo,
mucDichSuDung, nguoiSuDung, diaChi, kinhTuyenTruc (số, độ thập phân), muiChieu (3 hoặc 6). Ngoài ra: loai (một trong
${TITLE_KINDS.map(({ k, n }) => `"${k}" = ${n}`).join(', ')}), ghiChu (chữ), toaDo (danh sách {"x": X hướng bắc, "y": Y hướng đông}, mét,
đúng thứ tự trong bảng toạ độ góc thửa).`

const keepersOnly = only((ask) => ask.may('garden.edit'), 'Bạn không có quyền sửa sổ đất.')
callable('extractSoDatFromImage', keepersOnly, async (call) => {
  const { files } = call.backend
  // Only scans of our own: the server fetches no address that a page names.
  const scan = files.findByUrl(String(call.data.imageUrl ?? ''))
  if (!scan) throw new FunctionError('INVALID_ARGUMENT', 'Không tìm thấy bản scan trên máy chủ.')
  // Size and type come from the stored file and are checked before its bytes are loaded. The limit
  // is 20 × 1024², or 20,971,520 bytes.
  if (scan.size > MAX_BYTES) throw new FunctionError('INVALID_ARGUMENT', `Bản scan quá ${MAX_BYTES / MB} MB.`)
  if (!/^(application\/pdf|image\/.+)$/.test(scan.type))
    throw new FunctionError('INVALID_ARGUMENT', 'Chỉ đọc được tệp PDF hoặc ảnh.')
  // Base64 makes the scan a third larger, so the largest one allowed becomes a text of about 28
  // million characters.
  const base64 = (await files.get(scan.name))!.bytes.toString('base64')
  try {
    const { text } = await askAi(
      {
        app: titleReader,
        system: task,
        text: 'Đọc giấy tờ trong tệp này.',
        files: [{ mimeType: scan.type, base64 }],
        json: true,
      },
      call.signal,
    )
    // An answer that cannot be parsed throws a FunctionError here, which the catch passes on as it
    // is.
    return { data: titleReadingIn(text) }
  } catch (error) {
    if (!(error instanceof AiError)) throw error
    // Too many requests is told apart because trying again helps. For 401, 403 and 501 the message
    // goes out as a failed precondition, for other statuses as a service that is unavailable.
    if (error.status === 429) throw new FunctionError('RESOURCE_EXHAUSTED', 'AI đang quá tải. Thử lại sau ít phút.')
    if ([401, 403, 501].includes(error.status)) throw new FunctionError('FAILED_PRECONDITION', error.message)
    throw new FunctionError('UNAVAILABLE', error.message)
  }
})

/**
 * Arrays pass as well. In one() they do no harm: an array has no v, so the field is left out.
 */
const isRecord = (value: unknown): value is Record<string, unknown> => !!value && typeof value === 'object'
/**
 * Null, booleans and objects count as nothing written, while the number 0 becomes the text 0 and
 * is kept.
 */
const written = (value: unknown) => (typeof value === 'number' || typeof value === 'string' ? String(value).trim() : '')

/** What the AI wrote, in the form that the page expects; what it made up is left out. */
export function titleReadingIn(text: string): TitleReading {
  let read: unknown
  try {
    // Models often wrap JSON in a Markdown code fence; its opening and closing marks are removed
    // first.
    read = JSON.parse(text.replace(/^```(json)?|```$/gm, ''))
  } catch {
    throw new FunctionError('INTERNAL', 'AI trả lời không đúng khuôn. Thử đọc lại.')
  }
  // Valid JSON that is no object, such as null or a number, gives an empty reading and no error.
  if (!isRecord(read)) return {}
  const all = read
  // For soHieu, {"v": " AB 12 ", "tin": 0.9} gives v "AB 12", an empty src and tin 0.9. A field
  // that is empty, or that its converter answers with null, is left out whole.
  function one<Value>(name: string, as: (text: string) => Value | null): ReadValue<Value> | undefined {
    // The model may also write the bare value: "AB 12" is read as if it were {"v": "AB 12"}, with
    // no certainty.
    const entry = isRecord(all[name]) ? all[name] : { v: all[name] }
    const v = written(entry.v) ? as(written(entry.v)) : null
    if (v === null) return undefined
    const certainty = Number(entry.tin)
    return {
      v,
      src: written(entry.src),
      tin: entry.tin !== undefined && certainty >= 0 && certainty <= 1 ? certainty : null,
    }
  }
  const same = (value: string) => value
  const number = (value: string) => readNumber(value)
  // A date of issue that cannot be read is dropped, but a term may be words, such as "Lâu dài",
  // and then keeps them. The kind has to be exactly one of the known ones.
  const reading: TitleReading = {
    soHieu: one('soHieu', same),
    ngayCap: one('ngayCap', (value) => dayOf(value) || null),
    coQuanCap: one('coQuanCap', same),
    thoiHan: one('thoiHan', (value) => dayOf(value) || value),
    dienTichM2: one('dienTichM2', number),
    kinhTuyenTruc: one('kinhTuyenTruc', number),
    muiChieu: one('muiChieu', number),
    loai: TITLE_KINDS.find(({ k }) => k === all.loai)?.k,
    ghiChu: written(all.ghiChu),
    toaDo: (Array.isArray(all.toaDo) ? all.toaDo : []).flatMap((point) => {
      // A corner needs both its coordinates: where one is missing, unreadable or zero, the point
      // is dropped and the others keep their order.
      const [x, y] = isRecord(point) ? [readNumber(point.x), readNumber(point.y)] : []
      return x && y ? [{ x, y }] : []
    }),
  }
  // These fields are taken as plain text. The names come from NOTED_FIELDS, so a field added there
  // is read here too.
  for (const name of Object.keys(NOTED_FIELDS) as (keyof typeof NOTED_FIELDS)[]) reading[name] = one(name, same)
  return reading
}
