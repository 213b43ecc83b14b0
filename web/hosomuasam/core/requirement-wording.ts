// The column "Yêu cầu kỹ thuật" of the invitation to quote: what the AI is asked, how its answer is taken, what is missing.
import type { Finding, ProcurementPackage } from '#records/procurement'
import { dinhDangSo } from './numbers'
import { ycKyThuat } from './requirements'

/** Names all goods with what the quotations say of them. */
export function deBaiYcKt({
  ten_goi,
  items,
  bao_gia,
}: Pick<ProcurementPackage, 'ten_goi' | 'items' | 'bao_gia'>): string {
  const blocks = items.map(({ ten, dvt, sl, kt }, at) => {
    const said = (kt ?? []).flatMap((text, j) =>
      text?.trim() ? `   · ${bao_gia?.[j]?.ten?.trim() || `Báo giá ${j + 1}`} ghi: ${text.trim()}` : [],
    )
    return [`${at + 1}. ${ten} | ĐVT: ${dvt} | SL: ${dinhDangSo(sl)}`, ...said].join('\n')
  })
  return `Gói thầu: ${ten_goi}\nDanh mục hàng:\n${blocks.join('\n')}`
}

/** The texts of `n` items; '' for those that the answer leaves out. */
export function chuanHoaYcKt(raw: unknown, n: number): string[] {
  const found = Array.from({ length: n }, () => '')
  const list = (raw as { yc?: unknown } | null)?.yc
  for (const [at, entry] of (Array.isArray(list) ? list : []).entries()) {
    const { stt, yc } = (entry ?? {}) as { stt?: unknown; yc?: unknown }
    const number = Number(stt)
    const item = Number.isInteger(number) && number >= 1 ? number - 1 : at
    const text = typeof yc === 'string' ? yc.trim() : ''
    if (item >= n || !text) continue
    found[item] = text.startsWith('-') ? text : `- ${text.replace(/^[–•]\s*/, '')}`
  }
  return found
}

export function kiemYcKyThuat(g: ProcurementPackage): Finding[] {
  const items = (g.items ?? []).filter(({ ten }) => ten.trim())
  if (g.hinh_thuc === 'duoi_50' || !items.length) return []
  const { bestColumn, texts } = ycKyThuat({ ...g, items })
  const missing = texts.flatMap((text, at) => (text ? [] : at + 1))
  if (!missing.length) return []
  const place = missing.length === items.length ? 'mọi dòng hàng' : `dòng ${missing.join(', ')}`
  const what = `Thư mời báo giá: cột “Yêu cầu kỹ thuật” đang trống ở ${place}`
  const noi =
    bestColumn === null
      ? `${what} — gõ vào ô dưới tên hàng, hoặc đọc đủ báo giá để app lấy thông số theo báo giá thấp nhất.`
      : `${what} — không báo giá nào có thông số cho các dòng này (báo giá đọc trước 12/10/2026 chưa lấy thông số). ` +
        'Bấm 🤖 Đọc báo giá lại rồi Áp dụng, hoặc gõ vào ô dưới tên hàng.'
  return [{ muc: 'luuy', nhom: 'Hàng hoá', noi }]
}
