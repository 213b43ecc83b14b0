// The day's common sample of the transfer tanks, by kind: its DRC and TSC become those of the day's fills.
import { button } from '#components/button'
import { usageNote } from '#components/page/narrow'
import { html, nothing } from 'lit-html'
import { bounds } from '#components/forms/stands'
import type { DailyResult, Indicator, AmmoniaKind } from '#records/latex-workbook'
import { RESULT_FIELDS } from '#records/latex-workbook-fields'
import { datCT, kiemBo, nonRubber, textCT } from '#sanxuat/lytam/core/limits'
import { transferTotals } from '#sanxuat/lytam/core/masses'
import { showRounded, toNumber } from '#sanxuat/lytam/core/numbers'
import { showDay } from '#utils/dates'
import {
  numberIn,
  printButton,
  formCell,
  noRows,
  textIn,
  bookHeading,
  judgedCell,
  moModal,
  refuse,
} from '#sanxuat/lytam/cells'
import { changeDay } from '#sanxuat/lytam/fills'
import { workOf } from '#sanxuat/late-work'
import { saySaved, verdictTag } from '#sanxuat/lytam/parts'
import { DV_CT, LATEX_KINDS, INDICATOR_DECIMALS, specOf, TEN_CT, tenLoai } from '#sanxuat/lytam/specification'
import { changesOf, enteredByBoth, rowWrite } from '#sanxuat/lytam/rows'
import { addToWorkbook, mayOrRefuse, bookRows, signedInPerson, mayDo, TabLyTam } from '#sanxuat/lytam/workbook'

/** The day's transfers of a kind: mass, shares of the chemicals in it (%), storage tanks. */
export const dayTransferTotals = (kind: AmmoniaKind) => transferTotals(bookRows('tc'), kind)

/**
 * The heading and both rows of the table run over this one list, which keeps their cells aligned.
 * MST is not in it and stands in the line above the table.
 */
const columns: readonly Indicator[] = ['ph', 'mg', 'vfa', 'koh', 'nh3', 'tsc', 'drc']
const unit = (key: Indicator) => (DV_CT[key] ? `${TEN_CT[key]} (${DV_CT[key]})` : TEN_CT[key])

/**
 * The day's figures for one kind: its transfers, the result of the common sample and the verdict
 * against the limits. The result may be missing; then its row is hidden on narrow screens and the
 * limits remain as a guide.
 */
