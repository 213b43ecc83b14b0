// The book of the factory's laboratory: readings of each run, the results, and the averages of each sample.
import { usageNote } from '#components/page/narrow'
import { keepInSight } from '#components/page/frame'
import { html, nothing } from 'lit-html'
import { ask, askOnce } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { FAC, type Indicator, type LabRun } from '#records/latex-workbook'
import { showRounded } from '#sanxuat/lytam/core/numbers'
import { showDay } from '#utils/dates'
import {
  numberIn,
  rowButtons,
  printButton,
  addButton,
  formCell,
  noRows,
  textIn,
  bookHeading,
  valueIn,
  cellNumber,
  moModal,
  refuse,
  Refused,
} from '#sanxuat/lytam/cells'
import { applyAverages } from '#sanxuat/lytam/lab-averages'
import {
  doubtsOf,
  samplesOfDay,
  labSolutions,
  sampleAverages,
  OTHER_SAMPLE,
  problemOf,
  PTN,
  type Results,
  sampleOf,
  type TestKey,
  testOf,
  TEXT_READING,
  tinhPTN,
} from '#sanxuat/lytam/lab-tests'
import { workOf } from '#sanxuat/late-work'
import { askAndRemove, saySaved, whenDayKnown } from '#sanxuat/lytam/parts'
import { type Column, printTable } from '#sanxuat/lytam/print/columns'
import { printForm } from '#sanxuat/lytam/print/paper'
import { TEN_CT } from '#sanxuat/lytam/specification'
import { saveRow, changesOf, derivedFigures, deleteRow } from '#sanxuat/lytam/rows'
import { newCode } from '#utils/codes'
import {
  addToWorkbook,
  mayOrRefuse,
  findRow,
  bookRows,
  mayRemove,
  signedInPerson,
  mayDo,
  refNgay,
  type Row,
  TabLyTam,
} from '#sanxuat/lytam/workbook'
import { serverTimestamp } from '#utils/db'
import { round } from '#utils/numbers'
import { compareText } from '#utils/text'

/**
 * Shared by the book, a new run's form and both printed forms, so what is printed is the test on
 * the screen. An existing run goes by its own loai instead.
 */
let chosenTest: TestKey = 'drcxe'
export function chooseTest(test: TestKey) {
  chosenTest = test
  // A plain variable tells nobody that it changed, so the page must be drawn again by hand.
  redraw()
}

/**
 * filter makes a new array, which lets inOrder sort the result without disturbing the rows the
 * book gave.
 */
const runsOf = (test: string) => bookRows('ptn').filter(({ loai }) => loai === test)
/** As the book and its forms list them. */
const inOrder = (test: string) =>
  runsOf(test).sort((a, b) => compareText(a.tenMau, b.tenMau) || (a.lan ?? 0) - (b.lan ?? 0))

/** Up to four decimals. */
const short = (value: unknown) => (typeof value === 'number' ? cellNumber(round(value, 4)) : String(value ?? ''))
/**
 * An indicator without a label shows its own key.
 */
const nameOf = (key: Indicator) => TEN_CT[key] ?? key

// ---- the book

const chip = ([key, { ten, pl }]: [string, { ten: string; pl: string }]) => {
  // Counts the runs of this test on the day; a count of 0 is left off the tab.
  const count = runsOf(key).length
  const chosen = key === chosenTest
  return html`<button
    type="button"
    class=${chosen ? 'nav-link active' : 'nav-link'}
    aria-pressed=${String(chosen)}
    @click=${() => chooseTest(key as TestKey)}
  >
    ${ten} <small class="fw-normal">PL ${pl}${count ? ` · ${count}` : ''}</small>
  </button>`
}

