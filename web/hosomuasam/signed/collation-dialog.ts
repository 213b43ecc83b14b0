// The dialog that sets a signed copy against its package: what differs, what to take over, what was taken over.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type Difference, doiChieuDaKy } from '#hosomuasam/core/collation'
import { apCauChu, apMucDaKy, ghiApDung, undoApplied, oAoCuaGoi } from '#hosomuasam/core/corrections'
import { dayFirst } from '#hosomuasam/core/dates'
import { type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { dauVanBan } from '#hosomuasam/core/fingerprint'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { ALREADY_PAID, isSettled } from '#hosomuasam/core/settled'
import {
  signedCopyOf,
  wholeReading,
  isProposed,
  khopLoaiVb,
  isOfOtherPackage,
  trangThaiBanKy,
} from '#hosomuasam/core/signed-status'
import { oChuCuaGoi, xepSuaDoi } from '#hosomuasam/core/wording'
import { henLuu, page } from '#hosomuasam/page'
import type { ProcurementPackage, SignedCopy, SignedReading, WordingPair } from '#records/procurement'
import { me } from '#utils/me'
import { signedStatusChip } from './cell'
import { confirmApproval } from './eoffice'
import { printedWords, isBeingRead, phanTichDaKy } from './read'

/**
 * A snapshot of one signed copy against the package. It is made anew for each draw and not stored,
 * so edits, a new reading or an undo show up at the next redraw.
 */
interface Collation {
  pack: ProcurementPackage
  paper: PackageDocument
  copy: SignedCopy
  reading: SignedReading
  differences: Difference[]
}

/**
 * Null when no package is open, when the template is not among its documents or when it has no
 * signed copy. An unread copy still gives a result, with a reading made from an empty object, so
 * the dialog can open and offer to read it.
 */
function collate(template: string): Collation | null {
  const pack = page.package
  const paper = pack && vanBanCuaGoi(pack).find((one) => one.template === template)
  const copy = paper && signedCopyOf(pack, template)
  if (!copy) return null
  const reading = wholeReading(copy.ai ?? {})
  // Without a reading, or when the copy turns out to be another kind of document, there is nothing
  // meaningful to compare and the list stays empty.
  const differences = copy.ai && khopLoaiVb(paper, reading) ? doiChieuDaKy(pack, paper, reading) : []
  return { pack: pack, paper: paper, copy, reading, differences }
}

/**
 * “khac” can be taken over into the package; “luuy” is merely listed for a look.
 */
const applicable = ({ differences }: Collation) => differences.filter(({ muc }) => muc === 'khac')
/** Of a paid package: what it says stays, also where the signed copy says otherwise. */
const stays = (pack: ProcurementPackage, { path = '' }: { path?: string }) => isSettled(pack, path)
/**
 * A settled field counts as unticked whatever is stored in ticks. This is what keeps it out of the
 * list handed to apDungDaKy.
 */
const isTicked = ({ pack, paper }: Collation, ticks: Ticks, one: Difference) =>
  !stays(pack, one) && ticks.has(keyOf(one), isProposed(pack, paper, one))
/**
 * Differences are new objects on each draw, so a tick is remembered by content. If a new reading
 * finds another value, the key changes too, and an old tick does not carry over to a value the
 * person has not seen.
 */
const keyOf = ({ path, gt, nhan }: Difference) => JSON.stringify([path, gt, nhan])
/**
 * Leaves out the reason, so a pair is the same one whether or not it has a ly. apCauChuTay uses
 * this key to strike off what was done.
 */
const keyOfPair = ({ cu, moi }: WordingPair) => JSON.stringify([cu, moi])

/** Unticked by the person, or ticked where nothing is proposed. */
class Ticks {
  /**
   * Holds just the boxes the person has touched. The others follow what is usual at the moment,
   * which may change with a new reading.
   */
  private readonly turned = new Map<string, boolean>()
  has = (key: string, usual: boolean) => this.turned.get(key) ?? usual
  box(key: string, usual: boolean, label: string) {
    return html`<input
      type="checkbox"
      class="form-check-input"
      aria-label=${label}
      .checked=${this.has(key, usual)}
      @change=${({ target }: Event) => this.turned.set(key, (target as HTMLInputElement).checked)}
    />`
  }
}
/**
 * A pair without a reason for doubt is ticked beforehand; one with ly waits for the person to tick
 * it.
 */
const isClear = ({ ly }: WordingPair) => !ly

/**
 * Opens nothing when there is no copy. This first result serves for the check and the title; body
 * and buttons collate again at each draw, and say so or show nothing if the copy is gone
 * meanwhile.
 */
export function openCollation(template: string) {
  const start = collate(template)
  if (!start) return
  // Created outside the draw functions, so ticks survive a redraw and are shared by the boxes and
  // the buttons.
  const ticks = new Ticks()
  openDialog({
    title: `Đối chiếu bản ký — ${start.paper.name}`,
    size: 'xl',
    guard: false,
    body: (dialog) => {
      const now = collate(template)
      return now ? veDoiChieu(now, ticks, dialog) : html`<p>Văn bản này không còn bản ký.</p>`
    },
    buttons: () => {
      const now = collate(template)
      if (!now || !me.writes) return nothing
      const path = now.copy.tep[0]?.path
      const pairs = now.reading.sua_doi_xem ?? []
      // Ticks are looked up when a button is pressed, not when it is drawn. The button for
      // differences is left out if all of them are settled, since none could be applied.
      return html`<button
          type="button"
          class="btn btn-outline-secondary"
          ?disabled=${isBeingRead(path)}
          aria-busy=${isBeingRead(path)}
          @click=${() => phanTichDaKy(template)}
        >
          ${isBeingRead(path) ? '⏳ AI đang đọc…' : '🔄 Cho AI đọc lại'}
        </button>
        ${
          pairs.length
            ? busyButton(
                'Sửa câu chữ đã tích',
                () =>
                  apCauChuTay(
                    template,
                    pairs.filter((pair) => ticks.has(keyOfPair(pair), isClear(pair))),
                  ),
                { look: 'btn btn-outline-secondary', busy: 'Đang sửa…' },
              )
            : nothing
        }
        ${
          applicable(now).some((one) => !stays(now.pack, one))
            ? html`<button
                type="button"
                class="btn btn-primary"
                @click=${() =>
                  apDungDaKy(
                    template,
                    applicable(now).filter((one) => isTicked(now, ticks, one)),
                  )}
              >
                Áp dụng mục đã tích
              </button>`
            : nothing
        }`
    },
  })
}

// ---- what it shows

function veDoiChieu(now: Collation, ticks: Ticks, dialog: Dialog) {
  const { pack, paper, copy, reading, differences } = now
  const { ma, ghi_chu } = trangThaiBanKy(pack, paper)
  const notes = differences.filter(({ muc }) => muc === 'luuy')
  // The way to confirm an approval is offered for a “dn” document that lacks a signature. The
  // dialog closes first, then confirmApproval takes over. Below, the facts wait for a reading, and
  // each other part shows only if it has something to list.
  return html`<p class="d-flex flex-wrap align-items-center gap-2">
      ${signedStatusChip(pack, paper, copy.tep[0]?.path)} ${ghi_chu}
      ${
        paper.dayCode === 'dn' && ma === 'thieu_ky' && me.writes
          ? html`<button
              type="button"
              class="btn btn-outline-secondary btn-sm"
              @click=${() => {
                dialog.close()
                confirmApproval(paper.template)
              }}
            >
              Lãnh đạo đã duyệt trên eOffice…
            </button>`
          : nothing
      }
    </p>
    ${
      isOfOtherPackage(now.pack, reading)
        ? html`<p class="alert alert-warning">
            Không mặt hàng nào trên bản ký giống gói này: có thể là bản ký của gói khác. Đúng là của gói này thì tích
            từng mục rồi áp dụng.
          </p>`
        : nothing
    }
    ${copy.ai ? facts(reading) : html`<p>Bản ký chưa được AI đọc — bấm “🔄 Cho AI đọc lại”.</p>`}
    ${applicable(now).length ? veKhac(now, ticks) : nothing}
    ${
      notes.length
        ? html`<h3 class="h6 mt-3">Cần xem</h3>
            <ul class="mb-0">
              ${notes.map(
                ({ nhan: what, app, ky }) => html`<li>${what}${ky ? `: ${ky}` : ''}${app ? ` (app: ${app})` : ''}</li>`,
              )}
            </ul>`
        : nothing
    }
    ${reading.sua_doi_xem?.length ? veCauChu(reading.sua_doi_xem, ticks) : nothing} ${veDaSua(paper.template, copy)}`
}

function facts({ loai, so, ngay, nguoi_ky, tong_tien, ghi_chu, o_ky_trong }: SignedReading) {
  // Rows with an empty value are left out below, so a total of 0 shows no line rather than “0 đ”.
  // Parts of a row are dropped in the same way: with a number alone, the first one reads “số 12”.
  const rows: [string, unknown][] = [
    ['Văn bản', [loai, so && `số ${so}`, ngay && `ngày ${dayFirst(ngay)}`].filter(Boolean).join(', ')],
    ['Người ký', nguoi_ky.map(({ chuc_danh, ten }) => [chuc_danh, ten].filter(Boolean).join(' ')).join('; ')],
    ['Chỗ ký để trống', o_ky_trong.join('; ')],
    ['Tổng tiền', tong_tien ? `${dinhDangSo(tong_tien)} đ` : ''],
    ['AI ghi chú', ghi_chu],
  ]
  return html`<dl class="k-facts">
    ${rows.map(([label, value]) =>
      value
        ? html`<dt>${label}</dt>
            <dd>${value}</dd>`
        : nothing,
    )}
  </dl>`
}

/**
 * Settled fields stay in the table with a lock in place of a box, so the person still sees that
 * the signed copy differs. Heading and cells both leave out the first column for someone who can't
 * write.
 */
const veKhac = (now: Collation, ticks: Ticks) =>
  html`<h3 class="h6 mt-3">Khác với dữ liệu gói — tích mục muốn sửa theo bản ký</h3>
    <table class="table k-table k-stack mb-0">
      <thead>
        <tr>
          ${me.writes ? html`<th></th>` : nothing}
          <th>Mục</th>
          <th>App đang ghi</th>
          <th>Bản ký ghi</th>
        </tr>
      </thead>
      <tbody>
        ${applicable(now).map(
          (one) =>
            html`<tr>
              ${
                me.writes
                  ? html`<td>
                      ${stays(now.pack, one) ? '🔒' : ticks.box(keyOf(one), isProposed(now.pack, now.paper, one), one.nhan)}
                    </td>`
                  : nothing
              }
              <td class="k-wrap"><span class="text-secondary">${one.nhom} · </span>${one.nhan}</td>
              <td class="k-wrap" data-label="App">${one.app}</td>
              <td class="k-wrap" data-label="Bản ký"><b>${one.ky}</b></td>
            </tr>`,
        )}
      </tbody>
    </table>
    ${applicable(now).some((one) => stays(now.pack, one)) ? html`<p class="mt-2 mb-0">🔒 Giữ nguyên: ${ALREADY_PAID}.</p>` : nothing}`

/**
 * An empty moi means that the signed copy drops these words, shown as “(bỏ)”. The reason for doubt
 * stands below the new text, next to a box that starts unticked.
 */
const veCauChu = (pairs: WordingPair[], ticks: Ticks) =>
  html`<h3 class="h6 mt-3">Câu chữ khác văn bản app xuất — tích chỗ muốn in theo bản ký từ nay</h3>
    <table class="table k-table k-stack mb-0">
      <thead>
        <tr>
          ${me.writes ? html`<th></th>` : nothing}
          <th>App in</th>
          <th>Bản ký</th>
        </tr>
      </thead>
      <tbody>
        ${pairs.map(
          (pair) =>
            html`<tr>
              ${me.writes ? html`<td>${ticks.box(keyOfPair(pair), isClear(pair), pair.cu)}</td>` : nothing}
              <td class="k-wrap" data-label="App">${pair.cu}</td>
              <td class="k-wrap" data-label="Bản ký">
                <b>${pair.moi || '(bỏ)'}</b>
                ${pair.ly ? html`<span class="d-block text-secondary">${pair.ly}</span>` : nothing}
              </td>
            </tr>`,
        )}
      </tbody>
    </table>`

/**
 * The list stays after an undo, greyed and without the button, as a record of what had been taken
 * over.
 */
function veDaSua(template: string, { ap_dung }: SignedCopy) {
  if (!ap_dung?.ds.length) return nothing
  return html`<h3 class="h6 mt-3 d-flex flex-wrap align-items-center gap-2">
      Đã sửa theo bản ký
      ${
        ap_dung.hoan_tac
          ? html`<span class="k-st">đã hoàn tác</span>`
          : me.writes
            ? button('↩ Hoàn tác', () => hoanTac(template), { look: 'btn btn-outline-secondary btn-sm' })
            : nothing
      }
    </h3>
    <ul class=${ap_dung.hoan_tac ? 'mb-0 text-secondary' : 'mb-0'}>
      ${ap_dung.ds.map(({ nhan, app, ky }) => html`<li>${nhan}: ${app} → ${ky}</li>`)}
    </ul>`
}

// ---- what it does

const hasDifferences = (pack: ProcurementPackage, paper: PackageDocument, { ai }: SignedCopy) =>
  doiChieuDaKy(pack, paper, wholeReading(ai!)).some(({ muc }) => muc === 'khac')

/** Other documents whose copies were read. */
const othersRead = (pack: ProcurementPackage, template: string) =>
  vanBanCuaGoi(pack).flatMap((paper) => {
    // Copies without a reading are skipped, and hasDifferences relies on it: it takes ai for
    // granted.
    const copy = paper.template === template ? null : signedCopyOf(pack, paper.template)
    return copy?.ai ? [{ vb: paper, copy }] : []
  })

/**
 * Writes the ticked differences into the package and then reports two side effects: documents to
 * download again, and other signed copies that no longer agree. Settled fields are not checked
 * again, so the caller must have filtered them out, as isTicked does.
 */
export function apDungDaKy(template: string, ticked: Difference[]) {
  const pack = page.package
  const copy = pack && signedCopyOf(pack, template)
  if (!copy || !me.writes) return
  if (!ticked.length) return showToast('Chưa tích mục nào', 'error')
  // Has to be worked out before the package changes. Comparing with the state afterwards finds the
  // copies that this very step put at odds; those that differed before are not reported again.
  const agreed = othersRead(pack, template).filter((one) => !hasDifferences(pack, one.vb, one.copy))
  const done = apMucDaKy(pack, ticked)
  // The record of what was done is kept with the copy; the dialog lists it and hoanTac needs it.
  ghiApDung(copy, done)
  henLuu()
  const set = vanBanCuaGoi(pack)
  // Documents downloaded earlier whose fingerprint is no longer the stored one. Those with a
  // signed copy are left out: they are not printed again but compared below. The set is taken
  // after the change, so the fingerprints match the new data.
  const stale = set.filter(
    (paper) =>
      paper.template !== template &&
      !signedCopyOf(pack, paper.template) &&
      pack.da_tai?.[paper.template] &&
      pack.da_tai[paper.template]!.h !== dauVanBan(pack, paper, set),
  )
  redraw()
  showToast(
    `Đã sửa ${ticked.length} mục theo bản ký.` +
      (stale.length
        ? ` Văn bản cần tải lại: ${stale.map(({ number }) => number).join(', ')}.`
        : ' Văn bản tiếp theo tải ra sẽ theo bản ký.'),
    'info',
  )
  // If two signed copies agreed on a price and one correction changes it, the other copy now
  // contradicts the package and is named as an error.
  const against = agreed
    .filter((one) => hasDifferences(pack, one.vb, one.copy))
    .map(({ vb }) => `${vb.number} ${vb.name}`)
  if (against.length)
    showToast(
      `⚠ Bản ký ${against.join('; ')} nay KHÁC dữ liệu gói — hai bản đã ký ghi khác nhau, xem 🔍 từng bản.`,
      'error',
    )
}

/**
 * Takes over ticked wording. Like apDungDaKy it leaves a record with the copy, but it first needs
 * the text that the app prints, which it has to wait for.
 */
export async function apCauChuTay(template: string, ticked: WordingPair[]) {
  const id = page.packageId
  if (!page.package || !me.writes) return
  if (!ticked.length) return showToast('Chưa tích mục nào', 'error')
  const words = await printedWords(template)
  // The person may have opened another package during the wait, or this one may have been
  // reloaded. So package and copy are fetched again, and nothing is written if the id differs or
  // the reading is gone.
  const pack = page.packageId === id ? page.package : null
  const copy = pack && signedCopyOf(pack, template)
  if (!pack || !copy?.ai) return
  const text = words(pack)
  // Sorts the pairs by where the old words can be changed: “o” or “khuon”. Anything that is
  // neither after this step is dropped.
  const all = xepSuaDoi(ticked, { chuTruoc: text, chuSau: text, oChu: oChuCuaGoi(pack, oAoCuaGoi(pack)) })
    .map((change) => (change.cach === 'xem' ? { ...change, cach: 'khuon' as const } : change)) // the person has looked
    .filter(({ cach }) => cach === 'o' || cach === 'khuon')
  // A change that touches even one settled cell is dropped whole. One without cells has nothing
  // settled and stays.
  const changes = all.filter(({ o = [] }) => !o.some((cell) => stays(pack, cell)))
  // With three changes of which one is settled, the warning shows and two go on. If all were
  // settled, the warning shows and the next check ends it. The error is for the case where no old
  // wording was found at all.
  if (changes.length < all.length) showToast(`Giữ nguyên: ${ALREADY_PAID}`, 'warning')
  else if (!changes.length) return showToast('Đoạn cũ không còn trong văn bản app xuất — sửa tay ở các thẻ', 'error')
  if (!changes.length) return
  ghiApDung(copy, apCauChu(pack, changes, template))
  const done = new Set(changes.map(keyOfPair))
  // Pairs that were applied leave the list, so they are not offered again. Those left out above
  // stay for another try.
  copy.ai.sua_doi_xem = (copy.ai.sua_doi_xem ?? []).filter((pair) => !done.has(keyOfPair(pair)))
  henLuu()
  redraw()
  showToast(`Đã sửa ${changes.length} chỗ câu chữ theo bản ký — văn bản xuất sau in theo bản ký`, 'info')
}

function hoanTac(template: string) {
  const pack = page.package
  const copy = pack && signedCopyOf(pack, template)
  if (!pack || !copy?.ap_dung || copy.ap_dung.hoan_tac || !me.writes) return
  // One settled entry holds back the whole undo, checked before anything is changed, so the
  // package does not end up half restored.
  if (copy.ap_dung.ds.some((one) => stays(pack, one))) return showToast(`Chưa hoàn tác được: ${ALREADY_PAID}`, 'error')
  // Entries edited again after the takeover keep their newer value. They come back as kept and are
  // named, so the person knows the undo was not complete.
  const kept = undoApplied(pack, copy)
  henLuu()
  redraw()
  if (kept.length)
    showToast(`Đã hoàn tác; giữ nguyên mục đã sửa lại sau đó: ${kept.map(({ nhan }) => nhan).join('; ')}`, 'warning')
  else showToast('Đã trả lại dữ liệu trước khi sửa theo bản ký', 'info')
}