function card(kind: AmmoniaKind) {
  const { lit, kg, pLau, pTm, bon } = dayTransferTotals(kind)
  const result = TabLyTam._doc.clNgay?.[kind]
  const { tc: limits } = specOf(kind)
  // The advice on blending appears only when dat is strictly false. A null verdict, with nothing
  // to judge, must not bring it up.
  const verdict = kiemBo(result, limits)
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">${tenLoai(kind)}</h3>
      <span>· ${showRounded(lit)} lít · ${showRounded(kg)} kg · bồn trữ ${bon.join(', ') || '–'}</span>
      ${
        mayDo('edit')
          ? button('Nhập kết quả', () => moCL(kind), { look: 'btn btn-primary k-push', writes: true })
          : nothing
      }
    </div>
    <div class="card-body d-grid gap-2">
      <p class="m-0">
        % Laurat/latex <b>${showRounded(pLau, 4) || '–'}</b> · % TMTD-ZnO/latex <b>${showRounded(pTm, 4) || '–'}</b> ·
        Non-rubber <b>${showRounded(nonRubber(result), 2) || '–'}</b> · MST
        <b>${showRounded(toNumber(result?.mst)) || '–'}</b> giây
      </p>
      <div class="k-scroll">
        <table class="table k-table k-stack">
          <thead>
            <tr>
              <th></th>
              ${columns.map((key) => html`<th class="k-num">${unit(key)}</th>`)}
            </tr>
          </thead>
          <tbody>
            <tr class=${result ? nothing : 'd-none d-lg-table-row'}>
              <td>Kết quả</td>
              ${columns.map((key) =>
                judgedCell(
                  showRounded(toNumber(result?.[key]), INDICATOR_DECIMALS[key]),
                  limits[key] ? datCT(result?.[key], limits[key]) : null,
                  unit(key),
                ),
              )}
            </tr>
            <tr class="text-secondary">
              <td>QTCN 5.3.4.4</td>
              ${columns.map((key) => html`<td class=${limits[key] ? 'k-num' : 'k-num k-off'} data-label=${unit(key)}>${textCT(limits[key])}</td>`)}
            </tr>
          </tbody>
        </table>
      </div>
      <p class="m-0">${verdictTag(verdict, { none: 'Chưa có kết quả', good: 'Đạt QTCN 5.3.4.4' })}</p>
      ${
        verdict.dat === false
          ? html`<div class="alert alert-warning m-0">
              Trường hợp chấp nhận (QTCN): phối trộn mủ ly tâm các ngày sau có chỉ số thấp hơn vào cùng bồn
              ${bon.join(', ')}; điều chỉnh vít skim / chu kỳ vệ sinh máy các ngày sau.
            </div>`
          : nothing
      }
      ${result?.ghiChu ? html`<p class="m-0">Ghi chú: ${result.ghiChu}</p>` : nothing}
    </div>
  </section>`
}

export function view() {
  // A stored result is enough to show a kind. If its transfers are taken out later and the mass
  // falls to 0 kg, the result can still be seen and mended.
  const shown = LATEX_KINDS.filter((kind) => dayTransferTotals(kind).kg > 0 || TabLyTam._doc.clNgay?.[kind])
  return html`${bookHeading('📋 Sổ kiểm tra chất lượng mủ ly tâm hàng ngày', 'Phụ lục 3e', printButton('inCL'))}
  ${usageNote(
    html`<p class="text-secondary m-0">
      Mẫu trung chuyển chung cả ngày (200–400 ml mỗi bồn TC, gộp bình 1–2 lít) gửi hóa nghiệm cuối ngày: TSC
      (HD-QLCL-36), DRC (HD-QLCL-29), NH₃, pH, VFA, Mg, KOH; MST. So với QTCN 5.3.4.4 — không đạt thì phối trộn với mủ
      các ngày sau có chỉ số thấp hơn để cả bồn tồn trữ đạt TCVN 6314:2013.
    </p>`,
  )}
  ${
    shown.length
      ? shown.map(card)
      : noRows(
          `Ngày ${showDay(TabLyTam._ngay)} chưa có lượt bồn trung chuyển ⇒ chưa có mẫu trung chuyển để ghi kết quả. Nhập ở bước 5 · Bồn trung chuyển trước.`,
        )
  }`
}

// ---- a result

function moCL(kind: AmmoniaKind) {
  // Hiding the button is not enough, because moCL is also handed to the workbook at the end and
  // can be called from there.
  if (!mayOrRefuse('edit')) return
  // The day and the shown result are fixed when the form opens. If another day is chosen before
  // saving, the result still goes to the day in the form's title.
  const day = TabLyTam._ngay
  const shown = TabLyTam._doc.clNgay?.[kind]
  // The limits of a cell come from RESULT_FIELDS, the same table that saveResult hands to
  // enteredByBoth.
  const num = (field: Indicator) => ({ type: 'num', ...bounds(RESULT_FIELDS, field) }) as const
  const body = () => [
    formCell('cPh', 'pH', shown?.ph, num('ph')),
    formCell('cMg', 'Mg (ppm)', shown?.mg, num('mg')),
    formCell('cVfa', 'VFA', shown?.vfa, num('vfa')),
    formCell('cKoh', 'KOH', shown?.koh, num('koh')),
    formCell('cNh3', 'NH₃ (%)', shown?.nh3, num('nh3')),
    formCell('cTsc', 'TSC (%)', shown?.tsc, num('tsc')),
    formCell('cDrc', 'DRC (%)', shown?.drc, num('drc')),
    formCell('cMst', 'MST (giây)', shown?.mst, num('mst')),
    formCell('cNguoi', 'Người test', shown?.nguoiTest ?? signedInPerson().ten),
    formCell('cGhi', 'Ghi chú', shown?.ghiChu, { wide: true }),
  ]
  // Saving passes on what the form showed at first, which luuCL needs to tell the changed fields
  // from the untouched ones. The kept key names day and kind, so the forms of HA and LA, or of two
  // days, do not share one.
  moModal(`Kết quả mẫu trung chuyển ${tenLoai(kind)} — ${showDay(day)}`, body, {
    save: () => luuCL(kind, shown, day),
    kept: `cl/${day}/${kind}`,
  })
}

/**
 * All that a save needs, taken along as plain values, so the transaction reads neither the form
 * nor the chosen day.
 */
interface Result {
  kind: AmmoniaKind
  day: string
  /**
   * The whole form as it stood at saving, untouched fields included.
   */
  row: DailyResult
  /**
   * The result as it was when the form opened, not as it is stored now.
   */
  shown: DailyResult
}
/** The lots hold what the day's latex was like. */
const saveResult = workOf('cl', (transaction, { kind, day, row, shown }: Result, { stamps, both }) =>
  changeDay(transaction, day, (book) => {
    // Three states meet here: the form, what it showed, and what is stored now. Only the
    // difference between the first two is laid over the third. If someone has stored a pH since
    // and this form changed just the DRC from 60 to 60.2, both survive.
    const [changes, stored] = [changesOf(row, shown), book.clNgay?.[kind] ?? {}]
    both(enteredByBoth(stored, shown, changes, RESULT_FIELDS))
    // The book handed to changeDay already holds the new result, merged in a copy, so the lots can
    // be worked out from it before anything is stored. Transfers of the other kind yield null in
    // the list of lots, and a lot filled twice is listed twice.
    return {
      book: { ...book, clNgay: { ...book.clNgay, [kind]: { ...stored, ...changes } } },
      lots: Object.values(book.tc ?? {}).flatMap(({ loai, loId }) => (loai === kind ? loId : null)),
      // Handed over as a function, so nothing is written while this callback runs. It carries only
      // the changed fields, not the merged result.
      write: () => transaction.set(...rowWrite('clNgay', kind, changes, day, stamps)),
    }
  }),
)

/**
 * The form passes all three arguments. A caller from the workbook may give the kind alone: the
 * cells are then compared with an empty result and go to the day chosen now.
 */
async function luuCL(kind: AmmoniaKind, shown: DailyResult = {}, day = TabLyTam._ngay) {
  if (!mayOrRefuse('edit')) return false
  const row: DailyResult = {
    ph: numberIn('cPh'),
    mg: numberIn('cMg'),
    vfa: numberIn('cVfa'),
    koh: numberIn('cKoh'),
    nh3: numberIn('cNh3'),
    tsc: numberIn('cTsc'),
    drc: numberIn('cDrc'),
    mst: numberIn('cMst'),
    nguoiTest: textIn('cNguoi'),
    ghiChu: textIn('cGhi'),
  }
  // Dry rubber is a part of the total solids, so it cannot exceed them. With a TSC of 60 a DRC of
  // 60 passes and 61.5 is refused. The rule waits until both cells hold numbers, so a half-filled
  // form can be saved.
  if (typeof row.tsc === 'number' && typeof row.drc === 'number' && row.drc > row.tsc)
    return refuse('DRC không thể lớn hơn TSC')
  // saySaved gets the outcome as a plain true or false. The return value below does not depend on
  // it.
  saySaved(!!(await saveResult({ kind, row, shown, day })), `Đã lưu kết quả ${tenLoai(kind)}`)
  return true
}

addToWorkbook({ _clTong: dayTransferTotals, moCL, luuCL })
