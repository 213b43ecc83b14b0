// The footprint's modules under the keys by which the page asks for them. The server imports the files themselves.
import * as allocation from './engine/allocation'
import * as constants from './engine/constants'
import { danhDauDongDoiChieu, LY_DO, LY_DO_MO_COI, PHAM_VI_KHOP, VAI_TRO } from './engine/double-counting'
import { chuanHoaMa, phamViTuMaEF, ThuVienEF } from './engine/emission-factors'
import { loaiCFP, theoNguon } from './engine/carbon-origin'
import { LOP, NGUONG, PHIEN_BAN_ENGINE, QUY_TAC_PHAN_BO, tinhCFP, TRANG_THAI } from './engine/footprint'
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

register('engine/hang-so', { ...constants })
register('engine/trang-thai', { ...lineStates })
register('engine/he-so', { ThuVienEF, phamViTuMaEF, chuanHoaMa })
register('engine/phan-bo', { ...allocation })
register('engine/chong-trung', { danhDauDongDoiChieu, VAI_TRO, PHAM_VI_KHOP, LY_DO, LY_DO_MO_COI })
register('engine/tinh-toan', { tinhCFP, PHIEN_BAN_ENGINE, LOP, QUY_TAC_PHAN_BO, TRANG_THAI, NGUONG })
register('engine/nhan-san-pham', { ...productLabels })
register('engine/loai-cfp', { loaiCFP, theoNguon })
register('engine/kiem-tra', { chayKiemTra, tyLeCatBo })
register('engine/ra-soat', { ...hotspots })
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
  PHIEN_BAN_ENGINE,
  ...productLabels,
  ...constants,
})
register('kho/cau-noi', { taoCauNoiCompat })
register('kho/kho-firestore', { taoKhoFirestore })
register('kho/so-sanh', { soSanhKetQua, tomTat })
