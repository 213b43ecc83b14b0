// The frame of the fertiliser tab: year, team, point and search, the strip of views, and the warning while figures are
// missing. Each view is a file `views/KEY.ts`, found by its name and loaded when it is first looked at:
//   export const view = () => html`…`          what the body shows
//   export const filters = () => html`…`       its own filters behind the shared ones, where it has some
//   export const shared = { doi: false }       shared filters that it hides: doi, to, search
//   export const open = () => …                for what it reads by itself: at every opening, and when the year was read
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { fromDevice } from '#components/page/offline-bar'
import { partInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton, type View } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { viewSwitch } from '#components/tables/view-switch'
import { doiName, toName } from '#sanluong/core/names'
import { TOS } from '#sanluong/page'
import { yearsBack } from '#utils/dates'
import { fieldFile } from '#utils/modules'
import { load, SanluongBonPhan, shown, teamCodes, teamName, type ViewKey, year } from './programme'

interface ViewFile {
  view: View
  filters?: View
  shared?: Partial<Record<'doi' | 'to' | 'search', boolean>>
  open?: () => unknown
}

const VIEWS: readonly (readonly [ViewKey, string])[] = [
  ['kh', '📋 Kế hoạch theo lô'],
  ['nk', '📝 Nhật ký bón'],
  ['td', '📊 Tiến độ'],
  ['bd', '📈 Biểu đồ'],
  ['nhap', '📦 Nhận phân & tồn kho'],
  ['mt', '🚜 Bón cơ giới'],
  ['gs', '🔎 Giám sát'],
  ['dl', '⚙ Định lượng & phân bổ'],
]

shown.view =
  partInAddress({
    of: 'bonphan',
    keys: VIEWS.map(([key]) => key),
    read: () => shown.view,
    open: (key) => SanluongBonPhan.setView(key),
  }) ?? shown.view

const files = import.meta.glob<ViewFile>(['./views/*.ts', '!**/*.test.ts'])
const placeOf = (key: ViewKey) => `./views/${key}.ts`
fieldFile(files[placeOf('nk')]!)
const loaded = new Map<ViewKey, ViewFile | Error>()

function fileOf(key: ViewKey): ViewFile | Error | undefined {
  const found = loaded.get(key)
  if (!found)
    void files[placeOf(key)]?.()
      .then(
        (file) => loaded.set(key, file),
        (error: Error) => loaded.set(key, error),
      )
      .then(redraw)
  return found
}

const offered = () => VIEWS.filter(([key]) => placeOf(key) in files)

function pointSelect() {
  if (!shown.doi) return nothing
  const points = TOS.filter(
    ({ idbophan, idphongban }) => idbophan && teamCodes().includes(shown.doi) && sameTeam(idphongban),
  )
  return filterSelect(
    'bpTo',
    'Điểm tiếp nhận',
    choices(
      points.map(({ idbophan }) => ({ value: idbophan, label: toName(idbophan) || idbophan })),
      shown.to,
      'Mọi điểm tiếp nhận',
    ),
    (value) => (shown.to = value),
  )
}
const sameTeam = (teamId: string | undefined) => doiName(teamId) === teamName(shown.doi)

function filterBar(file: ViewFile | undefined) {
  const has = (name: 'doi' | 'to' | 'search') => file?.shared?.[name] !== false
  return html`<div class="k-bar" role="search">
    <label class="d-flex align-items-center gap-2"
      >Năm
      <select
        class="form-select w-auto"
        id="bpNam"
        @change=${({ target }: Event) => void SanluongBonPhan.setNam((target as HTMLSelectElement).value)}
      >
        ${choices(yearsBack({ ahead: 1, shown: year.nam }), String(year.nam))}
      </select>
    </label>
    ${
      has('doi')
        ? html`${filterSelect(
            'bpDoi',
            'Đội',
            choices(
              teamCodes().map((code) => ({ value: code, label: `${code} · ${teamName(code)}` })),
              shown.doi,
              'Mọi đội',
            ),
            (value) => SanluongBonPhan.onDoi(value),
          )}
          ${has('to') ? pointSelect() : nothing}`
        : nothing
    }
    <input
      class="form-control w-auto"
      type="search"
      id="bpSearch"
      ?hidden=${!has('search')}
      placeholder=${shown.view === 'nk' ? '🔍 Tìm mã lô / người ghi…' : '🔍 Tìm mã lô…'}
      aria-label="Tìm lô"
      @input=${redraw}
    />
    ${file?.filters?.() ?? nothing}
    <span class="k-push"
      >${busyButton('↻', () => load(year.nam, true), {
        look: 'btn btn-outline-secondary',
        busy: 'Đang tải…',
        title: 'Tải lại dữ liệu của năm',
      })}</span
    >
  </div>`
}

const strip = () =>
  viewSwitch('Phần của chương trình bón phân', offered(), shown.view, (key) => SanluongBonPhan.setView(key))

let told: unknown
/** Told of each opening and each reading once. */
function opened({ open }: ViewFile) {
  const now = `${shown.view} ${shown.openings} ${year.reads}`
  if (told !== now) queueMicrotask(() => void open?.())
  told = now
}

export function view() {
  if (!shown.openings) return html`<div class="card">${skeleton()}</div>`
  if (!offered().some(([key]) => key === shown.view) && offered().length) shown.view = offered()[0]![0]
  const file = fileOf(shown.view)
  const body = () => {
    if (file instanceof Error) return failure('Chưa tải được phần này.', file.message, () => loaded.delete(shown.view))
    if (!file || (year.loading && year.loaded !== year.nam)) return html`<div class="card">${skeleton()}</div>`
    if (!year.loaded) return empty('Chưa có dữ liệu của năm.')
    opened(file)
    return file.view()
  }
  return html`${strip()} ${filterBar(file instanceof Error ? undefined : file)}
  ${
    year.problem && !year.loading
      ? failure(
          `Không tải đủ dữ liệu (${year.problem}).`,
          'Số liệu dưới đây có thể THIẾU — app tạm chặn mọi thao tác ghi.',
          () => void load(year.nam, true),
          'Tải lại',
        )
      : nothing
  }
  ${fromDevice(year.asOf)} ${body()}`
}
