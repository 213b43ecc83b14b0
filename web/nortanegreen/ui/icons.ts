// `BT`: the pictures of the footprint's screens, by their keys.
import { html } from 'lit-html'
import { publish } from '#utils/modules'

const PICTURES: Record<string, string> = {
  'diem-nong': '🔥',
  'do-nhay': '🎚️',
  'bat-dinh': '📐',
  'so-sanh': '⚖️',
  'xuat-ho-so': '📦',
  'lich-su': '🕘',
  lci: '📋',
  'bieu-mau': '📝',
  'nhap-excel': '📥',
  'san-pham': '🏷️',
  'he-so': '🧮',
  'bang-chung': '🗂️',
  'vet-kiem-toan': '🔎',
  'chong-trung': '🧬',
  qa: '✅',
  'ra-soat': '🚩',
  'chat-luong': '⭐',
  'cham-diem': '🖊️',
  'doanh-nghiep': '🏢',
  'muc-tieu': '🎯',
  'tai-khoan': '👤',
}

export const icons = {
  // A key without a picture gets the seedling instead of failing. Screen readers skip the picture,
  // so whatever it stands for must also be said in words beside it.
  ve: (key: string) => html`<span aria-hidden="true">${PICTURES[key] ?? '🌱'}</span>`,
}
publish({ BT: icons })
