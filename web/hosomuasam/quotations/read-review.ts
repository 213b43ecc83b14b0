// What the AI has read in quotations: the person says where each price goes, and takes it over into the package.
import { html, nothing } from 'lit-html'
import { choices as options } from '#components/choices'
import type { Dialog } from '#components/dialog'
import { unlessTyped } from '#components/fields/unless-typed'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { QUOTATION_COLUMNS } from '#hosomuasam/constants'
import { dayFirst } from '#hosomuasam/core/dates'
import { shareNoGoods } from '#hosomuasam/core/independence'
import { gonDaySo } from '#hosomuasam/core/names'
import { dinhDangSo, asNumber } from '#hosomuasam/core/numbers'
import {
  applyQuotations,
  SKIP_ROW,
  type Counted,
  deXuat,
  AS_NEW_ITEM,
  goodsOfTarget,
  isCountedOtherwise,
  NO_COLUMN,
  type QuotationChoice,
  type QuotationOfFiles,
  type RowTarget,
} from '#hosomuasam/core/quotation-reading'
import { kiemBaoGia } from '#hosomuasam/core/quotations'
import { henLuu, page } from '#hosomuasam/page'
import { readShown } from '#utils/numbers'
import { dinhKemTep } from './files'

/**
 * One dialog's working state, shared by read-dialog and this review and changed in place. The
 * package stays untouched until accept.
 */
export interface Reader {
  dialog: Dialog
  /**
   * The package that was open when the dialog opened. accept compares it, as another one may be
   * open by then.
   */
  packageId: string
  /** "gop": all three quotations. */
  cot: string
  /**
   * Quotations refer to these by place, so a new list must come with empty choices.
   */
  files: File[]
  state: 'choosing' | 'reading' | 'failed' | 'read'
  problem: string
  batches: number
  /**
   * Goods lines that prices can go to: lines of the package, or new ones named after a quotation's
   * row. rowTargets in each choice holds places in this list, so targets and choices have to be
   * replaced together.
   */
  targets: RowTarget[]
  choices: QuotationChoice[]
  stop: AbortController
}

/** Proposes a column and a goods line for each price. */
export function offer(reader: Reader, found: QuotationOfFiles[] = reader.choices.map(({ quotation: bg }) => bg)) {
  // The proposal is written over the reader's fields. Without found, the quotations come from the
  // present choices, which allows a new proposal for another column or reloaded goods; what the
  // person had set by hand in the old choices is not carried over.
  if (page.package) Object.assign(reader, deXuat(page.package, found, reader.cot))
}

/**
 * An empty list means that the reading worked but found no quotation, which is told apart from a
 * failed request.
 */
export function veKetQuaBaoGia(reader: Reader) {
  return reader.choices.length
    ? reader.choices.map((choice, at) => quotation(reader, choice, at))
    : html`<p role="alert">Không thấy báo giá nào trong file đã chọn — kiểm lại file rồi bấm Đọc báo giá.</p>`
}

/**
 * Makes a handler that stores a field's value and then redraws, so that the warnings and counts
 * depending on it are worked out again.
 */
const change = (take: (value: string) => void) => (event: Event) => {
  take((event.target as HTMLInputElement).value)
  redraw()
}

/** The goods line that a row fills, counted as it will be; undefined for a row that fills none. */
const countedAs = ({ targets, choices }: Reader, { rowTargets }: QuotationChoice, line: number) => {
  // rowTargets also holds AS_NEW_ITEM and SKIP_ROW. These are no places in targets, so no target
  // is found and the result is undefined.
  const target = targets[rowTargets[line]!]
  const now = target && goodsOfTarget(target, choices.map(({ quotation: bg }) => bg)) // prettier-ignore
  return now && { target, was: now, now: target.countedAs ?? now }
}

