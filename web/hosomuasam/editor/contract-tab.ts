// "Nhà thầu & hợp đồng": who gets the contract, its terms, instalments and extension.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { INSTALMENT_STEPS, TWO_INSTALMENTS, ONE_PAYMENT, CONTRACTOR_LABELS } from '#hosomuasam/constants'
import '#hosomuasam/contractors/book'
import '#hosomuasam/contractors/choice'
import { detailsToCheck } from '#hosomuasam/core/contractors'
import { countInstalments, totalPercent } from '#hosomuasam/core/document-sets'
import { tenThuong } from '#hosomuasam/core/names'
import { dinhDangSo, asNumber } from '#hosomuasam/core/numbers'
import { banSao } from '#hosomuasam/core/package'
import { isSameFirmName } from '#hosomuasam/core/paid-twice'
import { chiaDotHieuLuc, hasContractPrices, tinhHopDong } from '#hosomuasam/core/prices'
import { luaChonNhaThau } from '#hosomuasam/core/requirements'
import { on } from '#hosomuasam/events'
import { isLocked, henLuu, page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'
import { packageSelect, packageTick, packageField } from './fields'

/**
 * Drawing only reads the package. Edits come back through the listeners at the end of the module,
 * which recognise a field by its path in `data-k`, such as `hd.tg` or `ncc.mst`; renaming a path
 * here means changing them as well.
 */
export const contractTab = (pack: ProcurementPackage) =>
  html`<div class="row g-4">
    <div class="col-lg-6">${contractor(pack)}</div>
    <div class="col-lg-6">${terms(pack)}</div>
  </div>`

/** The contractor's name before the key that is pressed now. */
let nameBeforeKey = ''
/** And before somebody began to type another one. */
let nameBeforeTyping: string | undefined

function contractor(pack: ProcurementPackage) {
  // Each draw starts the comparison in the `input` listener afresh from the stored name, also
  // after another package or contractor has come in.
  nameBeforeKey = pack.ncc.ten
  // `ncc_can_kiem` holds bare keys such as `mst`, while fields and listeners use `ncc.mst`. A
  // package without the list has nothing to check.
  const unchecked = (key: string) => !!pack.ncc_can_kiem?.includes(key)
  const field = (key: keyof typeof CONTRACTOR_LABELS) =>
    packageField(
      `ncc.${key}`,
      html`${CONTRACTOR_LABELS[key]}
      ${unchecked(key) ? html`<small class="text-warning-emphasis">— kiểm lại</small>` : nothing}`,
      'text',
      { unchecked: unchecked(key) },
    )
  // "Ông" is only what the select shows for an empty `dd_xh`; drawing doesn't write it into the
  // package.
  return html`<h3 class="h5">Nhà thầu</h3>
    ${isLocked() ? nothing : choice(pack)}
    ${packageField('ncc.ten', 'Tên nhà thầu (viết hoa)', 'text', { required: true })}
    ${packageField('ncc.ten_thuong', 'Tên trong câu văn (viết thường)')} ${field('dc')}
    <div class="row gx-2">
      <div class="col-sm-6">${field('mst')}</div>
      <div class="col-sm-6">${field('dt')}</div>
      <div class="col-4 col-sm-3">
        ${packageSelect(
          'ncc.dd_xh',
          'Ông / Bà',
          ['Ông', 'Bà'].map((value) => ({ value, label: value })),
          pack.ncc.dd_xh || 'Ông',
        )}
      </div>
      <div class="col-8 col-sm-5">${field('dd')}</div>
      <div class="col-sm-4">${field('cv')}</div>
      <div class="col-sm-6">${field('tk')}</div>
      <div class="col-sm-6">${field('nh')}</div>
    </div>
    ${
      isLocked()
        ? nothing
        : html`<div class="k-bar">
            ${
              pack.ncc_can_kiem?.length
                ? html`<button type="button" class="btn btn-primary" id="btnDaDoiChieu">
                    ✓ Đã đối chiếu thông tin nhà thầu
                  </button>`
                : nothing
            }
            <button type="button" class="btn btn-outline-secondary" id="btnLuuNhaThau">Lưu vào danh bạ nhà thầu</button>
          </div>`
    }`
}

function choice(pack: ProcurementPackage) {
  // The two groups share one select, so their values differ in form: `bg:` and the column for a
  // quotation, the bare id for a firm in the book. Columns count from 0 but labels from 1: column
  // 0 has the value `bg:0` and reads "Báo giá 1".
  const quoted = luaChonNhaThau(pack)
  return selectField(
    'chonNhaThau',
    'Lấy từ báo giá hoặc danh bạ',
    html`<option value="">— chọn nhà thầu —</option>
      ${
        quoted.length
          ? html`<optgroup label="Đơn vị đã báo giá">
              ${quoted.map(
                ({ column, name, price, isLowest }) =>
                  html`<option value="bg:${column}">
                    Báo giá ${column + 1}: ${name} —
                    ${price ? `${dinhDangSo(price)} đ` : 'chưa đủ giá'}${isLowest ? ' (thấp nhất)' : ''}
                  </option>`,
              )}
            </optgroup>`
          : nothing
      }
      ${
        page.contractors.length
          ? html`<optgroup label="Danh bạ nhà thầu">
              ${page.contractors.map(
                ({ id, ten, ten_thuong, mst }) =>
                  html`<option value=${id}>${ten_thuong || ten}${mst ? ` — MST ${mst}` : ''}</option>`,
              )}
            </optgroup>`
          : nothing
      }`,
    undefined,
    { look: 'mb-2' },
  )
}

/**
 * "Giữ như đang ghi" goes away once the terms are confirmed; the two presets stay, as they can
 * still replace the instalments.
 */
function terms(pack: ProcurementPackage) {
  const { hd } = pack
  return html`<h3 class="h5">Điều khoản hợp đồng</h3>
    ${packageField('hd.hinhthuc', 'Loại hợp đồng')}
    <div class="row gx-2 align-items-end">
      <div class="col-sm">${packageField('hd.tg', 'Thời gian thực hiện (ngày)', 'so')}</div>
      <div class="col-sm">${packageField('hd.tt_han', 'Thanh toán sau nghiệm thu (ngày)', 'so')}</div>
      <div class="col-sm">${packageField('hd.bh_thang', 'Bảo hành (tháng)', 'so')}</div>
    </div>
    <h4 class="h6 mt-2">Thanh toán ${hd.xac_nhan ? html`<span class="k-st ok">đã xác nhận</span>` : nothing}</h4>
    ${
      isLocked()
        ? nothing
        : html`<div class="k-bar mb-2" id="chonNhanhTT" role="group" aria-label="Chọn nhanh cách thanh toán">
            <button type="button" class="btn btn-outline-secondary" data-tt="mot">Một lần 100%</button>
            <button type="button" class="btn btn-outline-secondary" data-tt="hai">2 đợt 50% – 50%</button>
            ${
              hd.xac_nhan
                ? nothing
                : html`<button type="button" class="btn btn-outline-secondary" data-tt="giu">
                    ✓ Giữ như đang ghi
                  </button>`
            }
          </div>`
    }
    ${instalments(pack)}
    <h4 class="h6 mt-4">Phụ lục gia hạn</h4>
    ${packageTick('pl.co', 'Hợp đồng có phụ lục gia hạn')}
    ${
      pack.pl.co
        ? html`<div class="row gx-2">
            <div class="col-sm-4">${packageField('pl.tg', 'Gia hạn thành (ngày)', 'so')}</div>
            <div class="col-sm-8">${packageField('pl.lydo', 'Lý do gia hạn')}</div>
          </div>`
        : nothing
    }`
}

function instalments(pack: ProcurementPackage) {
  const { hd } = pack
  // Without contract prices the amounts are worked out from 0 and their line is hidden, but the
  // instalments are still needed for the choice of the one that repays the advance.
  const price = hasContractPrices(pack) ? tinhHopDong(pack.items, pack.vat_pct).gia : 0
  const amounts = chiaDotHieuLuc(price, hd)
  // The last instalment takes what the others leave, whatever is typed in it. With 30, 30 and 30
  // the total is 90 and `before` is 60, so the message gives the last one 40%. If the others
  // exceed 100, it shows 0.
  const before = totalPercent(hd.dot.slice(0, -1))
  const total = totalPercent(hd.dot)
  const count = countInstalments(hd)
  // Rows are keyed by the instalment object, not its position, so removing one takes away its own
  // inputs and leaves those of the others. The paths do hold positions and are renumbered by the
  // draw. The rounding select adds the stored step to the usual ones, so an unusual value remains
  // selectable; an empty or zero step shows as 1000.
  return html`${repeat(
      hd.dot,
      (part) => part,
      (_, at) =>
        html`<div class="row gx-2 align-items-start mb-2">
          <div class="col-3 col-sm-2">
            ${packageField(`hd.dot.${at}.pct`, '', 'so', { name: `Phần trăm đợt ${at + 1}` })}
          </div>
          <div class="col">
            ${packageField(`hd.dot.${at}.dk`, '', 'text', { name: `Điều kiện đợt ${at + 1}`, placeholder: 'khi nào trả' })}
          </div>
          ${
            isLocked() || hd.dot.length < 2
              ? nothing
              : html`<div class="col-auto">
                  <button
                    type="button"
                    class="btn btn-link text-danger"
                    data-bo-dot=${at}
                    title="Bỏ đợt này"
                    aria-label="Bỏ đợt ${at + 1}"
                  >
                    ✕
                  </button>
                </div>`
          }
        </div>`,
    )}
    ${
      total === 100
        ? nothing
        : html`<p class="text-danger">
            Các đợt cộng lại ${dinhDangSo(total)}% — đợt cuối luôn nhận phần còn lại
            (${dinhDangSo(Math.max(0, 100 - before))}%).
          </p>`
    }
    ${
      price
        ? html`<p>
            ${amounts.map((part) => html`Đợt ${part.so}: <b>${dinhDangSo(part.tien)} đ</b>${part === amounts.at(-1) ? '' : ' · '}`)}
          </p>`
        : nothing
    }
    <div class="row gx-2 align-items-end">
      ${
        isLocked()
          ? nothing
          : html`<div class="col-auto mb-2">
              <button type="button" class="btn btn-outline-secondary" id="btnThemDot">＋ Thêm đợt</button>
            </div>`
      }
      <div class="col">
        ${packageSelect(
          'hd.buoc_dot',
          'Làm tròn số tiền đợt (đồng)',
          [...new Set([...INSTALMENT_STEPS, asNumber(hd.buoc_dot) || 1000])].map((step) => ({
            value: String(step),
            label: dinhDangSo(step),
          })),
          asNumber(hd.buoc_dot) || 1000,
          { number: true },
        )}
      </div>
      ${
        count > 1
          ? html`<div class="col">
              ${packageSelect(
                'tu.dot',
                'Đợt trả tạm ứng',
                amounts.map((part) => ({ value: String(part.so), label: `Đợt ${part.so}` })),
                pack.tu.dot,
                { number: true },
              )}
            </div>`
          : nothing
      }
    </div>`
}

/** "mot": one payment, "hai": two instalments, "giu": as it is. */
function choosePayment(kind: string) {
  if (!page.package || isLocked()) return
  const { hd } = page.package
  // A copy, because rows are later edited, added and removed in place, which would otherwise
  // change the shared constant for other packages.
  if (kind === 'mot') hd.dot = banSao(ONE_PAYMENT)
  if (kind === 'hai') hd.dot = banSao(TWO_INSTALMENTS)
  // "giu" leaves the instalments alone and comes here just to confirm. It has no entry in the
  // texts below and gets the general one.
  confirmTerms()
  showToast(
    {
      mot: 'Thanh toán MỘT lần 100% — hợp đồng ghi “một (01) lần”, không có tạm ứng',
      hai: 'Thanh toán 2 đợt 50% – 50% (đợt 1 = tạm ứng)',
    }[kind] ?? 'Đã xác nhận thời gian & cách thanh toán',
    'info',
  )
}

/**
 * Presets, typing, adding and removing all end here, so any edit of the contract terms counts as
 * confirming them. The redraw shows the badge and the new rows.
 */
function confirmTerms() {
  if (!page.package || isLocked()) return
  page.package.hd.xac_nhan = true
  henLuu()
  redraw()
}

on('click', '[data-tt]', ({ dataset }) => choosePayment(dataset.tt!))
// Confirms only; the typed value is not written here. Paths under `pl.` and `tu.` don't match, so
// the extension and the advance leave the confirmation as it is.
on('input', '[data-k^="hd."]', confirmTerms)
on('click', '#btnThemDot', () => {
  page.package?.hd.dot.push({ pct: '', dk: '' })
  confirmTerms()
})
// The position dates from the last draw. Removing row 0 of three moves the others to 0 and 1, and
// the redraw in `confirmTerms` gives their buttons these numbers before the next press.
on('click', '[data-bo-dot]', ({ dataset }) => {
  page.package?.hd.dot.splice(Number(dataset.boDot), 1)
  confirmTerms()
})

// ---- the contractor's details

const checked = (done: (key: string) => boolean) => {
  // With nothing left to check, typing in these fields causes no save or redraw from here.
  if (!page.package?.ncc_can_kiem?.length || isLocked()) return
  // `done` picks the keys that are dealt with; the others keep their mark.
  page.package.ncc_can_kiem = page.package.ncc_can_kiem.filter((key) => !done(key))
  henLuu()
  redraw()
}
// Typing in a marked field counts as checking it: input in `ncc.mst` removes `mst` and no other
// key.
on('input', '[data-k^="ncc."]', ({ dataset }) => checked((key) => dataset.k === `ncc.${key}`))
// A name that is corrected is corrected in the documents' sentences, too, unless they have their own.
on<HTMLInputElement>('input', '[data-k="ncc.ten"]', ({ value }) => {
  if (!page.package || isLocked()) return
  const { ncc } = page.package
  // Set by the first key only and kept until `change`, so the whole edit can be compared with the
  // name it began from.
  nameBeforeTyping ??= nameBeforeKey
  // The name for sentences follows only while it still matches the name before this key; wording
  // of its own stays. An empty one is left for `change` to fill.
  if (ncc.ten_thuong && tenThuong(ncc.ten_thuong) === tenThuong(nameBeforeKey)) ncc.ten_thuong = tenThuong(value)
  // Must come after the comparison and on each key. Otherwise the next key would be compared with
  // an older name, and the sentence name would stop following.
  nameBeforeKey = value
})
// Accepts all keys at once, which empties the list and so removes the marks and this button.
on('click', '#btnDaDoiChieu', () => checked(() => true))
on<HTMLInputElement>('change', '[data-k="ncc.ten"]', ({ value }) => {
  // Taken and cleared before any return, so that the next edit starts from its own first key, even
  // if this one ends with an empty name.
  const before = nameBeforeTyping ?? ''
  nameBeforeTyping = undefined
  if (!page.package || isLocked() || !value.trim()) return
  const { ncc } = page.package
  const isOther = !isSameFirmName(before, value)
  // The same firm with a sentence name needs nothing more. Without one it goes on, only to have it
  // filled; another firm goes on in either case.
  if (!isOther && ncc.ten_thuong.trim()) return
  ncc.ten_thuong ||= tenThuong(value)
  // The account below is still that of the firm before.
  if (isOther) page.package.ncc_can_kiem = detailsToCheck(ncc)
  // The redraw brings up the marks and the button to confirm them when the firm has changed.
  henLuu()
  redraw()
})
