// The finished-lot book: table and export.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { openMenu } from '#components/page/menu'
import { table, type PlainColumn } from '#components/tables/plain-table'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { filterLots, lotOrder, lotsAsCsv, plotsOf, totalOf } from '#eudr/lots/core/lot-filter'
import { lotYear } from '#sanxuat/lots/core/finished-lots'
import { factoryNow } from '#eudr/factories'
import { containerBook } from '#eudr/containers/container-store'
import { EudrAccess } from '#eudr/access'
import { followCurrent, showDay, today } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { cachedResultInTurns } from '#utils/lists/reckoned'
import { saveFile } from '#utils/papers/save-file'
import { sortInTurns } from '#utils/page/slices'
import { factoryBadge, originBadge, shippedBales, forgetShipped, stockBadge, twinBadge } from './lot-badges'
import { clearFilters, lotFilter, lotFilters, lotsInView, dayRanges, setLotFilter, sourceLabel } from './lot-filters'
import { askTanks, missingTanks } from './lot-sources'
import { lotBook, lots, lotStore, partnerName } from './lot-store'
import { lotChanges } from './lot-changes'

let opened = false
const follow = followCurrent(today)
let headerFactory: string | undefined
const further = unroll()

const shownLots = () => filterLots(lotsInView(), lotFilter, { search: typed('lotSearch'), shipped: shippedBales })

/** Lots that are looked at between two pauses. */
const BATCH_SIZE = 250

/** What the filters leave of ten years, in its order: a phone takes longer for it than for the rows that it draws. */
const found = cachedResultInTurns(
  [lots],
  () => [factoryNow(), typed('lotSearch'), lotBook.version(), containerBook.version(), ...Object.values(lotFilter)],
  function* () {
    const [all, chosen, search] = [lotsInView(), lotFilter, typed('lotSearch')]
    const left: FinishedLot[] = []
    const sums = { bales: 0, weight: 0 }
    /** What hides a lot that has left is the stock. */
    let gone = 0
    for (let at = 0; at < all.length; at += BATCH_SIZE) {
      const some = all.slice(at, at + BATCH_SIZE)
      const fitting = filterLots(some, chosen, { search, shipped: shippedBales })
      if (chosen.stock && !left.length && !fitting.length) gone += filterLots(some, chosen, { search }).length
      for (const lot of fitting) {
        left.push(lot)
        sums.bales += totalOf(lot)
        sums.weight += Number(lot.totalWeight) || 0
      }
      yield
    }
    return { rows: yield* sortInTurns(left, lotOrder(chosen.sort)), sums, gone }
  },
  redraw,
)
type Sums = NonNullable<ReturnType<typeof found>>['sums']

export const lotList = {
  async init() {
    const background = [lotStore.loadMatSources(), lotStore.loadBaleTypes()]
    const { from, to } = lotFilter
    const day = follow(opened ? from : today())
    if (!opened || from === to) setLotFilter({ from: day, to: day })
    opened = true
    const factory = factoryNow()
    if (factory !== headerFactory) {
      headerFactory = factory
      lotFilter.factory = factory
    }
    await Promise.all([lotBook.ensureLoaded(), ...background.map((one) => one?.catch(console.warn))]).catch(
      console.warn,
    )
    // What no list offers any more would hide everything.
    if (lotFilter.factory && !lotsInView().some((lot) => lot.factory === lotFilter.factory)) lotFilter.factory = ''
    await containerBook.ensureLoaded().catch(() => {})
    redraw()
    void containerBook.latest().then(redraw, () => {})
  },
  render: redraw,
  clearFilters,
  setPreset: (key: string) => setLotFilter((dayRanges[key] ?? dayRanges.today!)[1](today())),
  exportCsv() {
    forgetShipped()
    const lots = shownLots().sort(lotOrder(lotFilter.sort))
    if (!lots.length) return showToast('Không có lô nào để xuất', 'warning')
    const { from, to } = lotFilter
    const name = `Lo_thanh_pham_${from || 'tatca'}${to && to !== from ? `_den_${to}` : ''}.csv`
    const source = ({ materialSuffix = '' }: FinishedLot) => sourceLabel(materialSuffix)
    saveFile(name, lotsAsCsv(lots, { source, partner: partnerName, shipped: shippedBales }), 'text/csv;charset=utf-8')
    showToast(`Đã xuất ${lots.length} lô ra file CSV`, 'success')
  },
  _filtered: shownLots,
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
      html`<strong>${lot.code}</strong> ${factoryBadge(lot)}
        ${twinBadge(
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
  { label: 'Tồn kho', show: stockBadge, phone: 'bare' },
  { label: 'Nguồn', show: originBadge, phone: 'bare' },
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
  if (lotBook.problem && !lots.length)
    return failure('Không tải được danh sách lô.', 'Kiểm tra mạng rồi thử lại.', () => void lotList.init())
  if (!lotBook.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  forgetShipped()
  const answer = found()
  if (!answer) return html`<div class="card">${skeleton()}</div>`
  const { rows, sums, gone } = answer
  if (!rows.length) {
    const limited = !!(lotFilter.from || lotFilter.to)
    return html`<div class="card">
      ${empty(
        gone
          ? `Có ${gone} lô khớp, nhưng không ở trạng thái tồn kho đang chọn.`
          : limited
            ? 'Không có lô nào trong khoảng ngày và bộ lọc này.'
            : 'Không có lô nào.',
        html`${gone ? button('Xem cả lô đã xuất', () => setLotFilter({ stock: '' })) : nothing}
        ${limited ? button('Xem mọi ngày', () => setLotFilter({ from: '', to: '' })) : nothing}`,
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

export const lotBookView = () =>
  html`${lotFilters(
    html`<span class="k-push k-bar">
      ${busyButton('↓ Xuất CSV', () => lotList.exportCsv(), { look: 'btn btn-outline-secondary' })}
      ${mayWrite('create') ? busyButton('+ Tạo lô', () => openForm(), { busy: 'Đang mở…' }) : nothing}
    </span>`,
  )}
  ${list()}`
