// The AI fills in technical requirements and words the reason of the request letter.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { REASON_PROMPT, REQUIREMENTS_PROMPT } from '#hosomuasam/core/ai-instructions'
import { chuanHoaLoiVan, thongTinChoAI } from '#hosomuasam/core/reason-wording'
import { chuanHoaYcKt, deBaiYcKt } from '#hosomuasam/core/requirement-wording'
import { on } from '#hosomuasam/events'
import { henLuu, type FormerWording, page } from '#hosomuasam/page'
import { askAi, jsonOf } from '#utils/server/ai-gateway'
import { whileAiWorks } from './ai-button'

/**
 * Shared by both AI calls below; each spreads it and adds its own `system` and `text`.
 */
const request = { app: 'hosomuasam', json: true, maxOutputTokens: 8192 }
const isEmpty = (text: string | null | undefined) => !text?.trim()

async function aiLocYcKt(button: HTMLElement) {
  // Both are taken before the long wait. The answer is used only if `page.packageId` still equals
  // this `id`, so it cannot land in another package that was opened meanwhile.
  const [pack, id] = [page.package, page.packageId]
  if (!pack || !me.writes) return
  if (!pack.items.some(({ ten }) => ten.trim()))
    return showToast('Chưa có hàng hoá — đọc báo giá hoặc thêm dòng trước', 'error')
  // One flag per line, by position: requirements ['', 'steel'] give [true, false], so only the
  // first line is filled. If no line is empty, a yes to the question turns all flags to true.
  let wanted = pack.items.map(({ yc }) => isEmpty(yc))
  if (!wanted.includes(true)) {
    const text = 'Mọi dòng đã có yêu cầu kỹ thuật. Cho AI lọc lại và VIẾT ĐÈ tất cả?'
    if (!(await ask({ title: 'AI lọc yêu cầu kỹ thuật', text, yes: 'Viết đè tất cả', no: 'Giữ nguyên' }))) return
    wanted = wanted.map(() => true)
  }
  // Name and requirement as they were when asked, in the order by which `found[at]` is read later.
  // A null requirement becomes '' here and in the comparison below, so the two count as equal.
  const sent = pack.items.map(({ ten, yc }) => ({ ten, yc: yc ?? '' }))
  await whileAiWorks(button, async () => {
    try {
      const answer = await askAi({ ...request, system: REQUIREMENTS_PROMPT, text: deBaiYcKt(pack) })
      const found = chuanHoaYcKt(jsonOf(answer), sent.length)
      if (!page.package || page.packageId !== id)
        return showToast('Đã chuyển sang gói khác — bỏ kết quả AI vừa lọc', 'error')
      // A copy of the list, but of the same item objects: splicing leaves the package's own list
      // whole, while setting `item.yc` changes the package.
      const left = [...page.package.items]
      let [written, missing] = [0, 0]
      for (const [at, line] of sent.entries()) {
        // Lines may have moved meanwhile, and what somebody typed into one stays.
        const place = left.findIndex(({ ten, yc }) => ten === line.ten && (yc ?? '') === line.yc)
        // A matched line is taken out even if it is not wanted. So of two lines with the same name
        // and text, the first answer goes to the first and the second to the second.
        const [item] = place < 0 ? [] : left.splice(place, 1)
        // A line that was renamed, edited or removed meanwhile finds no match. It is passed over
        // and not counted as missing, which stands for lines without an answer.
        if (!wanted[at] || !item) continue
        if (found[at]) {
          item.yc = found[at]
          written++
        } else missing++
      }
      henLuu()
      redraw()
      const rest = missing ? ` — ${missing} dòng AI không lọc được, gõ tay` : ''
      showToast(
        `AI đã điền yêu cầu kỹ thuật ${written} dòng${rest}. Đọc lại, sửa thẳng trong ô nếu cần.`,
        missing ? 'warning' : 'info',
      )
    } catch (error) {
      console.error(error)
      showToast(`AI lọc yêu cầu kỹ thuật lỗi: ${reasonOf(error)}`, 'error')
    }
  })
}

/**
 * Steps that can be undone; with an eleventh the oldest one drops out.
 */
const MAX_KEPT = 10

