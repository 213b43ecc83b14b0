// The footprint's modules under the keys by which the page asks for them. The server imports the files themselves.
import * as allocation from './engine/allocation'
import * as vocabulary from './engine/constants'
import {
  danhDauDongDoiChieu,
  COUNTED_IN_DETAIL,
  DETAILED_ELSEWHERE,
  MATCH_SCOPES,
  LINE_ROLES,
} from './engine/double-counting'
import { chuanHoaMa, phamViTuMaEF, ThuVienEF } from './engine/emission-factors'
import { loaiCFP, theoNguon } from './engine/carbon-origin'
import { ENGINE_VERSION, tinhCFP } from './engine/footprint'
import * as lineStates from './engine/line-states'
import * as productLabels from './engine/product-labels'
import { chayKiemTra } from './engine/checks'
import { tyLeCatBo } from './engine/cut-off'
import { danhGiaChatLuong } from './engine/data-quality'
import * as hotspots from './engine/hotspots'
import { chayToanBo } from './engine/run'
import { phanTichDoNhay } from './engine/sensitivity'
import { danhGiaBatDinh } from './engine/uncertainty'
import { CFP_MODUN } from './registry'
import { taoCauNoiCompat } from './store/bridge'
import { soSanhKetQua, tomTat } from './store/comparison'
import { taoKhoFirestore } from './store/store'

const register = (key: string, exports: object) => {
  CFP_MODUN[key] = (module) => {
    module.exports = exports
  }
}

/** The desktop edition asks for them by these names. */
const constants = {
  LOP: vocabulary.LAYERS,
  TEN_LOP: vocabulary.LAYER_NAMES,
  LOAI_DONG: vocabulary.LINE_KINDS,
  QUY_TAC_PHAN_BO: vocabulary.ALLOCATION_RULES,
  PHAM_VI: vocabulary.SCOPES,
  TRANG_THAI: vocabulary.LINE_STATES,
  NGUONG: vocabulary.LIMITS,
  DANH_MUC_KHONG_PHAT_THAI: vocabulary.EMITS_NOTHING,
}

register('engine/hang-so', constants)
register('engine/trang-thai', { ...lineStates, NHAN: lineStates.LINE_STATE_LABELS })
register('engine/he-so', { ThuVienEF, phamViTuMaEF, chuanHoaMa })
register('engine/phan-bo', { ...allocation })
register('engine/chong-trung', {
  danhDauDongDoiChieu,
  VAI_TRO: LINE_ROLES,
  PHAM_VI_KHOP: MATCH_SCOPES,
  LY_DO: COUNTED_IN_DETAIL,
  LY_DO_MO_COI: DETAILED_ELSEWHERE,
})
register('engine/tinh-toan', { tinhCFP, PHIEN_BAN_ENGINE: ENGINE_VERSION, ...constants })
register('engine/nhan-san-pham', { ...productLabels })
register('engine/loai-cfp', { loaiCFP, theoNguon })
register('engine/kiem-tra', { chayKiemTra, tyLeCatBo })
register('engine/ra-soat', {
  ...hotspots,
  NGUONG: hotspots.HOTSPOT_LIMITS,
  MUC: hotspots.HOTSPOT_LEVELS,
  NHAN_MUC: hotspots.HOTSPOT_LEVEL_LABELS,
})
register('engine/bat-dinh', { danhGiaBatDinh })
register('engine/do-nhay', { phanTichDoNhay })
register('engine/chat-luong', { danhGiaChatLuong })
register('engine/index', {
  chayToanBo,
  tinhCFP,
  danhGiaBatDinh,
  phanTichDoNhay,
  danhGiaChatLuong,
  chayKiemTra,
  phanTichRaSoat: hotspots.phanTichRaSoat,
  PHIEN_BAN_ENGINE: ENGINE_VERSION,
  ...productLabels,
  ...constants,
})
register('kho/cau-noi', { taoCauNoiCompat })
register('kho/kho-firestore', { taoKhoFirestore })
register('kho/so-sanh', { soSanhKetQua, tomTat })
