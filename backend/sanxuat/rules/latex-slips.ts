// The slips by which latex leaves its storage lots. A slip and its lots are written together, and say the same.
import { EXPORT_SLIPS, type ExportSlip, FAC, type LotExport } from '#records/latex-workbook'
import { SLIP_FIELDS } from '#records/latex-workbook-fields'
import { sum } from '#utils/numbers'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { colleagues } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'
import { isOwnName, lotAfter, mayInLatex } from './latex-rows'
import { leavesOnce } from './left-once'

/**
 * Null stands for the side that does not exist: before a slip is made, or after it is deleted.
 */
type Slip = Partial<ExportSlip> | null
/**
 * Rows without a lot drop out. A lot in two rows comes twice, which only repeats its check.
 */
const lotsOf = (slip: Slip) => (slip?.rows ?? []).flatMap(({ loId }) => loId || [])

/** Does the lot say of a slip what that takes of it? In whole kilograms. */
export function tellsOfSlip(entry: LotExport | undefined, slip: Slip, lot: string): boolean {
  // Rows of the same lot are added up first and rounded once: 100.4 and 100.4 kg make 201, while
  // rounding each would give 200. No entry and no rows agree with each other; an entry without
  // rows, or rows without an entry, do not.
  const rows = (slip?.rows ?? []).filter(({ loId }) => loId === lot)
  if (!entry || !rows.length) return !entry && !rows.length
  return entry.kg === Math.round(sum(rows.map(({ kg }) => kg))) && entry.ngay === slip!.ngay
}

/**
 * Lots of the old slip are checked along with those of the new one, so a lot that was struck from
 * the slip must lose its entry too. When the slip is deleted, `is` is null and none of its lots
 * may still name it.
 */
function fitsItsLots({ id, doc: was, next: is, after }: Ask<ExportSlip>) {
  // A lot that no longer exists after the commit is passed over.
  const lots = [...lotsOf(was), ...lotsOf(is)].flatMap((lot) => lotAfter({ after }, lot) ?? [])
  return lots.every((lot) =>
    insist(
      tellsOfSlip(lot.xuat?.[id], is, lot.id),
      `Lô ${lot.code} không khớp phiếu này: tải lại trang rồi ghi lại phiếu.`,
    ),
  )
}

/** Why a slip is refused. */
const keepsSlip = holdsAll<Ask<ExportSlip>>({
  'whoever keeps the slips writes it': (ask) =>
    mayInLatex(ask, !ask.next ? 'delete' : ask.doc ? 'edit' : 'create', 'xuat'),
  'two people who write a slip at once are proposed the same number: one of them gets it': (ask) =>
    insist(!twins(ask, EXPORT_SLIPS, 'so').length, `Số phiếu ${ask.next?.so} đã tồn tại`),
  'everybody writes in his own name': (ask) =>
    insist(
      !ask.next || (ask.next.factory === FAC && isOwnName(ask, ask.next.suaBoi)),
      'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.',
    ),
  'its lots say the same': fitsItsLots,
  'its latex leaves once: under another delivery it is other latex than in its containers': (ask) =>
    lotsOf(ask.next).every((lot) => leavesOnce(ask, lot)),
})

export const rules: Rules = {
  [EXPORT_SLIPS]: { holds: SLIP_FIELDS, read: colleagues, write: keepsSlip },
}
