// Reads scanned calibration certificates: some pages at a time, as the laboratory's page sends them.
import { AiError, askAi, scriptAnswers } from '#backend/outside/ai'
import type { ReadCertificate } from '#src/chatluong/core/scanned-certificates'
import { callable, FunctionError, writersOnly } from './registry'

/**
 * The question to the AI and the scripted answer at the end both go by this key, so they must keep
 * the same one.
 */
const APP = 'giayhieuchuan'
/** Base64 is a third longer than the file. */
const LARGEST = 14_000_000

/**
 * `certificatesIn` relies on two things asked for here: the list under `certs`, and page numbers
 * that start at 1 within the file sent.
 */
const task = `Bạn đọc giấy chứng nhận hiệu chuẩn / kiểm định thiết bị đo đã scan. Trả về JSON {"certs": [...]}: mỗi giấy một phần tử,
theo thứ tự trang. Chỉ chép những gì in trên giấy, không suy đoán; ô không có thì bỏ trống. Ngày dạng YYYY-MM-DD.
Các ô: certNo, pageStart, pageEnd (số trang trong tệp này, từ 1), deviceName, brand, model, serial, idCode (mã nhận dạng),
range, min, max, unit, d, resolution, e, scaleUnit, calibRange, sealNo, sealNo2, certOrg, calibratedAt, calibDueAt,
cycleMonths (số tháng ghi trên giấy), results [{channel, standard, indicated, error, unit}], uncertainty, correction,
calibResult ("dat", "khongdat" hoặc "khongketluan"), note, uncertainFields (tên các ô không chắc).
Trang chỉ có bảng kết quả của một giấy có phần đầu ở trang trước: vẫn trả về một phần tử với certNo in ở đầu trang.`

callable('readCalibrationCertificates', async (call) => {
  writersOnly(call)
  const { base64, mime = 'application/pdf', pageOffset = 0 } = call.data as Record<string, unknown>
  // The limit counts base64 characters: 14,000,000 of them hold about 10.5 MB of file.
  if (typeof base64 !== 'string' || !base64 || base64.length > LARGEST || mime !== 'application/pdf')
    throw new FunctionError('INVALID_ARGUMENT', 'Tệp gửi lên không đọc được hoặc quá lớn.')
  // Pages that come before this piece in the whole scan. "20" gives 20 and 20.7 also gives 20; a
  // missing, unreadable or negative value gives 0.
  const offset = Math.max(0, Math.trunc(Number(pageOffset)) || 0)
  try {
    const files = [{ mimeType: mime, base64 }]
    const { text } = await askAi(
      { app: APP, system: task, text: 'Đọc các giấy trong tệp này.', files, json: true },
      call.signal,
    )
    return { certs: certificatesIn(text, offset) }
  } catch (error) {
    // Only failures of the AI are translated below; others, such as the one for an unreadable
    // answer, go on as they are.
    if (!(error instanceof AiError)) throw error
    if (error.status === 429) throw new FunctionError('RESOURCE_EXHAUSTED', 'AI đang quá tải. Thử lại sau ít phút.')
    if ([401, 403, 501].includes(error.status)) throw new FunctionError('FAILED_PRECONDITION', error.message)
    throw new FunctionError('UNAVAILABLE', error.message)
  }
})

/** What the AI wrote, with pages counted over the whole file. */
export function certificatesIn(text: string, offset: number): ReadCertificate[] {
  let certs: unknown
  try {
    // Models may wrap JSON in a Markdown fence, so a leading ```json and a closing ``` are cut off
    // first. An answer of plain `null` also ends in the catch, since it has no `certs` to read.
    certs = (JSON.parse(text.replace(/^```(json)?|```$/gm, '')) as { certs?: unknown }).certs
  } catch {
    throw new FunctionError('INTERNAL', 'AI trả lời không đúng khuôn. Thử đọc lại.')
  }
  // With offset 20, page 3 becomes 23; a page that is missing, zero or no number counts as 1 and
  // becomes 21.
  const page = (value: unknown) => Math.max(1, Math.trunc(Number(value)) || 1) + offset
  // An answer without a list gives no certificates instead of an error, and entries that are not
  // objects are dropped. A missing last page takes the first.
  return (Array.isArray(certs) ? certs : [])
    .filter((one): one is ReadCertificate => !!one && typeof one === 'object')
    .map((one) => ({ ...one, pageStart: page(one.pageStart), pageEnd: page(one.pageEnd ?? one.pageStart) }))
}

// Without a hosted model: a PDF that says of itself what stands on each page, as the samples for trying do. A real scan
// says nothing, and is refused as unread.
scriptAnswers(APP, async ({ files = [] }) => {
  // Loaded here, so that pdf-lib is only needed once a scripted answer is asked for.
  const { PDFDocument, PDFRawStream, decodePDFRawStream } = await import('pdf-lib')
  const document = await PDFDocument.load(Buffer.from(files[0]?.base64 ?? '', 'base64'))
  const certs = document.getPages().flatMap((page, at) => {
    const { Contents } = page.node.normalizedEntries() as { Contents?: { asArray: () => unknown[] } }
    const streams = (Contents?.asArray() ?? []).map((ref) => document.context.lookup(ref as never))
    // latin1 turns each byte into one character, so the pattern can search content that is not
    // valid UTF-8.
    const written = streams.map((stream) =>
      stream instanceof PDFRawStream ? Buffer.from(decodePDFRawStream(stream).decode()).toString('latin1') : '',
    )
    const found = /%GIAY ([A-Za-z0-9+/=]+)/.exec(written.join('\n'))
    if (!found) return []
    const own = JSON.parse(Buffer.from(found[1]!, 'base64').toString()) as ReadCertificate
    // The place in the file overrides pages named in the sample: index 0 becomes page 1.
    // `certificatesIn` adds the offset later, as it does for a model's answer.
    return [{ ...own, pageStart: at + 1, pageEnd: at + 1 }]
  })
  return certs.length ? JSON.stringify({ certs }) : undefined
})
