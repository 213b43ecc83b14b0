// The wallet editor: its holder, the cards whose fills it pays, limit, lock and note.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField, readTyped } from '#components/fields/number-field'
import { redraw, typed } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { CARD_CODE, cardAsKnown, hanMucVi, NO_CARD, WALLET_HOLDS, type WalletCall } from '#records/fuel'
import { mineStays } from '#utils/together/both-told'
import { showDayTime } from '#utils/dates'
import { notify } from '#utils/notify'
import { sum } from '#utils/numbers'
import { fmtL } from '#nhienlieu/core/format'
import { toldHolders } from '#nhienlieu/core/wallets'
import { showToast, forgetMessages } from '#components/toast'
import { goiCF, page } from '#nhienlieu/page'
import { type Colleague, dsNhanSu, loadPeople } from '#nhienlieu/people'
import { personFinder } from '#nhienlieu/person-finder'
import { lamMoiVi, MOST_PENDING, walletTrouble } from './load'

const AMOUNT = { amount: true, ...bounds(WALLET_HOLDS, 'hanMucUng') }
/**
 * Joins what is there and skips what is empty, so no separator stands alone.
 */
const dots = (...texts: (string | undefined)[]) => texts.filter(Boolean).join(' · ')
const stationCard = (code: string) => page.tomTat.dsThe?.find(({ rfid }) => rfid === code)
/** To the station, or by fills that wait for a holder. */
const knownCards = () => [...(page.tomTat.dsThe ?? []).map(({ rfid }) => rfid), ...page.choGan.map(({ the }) => the)]
/** Whose wallet holds the card, apart from this one. */
function otherHolder(code: string, uid: string | undefined) {
  // For a new wallet without a holder uid is undefined, and the cards of all wallets count as
  // held.
  const holder = page.dsVi.find(({ id, the = [] }) => id !== uid && the.includes(code))
  return holder && toldHolders(page.dsVi).find(({ id }) => id === holder.id) // the names of all, only where one is shown
}

function nhanThe(code: string, uid: string | undefined) {
  const card = stationCard(code)
  const holder = otherHolder(code, uid)
  // Said only when the station's list of cards is there; with an empty or unread list every card
  // would look unknown. A card with waiting fills counts as known although the station does not
  // list it.
  const unknown = !!page.tomTat.dsThe?.length && !knownCards().includes(code) && '⚠ trạm chưa có thẻ này: xem lại mã'
  return [dots(card?.bienSo, card?.taiXe), unknown, holder && `⚠ đang gắn cho ${holder.hoTen}`]
    .filter(Boolean)
    .join(' — ')
}

/** Cards that nobody holds: those with waiting fills, and the station's. */
function goiYThe() {
  const labels = new Map<string, string>()
  for (const { the } of page.choGan) if (the && the !== NO_CARD) labels.set(the, 'Có lượt chờ gán')
  // The station's own description replaces the remark about waiting fills, unless it is empty:
  // then the remark stays. A card with a plate shows its plate, one with nothing but waiting fills
  // shows "Có lượt chờ gán".
  for (const { rfid, bienSo, taiXe, nhom } of page.tomTat.dsThe ?? [])
    labels.set(rfid, dots(bienSo, taiXe, nhom) || labels.get(rfid) || '')
  const held = new Set(page.dsVi.flatMap(({ the = [] }) => the))
  return [...labels].filter(([code]) => !held.has(code))
}

