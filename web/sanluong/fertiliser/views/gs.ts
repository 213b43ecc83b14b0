// "Giám sát": the minutes of the supervision party, to read.
import { html } from 'lit-html'
import { programme } from '#sanluong/fertiliser/programme'
import { SanluongBpGS } from '#sanluong/minutes/fertiliser-minutes'
import { DOIS, TOS } from '#sanluong/page'
import { db } from '#utils/db'
import { storage } from '#utils/server/files'
import { me } from '#utils/me'

/**
 * The screen takes nothing from the team choice or the search box: `open` passes on only the year.
 */
export const shared = { doi: false, to: false, search: false }

export const view = () =>
  html`<p class="text-secondary m-0">
      Biên bản do tổ giám sát lập ở app Giám sát khai thác mủ → tab 🧪 Giám sát bón phân; app tự đối chiếu với nhật ký
      đội tự khai.
    </p>
    <div id="bpBody"></div>`

/**
 * Run this once the markup of `view` is in the page, since `bpBody` is named as the element to
 * fill. DOIS and TOS go in as functions, so they are read when asked for and not when the screen
 * opens.
 */
export function open() {
  const host = { db, storage, getDois: () => DOIS, getTos: () => TOS, isAdmin: () => me.sees('garden.manage') }
  return SanluongBpGS.open({ ...host, el: 'bpBody', chiXem: true, nam: programme.nam })
}
