// Kinds of documents by their keys: the built-in ones, and how a typed key is spelt.

export type Category = 'external' | 'internal'
export type Labels = Record<string, string>

/** Documents of the register. */
export const DEFAULT_EXT_TYPES: Labels = {
  luat: 'Luật',
  boluat: 'Bộ luật',
  phaplenh: 'Pháp lệnh',
  nghiquyet: 'Nghị quyết',
  nghidinh: 'Nghị định',
  quyetdinh: 'Quyết định',
  chithi: 'Chỉ thị',
  thongtu: 'Thông tư',
  thongtulientich: 'Thông tư liên tịch',
  quychuan: 'Quy chuẩn, tiêu chuẩn',
  congvan: 'Công văn',
}

/** The company's own documents. */
export const DEFAULT_INT_TYPES: Labels = {
  quydinh: 'Quy định',
  quyche: 'Quy chế',
  noiquy: 'Nội quy',
  quytrinh: 'Quy trình',
  huongdan: 'Hướng dẫn',
  quyetdinh: 'Quyết định',
  thongbao: 'Thông báo',
}

/** Citations that name no type of document. They are no types themselves, and never stored. */
export const REFERENCE_KINDS: Labels = { dieu: 'Điều/Khoản', shortref: 'Tham chiếu', sohieu: 'Số hiệu' }

const builtIn = { external: DEFAULT_EXT_TYPES, internal: DEFAULT_INT_TYPES }
export const isBuiltIn = (category: Category, key: string) => Object.hasOwn(builtIn[category], key)

/** "Quy định 2" → "quynh2"; the store keeps names between double underscores for itself. */
export const typeKey = (typed: string) =>
  typed
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, '')
    .replace(/^__(.*)__$/, '$1')
