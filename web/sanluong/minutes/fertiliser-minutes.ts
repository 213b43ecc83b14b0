// `SanluongBpGS`: the supervision party counts the fertiliser that teams spread. On the supervision page minutes are
// entered; the fertiliser programme shows the same list for reading.
import { html, nothing } from 'lit-html'
import { fromDeviceNote } from '#components/page/offline-bar'
import { failure, show } from '#components/screens'
import { thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { doiChieu, doPhu } from './core/reconciliation'
import {
  proof,
  formCard,
  sendFertiliserMinutes,
  isBegun,
  editFertiliserMinutes,
  takeBack,
  searchFormLot,
  xoaForm,
  yearOfDay,
} from './fertiliser-form'
import { fertiliserList, deleteFertiliserMinutes, xuatExcel } from './fertiliser-list'
import { fertiliserYear, loadFertiliserYear } from './fertiliser-state'
import { joinHost, mayWriteMinutes, type MinutesHost, whyReadOnly } from './host'

export interface FertiliserMinutesHost extends MinutesHost {
  /** Only figures, list and Excel. */
  chiXem?: boolean
  /** The year that the page shows; else this one. */
  nam?: number
}
/**
 * Set by open and read by view and keepPresent, so it outlives a single opening.
 */
let mode: Pick<FertiliserMinutesHost, 'chiXem' | 'nam'> = {}
// The year follows the calendar unless the host has fixed one or a form is begun, whose entries
// belong to the old year.
keepPresent(fertiliserYear, 'nam', thisYear, {
  unless: () => mode.nam !== undefined || isBegun(),
  read() {
    // Noted before `loaded` is cleared. Clearing it keeps take from carrying the old year's rows
    // over, and a year that nobody has opened is not read.
    const isOpen = fertiliserYear.loaded || fertiliserYear.loading
    fertiliserYear.loaded = false
    return isOpen && loadFertiliserYear()
  },
})

function view() {
  if (!fertiliserYear.loaded)
    return html`<p class="my-3">Đang tải kế hoạch và nhật ký bón phân năm ${fertiliserYear.nam}…</p>`
  // Two reasons lead to reading only: a host that asked for it gets no explanation, a person
  // without the right is told why.
  const readOnly = !!mode.chiXem || !mayWriteMinutes()
  return html`${
    fertiliserYear.problem
      ? html`<div class="mb-3">
          ${failure(
            `Không tải đủ dữ liệu (${fertiliserYear.problem}).`,
            'Danh sách và đối chiếu bên dưới có thể thiếu.',
            () => void loadFertiliserYear(fertiliserYear.nam),
          )}
        </div>`
      : nothing
  }
  ${fromDeviceNote(fertiliserYear.asOf)} ${mode.chiXem ? nothing : readOnly ? whyReadOnly() : formCard()}
  ${fertiliserList(readOnly)}`
}

export const SanluongBpGS = {
  /** Reads the year anew at every opening. */
  async open({ el, chiXem, nam, ...context }: Partial<FertiliserMinutesHost>) {
    joinHost(context)
    // An omitted `chiXem` keeps its former value, while an omitted `nam` clears the fixed year.
    mode = { ...mode, ...(chiXem !== undefined && { chiXem }), nam }
    // Without an element nothing is drawn or read, but the host and the mode are already set.
    if (!el || !document.getElementById(el)) return
    show(el, view)
    await loadFertiliserYear(nam ?? yearOfDay())
    // Waits for the year to be loaded, and asks `mode` because `chiXem` may come from an earlier
    // opening.
    if (!mode.chiXem) void takeBack()
  },
  gui: sendFertiliserMinutes,
  xoaForm,
  tim: searchFormLot,
  sua: editFertiliserMinutes,
  xoa: deleteFertiliserMinutes,
  xuatExcel,
  doiChieu,
  doPhu,
  _anh: proof.addPhotos,
  _gps: proof.locate,
  _boAnh: proof.leaveOut,
}

publish({ SanluongBpGS })
