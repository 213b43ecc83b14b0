// The lot's record in the catalog, by its headings.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { SchemaRender } from '#sanluong/lots/lot-schema'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import type { DossierRecord } from '#sanluong/dossier/record'
import { addDossierTab } from '#sanluong/dossier/state'

// Registers the tab that shows the lot's catalog fields under their headings and gives the diary
// its milestone years. It tells three cases apart: a lot that only the map has gets a notice, a
// lot that has left the catalog is shown as it was, and a listed lot can also be edited by those
// who may write.
addDossierTab({
  id: 'lylich',
  icon: '📋',
  label: 'Lý lịch',
  order: 2,
  render,
  events({ lo, plots }) {
    const { namCaoThucTe, namCaoUp, namCaoTanThu } = lo
    // Without a planting year in the catalog, that of the first map piece stands in.
    const years = [
      [plantingYear(lo) || plots[0]?.year, '🌱', 'Trồng'],
      [namCaoThucTe, '🔪', 'Mở cạo'],
      [namCaoUp, '🔼', 'Bắt đầu cạo úp'],
      [namCaoTanThu, '🪓', 'Bắt đầu cạo tận thu'],
    ] as const
    // The diary recognises a year only as text, hence `String`. Missing years give no event.
    return years.flatMap(([year, icon, text]) => (year ? [{ day: String(year), icon, text }] : []))
  },
})

function render({ lo, loDocId, code }: DossierRecord) {
  // Both must be missing: a felled lot has a code but no document id, and a listed one may have an
  // id but no code.
  if (!lo.idvc_danhmuc_lo && !loDocId)
    return empty(
      `Lô ${code} chỉ có trên bản đồ, chưa có trong danh mục lô.`,
      me.writes
        ? html`<button type="button" class="btn btn-outline-secondary" data-act="edit">Cách đưa vào danh mục</button>`
        : nothing,
      '🗺️',
    )
  // The planting year is put into a copy, so the record shared with the other tabs stays
  // unchanged.
  return html`${loDocId ? nothing : html`<p>Lô đã ra khỏi danh mục. Thông tin lúc còn trong danh mục:</p>`}
  ${SchemaRender.groups('lo', { ...lo, namTrong: plantingYear(lo) }).map(
    ({ name, fields }) =>
      html`<h3 class="h6 mt-3">${name}</h3>
        <dl class="k-facts">
          ${fields.map(
            ({ field, text }) =>
              html`<dt>${field.n}</dt>
                <dd class="k-lines">${field.t === 'num' ? showNumber(text) || text : text}</dd>`,
          )}
        </dl>`,
  )}
  ${
    loDocId && me.writes
      ? html`<p class="mt-3">
          <button type="button" class="btn btn-outline-secondary" data-act="edit">✎ Sửa danh mục lô</button>
        </p>`
      : nothing
  }`
}
