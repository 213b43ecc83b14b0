// `SanluongCameras`: the cameras in the gardens, on the garden page's map.
import '#sanluong/map/signs.css'
import { redraw } from '#components/screens'
import { publish } from '#utils/modules'
import {
  chonImou,
  datCamera,
  datTaiCho,
  closeCameraForm,
  kiemToaDo,
  layGPS,
  saveCamera,
  moForm,
  deleteCamera,
} from './camera-form'
import {
  cameraBar,
  flyToCamera,
  cameraButton,
  camerasInLot,
  areCamerasShown,
  toggleCameras,
  drawCameras,
} from './camera-layer'
import { chepSN, chupAnh, closeSnapshot } from './camera-snapshot'
import { loadCameras } from './camera-store'
import { apDanTD, closeCameraTable, gpsTD, kiemTD, luuBangTD, moBangTD } from './camera-table'
import { mapParts, popupParts } from '#sanluong/map/map-layers'

export const SanluongCameras = {
  async init() {
    await loadCameras()
    redraw()
    if (areCamerasShown()) void drawCameras() // as soon as the map is there
  },
  toggle: toggleCameras,
  datCamera,
  datTaiCho,
  moForm,
  kiemToaDo,
  layGPS,
  chonImou,
  luu: saveCamera,
  xoa: deleteCamera,
  moBangTD,
  kiemTD,
  gpsTD,
  apDanTD,
  luuBangTD,
  chupAnh,
  chepSN,
  /** Flies to a camera. */
  bay: flyToCamera,
  dongForm: closeCameraForm,
  dongBangTD: closeCameraTable,
  dongAnh: closeSnapshot,
  /** The cameras of a lot, for its popup. */
  trongLo: camerasInLot,
}

mapParts.cameras = cameraButton
mapParts.belowBar = cameraBar
popupParts.push(camerasInLot)

publish({ SanluongCameras })
