// What the route options say about their lot, with the year's yield for who is signed in.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import { correctedKey } from '#danduong/map/alerts'
import { DOI_TEN, lettersOfTeam, getLotArea, getLotTeam, inHectares, lotCode } from '#danduong/map/lots'
import { page } from '#danduong/page'
import type { Lot } from '#danduong/routing/route'
import { COL } from '#records/garden'
import type { GardenFeature } from '#records/garden-map'
import type { Lot as CatalogLot } from '#records/lots'
import { LOT_YIELD, type LotYieldRecord } from '#records/yield-tables'
import { lotKeyOf, lotId } from '#sanluong/core/lot-key'
import { labelOfPoint } from '#sanluong/reception-places/core/place-rules'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { teamLettersIn, pointName } from './places'

const kilos = (value: number) => showNumber(Math.round(value))

/** `own`: as the catalog has the lot by now. The map may be older than its latest move. */
let line: { lot: Lot; crop?: Partial<LotYieldRecord>; own?: { team?: string; point?: string } } | undefined

function lineView() {
  // Sites, reception points and tapped places are no lots.
  if (!line || line.lot !== page.selectedLot || line.lot.kind || line.lot.lotId === 'custom') return nothing
  const { lot, crop, own } = line
  const lotFeature = lot._feature as GardenFeature | undefined
  const hectares = lotFeature ? getLotArea(lotFeature) : 0
  const about = [
    own?.team || (lotFeature && DOI_TEN[lettersOfTeam(lotFeature)]) || lot.farm,
    own?.point ? pointLabel(labelOfPoint(own.point)) : lotFeature && pointName(getLotTeam(lotFeature)),
    hectares && inHectares(hectares),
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

export async function showLotDetails(lot: Lot) {
  const mine = (line = { lot } as typeof line)
  show('routeLotInfo', lineView)
  redraw()
  const feature = lot._feature as GardenFeature | undefined
  const code = feature && (correctedKey(feature) ?? lotCode(feature))
  if (!page.currentUser || !code) return
  try {
    const { db, doc, getDoc } = await import('#danduong/documents')
    // Without a network some of them lie on the device.
    const read = async <Data>(name: string, id: string | undefined) =>
      id
        ? getDoc(doc(db, name, id)).then(
            (found) => found.data() as Partial<Data> | undefined,
            () => undefined,
          )
        : undefined
    const known = await read<CatalogLot>(COL.lo, lotId(code))
    const yieldOf = (one: string) => read<LotYieldRecord>(LOT_YIELD, lotKeyOf(one))
    const [crop, team, point] = await Promise.all([
      // Until the table is computed again it has the lot under its former code.
      yieldOf(known?.idvc_danhmuc_lo || code).then((found) => found ?? yieldOf(lotCode(feature))),
      read<{ ten_doi: string }>(COL.doi, known?.idphongban),
      read<{ ten_to: string }>(COL.to, known?.idbophan),
    ])
    if (line !== mine) return
    Object.assign(mine!, {
      crop,
      own: { team: DOI_TEN[teamLettersIn(team?.ten_doi)] || team?.ten_doi, point: point?.ten_to },
    })
    redraw()
  } catch {
    // without the yield
  }
}

publish({ _ganThongTinLo: showLotDetails })
