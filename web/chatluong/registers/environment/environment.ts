// Environment of the laboratory: temperature and humidity of the rooms where they can affect results.
import { html } from 'lit-html'
import { redraw, show } from '#components/screens'
import { publish } from '#utils/modules'
import { judgedReadings, shortDays } from './core/environment-rules'
import { areasView, deleteArea, openArea } from './environment-areas'
import { createSheet, envSheets } from './environment-sheets'
import { areas, environmentSheets } from './environment-store'
import { readingScreens } from '#chatluong/register-frame/reading-view'

const screens = { phieu: '📋 Phiếu theo dõi', khuvuc: '🏛️ Khu vực & ngưỡng' }
/**
 * Lives as long as the module, so the chosen screen is still there when the pane is drawn again.
 */
let screen: keyof typeof screens = 'phieu'

const notice = html`ℹ️ <b>§6.3</b> — theo dõi và kiểm soát điều kiện môi trường ở nơi ảnh hưởng tới kết quả. Ghi nhận
  <b>đầu giờ sáng trước khi thử nghiệm</b> và đầu giờ chiều. Khu vực cần theo dõi gồm cả
  <b>nơi bảo quản dung dịch chuẩn</b>, không chỉ phòng thử nghiệm.`

/**
 * Names QlclMoiTruong before it is defined below, which works because the body runs at drawing
 * time and not while the module loads.
 */
const view = () =>
  html`${readingScreens(notice, 'KT-MOITRUONG', screens, screen, (key) => QlclMoiTruong.doiMan(key))}
  ${screen === 'khuvuc' ? areasView() : envSheets.view()}`

export const QlclMoiTruong = {
  // Loads both books side by side and waits for both; a false from either makes the whole result
  // false.
  async loadAll() {
    return !(await Promise.all([areas.load(), environmentSheets.load()])).includes(false)
  },
  render() {
    show('mtPane', view)
  },
  /** `phieu`: the sheets; `khuvuc`: the areas. */
  doiMan(key: string) {
    // Any key but khuvuc falls back to the sheets, so an unknown key still gives a valid screen.
    screen = key === 'khuvuc' ? key : 'phieu'
    QlclMoiTruong.render()
    redraw()
  },
  // A function and not the array itself, so a caller gets the rows as they are at the time of the
  // call.
  dsKv: () => areas.rows,
  moKv: openArea,
  xoaKv: deleteArea,
  dsPhieu: () => environmentSheets.rows,
  taoPhieu: createSheet,
  moPhieu: envSheets.open,
  xoaPhieu: envSheets.remove,
  /** These two work on the open sheet. */
  ghi: envSheets.add,
  xoaDong: envSheets.removeReading,
  chamPhieu: judgedReadings,
  ngayHut: shortDays,
  bieuDo: envSheets.openCharts,
  inPhieu: envSheets.print,
  inBieuDo: envSheets.printCharts,
}
publish({ QlclMoiTruong })
