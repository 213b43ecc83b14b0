// The finished-lot book: filters, table, export.
import { html, nothing } from 'lit-html'
import { type Choice, choices } from '#components/choices'
import { dateRange, type Preset, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { openMenu } from '#components/page/menu'
import { table, type PlainColumn } from '#components/tables/plain-table'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import {
  activeFilters,
  emptyFilter,
  filterLots,
  type LotFilter,
  lotOrder,
  lotsAsCsv,
  plotsOf,
  totalOf,
} from '#eudr/lots/core/lot-filter'
import { lotYear } from '#sanxuat/lots/core/finished-lots'
import { containersOf, EudrFactories } from '#eudr/factories'
import { EudrAccess } from '#eudr/access'
import { book as containerBook } from '#eudr/containers/container-store'
import { following, showDay, today } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { reckonedInTurns } from '#utils/lists/reckoned'
import { saveFile } from '#utils/papers/save-file'
import { sorting } from '#utils/page/slices'
import { compareText } from '#utils/text'
import { _facBadge, _originBadge, _shipped, _shipReset, _stockBadge, _twinBadge } from './lot-badges'
import { askTanks, missingTanks } from './lot-sources'
import { book, lots, lotStore, partnerName, sources } from './lot-store'
import { lotChanges } from './lot-changes'

let filter = emptyFilter()
let opened = false
const follow = following(today)
let headerFactory: string | undefined
let more = false
const further = unroll()

const isCoagulum = ({ materialType }: FinishedLot) => materialType === 'coagulum'

/** Lots of the kind that the factory in view makes. */
function pool() {
  const factory = modules.getEudrFactory?.() ?? ''
  const coagulum = containersOf(factory) === 'coagulum'
  return lots.filter((lot) => !lot.latexStorage && (!factory || isCoagulum(lot) === coagulum))
}

const _filtered = () => filterLots(pool(), filter, { search: typed('lotSearch'), shipped: _shipped })

/** Lots that are looked at between two pauses. */
const STEP = 250

/** What the filters leave of ten years, in its order: a phone takes longer for it than for the rows that it draws. */
const found = reckonedInTurns(
  [lots],
  () => [
    modules.getEudrFactory?.(),
    containersOf(modules.getEudrFactory?.() ?? ''),
    typed('lotSearch'),
    book.version(),
    containerBook.version(),
    ...Object.values(filter),
  ],
  function* () {
    const [all, chosen, search] = [pool(), filter, typed('lotSearch')]
    const left: FinishedLot[] = []
    const sums = { bales: 0, weight: 0 }
    /** What hides a lot that has left is the stock. */
    let gone = 0
    for (let at = 0; at < all.length; at += STEP) {
      const some = all.slice(at, at + STEP)
      const fitting = filterLots(some, chosen, { search, shipped: _shipped })
      if (chosen.stock && !left.length && !fitting.length) gone += filterLots(some, chosen, { search }).length
      for (const lot of fitting) {
        left.push(lot)
        sums.bales += totalOf(lot)
        sums.weight += Number(lot.totalWeight) || 0
      }
      yield
    }
    return { rows: yield* sorting(left, lotOrder(chosen.sort)), sums, gone }
  },
  redraw,
)
type Sums = NonNullable<ReturnType<typeof found>>['sums']

const set = (change: Partial<LotFilter>) => {
  filter = { ...filter, ...change }
  redraw()
}

const all: Preset = ['Tất cả', () => ({ from: '', to: '' })]
const ranges: Record<string, Preset> = { today: presets.today, '7d': presets.week, month: presets.month, all }

export const lotBook = {
  async init() {
    const background = [lotStore.loadMatSources(), lotStore.loadBaleTypes()]
    const { from, to } = filter
    const day = follow(opened ? from : today())
    if (!opened || from === to) set({ from: day, to: day })
    opened = true
    const factory = modules.getEudrFactory?.() ?? ''
    if (factory !== headerFactory) {
      headerFactory = factory
      filter.factory = factory
    }
    await Promise.all([book.ensureLoaded(), ...background.map((one) => one?.catch(console.warn))]).catch(console.warn)
    // What no list offers any more would hide everything.
    if (filter.factory && !pool().some((lot) => lot.factory === filter.factory)) filter.factory = ''
    await containerBook.ensureLoaded().catch(() => {})
    redraw()
    void containerBook.latest().then(redraw, () => {})
  },
  render: redraw,
  clearFilters() {
    const search = document.getElementById('lotSearch') as HTMLInputElement | null
    if (search) search.value = ''
    set(emptyFilter())
  },
  setPreset: (key: string) => set((ranges[key] ?? ranges.today!)[1](today())),
  exportCsv() {
    _shipReset()
    const lots = _filtered().sort(lotOrder(filter.sort))
    if (!lots.length) return showToast('Không có lô nào để xuất', 'warning')
    const { from, to } = filter
    const name = `Lo_thanh_pham_${from || 'tatca'}${to && to !== from ? `_den_${to}` : ''}.csv`
    const source = ({ materialSuffix = '' }: FinishedLot) => sourceLabel(materialSuffix)
    saveFile(name, lotsAsCsv(lots, { source, partner: partnerName, shipped: _shipped }), 'text/csv;charset=utf-8')
    showToast(`Đã xuất ${lots.length} lô ra file CSV`, 'success')
  },
  _filtered,
}

const sourceLabel = (suffix: string) =>
  sources().find((source) => (source.suffix ?? '') === suffix)?.name || suffix || 'Công ty'

// ---- filters

const distinct = (values: (string | undefined)[]) => [...new Set(values.map((value) => value ?? ''))].sort(compareText)

function options(): Record<'factory' | 'product' | 'source' | 'bale' | 'origin', Choice[]> {
  const found = pool()
  const baleNames = new Map(found.map((lot) => [lot.baleTypeId ?? '', lot.baleTypeName || lot.baleTypeId || '']))
  const toll = found.filter(({ origin }) => origin === 'toll')
  return {
    factory: distinct(found.map(({ factory }) => factory)).map((code) => ({
      value: code || '__none',
      label: code ? EudrFactories.shortName(code) : '(chưa gán NM)',
    })),
    product: distinct(found.map(({ product }) => product))
      .filter(Boolean)
      .map((value) => ({ value, label: value })),
    source: distinct(found.map(({ materialSuffix }) => materialSuffix)).map((suffix) => {
      const known = sources().find((source) => (source.suffix ?? '') === suffix)?.name
      const label = known || (suffix ? `Nguồn ${suffix}` : 'Công ty')
      return { value: `sfx:${suffix}`, label: suffix ? `${label} (${suffix})` : label }
    }),
    bale: [...baleNames]
      .filter(([id]) => id)
      .map(([value, label]) => ({ value, label }))
      .sort((one, other) => compareText(one.label, other.label)),
    origin: [
      ...(found.length > toll.length ? [{ value: 'company', label: '🏭 Công ty' }] : []),
      ...(toll.length ? [{ value: 'toll', label: '🤝 Gia công (tất cả đối tác)' }] : []),
      ...[...new Set(toll.map(({ tollPartnerId }) => tollPartnerId ?? ''))]
        .filter(Boolean)
        .map((id) => ({ value: `toll:${id}`, label: `\u3000↳ ${partnerName(id) || id}` })),
    ],
  }
}

const choice = (key: keyof LotFilter, label: string, list: readonly Choice[], any = 'Tất cả') =>
  selectField(
    `lotFilter-${key}`,
    label,
    choices(any ? [{ value: '', label: any }, ...list] : list, filter[key]),
    (value) => set({ [key]: value }),
    { look: 'col-6 col-md-3 col-xl-2' },
  )

const bounds = (least: keyof LotFilter, most: keyof LotFilter, label: string) =>
  html`<div class="col-6 col-md-3 col-xl-2">
    <label class="form-label" for="lotFilter-${least}">${label}</label>
    <div class="d-flex gap-1">
      ${[least, most].map(
        (key, end) =>
          html`<input
            class="form-control"
            id="lotFilter-${key}"
            inputmode="numeric"
            placeholder=${end ? 'đến' : 'từ'}
            aria-label="${label} ${end ? 'đến' : 'từ'}"
            .value=${filter[key]}
            @change=${(event: Event) => set({ [key]: (event.target as HTMLInputElement).value.replace(/\D/g, '') })}
          />`,
      )}
    </div>
  </div>`

const as = (pairs: Record<string, string>): Choice[] =>
  Object.entries(pairs).map(([value, label]) => ({ value, label }))

function furtherFilters() {
  const lists = options()
  return html`<div class="card card-body mb-2">
    <div class="row g-2">
      ${choice('factory', 'Nhà máy', lists.factory)} ${choice('product', 'Cấp hạng', lists.product)}
      ${choice('source', 'Nguồn nguyên liệu', lists.source)} ${choice('bale', 'Loại bành', lists.bale)}
      ${choice('origin', 'Xuất xứ', lists.origin)}
      ${choice('coc', 'CoC', as({ PEFC: 'PEFC', CS: 'XP', none: 'Không có' }))}
      ${choice('fill', 'Độ đầy', as({ full: 'Đủ bành', part: 'Chưa đủ bành', nocap: 'Không rõ sức chứa' }))}
      ${choice('trace', 'Lô vườn nguồn', as({ has: 'Có', none: 'Chưa có' }))}
      ${bounds('balesMin', 'balesMax', 'Số bành')} ${bounds('kgMin', 'kgMax', 'Khối lượng (kg)')}
      ${choice(
        'sort',
        'Sắp xếp',
        as({
          lot: 'Số lô',
          date_desc: 'Ngày mới trước',
          date_asc: 'Ngày cũ trước',
          kg_desc: 'Nặng nhất trước',
          bales_desc: 'Nhiều bành trước',
        }),
        '',
      )}
    </div>
  </div>`
}

function bar() {
  const count = activeFilters(filter)
  return html`<div class="k-bar align-items-end mb-2">
    ${dateRange({
      kept: true,
      from: filter.from,
      to: filter.to,
      change: set,
      label: 'Ngày sản xuất',
      fromId: 'lotFrom',
      toId: 'lotTo',
      presets: Object.values(ranges),
    })}
    ${selectField(
      'lotFilter-stock',
      'Tồn kho',
      choices(
        as({ in: 'Còn trong kho', part: 'Xuất một phần', full: 'Chưa xuất', out: 'Đã xuất hết', '': 'Tất cả' }),
        filter.stock,
      ),
      (value) => set({ stock: value }),
    )}
    ${filterSearch('lotSearch', 'Tìm lô', 'Tìm mã lô, hạng, lô vườn...', undefined, () => set({}))}
    <button
      type="button"
      class="btn btn-outline-secondary"
      aria-expanded=${more}
      @click=${() => {
        more = !more
        redraw()
      }}
    >
      ▽ Lọc ${count ? html`<span class="badge text-bg-primary">${count}</span>` : nothing}
    </button>
    ${
      count
        ? html`<button type="button" class="btn btn-link" @click=${() => lotBook.clearFilters()}>Bỏ lọc</button>`
        : nothing
    }
    <span class="k-push k-bar">
      ${busyButton('↓ Xuất CSV', () => lotBook.exportCsv(), { look: 'btn btn-outline-secondary' })}
      ${mayWrite('create') ? busyButton('+ Tạo lô', () => openForm(), { busy: 'Đang mở…' }) : nothing}
    </span>
  </div>`
}

/** For a lot, or for a new one. */
export const openForm = async (id?: string) => (await import('./lot-form-view')).openModal(id)

const mayWrite = (action: 'create' | 'edit' | 'delete') => me.writes && EudrAccess.keeps(`lots:${action}`, 'donggoi')

// ---- table

const actions = (lot: FinishedLot) => (event: Event) =>
  openMenu(event, [
    { label: '🏷 In tem kiện', run: () => print(lot) },
    mayWrite('edit') && { label: '🌳 Cập nhật lô nguồn', run: () => lotChanges.refreshSource(lot.id) },
    mayWrite('delete') && {
      label: '🗑 Xóa lô',
      danger: true,
      apart: true,
      run: () => lotChanges.remove(lot.id),
    },
  ])

async function print({ id }: FinishedLot) {
  try {
    // Somebody may have filled it up: its packages are made anew with the labels.
    const lot = (await getDocFromServer(doc(db, FINISHED_LOTS, id))).data() as FinishedLot | undefined
    if (!lot || lot.deletedAt) throw new Error('lô này vừa bị xóa.')
    const { EudrBales } = await import('./bales')
    await EudrBales.printForLot(id, { lot })
  } catch (error) {
    showToast(`Không in được tem: ${reasonOf(error)}`, 'error')
  }
}

/** Numbers begin again each year: the same code a year later is no double. */
const ofOneYear = (one: FinishedLot, other: FinishedLot) => {
  const [year, next] = [lotYear(one), lotYear(other)]
  return !year || !next || year === next
}

const columns = (twins: ReadonlyMap<string, FinishedLot[]>, sums: Sums): PlainColumn<FinishedLot>[] => [
  {
    label: 'Mã lô',
    long: true,
    show: (lot) =>
      html`<strong>${lot.code}</strong> ${_facBadge(lot)}
        ${_twinBadge(
          lot,
          (twins.get(lot.code ?? '') ?? []).filter((one) => one.id !== lot.id && ofOneYear(one, lot)),
        )}`,
  },
  { label: 'Hạng', show: ({ product }) => product, phone: 'bare' },
  { label: 'Ngày SX', show: ({ productionDate }) => showDay(productionDate), phone: 'bare' },
  { label: 'Loại bành', show: ({ baleTypeName }) => baleTypeName, phone: 'none' },
  {
    label: 'Số bành',
    number: true,
    show: (lot) => (totalOf(lot) ? showNumber(totalOf(lot)) : ''),
    sum: sums.bales,
    phone: 'none',
  },
  {
    label: 'KL (kg)',
    number: true,
    show: ({ totalWeight }) => (totalWeight ? showNumber(totalWeight) : ''),
    sum: sums.weight,
    phone: 'first',
  },
  { label: 'Tồn kho', show: _stockBadge, phone: 'bare' },
  { label: 'Nguồn', show: _originBadge, phone: 'bare' },
  { label: 'CoC', show: ({ coc }) => (coc === 'CS' ? 'XP' : coc), phone: 'bare' },
  {
    label: 'Số lô vườn',
    number: true,
    show: (lot) => html`<span title=${plotsOf(lot).join(', ')}>${plotsOf(lot).length || ''}</span>`,
  },
  {
    label: '',
    end: true,
    show: (lot) =>
      html`${
          mayWrite('edit')
            ? html`<button type="button" class="btn btn-link" @click=${() => openForm(lot.id)}>✏️ Sửa</button>`
            : nothing
        }<button type="button" class="btn btn-link" aria-label="Việc khác với lô ${lot.code}" @click=${actions(lot)}>
          ⋯
        </button>`,
  },
]

function list() {
  if (book.problem && !lots.length)
    return failure('Không tải được danh sách lô.', 'Kiểm tra mạng rồi thử lại.', () => void lotBook.init())
  if (!book.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  _shipReset()
  const answer = found()
  if (!answer) return html`<div class="card">${skeleton()}</div>`
  const { rows, sums, gone } = answer
  if (!rows.length) {
    const button = (label: string, change: Partial<LotFilter>) =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${() => set(change)}>${label}</button>`
    const limited = !!(filter.from || filter.to)
    return html`<div class="card">
      ${empty(
        gone
          ? `Có ${gone} lô khớp, nhưng không ở trạng thái tồn kho đang chọn.`
          : limited
            ? 'Không có lô nào trong khoảng ngày và bộ lọc này.'
            : 'Không có lô nào.',
        html`${gone ? button('Xem cả lô đã xuất', { stock: '' }) : nothing}
        ${limited ? button('Xem mọi ngày', { from: '', to: '' }) : nothing}`,
      )}
    </div>`
  }
  const drawn = further.drawn(rows)
  askTanks(drawn)
  const twins = new Map<string, FinishedLot[]>(drawn.map(({ code = '' }) => [code, []]))
  for (const lot of lots) if (lot.code && !lot.latexStorage) twins.get(lot.code)?.push(lot)
  return html`<div class="card">
    ${table({ columns: columns(twins, sums), rows, more: further, rest: 'lô', count: 'lô', bodyId: 'lotsBody' })}
    ${missingTanks() ? html`<p class="text-secondary px-3 my-2" role="status">${missingTanks()}</p>` : nothing}
  </div>`
}

export const lotBookView = () => html`${bar()} ${more ? furtherFilters() : nothing} ${list()}`
