// The monthly report to the parent group: tonnes and samples by factory, and the results of each grade.
import { html } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { gradeLabel } from '#chatluong/statistics/core/company-report'
import {
  addToPool,
  productRows,
  factoryCells,
  type FactoryFigures,
  indicatorColumns,
  noFigures,
  Pool,
  RH_COLS,
} from '#chatluong/statistics/core/group-report'
import { svrIndicators } from '#chatluong/terms/core/indicators'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { loadLibrary } from '#chatluong/frame/libraries'
import { showReportPreview } from '#chatluong/frame/preview'
import { addMonths, lastDay, thisMonth, yearsBack } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { BaoCaoExcel, type ReportColumn, type ReportRow, type ReportSheet } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { byValue, type Format, tellFailure } from './statistics-company'
import {
  type CountedLot,
  countedLots,
  dataLoaded,
  mostCounted,
  remarks,
  sampleCounts,
  samplesProduced,
} from './statistics-period'
import { printedReport } from './statistics-printed'

// ---- what people add by hand

const KEPT = 'bcTapDoanCfg'
/**
 * The name under which a text is kept on the device, then the id of its input and its label. The
 * ids tie the form to `exportAsAsked`, which reads the inputs by them.
 */
const fields = {
  exceptTons: ['_rExcept', 'Ngoại lệ khai thêm (tấn)'],
  slt: ['_rSlt', 'Mủ tạp: sản lượng (tấn)'],
  srt: ['_rSrt', 'Mủ tạp: rớt hạng (tấn)'],
  sln: ['_rSln', 'Mủ nước: sản lượng (tấn)'],
  srn: ['_rSrn', 'Mủ nước: rớt hạng (tấn)'],
  eval1: ['_rEval1', 'Đánh giá 1'],
  eval2: ['_rEval2', 'Đánh giá 2'],
  eval3: ['_rEval3', 'Đánh giá 3'],
} as const
type Added = Record<keyof typeof fields, string>
const keys = Object.keys(fields) as (keyof Added)[]
/**
 * An empty object when nothing was kept yet, so callers can take fields out of it at once.
 */
const kept = () => deviceValue<Partial<Added>>(KEPT) ?? {}

/**
 * Reads what the device keeps, not the form, so the texts must be stored before the summary is
 * built. They are only written below the table and change none of its sums.
 */
function addedNotes() {
  const { exceptTons, slt, srt, sln, srn, eval1, eval2, eval3 } = kept()
  // Leaves out the half that is blank: with 120 made and nothing failed it says "Mủ tạp: sản lượng
  // 120 tấn". With both blank it gives '', which the filter below removes.
  const latex = (name: string, made = '', failed = '') => {
    const said = [made && `sản lượng ${made} tấn`, failed && `rớt hạng ${failed} tấn`].filter(Boolean)
    return said.length ? `${name}: ${said.join(', ')}` : ''
  }
  return [
    exceptTons && `Ngoại lệ khai thêm: ${exceptTons} tấn`,
    latex('Mủ tạp', slt, srt),
    latex('Mủ nước', sln, srn),
    ...[eval1, eval2, eval3].map((text) => text && `Đánh giá: ${text}`),
  ].filter((note): note is string => !!note)
}

// ---- the sheets

const PASS = 'dat'
const FAILED = 'rh'

/**
 * Sums stay unrounded here; `factoryCells` rounds them when it writes the row. The same function
 * serves one factory and all of them together.
 */
function figuresOf(counted: readonly CountedLot[]): FactoryFigures {
  const found = noFigures()
  for (const { lot, tons, outcome, target, tcvn } of counted) {
    // One number of samples stands for the lot and goes unchanged into each group it belongs to.
    const sample = mostCounted(sampleCounts(lot.key!), 'samples')
    const into = (name: string) => (found.rhByGrade[name] = (found.rhByGrade[name] ?? 0) + tons)
    found.totalTons += tons
    found.totalMau += sample
    if (outcome === 'pass') {
      found.passTCCS_mau += sample
      found.passTCCS_tons += tons
    }
    // Judged apart from `outcome`: a lot that fell out of its grade can still count here, so these
    // columns do not add up to the total.
    if (tcvn) {
      found.passTCVN_mau += sample
      found.passTCVN_tons += tons
    }
    // Exceptions share the record with the grades reached, under a name that `factoryCells` looks
    // up by itself. They count in the totals but not among the downgraded.
    if (outcome === 'nl') into('ngoaile')
    if (outcome !== 'rh') continue
    found.rhMau += sample
    found.rhTons += tons
    // A downgraded lot must carry the grade it fell to. Its tonnes get a column only if that name
    // is spelled as in `RH_COLS`; the sum of downgraded tonnes has them in either case.
    into(target!)
  }
  return found
}

