// "Theo dõi tiến độ": a year's harvest against the curve that it should follow.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { onTdImportFile } from '#sanluong/tracking-workbooks'
import { whenPanelsRead } from '#sanluong/when-read'
import { showDay, yearsBack } from '#utils/dates'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { runningSum, type Standard, standardPercents } from './core/season'
import { DOI, type UnitLevel, type YieldSeries, teamName, trackOf } from './core/series'
import { isYearComing, SanluongTheoDoi, trackingChoice, shownYear, tappedIn, trackedYear } from './tracking'
import { trackCharts } from './tracking-charts'
import './tracking-import'
import { saveTrackingTemplate } from './tracking-template'

/**
 * The values are what listUnits and seriesOf tell apart. For 'cty' listUnits gives an empty list,
 * so controls() draws no unit select at that level.
 */
const LEVELS: { value: UnitLevel; label: string }[] = [
  { value: 'cty', label: 'Toàn công ty' },
  { value: 'doi', label: 'Đội sản xuất' },
  { value: 'to', label: 'Điểm tiếp nhận' },
  { value: 'lo', label: 'Lô' },
  { value: 'cn', label: 'Công nhân' },
]
const STANDARDS: { value: Standard; label: string }[] = [
  { value: 'kh', label: 'Chuẩn: phân bổ của năm' },
  { value: 'bq', label: 'Chuẩn: bình quân các năm trước' },
]

/** The units of a level. They are many, and asked for at each drawing: kept while what they are made of is the same. */
let kept = { of: [] as unknown[], units: [] as { value: string; label: string }[] }
/**
 * The comparison is by identity, for the level, the record object and the list of panels. A reload
 * that stores a new record rebuilds the units, while a change made inside the same record object
 * would go unnoticed.
 */
function units() {
  const { record } = trackedYear(shownYear())
  const of = [trackingChoice.level, record, tappedIn(shownYear())]
  if (of.some((one, at) => one !== kept.of[at])) kept = { of, units: listUnits(trackingChoice.level) }
  return kept.units
}

function listUnits(level: UnitLevel) {
  const lots = trackedYear(shownYear()).record?.lo ?? []
  if (level === 'doi') return DOI.map((code) => ({ value: code, label: teamName(code) }))
  // The value joins team and point, as in VA|1, which is the form seriesOf takes for this level.
  // Lots lacking either half are left out, and the Set folds the lots of one point into one entry.
  // Sorting goes by this text, so point 10 comes before point 2.
  if (level === 'to')
    return [...new Set(lots.flatMap(({ doi, to }) => (doi && to ? `${doi}|${to}` : [])))].sort().map((value) => {
      const [team = '', point] = value.split('|')
      return { value, label: `${teamName(team)} — điểm tiếp nhận ${point}` }
    })
  // The Map leaves one option for each lot key; where a key comes twice, the later row gives the
  // label.
  if (level === 'lo')
    return [...new Map(lots.map(({ loKey, ma }) => [loKey, { value: loKey, label: ma }])).values()].sort(
      byText(({ label }) => label),
    )
  if (level !== 'cn') return []
  const workers = new Map<string, string>()
  for (const { idnhanvien, ten_congnhan } of tappedIn(shownYear()))
    if (idnhanvien && (ten_congnhan || !workers.has(idnhanvien))) workers.set(idnhanvien, ten_congnhan || idnhanvien)
  // An option with an empty value keeps the unit select on the page, so that it can tell why there
  // are no workers.
  if (!workers.size) return [{ value: '', label: '(chưa nạp phần cạo)' }]
  const names = [...workers.values()]
  // indexOf finds the first place of a name, so only second and later occurrences pass the filter.
  // Workers who share a name get their id behind it, since the labels alone could not be told
  // apart.
  const twice = new Set(names.filter((name, at) => names.indexOf(name) !== at))
  return [...workers]
    .map(([value, name]) => ({ value, label: twice.has(name) ? `${name} · ${value}` : name }))
    .sort(byText(({ label }) => label))
}

