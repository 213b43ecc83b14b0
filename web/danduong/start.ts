// The start of the navigation page: with or without a sign-in, with or without a network.
import '#components/toast' // its `showToast` goes before the page's own
import { waitForAuthReady } from './account/account'
import { watchBack } from './back'
import { hideLoading, startFrame } from './frame'
import { loadGeoJson, checkMapUpdate } from './map/lot-map'
import { initMap } from './map/map'
import { waitForWorker, registerWorker } from './offline/worker'
import { page } from './page'
import { startFollowing } from './position/marker'
import { startGpsTracking } from './position/position'
import { showToast } from './toast'
import { later, publish } from '#utils/modules'
import { breathe } from '#utils/page/slices'

const { kiemSanSangOffline } = later(() => import('./offline/prepare'), 'kiemSanSangOffline')
const { openFromAddress } = later(() => import('./search/links'), 'openFromAddress')
const { setupSearch } = later(() => import('./search/search-bar'), 'setupSearch')

const TIMEOUT_MS = 3000
const after = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** `subjects`: search, roads, guidance, voice …: the map is made without them, the lots wait for them. */
export async function initApp(subjects: Promise<unknown>) {
  const _bootGuard = setTimeout(hideLoading, 15_000)
  await breathe() // a weak phone needs a tenth of a second to take the page's code in
  startFrame()
  watchBack()
  void registerWorker()
  setTimeout(kiemSanSangOffline, 4000)
  navigator.serviceWorker?.addEventListener('controllerchange', () => setTimeout(kiemSanSangOffline, 1500))
  try {
    await Promise.race([waitForAuthReady(), after(TIMEOUT_MS)])
    await initMap()
    await subjects
    await loadGeoJson()
    void openFromAddress()
    setTimeout(() => page.currentUser && void checkMapUpdate(true), 3000)
    if (!page.currentUser)
      setTimeout(() => page.currentUser || showToast('💡 Đăng nhập để xem cảnh báo lô', 3000), 2000)
    startFollowing()
    startGpsTracking()
    void setupSearch()
    void import('#components/page/build-check').then(({ watchBuild }) => watchBuild()) // it leaves guidance alone
    void import('#components/page/app-updater').then(({ startAppUpdater }) => startAppUpdater())
  } catch (error) {
    console.error('[Khởi tạo]', error)
    showToast(`Lỗi khởi tạo: ${(error as Error).message}`, 6000)
  } finally {
    clearTimeout(_bootGuard)
    hideLoading()
  }
}

publish({ showToast }, 'instead')
publish({ _choSWNamTrang: waitForWorker })