/**
 * Each factory once, in reverse alphabetical order, the same for the summary and the details.
 */
const namesOf = (counted: readonly CountedLot[]) => [...new Set(counted.map(({ factory }) => factory))].sort().reverse()

function summary(counted: readonly CountedLot[], period: string): ReportSheet {
  const names = namesOf(counted)
  const pair = (nhom: string): ReportColumn[] => [
    { ten: 'Số mẫu', nhom, rong: 7, kieu: 'so' },
    { ten: 'Tấn', nhom, rong: 9, kieu: 'so2' },
  ]
  // The 21 columns must keep the order of `factoryCells`. The total row uses the same cells over
  // all lots, with its first two replaced by null because the label takes their place.
  return {
    sheet: 'Tong hop',
    huong: 'ngang',
    tieuDe: 'BÁO CÁO CHẤT LƯỢNG CAO SU SVR CHẾ BIẾN',
    phuDe: period,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Nhà máy', rong: 12, kieu: 'chu' },
      { ten: 'Chế biến (tấn)', rong: 10, kieu: 'so2' },
      ...pair('Đã kiểm nghiệm'),
      ...pair('Đạt TCCS 112:2022/NORTANE'),
      ...pair('Đạt TCVN 3769:2016'),
      ...pair('Rớt hạng (RH)'),
      ...RH_COLS.map((ten): ReportColumn => ({ ten, nhom: 'Rớt xuống hạng (tấn)', rong: 8, kieu: 'so2' })),
      { ten: 'Ngoại lệ (tấn)', rong: 8, kieu: 'so2' },
      { ten: 'Ghi chú', rong: 10, kieu: 'chu' },
    ],
    dong: names.map((name, at) =>
      factoryCells(at + 1, name, figuresOf(counted.filter(({ factory }) => factory === name))),
    ),
    tong: { nhan: 'TỔNG CỘNG', gia: [null, null, ...factoryCells(null, '', figuresOf(counted)).slice(2)] },
    ghiChu: [...addedNotes(), ...remarks(counted)],
    ky: ['LẬP BIỂU', 'PHÒNG QLCL'],
  }
}

/** Each factory with its products; `downgrade` names the lots that missed their grade. */
function details(counted: readonly CountedLot[], period: string, downgrade = ''): ReportSheet | undefined {
  // An empty `downgrade` asks for the lots that passed. Any other text asks for the downgraded
  // ones and is also printed as the label of their second row.
  const bucket = downgrade ? FAILED : PASS
  const wanted = counted.filter(({ outcome }) => (downgrade ? outcome === 'rh' : outcome === 'pass'))
  // No sheet rather than an empty one; `exportMonths` drops what is undefined.
  if (!wanted.length) return undefined
  // Filled completely before a row is made, since each row needs the results of all lots of its
  // factory and grade.
  const pool = new Pool()
  for (const { factory, grade, lot, tons } of wanted) {
    const entry = pool._poolBucket(factory, grade, bucket)
    addToPool(entry, lot)
    // The pool gathers only results by itself. Without samples in the entry, `productRows` would
    // leave the cells of its results empty.
    entry.mau += mostCounted(sampleCounts(lot.key!), 'samples')
    entry.tons += tons
  }
  const rows: ReportRow[] = []
  for (const name of namesOf(wanted)) {
    rows.push({ cong: `Nhà máy ${name}` })
    // Taken from this factory's lots, so each grade found here has an entry in the pool.
    const grades = [...new Set(wanted.filter(({ factory }) => factory === name).map(({ grade }) => grade))]
    // The numbering starts at 1 again for each factory.
    for (const [at, grade] of grades.sort(byValue).entries())
      rows.push(...productRows(at + 1, gradeLabel(grade), pool.find(name, grade, bucket), downgrade))
  }
  // Shared by both layouts, which place them differently: after the note for lots that passed,
  // before the unit for downgraded ones. This has to match the cells that `productRows` puts
  // before the indicators.
  const [samples, tons] = [
    { ten: 'Số mẫu', rong: 7, kieu: 'so' },
    { ten: 'Tấn', rong: 9, kieu: 'so2' },
  ] as const
  return {
    sheet: downgrade ? 'SVR rot hang' : 'SVR dat hang',
    huong: 'ngang',
    tieuDe: `KẾT QUẢ KIỂM NGHIỆM CAO SU SVR ${downgrade ? 'RỚT HẠNG' : 'ĐẠT HẠNG'}`,
    phuDe: period,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Sản phẩm', rong: 11, kieu: 'chu' },
      ...(downgrade
        ? [samples, tons, { ten: 'ĐVT', rong: 5, kieu: 'ma' } as const]
        : [{ ten: 'Ghi chú', rong: 7, kieu: 'chu' } as const, samples, tons]),
      ...indicatorColumns,
    ],
    dong: rows,
    ky: ['LẬP BIỂU', 'PHÒNG QLCL'],
  }
}

