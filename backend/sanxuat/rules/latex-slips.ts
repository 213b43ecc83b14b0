// The slips by which latex leaves its storage lots. A slip and its lots are written together, and say the same.
import { EXPORT_SLIPS, type ExportSlip, FAC, type LotExport } from '#records/latex-workbook'
import { SLIP_HELD } from '#records/latex-workbook-held'
import { sum } from '#utils/numbers'
import { isRenamed, withCode } from '#backend/rules/codes'
import { type Condition, meets } from '#backend/rules/conditions'
import type { Rules } from '#backend/rules/index'
import { staff } from '#backend/rules/people'
import { isOwnName, lotAfter, may } from './latex-rows'
import { leavesOnce } from './left-once'

type Slip = Partial<ExportSlip> | null
const lotsOf = (slip: Slip) => (slip?.rows ?? []).flatMap(({ loId }) => loId || [])

/** Does the lot say of a slip what that takes of it? In whole kilograms. */
export function tellsOfSlip(entry: LotExport | undefined, slip: Slip, lot: string): boolean {
  const rows = (slip?.rows ?? []).filter(({ loId }) => loId === lot)
  if (!entry || !rows.length) return !entry && !rows.length
  return entry.kg === Math.round(sum(rows.map(({ kg }) => kg))) && entry.ngay === slip!.ngay
}

/** Why a slip is refused, beside what its lots say of latex that leaves (`latex-lots`). */
const CONDITIONS: readonly Condition<{ was: Slip; is: Slip }>[] = [
  // Two people who write a slip at once are proposed the same number.
  ({ is }, ask) =>
    isRenamed(ask, 'so') && withCode(ask, EXPORT_SLIPS, 'so', is!.so).length > 0 && `Số phiếu ${is!.so} đã tồn tại`,

  ({ is }, ask) =>
    !!is &&
    !(is.factory === FAC && isOwnName(ask, is.suaBoi)) &&
    'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.',

  ({ was, is }, ask) => {
    const lots = [...lotsOf(was), ...lotsOf(is)].flatMap((id) => lotAfter(ask, id) ?? [])
    const other = lots.find((lot) => !tellsOfSlip(lot.xuat?.[ask.id], is, lot.id))
    return other && `Lô ${other.code} không khớp phiếu này: tải lại trang rồi ghi lại phiếu.`
  },
]

export const rules: Rules = {
  [EXPORT_SLIPS]: {
    read: (ask) => !!staff(ask),
    holds: SLIP_HELD,
    write(ask) {
      const [was, is] = [ask.doc, ask.next] as [Slip, Slip]
      return (
        may(ask, !is ? 'delete' : was ? 'edit' : 'create', 'xuat') &&
        meets({ was, is }, ask, CONDITIONS) &&
        lotsOf(is).every((lot) => leavesOnce(ask, lot)) // under another delivery it is other latex than in its containers
      )
    },
  },
}
