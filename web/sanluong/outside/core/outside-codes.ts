// The register of gardens that outsiders tap: their codes, their order, and what is asked of a garden before it is saved.
import type { Lot } from '#records/lots'
import type { OutsideGarden } from '#records/outside-gardens'
import { compareText, normCode, plainCode } from '#utils/text'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { NOT_GARDENS } from '#sanluong/transport/core/wex-vehicle'

/** A garden with the code that its document's id gives where the field is missing. */
export type RegisteredGarden = OutsideGarden & { ma: string }
type GardenLot = Partial<Lot> & { idvc_danhmuc_lo: string }

export const isInUse = ({ active }: Pick<OutsideGarden, 'active'>) => active !== false

/** Gardens in use first, then by code: of two gardens with one further code the first has it. */
export const inRegisterOrder = (a: Partial<RegisteredGarden>, b: Partial<RegisteredGarden>) =>
  Number(a.active === false) - Number(b.active === false) || compareText(a.ma, b.ma)

/** A typed code as it is stored: "vđ4" → "VĐ4". */
export const standardCode = (typed: unknown) => plainCode(typed).toUpperCase()

/** Further codes under which the weighbridge may write the garden, from free text. */
export const furtherCodes = (typed: string, own: string) => [
  ...new Set(
    typed
      .split(/[,;\s]+/)
      .map(standardCode)
      .filter((code) => code && code !== own),
  ),
]

/** A lot's certificate in the words of the register; '' when it has none. */
export const certificateOf = ({ chung_chi }: Pick<Lot, 'chung_chi'>) =>
  (chung_chi as string) === 'PEFC' ? '100P' : (chung_chi ?? '')

/** The garden in use, other than this one, that a lot belongs to. */
export function gardenHolding(lot: string, own: string, gardens: readonly RegisteredGarden[]) {
  const isOfLot = (code: string) => lotKeyOf(code) === lotKeyOf(lot)
  return gardens.find((garden) => isInUse(garden) && garden.ma !== own && garden.lo?.some(isOfLot))?.ma
}

/** Which of the lots another garden in use has, or ''. */
export function heldProblem(lots: readonly GardenLot[], own: string, gardens: readonly RegisteredGarden[]) {
  const held = lots.flatMap((lot) => {
    const holder = gardenHolding(lot.idvc_danhmuc_lo, own, gardens)
    return holder ? [`${lotName(lot)} → ${holder}`] : []
  })
  return held.length ? `Lô đang thuộc vườn khác: ${held.join(', ')}. Bỏ tick ở vườn kia trước.` : ''
}

export interface GardenDraft {
  isNew: boolean
  ma: string
  ten: string
  idphongban: string
  idbophan: string
  chungChi: OutsideGarden['chungChi']
  /** False: stopped. Its lots may have gone on to another garden, and it is still paid for what came before. */
  active?: boolean
  /** Ticked lots of the team. */
  lots: readonly GardenLot[]
  /** None of its lots is in the catalogue any more. */
  lotsGone?: boolean
}

const lotName = ({ ten_lo, idvc_danhmuc_lo }: GardenLot) => ten_lo || idvc_danhmuc_lo

/** What is wrong with the garden, or ''. */
export function gardenProblem(
  { isNew, ma, ten, idphongban, idbophan, chungChi, active, lots, lotsGone }: GardenDraft,
  gardens: readonly RegisteredGarden[],
  mayEdit: (team: string) => boolean,
): string {
  if (!/^[\p{Lu}\d]{1,8}$/u.test(ma)) return 'Mã vườn: 1–8 ký tự chữ hoa / số (vd TLL, VĐ4).'
  if (isNew) {
    // The weighbridge would take these ends of a vehicle text for something else.
    if (!/[A-Z]/.test(normCode(ma)) || NOT_GARDENS.has(normCode(ma)))
      return `Mã ${ma} không dùng được: đuôi xe như vậy là số chuyến hoặc chứng chỉ.`
    const known = gardens.find((garden) => normCode(garden.ma) === normCode(ma))
    if (known) return `Mã ${known.ma} đã có — mở dòng đó để sửa.`
  }
  if (!ten) return 'Nhập tên vườn.'
  if (!idphongban) return 'Chọn đội.'
  if (!mayEdit(idphongban)) return 'Anh/chị chỉ được khai vườn ngoài cho đội mình quản lý.'
  if (!idbophan) return 'Chọn điểm tiếp nhận nhận mủ của vườn.'
  if (!lots.length && !lotsGone) return 'Tick ít nhất 1 lô — không có lô thì không truy xuất EUDR được.'
  const held = isInUse({ active }) ? heldProblem(lots, ma, gardens) : ''
  if (held) return held
  const controlled = chungChi === '100P' ? lots.filter((lot) => certificateOf(lot) !== '100P') : []
  if (controlled.length)
    return `Vườn khai 100P nhưng ${controlled.length} lô trong danh mục lô là CS (${controlled.map(lotName).join(', ')}) — sửa chứng chỉ lô trước hoặc khai vườn là CS.`
  return ''
}

/** The lots of a pasted list of names or codes: "Lô 12.1; 12.2". */
export function pastedLots(text: string, lots: readonly GardenLot[]) {
  const found = new Set<string>()
  const missing: string[] = []
  const double: string[] = []
  const pieces = text
    .split(/[,;\n\r\t]+/)
    .map((piece) =>
      piece
        .normalize('NFC')
        .trim()
        .toLowerCase()
        .replace(/^lô\s*/, ''),
    )
    .filter(Boolean)
  for (const piece of pieces) {
    const fitting = lots.filter((lot) =>
      [lot.ten_lo, lot.idvc_danhmuc_lo].some((name) => name?.trim().toLowerCase() === piece),
    )
    if (!fitting.length) missing.push(piece)
    if (fitting.length > 1) double.push(`${piece} (${fitting.length} lô)`)
    for (const lot of fitting) found.add(lot.idvc_danhmuc_lo)
  }
  return { found, missing, double }
}

/** In a garden's note, between who tapped it before and the last day. */
export const HELD_UNTIL = 'nhận khoán đến'
/** "Lê An nhận khoán đến 14/12/2026": what the note says of earlier contractors. */
export const formerHolders = ({ ghiChu }: Pick<RegisteredGarden, 'ghiChu'>) =>
  (ghiChu ?? '')
    .split(';')
    .map((part) => part.trim())
    .filter((part) => part.includes(HELD_UNTIL))
