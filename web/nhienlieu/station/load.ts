// What the station told, read for the page: the summary at the start, the day records whenever the period changes.
import { currentTab, goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { FUEL_DAYS, FUEL_STATUS, FUEL_TYPES, type FuelDay, type StationSummary } from '#records/fuel'
import { answered, collection, db, doc, getDoc, getDocs, orderBy, query, where } from '#utils/db'
import { page, type Period } from '#nhienlieu/page'
import { me } from '#utils/me'

export async function napTomTat() {
  try {
    const place = doc(db, FUEL_STATUS, me.sees('fuel.see.station') ? 'tomTat' : FUEL_TYPES)
    page.tomTat = ((await getDoc(place)).data() as StationSummary | undefined) ?? {}
    page.tomTatHong = false
  } catch (error) {
    console.error('[tomTat]', error)
    page.tomTatHong = true
  }
}

/** The records of all days from the first to the last that have one, the oldest first. */
export async function napChiTiet(from: string, to: string): Promise<FuelDay[]> {
  const days = query(collection(db, FUEL_DAYS), where('date', '>=', from), where('date', '<=', to), orderBy('date'))
  return answered(await getDocs(days)).docs.map((one) => one.data() as FuelDay)
}

let lanVe = 0
/** The newest load of the day records: on its way, or failed. */
export const detail = { loading: false, failed: false }

/** Shows the period in front: what the summary knows at once, the rest when its day records have come. */
export async function veTheoKhoang() {
  if (!me.sees('fuel.see.station')) return redraw()
  const mine = ++lanVe
  const { tu, den } = page.khoang
  Object.assign(detail, { loading: true, failed: false })
  redraw()
  try {
    const ngay = await napChiTiet(tu, den)
    if (mine !== lanVe) return
    page.chiTiet = { tu, den, ngay }
  } catch (error) {
    if (mine !== lanVe) return
    console.warn('napChiTiet', error)
    detail.failed = true
  }
  detail.loading = false
  redraw()
  if (currentTab() === 'socai') await goToTab('socai')
}

export function datKhoang(khoang: Period) {
  page.khoang = khoang
  void veTheoKhoang()
}
