// `SanluongCameras`: the cameras in the gardens, on the garden page's map.
import '#sanluong/map/signs.css'
import { redraw } from '#components/screens'
import { publish } from '#utils/modules'
import { chonImou, datCamera, datTaiCho, dongForm, kiemToaDo, layGPS, luu, moForm, xoa } from './camera-form'
import { bar, bay, button, inLot, isShown, toggle, ve } from './camera-layer'
import { chepSN, chupAnh, dongAnh } from './camera-snapshot'
import { load } from './camera-store'
import { apDanTD, dongBangTD, gpsTD, kiemTD, luuBangTD, moBangTD } from './camera-table'
import { mapParts, popupParts } from '#sanluong/map/map-layers'

export const SanluongCameras = {
  async init() {
    await load()
    redraw()
    if (isShown()) void ve() // as soon as the map is there
  },
  toggle,
  datCamera,
  datTaiCho,
  moForm,
  kiemToaDo,
  layGPS,
  chonImou,
  luu,
  xoa,
  moBangTD,
  kiemTD,
  gpsTD,
  apDanTD,
  luuBangTD,
  chupAnh,
  chepSN,
  /** Flies to a camera. */
  bay,
  dongForm,
  dongBangTD,
  dongAnh,
  /** The cameras of a lot, for its popup. */
  trongLo: inLot,
}

mapParts.cameras = button
mapParts.belowBar = bar
popupParts.push(inLot)

publish({ SanluongCameras })
