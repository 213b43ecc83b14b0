// Environment of the laboratory: temperature and humidity of the rooms where they can affect results.
import { html } from 'lit-html'
import { redraw, show } from '#components/screens'
import { publish } from '#utils/modules'
import { judged, shortDays } from './core/environment'
import { areasView, deleteArea, openArea } from './environment/areas'
import { openCharts, printOpenCharts } from './environment/charts'
import { printSheet } from './environment/print'
import { addReading, deleteReading, openSheet } from './environment/sheet'
import { createSheet, deleteSheet, sheetsView } from './environment/sheets'
import { areas, sheets } from './environment/store'
import { registerNotice } from './register/list'

/**
 * The keys are what `doiMan` accepts and what `view` compares with `screen`; a further screen has
 * to be added in all three places.
 */
const screens = [
  ['phieu', '📋 Phiếu theo dõi'],
  ['khuvuc', '🏛️ Khu vực & ngưỡng'],
] as const
/**
 * Kept at module level, so rendering the pane again returns to the screen that was last chosen.
 */
let screen = 'phieu'

const notice = html`ℹ️ <b>§6.3</b> — theo dõi và kiểm soát điều kiện môi trường ở nơi ảnh hưởng tới kết quả. Ghi nhận
  <b>đầu giờ sáng trước khi thử nghiệm</b> và đầu giờ chiều. Khu vực cần theo dõi gồm cả
  <b>nơi bảo quản dung dịch chuẩn</b>, không chỉ phòng thử nghiệm.`

/**
 * Reads `screen` at each drawing, so a change of screen needs no new view. Any value but 'khuvuc'
 * shows the sheets.
 */
const view = () =>
  html`${registerNotice(notice, 'KT-MOITRUONG')}
    <div class="d-flex flex-wrap gap-2 mb-3">
      ${screens.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === screen ? 'btn btn-primary' : 'btn btn-outline-secondary'}
            aria-pressed=${key === screen}
            @click=${() => QlclMoiTruong.doiMan(key)}
          >
            ${label}
          </button>`,
      )}
    </div>
    ${screen === 'khuvuc' ? areasView() : sheetsView()}`

export const QlclMoiTruong = {
  // The areas are loaded first and the sheets after them; the returned promise settles when both
  // loads have ended.
  async loadAll() {
    await areas.load()
    await sheets.load()
  },
  render() {
    show('mtPane', view)
  },
  /** `phieu`: the sheets; `khuvuc`: the areas. */
  doiMan(key: string) {
    // An unknown key falls back to the sheets, so `screen` holds one of the two known values and
    // one button is always marked as pressed.
    screen = key === 'khuvuc' ? key : 'phieu'
    QlclMoiTruong.render()
    redraw()
  },
  // A function and not the array itself, so that callers get the rows as they are at the moment of
  // the call.
  dsKv: () => areas.rows,
  moKv: openArea,
  xoaKv: deleteArea,
  dsPhieu: () => sheets.rows,
  taoPhieu: createSheet,
  moPhieu: openSheet,
  xoaPhieu: deleteSheet,
  /** These two work on the open sheet. */
  ghi: addReading,
  xoaDong: deleteReading,
  chamPhieu: judged,
  ngayHut: shortDays,
  bieuDo: openCharts,
  // Takes an id where `printSheet` wants the sheet; an id that isn't in the store prints nothing.
  inPhieu(id: string) {
    const sheet = sheets.byId(id)
    if (sheet) printSheet(sheet)
  },
  inBieuDo: printOpenCharts,
}
// Makes the object reachable as `modules.QlclMoiTruong` for code that doesn't import this module;
// the declaration below gives that entry its type.
publish({ QlclMoiTruong })
declare module '#utils/modules' {
  interface Modules {
    QlclMoiTruong: typeof QlclMoiTruong
  }
}
