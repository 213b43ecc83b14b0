import { html } from 'lit-html'
import { baseButtons, openMap, type LotLayer, type MapHolder } from '#components/pictures/map'
import { mount } from '#components/page/mount'
import { redraw } from '#components/screens'
import { type SiteLayer, TruSo } from '#components/pictures/sites'
import { db } from '#utils/db'
import type { Outline } from '#utils/map/geo'
import { settings } from '#utils/settings'

interface Lot {
  name: string
  age: number
  geometry: Outline
}
const { lat, lng } = settings.centre
const lots: Lot[] = Array.from({ length: 1000 }, (_, at) => {
  const [row, column] = [Math.floor(at / 40), at % 40]
  const [south, west] = [lat + (row - 12) * 0.0042, lng + (column - 20) * 0.005 + row * 0.0004]
  const ring = [
    [west, south],
    [west + 0.0046, south + 0.0003],
    [west + 0.0044, south + 0.0039],
    [west - 0.0002, south + 0.0036],
    [west, south],
  ]
  return {
    name: `${String.fromCharCode(65 + row)}${String(column + 1).padStart(2, '0')}`,
    age: (at * 7) % 25,
    geometry: { type: 'Polygon', coordinates: [ring] },
  }
})
let holder: MapHolder | undefined
let layer: LotLayer<Lot> | undefined
let chosen: Lot | undefined
let sites: SiteLayer | undefined

async function start(box: HTMLElement) {
  holder = await openMap(box)
  layer = holder.drawLots(lots, {
    style: (lot) => ({
      fillColor: lot.age < 7 ? '#d9ecc4' : lot.age < 15 ? '#8cc79f' : '#4f9a6b',
      color: lot === chosen ? '#0b57d0' : '#2f4a39',
      weight: lot === chosen ? 4 : 1.2,
    }),
    label: ({ name }) => name,
    onClick(lot) {
      chosen = lot
      layer?.restyle()
      redraw()
    },
  })
  layer.fit()
  redraw()
  sites = TruSo.ganLeaflet({
    db: () => db,
    getMap: () => holder?.map,
    btnId: 'mlTruSo',
    canEdit: () => true,
    key: 'gallery',
  })
}
const box = mount((element) => {
  void start(element)
  return () => holder?.remove()
})

export const view = () =>
  html`<div class="k-map">
    <div class="h-100" ${box}></div>
    <div class="k-over" style="top:.75rem;right:.75rem">
      ${
        holder &&
        baseButtons(holder.base, (base) => {
          holder?.showBase(base)
          redraw()
        })
      }
    </div>
    <div class="k-over" style="right:.75rem;bottom:2.5rem">
      <button type="button" class="btn btn-outline-secondary" id="mlTruSo"></button>
      <button type="button" class="btn btn-outline-secondary" @click=${() => sites?.moBang()}>✏ Trụ sở</button>
    </div>
    <section class="k-over" style="left:.75rem;bottom:.75rem">
      <b>Chú giải</b>
      <div><span class="k-key" style="background:#d9ecc4"></span>Vườn non, chưa cạo</div>
      <div><span class="k-key" style="background:#8cc79f"></span>Đang cạo, dưới 10 năm</div>
      <div><span class="k-key" style="background:#4f9a6b"></span>Đang cạo, trên 10 năm</div>
      ${chosen && html`<div class="mt-2">Lô <b>${chosen.name}</b>, ${chosen.age} tuổi</div>`}
    </section>
  </div>`
