// The procurement page: the person's packages beside the open one.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { topBar } from '#components/page/frame'
import { narrow } from '#components/page/narrow'
import { inAddress } from '#components/page/place'
import { failure, redraw, show, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { loadIndex, loadSettings, taiDsGoi, loadLatestChanges, followPackages } from '#hosomuasam/packages/lists'
import { closePackage, moGoi, leavePackage } from '#hosomuasam/packages/open-package'
import { veBen } from '#hosomuasam/packages/sidebar'
import { veChaoMung } from '#hosomuasam/packages/welcome'
import { hasHandler, on } from '#hosomuasam/events'
import { packageDraft, panes, page } from '#hosomuasam/page'
import { startPage } from '#profile/start'
import { accountChip } from '#profile/account'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { saveBeforeLeaving } from '#hosomuasam/versioned-draft'

/**
 * Stands in the main part when `me.sees` refuses the app; it tells the person where an
 * administrator grants the right.
 */
const locked = () =>
  html`<div class="k-state">
    <span class="k-icon" aria-hidden="true">🔒</span>
    <strong>Bạn chưa được dùng app Hồ sơ mua sắm</strong>
    <span
      >Quản trị cấp quyền ở app
      <b>Phân quyền → Thiết lập ứng dụng → “Hồ sơ mua sắm” → Phòng ban được dùng app</b>.</span
    >
  </div>`

/** What an open package needs comes behind the start; each subject has a file there. */
const background = import.meta.glob(['./background/*.ts', '!**/*.test.ts'])
/**
 * Paths of the background files whose latest loading failed. While it holds one, a pane that has
 * not come shows a failure with a retry; while it is empty, the skeleton.
 */
const missing = new Set<string>()

/**
 * Starts all given files at once and returns without waiting. A file registers its panes and
 * handlers as it runs, and the redraw after each outcome makes them visible, or shows the failure.
 * Without an argument it takes every background file; the retry passes only the failed ones.
 */
function loadBehind(paths = Object.keys(background)) {
  // The retry hands in a copy of this set. With the set itself, clearing it here would leave no
  // path to load.
  missing.clear()
  for (const path of paths)
    background[path]!()
      .catch((error: unknown) => {
        console.error(`[${path}]`, error)
        missing.add(path)
      })
      .finally(redraw)
}

/** Until the pane's file has come. */
const coming = () =>
  missing.size
    ? failure('Không mở được phần này.', 'Kiểm tra mạng rồi thử lại; nếu vẫn lỗi, hãy tải lại trang.', () =>
        loadBehind([...missing]),
      )
    : skeleton()

/**
 * Chooses the content of the main part from the pane's name and the open package. A name or
 * package whose file has not registered its pane yet gets `coming()`. With neither, the overview
 * of the packages stands here, or the welcome if the list is empty.
 */
function veChinh() {
  const pane = panes[page.pane]
  // The editor is registered under the empty name, so `panes['']` can exist while no package is
  // open. The second condition passes over it then and lets the overview or the welcome come.
  if (pane && (page.pane || page.package)) return pane()
  if (page.pane || page.package) return coming()
  return page.packages.length ? (panes.overview ?? coming)() : veChaoMung()
}

/** Stands in the top bar once somebody serves it. */
const headButton = (id: string, icon: string, label: string) =>
  hasHandler(`#${id}`)
    ? html`<button type="button" class="btn btn-sm" id=${id} aria-label=${label}>
        ${icon} <span class="d-none d-lg-inline">${label}</span>
      </button>`
    : nothing
/**
 * The ids given to `headButton` must match the selectors which the background files register with
 * `on`; a button without a handler is left out.
 */
const frame = (content: unknown) =>
  html`${topBar({
    title: '🧾 Hồ sơ mua sắm',
    user: html`${headButton('btnBangKe', '💳', 'Bảng kê')} ${headButton('btnSuaPdf', '📄', 'Sửa PDF')}
      <span id="userTen">${accountChip()}</span>`,
  })}${content}`

/**
 * Waits for settings, contractors and latest changes together; if one of them fails, `open` shows
 * the failure page. The rest of the list and the index go on behind and only log their errors.
 */
async function load() {
  const contractors = import('#hosomuasam/contractors/book').then(({ taiNhaThau }) => taiNhaThau())
  await Promise.all([loadSettings(), contractors, loadLatestChanges()])
  followPackages()
  // The error is caught before the redraw, so a failed list does not reject `rest`. The wait for
  // it below then goes on to the check of `page.olderPackages`.
  const rest = taiDsGoi().catch(console.error).then(redraw)
  loadIndex().catch(console.error) // asked for again with the first package that is opened
  const isListed = () => page.packages.some(({ id }) => id === linked)
  // A linked package that is already listed opens without waiting for the rest; another one may
  // still come with it.
  if (linked && !isListed()) await rest
  // Without the older ones the server says whether there is such a package.
  if (linked && (isListed() || page.olderPackages === 'failed')) await moGoi(linked)
}

/**
 * Ends in one of three screens: the locked notice, before any data is asked for; the failure with
 * a button that reloads; or the packages beside the open one.
 */
async function open() {
  let assistant: typeof import('#hosomuasam/packages/assistant-link') | undefined
  try {
    if (!me.sees('open.hosomuasam'))
      return show('page', () => frame(html`<main class="k-main" id="chinh">${locked()}</main>`))
    // Fetched only when the address carries `nhap`, and before the data, so a failed import also
    // ends in the failure page.
    if (new URLSearchParams(location.search).has('nhap'))
      assistant = await import('#hosomuasam/packages/assistant-link')
    // Not awaited: the files arrive beside the lists, and their failures go to `missing` instead
    // of the catch below.
    loadBehind()
    await load()
  } catch (error) {
    console.error(error)
    showToast(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'error')
    // Nothing was read: an empty list would say that there are no packages.
    return show('page', () =>
      frame(
        html`<main class="k-main">
          ${failure('Chưa tải được dữ liệu.', reasonOf(error), () => location.reload())}
        </main>`,
      ),
    )
  }
  // Given as a function, so each redraw reads `page` anew and the classes of both columns follow
  // the open package or pane.
  show('page', () =>
    frame(
      html`<div class="k-main">
        <div class="row g-3">
          <aside
            id="ben"
            class=${
              // Statements are wide tables of their own.
              page.pane === 'statements'
                ? 'd-none'
                : page.package
                  ? 'col-md-4 col-xl-3 d-none d-md-block no-print'
                  : 'col-md-4 col-xl-3 no-print'
            }
            style=${narrow.matches ? nothing : 'position:sticky;top:0;max-height:100vh;overflow:auto'}
            aria-label="Các gói thầu"
          >
            ${veBen()}
          </aside>
          <main
            id="chinh"
            class=${
              // On phones the list beside it is the overview.
              page.pane === 'statements'
                ? 'col-12'
                : page.package || page.pane || !page.packages.length
                  ? 'col-md-8 col-xl-9'
                  : 'col-md-8 col-xl-9 d-none d-md-block'
            }
          >
            ${
              page.package && !page.pane
                ? html`<button type="button" class="btn btn-outline-secondary d-md-none mb-2" id="btnDsGoi">
                    ← Các gói thầu
                  </button>`
                : ''
            }
            ${veChinh()}
          </main>
        </div>
      </div>`,
    ),
  )
  // Comes after `show`, once the packages are loaded; without `nhap` in the address there is no
  // module and nothing is called.
  assistant?.nhanNhapTroLy()
}

/**
 * Closes the package only if `leavePackage` agrees; otherwise it stays open as it is.
 */
const backToList = async () => {
  if (await leavePackage()) closePackage()
}
on('click', '#btnDsGoi', backToList)
/**
 * The id that `load` opens at the start. `load` reads this constant although it is declared
 * further down, which works because `startPage` comes last; starting earlier would read it before
 * it has a value.
 */
const linked = inAddress('goi', {
  step: 'record',
  // While the statements are shown the address names no package, even if one is still open.
  read: () => (page.package && page.pane !== 'statements' ? packageDraft.id : ''),
  take: (id) => (id ? moGoi(id) : backToList()),
})
on('click', '#btnCauHinh', async () => (await import('#hosomuasam/people/settings')).moCauHinh())
publish({ moGoi })
saveBeforeLeaving(packageDraft)
startPage({ open })
