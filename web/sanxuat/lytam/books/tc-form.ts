// The form of a filling of a transfer tank: what it needs of ammonia and chemicals, and what is asked before it is saved.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import type { AmmoniaKind, TransferRow } from '#records/latex-workbook'
import { TRANSFER_FIELDS } from '#records/latex-workbook-fields'
import { datCT, textCT } from '#sanxuat/lytam/core/limits'
import { transferMass } from '#sanxuat/lytam/core/masses'
import { round } from '#utils/numbers'
import { showRounded, fmtKg } from '#sanxuat/lytam/core/numbers'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { gioChuan } from '#sanxuat/lytam/core/times'
import { ddTheoTyLe, nh3CanSac, tyLeTuDd } from '#sanxuat/lytam/core/treatment'
import {
  amountIn,
  numberIn,
  formCell,
  textIn,
  valueIn,
  fillCell,
  moModal,
  refuse,
  formHeading,
} from '#sanxuat/lytam/cells'
import { askAndRemove, saySaved } from '#sanxuat/lytam/parts'
import {
  LATEX_KINDS,
  N_BON,
  N_TC,
  NONG_DO_LAURAT,
  NONG_DO_TMTD,
  specOf,
  tenLoai,
  TT_LO,
  TY_TRONG,
} from '#sanxuat/lytam/specification'
import { moveTransfer, removeTransfer, saveTransfer } from '#sanxuat/lytam/transfers'
import { belowNothing, problemOf, questionsOf } from '#sanxuat/lytam/transfer-rules'
import { newCode } from '#utils/codes'
import {
  addToWorkbook,
  mayOrRefuse,
  findRow,
  bookRows,
  listState,
  loById,
  loMoCuaBon,
  lotsOfTank,
  mayRemove,
  signedInPerson,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { thisMoment, timeNow, showDay } from '#utils/dates'

/** The storage tanks with what they hold. */
export function storageTankOptions() {
  const tanks = Array.from({ length: N_BON }, (_, at) => {
    const lot = loMoCuaBon(at + 1)
    // A tank is called empty only once the lots are known. Until then a missing lot may just not
    // have arrived, so the text says that they are loading.
    const holds = lot
      ? `lô ${lot.code} · ${tenLoai(lot.loai)} · ${TT_LO[lot.status]} · tồn ${fmtKg(tonLo(lot).ton)} kg`
      : listState.lots === 'known'
        ? 'trống (mở lô mới)'
        : 'đang tải lô…'
    return [at + 1, `Bồn ${at + 1} — ${holds}`] as const
  })
  return [['', '— chọn bồn tồn trữ —'] as const, ...tanks]
}

/**
 * Whatever is not LA counts as HA, also a cell without a value, so the limits of a kind can be
 * looked up at any moment.
 */
const kindNow = (): AmmoniaKind => (valueIn('tLoai') === 'LA' ? 'LA' : 'HA')
const num = { type: 'num' } as const
const kg = { type: 'kg' } as const
const held = (field: keyof TransferRow) => bounds(TRANSFER_FIELDS, field)

/**
 * A weighed mass goes before litres × density, even a weighed 0, since ?? passes over null and
 * undefined alone. With 11.000 litres and the usual density of 0,94 it gives 10.340 kg. Null means
 * that neither mass nor litres are typed.
 */
function massNow() {
  const [weighed, litres] = [amountIn('tKg'), amountIn('tLit')]
  return weighed ?? (litres === null ? null : litres * (numberIn('tTyTrong') ?? TY_TRONG))
}

/**
 * The range is in percent of active substance by mass of latex, the strength in percent of the
 * solution. The cell is the id of the input whose amount is held against the range.
 */
interface Dose {
  name: string
  range: { min: number; max: number }
  strength: number
  cell: string
  unit: string
  decimals: number
}
/**
 * Works in both directions with the same mass: the ends of the range become amounts of solution,
 * and the amount typed in the cell becomes a share again.
 */
function dose(m: number, { name, range, strength, cell, unit, decimals }: Dose) {
  const [low, high] = [range.min, range.max].map((share) => showRounded(ddTheoTyLe(m, share, strength), decimals))
  // Null leaves out the part on what is being given. A share outside the range adds a warning but
  // changes no cell.
  const given = tyLeTuDd(m, numberIn(cell), strength)
  return html`<li>
    ${name} ${showRounded(range.min, 3)}–${showRounded(range.max, 3)}% (hoạt chất/KL mủ) ⇒ dd ${strength}%:
    <b>${low}–${high}</b> ${unit}${
      given === null
        ? nothing
        : html` · đang cho ${showRounded(given, 4)}%
          ${datCT(given, range) ? nothing : html`<span class="k-st warn">ngoài khoảng QTCN</span>`}`
    }
  </li>`
}

/** What the filling needs of ammonia and chemicals. */
function needsView() {
  const m = massNow()
  // All amounts below scale with the mass, so without one there is only the prompt. A mass of 0
  // gets past this, as only null counts as missing.
  if (m === null) return html`<p class="m-0">Nhập sản lượng (lít) để tự tính.</p>`
  const { nh3TC, laurat, tmtd } = specOf(kindNow())
  const first = numberIn('tNh3L1')
  // By the formula printed below, 10.000 kg measured at 0,50% need 20 kg to reach 0,70%. Without
  // the first measurement the line asks for it instead.
  const needed = first === null ? null : nh3CanSac(m, nh3TC, first)
  return html`<p class="mb-1">KL mủ ly tâm ≈ <b>${fmtKg(m)}</b> kg.</p>
    <ul class="m-0 ps-3">
      <li>
        NH₃ cần sạc để đạt ${showRounded(nh3TC, 2)}%:
        ${
          needed === null
            ? 'nhập NH₃ lần 1'
            : html`<b>${showRounded(needed, 1)}</b> kg
                <button type="button" class="btn btn-link py-0" @click=${() => fillAmmonia(needed)}>↓ điền</button>`
        }
        <span class="text-secondary">(m × (%yêu cầu − %đo) / 100)</span>
      </li>
      ${dose(m, { name: 'Amoni laurat', range: laurat, strength: NONG_DO_LAURAT, cell: 'tLaurat', unit: 'lít', decimals: 1 })}
      ${dose(m, { name: 'TMTD/ZnO', range: tmtd, strength: NONG_DO_TMTD, cell: 'tTmtd', unit: 'kg', decimals: 2 })}
    </ul>`
}

/**
 * Rounded to one decimal like the figure beside the button, so that the cell gets what was read
 * there. The kg here is the amount, not the cell options of that name above.
 */
const fillAmmonia = (kg: number) => fillCell('tNh3BS', round(kg, 1))

/**
 * Judges the second measurement by the limit of the kind chosen now, so another kind can turn the
 * verdict. A null verdict shows nothing. It is only text: what stops a save is decided in luuTC.
 */
function secondCheck() {
  const limit = specOf(kindNow()).tc.nh3
  const passes = datCT(numberIn('tNh3L2'), limit)
  if (passes === null) return nothing
  return passes
    ? html`<span class="k-st ok">NH₃ lần 2 đạt ${textCT(limit)}%</span>`
    : html`<span class="k-st bad text-wrap"
        >NH₃ lần 2 ngoài ${textCT(limit)}% — điều chỉnh trước khi bơm lên bồn tồn trữ</span
      >`
}

export function moTC(id?: string) {
  if (!mayOrRefuse(id ? 'edit' : 'create')) return
  // Taken once and handed on to luuTC, so that the filling is saved to the day on which its form
  // was opened, even if another day is chosen meanwhile.
  const day = TabLyTam._ngay
  const shown = findRow('tc', id)
  // An id without a row in the book ends here; otherwise an empty form would open under the
  // heading of an edit.
  if (id && !shown) return
  const rows = () => bookRows('tc') // the day may still be loading
  // Read outside body, so that a later call of body does not move the proposed time on.
  const time = shown ? shown.gioDay : timeNow()
  const transferTanks = Array.from({ length: N_TC }, (_, at) => [at + 1, `Bồn TC ${at + 1}`] as const)
  // A function, so that each call reads the rows and the cells anew. A new filling is offered the
  // count of rows plus one as its number, and the kind of the last row, or HA in an empty book. An
  // old row without a number or density gets a proposal as well.
  const body = () => [
    formCell('tStt', 'Thứ tự T.Chuyển', shown?.stt ?? rows().length + 1, { ...num, ...held('stt') }),
    formCell('tBonTC', 'Bồn trung chuyển', shown?.bonTC ?? 1, { type: 'select', options: transferTanks }),
    formCell('tLoai', 'Loại latex', shown?.loai ?? rows().at(-1)?.loai ?? 'HA', {
      type: 'select',
      options: LATEX_KINDS.map((one) => [one, tenLoai(one)]),
    }),
    formCell('tGio', 'Giờ đầy T.Chuyển', time, { type: 'time' }),
    formCell('tLit', 'Sản lượng (lít)', shown?.lit, { ...kg, ...held('lit') }),
    formCell('tTyTrong', 'Tỷ trọng (kg/lít)', shown?.tyTrong ?? TY_TRONG, { ...num, ...held('tyTrong') }),
    formCell('tKg', 'Khối lượng cân thực (kg)', shown?.kgTay, {
      ...kg,
      ...held('kgTay'),
      hint: 'trống = lít × tỷ trọng',
    }),
    formCell('tTsc', 'TSC nhanh (%)', shown?.tscNhanh, { ...num, ...held('tscNhanh') }),
    formCell('tNh3L1', 'NH₃ lần 1 (%)', shown?.nh3L1, { ...num, ...held('nh3L1') }),
    formHeading('Hóa chất bổ sung tại bồn trung chuyển'),
    html`<div class="col-12"><div class="card card-body" id="tCalc">${needsView()}</div></div>`,
    formCell('tNh3BS', 'NH₃ bổ sung (kg)', shown?.nh3BoSung, { ...num, ...held('nh3BoSung') }),
    formCell('tLaurat', 'Amoni laurat 10% (lít)', shown?.laurat, { ...num, ...held('laurat') }),
    formCell('tTmtd', 'TMTD-ZnO 25% (kg)', shown?.tmtd, { ...num, ...held('tmtd') }),
    formCell('tNh3L2', 'NH₃ lần 2 (%)', shown?.nh3L2, { ...num, ...held('nh3L2') }),
    html`<p class="col-12 m-0" id="tChk">${secondCheck()}</p>`,
    formCell('tBonTT', 'Bơm lên bồn tồn trữ', shown?.bonTT, {
      type: 'select',
      options: storageTankOptions(),
      wide: true,
    }),
    formCell('tCa', 'Ca trưởng (ký bàn giao)', shown ? shown.caTruong : signedInPerson().ten),
    id ? formCell('tNgay', 'Thuộc sổ ngày', day, { type: 'date' }) : nothing,
    formCell('tGhi', 'Ghi chú', shown?.ghiChu),
  ]
  // The save gets the row as it was when the form opened, to set the typed one against it. The new
  // fillings of a day share the key that ends in a slash.
  moModal(`${id ? 'Sửa' : 'Thêm'} lượt bồn trung chuyển — ${showDay(day)}`, body, {
    save: () => luuTC(id, shown, day),
    kept: `tc/${day}/${id ?? ''}`,
  })
}

/**
 * Reads the cells by their ids, so it needs the open form. An empty density becomes the usual one,
 * and a time that gioChuan cannot read becomes null, just as an empty one does.
 */
const typedRow = (): TransferRow => ({
  stt: numberIn('tStt'),
  bonTC: textIn('tBonTC'),
  loai: kindNow(),
  gioDay: gioChuan(valueIn('tGio')) || null,
  lit: amountIn('tLit'),
  tyTrong: numberIn('tTyTrong') ?? TY_TRONG,
  kgTay: amountIn('tKg'),
  tscNhanh: numberIn('tTsc'),
  nh3L1: numberIn('tNh3L1'),
  nh3BoSung: numberIn('tNh3BS'),
  laurat: numberIn('tLaurat'),
  tmtd: numberIn('tTmtd'),
  nh3L2: numberIn('tNh3L2'),
  bonTT: textIn('tBonTT'),
  caTruong: textIn('tCa'),
  ghiChu: textIn('tGhi'),
})

/**
 * Refusals come first, then the questions, then the writing. Each way out with false lies before
 * the first write, so the typed values can be put right and saved again.
 */
async function luuTC(id?: string, shown?: TransferRow, day = TabLyTam._ngay) {
  if (!mayOrRefuse(id ? 'edit' : 'create')) return false
  const row = typedRow()
  // The row has null both for no time and for an unreadable one, so the cell itself is asked: an
  // empty time may be saved, an unreadable one not.
  if (valueIn('tGio').trim() && !row.gioDay) return refuse('Giờ đầy không hợp lệ — gõ dạng 07:40')
  const problem = problemOf(row, shown, loById(shown?.loId))
  if (problem) return refuse(problem)

  const lots = await lotsOfTank(row.bonTT)
  const to = valueIn('tNgay') || day
  // If another day was chosen while the form was open, the loaded book is not the one of this
  // filling, and its rows must not be compared with it.
  const others = day === TabLyTam._ngay ? TabLyTam._doc.tc : undefined
  // One question at a time; the first no ends the save with nothing written.
  for (const question of questionsOf({ row, shown, day, to, now: thisMoment(), lots, others }))
    if (!(await ask(question))) return false

  // The ids are those of the lots that the questions were based on. A new filling gets its code
  // only here.
  const saved = await saveTransfer({ id: id ?? newCode('t'), row, shown, day, lots: lots.map((lot) => lot.id) })
  // Only a saved filling has the cell for its day, so a new one stays on the day of the form. The
  // typed values are written to the old day first, and the row is moved after that.
  const isMoved = !!id && to !== day
  const moved = isMoved && (await moveTransfer({ id, day, to }, `Lượt bồn trung chuyển sang ngày ${showDay(to)}`))

  const lot = saved?.result?.lot
  if (isMoved) saySaved(!!moved, `Đã chuyển sang sổ ngày ${showDay(to)}`)
  else saySaved(!!saved, lot ? `Đã lưu — cộng vào lô ${lot.code} (bồn ${lot.bon})` : 'Đã lưu')
  return true
}

async function xoaTC(id: string) {
  const day = TabLyTam._ngay
  const row = findRow('tc', id)
  // Who may remove this row needs no general right to delete; mayOrRefuse is asked only when
  // mayRemove says no.
  if (!row || !(mayRemove(row) || mayOrRefuse('delete'))) return
  // Checked before the question, so that nobody confirms a removal that the lot cannot bear.
  const less = belowNothing(loById(row.loId), row, 0)
  if (less) return showToast(less, 'error')
  const question = `Xoá lượt trung chuyển ${row.stt ?? ''} (${fmtKg(transferMass(row))} kg) ngày ${showDay(day)}? Lô bồn ${row.bonTT ?? ''} sẽ trừ tương ứng.`
  // The row goes along as it was when the question was put.
  await askAndRemove(
    question,
    async () => !!(await removeTransfer({ id, day, seen: row }, `Xoá lượt trung chuyển ${row.stt ?? ''}`)),
  )
}

// Registered by name, as others call these through the workbook; a new name here has to be changed
// there, too.
addToWorkbook({ moTC, luuTC, xoaTC })
