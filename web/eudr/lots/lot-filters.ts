// The filters of the finished-lot book, and the lots among which they choose.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Choice, choices } from '#components/choices'
import { dateRange, type Preset, presets } from '#components/fields/date-range'
import { redraw } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { selectField } from '#components/fields/select-field'
import type { FinishedLot } from '#records/finished-lots'
import { activeFilters, emptyFilter, type LotFilter } from '#eudr/lots/core/lot-filter'
import { containerKindOf, EudrFactories, factoryNow } from '#eudr/factories'
import { compareText } from '#utils/text'
import { lots, partnerName, materialSources } from './lot-store'

export let lotFilter = emptyFilter()
let more = false

/** Lots that were typed in, or bought, name no compartment: their factory tells. */
const isCoagulum = ({ materialType, factory = '' }: FinishedLot) =>
  materialType === 'coagulum' || containerKindOf(factory) === 'coagulum'

/** Lots of the kind that the factory in view makes. */
export function lotsInView() {
  const factory = factoryNow()
  const coagulum = containerKindOf(factory) === 'coagulum'
  return lots.filter((lot) => !lot.latexStorage && (!factory || isCoagulum(lot) === coagulum))
}

export const setLotFilter = (change: Partial<LotFilter>) => {
  lotFilter = { ...lotFilter, ...change }
  redraw()
}

const all: Preset = ['Tất cả', () => ({ from: '', to: '' })]
export const dayRanges: Record<string, Preset> = { today: presets.today, '7d': presets.week, month: presets.month, all }

export function clearFilters() {
  const search = document.getElementById('lotSearch') as HTMLInputElement | null
  if (search) search.value = ''
  setLotFilter(emptyFilter())
}

export const sourceLabel = (suffix: string) =>
  materialSources().find((source) => (source.suffix ?? '') === suffix)?.name || suffix || 'Công ty'

const distinct = (values: (string | undefined)[]) => [...new Set(values.map((value) => value ?? ''))].sort(compareText)

function options(): Record<'factory' | 'product' | 'source' | 'bale' | 'origin', Choice[]> {
  const found = lotsInView()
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
      const known = materialSources().find((source) => (source.suffix ?? '') === suffix)?.name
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
    choices(any ? [{ value: '', label: any }, ...list] : list, lotFilter[key]),
    (value) => setLotFilter({ [key]: value }),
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
            .value=${lotFilter[key]}
            @change=${(event: Event) => setLotFilter({ [key]: (event.target as HTMLInputElement).value.replace(/\D/g, '') })}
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

/** `buttons`: what else stands beside them. */
export function lotFilters(buttons: unknown) {
  const count = activeFilters(lotFilter)
  return html`<div class="k-bar align-items-end mb-2">
      ${dateRange({
        kept: true,
        from: lotFilter.from,
        to: lotFilter.to,
        change: setLotFilter,
        label: 'Ngày sản xuất',
        fromId: 'lotFrom',
        toId: 'lotTo',
        presets: Object.values(dayRanges),
      })}
      ${selectField(
        'lotFilter-stock',
        'Tồn kho',
        choices(
          as({ in: 'Còn trong kho', part: 'Xuất một phần', full: 'Chưa xuất', out: 'Đã xuất hết', '': 'Tất cả' }),
          lotFilter.stock,
        ),
        (value) => setLotFilter({ stock: value }),
      )}
      ${filterSearch('lotSearch', 'Tìm lô', 'Tìm mã lô, hạng, lô vườn...', undefined, () => setLotFilter({}))}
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
      ${count ? button('Bỏ lọc', () => clearFilters(), { look: 'btn btn-link' }) : nothing} ${buttons}
    </div>
    ${more ? furtherFilters() : nothing}`
}
