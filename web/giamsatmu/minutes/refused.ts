// What this person entered without a network and the minutes did not take: it stays readable, and is sent again once he may.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { dropEntry, sendAgain } from '#utils/offline/outbox'
import { BB_KHOI } from './core/blocks'
import { inWords } from './core/entered'
import { bbLaToTruong, bbTrangThai } from './core/rights'
import { showStamp } from './core/values'
import { entryHere, form } from './minutes'
import type { MinutesEntry } from './minutes-entry'

/**
 * Turns the entry that entryHere(true) finds into a box with the problem, a line for each block in
 * words, and two ways out. Sending again hands the whole entry to the outbox and says whether the
 * minutes are loaded here; dropping it first asks the person. Without an entry it renders nothing.
 */
export function refusedHere() {
  const entry = entryHere(true)
  if (!entry) return nothing
  const { blocks } = entry.data as MinutesEntry
  // Empty for the leader himself and while no minutes are loaded, which hides the advice below.
  // For others the state picks the advice: in 'nhap' the leader can add them and assign the
  // blocks, in another state he has to reopen the minutes first.
  const leader = form.data && !bbLaToTruong(form.data, me.id) ? form.data.toTruongTen : ''
  const sure = { title: 'Bỏ nội dung này?', text: entry.title, yes: 'Bỏ', no: 'Giữ lại', danger: true }
  return html`<section class="alert alert-danger m-0 no-print" id="bbChuaVao">
    <strong>Nội dung bạn nhập chưa vào biên bản:</strong> ${entry.problem}
    <ul class="my-2">
      ${Object.entries(blocks).map(
        ([block, { fields, luc }]) =>
          html`<li>${BB_KHOI[block]?.[0] ?? block} (${showStamp(luc)}): ${inWords(block, fields) || 'để trống'}</li>`,
      )}
    </ul>
    ${
      leader
        ? html`<p class="mb-2">
            Nhờ tổ trưởng <strong>${leader}</strong>
            ${
              bbTrangThai(form.data) === 'nhap'
                ? 'thêm bạn vào tổ giám sát và giao cho bạn những mục này'
                : 'bấm “↩ Mở lại để sửa”'
            },
            rồi bấm gửi lại.
          </p>`
        : nothing
    }
    <div class="k-bar">
      ${busyButton('↻ Gửi lại', () => sendAgain(entry, { known: !!form.data }), { busy: 'Đang gửi…' })}
      ${button('Bỏ', async () => (await ask(sure)) && (await dropEntry(entry)), { look: 'btn btn-outline-danger' })}
    </div>
  </section>`
}