const select = (
  id: string,
  label: string,
  options: Parameters<typeof choices>[0],
  chosen: string,
  choose: (value: string) => unknown,
) => filterSelect(id, label, choices(options, chosen), choose)

function controls() {
  const years = yearsBack({ ahead: 1, shown: shownYear() })
  const all = units()
  // The first one stands for the level until somebody chooses.
  if (!all.some(({ value }) => value === trackingChoice.unit)) trackingChoice.unit = all[0]?.value ?? ''
  // A new level empties the unit, because a code of one level means nothing in another; the next
  // drawing then takes the first of the new list. The import button reaches the file input through
  // nextElementSibling, so the hidden input must stay directly behind it.
  return html`<div class="k-bar mb-2">
    ${select('tdNam', 'Năm', years, String(shownYear()), (year) => SanluongTheoDoi.show(Number(year)))}
    ${select('tdCap', 'Mức theo dõi', LEVELS, trackingChoice.level, (level) => {
      trackingChoice.level = level as UnitLevel
      trackingChoice.unit = ''
    })}
    ${all.length ? select('tdDonVi', 'Đơn vị', all, trackingChoice.unit, (unit) => (trackingChoice.unit = unit)) : nothing}
    ${select('tdChuan', 'Đường chuẩn', STANDARDS, trackingChoice.standard, (one) => (trackingChoice.standard = one as Standard))}
    ${busyButton('↻', () => SanluongTheoDoi.open(true), {
      look: 'btn btn-outline-secondary',
      busy: 'Đang tải…',
      title: 'Tải lại số liệu của năm',
    })}
    ${
      me.may('garden.manage')
        ? html`<span class="k-push d-flex flex-wrap gap-2"
            >${busyButton('📄 Tải mẫu Excel', saveTrackingTemplate, { look: 'btn btn-outline-secondary', busy: 'Đang tạo…' })}
            ${button(
              '📥 Nhập file theo dõi',
              ({ target }: Event) => ((target as HTMLElement).nextElementSibling as HTMLInputElement).click(),
              { id: 'tdImpBtn' },
            )}<input
              type="file"
              accept=".xlsx,.xls"
              hidden
              aria-label="File theo dõi sản lượng"
              @change=${({ target }: Event) => onTdImportFile(target as HTMLInputElement)}
          /></span>`
        : nothing
    }
  </div>`
}

/**
 * Expects a series with a harvest: body() has turned away those that are absent, lack the workbook
 * or add up to zero.
 */