function ofOtherCount(reader: Reader, choice: QuotationChoice) {
  const rows = choice.quotation.items.flatMap((row, line) => {
    // Rows are numbered from 1, as in the table: places 0 and 2 are told as 1 and 3. Rows without
    // a target are left out.
    const counted = countedAs(reader, choice, line)
    return counted && isCountedOtherwise(counted.now, row) ? line + 1 : []
  })
  // A quotation that fills no column can't put a price on a wrong count, so it gets no warning.
  return rows.length && choice.column !== NO_COLUMN
    ? [`Dòng ${gonDaySo(rows)}: báo giá tính theo ĐVT hoặc số lượng khác dòng hàng của gói — xem ở dòng đó.`]
    : []
}

/** As many rows as the package has are paired with its goods all the same. */
function ofOther({ items }: QuotationChoice['quotation']) {
  const names = (lines: { ten: string }[]) => lines.map(({ ten }) => ten)
  return shareNoGoods(names(page.package?.items ?? []), names(items))
    ? ['Không mặt hàng nào giống gói này — có thể là báo giá của gói khác.']
    : []
}

function quotation(reader: Reader, choice: QuotationChoice, at: number) {
  const { quotation: bg } = choice
  const { canhBao, dat } = kiemBaoGia(bg)
  // Missing facts are filtered out when joined. A date that dayFirst turns into nothing is shown
  // as it was read.
  const facts = [
    bg.so && `số ${bg.so}`,
    dayFirst(bg.ngay) || bg.ngay,
    bg.ncc.mst && `MST ${bg.ncc.mst}`,
    bg.files.map((file) => reader.files[file]?.name).join(', '),
  ]
  // Choosing a column here changes this quotation alone and keeps its row targets and rates,
  // unlike the choice at the top of the dialog, which proposes everything anew.
  return html`<section class="card card-body mb-3">
    <div class="row g-2 align-items-end mb-2">
      <div class="col-md">
        <h3 class="h6 mb-0">${at + 1}. ${bg.donVi || '(không rõ đơn vị báo giá)'}</h3>
        <span class="text-break">${facts.filter(Boolean).join(' · ')}</span>
      </div>
      <div class="col-md-5">
        <label class="form-label mb-0" for="cot-bg-${at}">Điền vào</label>
        <select class="form-select" id="cot-bg-${at}" @change=${change((value) => (choice.column = value))}>
          ${options([...QUOTATION_COLUMNS.map(([value, label]) => ({ value, label })), { value: NO_COLUMN, label: 'Không điền' }], choice.column)}
        </select>
      </div>
    </div>
    ${[...canhBao, ...ofOther(bg), ...ofOtherCount(reader, choice)].map((text) => html`<div class="text-danger">⚠ ${text}</div>`)}
    ${dat.map((text) => html`<div class="text-success">✓ ${text}</div>`)}
    ${bg.ghiChu ? html`<div>${bg.ghiChu}</div>` : nothing}
    <table class="table k-table k-stack mt-2 mb-0">
      <thead>
        <tr>
          <th>Dòng trong báo giá</th>
          <th>ĐVT</th>
          <th class="k-num">SL</th>
          <th class="k-num">Đơn giá ${bg.ngoaiTe} ${bg.gomVat ? 'gồm VAT' : 'chưa VAT'}</th>
          <th>VAT %</th>
          <th>Điền vào dòng hàng</th>
        </tr>
      </thead>
      <tbody>
        ${bg.items.map((_, line) => row(reader, choice, at, line))}
      </tbody>
    </table>
  </section>`
}

/**
 * Four of “cái” gives “4 cái”, a zero quantity leaves “cái”, and with neither the text is
 * “(trống)”.
 */
const amount = ({ dvt, sl }: Counted) => `${asNumber(sl) ? dinhDangSo(sl) : ''} ${dvt}`.trim() || '(trống)'