function formulas() {
  // The help shows the concentrations now in force. While none is entered for KOH, it tells the
  // reader to type the KOH index itself.
  const { nHCl, cKOH } = labSolutions()
  return usageNote(
    html`<p class="text-secondary m-0">
      Gõ số đo gốc của từng lần thử — sổ tự tính kết quả, lấy trung bình các lần của cùng mẫu và điền vào nơi dùng mẫu
      đó. Công thức: TSC = (đĩa + latex sau sấy − đĩa) / latex × 100; DRC = khô / latex × 100; NH₃ = 1,7 × N(HCl
      ${showRounded(nHCl, 3)}) × V / m; KOH = 561 × c × V / (m ×
      TSC)${
        cKOH
          ? ` (c = ${showRounded(cKOH, 3)} N)`
          : html` — <b>chưa nhập nồng độ KOH ở ⚙ Thông số QTCN</b> nên gõ chỉ số KOH`
      };
      VFA, Mg, MST, độ nhớt gõ kết quả theo HD-QLCL.
    </p>`,
  )
}

/**
 * The input is locked without the right to edit, and saveTruckCoefficient checks the right again.
 * Saving follows the change event, not each key pressed.
 */
const coefficient = () =>
  html`<div class="k-bar align-items-center">
    <label for="ptnHeSo">Hệ số (ghi trên sổ 3a1):</label>
    <input
      class="form-control"
      style="width:10rem"
      id="ptnHeSo"
      autocomplete="off"
      ?disabled=${!mayDo('edit', 'ptn')}
      .value=${unlessTyped(TabLyTam._doc.ptnMeta?.heSo)}
      @change=${({ target }: Event) => saveTruckCoefficient((target as HTMLInputElement).value)}
    />
  </div>`