function track(series: YieldSeries) {
  const { record } = trackedYear(shownYear())
  const shares = SanluongTheoDoi.muaChuan()
  // A daily series needs a percent for each day, for which the record's hsLn is handed over too. A
  // monthly one only sums the shares, so 12, 8, 8 become 12, 20, 28.
  const percents = series.donVi === 'ngày' ? standardPercents(series.nhan, record?.hsLn, shares) : runningSum(shares)
  const found = trackOf(series, percents, shares)
  const { last, target, planned, standard } = found
  // A negative last points at no entry of the standard. The 0 then leaves the tile below without a
  // value and keeps the rise from dividing by zero.
  const should = last < 0 ? 0 : standard[last]!
  const until = series.donVi === 'ngày' ? series.nhan[last] : series.den
  // Where showDay gives no text, the month is told instead; last counts from 0, so 2 reads as the
  // end of month 3.
  const at = last < 0 ? '' : showDay(until) || `hết tháng ${last + 1}`
  const tonnes = (kg: number) => kg / 1000
  // The target is 0 while nothing can be estimated, which must not become a divisor. With 250,000
  // of 500,000 kg reached this is 50.
  const reached = target ? (series.tong / target) * 100 : 0
  // Only a unit with a plan is compared with the standard: without one the curve is derived from
  // the harvest itself, so the comparison would say nothing. With 110 t against 100 t the rise is
  // 10 %. A false or 0 that is spread into a tile adds no fields.
  return html`${tiles([
      { label: '⚖️ Lũy kế thực tế', value: tonnes(series.tong), decimals: 1, unit: 'tấn', note: at && `đến ${at}` },
      {
        label: '📏 Theo đường chuẩn',
        value: planned && should ? tonnes(should) : null,
        decimals: 1,
        unit: 'tấn',
        ...(planned && should && { rise: (series.tong / should - 1) * 100, note: 'so với chuẩn' }),
      },
      {
        label: planned ? '🎯 Kế hoạch năm' : '🔮 Ước cả năm theo thực tế',
        value: target ? tonnes(target) : null,
        decimals: 1,
        unit: 'tấn',
        ...(planned && { percent: reached, note: `đã đạt ${showNumber(reached, 1)}%` }),
        ...(!target && { note: 'mới đầu mùa, chưa ước được' }),
      },
    ])}
    <p class="form-text">
      Đường chuẩn theo
      ${SanluongTheoDoi.nguonChuan()}.${
        planned
          ? ''
          : target
            ? ' Đơn vị này chưa có kế hoạch năm, nên đường chuẩn được suy từ sản lượng đã thực hiện.'
            : ' Đơn vị này chưa có kế hoạch năm, và mới đầu mùa nên chưa suy được đường chuẩn từ sản lượng đã thực hiện.'
      }${
        series.donVi === 'tháng'
          ? ' Số thực tế của điểm, lô và công nhân lấy từ file theo dõi của phòng Kỹ thuật, có thể khác bảng qui trả.'
          : nothing
      }
    </p>
    ${trackCharts(series, found)}`
}

/**
 * The order of the returns matters: still loading, workbook unreadable, workbook absent, no
 * harvest, and only then the figures. The failure notice stands above whatever could be read, so
 * one failed part does not hide the others.
 */
function body() {
  const { failed, actuals, record } = trackedYear(shownYear())
  const series = SanluongTheoDoi.chuoi()
  const again = () => void SanluongTheoDoi.open(true)
  const problem = failed.size
    ? failure(
        failed.has('actuals')
          ? 'Không tải được số nghiệm thu của năm.'
          : 'Không tải đủ kế hoạch và số liệu theo dõi của năm.',
        actuals || record ? 'Dưới đây là phần đã tải được.' : 'Kiểm tra mạng rồi thử lại.',
        again,
      )
    : nothing
  // isYearComing leaves out parts that were read before, so a reload with ↻ keeps the old figures
  // on the page instead of the skeleton.
  if (isYearComing(shownYear())) return html`<div class="card">${skeleton('Đang tải số nghiệm thu…')}</div>`
  // After a failed reading nobody knows whether the workbook exists, so the notice stands alone
  // and does not ask for a file.
  if (series?.thieuFile && failed.has('record')) return problem
  if (series?.thieuFile)
    return html`${problem}${empty(
      `${series.ten}: cần file theo dõi sản lượng của năm ${shownYear()}.`,
      html`<span>Số nghiệm thu chỉ có đến đội; sản lượng từng lô nằm trong file của phòng Kỹ thuật.</span>`,
      '📄',
    )}`
  // An unknown unit gives no series, and a unit without harvest a total of 0. That the year is
  // empty is said only if nothing failed, since the harvest may just not have been read.
  if (!series || !series.tong)
    return html`${problem}${failed.size ? nothing : empty(`Năm ${shownYear()} chưa có sản lượng của đơn vị này.`, nothing, '📈')}`
  return html`${problem}${track(series)}`
}

/**
 * The worker list and the workers' series are made from the panels, which are read apart from the
 * year, hence a redraw of their own.
 */
export function open() {
  whenPanelsRead(redraw)
  return SanluongTheoDoi.open()
}

/**
 * Template expressions run from left to right, so controls() has replaced a unit that is not in
 * the list before body() asks for its series. Swapping them would draw one round with the old
 * unit.
 */
export const view = () =>
  html`${controls()}
    <div id="tdBody" class="d-grid gap-2">${body()}</div>`
