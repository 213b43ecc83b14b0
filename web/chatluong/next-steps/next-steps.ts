// What the laboratory's procedures ask for after a record was made: a badge for each record, a band above its list, and the
// panel with the steps. It writes nothing but the confirmations.
import { showDay } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { fold } from '#utils/text'
import { mo, napTatCa, nhanHang } from './next-steps-devices'
import { act, closePanel, confirm, unconfirm } from './next-steps-panel'
import { dangKy, moLoai, nhan, tomTatHtml } from './next-steps-registry'

export const QlclBuoc = {
  dangKy,
  nhan,
  tomTatHtml,
  moLoai,
  tickChung: confirm,
  boTickChung: unconfirm,
  hanhDongChung: act,
  dong: closePanel,
  // Certificates and sheets of the devices.
  napTatCa,
  nhanHang,
  mo,
  tick: confirm,
  boTick: unconfirm,
  suaBanGhi: () => act('banghi'),
  moThietBi: () => act('thietbi'),
  /** For markup built as text; notes and suggestions are templates, which escape by themselves. */
  esc: escapeHtml,
  ngayVN: showDay,
  boDau: fold,
}

publish({ QlclBuoc })
