// "Giám sát & Hiện trạng": three views of all lots, each with its filters. A press on a row opens the lot's dossier.
import { drawLater } from '#components/tables/behind'
import { keepInSight } from '#components/page/frame'
import { html, nothing } from 'lit-html'
import { type Choice, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { partInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { onPaper } from '#components/print/paper'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { TOS } from '#sanluong/page'
import { SanluongMonitoring } from '#sanluong/visits/visits'
import { whenPlotsRead } from '#sanluong/when-read'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { updatingNotice } from '#sanluong/scoped'
import { pointName, teamName } from '#sanluong/core/names'
import { changesView } from './changes-view'
import { conditionsView } from './conditions-view'
import { periodsOf } from './core/overview-rows'
import { overviewLots, SanluongVcTong, type OverviewView, shownList, shownVisits, overviewTab } from './overview'
import { cardHead, codeButton } from './overview-parts'

/**
 * The keys decide which filter bar and which content are drawn, and partInAddress gets them as the
 * parts it may name. Their order is that of the tabs.
 */
const VIEWS: readonly (readonly [OverviewView, string])[] = [
  ['giamsat', '🥾 Giám sát đi lô'],
  ['hientrang', '🌿 Hiện trạng vườn cây'],
  ['biendong', '🔀 Biến động giữa 2 kỳ'],
]

// Runs once, when the module loads. If the address names no view, the one already in the state
// stays.
overviewTab.shown =
  partInAddress({
    of: 'vctong',
    keys: VIEWS.map(([key]) => key),
    // A function and not a value, so that a later call gets the view shown then, not the one at
    // loading.
    read: () => overviewTab.shown,
    open: (key) => SanluongVcTong.setView(key),
  }) ?? overviewTab.shown

/**
 * Renders at once and leaves a second render for when the plots have been read. The caller gets
 * the result of the immediate one.
 */
export function open() {
  whenPlotsRead(() => SanluongVcTong.render())
  return SanluongVcTong.render()
}

/**
 * The filter bars hide themselves by their hidden attribute, while content() is chosen anew in
 * each drawing. The notice of updating appears only above a list that is already there; a first
 * load has the skeleton instead.
 */
export const view = () =>
  html`<nav class="k-tabs nav nav-pills" id="vcTongViews" aria-label="Giám sát & Hiện trạng" ${keepInSight()}>
      ${VIEWS.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === overviewTab.shown ? 'nav-link active' : 'nav-link'}
            aria-current=${key === overviewTab.shown ? 'page' : nothing}
            data-view=${key}
            @click=${() => SanluongVcTong.setView(key)}
          >
            ${label}
          </button>`,
      )}
    </nav>
    ${drawLater(joined)} ${drawLater(visitFilters)} ${drawLater(conditionFilters, overviewTab.shown === 'hientrang')}
    ${drawLater(changeFilters, overviewTab.shown === 'biendong')}
    ${drawLater(() => [overviewTab.loading && overviewTab[shownList()] ? updatingNotice : nothing, content()])}`

/**
 * A list that was read before wins over a problem: if a refresh fails, the old rows stay in sight.
 * Without a list the failure shows only once loading has ended, so pressing retry brings back the
 * skeleton as soon as loading is set.
 */
function content() {
  if (!overviewTab[shownList()])
    return overviewTab.problem && !overviewTab.loading
      ? failure(overviewTab.problem, 'Kiểm tra mạng rồi thử lại.', () => void SanluongVcTong.render())
      : html`<section class="card">${skeleton()}</section>`
  if (overviewTab.shown === 'hientrang') return conditionsView()
  return overviewTab.shown === 'biendong' ? changesView() : visitsView()
}

// ---- filters

/** A select whose choice is a member of the state. */
function select<Name extends string>(
  state: Record<Name, string>,
  name: Name,
  {
    id,
    label,
    items,
    first,
    changed = redraw,
  }: {
    id: string
    label: string
    items: readonly Choice[]
    /**
     * Text of a choice ahead of the items, such as "Mọi đội". The period selects leave it out as
     * soon as there are periods.
     */
    first?: string
    /**
     * Called without the value, so it has to read the choice from the state.
     */
    changed?: () => unknown
  },
) {
  // The state is written before changed() runs; the other way round the redraw would still filter
  // by the old choice.
  return selectField(id, label, choices(items, state[name], first), (value) => {
    state[name] = value
    changed()
  })
}

/** All lots with the map: a phone has a frame for that before the filters stand. */
function joined() {
  overviewLots()
  return nothing
}

/**
 * Only teams that have a lot in the list, each once: codes A, B, A and an empty one give two
 * choices. Lots without a team are therefore found only under "Mọi đội".
 */
const teams = () =>
  [...new Set([...overviewLots().values()].map(({ doi }) => doi))]
    .filter(Boolean)
    .map((value) => ({ value, label: teamName(value) }))
    .sort(byText(({ label }) => label))
/**
 * Narrowed to the chosen team, or all points without one. The filter makes a new array, so the
 * sort leaves the shared TOS in its order. The value is the code that visitRows compares with the
 * lot's point.
 */
const points = () =>
  TOS.filter(({ idphongban }) => !overviewTab.visit.team || idphongban === overviewTab.visit.team)
    .sort(byText(({ ten_to }) => ten_to))
    .map(({ idbophan }) => ({ value: idbophan, label: pointName(idbophan) }))

/**
 * Both days are written straight into the state. visitRows counts them in, so the same day in both
 * fields shows the visits of that day, and an empty field sets no limit on its side.
 */
function visitFilters() {
  const { visit } = overviewTab
  const day = (name: 'from' | 'to', id: string, label: string) =>
    html`<div>
      <label class="form-label" for=${id}>${label}</label>
      ${dateField({
        id,
        value: visit[name],
        change(value) {
          visit[name] = value
          redraw()
        },
      })}
    </div>`
  // The team select does not use the plain redraw: the choice of points depends on the team, so a
  // change goes through onDoiChange.
  return html`<div class="k-bar" role="search" id="vcFltGiamsat" ?hidden=${overviewTab.shown !== 'giamsat'}>
    ${day('from', 'vcTu', 'Từ')} ${day('to', 'vcDen', 'Đến')}
    ${select(visit, 'team', { id: 'vcDoi', label: 'Đội', items: teams(), first: 'Mọi đội', changed: () => SanluongVcTong.onDoiChange() })}
    ${drawLater(moreVisitFilters)}
  </div>`
}

/**
 * The values are the keys that a visit carries: visitRows wants the result to be equal and the
 * topic to be among the visit's topics. Icon and name serve only as label.
 */
function moreVisitFilters() {
  const { visit } = overviewTab
  const results = Object.entries(SanluongMonitoring.results()).map(([value, { i, n }]) => ({
    value,
    label: `${i} ${n}`,
  }))
  const topics = SanluongMonitoring.topics().map(({ k, i, n }) => ({ value: k, label: `${i} ${n}` }))
  return html`${select(visit, 'point', { id: 'vcTo', label: 'Điểm tiếp nhận', items: points(), first: 'Mọi điểm tiếp nhận' })}
    ${select(visit, 'result', { id: 'vcKetLuan', label: 'Kết luận', items: results, first: 'Mọi kết luận' })}
    ${select(visit, 'topic', { id: 'vcMuc', label: 'Mục kiểm tra', items: topics, first: 'Mọi mục' })}
    <div>
      <label class="form-label" for="vcTim">Tìm kiếm</label>
      <input
        class="form-control"
        id="vcTim"
        type="search"
        placeholder="🔍 Mã lô, ghi nhận, người ghi…"
        @input=${redraw}
      />
    </div>`
}

/**
 * Three cases: while the conditions are unread the list is empty and says nothing; read but
 * without a period, it says that there is none; otherwise it holds the periods alone, with no
 * choice for all of them, because conditionsAt looks up exactly one. periodsOf also lists days on
 * which only a few lots were counted.
 */
function periodChoices(): { items: Choice[]; first?: string } {
  const items = periodsOf(overviewTab.conditions ?? []).map((value) => ({ value, label: showDay(value) }))
  return items.length || !overviewTab.conditions ? { items } : { items, first: '(chưa có kỳ kiểm kê nào)' }
}

/**
 * The checkbox is bound as a property, so each drawing sets it to what the state says, even after
 * the user has pressed it.
 */
function conditionFilters() {
  const { condition } = overviewTab
  return html`<div class="k-bar" role="search" id="vcFltHientrang" ?hidden=${overviewTab.shown !== 'hientrang'}>
    ${select(condition, 'period', { id: 'vcNam', label: 'Kỳ kiểm kê', ...periodChoices() })}
    ${select(condition, 'team', { id: 'vcDoi2', label: 'Đội', items: teams(), first: 'Mọi đội' })}
    <label class="form-check align-self-end mb-2">
      <input
        class="form-check-input"
        type="checkbox"
        id="vcChua"
        .checked=${condition.onlyMissing}
        @change=${({ target }: Event) => {
          condition.onlyMissing = (target as HTMLInputElement).checked
          redraw()
        }}
      />
      <span class="form-check-label">Chỉ lô chưa kiểm kê</span>
    </label>
  </div>`
}

/**
 * The values are the keys of kinds in overview-rows, which name the fields of each group. A value
 * without a key there, such as that of "Mọi loại", lets the changes of all fields through.
 */
const CHANGES: readonly Choice[] = [
  { value: 'dt', label: 'Diện tích' },
  { value: 'cocau', label: 'Cơ cấu vườn' },
  { value: 'cay', label: 'Số cây' },
]

/**
 * Both selects offer the same periods. With the same day in both, compareInventories returns
 * undefined and there is no comparison.
 */
function changeFilters() {
  const { change } = overviewTab
  return html`<div class="k-bar" role="search" id="vcFltBienDong" ?hidden=${overviewTab.shown !== 'biendong'}>
    ${select(change, 'from', { id: 'bdTu', label: 'Kỳ trước', ...periodChoices() })}
    ${select(change, 'to', { id: 'bdDen', label: 'Kỳ sau', ...periodChoices() })}
    ${select(change, 'team', { id: 'bdDoi', label: 'Đội', items: teams(), first: 'Mọi đội' })}
    ${select(change, 'kind', { id: 'bdLoai', label: 'Loại biến động', items: CHANGES, first: 'Mọi loại' })}
  </div>`
}

// ---- visits

const MAX_SHOWN = 500

/**
 * The figures in the head cover all filtered rows, not just the 500 that are drawn. Three visits
 * to two lots read as 3 biên bản and 2 lô. A visit with another result than the three named counts
 * in the total only.
 */
function visitsView() {
  const rows = shownVisits()
  const count = (result: string) => rows.filter(({ ketLuan }) => ketLuan === result).length
  const lots = new Set(rows.map(({ loKey, loCode }) => loKey || loCode)).size
  return html`<section class="card">
    ${cardHead(
      html`${showNumber(rows.length, 0)} biên bản · ${showNumber(lots, 0)} lô ·
        <span class="text-success">${count('dat')} đạt</span> ·
        <span class="text-warning-emphasis">${count('nhacnho')} nhắc nhở</span> ·
        <span class="text-danger">${count('viham')} vi phạm</span>`,
    )}
    ${rows.length ? visitTable(rows) : empty('Không có biên bản nào khớp bộ lọc.')}
  </section>`
}

/**
 * A text of 90 characters stays whole; one of 91 is cut to 90 and gets the ellipsis.
 */
const short = (text = '') => (text.length > 90 ? `${text.slice(0, 90)}…` : text)

const columns: PlainColumn<ReturnType<typeof shownVisits>[number]>[] = [
  { label: 'Ngày', phone: 'bare', show: ({ ngay }) => showDay(ngay) },
  { label: 'Lô', phone: 'name', show: ({ loCode }) => codeButton(loCode) },
  { label: 'Đội', phone: 'bare', show: ({ lot }) => teamName(lot?.doi) },
  { label: 'Điểm tiếp nhận', phone: 'none', show: ({ lot }) => pointName(lot?.to) },
  {
    label: 'Kết luận',
    phone: 'first',
    show({ ketLuan }) {
      const { c, i, n } = SanluongMonitoring.resultOf(ketLuan)
      return html`<span style="color:${c}">${i} ${n}</span>`
    },
  },
  {
    label: 'Mục kiểm tra',
    long: true,
    phone: 'bare',
    show: ({ topics }) => topics.map((key) => SanluongMonitoring.topicOf(key).n).join(', '),
  },
  { label: 'Ghi nhận', long: true, phone: 'bare', show: ({ noiDung }) => (onPaper.matches ? noiDung : short(noiDung)) },
  { label: 'Người ghi', phone: 'bare', show: ({ createdByName }) => createdByName },
  {
    label: html`<span class="visually-hidden">Ảnh, toạ độ</span>`,
    phone: 'bare',
    // Three photos and a position give "📷3 📍"; with neither the cell is empty.
    show: ({ photos, gps }) => `${photos.length ? `📷${photos.length}` : ''}${gps ? ' 📍' : ''}`,
  },
]
/**
 * Made once for the module, so each drawing hands the same function to the table.
 */
const more = unroll()

/**
 * The footer has the 500 written into its text and must follow MAX_SHOWN. On paper nothing is cut,
 * so it is left out.
 */
const visitTable = (rows: ReturnType<typeof shownVisits>) =>
  html`${table({
    columns,
    rows: onPaper.matches ? rows : rows.slice(0, MAX_SHOWN),
    more,
    rest: 'biên bản',
    press: ({ loCode }) => SanluongVcTong.goLo(loCode, 'giamsat'),
  })}
  ${
    rows.length > MAX_SHOWN && !onPaper.matches
      ? html`<p class="card-footer text-secondary m-0">
          Hiển thị 500/${rows.length} dòng — lọc hẹp lại để xem hết, hoặc xuất Excel.
        </p>`
      : nothing
  }`
