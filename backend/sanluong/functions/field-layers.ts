// What the layers of the garden map ask outside the company: pictures of cameras, routes of vehicles, satellite pictures.
import { cameraDevices, takePicture } from '#backend/outside/cameras'
import { findScenes, sampleTile, tileAddress } from '#backend/outside/satellite'
import { NotConnected } from '#backend/outside/stand-ins'
import { vehicleRoutes } from '#backend/outside/vehicles'
import { staff } from '#backend/rules/people'
import { type Camera, CAMERAS } from '#records/cameras'
import { maySeeAllTeams, maySeeRoutes } from '#sanluong/core/rights'
import { isDay } from '#utils/dates'
import { isDocumentId } from '#utils/text'
import {
  callable,
  everybody,
  FunctionError,
  only,
  plainRequest,
  staffOnly,
  sentText,
} from '#backend/functions/registry'

/** Says to the page that the service outside did not answer; the log has the reason. */
async function outside<Answer>(what: string, work: Promise<Answer>): Promise<Answer> {
  // The await is needed: returning the bare promise would let its failure pass by the catch below.
  try {
    return await work
  } catch (error) {
    // This error goes on unchanged and unlogged, so the caller gets its own message instead of the
    // general one.
    if (error instanceof NotConnected) throw error
    console.error(`[${what}]`, error)
    throw new FunctionError('UNAVAILABLE', `${what} không trả lời — thử lại sau ít phút.`)
  }
}

callable('sanluongCamThietBi', staffOnly, async () => {
  return { thietBi: await outside('Dịch vụ camera', cameraDevices()) }
})

callable('sanluongCamSnap', staffOnly, async (call) => {
  const id = sentText(call.data.camId)
  // The id is checked before it becomes part of a path; a bad id and an unknown camera get the
  // same answer.
  const camera = isDocumentId(id) ? call.backend.documents.get<Camera>(`${CAMERAS}/${id}`) : null
  if (!camera) throw new FunctionError('NOT_FOUND', 'Không có camera này.')
  if (!camera.serial) throw new FunctionError('FAILED_PRECONDITION', 'Camera này chưa có số sê-ri')
  // What goes to the service is the stored record, not anything else the page sent.
  return outside('Camera', takePicture(camera))
})

/**
 * An auditor may see routes by his role alone. For others maySeeRoutes decides, and is also told
 * whether they see all teams. Who is not staff is refused.
 */
const routesOnly = only((ask) => {
  const person = staff(ask)
  return !!person && (person.role === 'auditor' || maySeeRoutes(person, maySeeAllTeams(person)))
}, 'Bạn chưa được cấp quyền xem lộ trình xe.')
callable('dieuXeLoTrinh', routesOnly, async ({ backend, data }) => {
  // Checked ahead of the call outside, so that a wrong day is not reported as a service that does
  // not answer.
  if (!isDay(data.ngay)) throw new FunctionError('INVALID_ARGUMENT', 'Ngày không hợp lệ (YYYY-MM-DD).')
  return { taixe: await outside('Dịch vụ lộ trình xe', vehicleRoutes(backend, data.ngay)) }
})

plainRequest('veTinhKhoAnh', staffOnly, (call) => {
  return outside('Kho ảnh vệ tinh', findScenes(call.data))
})

// A map asks for its tiles without a token; they show nothing of the company.
plainRequest('veTinhManh', everybody, ({ url, response }) => {
  const [item = '', z = '', x = '', y = ''] = ['item', 'z', 'x', 'y'].map((name) => url.searchParams.get(name) ?? '')
  // The text itself is tested, since Number would also take 1e3, and would make 0 of a missing
  // value. Zoom levels go from 0 to 22.
  if (![z, x, y].every((value) => /^\d{1,7}$/.test(value)) || Number(z) > 22)
    throw new FunctionError('INVALID_ARGUMENT', 'No tile')
  const address = tileAddress({ item, z, x, y })
  // MAU_2026-03-01 becomes 2026-03-01; an item without this prefix stays as it is.
  const day = item.replace(/^MAU_/, '')
  // Where there is an address, the browser fetches the picture there itself. Otherwise the item
  // has to hold a real day, for which a tile is drawn here.
  if (address) response.writeHead(302, { location: address })
  else if (!isDay(day)) throw new FunctionError('NOT_FOUND', 'No picture')
  else {
    const tile = sampleTile(day, Number(z), Number(x), Number(y))
    // The browser may keep a drawn tile for 86400 seconds, which is one day.
    response.writeHead(200, { 'content-type': 'image/svg+xml; charset=utf-8', 'cache-control': 'max-age=86400' })
    response.write(tile)
  }
  response.end()
})
