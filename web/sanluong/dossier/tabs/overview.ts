// The lot at a glance.
import { html, nothing } from 'lit-html'
import { tiles } from '#components/tables/tiles'
import { openTab } from '#sanluong/dossier/drawer'
import { SchemaRender, SL_SCHEMA } from '#sanluong/lots/lot-schema'
import { showNumber } from '#utils/numbers'
import { type DossierContext, type DossierRecord, visiblePanels } from '#sanluong/dossier/record'
import { addDossierTab } from '#sanluong/dossier/state'

/** Catalog and map differ by more than this share of the larger area. */
const FAR_APART = 0.05

// `render` can be named here because function declarations are hoisted. It answers at once with a
// template, so the tab follows the record at every redraw.
addDossierTab({ id: 'tongquan', icon: '🌳', label: 'Tổng quan', order: 1, render })

/**
 * Shown in this order. Each key must exist both on the lot and in the schema group `lo`, since
 * `render` reads the field without checking that it was found.
 */
const facts = ['giong', 'loaiVuon', 'cheDoCao', 'namCaoThucTe', 'hangDat', 'kcTrong', 'matDoHo', 'slcc'] as const

function render(lot: DossierRecord, context: Partial<DossierContext>) {
  const { lo, mapArea, alerts, center, plots } = lot
  const { qk = 0, ns = 0, loading, asOf } = lot.yield
  const { list: panels, blocked } = visiblePanels(lot, context)
  // Counts people, not panels: by id, or by name where the id is missing. A panel with neither
  // adds an empty array, which `flatMap` drops. Panels of W1, W1, a name alone and nobody give 2.
  const workers = new Set(panels.flatMap(({ idnhanvien, ten_congnhan }) => idnhanvien || ten_congnhan || []))
  const area = lo.dienTich ?? 0
  // An area of 0 means unknown and gives no warning. With 10 ha and 9.4 ha the gap of 0.6 exceeds
  // 0.5, so the warning shows; with 9.6 ha it does not.
  const apart = mapArea && area && Math.abs(mapArea - area) > FAR_APART * Math.max(mapArea, area)
  // Returns a handler, so the tab opens on the click and not while the tiles are drawn.
  const go = (tab: string) => () => openTab(tab)
  // Null once the yields are read, so that `??` in the tiles falls through to the figure; a figure
  // of 0 is then passed as null.
  const wait = loading ? '…' : null
  // Someone who may see no panels gets no worker count, rather than a 0 that would read as a fact.
  // Facts without text are left out. With no pieces, the map line tells two cases apart: other
  // plots are there, so this lot has no boundary, or the plot list is still empty, so the map is
  // loading.
  return html`${tiles([
      {
        label: '📈 Quy khô lũy kế',
        value: wait ?? (qk || null),
        decimals: 0,
        unit: 'kg',
        note: asOf && `đến ${asOf}`,
        onClick: go('sanluong'),
      },
      { label: '🌳 Năng suất', value: wait ?? (ns || null), decimals: 0, unit: 'kg/ha', onClick: go('sanluong') },
      {
        label: '👷 Công nhân',
        value: blocked ? null : workers.size,
        note: blocked ? '' : `${panels.length} phần cạo`,
        onClick: go('phancao'),
      },
      { label: '⚠️ Cảnh báo mở', value: alerts.length, onClick: go('canhbao') },
    ])}
    ${
      apart
        ? html`<p class="alert alert-warning mt-3 mb-0">
            ⚠ Diện tích danh mục ${showNumber(area, 2)} ha khác diện tích bản đồ ${showNumber(mapArea, 2)} ha.
          </p>`
        : nothing
    }
    <dl class="k-facts mt-3">
      ${facts.map((key) => {
        const field = SL_SCHEMA.field('lo', key)!
        const text = SchemaRender.fmt(field, lo[key])
        return text
          ? html`<dt>${field.n}</dt>
              <dd>${field.t === 'num' ? showNumber(text) || text : text}</dd>`
          : nothing
      })}
      <dt>Trên bản đồ</dt>
      <dd>
        ${plots.length ? `${plots.length} mảnh · ${showNumber(mapArea, 2)} ha` : context.getPlots?.().length ? 'chưa có ranh giới' : 'đang tải bản đồ…'}
        ${center ? html`<small class="text-secondary">${center.lat}, ${center.lng}</small>` : nothing}
      </dd>
    </dl>
    <div class="k-bar mt-3">
      ${plots.length ? way('map', '🗺️ Xem trên bản đồ') : nothing} ${way('catalog', '📋 Mở trong danh mục lô')}
      ${way('sodat', '📕 Sổ đất')}
    </div>`
}

/**
 * `action` goes into `data-act`, the attribute by which buttons in a tab name what they do.
 * `render` may use this constant above its definition because it runs only after the module has
 * loaded.
 */
const way = (action: string, label: string) =>
  html`<button type="button" class="btn btn-outline-secondary" data-act=${action}>${label}</button>`
