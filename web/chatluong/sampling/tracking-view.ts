// How each combination stands in the sampling plan, and the record of every lot that has its verdict.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table as plainTable } from '#components/tables/plain-table'
import { failure, redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { hasBeenRead } from '#components/tables/server-list'
import { showToast } from '#components/toast'
import { capped } from '#components/tables/unroll'
import type { InspectionMode, Tracking } from '#records/laboratory-plan'
import { isInternalGrade, SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import { SVR_LIMITS } from '#chatluong/sampling/core/lot-evaluation'
import { type ChainEntry, keyOfTracking, longestRun, NEEDED_RUN } from '#chatluong/sampling/core/sampling-chain'
import { factoryFullName, factoryChoices } from '#chatluong/frame/organisation'
import { labLots, samples } from '#chatluong/samples/samples'
import { sourceName } from '#chatluong/samples/sources'
import { restoreOperational, softDeleteOperational } from '#chatluong/trash/trash'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import {
  inspectionChain,
  getCurrentInspectionMode,
  getPhaseForFactoryGrade,
  loadSampTracking,
  planTurn,
  sampTrackingData,
  trackingList,
} from './sampling-plan'
import { exportSampTracking } from './sampling-upkeep'

export const modeLabels: Record<InspectionMode, string> = { normal: 'Thường', tight: 'Ngặt', reduced: 'Giảm' }
const modeLooks: Record<InspectionMode, string> = { normal: 'k-st', tight: 'k-st bad', reduced: 'k-st ok' }

// ---- the combinations of this season

interface Standing {
  /**
   * The combination is factory, grade and source; phase, mode and chain are worked out separately
   * for each one.
   */
  factory: string
  grade: string
  /**
   * Empty when the samples name no source.
   */
  source: string
  phase: 1 | 2
  mode: InspectionMode
  /**
   * The longest run within the chain, not the one it ends with, and cut off at `NEEDED_RUN` so the
   * display never exceeds its goal.
   */
  run: number
  /**
   * The end of the chain, at most `NEEDED_RUN` lots, in chain order.
   */
  last: ChainEntry[]
}
/**
 * The last reckoning, kept because the panel asks for it at each draw and each combination takes
 * several passes through the plan.
 */
let standings: Standing[] | undefined
/**
 * The `planTurn()` for which `standings` holds.
 */
let reckoned = -1

/**
 * Goes through the samples to find the combinations in use, then asks the plan for the chain,
 * phase and mode of each. The result is reused until `planTurn()` gives another number, so a
 * change that doesn't move that number isn't seen here.
 */
function standingsNow() {
  if (standings && reckoned === planTurn()) return standings
  reckoned = planTurn()
  const found = new Map<string, Standing>()
  for (const { factory, grade, materialSource: source = '', deletedAt } of samples) {
    // A missing source has already become '', so samples with and without the field fall under the
    // same key.
    const key = [factory, grade, source].join('|')
    // The first usable sample of a combination is enough; later ones with the same key are passed
    // over. Deleted or incomplete samples and internal grades bring no row.
    if (deletedAt || !factory || !grade || found.has(key) || isInternalGrade(grade)) continue
    // Without a day and a lot, unlike the console check, which asks only for what came before one
    // lot.
    const entries = inspectionChain(factory, grade, source)
    // A combination without a lot in its chain has nothing to show and gets no row.
    if (!entries.length) continue
    found.set(key, {
      factory,
      grade,
      source,
      phase: getPhaseForFactoryGrade(factory, grade, source),
      mode: getCurrentInspectionMode(factory, grade, source),
      run: Math.min(NEEDED_RUN, longestRun(entries)),
      last: entries.slice(-NEEDED_RUN),
    })
  }
  return (standings = [...found.values()].sort(
    (one, other) => compareText(one.factory, other.factory) || compareText(one.grade, other.grade),
  ))
}

/**
 * Sign, colour and spoken word for each result of a chain entry. A result added to the chain needs
 * an entry here, or taking its mark apart while drawing fails.
 */
const marks = {
  A: ['●', 'text-success', 'đạt'],
  NA: ['✕', 'text-danger', 'không đạt'],
  pending: ['○', 'text-secondary', 'chờ kết quả'],
} as const

/**
 * Leaves out the whole card, heading included, if there is no combination to show.
 */
const dashboard = () => {
  const rows = standingsNow()
  if (!rows.length) return nothing
  return html`<section class="card mb-2" id="sampDashboard">
    <h2 class="card-header h6 mb-0">Giai đoạn lấy mẫu của vụ này</h2>
    ${plainTable<Standing>({
      columns: [
        { label: 'Nhà máy', show: ({ factory }) => factoryFullName(factory), phone: 'bare' },
        { label: 'Hạng', show: ({ grade }) => html`<b>${grade}</b>`, phone: 'name' },
        { label: 'Nguồn NL', show: ({ source }) => sourceName(source), phone: 'bare' },
        { label: 'Giai đoạn', show: ({ phase }) => phaseText(phase), phone: 'bare' },
        {
          label: 'Chế độ',
          show: ({ mode }) => html`<span class=${modeLooks[mode]}>${modeLabels[mode]}</span>`,
          phone: 'first',
        },
        {
          label: 'Chuỗi đạt',
          show: ({ run }) =>
            html`<span title="Số lô A đủ 13 mẫu liên tiếp, dài nhất trong vụ">${run}/${NEEDED_RUN}</span>`,
        },
        {
          label: 'Các lô gần nhất',
          show: ({ last }) =>
            last.map(({ lotPKN, result }) => {
              const [sign, look, text] = marks[result]
              return html`<span class=${look} title="Lô ${lotPKN}: ${text}">${sign}</span> `
            }),
        },
      ],
      rows,
      height: '21rem',
    })}
  </section>`
}

// ---- the records

const ROWS_PER_STEP = 200
/**
 * Filters and row limit of the records table, kept in the module so that they outlast a redraw.
 */
const table = { factory: '', grade: '', withHidden: false, most: ROWS_PER_STEP }
/**
 * Deleted or archived: either mark alone takes a record out of the normal view.
 */
const isHidden = ({ deletedAt, archived }: Tracking) => !!deletedAt || archived === true

/**
 * A record without a phase is shown as GĐ1, just as the export writes it.
 */
const phaseText = (phase: 1 | 2 | undefined) =>
  phase === 2 ? html`<span class="text-primary">GĐ2 σ</span>` : html`<span class="text-warning-emphasis">GĐ1 s</span>`

/**
 * Asks first, then marks the record as deleted instead of removing it. The mark keeps it out of
 * the table while the record itself stays in the list.
 */
async function deleteSampRecord(id: string) {
  const text = `Lưu ý:
- Bản ghi VẪN tính vào phase (để chuỗi 10 A không bị đứt bất ngờ).
- Chỉ ẩn khỏi bảng theo dõi.
- Có thể khôi phục qua "Hiển thị đã xóa".`
  if (!(await ask({ title: 'Xóa bản ghi này?', text, yes: 'Ẩn bản ghi', no: 'Giữ lại', danger: true }))) return
  // The outcome comes back as a value, so `success` has to be looked at before the list is
  // changed.
  const { success, error, deletedAt } = await softDeleteOperational(trackingList.name, id, {
    reason: 'manual delete from tracking table',
  })
  if (!success) return showToast(`Không ẩn được: ${reasonOf(error)}`, 'error')
  // Puts the same deletion time into the local list, so the row disappears without another load.
  trackingList.put(id, { deletedAt })
  showToast('Đã ẩn. Vẫn tính vào phase. Bật "Hiển thị đã xóa" để khôi phục.', 'info')
}

/**
 * The counterpart of hiding: takes the deletion off the stored record first, then off the one in
 * the list.
 */
async function restoreSampRecord(id: string) {
  // An id that isn't in the list ends here, before anything is asked of the server.
  if (!trackingList.byId(id)) return
  const { success, error } = await restoreOperational(trackingList.name, id, {
    reason: 'manual restore from tracking table',
  })
  if (!success) return showToast(`Không khôi phục được: ${reasonOf(error)}`, 'error')
  // `isHidden` looks at `deletedAt`; the other three are cleared with it so that no trace of who
  // deleted it, or why, stays in the list.
  trackingList.put(id, {
    deletedAt: undefined,
    deletedBy: undefined,
    deletedByName: undefined,
    deleteReason: undefined,
  })
  showToast('Đã khôi phục bản ghi.', 'success')
}

/**
 * Looks only at the table's own entries, since a plain index would also find inherited names such
 * as 'constructor'. A grade without limits shows its own code, and a missing one shows ''.
 */
const labelOf = (grade = '') => (Object.hasOwn(SVR_LIMITS, grade) ? SVR_LIMITS[grade]!.label : grade)

/**
 * One row of the records table; `at` counts from 0, so the number shown is one higher.
 */
const line = (record: Tracking, at: number) => {
  const { id, date, factory, factoryName, grade, materialSource, lotPKN, lotNM, phase, mode, result, note } = record
  const sample = labLots().get(keyOfTracking(record))
  // The lot key alone doesn't prove that the sample belongs to this record. If factory or grade
  // differ, the sample is ignored and the lot number in the record is shown.
  const number = sample?.factory === factory && sample?.grade === grade ? sample : undefined
  const hidden = isHidden(record)
  // A record without a mode is labelled as normal. The button appears only for users who may
  // write, and does the opposite of the present state: a hidden row is restored, a visible one
  // hidden.
  return html`<tr class=${hidden ? 'opacity-50 fst-italic table-danger' : ''}>
    <td class="k-num k-off">${at + 1}</td>
    <td>${showDay(date)}${hidden ? html`<br /><small class="text-danger">[đã xóa]</small>` : nothing}</td>
    <td>${factoryName || factoryFullName(factory)}</td>
    <td>
      ${labelOf(grade)}${materialSource ? html`<br /><small class="text-secondary">${sourceName(materialSource)}</small>` : nothing}
    </td>
    <td class="k-called"><b>${lotPKN}</b></td>
    <td data-label="Lô NM">${number ? `${number.batchNM ?? ''}${number.materialSuffix ?? ''}` : lotNM}</td>
    <td>${phaseText(phase)}<br /><small class="text-secondary">${modeLabels[mode ?? 'normal']}</small></td>
    <td class="k-lead"><b class=${result === 'A' ? 'text-success' : 'text-danger'}>${result}</b></td>
    <td class="k-wrap">${note}</td>
    <td class="text-end no-print">
      ${
        me.writes
          ? html`<button
              type="button"
              class="btn btn-link"
              title=${hidden ? 'Khôi phục' : 'Ẩn (vẫn tính phase)'}
              aria-label="${hidden ? 'Khôi phục' : 'Ẩn'} lô ${lotPKN}"
              @click=${() => (hidden ? restoreSampRecord(id) : deleteSampRecord(id))}
            >
              ${hidden ? '↩' : '🗑'}
            </button>`
          : nothing
      }
    </td>
  </tr>`
}

/**
 * Must equal the number of header cells in `trackingPanel` and of cells in `line`, or the messages
 * and the button for more rows won't span the table.
 */
const COLUMNS = 10
/**
 * Gives one of three contents: a notice that there are no records, a notice that the filters leave
 * none, or the rows themselves.
 */
function rows() {
  const { factory, grade, withHidden, most } = table
  // Counts hidden records too, as the notice about the filters says.
  const all = sampTrackingData.length
  // An empty list can mean that nothing exists or that nothing was read yet; `hasBeenRead` decides
  // which of the two is said.
  if (!all)
    return html`<tr>
      <td colspan=${COLUMNS} class="text-warning-emphasis">
        ⚠ ${hasBeenRead(trackingList) ? 'Chưa có' : 'Chưa đọc được'} dữ liệu theo dõi lấy mẫu nào.
      </td>
    </tr>`
  // An empty filter lets everything through. The result is a new array, so the sort below doesn't
  // disturb the order of `sampTrackingData`.
  const left = sampTrackingData.filter(
    (one) => (withHidden || !isHidden(one)) && (!factory || one.factory === factory) && (!grade || one.grade === grade),
  )
  if (!left.length)
    return html`<tr>
      <td colspan=${COLUMNS} class="text-secondary text-wrap">
        Không có dòng theo dõi nào khớp bộ lọc — có ${all} dòng (kể cả đã xoá), đổi điều kiện lọc để xem.
      </td>
    </tr>`
  // Latest day first, and within a day the higher lot number. The numbers are compared as numbers,
  // so 57 stands above 9; a lot such as '57A' isn't a number and counts as 0.
  left.sort(
    (one, other) =>
      (other.date ?? '').localeCompare(one.date ?? '') || (Number(other.lotPKN) || 0) - (Number(one.lotPKN) || 0),
  )
  // Draws only up to `most` rows. With 450 matches, 200 are shown and the button says 250 remain;
  // one click raises the limit to 400 and leaves 50.
  return html`${capped(left.slice(0, most), most, COLUMNS, line, undefined, ({ id }) => id)}
  ${
    left.length > most
      ? html`<tr>
          <td colspan=${COLUMNS}>
            <button
              type="button"
              class="btn btn-link"
              @click=${() => {
                table.most += ROWS_PER_STEP
                redraw()
              }}
            >
              Xem thêm (còn ${left.length - most} dòng)
            </button>
          </td>
        </tr>`
      : nothing
  }`
}

/**
 * One filter over the table, tied to its field in `table`. The ids given here are also how
 * `exportSampTracking` finds the chosen values on the page.
 */
const select = (id: string, label: string, field: 'factory' | 'grade', list: Parameters<typeof choices>[0]) =>
  filterSelect(id, label, choices(list, table[field], '-- Tất cả --'), (value) => {
    table[field] = value
    // Another choice starts again with the first step, however far the former list had been
    // unrolled.
    table.most = ROWS_PER_STEP
  })

/**
 * Puts the standings above the records. If reading failed, a notice with a way to try again comes
 * first, and the copy on the device is still shown below it.
 */
export function trackingPanel() {
  // Counted over the whole list, whatever the filters, so the number on the switch can be greater
  // than the rows it brings back.
  const hidden = sampTrackingData.filter(isHidden).length
  return html`${
      trackingList.problem
        ? failure('Không đọc được dữ liệu theo dõi.', 'Dưới đây là bản trên máy.', () => void loadSampTracking())
        : nothing
    }
    ${dashboard()}
    <section class="card">
      <div class="card-header k-bar align-items-center">
        <h2 class="h6 mb-0">Theo dõi từng lô</h2>
        ${select('sampTrackFactory', 'Nhà máy', 'factory', factoryChoices())}
        ${select(
          'sampTrackGrade',
          'Hạng',
          'grade',
          SAMPLE_GRADE_OPTIONS.filter((grade) => !isInternalGrade(grade)),
        )}
        <span class="k-push k-strip">
          <button
            type="button"
            class=${table.withHidden ? 'btn btn-outline-secondary border-warning bg-warning-subtle' : 'btn btn-outline-secondary'}
            id="sampTrackShowDeletedBtn"
            aria-pressed=${table.withHidden}
            @click=${() => {
              table.withHidden = !table.withHidden
              redraw()
            }}
          >
            ${table.withHidden ? '🙈 Ẩn đã xóa' : '👁 Hiển thị đã xóa'} (${hidden})
          </button>
          <button type="button" class="btn btn-outline-secondary" @click=${exportSampTracking}>📄 Xuất CSV</button>
          ${busyButton('🔄 Tải lại', loadSampTracking, { look: 'btn btn-outline-secondary', busy: 'Đang tải…' })}
        </span>
      </div>
      <div class="k-scroll" style="max-height:80vh">
        <table class="table table-hover k-table k-stack k-led k-named">
          <thead>
            <tr>
              <th class="k-num">STT</th>
              <th>Ngày</th>
              <th>Nhà máy</th>
              <th>Hạng</th>
              <th>P.KN</th>
              <th>Lô NM</th>
              <th>Giai đoạn</th>
              <th>Kết quả</th>
              <th>Ghi chú</th>
              <th></th>
            </tr>
          </thead>
          <tbody id="sampTrackTableBody">
            ${rows()}
          </tbody>
        </table>
      </div>
    </section>`
}

/** Both follow the records by themselves. */
const renderSampTracking = () => redraw()
const renderSampDashboard = () => redraw()

publish({ renderSampTracking, renderSampDashboard, deleteSampRecord, restoreSampRecord })
