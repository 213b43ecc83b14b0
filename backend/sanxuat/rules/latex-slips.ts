// The slips by which latex leaves its storage lots, which say the same of them.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { EXPORT_SLIPS, type ExportSlip, FAC, type LotExport, type SlipRow } from '#records/latex-workbook'
import { SLIP_HELD } from '#records/latex-workbook-held'
import { isDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { isRenamed, withCode } from '#backend/rules/codes'
import { codeKey } from '#utils/text'
import { isFactoryAdmin } from './factory-rights'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { isOwnName, may, lotAfter } from './latex-rows'
import { leavesOnce } from './left-once'
import { isLight, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

/** What a lot says of a slip: the whole kilograms that it takes, with its day, number and customer. */
export function entryOf(slip: Data | null, lot: string): LotExport | undefined {
  const { rows = [], ngay = '', so, khachHang } = (slip ?? {}) as Partial<ExportSlip>
  const own = rows.filter(({ loId }) => loId === lot)
  return own.length ? { ngay, kg: Math.round(sum(own.map(({ kg }) => kg))), so, khach: khachHang } : undefined
}
/** An entry without a word would still be drawn, as one of no slip. */
export const tellsSame = (one: LotExport | undefined, other: LotExport | undefined) =>
  !one === !other &&
  (['ngay', 'kg', 'so', 'khach'] as const).every((name) => (one?.[name] ?? null) === (other?.[name] ?? null))

/** What a slip took may lie in containers of its delivery; under another one it is other latex. */
function keepsDelivery(ask: Ask) {
  const { doc, next } = ask
  if (!doc || !next || (codeKey(doc.chiThi) === codeKey(next.chiThi) && doc.khachHang === next.khachHang)) return true
  const lots = new Set(((next as unknown as ExportSlip).rows ?? []).flatMap(({ loId }) => loId || []))
  return [...lots].every((lot) => leavesOnce(ask, lot))
}

/** The lots of a slip name it with what it takes, and its rows name them as they are. */
function isTaken(ask: Ask) {
  const { id, doc, next } = ask
  const [old, now] = [doc, next].map((slip) => (slip as ExportSlip | null)?.rows ?? []) as [SlipRow[], SlipRow[]]
  const lotOf = ({ loId }: SlipRow) => (loId ? lotAfter(ask, loId) : null)
  const known = now.every((row) => {
    const lot = lotOf(row)
    const isAsItIs = lot?.loai === row.loai && (lot?.code ?? null) === (row.code ?? null)
    return (!!lot && isAsItIs) || old.some((one) => isDeepStrictEqual(one, row))
  })
  const taken = [...old, ...now].every((row) => {
    const lot = lotOf(row)
    return !lot || tellsSame(lot.xuat?.[id], entryOf(next, lot.id))
  })
  return noted(known, 'a row that does not name its lot as it is') && noted(taken, 'lots that say something else')
}

/** Letters of a slip with a row for each truck. */
const LONGEST_SLIP = 60_000
/** A slip of this factory with a number, by who writes it. */
function isSigned(ask: Ask) {
  const { doc, next } = ask
  if (!next) return true
  const isOwn = isOwnName(ask, next.suaBoi) && (doc ? next.taoBoi === doc.taoBoi : isOwnName(ask, next.taoBoi))
  return (
    noted(
      next.factory === FAC && !!next.so && isDay(next.ngay) && isLight(ask, LONGEST_SLIP),
      'no slip of this factory',
    ) && insist(isOwn, 'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.')
  )
}

/** Two people who write a slip at once are proposed the same number. */
const isOnlyNumber = (ask: Ask) =>
  !isRenamed(ask, 'so') ||
  insist(!withCode(ask, EXPORT_SLIPS, 'so', ask.next!.so).length, `Số phiếu ${ask.next!.so} đã tồn tại`)

const read: Rule['read'] = (ask) => !!staff(ask)

export const rules: Rules = {
  [EXPORT_SLIPS]: {
    read,
    holds: SLIP_HELD,
    write: (ask) =>
      may(ask, !ask.next ? 'delete' : ask.doc ? 'edit' : 'create', 'xuat') &&
      isOnlyNumber(ask) &&
      (isFactoryAdmin(ask) || (isTaken(ask) && isSigned(ask) && keepsDelivery(ask))),
  },
}
