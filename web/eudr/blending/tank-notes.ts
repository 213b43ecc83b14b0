// What belongs to a tank or compartment beside its trucks: a note, the label at its door, and the garden lots in it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { openPrintSheet } from '#components/print/print-sheet'
import { redraw } from '#components/screens'
import { BLENDING, type Tank } from '#records/blending'
import { binLabel, categoryNames } from '#eudr/blending/core/compartments'
import { isCompartment, tankLabel } from '#eudr/blending/core/tanks'
import { EudrSanLuongXe } from '#eudr/trucks/trucks'
import { showDayTime, thisMoment } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { merge } from '#utils/together/merge'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { mayOnTank, mayWrite } from './blending-rights'
import { tankStore } from './tank-store'

let noteDialog: Dialog | undefined
/**
 * The note as the dialog showed it when it opened. saveNote needs it as the common base, to tell a
 * line this user removed from a line someone else added.
 */
let noteShown = ''
let plotDialog: Dialog | undefined

/** Loads the encoder when the first label is printed. */
const loadQrEncoder = () =>
  import('qrcode').catch(() => {
    // Replaces the loader's own error, since inQR puts this message into the notice the user
    // reads.
    throw new Error('không tải được thư viện QR')
  })

export const tankNotes = {
  openNote(id: string) {
    const tank = tankStore.getById(id)
    if (!tank) return
    // One note dialog at a time: noteShown holds a single text, and saveNote finds the textarea by
    // its id, so a second open dialog would mix up two tanks.
    noteDialog?.close()
    const { note = '', noteUpdatedAt, noteByName } = tank
    noteShown = note
    const last = noteUpdatedAt
      ? `Cập nhật lần cuối: ${showDayTime(noteUpdatedAt)}${noteByName ? ` · ${noteByName}` : ''}`
      : 'Chưa có ghi chú.'
    noteDialog = openDialog({
      title: `📝 Ghi chú — ${tank.binNumber ? binLabel(tank) : tankLabel(tank)}`,
      leaveOutside: true,
      cancel: 'Đóng',
      // The text goes in as defaultValue, not value: once the user has typed, a redraw of the body
      // leaves the typing alone. The note is the one read at opening, in step with noteShown.
      body: () =>
        html`<textarea
            class="form-control"
            id="blendingNote"
            rows="6"
            aria-label="Ghi chú"
            ?readonly=${!mayWrite(tank)}
            placeholder="Nhập ghi chú cho ngăn này (VD: lưu ý chất lượng, xử lý riêng, bàn giao ca...)"
            .defaultValue=${note}
          ></textarea>
          <p class="text-secondary mt-2 mb-0">${last}</p>`,
      save: mayWrite(tank) ? { label: '💾 Lưu ghi chú', run: () => tankNotes.saveNote(id) } : undefined,
      closed: () => {
        noteDialog = undefined
      },
    })
  },

  /** True once the note is stored, nothing waits. */
  async saveNote(id: string): Promise<boolean> {
    const tank = tankStore.getById(id)
    if (!tank || !mayOnTank('edit', tank)) return false
    const field = document.getElementById('blendingNote') as HTMLTextAreaElement | null
    const typed = field?.value.trim() ?? ''
    // Starts as the typed text and is replaced inside changeDoc by the merged one; the difference
    // between the two decides which notice appears below.
    let note = typed
    const stamps = {
      noteUpdatedAt: thisMoment().toISOString(),
      noteBy: me.id || null,
      noteByName: me.name,
    } satisfies Partial<Tank>
    try {
      // The new note is worked out from the document handed to the callback, not from the page's
      // copy, which may lag behind another shift's write.
      const stored = await FirestoreService.changeDoc(BLENDING, id, (now) => {
        // Two shifts write for each other: the lines of both stay.
        const [shown, mine, theirs] = [noteShown, typed, (now as Tank).note ?? ''].map((text) => text.split('\n'))
        // Merged line by line. With 'A' shown, 'A, C' typed and 'A, B' stored (commas standing for
        // line breaks), the result is A, B, C. Splitting an empty note gives one empty line rather
        // than none, so trim removes blank lines left at the ends.
        note = merge({ shown: shown!, mine: mine!, stored: theirs! }).join('\n').trim()
        return { note, ...stamps }
      })
      // Thrown inside the try, so a deleted compartment takes the same way out as a failed write:
      // a notice, and false.
      if (!stored) throw new Error('ngăn này vừa bị xóa ở nơi khác.')
    } catch (error) {
      notify(`Lỗi lưu ghi chú: ${(error as Error).message}`, 'error')
      return false
    }
    // Looked up again because a read during the wait may have put a new object into the list; the
    // earlier one serves if the tank has left it. The merged note is copied in, so the page shows
    // the other shift's lines too.
    Object.assign(tankStore.getById(id) ?? tank, { note, ...stamps })
    if (note !== typed) notify('Lúc bạn ghi, người khác cũng vừa ghi: đã giữ ghi chú của cả hai.', 'warning')
    else notify(note ? 'Đã lưu ghi chú' : 'Đã xóa ghi chú', 'success')
    redraw()
    return true
  },

  /** For the compartment's door: it leads to a page that follows the compartment, and names no weights. */
  async inQR(id: string) {
    const tank = tankStore.getById(id)
    if (!tank) return
    // After the notice the error goes on to the caller, and no print sheet opens.
    const { default: encoder } = await loadQrEncoder().catch((error: Error) => {
      notify(`Không in được nhãn: ${error.message}`, 'error')
      throw error
    })
    // The id is encoded so that a character such as & cannot break the address. 600 pixels over
    // the printed 52 mm give about 293 dots per inch. With margin 0 the image has no white border
    // of its own; the padding and gap of the label, 5 mm each, provide it.
    const image = await encoder.toDataURL(`${location.origin}/ngan?id=${encodeURIComponent(id)}`, {
      width: 600,
      margin: 0,
      errorCorrectionLevel: 'M',
    })
    openPrintSheet({
      label: 'In nhãn',
      note: 'Nhãn 100 × 70 mm',
      size: '100mm 70mm',
      sheets: html`<section
        class="k-paper d-flex align-items-center"
        style="width:100mm;min-height:70mm;padding:5mm;gap:5mm"
      >
        <img src=${image} alt="Mã QR của ngăn ${tank.code}" style="width:52mm;height:52mm" />
        <div>
          <div style="font-size:12pt">NGĂN</div>
          <div style="font-size:26pt;font-weight:700;line-height:1.1">${tank.code}</div>
          <div style="font-size:11pt">Năm ${tank.binYear ?? ''}<br />${categoryNames[tank.binCategory ?? '']}</div>
          <div style="font-size:9pt;margin-top:3mm">Quét để xem số hiện tại</div>
        </div>
      </section>`,
    })
  },

  showBinPlots(id: string) {
    const tank = tankStore.getById(id)
    if (!tank) return
    plotDialog?.close()
    const bin = isCompartment(tank)
    const unit = bin ? 'ngăn' : 'hồ'
    const { plotCodes = [], fills = [], allocations, vehicleRefs = [] } = tank
    // A compartment counts its fills, a tank its trucks. The length is tested because an empty
    // allocations array is truthy: with allocations [] and three vehicleRefs the line says 3 xe.
    const more = bin ? `${fills.length} lần chứa` : `${(allocations?.length ? allocations : vehicleRefs).length} xe`
    const press = (code: string) => {
      plotDialog?.close()
      // Inside the EUDR app the plot opens in place; elsewhere the code travels in the address of
      // a new tab.
      if (modules.__isEudrApp) return void EudrSanLuongXe.gotoPlot(code)
      const wanted = new URLSearchParams({ plot: code })
      // Toll goods need their partner named as well, for example ?plot=P1&mode=toll&partner=x.
      // Without a tollPartnerId neither is set, and the address carries the plot alone.
      if (tank.origin === 'toll' && tank.tollPartnerId) {
        wanted.set('mode', 'toll')
        wanted.set('partner', tank.tollPartnerId)
      }
      open(`/app-eudr?${wanted}`, '_blank', 'noopener')
    }
    plotDialog = openDialog({
      title: `🌳 Lô nguồn ${unit} ${tank.code ?? ''} — bấm để xem bản đồ`,
      leaveOutside: true,
      size: 'lg',
      closed: () => {
        plotDialog = undefined
      },
      body: () =>
        html`<p>${plotCodes.length} lô · ${more}</p>
          ${
            plotCodes.length
              ? html`<div class="k-bar k-scroll" style="max-height:20rem">
                  ${plotCodes.map((code) => button(html`📍 ${code}`, () => press(code)))}
                </div>`
              : html`<p class="text-danger">${bin ? 'Ngăn' : 'Hồ'} chưa có lô nguồn.</p>`
          }${nothing}`,
    })
  },
}
