// How findings of the package checks are read: in short, to which step they belong, and where they are mended.
import { DATED_DOCUMENTS } from '#hosomuasam/constants'
import type { Finding } from '#records/procurement'
import type { Target } from './steps'

/** The fault in short, and what explains it or says where it is mended: "Chưa có người ký — chọn ở thẻ …". */
export function tachTomTat(text: string): [tomTat: string, giaiThich: string] {
  // Only the first dash between spaces splits the text, so "A — B — C" gives "A" and "B — C"; the
  // 3 skips the dash and both its spaces. Text without one comes back whole, with an empty
  // explanation.
  const at = text.indexOf(' — ')
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + 3)]
}

type Read = Pick<Finding, 'nhom' | 'noi'>
const aboutVat = (text: string) => text.includes('thuế suất') || text.includes('VAT')
const OUT_OF_PLAN = 'phát sinh ngoài kế hoạch'
const YEAR_PLAN = 'kế hoạch mua sắm năm'

/**
 * Keys must equal nhom letter for letter, since a group not found here counts as step 0. For two
 * groups the wording of noi decides, so rewording such a message can move it to another step.
 */
const STEPS: Record<string, (noi: string) => number> = {
  'Hàng hoá': (text) => (aboutVat(text) ? 2 : 1),
  'Báo giá': () => 2,
  'Báo giá độc lập': () => 2,
  'Chứng cứ': () => 2,
  'Chia nhỏ gói': () => 2,
  'Hình thức': (text) => (text.includes(YEAR_PLAN) || text.includes(OUT_OF_PLAN) ? 3 : 2),
  Tiền: () => 4,
  'Thanh toán': () => 4,
  'Nhà thầu': () => 4,
}
/** Of the six steps; 0 for what concerns all of them. */
export const buocCuaLoi = ({ nhom, noi }: Read): number => STEPS[nhom]?.(noi) ?? 0

/** Where a group is worked on. */
export const TAB_OF_GROUP: Record<string, string> = {
  'Hàng hoá': 'hang',
  'Báo giá': 'hang',
  'Báo giá độc lập': 'hang',
  'Chứng cứ': 'hang',
  Tiền: 'hang',
  'Thanh toán': 'hd',
  'Hoá đơn': 'tt',
  'Nhà thầu': 'hd',
  'Số văn bản': 'vb',
  Ngày: 'vb',
  'Bản ký': 'vb',
}

/**
 * The first word found in the text wins, so order matters. The tax code stands twice because the
 * search heeds capitals.
 */
const CONTRACTOR: [word: string, field: string][] = [
  ['tên', 'ten'],
  ['địa chỉ', 'dc'],
  ['mã số thuế', 'mst'],
  ['Mã số thuế', 'mst'],
  ['người đại diện', 'dd'],
  ['số tài khoản', 'tk'],
  ['ngân hàng', 'nh'],
]

/** The code of the document that a text names first. */
function documentIn(text: string) {
  const lower = text.toLocaleLowerCase('vi')
  const found = DATED_DOCUMENTS.map(([code, name]) => ({ code, name, at: lower.indexOf(name.toLocaleLowerCase('vi')) }))
  // The earliest mention wins. Where two names start at the same place, the longer one does, or a
  // name that begins with another would be taken for the shorter.
  return found.filter(({ at }) => at >= 0).sort((a, b) => a.at - b.at || b.name.length - a.name.length)[0]?.code
}

export function oCuaLoi({ nhom, noi }: Read): Target {
  const has = (text: string) => noi.includes(text)
  // Texts count goods from 1, paths from 0: "Mục 3" gives items.2. Without a number it is the
  // first line, and Math.max keeps "Mục 0" from becoming items.-1.
  const line = `items.${Math.max(0, Number(/Mục (\d+)/.exec(noi)?.[1] ?? 1) - 1)}`
  const ofDocument = (part: 'so' | 'ngay') => {
    const code = documentIn(noi)
    return code ? { tab: 'vb', path: `${part}.${code}` } : { tab: 'vb' }
  }
  switch (nhom) {
    case 'Hàng hoá': {
      if (has('Chưa có mặt hàng')) return { tab: 'hang', buttonId: 'btnThemDong' }
      // Tax is tested first, with the same test as in STEPS, so a text sent to step 2 for its tax
      // also opens the tax field.
      const field = aboutVat(noi) ? 'vat' : has('đơn vị tính') ? 'dvt' : has('số lượng') ? 'sl' : 'ten'
      return { tab: 'hang', path: `${line}.${field}` }
    }
    case 'Báo giá':
      // Only a number at the very start counts here: "Báo giá 2 … Mục 3" leads to items.2.g.1.
      return { tab: 'hang', path: `${line}.g.${Number(/^Báo giá (\d)/.exec(noi)?.[1] ?? 1) - 1}` }
    case 'Tiền':
      return { tab: 'hang', path: `${line}.dg` }
    case 'Hình thức':
      return { tab: 'chung', path: has(OUT_OF_PLAN) ? 'ps_lydo' : has(YEAR_PLAN) ? 'kh_ms.so' : 'hinh_thuc' }
    case 'Chia nhỏ gói':
      return { tab: 'chung', path: 'hinh_thuc' }
    case 'Thanh toán':
      return { tab: 'hd', buttonId: 'chonNhanhTT' }
    case 'Hoá đơn':
      return { tab: 'tt', path: 'hoa_don.so' }
    case 'Báo giá độc lập':
    case 'Chứng cứ':
      // Here the number may stand anywhere and the first one counts: "Giá báo giá 3 … = giá báo
      // giá 1" from kiemBaoGiaDocLap opens bao_gia.2.ten.
      return { tab: 'hang', path: `bao_gia.${Number(/[Bb]áo giá (\d)/.exec(noi)?.[1] ?? 1) - 1}.ten` }
    case 'Nhà thầu':
      if (has('đối chiếu')) return { tab: 'hd', buttonId: 'btnDaDoiChieu' }
      return { tab: 'hd', path: `ncc.${CONTRACTOR.find(([word]) => has(word))?.[1] ?? 'ten'}` }
    case 'Số văn bản':
      return ofDocument('so')
    case 'Bản ký':
      return ofDocument('ngay')
    case 'Ngày':
      // The two deadlines have fields of their own, so they are tested before the text is searched
      // for a document's name.
      if (has('Hạn nhận báo giá')) return { tab: 'vb', path: 'tm.han' }
      return has('Hạn phản hồi') ? { tab: 'vb', path: 'yc_han' } : ofDocument('ngay')
    default:
      return { tab: 'chung' }
  }
}