/** The goods line can take unit and quantity of the quotation, and get its own back. */
function countOf(reader: Reader, choice: QuotationChoice, line: number) {
  const counted = countedAs(reader, choice, line)
  if (!counted) return nothing
  const { target, was, now } = counted
  const quoted = choice.quotation.items[line]!
  const isOther = isCountedOtherwise(now, quoted)
  // Nothing to say while the counts agree and none was taken over. After a takeover the line
  // stays, as it holds the button that goes back.
  if (!isOther && !target.countedAs) return nothing
  // What the quotation leaves empty is filled from the goods line: 320 m² against a quoted 300
  // without a unit gives 300 m². Undefined stands for going back to the line's own count.
  const theo = isOther ? { dvt: quoted.dvt || now.dvt, sl: quoted.sl || now.sl } : undefined
  const take = () => {
    // Set on the target, which the quotations share: another quotation's row that fills the same
    // goods line is then compared with the new count too.
    target.countedAs = theo
    redraw()
  }
  return html`<div class=${isOther ? 'text-danger' : ''}>
    ${isOther ? `⚠ Báo giá: ${amount(quoted)}, dòng hàng: ${amount(now)}.` : `Dòng hàng sẽ ghi ${amount(now)}.`}
    <button type="button" class="btn btn-link btn-sm p-0" @click=${take}>
      ${theo ? `Ghi dòng hàng là ${amount(theo)}` : `Giữ ${amount(was)}`}
    </button>
  </div>`
}

function row(reader: Reader, choice: QuotationChoice, at: number, line: number) {
  const { targets, choices } = reader
  const { ten, dvt, sl, dg, dgGom, kt } = choice.quotation.items[line]!
  const rate = choice.rates[line]!
  // A line of the package is shown with its number; a new line has no number yet and takes the
  // name of the row it came from.
  const nameOf = (target: RowTarget, place: number) =>
    'item' in target
      ? `${place + 1}. ${target.item.ten || '(chưa có tên)'}`
      : `＋ ${choices[target.quotation]!.quotation.items[target.row]!.ten}`
  // The places are sent through the select as text and turned back by Number in the change
  // handler, together with the two special values.
  const places = [
    ...targets.map((target, place) => ({ value: String(place), label: nameOf(target, place) })),
    { value: String(AS_NEW_ITEM), label: '＋ Thêm thành dòng riêng' },
    { value: String(SKIP_ROW), label: 'Bỏ qua dòng này' },
  ]
  // The price including VAT is shown where the row has one, else the price without. An empty rate
  // is marked yellow but allowed; the typed text is kept as it is and judged in accept.
  return html`<tr>
    <td class="k-wrap">
      ${line + 1}. ${ten}${kt ? html`<small class="d-block text-secondary k-lines">${kt}</small>` : nothing}
    </td>
    <td data-label="ĐVT">${dvt}</td>
    <td class="k-num" data-label="SL">${dinhDangSo(sl)}</td>
    <td class="k-num" data-label="Đơn giá">${dinhDangSo(dgGom ?? dg)}</td>
    <td data-label="VAT %">
      <input
        class=${rate.trim() ? 'form-control form-control-sm' : 'form-control form-control-sm border-warning bg-warning-subtle'}
        style="width:4.5rem"
        inputmode="decimal"
        aria-label="VAT dòng ${line + 1}, báo giá ${at + 1}"
        .value=${unlessTyped(rate)}
        @input=${change((value) => (choice.rates[line] = value))}
      />
    </td>
    <td data-label="Điền vào">
      <select
        class="form-select form-select-sm"
        style="max-width:20rem"
        aria-label="Dòng hàng cho dòng ${line + 1}, báo giá ${at + 1}"
        @change=${change((value) => (choice.rowTargets[line] = Number(value)))}
      >
        ${options(places, String(choice.rowTargets[line]))}
      </select>
      ${countOf(reader, choice, line)}
    </td>
  </tr>`
}

/** Empty: not known yet. */
function isRate(text: string) {
  // Unreadable text gives null and is refused. Both ends count: 0 and 100 pass, 108 does not.
  const rate = readShown(text)
  return !text.trim() || (rate !== null && rate >= 0 && rate <= 100)
}

