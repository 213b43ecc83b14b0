// "Tổng hợp đất đai": land and garden of the company.
import { CONDITIONS, type LotCondition } from '#records/lot-conditions'
import { _ensureDossier } from '#sanluong/dossier-opening'
import { context } from '#sanluong/garden-context'
import { SanluongDashDatDai } from '#sanluong/land-summary/land-summary'
import { plotsThen } from '#sanluong/set-ups'
import { loadLoYield, lotYield } from '#sanluong/yield/lot-yield'
import { collection, db } from '#utils/db'
import { readMany } from '#utils/whole-collection'

export { view } from '#sanluong/land-summary/summary-tab'

let conditions: LotCondition[] | undefined
/** The lots' condition records; after a failure the next call reads again. */
async function loadHienTrang(force?: boolean) {
  if (conditions && !force) return conditions
  try {
    conditions = (await readMany<LotCondition>(collection(db, CONDITIONS))).map(({ data }) => data)
  } catch (error) {
    console.warn('[DatDai] hiện trạng:', error)
  }
  return conditions ?? []
}

export function open() {
  _ensureDossier()
  SanluongDashDatDai.init({
    ...context('getLos getPlots loKey doiName toName'),
    getLoYield: () => lotYield.table,
    loadLoYield,
    yieldAsOf: () => lotYield.asOf,
    getHienTrang: () => conditions ?? [],
    loadHienTrang,
  })
  plotsThen(() => SanluongDashDatDai.render())
  return SanluongDashDatDai.open()
}
