// Without a hosted model: request letters that came as text are read by the form in which the page prints them. A line
// "Ký số: Tổng Giám đốc Lê Văn A" stands for a signature. Scans are pictures, and are refused as unread.
import { scriptAnswers } from '#backend/outside/ai'
import { onFileThread } from '#backend/threads/index'
import { wholeRows } from '#backend/functions/printed-rows'

const units =
  'ram|gram|cây|cái|chiếc|hộp|cuốn|quyển|xấp|cuộn|thỏi|lọ|vỉ|chai|bình|bịch|gói|bộ|tờ|thùng|túi|lít|kg|đôi|bản|trang'
const cells = `(${units}) ([\\d.,]+)(?: (.*))?`
const row = new RegExp(`^(\\d+) (.+) ${cells}$`, 'i')
const title =
  /^(phó tổng giám đốc|tổng giám đốc|chánh văn phòng|trưởng (?:phòng|đơn vị)|phó phòng|đội trưởng|quản đốc)\s*/i

/** Nothing where no request letter stands on the pages. */
export function printedRequest(pages: string) {
  const text = pages.normalize('NFC')
  const after = (name: RegExp) => name.exec(text)?.[1]?.trim() ?? ''
  const day = /ngày\s+(\d+)\s+tháng\s+(\d+)\s+năm\s+(\d{4})/i.exec(text)?.slice(1) ?? []
  const printed = text.split('\n').map((line) => line.replace(/\s+/g, ' ').trim())
  const lines = wholeRows(printed, cells)
  const items = lines.flatMap((line) => {
    const [, stt, ten_hang, dvt, so_luong, ghi_chu = ''] = row.exec(line) ?? []
    return stt ? [{ stt, ten_hang, dvt, so_luong, ghi_chu }] : []
  })
  if (!/đề nghị/i.test(text) || (!items.length && !/V\/v/.test(text))) return undefined
  const signers = lines.flatMap((line) => {
    const who = /^(?:ký số|ký bởi|người ký)\s*:\s*(.+)$/i.exec(line)?.[1]
    if (!who) return []
    return [{ chuc_danh: title.exec(who)?.[1] ?? '', ho_ten: who.replace(title, ''), co_chu_ky: true }]
  })
  const about = after(/(V\/v.+)/)
  return {
    ma_dk: after(/(VPP-\d{4}-\w{4})/),
    don_vi: after(/Đơn vị đề nghị\s*:\s*(.+)/i),
    so_van_ban: after(/Số\s*:\s*(\d\S*)/),
    ngay_van_ban: day.map((part) => part.padStart(2, '0')).join('/'),
    trich_yeu: about,
    ky_han: /(quý|tháng|năm) [\d/]+/i.exec(about)?.[0] ?? '',
    loai_de_nghi: /photo|in ấn/i.test(about) ? 'photo_in_an' : 'mua_vpp',
    co_duyet_lanh_dao: signers.some(({ chuc_danh }) => /tổng giám đốc/i.test(chuc_danh)),
    nguoi_lap: after(/Người (?:đăng ký|lập|đề nghị)\s*:\s*(.+)/i),
    nguoi_ky: signers,
    mat_hang: items,
    ghi_chu_ai: '',
  }
}

export const readRequest = onFileThread(import.meta.url, 'readRequest', async (base64: string) => {
  const { pageTexts } = await import('#utils/papers/pdf-reading')
  const read = printedRequest((await pageTexts(Buffer.from(base64, 'base64'))).join('\n'))
  return read && JSON.stringify(read)
})

scriptAnswers('vpp', ({ files: [letter] = [] }) =>
  letter?.mimeType === 'application/pdf' ? readRequest(letter.base64) : undefined,
)
