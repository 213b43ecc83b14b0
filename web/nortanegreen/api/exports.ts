// The dossier's files: the server makes them, the browser downloads them.
import { callFunction } from '#utils/server/functions'
import type { ExportAnswer, ExportRequest } from './contract'

/** The function stands there alone, not with the others. */
const REGION = 'asia-southeast1'
/** Browsers drop downloads that begin at once. */
const GAP_MS = 400

function download(name: string, address: string) {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.hidden = true
  document.body.append(link)
  link.click()
  link.remove()
}

/** Links of this visit, by file name; the server keeps the files for 24 hours. */
const made = new Map<string, string>()

export async function goiXuat(
  dinh_dang: ExportRequest['dinh_dang'],
  period: number,
  ma_san_pham: string | null = null,
  tuy_chon: ExportRequest['tuy_chon'] = {},
) {
  const request: ExportRequest = { dinh_dang, du_an_id: String(period), ma_san_pham, tuy_chon }
  const { tep } = await callFunction<ExportAnswer>('cfpXuatHoSo', request, REGION)
  for (const [at, { ten, lien_ket }] of tep.entries()) {
    made.set(ten, lien_ket)
    if (at) setTimeout(() => download(ten, lien_ket), at * GAP_MS)
    else download(ten, lien_ket)
  }
  return tep.map(({ ten }) => ten)
}

export function downloadAgain(name: string) {
  const address = made.get(name)
  if (!address) throw new Error('Tệp này không còn, hãy xuất lại')
  download(name, address)
}