const reportTypes = [
  { value: 'all', label: 'Tổng hợp và chi tiết' },
  { value: 'summary', label: 'Chỉ bảng tổng hợp' },
  { value: 'details', label: 'Chỉ bảng chi tiết' },
]

/**
 * Without `last` it reports one month. Both months lie in the same `year`, so a period cannot run
 * over New Year.
 */
async function exportMonths(first: number, year: number, format: Format, type = 'all', last = first) {
  const two = (month: number) => String(month).padStart(2, '0')
  const counted = await countedLots(`${year}-${two(first)}-01`, lastDay(`${year}-${two(last)}`))
  // Months 3 to 5 give "03-05", one month just "03"; the same text goes into the title, the file
  // name and the message.
  const months = first === last ? two(first) : `${two(first)}-${two(last)}`
  if (!counted.length) return showToast(`Không có lô SVR nào trong tháng ${months}/${year}`, 'warning')
  const period = `Tháng ${months} năm ${year} (theo ngày sản xuất)`
  // 'all' matches neither exclusion and gets up to three sheets. The filter removes both the kinds
  // not asked for and the details without lots.
  const sheets = [
    type !== 'details' && summary(counted, period),
    type !== 'summary' && details(counted, period),
    type !== 'summary' && details(counted, period, 'Rớt hạng'),
  ].filter((sheet): sheet is ReportSheet => !!sheet)
  // Reached when only details were asked for and no lot has passed or been downgraded. The summary
  // is made even then.
  if (!sheets.length) return showToast('Chưa có lô nào đủ kết quả để xếp loại', 'warning')
  if (format === 'pdf') return showReportPreview(printedReport(sheets))
  await loadLibrary('excel')
  if (await BaoCaoExcel.xuatNhieu({ tenTep: `BaoCaoTapDoan_T${months}_${year}.xlsx`, trang: sheets }))
    showToast('Đã xuất Excel!', 'success')
}

// ---- the dialog

/** One month without a last one; the two in the order of the year. */
export const monthsAsked = (first: number, last: number): [number, number] =>
  last ? [Math.min(first, last), Math.max(first, last)] : [first, first]

function exportAsAsked(format: Format, dialog: Dialog) {
  // An input that is not found reads as blank, like one left empty.
  const text = (id: string) => dialog.element.querySelector<HTMLInputElement>(`#${id}`)?.value.trim() ?? ''
  // A blank last month becomes 0, which `monthsAsked` takes as one month only. Months given the
  // wrong way round, 5 and 3, become 3 and 5.
  const [first, last] = monthsAsked(Number(text('_rptMonth')), Number(text('_rptMonthEnd')))
  const [year, type] = [Number(text('_rptYear')), text('_rptType')]
  // Has to come before the export, because `addedNotes` reads these texts back from the device.
  // Blank ones are stored too, so clearing a field also removes its note from later reports.
  keepOnDevice(KEPT, Object.fromEntries(keys.map((key) => [key, text(fields[key][0])])))
  // Closed only after all inputs have been read from its element.
  dialog.close()
  void tellFailure(exportMonths(first, year, format, type, last))
}

