// The feed tanks of the day: latex gathered, sample before treatment (2A), what was added, sample of the feed (2B).
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask } from '#components/dialog'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import type { FeedBatch, AmmoniaKind, TruckRow } from '#records/latex-workbook'
import { ADDED_FIELDS, FEED_FIELDS } from '#records/latex-workbook-fields'
import { feedMass, restsOnTrucks, tanksCountedTwice } from '#sanxuat/lytam/core/balance'
import { kiemBo, type Verdict } from '#sanxuat/lytam/core/limits'
import { round } from '#utils/numbers'
import { fmtKg, showExact, showRounded } from '#sanxuat/lytam/core/numbers'
import { farFromNeeded, huongXuLyHo, nh3CanSac, nuocPhaLoang } from '#sanxuat/lytam/core/treatment'
import {
  indicatorsIn,
  amountIn,
  numberIn,
  rowButtons,
  printButton,
  addButton,
  formCell,
  noRows,
  textIn,
  bookHeading,
  valueIn,
  fillCell,
  moModal,
  refuse,
  formHeading,
} from '#sanxuat/lytam/cells'
import { REST_DAYS } from '#sanxuat/lytam/origin'
import {
  indicatorRow,
  indicatorCells,
  computedCell,
  indicatorHead,
  askAndRemove,
  saySaved,
  COUNTED_TWICE,
  verdictTag,
} from '#sanxuat/lytam/parts'
import { LATEX_KINDS, N_HO, specOf, tenLoai } from '#sanxuat/lytam/specification'
import { saveRow, deleteRow } from '#sanxuat/lytam/rows'
import { newCode } from '#utils/codes'
import {
  dayTrucksOfTank,
  addToWorkbook,
  mayOrRefuse,
  findRow,
  bookRows,
  mayRemove,
  type Row,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { addDays, showDay } from '#utils/dates'

/**
 * The form's live check and the cards both compare with this. The badge texts and the form's hints
 * spell out the 8 hours themselves, so a new limit has to be changed there too.
 */
const SETTLING_HOURS = 8 // of settling, at least
const fedTexts = { none: 'Chưa có KQ 2B', good: 'Nạp liệu đạt QTCN 5.3.3.1' }

/** What follows from a batch and the trucks that were emptied into its tank. */
export function batchFigures(batch: FeedBatch, trucks: Iterable<TruckRow> = Object.values(TabLyTam._doc.xe ?? {})) {
  // Without a second argument the trucks are those of the day that is open in the workbook, so the
  // result changes with the open day and not with the batch alone.
  const { kg, qk, trucks: tuXe } = feedMass(batch, trucks)
  // The sample 2B is judged by the feed limits of the batch's own kind, the treatment advice by
  // sample 2A. `langDu` has three states: 8 hours give true, 7.5 give false, and a missing time
  // gives null, which must not be read as too short.
  return {
    kg,
    qk,
    tuXe,
    nl: kiemBo(batch.nl, specOf(batch.loai).nap),
    /** Settled long enough; null: not entered. */
    langDu: batch.tgLangGio == null ? null : batch.tgLangGio >= SETTLING_HOURS,
    xl: huongXuLyHo(batch.tl, batch.loai),
  }
}

/**
 * The test is for null exactly; an undefined value would be shown as settled too briefly.
 */
const settled = (enough: boolean | null) =>
  enough === null
    ? nothing
    : html`<span class=${enough ? 'k-st ok' : 'k-st warn'}>${enough ? 'Lắng đủ 8 giờ' : 'Lắng chưa đủ 8 giờ'}</span>`

/**
 * One line for the card and for the open form, so both show the same verdict for the same values.
 */
const checks = (fed: Verdict, enough: boolean | null) => html`${verdictTag(fed, fedTexts)} ${settled(enough)}`

// ---- the book

/** "Nước 500 lít · NH₃ 21 kg": what was entered of a list. */
const entered = (parts: readonly (readonly [string, number | null | undefined, string])[]) =>
  parts
    .filter(([, value]) => value !== null && value !== undefined)
    .map(([name, value, unit]) => `${name} ${showExact(value)} ${unit}`)
    .join(' · ') || '–'

/**
 * `twice` holds tank numbers as text, hence the String() around `hoSo` at the warning. The warning
 * also needs a batch that rests on its trucks: one with weights of its own is not touched by
 * trucks being counted twice.
 */
const card = (batch: Row<'ho'>, twice: readonly string[]) => {
  const { kg, qk, tuXe, nl, langDu, xl } = batchFigures(batch)
  // A batch saved without additions gets an empty object, so the list of what was added comes out
  // as a dash and does not throw.
  const { hc = {} } = batch
  // The number of trucks is named beside the weight when no weight was typed and trucks were
  // found; a typed weight stands without it.
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">Hồ số ${batch.hoSo} · ${tenLoai(batch.loai)}</h3>
      <span>ly tâm ${showDay(batch.ngayLT)}</span>
      <span class="k-push">${rowButtons('Ho', batch.id)}</span>
    </div>
    <div class="card-body d-grid gap-2">
      <p class="m-0">
        Mủ nước <b>${showRounded(kg) || '–'}</b> kg${batch.kgMu == null && tuXe.n ? ` (${tuXe.n} xe)` : ''} · Quy khô
        <b>${showRounded(qk) || '–'}</b> kg
      </p>
      <div class="k-scroll">
        <table class="table k-table k-stack">
          <thead>
            ${indicatorHead('Mẫu')}
          </thead>
          <tbody>
            ${indicatorRow('2A — hồ tiếp liệu', batch.tl)}
            ${indicatorRow('2B — nạp liệu', batch.nl, specOf(batch.loai).nap)}
          </tbody>
        </table>
      </div>
      <p class="m-0">${xl.moTa}</p>
      <dl class="k-facts">
        <dt>Đã thêm</dt>
        <dd>
          ${entered([
            ['nước', hc.nuoc, 'lít'],
            ['NH₃', hc.nh3, 'kg'],
            ['DAHP', hc.dahp, 'kg'],
            ['TMTD/ZnO', hc.tmtd, 'kg'],
          ])}
        </dd>
        <dt>Thời gian</dt>
        <dd>
          ${entered([
            ['khuấy', batch.tgKhuayPh, 'phút'],
            ['lắng', batch.tgLangPh, 'phút'],
            ['sau xử lý khuấy', batch.tgKhuayGio, 'giờ'],
            ['lắng', batch.tgLangGio, 'giờ'],
          ])}
        </dd>
        ${
          batch.ghiChu
            ? html`<dt>Ghi chú</dt>
                <dd>${batch.ghiChu}</dd>`
            : nothing
        }
      </dl>
      <p class="m-0">${checks(nl, langDu)}</p>
      ${
        restsOnTrucks(batch) && twice.includes(String(batch.hoSo))
          ? html`<p class="m-0 text-danger">⚠ Có ${COUNTED_TWICE}.</p>`
          : nothing
      }
    </div>
  </section>`
}

export function view() {
  // Tank numbers are saved as text, so they are compared as numbers: tank 2 comes before tank 10.
  // Within a tank the centrifuging date decides; year-first dates sort rightly as text, and a
  // missing one counts as the earliest.
  const rows = bookRows('ho').sort(
    (a, b) => Number(a.hoSo) - Number(b.hoSo) || ((a.ngayLT ?? '') < (b.ngayLT ?? '') ? -1 : 1),
  )
  // Worked out once for the whole day and handed to each card, since it takes more than one batch
  // to see it.
  const twice = tanksCountedTwice(TabLyTam._doc)
  return html`${bookHeading('🛢️ Sổ theo dõi hồ tiếp liệu – nạp liệu', 'Phụ lục 3c', [
    addButton(() => moHo(), '+ Thêm hồ'),
    printButton('inHo'),
  ])}
  ${
    rows.length
      ? html`<div class="d-grid gap-3" style="grid-template-columns:repeat(auto-fit,minmax(min(100%,38rem),1fr))">
          ${rows.map((batch) => card(batch, twice))}
        </div>`
      : noRows(`Ngày ${showDay(TabLyTam._ngay)} chưa có hồ tiếp liệu nào được ghi.`)
  }`
}

// ---- a batch

const tankOptions = Array.from({ length: N_HO }, (_, at) => [at + 1, `Hồ số ${at + 1}`] as const)
const kindOptions = LATEX_KINDS.map((kind) => [kind, tenLoai(kind)] as const)
/**
 * Whatever is not 'LA' counts as 'HA', also an empty cell; that is the form's default as well.
 */
const kindNow = (): AmmoniaKind => (valueIn('hLoai') === 'LA' ? 'LA' : 'HA')
/**
 * Cells of this type are read back with numberIn, those of type `kg` with amountIn. The pairing
 * has to hold for each cell; the water cell counts litres but is a `kg` cell too.
 */
const num = { type: 'num' } as const
/**
 * The limits come from the field table of the records, so the form has no second set of its own.
 */
const held = (field: keyof FeedBatch) => bounds(FEED_FIELDS, field)
const kg = { type: 'kg' } as const

/** Water and ammonia by the calculator's cells. */
function calculated() {
  // An empty tank cell counts as tank 1, which is also what a new form offers.
  const trucks = dayTrucksOfTank(valueIn('hSo') || 1)
  const typed = amountIn('hKg')
  // A typed weight goes before the sum of the trucks, even a typed 0. With neither, the mass is
  // null and not 0, so that the view can ask for it.
  const m = typed ?? (trucks.n ? trucks.kg : null)
  const before = indicatorsIn('hTl_')
  const advice = huongXuLyHo(before, kindNow())
  // The target counts only while the advice is to dilute; a value left in the cell from before has
  // no effect otherwise.
  const wanted = advice.phaLoang ? numberIn('hDrcMuc') : null
  // A missing or zero target gives 0 litres without calling the formula, which divides by it. By
  // the formula printed in the form, 10,000 kg at 30 % brought down to 25 % takes 10,000 × 5 / 25
  // = 2,000 litres.
  const water = (wanted && nuocPhaLoang(m, before.drc ?? null, wanted)) || 0
  // Water has to be worked out first, because it needs ammonia as well. With those 2,000 litres,
  // 0.3 % measured and 0.5 % wanted: (10,000 × 0.2 + 2,000 × 0.5) / 100 = 30 kg.
  const ammonia = nh3CanSac(m, numberIn('hNh3Muc'), before.nh3, water)
  // `fromTrucks` is 0 beside a typed weight, so the view names trucks only where the mass came
  // from them.
  return { m, fromTrucks: typed === null ? trucks.n : 0, before, advice, wanted, water, ammonia }
}

/** The calculator. What was aimed at last time stands in its cells at first. */
function calculatorView({ drcMuc, nh3Muc }: NonNullable<FeedBatch['calc']> = {}) {
  const { m, fromTrucks, before, advice, wanted, water, ammonia } = calculated()
  const mass = m === null ? 'nhập KL mủ hoặc gán xe vào hồ' : `${fmtKg(m)}${fromTrucks ? ` (${fromTrucks} xe)` : ''}`
  // Water is 0 for several reasons, so they are told apart here in the order in which the user can
  // act on them: no dilution, no target, no measured DRC, then the amount.
  const litres = !advice.phaLoang
    ? 'không pha loãng'
    : !wanted
      ? 'nhập DRC sau pha loãng'
      : before.drc == null
        ? 'thiếu DRC 2A'
        : showRounded(water)
  // An emptied ammonia target goes back to 0.5. The button is blocked when there is neither water
  // nor an ammonia figure; an ammonia figure of 0 still leaves it open.
  return html`<div class="col-12">
    <div class="card" id="hCalc">
      <div class="card-body row g-2">
        <p class="col-12 m-0">${advice.moTa}</p>
        ${computedCell('hM', 'KL mủ nước dùng tính (kg ≈ lít)', mass)}
        ${
          advice.drcMuc
            ? formCell('hDrcMuc', 'DRC sau pha loãng (%)', drcMuc, { ...num, hint: advice.drcMuc.join('–') })
            : nothing
        }
        ${formCell('hNh3Muc', 'NH₃ yêu cầu (%)', nh3Muc ?? 0.5, {
          ...num,
          hint: '0,4–0,6',
          change: (value) => {
            if (!value.trim()) fillCell('hNh3Muc', 0.5)
          },
        })}
        ${computedCell('hVN', html`Nước pha loãng V<sub>N</sub> (lít)`, litres)}
        ${computedCell(
          'hNH3kg',
          'NH₃ cần sạc (kg)',
          ammonia === null
            ? '–'
            : `${showRounded(ammonia, 1)}${before.nh3 == null ? ' (chưa có NH₃ đo, tính từ 0)' : ''}`,
        )}
        <div class="col-12">
          ${button('↓ Điền vào hóa chất thêm', fillAmounts, { disabled: !water && ammonia === null })}
        </div>
        <p class="col-12 m-0 text-secondary">
          V<sub>N</sub> = m × (DRC 2A − DRC sau pha loãng) / DRC sau pha loãng · NH₃ = [m × (%yêu cầu − %đo) + V<sub
            >N</sub
          >
          × %yêu cầu] / 100
        </p>
      </div>
    </div>
  </div>`
}

/** The computed amounts into the cells of what was added; nothing is saved by it. */
function fillAmounts() {
  // Calculated anew from the cells at the moment of the click.
  const { water, ammonia } = calculated()
  // No water leaves the cell as it is, so an amount typed by hand stays. Ammonia differs: a
  // computed 0 is written, and only null leaves its cell alone.
  if (water) fillCell('hNuoc', Math.round(water))
  if (ammonia !== null) fillCell('hNh3', round(ammonia, 1))
  showToast('Đã điền lượng nước / NH₃ — kiểm tra lại trước khi lưu', 'success')
}

export function moHo(id?: string) {
  if (!mayOrRefuse(id ? 'edit' : 'create')) return
  // The day is fixed when the form opens and handed on to luuHo, so the batch goes into this day's
  // book even if another day is opened meanwhile.
  const day = TabLyTam._ngay
  const shown = findRow('ho', id)
  // An id whose row is gone opens nothing; otherwise the edit would turn into an empty form.
  if (id && !shown) return
  const { hc = {} } = shown ?? {}
  // A function, because the calculator and the 2B verdict read the cells of the form each time it
  // runs. A new batch is offered the day after production as its centrifuging date.
  const body = () => [
    formCell('hSo', 'Hồ số', shown?.hoSo ?? 1, { type: 'select', options: tankOptions }),
    formCell('hLoai', 'Sản phẩm dự kiến', shown?.loai ?? 'HA', { type: 'select', options: kindOptions }),
    formCell('hNgayLT', 'Ngày ly tâm', shown?.ngayLT ?? addDays(day, 1), {
      type: 'date',
      ...held('ngayLT'),
      hint: 'để truy xuất lô',
    }),
    formCell('hKg', 'Mủ nước (kg)', shown?.kgMu, { ...kg, ...held('kgMu'), hint: 'trống = cộng từ xe' }),
    formCell('hQk', 'Quy khô (kg)', shown?.qkMu, { ...kg, ...held('qkMu'), hint: 'trống = tự tính' }),
    formCell('hKhuayPh', 'TG khuấy (phút)', shown?.tgKhuayPh, { ...num, ...held('tgKhuayPh'), hint: '30–50' }),
    formCell('hLangPh', 'TG lắng (phút)', shown?.tgLangPh, { ...num, ...held('tgLangPh'), hint: '10–15' }),
    indicatorCells('hTl_', shown?.tl, '2A — Kiểm tra hồ tiếp liệu (trước xử lý)'),
    formHeading('Tự tính theo QTCN 5.3.2.3'),
    calculatorView(shown?.calc),
    formHeading('Lượng hóa chất thêm vào (lượng khô – kg) và thời gian'),
    formCell('hNuoc', 'Nước (lít)', hc.nuoc, { ...kg, ...bounds(ADDED_FIELDS, 'nuoc') }),
    formCell('hNh3', 'NH₃ (kg)', hc.nh3, { ...num, ...bounds(ADDED_FIELDS, 'nh3') }),
    formCell('hDahp', 'DAHP (kg)', hc.dahp, { ...num, ...bounds(ADDED_FIELDS, 'dahp'), hint: 'HD-NMVA-18' }),
    formCell('hTmtd', 'TMTD/ZnO (kg)', hc.tmtd, { ...num, ...bounds(ADDED_FIELDS, 'tmtd') }),
    formCell('hKhuayGio', 'TG khuấy (giờ)', shown?.tgKhuayGio, { ...num, ...held('tgKhuayGio'), hint: '1–1,5' }),
    formCell('hLangGio', 'TG lắng (giờ)', shown?.tgLangGio, { ...num, ...held('tgLangGio'), hint: '≥ 8' }),
    indicatorCells('hNl_', shown?.nl, '2B — Kiểm tra hồ nạp liệu (sau lắng ≥ 8 giờ)'),
    html`<p class="col-12 m-0" id="hNlChk">
      ${checks(kiemBo(indicatorsIn('hNl_'), specOf(kindNow()).nap), numberIn('hLangGio') === null ? null : numberIn('hLangGio')! >= SETTLING_HOURS)}
    </p>`,
    formCell('hGhi', 'Ghi chú', shown?.ghiChu, { wide: true }),
  ]
  // The key holds day and id, so each batch has its own; for a new one the part after the last
  // slash is empty.
  moModal(`${id ? 'Sửa' : 'Thêm'} hồ tiếp liệu — ngày SX ${showDay(day)}`, body, {
    save: () => luuHo(id, shown, day),
    kept: `ho/${day}/${id ?? ''}`,
  })
}

async function luuHo(id?: string, shown?: FeedBatch, day = TabLyTam._ngay) {
  // Asked again here, since luuHo is also reachable through the workbook without moHo.
  if (!mayOrRefuse(id ? 'edit' : 'create')) return false
  // Cells left empty for weight and dry weight are saved as such, which leaves the figures to the
  // trucks. `calc` keeps the two targets, and calculatorView starts from them next time.
  const row: FeedBatch = {
    hoSo: textIn('hSo'),
    loai: kindNow(),
    ngayLT: valueIn('hNgayLT'),
    kgMu: amountIn('hKg'),
    qkMu: amountIn('hQk'),
    tgKhuayPh: numberIn('hKhuayPh'),
    tgLangPh: numberIn('hLangPh'),
    tl: indicatorsIn('hTl_'),
    hc: { nuoc: amountIn('hNuoc'), nh3: numberIn('hNh3'), dahp: numberIn('hDahp'), tmtd: numberIn('hTmtd') },
    tgKhuayGio: numberIn('hKhuayGio'),
    tgLangGio: numberIn('hLangGio'),
    nl: indicatorsIn('hNl_'),
    ghiChu: textIn('hGhi'),
    calc: { drcMuc: numberIn('hDrcMuc'), nh3Muc: numberIn('hNh3Muc') },
  }
  const { hoSo, ngayLT, hc } = row
  if (!ngayLT) return refuse('Chọn ngày ly tâm của hồ (để truy xuất lô)')
  // Only a date that was changed is tested, so an old batch with an early date can still be
  // corrected elsewhere. With production on 2026-03-02, a new date of 2026-03-01 is refused and
  // 2026-03-02 passes.
  if (ngayLT !== shown?.ngayLT && ngayLT < day)
    return refuse(`Ngày ly tâm ${showDay(ngayLT)} trước ngày sản xuất ${showDay(day)}`)
  const late = `Ngày ly tâm ${showDay(ngayLT)} cách ngày sản xuất quá ${REST_DAYS} ngày: hồ sẽ không vào cân đối và truy xuất lô. Vẫn lưu?`
  // A late date is a question and not a refusal. Exactly REST_DAYS after production passes
  // unasked.
  if (ngayLT !== shown?.ngayLT && ngayLT > addDays(day, REST_DAYS) && !(await ask({ title: late, no: 'Sửa ngày' })))
    return false
  const { before, ammonia } = calculated()
  // The amount is questioned only if ammonia was measured in 2A and the amount differs from the
  // saved one, so correcting a note does not bring the same question back.
  const isTold = before.nh3 != null && hc?.nh3 !== shown?.hc?.nh3
  const far = isTold && farFromNeeded('NH₃ thêm', 'kg', hc?.nh3 ?? null, ammonia)
  if (far && !(await ask({ title: `${far}: có đúng không?`, yes: 'Vẫn lưu', no: 'Xem lại' }))) return false
  // The batch being edited is left out by its id; a new one has no id yet and is compared with all
  // rows. A second batch of the same tank and date is allowed once confirmed.
  const same = bookRows('ho').some((one) => one.id !== id && String(one.hoSo) === hoSo && one.ngayLT === ngayLT)
  const question = `Hồ số ${hoSo} đã có 1 mẻ cùng ngày ly tâm ${showDay(ngayLT)} trong sổ ngày này. Vẫn ghi thêm mẻ mới?`
  if (same && !(await ask({ title: question, yes: 'Ghi thêm mẻ' }))) return false
  // A new code is made only here, after the checks and questions. `shown` goes along as the row
  // the form started from.
  const sent = await saveRow('ho', id ?? newCode('h'), row, day, shown)
  saySaved(sent, `Đã lưu hồ số ${hoSo}`)
  return true
}

async function xoaHo(id: string) {
  const day = TabLyTam._ngay
  const row = findRow('ho', id)
  // mayOrRefuse runs only if mayRemove says no, so somebody who may remove this row is not met
  // with a refusal first.
  if (!row || !(mayRemove(row) || mayOrRefuse('delete'))) return
  // The deletion is handed over as a function to run after the answer, with the day named in the
  // question even if another is opened meanwhile.
  await askAndRemove(`Xoá hồ số ${row.hoSo} khỏi sổ ngày ${showDay(day)}?`, () => deleteRow('ho', id, day))
}

// The function names become the keys in the workbook, so renaming one also changes the name it is
// found by.
addToWorkbook({ _hoTinh: batchFigures, moHo, luuHo, xoaHo })
