// `SanluongBpGS`: the supervision party counts the fertiliser that teams spread. On the supervision page minutes are
// entered; the fertiliser programme shows the same list for reading.
import { html, nothing } from 'lit-html'
import { fromDevice } from '#components/page/offline-bar'
import { failure, show } from '#components/screens'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { doiChieu, doPhu } from './core/reconciliation'
import { _anh, _boAnh, _gps, formCard, gui, isBegun, sua, takeBack, tim, xoaForm, yearOfDay } from './fertiliser-form'
import { list, xoa, xuatExcel } from './fertiliser-list'
import { held, load, thisYear } from './fertiliser-state'
import { join, mayWrite, type MinutesHost, whyReadOnly } from './host'

export interface FertiliserMinutesHost extends MinutesHost {
  /** Only figures, list and Excel. */
  chiXem?: boolean
  /** The year that the page shows; else this one. */
  nam?: number
}
let mode: Pick<FertiliserMinutesHost, 'chiXem' | 'nam'> = {}
keepPresent(held, 'nam', thisYear, {
  unless: () => mode.nam !== undefined || isBegun(),
  read() {
    const isOpen = held.loaded || held.loading
    held.loaded = false
    return isOpen && load()
  },
})

function view() {
  if (!held.loaded) return html`<p class="my-3">Đang tải kế hoạch và nhật ký bón phân năm ${held.nam}…</p>`
  const readOnly = !!mode.chiXem || !mayWrite()
  return html`${
    held.problem
      ? html`<div class="mb-3">
          ${failure(
            `Không tải đủ dữ liệu (${held.problem}).`,
            'Danh sách và đối chiếu bên dưới có thể thiếu.',
            () => void load(held.nam),
          )}
        </div>`
      : nothing
  }
  ${fromDevice(held.asOf)} ${mode.chiXem ? nothing : readOnly ? whyReadOnly() : formCard()} ${list(readOnly)}`
}

export const SanluongBpGS = {
  /** Reads the year anew at every opening. */
  async open({ el, chiXem, nam, ...context }: Partial<FertiliserMinutesHost>) {
    join(context)
    mode = { ...mode, ...(chiXem !== undefined && { chiXem }), nam }
    if (!el || !document.getElementById(el)) return
    show(el, view)
    await load(nam ?? yearOfDay())
    if (!mode.chiXem) void takeBack()
  },
  gui,
  xoaForm,
  tim,
  sua,
  xoa,
  xuatExcel,
  doiChieu,
  doPhu,
  _anh,
  _gps,
  _boAnh,
}

publish({ SanluongBpGS })