function table(runs: Row<'ptn'>[]) {
  // Head and rows both run through these two lists, which keeps the cells under their headings.
  // Each entry of kq takes two columns: the run's own result and the average of its sample.
  const { nhap, kq } = testOf(chosenTest)
  // Worked out from the runs passed in and keyed by sampleOf, so every run of a sample shows the
  // same average.
  const averages = sampleAverages(runs)
  return html`<div class="card k-scroll">
    <table class="table table-hover k-table m-0">
      <thead>
        <tr>
          <th>Mẫu</th>
          <th class="k-num">Lần</th>
          ${nhap.map(([key, label]) => html`<th class=${key === TEXT_READING ? '' : 'k-num'}>${label}</th>`)}
          ${kq.map(
            (key) =>
              html`<th class="k-num">${nameOf(key)}</th>
                <th class="k-num">TB ${nameOf(key)}</th>`,
          )}
          <th>Người test</th>
          <th class="k-end k-acts"></th>
        </tr>
      </thead>
      <tbody>
        ${runs.map(
          (run) =>
            html`<tr>
              <td>${run.tenMau}</td>
              <td class="k-num">${run.lan}</td>
              ${nhap.map(([key]) => html`<td class=${key === TEXT_READING ? '' : 'k-num'}>${short(run[key])}</td>`)}
              ${kq.map(
                (key) =>
                  html`<td class="k-num">${short(run.kq?.[key])}</td>
                    <td class="k-num"><b>${short(averages[sampleOf(run)]?.[key])}</b></td>`,
              )}
              <td>${run.nguoiTest}</td>
              <td class="k-end k-acts">${rowButtons('PTN', run.id)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
}

/**
 * For these tests the book offers the register only, without the button for the sheet of results.
 */
const noSheet: readonly TestKey[] = ['drcxe', 'drc', 'mg']

export function view() {
  const runs = inOrder(chosenTest)
  const { ten } = PTN[chosenTest]
  // The coefficient belongs to drcxe alone and lives in the day's document, so its field waits
  // until that document is marked as loaded.
  return html`<nav class="k-tabs nav nav-pills" aria-label="Phép thử" ${keepInSight()}>
      ${Object.entries(PTN).map(chip)}
    </nav>
    ${bookHeading('🔬 Phòng kiểm nghiệm nhà máy — sổ & phiếu kết quả', 'Phụ lục 3a1–3a14', [
      addButton(() => moPTN(), '+ Thêm lần thử'),
      printButton('inPTNSo', '🖨 In sổ'),
      noSheet.includes(chosenTest) ? nothing : printButton('inPTNPhieu', '🖨 In phiếu KQ'),
    ])}
    ${formulas()} ${chosenTest === 'drcxe' && TabLyTam._docOk ? coefficient() : nothing}
    ${runs.length ? table(runs) : noRows(`Ngày ${showDay(TabLyTam._ngay)} chưa có lần thử ${ten}.${mayDo('create') ? ' Bấm "+ Thêm lần thử".' : ''}`)}`
}

// ---- one run

/** The readings in the open form. */
const typedReadings = (test: string) =>
  Object.fromEntries(
    testOf(test).nhap.map(([key]) => [key, key === TEXT_READING ? textIn(`km_${key}`) : numberIn(`km_${key}`)]),
  )

/**
 * A run being corrected is previewed with the solutions kept on it; the default, today's
 * solutions, serves new runs and those that kept none. A result of 0 is shown as such, and only a
 * missing one becomes a dash.
 */
const resultLine = (test: string, solutions = labSolutions() as LabRun['chuan']) => {
  const results = tinhPTN(test, typedReadings(test), solutions)
  return html`<p class="col-12 m-0" role="status">
    Kết quả lần này:
    ${testOf(test).kq.map(
      (key, at) => html`${at ? ' · ' : ''}${nameOf(key)} <b>${results[key] == null ? '—' : short(results[key])}</b>`,
    )}
  </p>`
}

/**
 * Opens the form for a new run, or for the one with the given id. What is captured here (day,
 * test, run and sample names) goes on to luuPTN, so saving does not depend on what the page shows
 * by then.
 */
export function moPTN(id?: string) {
  if (!mayOrRefuse(id ? 'edit' : 'create', 'ptn')) return
  // Held fast at opening: the run is stored on this day even if the workbook moves to another
  // while the form is open.
  const day = TabLyTam._ngay
  const shown = findRow('ptn', id)
  // An id was given but its run is not among the day's rows; going on would show an empty form
  // under the title of a correction.
  if (id && !shown) return
  const test = shown?.loai ?? chosenTest
  // The last run in the book's own order, before any sorting. It lends a new run its sample and
  // its inspector.
  const latest = runsOf(test).at(-1)
  const { ten, nhap } = testOf(test)
  const samples = samplesOfDay(test, TabLyTam._doc, TabLyTam._lots)
  // A sample that is no longer offered (its lot is finished) stays that of its runs.
  if (shown && !samples.some(([key]) => key === shown.mau)) samples.unshift([shown.mau, shown.tenMau ?? shown.mau])
  // A new run repeats the latest sample only if that is still on offer; otherwise nothing is
  // chosen. A match also proves that latest exists.
  const first = shown?.mau ?? (samples.some(([key]) => key === latest?.mau) ? latest!.mau : '')
  let drawn = false
  const body = () => {
    // On the first drawing the form has no fields to read yet, so the starting sample is used.
    // Later drawings read the select, which lets the name field and the attempt number follow the
    // choice.
    const sample = drawn ? valueIn('pMau') : first
    drawn = true
    // With two runs of the chosen sample in the book, a new one is offered as 3. A run being
    // corrected keeps its number.
    const next = shown?.lan ?? runsOf(test).filter(({ mau }) => mau === sample).length + 1
    return [
      formCell('pMau', 'Mẫu', first, { type: 'select', options: [['', '— chọn mẫu —'], ...samples], wide: true }),
      formCell('pTen', 'Tên mẫu (khi chọn Khác)', shown?.mau === OTHER_SAMPLE ? shown.tenMau : '', {
        disabled: sample !== OTHER_SAMPLE,
      }),
      formCell('pLan', 'Lần thử', next, { type: 'num' }),
      nhap.map(([key, label]) =>
        formCell(`km_${key}`, label, shown?.[key], { type: key === TEXT_READING ? 'text' : 'num' }),
      ),
      formCell('pNguoi', 'Người test', shown ? shown.nguoiTest : signedInPerson().ten),
      formCell('pKiem', 'Kiểm tra viên', shown ? shown.kiemTra : latest?.kiemTra),
      formCell('pGhi', 'Ghi chú', shown?.ghiChu, { wide: true }),
      resultLine(test, shown?.chuan),
    ]
  }
  moModal(`${id ? 'Sửa' : 'Thêm'} lần thử ${ten} — ${showDay(day)}`, body, {
    // The key for what is kept names the day, the test and the run, so entries for different runs
    // do not mix; a new run has an empty last part.
    save: () => luuPTN(id, test, { day, shown, names: new Map(samples) }),
    kept: `ptn/${day}/${test}/${id ?? ''}`,
  })
}

/** Two people may mend different readings of one run. */
function resultsOf(run: LabRun) {
  // The run's own solution comes first, and today's is used only when it has none.
  const kq: Results = tinhPTN(run.loai, run as unknown as Record<string, unknown>, run.chuan ?? labSolutions())
  const problem = problemOf(kq)
  // A result that cannot stand is thrown as Refused, so no caller gets a kq with a known problem.
  if (problem) throw new Refused(problem)
  return { kq }
}
/**
 * Asks whether a reading of this test, or an extra field named by the caller, is among the
 * changes. The field's presence decides, so a reading that was cleared counts too.
 */
const isMeasuredAnew = (run: LabRun, before: LabRun, ...more: string[]) =>
  [...testOf(run.loai).nhap.map(([key]) => key), ...more].some((key) => key in changesOf(run, before))
/** Runs from before their solution was kept hold their result when only a note is corrected. */
derivedFigures.ptn = (run, stored) => (stored && !isMeasuredAnew(run, stored, 'kq', 'chuan') ? {} : resultsOf(run))

/**
 * The run with its result. Since it was first stored the laboratory may titrate with another solution: only who corrects the run
 * knows whether the former one had been entered wrongly.
 */
async function reckoned(typed: LabRun, stored: LabRun | undefined): Promise<LabRun> {
  // The solution is written over the typed run and the result over both, so the stored kq always
  // belongs to the stored chuan.
  const by = (chuan: LabRun['chuan']) => ({ ...typed, chuan, ...resultsOf({ ...typed, chuan }) })
  const now = by({ ...labSolutions() })
  // No choice is offered when there is nothing to compare: a new run, a run without a result, or
  // changed readings whose former solution is unknown.
  if (!stored?.kq || (!stored.chuan && isMeasuredAnew(typed, stored))) return now
  // With a kept solution, the corrected readings are reckoned again by it. Without one, only other
  // fields can have changed here, so the old result is carried over.
  const before: LabRun = stored.chuan ? by(stored.chuan) : { ...typed, kq: stored.kq }
  // When both ways give the same result there is nothing to ask, and the run keeps its former
  // solution.
  if (!isMeasuredAnew(now, before, 'kq')) return before
  const said = ({ kq = {} }: LabRun) =>
    testOf(typed.loai)
      .kq.map((key) => `${nameOf(key)} ${short(kq[key]) || '—'}`)
      .join(' · ')
  // By the formula in the help, 5 of HCl on a mass of 2 gives NH₃ 0.425 at N 0.1 and 0.4675 at N
  // 0.11; such a difference is put to the user with both figures.
  const anew = await ask({
    title: 'Tính lại kết quả?',
    text: `Theo dung dịch chuẩn lúc thử: ${said(before)}. Theo nồng độ hiện nay: ${said(now)}.`,
    yes: 'Tính lại',
    no: 'Giữ theo lúc thử',
  })
  // Any answer but yes keeps the result of the time of the test.
  return anew ? now : before
}

/**
 * What the form knew when it was opened, handed over so that saving works from the same day, run
 * and list of samples.
 */
interface Open {
  day: string
  shown?: Row<'ptn'>
  names: ReadonlyMap<string, string>
}

/**
 * Checks the input, reckons the result, asks about doubts, stores the run and then renews the
 * averages. A "no" to the doubts ends it before anything is written.
 */
export async function luuPTN(id: string | undefined, test: string, { day, shown, names }: Open) {
  if (!mayOrRefuse(id ? 'edit' : 'create', 'ptn')) return false
  const sample = valueIn('pMau')
  if (!sample) return refuse('Chọn mẫu')
  // For the free sample the typed name counts; for others the name the list showed, or the key if
  // the list lacks it.
  const sampleName = sample === OTHER_SAMPLE ? textIn('pTen') : (names.get(sample) ?? sample)
  if (!sampleName) return refuse('Ghi tên mẫu')
  const typed = {
    loai: test,
    mau: sample,
    tenMau: sampleName,
    lan: numberIn('pLan'),
    nguoiTest: textIn('pNguoi'),
    kiemTra: textIn('pKiem'),
    ghiChu: textIn('pGhi'),
    ...typedReadings(test),
  }
  // Must come before the doubts, which compare the final result with the sample's other runs, and
  // the user may still choose between two results here.
  const run = await reckoned(typed as LabRun, shown)
  // The run under correction is left out, or it would be compared with its own former value.
  const others = runsOf(test).filter((one) => one.id !== id && sampleOf(one) === sampleOf(run))
  if (!(await askOnce(doubtsOf(run.kq ?? {}, others), names))) return false
  const sent = await saveRow('ptn', id ?? newCode('p'), run, day, shown)
  saySaved(sent, `Đã lưu ${testOf(test).ten} — ${sampleName}`)
  // Both samples are passed because a correction may move the run: going from sample A to B
  // changes the averages of both.
  await apply([sample, shown?.mau], day, 'Lỗi lưu', shown)
  return true
}

/** The run itself is stored; what fails here is done again with the sample's next run. */
async function apply(samples: (string | undefined)[], day: string, failure: string, gone?: LabRun) {
  try {
    // Awaited inside the try, so a failure ends in a message and luuPTN still reports the run as
    // saved.
    await applyAverages(samples, day, gone)
  } catch (error) {
    console.error('[LyTam] lab', error)
    showToast(`${failure}: ${reasonOf(error)}`, 'error')
  }
}

export async function xoaPTN(id: string) {
  const run = findRow('ptn', id)
  // The right to remove this very run is tried first. Only without it is the general right asked
  // for, so no refusal appears to someone who may remove the run.
  if (!run || !(mayRemove(run, 'ptn') || mayOrRefuse('delete', 'ptn'))) return
  // Taken before the question is put, so that the deletion and the averages concern the same day
  // whatever happens while it is open.
  const day = TabLyTam._ngay
  const question = `Xoá lần thử ${testOf(run.loai).ten} của ${run.tenMau ?? ''}? (Giá trị đã điền vào nơi dùng sẽ tính lại theo các lần còn lại)`
  // The averages are renewed only after a confirmed deletion. The removed run is passed along,
  // since it can no longer be found in the book.
  if (await askAndRemove(question, () => deleteRow('ptn', id, day))) await apply([run.mau], day, 'Lỗi xoá', run)
}

/**
 * All that the write needs comes in as plain values, including the day, so the work does not look
 * at the page when it runs.
 */
const saveCoefficient = workOf('heSo', async (transaction, { day, heSo }: { day: string; heSo: string | null }) => {
  const stamps = { factory: FAC, ngay: day, updatedAt: serverTimestamp(), updatedBy: signedInPerson().uid } as const
  // Merging leaves the other fields of the day's document alone. A cleared coefficient is written
  // as null, which replaces the old value.
  transaction.set(refNgay(day), { ...stamps, ptnMeta: { heSo } }, { merge: true })
})

export async function saveTruckCoefficient(text: string) {
  if (!mayOrRefuse('edit', 'ptn')) return
  // Blank text becomes null, and the day is read before the first await, so a change of day cannot
  // redirect the write.
  const [day, heSo] = [TabLyTam._ngay, text.trim() || null]
  try {
    const title = `Hệ số DRC xe ngày ${showDay(day)}: ${heSo ?? 'trống'}`
    saySaved(!!(await saveCoefficient({ day, heSo }, title)), 'Đã lưu hệ số')
  } catch (error) {
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
  }
}

// ---- the paper

const sampleColumn: Column<LabRun> = { head: 'Mẫu', cell: ({ tenMau }) => tenMau }
const runColumn: Column<LabRun> = { head: 'Lần', look: 'c', cell: ({ lan }) => lan }
/**
 * The same short form as on the screen, so paper and book show equal figures.
 */
const readingColumns = (test: string): Column<LabRun>[] =>
  testOf(test).nhap.map(([key, label]) => ({ head: label, look: 'r', cell: (run) => short(run[key]) }))

/**
 * Used by both the register and the sheet. Averages are taken over the runs given, so pass all
 * runs of a sample; with results 10 and 12 missing one another, each would stand as its own
 * average.
 */
function columnsOfResults(test: string, runs: readonly LabRun[]): Column<LabRun>[] {
  const averages = sampleAverages(runs)
  return testOf(test).kq.flatMap((key): Column<LabRun>[] => [
    { head: nameOf(key), look: 'r', cell: (run) => short(run.kq?.[key]) },
    { head: `TB ${nameOf(key)}`, look: 'r', cell: (run) => short(averages[sampleOf(run)]?.[key]) },
  ])
}

/** The register: every run of the day with its readings. */
export function inPTNSo() {
  const { ten, pl } = PTN[chosenTest]
  const runs = inOrder(chosenTest)
  // A day without ptnMeta gives no coefficient, and the line above the table is then left out.
  const { heSo } = TabLyTam._doc.ptnMeta ?? {}
  return printForm(`Phụ lục ${pl}`, `SỔ KIỂM NGHIỆM – ${ten.toUpperCase()}`, `Ngày ${showDay(TabLyTam._ngay)}`, [
    chosenTest === 'drcxe' && heSo ? html`<div class="line">Hệ số: <b>${heSo}</b></div>` : nothing,
    printTable<LabRun>(
      [
        sampleColumn,
        runColumn,
        ...readingColumns(chosenTest),
        ...columnsOfResults(chosenTest, runs),
        { head: 'Người test', cell: ({ nguoiTest }) => nguoiTest },
        { head: 'Kiểm tra viên', cell: ({ kiemTra }) => kiemTra },
        { head: 'Ghi chú', cell: ({ ghiChu }) => ghiChu },
      ],
      runs,
    ),
  ])
}

/** The sheet of results: what each sample has, for who asked for it. */
export function inPTNPhieu() {
  const { ten, pl } = PTN[chosenTest]
  // One row for each run, not for each sample: the average is repeated beside every run of its
  // sample.
  const runs = inOrder(chosenTest)
  return printForm(
    `Phụ lục ${pl}`,
    `PHIẾU KẾT QUẢ KIỂM NGHIỆM – ${ten.toUpperCase()}`,
    `Ngày ${showDay(TabLyTam._ngay)}`,
    printTable<LabRun>([sampleColumn, runColumn, ...columnsOfResults(chosenTest, runs)], runs),
    ['Người thử nghiệm', 'Kiểm tra viên'],
    true,
  )
}

// The names with an underscore are how the workbook knows functions that are called otherwise
// here. Only the two printed forms are wrapped in whenDayKnown.
addToWorkbook({
  moPTN,
  luuPTN,
  xoaPTN,
  _ptnChon: chooseTest,
  _luuHeSo: saveTruckCoefficient,
  _apKQ: applyAverages,
  inPTNSo: whenDayKnown(inPTNSo),
  inPTNPhieu: whenDayKnown(inPTNPhieu),
})
