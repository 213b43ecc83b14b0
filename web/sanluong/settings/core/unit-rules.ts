// What two units may never share: their code, their name, and the letters by which the lots of a team are found.
import { type ReceptionPoint, type Unit, unitPrefix } from '#records/units'
import { unaccented } from '#utils/text'

const plain = (text: string | undefined) => unaccented(text ?? '').replace(/\s+/g, '')

/** Who had this name before: the weighbridge, and what it wrote in former months, tell teams apart by their names alone. */
export const formerlyNamed = (name: string, others: readonly Partial<Unit>[]) =>
  others.find(({ tenCu }) => tenCu?.some((one) => plain(one) === plain(name)))

/** In words; '' when nothing speaks against it. Only what differs from `before` is asked. */
export function unitFault(
  unit: Partial<Unit>,
  others: readonly Partial<Unit>[],
  before?: Partial<Unit> | null,
): string {
  const named = (other: Partial<Unit>) => other.ten_doi || other.idphongban || ''
  const code = plain(unit.idphongban)
  const sameCode = !before && code ? others.find((other) => plain(other.idphongban) === code) : undefined
  if (sameCode) return `Mã ${unit.idphongban!} trùng với ${sameCode.idphongban!} (${named(sameCode)}).`

  const name = plain(unit.ten_doi)
  const isRenamed = !!name && name !== plain(before?.ten_doi)
  const sameName = isRenamed ? others.find((other) => plain(other.ten_doi) === name) : undefined
  if (sameName) return `Đã có đơn vị tên ${named(sameName)} (mã ${sameName.idphongban!}).`

  const prefix = unitPrefix(unit)
  if (!prefix || prefix === unitPrefix(before ?? {})) return ''
  if (!/^\p{L}[\p{L}\d]{0,5}$/u.test(prefix)) return 'Tiền tố mã lô: 1–6 chữ cái hoặc số, bắt đầu bằng chữ (vd VA).'
  const same = others.find((other) => unitPrefix(other) === prefix)
  if (same) return `Tiền tố ${prefix} là của ${named(same)}.`
  // "V" would also find the lots of "VA".
  const near = others.find((other) => {
    const taken = unitPrefix(other)
    return !!taken && (taken.startsWith(prefix) || prefix.startsWith(taken))
  })
  return near ? `Tiền tố ${prefix} dễ lẫn với ${unitPrefix(near)} của ${named(near)}.` : ''
}

/** The same for teams: harvest, plans and pay of its years are found by the code. */
export function takenUnitCode(unit: Partial<Unit>, former: Partial<Unit>): string {
  if ([former.ten_doi, ...(former.tenCu ?? [])].some((name) => plain(name) === plain(unit.ten_doi))) return ''
  return `Mã ${unit.idphongban!} là của đội đã xóa ${former.ten_doi || ''}: sản lượng cũ còn mang mã này. Dùng mã khác.`
}

/**
 * Slips of a deleted point still bear its code, and would be those of whichever point got it next. The same point may come
 * back. In words; '' when nothing speaks against it.
 */
export function takenPointCode(
  point: Pick<ReceptionPoint, 'idbophan' | 'idphongban' | 'ten_to'>,
  former: Partial<ReceptionPoint>,
): string {
  if (point.idphongban === former.idphongban && plain(point.ten_to) === plain(former.ten_to)) return ''
  return `Mã ${point.idbophan} là của điểm đã xóa ${former.ten_to || ''}: phiếu cân cũ còn mang mã này. Dùng mã khác.`
}
