// `SanluongNVGS`: the supervision party checks farm work on a lot and writes minutes of it, one kind at a time.
import { html, nothing } from 'lit-html'
import { fromDevice } from '#components/page/offline-bar'
import { failure, redraw, show } from '#components/screens'
import { publish } from '#utils/modules'
import { kiem } from './core/work-kinds'
import { join, mayWrite, type MinutesHost, whyReadOnly } from './host'
import { _anh, _boAnh, _gps, chonLoai, formCard, gui, sua, takeBack, xoa, xoaForm } from './work-form'
import { chips, inBB, list, xuatExcel } from './work-list'
import { held, load } from './work-state'

const again = () => void load()
const problem = () => failure(`Không tải được biên bản nông vụ: ${held.problem}.`, 'Bấm lại thẻ để thử lại.', again)

const view = () =>
  held.loaded
    ? html`${held.problem ? problem() : nothing} ${fromDevice(held.asOf)} ${chips()}
      ${mayWrite() ? formCard() : whyReadOnly()} ${list(load)}`
    : held.problem && !held.loading
      ? problem()
      : html`<p class="my-3">Đang tải danh mục lô và biên bản nông vụ…</p>`

export const SanluongNVGS = {
  /** Reads once; the button ↻ reads again. */
  async open({ el, ...context }: Partial<MinutesHost>) {
    join(context)
    if (!el || !document.getElementById(el)) return
    show(el, view)
    if (!held.loaded) await load()
    void takeBack()
    redraw()
  },
  kiem,
  chonLoai,
  gui,
  xoaForm,
  sua,
  xoa,
  xuatExcel,
  inBB,
  _anh,
  _gps,
  _boAnh,
}

publish({ SanluongNVGS })
