// The e-office for the procurement page: letters by their subject, and the signed file of one.
import { sendJson } from '#backend/http'
import { EOfficeAway, letterFile, searchLetters } from '#backend/outside/eoffice'
import { type Call, only, plainRequest, sentText } from '#backend/functions/registry'

const buyers = only((ask) => ask.sees('open.hosomuasam'), 'Bạn chưa được dùng ứng dụng Hồ sơ mua sắm.')
/** Files are fetched to become signed copies of a package. */
const writers = only((ask) => ask.may('open.hosomuasam'), 'Bạn chỉ được xem hồ sơ mua sắm.')

/** 503 with its reason while the e-office cannot be reached. */
const reachable = (run: (call: Call) => Promise<unknown>) => async (call: Call) => {
  try {
    return await run(call)
  } catch (error) {
    if (!(error instanceof EOfficeAway)) throw error
    sendJson(call.response, 503, { ok: false, loi: error.message })
  }
}

plainRequest(
  'eofficeTim',
  buyers,
  reachable(async ({ data, backend }) => {
    return { ok: true, ds: await searchLetters(backend, sentText(data.tim, 120)) }
  }),
)

plainRequest(
  'eofficeTep',
  writers,
  reachable(async ({ data, backend, response }) => {
    const file = await letterFile(backend, sentText(data.id, 200))
    if (!file) return sendJson(response, 404, { ok: false, loi: 'văn bản này chưa có file đã ký trên eOffice' })
    response.writeHead(200, { 'content-type': file.type, 'x-content-type-options': 'nosniff' })
    response.write(file.bytes)
  }),
)