/** For the wallet of this holder, or a new one; `cards` are added at once. */
export function moSuaVi(id?: string, cards: readonly string[] = []) {
  if (!me.may('fuel.manage')) return
  void loadPeople()
  // The wallet as it was when the dialog opened. Without one, the dialog opens a new wallet and
  // asks for the holder.
  const wallet = page.dsVi.find((one) => one.id === id)
  let holder: Colleague | undefined = wallet && {
    id: wallet.id,
    hoTen: wallet.hoTen ?? '',
    maNV: wallet.maNV ?? '',
    phong: wallet.phongTen ?? '',
  }
  // The state from which the person starts. It goes along with the save as truoc, and it also
  // tells which cards were added or removed. A limit of null means that the default applies,
  // whereas 0 is a limit of its own.
  const before: Required<WalletCall>['truoc'] = {
    the: wallet?.the ?? [],
    hanMucUng: wallet && typeof wallet.hanMucUng === 'number' ? wallet.hanMucUng : null,
    khoa: wallet?.khoa === true,
    ghiChu: wallet?.ghiChu ?? '',
  }
  // The cards as edited. Those handed in by the caller are not part of before, so they count as
  // added from the start; duplicates fall away.
  let the = [...new Set([...before.the, ...cards])]

  function choosePerson(dialog: Dialog, person: Colleague, input: HTMLInputElement) {
    // One wallet per person: for somebody who has one already, this dialog gives way to the editor
    // of that wallet, and the cards collected so far are taken along.
    if (page.dsVi.some((one) => one.id === person.id)) {
      dialog.close()
      return moSuaVi(person.id, the)
    }
    holder = person
    input.value = ''
  }

  // A refused card stays in the field, an added one is wiped from it. luuVi reads the field
  // afterwards to learn which of the two happened.
  function addCard(dialog: Dialog) {
    const entered = typed('suaThe')
    if (!entered) return
    if (!CARD_CODE.test(entered) || entered === NO_CARD) return showToast('Mã thẻ chỉ gồm chữ, số, gạch.', 'error')
    // The typed code is matched with those of the station, of the waiting fills and of the
    // wallets. From here on the result counts, not the typed text.
    const code = cardAsKnown(entered, [...knownCards(), ...page.dsVi.flatMap((one) => one.the ?? [])])
    // A card belongs to one wallet, so it must be removed there first; adding it here does not
    // move it.
    const other = otherHolder(code, holder?.id)
    if (other) return showToast(`Thẻ ${code} đang gắn cho ${other.hoTen} — gỡ ở ví đó trước.`, 'error')
    the = [...new Set([...the, code])]
    ;(document.getElementById('suaThe') as HTMLInputElement).value = ''
    // The list of cards is no input field, so the dialog has to be told that something was
    // changed.
    dialog.changed = true
    redraw()
  }

  async function luuVi(dialog: Dialog) {
    if (!holder) {
      showToast('Chưa chọn người dùng.', 'error')
      return false
    }
    // Text left in the card field stops the save in any case: a good card is added and shown for
    // another look, a bad one has had its message. The next press saves.
    if (typed('suaThe')) {
      addCard(dialog)
      // What the card has drawn is charged by the save: people see it before.
      if (!typed('suaThe')) notify('Đã thêm thẻ vừa nhập vào ví: xem lại rồi lưu.', 'warning')
      return false
    }
    // Lock, limit and note are read from their fields at this moment; there is no copy of them in
    // variables as there is for the cards.
    const khoa = (document.getElementById('suaKhoa') as HTMLInputElement).checked
    const hanMucUng = readTyped(typed('suaHanMuc'), AMOUNT)
    try {
      // The full list of cards is sent, not the changes, together with the state at the start.
      const call = { uid: holder.id, the, hanMucUng, khoa, ghiChu: typed('suaGhiChu'), truoc: before }
      const { daTruChoGan, khac } = await goiCF('nhienLieuViLuu', call)
      const charged = daTruChoGan > 0 ? ` Đã trừ ${daTruChoGan} lượt đổ chờ gán của thẻ mới.` : ''
      forgetMessages() // complaints about cards that were typed before
      showToast(`Đã lưu ví.${charged}`, 'success')
      if (khac.length) notify(mineStays(khac), 'warning')
    } catch (error) {
      showToast(`Không lưu được: ${reasonOf(error)}`, 'error')
      return false
    }
    // Read after the try, as the wallet is saved by then: a failure here is not one of saving.
    await lamMoiVi()
  }

  /** The save charges at once what newly attached cards have drawn. */
  function seTru() {
    // Compared with the start, so a card that was removed and added again is not new. If the added
    // cards have waiting fills of 20 and 15 litres, the notice speaks of 35 litres in 2 fills.
    const added = the.filter((code) => !before.the.includes(code))
    if (!added.length) return nothing
    const fills = page.choGan.filter((fill) => added.includes(fill.the))
    // No fills found may also mean that they could not be read, so that trouble gets its place
    // here.
    if (!fills.length) return walletTrouble('choGan')
    // At MOST_PENDING entries the list may have been cut off, so the sum is given as a minimum.
    const least = page.choGan.length < MOST_PENDING ? '' : 'ít nhất '
    return html`<div class="alert alert-warning p-2 mt-2 mb-0" id="suaSeTru" role="status">
        Khi lưu, ví bị trừ ngay ${least}<b>${fmtL(sum(fills.map(({ lit }) => lit)))} L</b> của ${fills.length} lượt đổ
        chờ gán.
      </div>
      ${walletTrouble('choGan')}`
  }

  /** A card that goes on to somebody else takes nothing along: whoever corrects a wrong holder has to move the litres. */
  function oLai() {
    // Measured against the start as well: a card that was added and removed within this dialog has
    // charged nothing here and gets no notice.
    const removed = before.the.filter((code) => !the.includes(code))
    if (!removed.length) return nothing
    return html`<div class="alert alert-light border p-2 mt-2 mb-0" role="status">
      Lượt đã trừ của thẻ ${removed.join(', ')} vẫn ở ví này. Nếu thẻ từng gắn nhầm người: chỉnh tăng ví này, chỉnh giảm
      ví của người đã đổ.
    </div>`
  }

  // The rows are keyed by card code, so that taking one out leaves the elements of the others as
  // they are.
  const cardField = (dialog: Dialog) =>
    html`<label class="form-label" for="suaThe">Thẻ đổ nhiên liệu</label>
      <div class="d-grid gap-1 mb-2" id="suaDsThe">
        ${repeat(
          the,
          (code) => code,
          (code) =>
            html`<div class="d-flex align-items-center gap-2 border rounded ps-2">
              <b>${code}</b><span class="text-secondary flex-fill">${nhanThe(code, holder?.id)}</span>
              <button
                type="button"
                class="btn btn-link"
                aria-label="Gỡ thẻ ${code}"
                @click=${() => {
                  the = the.filter((one) => one !== code)
                  dialog.changed = true
                  redraw()
                }}
              >
                ✕
              </button>
            </div>`,
        )}
      </div>
      <div class="input-group">
        <input
          class="form-control"
          id="suaThe"
          list="goiYThe"
          autocomplete="off"
          placeholder="Mã thẻ"
          @keydown=${(event: KeyboardEvent) => {
            if (event.key !== 'Enter' || event.isComposing) return
            event.preventDefault()
            addCard(dialog)
          }}
        />
        <button type="button" class="btn btn-outline-secondary" @click=${() => addCard(dialog)}>+ Thêm thẻ</button>
      </div>
      <datalist id="goiYThe">
        ${goiYThe().map(([code, label]) => html`<option value=${code}>${label}</option>`)}
      </datalist>
      ${seTru()} ${oLai()}`

  const history = () => {
    // The last eight, in reverse: of ten entries the tenth comes first and the third last. slice
    // makes a copy, so reverse does not turn round the wallet's own list.
    const last = (wallet?.lichSu ?? []).slice(-8).reverse()
    if (!last.length) return nothing
    return html`<div>
      <div class="form-label">Lịch sử</div>
      ${last.map(
        ({ luc, boi, noiDung }) => html`<div class="text-secondary">${showDayTime(luc)} · ${boi}: ${noiDung}</div>`,
      )}
    </div>`
  }

  openDialog({
    title: wallet ? 'Sửa ví nhiên liệu' : 'Mở ví nhiên liệu',
    id: 'hopSuaVi',
    leaveOutside: true,
    // Drawn anew after each change. Limit, lock and note get their values from before, which stays
    // the same while the dialog is open; lock and note are set as defaults, so what has been
    // entered since is kept. The finder is there for a new wallet alone: the holder of an existing
    // one cannot be changed.
    body: (dialog) =>
      html`<div class="d-grid gap-3">
        <div>
          ${
            wallet
              ? nothing
              : html`<label class="form-label k-req" for="suaNguoi">Người dùng</label> ${personFinder({
                    id: 'suaNguoi',
                    nguon: () => dsNhanSu,
                    chon: (person, input) => choosePerson(dialog, person, input),
                    ghiChu: (person) =>
                      page.dsVi.some((one) => one.id === person.id)
                        ? html`<span class="opacity-75">đã có ví</span>`
                        : nothing,
                  })}`
          }
          ${
            holder
              ? html`<div class="border rounded bg-light px-2 py-1 mt-1" id="suaChuVi">
                  ${dots(holder.hoTen, holder.maNV, holder.phong)}
                </div>`
              : nothing
          }
        </div>
        <div>${cardField(dialog)}</div>
        <div>
          <label class="form-label" for="suaHanMuc">Hạn mức ứng trước</label>
          ${numberField({
            id: 'suaHanMuc',
            value: before.hanMucUng,
            unit: 'L',
            placeholder: `Để trống = theo mặc định (${fmtL(hanMucVi(null, page.cfgVi))} L)`,
            ...AMOUNT,
          })}
        </div>
        <div class="form-check">
          <input class="form-check-input" type="checkbox" id="suaKhoa" .defaultChecked=${before.khoa} />
          <label class="form-check-label" for="suaKhoa">Khoá ví</label>
        </div>
        <div>
          <label class="form-label" for="suaGhiChu">Ghi chú</label>
          <textarea class="form-control" id="suaGhiChu" rows="2" .defaultValue=${before.ghiChu}></textarea>
        </div>
        ${history()}
      </div>`,
    save: { label: 'Lưu ví', id: 'btLuuVi', run: luuVi },
  })
}
