// Links into the page: `?lo=VA-1.1-2014` opens the ways to a lot, `?truso=congty` those to a company site.
import { DOI_TEN, getLotId, lotCode } from '#danduong/map/lots'
import { correctedKey } from '#danduong/map/alerts'
import { page } from '#danduong/page'
import { showToast } from '#danduong/toast'
import { publish } from '#utils/modules'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { catalogLots } from './lot-index'
import { lotLabel } from './lot-search'
import { diToiTruSo } from './place-layers'
import { places } from './place-store'
import { goToRouteSelection } from './popups'
import { openResult } from './search-bar'

/**
 * Reads a lot or a site from the page's address, waits for the map and opens what was asked for.
 * openFromAddress starts both ways side by side. The lot is looked up on the map first and then in
 * the catalog, with retries; the site is looked up in the place store. Once the outcome is settled
 * the parameter is taken out of the address.
 */
const asked = (name: string) => new URLSearchParams(location.search).get(name) ?? ''
function removeFromAddress(name: string) {
  const address = new URL(location.href)
  address.searchParams.delete(name)
  // Replaces the current history entry, keeping its state and the other parameters, without
  // loading the page again.
  history.replaceState(history.state, '', address)
}
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

export async function waitUntil(ready: () => unknown) {
  // Looks every 500 ms and gives up after 15 s without saying so; callers must check for
  // themselves what is there.
  for (let waited = 0; !ready() && waited < 15_000; waited += 500) await pause(500)
}
export const isMapReady = () => page.map?.getSource('lots') && page.currentPosition

export async function openFromAddress() {
  void openLinkedSite()
  if (!asked('lo')) return
  await waitUntil(isMapReady)
  try {
    openLinkedLot(0)
  } catch (error) {
    console.error('[Link lô]', error)
    showToast('Không mở được lô từ link — thử gõ tìm')
  }
}

export function openLinkedLot(lanThu: number) {
  const code = asked('lo')
  if (!code || !page.geoJsonData) return
  const key = lotKeyOf(code)
  const { features } = page.geoJsonData
  const lot =
    features.find((one) => lotKeyOf(lotCode(one)) === key || lotKeyOf(getLotId(one)) === key) ??
    features.find((one) => correctedKey(one) === key)
  const listed = lot ? undefined : catalogLots().find(({ malo }) => lotKeyOf(malo) === key)
  // The catalog may still be on its way.
  if (!lot && !listed && lanThu < 4) return void setTimeout(() => openLinkedLot(lanThu + 1), 2500)
  // Only now, because each retry reads the code from the address again.
  removeFromAddress('lo')
  if (lot) goToRouteSelection(lot)
  else if (listed) {
    const { name, doi, center, so, malo } = listed
    const [farm, label] = [DOI_TEN[doi] ?? doi, lotLabel(listed)]
    openResult({ name, farm, center, label, info: '', so, doi, malo, cat: true, f: null, d: null })
  } else showToast(`Không tìm thấy lô "${code}" trên bản đồ — thử gõ tìm`, 5000)
}

export async function openLinkedSite() {
  const id = asked('truso')
  if (!id) return
  await waitUntil(() => isMapReady() && places._truSo.length)
  // Looked up even after the wait, which may have run out with no sites loaded.
  if (places._truSo.some((site) => site.id === id)) diToiTruSo(id)
  else showToast('Không tìm thấy trụ sở này trên bản đồ')
  removeFromAddress('truso')
}

publish({ _choRoiMoLoTheoLink: openFromAddress })
publish({ _moLoTheoLink: openLinkedLot, _moTruSoTheoLink: openLinkedSite })