export function exportBCTapDoan() {
  const stored = kept()
  // The month before this one is proposed, with its own year: in January that is December of the
  // last year.
  const before = addMonths(thisMonth(), -1)
  const months = Array.from({ length: 12 }, (_, at) => ({ value: String(at + 1), label: `Tháng ${at + 1}` }))
  const years = yearsBack()
  // The fields keep what is typed: a redraw changes nothing in them.
  const select = (id: string, label: string, options: unknown) =>
    selectField(id, label, options, undefined, { look: 'col-6' })
  // Marks the proposed option in the markup itself, as these fields have no handler that keeps the
  // choice elsewhere.
  const chosen = (items: readonly { value: string; label: string }[], own: string) =>
    items.map(({ value, label }) => html`<option value=${value} ?selected=${value === own}>${label}</option>`)
  const field = (key: keyof Added) => {
    const [id, label] = fields[key]
    const wide = key.startsWith('eval')
    return html`<div class=${wide || key === 'exceptTons' ? 'col-12' : 'col-6'}>
      <label class="form-label" for=${id}>${label}</label>
      <input class="form-control" id=${id} value=${stored[key] ?? ''} inputmode=${wide ? 'text' : 'decimal'} />
    </div>`
  }
  openDialog({
    title: 'Báo cáo Tập đoàn',
    size: 'lg',
    guard: false,
    cancel: 'Hủy',
    // The month is turned into a number and back because the options are '1' to '12', while the
    // date has '07'.
    body: () =>
      html`<div class="row g-2">
          ${select('_rptMonth', 'Từ tháng', chosen(months, String(Number(before.slice(5)))))}
          ${select('_rptMonthEnd', 'Đến tháng', [html`<option value="">Chỉ một tháng</option>`, choices(months)])}
          ${select(
            '_rptYear',
            'Năm',
            chosen(
              years.map((value) => ({ value, label: value })),
              before.slice(0, 4),
            ),
          )}
          ${select('_rptType', 'Loại báo cáo', chosen(reportTypes, 'all'))}
        </div>
        <h3 class="h6 mt-3">Ghi thêm dưới bảng tổng hợp</h3>
        <div class="row g-2">${keys.map(field)}</div>`,
    buttons: (dialog) => button('📄 Xem PDF', () => exportAsAsked('pdf', dialog)),
    save: { label: '📥 Xuất Excel', run: (dialog) => exportAsAsked('excel', dialog) },
  })
}

// ---- for the console

/** How many samples each lot of a month counts. */
async function debugBCSampleCount(month: number, year: number, grade = '', factory = '') {
  // The samples are read directly below, so their data must be there first.
  await dataLoaded()
  const of = `${year}-${String(month).padStart(2, '0')}`
  // Day 31 closes the range for every month, also the shorter ones. The grade must be spelled
  // exactly as in the sample, since no other spelling is tried.
  const chosen = samplesProduced(`${of}-01`, `${of}-31`, factory).filter((one) => !grade || one.grade === grade)
  const rows = chosen
    .map((sample) => {
      // The counts come from the key of the lot, as in the report, and the last two columns
      // compare samples with rows.
      const counts = sampleCounts(lotKey(sample))
      return {
        PKN: sample.batchPKN ?? '',
        NSX: sample.sampleDate ?? '',
        NSM: sample.prepDate ?? '',
        grade: sample.grade ?? '',
        ...Object.fromEntries(svrIndicators.map((one) => [one, counts[one].samples])),
        MAX_dedup: mostCounted(counts, 'samples'),
        MAX_raw: mostCounted(counts, 'rows'),
      }
    })
    .sort((one, other) => Number(one.PKN) - Number(other.PKN))
  // Adds the same number for each lot that the report adds, so the two sums can be compared.
  const totalSamples = rows.reduce((total, row) => total + row.MAX_dedup, 0)
  const asked = [`T${month}/${year}`, grade, factory].filter(Boolean).join(' | ')
  console.warn(`=== DEBUG số mẫu BC Tập đoàn — ${asked} ===`)
  console.warn(`Số lô (theo NSX): ${rows.length} | TỔNG SỐ MẪU (Σ max/lô, đã dedup): ${totalSamples}`)
  console.table(rows)
  console.warn(
    'Cột MAX_dedup = số mẫu của lô (max chỉ tiêu, đã dedup); MAX_raw = trước dedup (nếu lệch → có mẫu trùng).',
  )
  // Returned as well as printed, so that the rows can be worked on in the console.
  return { lots: rows.length, totalSamples, rows }
}

publish({ exportBCTapDoan, _doExportBCTapDoan: exportMonths, debugBCSampleCount })
