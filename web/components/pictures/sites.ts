// `TruSo`: the company's sites as a layer of tile maps, and for pages that draw them in their own way.
import type * as Leaflet from 'leaflet'
import { html } from 'lit-html'
import type { Firestore } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { docToaDo, KIEU, readSites, listMay, type Site } from '#utils/map/sites'
import { elementOf, loadMaps } from './map'
import type { SiteDialogOptions } from './site-dialog'

export interface SiteLayerOptions {
  db: () => Firestore | null | undefined
  /** The page's Leaflet map, or nothing yet. */
  getMap: () => unknown
  /** Resolves when the map is there; without it the layer looks for the map, for half a minute. */
  arrives?: Promise<unknown>
  /** The layer's button. It stands empty in the page's template, or with `nhanNut: false` with a label of its own; its clicks are taken here. */
  btnId?: string
  canEdit?: () => boolean
  me?: SiteDialogOptions['me']
  /** Under which the device remembers whether the layer is shown. */
  key: string
  nhanNut?: boolean
  /** False: hidden until somebody shows it. */
  macDinh?: boolean
}

export interface SiteLayer {
  /** Draws again. */
  ve: () => void
  /** Loads again and draws. */
  nap: () => Promise<void>
  toggle: () => void
  moBang: () => void
  readonly ds: Site[]
}

/** "Đội sản xuất Veloa" is "Đội Veloa" on the map. */
const shortName = (name: string) =>
  name
    .replace(/^Nhà máy /i, 'NM ')
    .replace(/^Đội (sản xuất|sx) /i, 'Đội ')
    .replace(/^Phòng /i, 'P. ')

const sign = ({ loai, ten }: Site) => {
  const { icon, mau } = KIEU[loai] ?? KIEU.donvi
  return elementOf(
    html`<span class="k-site-sign" style="background:${mau}">${icon}</span>
      <span class="k-site-name" style="color:${mau}">${shortName(ten)}</span>`,
  )
}

const popup = ({ loai, ten, lat, lng }: Site) => {
  const { icon, ten: kind } = KIEU[loai] ?? KIEU.donvi
  return elementOf(
    html`<div class="text-secondary">${icon} ${kind}</div>
      <strong>${ten}</strong>
      <div>${lat}, ${lng}</div>`,
  )
}

const openDialog = async (db: Firestore, options: SiteDialogOptions) =>
  (await import('./site-dialog')).moBang(db, options)

function ganLeaflet(options: SiteLayerOptions): SiteLayer {
  const { db, getMap, arrives, btnId = '', canEdit = () => false, me, key, nhanNut = true, macDinh = true } = options
  const kept = `truSo_hien_${key}`
  let shown = (deviceText(kept) ?? (macDinh ? '1' : '0')) === '1'
  let sites: Site[] = []
  let L: typeof Leaflet | undefined
  let layer: Leaflet.LayerGroup | undefined
  let markers: Leaflet.Marker[] = []
  let wired: HTMLElement | null = null

  function drawButton() {
    const button = document.getElementById(btnId)
    if (!button) return
    if (button !== wired) button.addEventListener('click', toggle)
    wired = button
    button.classList.toggle('active', shown)
    button.setAttribute('aria-pressed', String(shown))
    if (nhanNut) button.textContent = sites.length ? `🏢 Trụ sở (${sites.length})` : '🏢 Trụ sở'
    else button.style.opacity = shown ? '' : '0.55'
  }

  /** A name that would lie on another site waits until the map comes closer. */
  function thinOut() {
    const signs = markers.map((marker) => marker.getElement()?.querySelector('.k-site-sign')?.getBoundingClientRect())
    const taken: (DOMRect | undefined)[] = []
    for (const [at, marker] of markers.entries()) {
      const name = marker.getElement()?.querySelector('.k-site-name')
      const box = name?.getBoundingClientRect()
      if (!box) continue
      const covered = [...signs.filter((_, other) => other !== at), ...taken].some(
        (other) =>
          other && box.left < other.right && box.right > other.left && box.top < other.bottom && box.bottom > other.top,
      )
      name!.classList.toggle('k-away', covered)
      if (!covered) taken.push(box)
    }
  }

  function ve() {
    drawButton()
    layer?.remove()
    layer = undefined
    const map = getMap() as Leaflet.Map | null | undefined
    if (!L || !map || !shown || !sites.length) return
    layer = L.layerGroup()
    markers = []
    for (const site of sites) {
      const icon = L.divIcon({ html: sign(site), className: 'k-site', iconSize: [180, 50], iconAnchor: [90, 50] })
      const marker = L.marker([site.lat, site.lng], { icon, title: site.ten, zIndexOffset: 400 })
      markers.push(marker.bindPopup(() => popup(site), { offset: [0, -40] }).addTo(layer))
    }
    layer.addTo(map)
    map.off('zoomend resize', thinOut).on('zoomend resize', thinOut)
    thinOut()
  }

  async function nap() {
    const store = db()
    if (!store) return
    ;[L, sites] = await Promise.all([loadMaps(), readSites(store)])
    ve()
  }

  function show(visible: boolean) {
    shown = visible
    keepOnDevice(kept, visible ? '1' : '0')
    ve()
  }

  function moBang() {
    const store = db()
    if (!store) return
    const onSaved = (saved: Site[]) => {
      sites = saved
      show(true)
    }
    openDialog(store, { me, onSaved }).catch((error: unknown) => {
      console.error('[TruSo]', error)
      notify('Không mở được bảng toạ độ. Kiểm tra mạng rồi thử lại.', 'error')
    })
  }

  function toggle() {
    if (sites.length) show(!shown)
    else if (canEdit()) moBang()
    else notify('Chưa có toạ độ trụ sở nào — nhờ quản trị nhập', 'info')
  }

  // The page builds its map and signs in later than it attaches this layer.
  let looks = 0
  const first = () => nap().catch((error: unknown) => console.warn('[TruSo]', error))
  function wait() {
    drawButton()
    if (getMap() && db()) void first()
    else if (arrives) void arrives.then(first)
    else if (++looks < 60) setTimeout(wait, 500)
  }
  wait()

  TruSo.__sua = moBang
  return {
    ve,
    nap,
    toggle,
    moBang,
    get ds() {
      return sites
    },
  }
}

export const TruSo = {
  KIEU,
  docToaDo,
  list: readSites,
  listMay,
  moBang: openDialog,
  ganLeaflet,
  /** Opens the dialog of the layer that was attached last. */
  __sua: undefined as (() => void) | undefined,
}

publish({ TruSo })
