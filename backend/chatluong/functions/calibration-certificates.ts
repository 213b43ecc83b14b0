// Reads scanned calibration certificates: some pages at a time, as the laboratory's page sends them.
import { AiError, askAi } from '#backend/outside/ai'
import type { CalibrationPoint, ReadCertificate } from '#chatluong/equipment/core/scanned-certificates'
import { Pace } from '#backend/pace'
import { dayOf } from '#utils/dates'
import { certificateReader } from './printed-certificates'
import { callable, FunctionError, writersOnly } from '#backend/functions/registry'

/** Parts of files that one person has read, six pages each: a year's certificates, then one every minute. */
const readings = new Pace(60, 60_000)

/** Base64 is a third longer than the file. */
const MAX_BASE64_LENGTH = 14_000_000

const UNREADABLE = 'Tệp gửi lên không đọc được hoặc quá lớn.'

const task = `Bạn đọc giấy chứng nhận hiệu chuẩn / kiểm định thiết bị đo đã scan. Trả về JSON {"certs": [...]}: mỗi giấy một phần tử,
theo thứ tự trang. Chỉ chép những gì in trên giấy, không suy đoán; ô không có thì bỏ trống. Ngày dạng YYYY-MM-DD.
Các ô: certNo, pageStart, pageEnd (số trang trong tệp này, từ 1), deviceName, brand, model, serial, idCode (mã nhận dạng),
range, min, max, unit, d, resolution, e, scaleUnit, calibRange, sealNo, sealNo2, certOrg, calibratedAt, calibDueAt,
cycleMonths (số tháng ghi trên giấy), results [{channel, standard, indicated, error, unit}], uncertainty (kèm đơn vị),
correction, calibResult ("dat", "khongdat" hoặc "khongketluan"), note, uncertainFields (tên các ô không chắc).
Trang chỉ có bảng kết quả của một giấy có phần đầu ở trang trước: vẫn trả về một phần tử với certNo in ở đầu trang.`

// The steps go from cheap to dear: the file's form is checked first, then the person's pace, and
// only then is the AI asked. A refused file therefore uses up none of the pace, while a reading
// that fails later has already been counted.
callable('readCalibrationCertificates', writersOnly, async (call) => {
  const { base64, mime = 'application/pdf', pageOffset = 0 } = call.data as Record<string, unknown>
  if (typeof base64 !== 'string' || !base64 || base64.length > MAX_BASE64_LENGTH || mime !== 'application/pdf')
    throw new FunctionError('INVALID_ARGUMENT', UNREADABLE)
  if (!readings.take(call.caller.uid))
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Bạn đã nhờ đọc rất nhiều giấy liền nhau. Chờ ít phút rồi thử lại.')
  // Anything that is not a number, and anything below zero, counts as 0; 6.9 becomes 6. The pages
  // of the answer are shifted by this, so it has to be a whole number.
  const offset = Math.max(0, Math.trunc(Number(pageOffset)) || 0)
  try {
    const files = [{ mimeType: mime, base64 }]
    const { text } = await askAi(
      { app: certificateReader, system: task, text: 'Đọc các giấy trong tệp này.', files, json: true },
      call.signal,
    )
    return { certs: certificatesIn(text, offset) }
  } catch (error) {
    // This is the name pdf.js gives its error for a broken file. It has to be tested before the
    // next line, which would pass it on as an unexpected error instead of telling the user that
    // the file cannot be read.
    if ((error as Error).name === 'InvalidPDFException') throw new FunctionError('INVALID_ARGUMENT', UNREADABLE)
    if (!(error instanceof AiError)) throw error
    if (error.status === 429) throw new FunctionError('RESOURCE_EXHAUSTED', 'AI đang quá tải. Thử lại sau ít phút.')
    // These get a code of their own and keep the message of the error; every other status but 429
    // ends as UNAVAILABLE below.
    if ([401, 403, 501].includes(error.status)) throw new FunctionError('FAILED_PRECONDITION', error.message)
    throw new FunctionError('UNAVAILABLE', error.message)
  }
})

const texts = [
  'certNo', 'deviceName', 'brand', 'model', 'serial', 'idCode', 'range', 'min', 'max', 'unit', 'd', 'resolution', 'e',
  'scaleUnit', 'calibRange', 'sealNo', 'sealNo2', 'certOrg', 'uncertainty', 'correction', 'note',
] as const // prettier-ignore
const ofPoint = ['channel', 'standard', 'indicated', 'error', 'unit'] as const

const objects = (value: unknown) =>
  (Array.isArray(value) ? value : []).filter((one): one is Record<string, unknown> => !!one && typeof one === 'object')
/** An AI writes 0.3 where it should write "0,3", and null for what is not there. */
const written = (value: unknown) =>
  typeof value === 'number' ? String(value).replace('.', ',') : typeof value === 'string' ? value.trim() : ''
/**
 * Fields whose text is empty are left out altogether, so a reader finds undefined and not ''. The
 * number 0 stays, since it has become the text "0" before the filter sees it.
 */
const textsOf = <Field extends string>(one: Record<string, unknown>, fields: readonly Field[]) =>
  Object.fromEntries(fields.map((field) => [field, written(one[field])]).filter(([, text]) => text)) as {
    [key in Field]?: string
  }

/** What the AI wrote, with pages counted over the whole file. */
export function certificatesIn(text: string, offset: number): ReadCertificate[] {
  let certs: unknown
  try {
    // Models like to wrap JSON in a Markdown fence; the m flag lets ^ and $ match at the line of
    // each fence. An answer of plain null fails on .certs and ends in the catch as well, but an
    // object without certs gives an empty list and no error.
    certs = (JSON.parse(text.replace(/^```(json)?|```$/gm, '')) as { certs?: unknown }).certs
  } catch {
    throw new FunctionError('INTERNAL', 'AI trả lời không đúng khuôn. Thử đọc lại.')
  }
  // Pages count from 1: a missing, zero, negative or unreadable number becomes 1.
  const page = (value: unknown) => Math.max(1, Math.trunc(Number(value)) || 1)
  return objects(certs).map((one) => {
    const pageStart = page(one.pageStart)
    const unsure = (Array.isArray(one.uncertainFields) ? one.uncertainFields : []).filter(
      (name) => typeof name === 'string',
    )
    // A date that was written but gives no day is stored empty and its field is added to the
    // unsure ones, so that someone looks at the paper: "một năm" does this. A date that was not
    // written at all is left empty without a mark. The push goes to the new array that filter
    // made, not to the parsed answer.
    const days = (['calibratedAt', 'calibDueAt'] as const).map((field) => {
      const day = dayOf(written(one[field]))
      if (!day && written(one[field])) unsure.push(field)
      return [field, day]
    })
    const verdict = written(one.calibResult)
    // The offset is added only after the end page was compared with the start page, as both still
    // count within the part that was sent. A missing pageEnd thus means a certificate of one page.
    // A verdict other than the three known words becomes '', and a missing or negative cycle
    // becomes 0.
    return {
      ...textsOf(one, texts),
      ...Object.fromEntries(days),
      pageStart: pageStart + offset,
      pageEnd: Math.max(pageStart, page(one.pageEnd)) + offset,
      cycleMonths: Math.max(0, Number(one.cycleMonths) || 0),
      results: objects(one.results).map((point): CalibrationPoint => textsOf(point, ofPoint)),
      calibResult: (['dat', 'khongdat', 'khongketluan'] as const).find((known) => known === verdict) ?? '',
      uncertainFields: unsure,
    }
  })
}
