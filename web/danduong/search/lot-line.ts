// What the route options say about their lot, with the year's yield for who is signed in.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import { DOI_TEN, doiOf, getLotArea, getLotTeam, lotCode } from '#danduong/map/lots'
import { page } from '#danduong/page'
import type { Lot } from '#danduong/routing/route'
import type { GardenFeature } from '#records/garden-map'
import { LOT_YIELD, type LotYieldRecord } from '#records/yield-tables'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { publish } from '#utils/modules'
import { pointName } from './places'

const number = new Intl.NumberFormat('vi-VN', { maximumFractionDigits: 2 })
const kilos = (value: number) => number.format(Math.round(value))

let line: { lot: Lot; crop?: Partial<LotYieldRecord> } | undefined

function lineView() {
  // Sites, reception points and tapped places are no lots.
  if (!line || line.lot !== page.selectedLot || line.lot.kind || line.lot.lotId === 'custom') return nothing
  const { lot, crop } = line
  const lotFeature = lot._feature as GardenFeature | undefined
  const hectares = lotFeature ? getLotArea(lotFeature) : 0
  const about = [
    (lotFeature && DOI_TEN[doiOf(lotFeature)]) || lot.farm,
    lotFeature && pointName(getLotTeam(lotFeature)),
    hectares && `${number.format(hectares)} ha`,
  ]
  const { qk = 0, nangsuat = 0, year } = crop ?? {}
  return html`Lô <b>${lot.name}</b>${about.map((text) => (text ? ` · ${text}` : nothing))}
    ${
      qk > 0
        ? html`<br />Sản lượng năm ${year}: <b>${kilos(qk)} kg</b> quy
            khô${nangsuat > 0 ? ` · ${kilos(nangsuat)} kg/ha` : nothing}`
        : nothing
    }`
}

export async function _ganThongTinLo(lot: Lot) {
  const mine = (line = { lot } as typeof line)
  show('routeLotInfo', lineView)
  redraw()
  const code = lot._feature && lotCode(lot._feature as GardenFeature)
  if (!page.currentUser || !code) return
  try {
    const { db, doc, getDoc } = await import('#danduong/documents')
    const crop = (await getDoc(doc(db, LOT_YIELD, _loKeyOf(code)))).data() as Partial<LotYieldRecord> | undefined
    if (line !== mine) return
    mine!.crop = crop
    redraw()
  } catch {
    // without the yield
  }
}

const names = { _ganThongTinLo }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
