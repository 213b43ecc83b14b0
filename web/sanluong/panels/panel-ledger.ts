// The assignment ledger on the panel tab: how large it is, and its beginning from the panel catalog.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { SanluongAssign } from './assign'
import { guardEdit } from '#sanluong/rights'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

/**
 * Module state that ledgerNote reads when it draws, so a new text appears only after a redraw.
 * Change it through say, which does both.
 */
let note = ''
const say = (text: string) => {
  note = text
  redraw()
}

/** What cannot be counted leaves the note as it was. */
export async function refreshAssignNote() {
  // The count is awaited before say is called, so a failing one never reaches it and the older
  // text stays on screen.
  try {
    const { phancong, luanchuyen } = await SanluongAssign.countAll()
    say(
      `Sổ phân công: ${showNumber(phancong)} dòng · Sổ luân chuyển: ${showNumber(luanchuyen)} dòng. Mỗi lần chuyển công nhân (đổi đội/điểm tiếp nhận) tự ghi sổ.`,
    )
  } catch (error) {
    // The failure ends here, on the console. carryOut in panel-life-cycle.ts starts this function
    // without awaiting it, so an error passed on would become an unhandled rejection.
    console.warn('[sổ phân công]', error)
  }
}

/** A ledger without history is made anew; one with history is only completed. */
async function seedPhancong() {
  if (!guardEdit()) return
  try {
    // Both answers are needed before the question: clean picks the wording and later whether
    // anything is cleared, while luanchuyen only picks the warning for a ledger that is not clean.
    const [{ luanchuyen }, clean] = await Promise.all([SanluongAssign.countAll(), SanluongAssign.isOnlySeeded()])
    const keep = luanchuyen ? `⚠️ Đã có ${luanchuyen} bản ghi LUÂN CHUYỂN thật.` : '⚠️ Sổ đã có lịch sử đổi người cạo.'
    const text = clean
      ? 'Làm SẠCH & khởi tạo lại sổ phân công từ phần cạo hiện tại?\nMỗi (phần cạo × phiên) = 1 dòng "đang cạo", loại bỏ trùng.\nAn toàn vì chưa có luân chuyển nào.'
      : `${keep}\nKhông xóa để giữ lịch sử — chỉ khởi tạo bổ sung & gộp trùng. Tiếp tục?`
    if (!(await ask({ title: 'Khởi tạo sổ phân công', text, yes: 'Khởi tạo sổ' }))) return
    say(clean ? 'Đang làm sạch…' : 'Đang khởi tạo…')
    // Clearing has to be finished before the seeding starts, or the fresh lines would be cleared
    // with the old ones.
    if (clean) await SanluongAssign.clearAll()
    const written = await SanluongAssign.seedCurrent({ by: me.id })
    // Counted anew because the message gives two different figures: the lines seedCurrent reports
    // and the size of the whole ledger afterwards.
    const after = await SanluongAssign.countAll()
    say(
      `✅ Đã ${clean ? 'làm sạch & ' : ''}khởi tạo ${showNumber(written)} dòng (gộp trùng) · Sổ phân công: ${showNumber(after.phancong)} · Luân chuyển: ${showNumber(after.luanchuyen)}`,
    )
  } catch (error) {
    console.error(error)
    // Replaces the "Đang…" text, which would otherwise go on claiming that work is under way.
    say(`Lỗi: ${reasonOf(error)}`)
    await showAlert(`Lỗi seed: ${reasonOf(error)}`)
  }
}

/**
 * A function and not a fixed template, so that each drawing takes the current note and rights.
 */
export const ledgerNote = () =>
  html`<div class="k-bar align-items-center mt-3">
    <span class="text-secondary" id="pcAssignNote" role="status">${note}</span>
    ${
      me.may('garden.edit')
        ? busyButton('📒 Khởi tạo sổ phân công', seedPhancong, {
            look: 'btn btn-outline-secondary k-push',
            busy: 'Đang khởi tạo…',
          })
        : nothing
    }
  </div>`

publish({ seedPhancong, refreshAssignNote })
