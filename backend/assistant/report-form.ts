// What the assistant's reports can show, and their page for the printer. Threads load it: it knows no documents.
import { LOAI, latexNames } from '#records/weighings'
import type { Grouping } from '#utils/assistant/protocol'
import { escapeHtml } from '#utils/html'

export interface Period {
  tu: string
  den: string
  /** Name of a team; empty: all that the person sees. */
  doi: string
  /** Name of a reception point. */
  to: string
}
export type Row = Record<string, string | number>

const dry = {
  ...Object.fromEntries(LOAI.map((kind) => [kind, `${latexNames[kind]} (kg khô)`])),
  tong: 'Tổng quy khô (kg)',
}
const fresh = { ...Object.fromEntries(LOAI.map((kind) => [kind, `${latexNames[kind]} (kg tươi)`])), tsc: 'TSC (%)' }

/** What a report of each kind can show, by field. */
export const FIELDS: Record<Grouping, Record<string, string>> = {
  doi: { doi: 'Đội', ...dry },
  ngay: { ngay: 'Ngày', ...dry },
  cong_nhan: { ma: 'Mã công nhân', ten: 'Họ tên', diem: 'Điểm tiếp nhận', ...dry },
  lo: { lo: 'Lô', doi: 'Đội', dienTich: 'Diện tích (ha)', ...dry, nangSuat: 'Năng suất (kg/ha)' },
  xe: { ngay: 'Ngày', xe: 'Xe', chuyen: 'Chuyến', diem: 'Điểm tiếp nhận', ...fresh },
  thu_mua: { donVi: 'Đơn vị', ...dry },
}
/** Sums of these say nothing. */
export const notAdded = ['tsc', 'nangSuat', 'chuyen']

/** A complete page for the printer. `body` is markup. */
export const pageOf = (title: string, body: string) =>
  `<!doctype html><html lang="vi"><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'"><title>${escapeHtml(title)}</title><style>
@page{size:A4 landscape;margin:12mm}body{font:11pt "Times New Roman",serif}h1{font-size:15pt;margin:0}
table{border-collapse:collapse;width:100%;margin-top:4mm}th,td{border:1px solid #555;padding:1mm 2mm}thead{display:table-header-group}
tr{break-inside:avoid}th{background:#eee}.so{text-align:right}.cong tr:last-child td{font-weight:bold}td.tron{border:0}</style></head><body>
${body}</body></html>`
