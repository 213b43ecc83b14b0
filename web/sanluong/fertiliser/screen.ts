// The frame of the fertiliser tab: year, team, point and search, the strip of views, and the warning while figures are
// missing. Each view is a file `views/KEY.ts`, found by its name and loaded when it is first looked at:
//   export const view = () => html`…`          what the body shows
//   export const filters = () => html`…`       its own filters behind the shared ones, where it has some
//   export const shared = { doi: false }       shared filters that it hides: doi, to, search
//   export const open = () => …                for what it reads by itself: at every opening, and when the year was read
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { fromDeviceNote } from '#components/page/offline-bar'
import { partInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton, type View } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { viewSwitch } from '#components/tables/view-switch'
import { doiName, pointName } from '#sanluong/core/names'
import { TOS } from '#sanluong/page'
import { whenPlotsRead } from '#sanluong/when-read'
import { yearsBack } from '#utils/dates'
import { fieldFile } from '#utils/modules'
import { loadYear, SanluongBonPhan, screenState, teamCodes, teamName, type ViewKey, programme } from './programme'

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

screenState.view =
  partInAddress({
    of: 'bonphan',
    keys: VIEWS.map(([key]) => key),
    read: () => screenState.view,
    open: (key) => SanluongBonPhan.setView(key),
  }) ?? screenState.view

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
  if (!screenState.doi) return nothing
  const points = TOS.filter(
    ({ idbophan, idphongban }) => idbophan && teamCodes().includes(screenState.doi) && sameTeam(idphongban),
  )
  return filterSelect(
    'bpTo',
    'Điểm tiếp nhận',
    choices(
      points.map(({ idbophan }) => ({ value: idbophan, label: pointName(idbophan) })),
      screenState.to,
      'Mọi điểm tiếp nhận',
    ),
    (value) => (screenState.to = value),
  )
}
const sameTeam = (teamId: string | undefined) => doiName(teamId) === teamName(screenState.doi)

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
        ${choices(yearsBack({ ahead: 1, shown: programme.nam }), String(programme.nam))}
      </select>
    </label>
    ${
      has('doi')
        ? html`${filterSelect(
            'bpDoi',
            'Đội',
            choices(
              teamCodes().map((code) => ({ value: code, label: `${code} · ${teamName(code)}` })),
              screenState.doi,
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
      placeholder=${screenState.view === 'nk' ? '🔍 Tìm mã lô / người ghi…' : '🔍 Tìm mã lô…'}
      aria-label="Tìm lô"
      @input=${redraw}
    />
    ${file?.filters?.() ?? nothing}
    <span class="k-push"
      >${busyButton('↻', () => loadYear(programme.nam, true), {
        look: 'btn btn-outline-secondary',
        busy: 'Đang tải…',
        title: 'Tải lại dữ liệu của năm',
      })}</span
    >
  </div>`
}

const strip = () =>
  viewSwitch('Phần của chương trình bón phân', offered(), screenState.view, (key) => SanluongBonPhan.setView(key))

let told: unknown
/** Told of each opening and each reading once. */
function opened({ open }: ViewFile) {
  const now = `${screenState.view} ${screenState.openings} ${programme.reads}`
  if (told !== now) queueMicrotask(() => void open?.())
  told = now
}

export { prepare } from './programme'
export function open() {
  whenPlotsRead(redraw) // the diary tells whether a record was made at the lot
  return SanluongBonPhan.open()
}

export function view() {
  if (!screenState.openings) return html`<div class="card">${skeleton()}</div>`
  if (!offered().some(([key]) => key === screenState.view) && offered().length) screenState.view = offered()[0]![0]
  const file = fileOf(screenState.view)
  const body = () => {
    if (file instanceof Error)
      return failure('Chưa tải được phần này.', file.message, () => loaded.delete(screenState.view))
    if (!file || (programme.loading && programme.loaded !== programme.nam))
      return html`<div class="card">${skeleton()}</div>`
    if (!programme.loaded) return empty('Chưa có dữ liệu của năm.')
    opened(file)
    return file.view()
  }
  return html`${strip()} ${filterBar(file instanceof Error ? undefined : file)}
  ${
    programme.problem && !programme.loading
      ? failure(
          `Không tải đủ dữ liệu (${programme.problem}).`,
          'Số liệu dưới đây có thể THIẾU — app tạm chặn mọi thao tác ghi.',
          () => void loadYear(programme.nam, true),
          'Tải lại',
        )
      : nothing
  }
  ${fromDeviceNote(programme.asOf)} ${body()}`
}
