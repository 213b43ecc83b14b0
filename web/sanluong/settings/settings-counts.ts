// How much the catalogs hold, and for administrators the cards of the yield cycle and its plans.
import { html, nothing } from 'lit-html'
import { drawNow, redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { DOIS, isUnread, LOS, PHIENS, TOS, WORKERS, type Catalog } from '#sanluong/page'
import { me } from '#utils/me'
import { publish } from '#utils/modules'

/** A catalog that could not be read is not an empty one. */
const count = (label: string, catalog: Catalog, list: readonly unknown[]) => ({
  label,
  value: isUnread(catalog, list) ? null : list.length,
})

export const view = () =>
  html`<div id="masterCounts">
      ${tiles([
        count('🏭 Đội sản xuất', 'doi', DOIS),
        count('👥 Điểm tiếp nhận', 'to', TOS),
        count('👤 Công nhân', 'workers', WORKERS),
        count('🔁 Phiên cạo', 'phiencao', PHIENS),
        count('📋 Lô', 'lo', LOS),
      ])}
    </div>
    ${
      me.sees('garden.manage')
        ? html`<section class="card" id="cycleCard"></section>
            <section class="card" id="khSlCard"></section>
            <section class="card" id="qtSlCard"></section>`
        : nothing
    }`

export async function open() {
  if (!me.sees('garden.manage')) return
  drawNow()
  const [{ initKhSl, initKhTm }, { initQuiTra }] = await Promise.all([
    import('#sanluong/yield/yield-plans'),
    import('#sanluong/yield/returned-rubber'),
  ])
  await Promise.all([initKhSl(), initKhTm(), initQuiTra()])
}

publish({ renderMasterCounts: redraw })