export async function aiSoanLyDo(button: HTMLElement) {
  const [pack, id] = [page.package, page.packageId]
  if (!pack || !me.writes) return
  if (isEmpty(pack.ten_goi)) return showToast('Nhập tên gói thầu trước', 'error')
  // The wish field may not be on the screen; then the wish is ''.
  const yeuCau = (document.getElementById('aiYeuCau') as HTMLInputElement | null)?.value ?? ''
  const wish = { banCu: pack.dn_lydo, yeuCau }
  await whileAiWorks(button, async () => {
    try {
      const answer = await askAi({ ...request, system: REASON_PROMPT, text: thongTinChoAI(pack, pack.pb, wish) })
      // Checked before `jsonOf`, because an answer cut at the token limit is hardly whole JSON,
      // and the user should read to try again rather than a parsing error.
      if (answer.finishReason === 'MAX_TOKENS') throw new Error('AI trả lời bị cắt giữa chừng — bấm soạn lại')
      const worded = chuanHoaLoiVan(jsonOf(answer), pack, wish)
      // Without a reason nothing in the package is touched, and the warnings become the text of
      // the error.
      if (!worded.ly_do) throw new Error(worded.canhBao.join(' '))
      if (!page.package || page.packageId !== id)
        return showToast('Đã chuyển sang gói khác — bỏ lời văn AI vừa soạn cho gói trước', 'error')
      takeWording(worded)
      // Warnings do not hold the wording back: it is already in the package when they are shown.
      for (const warning of worded.canhBao) showToast(warning, 'error')
      if (!worded.canhBao.length) showToast('AI đã soạn — đọc lại, sửa thẳng trong ô nếu cần', 'info')
    } catch (error) {
      console.error(error)
      showToast(`AI chưa soạn được: ${reasonOf(error)}`, 'error')
    }
  })
}

function takeWording({ ly_do, muc_dich, tom_tat }: Record<'ly_do' | 'muc_dich' | 'tom_tat', string>) {
  const pack = page.package!
  // Remembers just what this call overwrites. The reason is replaced each time, purpose and
  // summary only where they were empty.
  const before: FormerWording = { dn_lydo: pack.dn_lydo }
  pack.dn_lydo = ly_do
  if (muc_dich && isEmpty(pack.muc_dich)) {
    // The AI's own text is kept beside the former one, so that undoing can tell whether it still
    // stands unchanged.
    Object.assign(before, { muc_dich: pack.muc_dich ?? '', muc_dich_ai: muc_dich })
    pack.muc_dich = muc_dich
  }
  if (tom_tat && isEmpty(pack.khlcnt.tom_tat)) {
    Object.assign(before, { tom_tat: pack.khlcnt.tom_tat ?? '', tom_tat_ai: tom_tat })
    pack.khlcnt.tom_tat = tom_tat
  }
  page.formerReasons = [...page.formerReasons, before].slice(-MAX_KEPT)
  page.isReasonFromAi = true
  const wish = document.getElementById('aiYeuCau') as HTMLInputElement | null
  if (wish) wish.value = '' // it is done
  henLuu()
  redraw()
}

/** Purpose and summary go back too, unless somebody has changed what the AI wrote there. */
export function undoReason() {
  const pack = page.package
  const before = page.formerReasons.at(-1)
  if (!pack || !before || !me.writes) return
  // The newest step is taken off first, so repeated presses walk back through the wordings one by
  // one.
  page.formerReasons = page.formerReasons.slice(0, -1)
  pack.dn_lydo = before.dn_lydo
  // If the AI wrote "A" and somebody made it "B", the two differ and "B" stays. Where the AI
  // filled nothing, `muc_dich_ai` is missing and the field is left alone.
  if (before.muc_dich_ai && pack.muc_dich === before.muc_dich_ai) pack.muc_dich = before.muc_dich
  if (before.tom_tat_ai && pack.khlcnt.tom_tat === before.tom_tat_ai) pack.khlcnt.tom_tat = before.tom_tat
  page.isReasonFromAi = false
  henLuu()
  redraw()
}

on('click', '#btnLocYcKt', aiLocYcKt)
on('click', '#btnAiLyDo', aiSoanLyDo)
on('click', '#btnLyDoHoanTac', undoReason)
// Typing makes the reason the user's own. Setting the value from code fires no input event, so
// `takeWording` does not clear the mark it has just set.
on('input', '[data-k="dn_lydo"]', () => {
  page.isReasonFromAi = false
})
