// The company's sites on the garden map.
import { html } from 'lit-html'
import { type SiteLayer, TruSo } from '#components/pictures/sites'
import { db } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { SanluongMap } from './lot-map'
import { mapParts, mapReady } from './map-layers'

/**
 * Stays undefined until the tab is first opened; the edit button calls it with `?.`, so an earlier
 * press does nothing.
 */
let layer: SiteLayer | undefined

/** At each opening of the map's tab. */
export function openSites() {
  // Built at the first opening only; later openings reuse it and just publish it again.
  layer ??= TruSo.ganLeaflet({
    db: () => db,
    getMap: SanluongMap.getMap,
    arrives: mapReady,
    btnId: 'mlTruSo',
    // A function, so the right to edit is read when asked for, not frozen at creation.
    canEdit: () => me.isAdmin,
    me: () => me.record,
    key: 'sl',
  })
  publish({ __slTruSo: layer })
}

mapParts.sites = () =>
  html`<div class="btn-group">
    <button type="button" class="btn btn-outline-secondary" id="mlTruSo"></button>
    <button
      type="button"
      class="btn btn-outline-secondary"
      id="mlTruSoSua"
      title="Nhập toạ độ trụ sở"
      ?hidden=${!me.isAdmin}
      @click=${() => layer?.moBang()}
    >
      ✏ Trụ sở
    </button>
  </div>`
