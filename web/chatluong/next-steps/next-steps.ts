// What the laboratory's procedures ask for after a record was made: a badge for each record, a band above its list, and the
// panel with the steps. It writes nothing but the confirmations.
import { showDay } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { unaccented } from '#utils/text'
import { openRecordSteps, readDeviceRecords, recordBadge } from './next-steps-devices'
import { runStepAction, closePanel, confirmStep, unconfirmStep } from './next-steps-panel'
import { registerSteps, openSteps, stepsBadge, unfinishedBand } from './next-steps-registry'

export const QlclBuoc = {
  dangKy: registerSteps,
  nhan: stepsBadge,
  tomTatHtml: unfinishedBand,
  moLoai: openSteps,
  tickChung: confirmStep,
  boTickChung: unconfirmStep,
  hanhDongChung: runStepAction,
  dong: closePanel,
  // Certificates and sheets of the devices.
  napTatCa: readDeviceRecords,
  nhanHang: recordBadge,
  mo: openRecordSteps,
  tick: confirmStep,
  boTick: unconfirmStep,
  suaBanGhi: () => runStepAction('banghi'),
  moThietBi: () => runStepAction('thietbi'),
  /** For markup built as text; notes and suggestions are templates, which escape by themselves. */
  esc: escapeHtml,
  ngayVN: showDay,
  boDau: unaccented,
}

publish({ QlclBuoc })
