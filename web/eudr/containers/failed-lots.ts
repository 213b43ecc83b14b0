// Lots that have failed their grade in the laboratory while their containers are still here: buyers read it as soon as it is
// published, and who ships them should first.
import { html, nothing } from 'lit-html'
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import { LOT_RESULTS, type LotResult } from '#records/quality-reports'
import { linesOf } from '#eudr/containers/core/shipped'
import { lotById } from '#eudr/lots/lot-store'
import { hasLeft } from '#eudr/settled'
import { lotGrade } from '#sanxuat/lots/core/finished-lots'
import { collection, db } from '#utils/db'
import { modules } from '#utils/modules'
import { readMany } from '#utils/whole-collection'
import { containers } from './container-store'

const AT_ONCE = 30 // values of one `in`
/** By lot, the grade for which its rubber is not good enough. */
let failed = new Map<string, string>()

/** Partners do not read the company's results. */
export async function readFailedLots() {
  if (modules.eudrIsPartner) return
  const here = containers.filter((one) => !hasLeft(one))
  const ids = [...new Set(here.flatMap((one) => linesOf(one, lotById).map(({ lotId }) => lotId)))]
  const found = new Map<string, string>()
  for (let at = 0; at < ids.length; at += AT_ONCE)
    for (const { data } of await readMany<LotResult>(collection(db, LOT_RESULTS), [
      ['status', '==', 'RH'],
      ['lotId', 'in', ids.slice(at, at + AT_ONCE)],
    ]))
      found.set(data.lotId!, data.grade)
  failed = found
}

/** Their codes, without those that have their lower grade by now. */
export const failedAmong = (lots: readonly (FinishedLot | undefined)[]) =>
  lots.flatMap((lot) =>
    lot && failed.has(lot.id) && gradeKey(failed.get(lot.id)!) === gradeKey(lotGrade(lot)) ? (lot.code ?? lot.id) : [],
  )

export function failedMark(lots: readonly (FinishedLot | undefined)[]) {
  const codes = failedAmong(lots)
  return codes.length
    ? html`<div class="text-danger" title="Theo kết quả kiểm nghiệm đã công bố">
        ⚠ Rớt hạng: lô ${codes.join(', ')}
      </div>`
    : nothing
}