/**
 * Takes the choices over into the open package. All refusals come before applyQuotations, so a
 * refused attempt leaves the package's prices as they were.
 */
export function accept(reader: Reader) {
  const { dialog, files, choices, packageId } = reader
  const pack = page.package
  if (!pack || page.packageId !== packageId) {
    dialog.close()
    return showToast('Đã chuyển sang gói khác — bỏ kết quả AI vừa đọc', 'error')
  }
  // Targets hold the item objects themselves. After a reload the package has new objects, even for
  // equal goods, and prices written to the old ones would be lost. So lines are proposed again and
  // the person has to look and press once more.
  if (reader.targets.some((target) => 'item' in target && !pack.items.includes(target.item))) {
    offer(reader)
    redraw()
    return showToast('Gói vừa được tải lại bản mới — xem lại các dòng rồi bấm Áp dụng', 'warning')
  }
  // Rates of rows that fill nothing don't matter, so a wrong one there does not hold up the rest.
  // The others are named by quotation and row, counted from 1.
  const unread = choices.flatMap(({ column, rowTargets, rates }, at) =>
    rates.flatMap((rate, line) =>
      column === NO_COLUMN || rowTargets[line] === SKIP_ROW || isRate(rate)
        ? []
        : `“${rate}” (báo giá ${at + 1}, dòng ${line + 1})`,
    ),
  )
  if (unread.length) return showToast(`Thuế suất VAT phải từ 0 đến 100%: ${unread.join('; ')}`, 'error')
  const done = applyQuotations(pack, reader.targets, choices)
  for (const number of done.columnTaken)
    showToast(`Hai báo giá cùng điền vào một cột — báo giá ${number} bị bỏ qua`, 'warning')
  henLuu()
  dialog.close()
  redraw()
  // Each file goes to the columns its quotations filled, e.g. the second file to 1 and 2 when it
  // held both. A file without an entry goes to all columns just filled. When no column was filled,
  // nothing is attached.
  if (files.length && done.columns.length) void dinhKemTep(files, (_, at) => done.columnsOfFile.get(at) ?? done.columns)
  // Files of the seller who had the column before are named but not removed; that is left to the
  // person.
  if (done.formerFiles.length)
    showToast(
      `Cột vừa điền còn file của đơn vị trước: ${done.formerFiles.join(', ')} — bấm ✕ cạnh tên file để gỡ.`,
      'warning',
    )
  // The contractor is not changed along with the prices. The message stays for ten seconds and
  // offers the way to the tab where one is chosen.
  if (done.otherSeller)
    showToast(
      `Đơn giá là của ${done.otherSeller}, còn nhà thầu của gói đang là ${page.package!.ncc.ten} — chọn lại nhà thầu.`,
      'error',
      10_000,
      { label: 'Chọn nhà thầu', tab: 'hd' },
    )
  // The message adds one sentence for each kind of price that was left out or needs a look, and
  // any of these turns it into a warning.
  showToast(
    `Đã điền ${done.pricesWritten} ô giá${done.itemsAdded ? `, thêm ${done.itemsAdded} dòng hàng` : ''}.` +
      (done.otherVat ? ` ${done.otherVat} ô VAT khác thuế suất đã có — giữ thuế suất cũ, kiểm lại.` : '') +
      (done.missingVat
        ? ` ${done.missingVat} dòng giá GỒM VAT chưa có thuế suất — CHƯA điền, nhập VAT rồi Áp dụng lại.`
        : '') +
      (done.inForeignCurrency.length
        ? ` Báo giá ${done.inForeignCurrency.join(', ')} ghi bằng ngoại tệ — CHƯA điền giá.`
        : ''),
    done.otherVat || done.missingVat || done.inForeignCurrency.length ? 'warning' : 'info',
  )
}
