// `SanluongNVGS`: the supervision party checks farm work on a lot and writes minutes of it, one kind at a time.
import { html, nothing } from 'lit-html'
import { fromDeviceNote } from '#components/page/offline-bar'
import { failure, redraw, show } from '#components/screens'
import { publish } from '#utils/modules'
import { checkWork } from './core/work-kinds'
import { joinHost, mayWriteMinutes, type MinutesHost, whyReadOnly } from './host'
import {
  proof,
  chonLoai,
  formCard,
  sendWorkMinutes,
  editWorkMinutes,
  takeBack,
  deleteWorkMinutes,
  xoaForm,
} from './work-form'
import { kindChips, inBB, workList, xuatExcel } from './work-list'
import { workData, loadWorkMinutes } from './work-state'

const again = () => void loadWorkMinutes()
const problem = () => failure(`Không tải được biên bản nông vụ: ${workData.problem}.`, 'Bấm lại thẻ để thử lại.', again)

const view = () =>
  workData.loaded
    ? html`${workData.problem ? problem() : nothing} ${fromDeviceNote(workData.asOf)} ${kindChips()}
      ${mayWriteMinutes() ? formCard() : whyReadOnly()} ${workList(loadWorkMinutes)}`
    : workData.problem && !workData.loading
      ? problem()
      : html`<p class="my-3">Đang tải danh mục lô và biên bản nông vụ…</p>`

export const SanluongNVGS = {
  /** Reads once; the button ↻ reads again. */
  async open({ el, ...context }: Partial<MinutesHost>) {
    joinHost(context)
    if (!el || !document.getElementById(el)) return
    show(el, view)
    if (!workData.loaded) await loadWorkMinutes()
    void takeBack()
    redraw()
  },
  kiem: checkWork,
  chonLoai,
  gui: sendWorkMinutes,
  xoaForm,
  sua: editWorkMinutes,
  xoa: deleteWorkMinutes,
  xuatExcel,
  inBB,
  _anh: proof.addPhotos,
  _gps: proof.locate,
  _boAnh: proof.leaveOut,
}

publish({ SanluongNVGS })
