// Where a batch or a line record came from, what it went through, and who changed it.
import { batchParams } from '#sanxuat/batches/core/batch-params'
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { filterSelect } from '#components/fields/select-field'
import { table } from '#components/tables/plain-table'
import { failure, redraw, skeleton } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { plateOfTruck, isCompartment, tankLabel } from '#eudr/blending/core/tanks'
import { BLENDING, type Tank } from '#records/blending'
import { type DryingTrolley, LINE_RECORDS, type LineRecord, type TroughLink } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { BATCH_STAGES, LINE_STAGES, type Stage, type StageEntry, type StageParams } from '#records/production-stages'
import type { StoredDate } from '#records/values'
import { troughPh, troughsOf } from '#sanxuat/rolling/core/troughs'
import { trolleysByNumber, tracedStages, type TracedStage, troughsByRecord } from '#sanxuat/trace/core/trace'
import { shiftName } from '#sanxuat/shifts/shift-plans'
import { SanxuatStages } from '#sanxuat/stages'
import { TCCSSpecs } from '#sanxuat/standards'
import { predictedGrade } from '#sanxuat/processing/stage-parameters'
import { batches, lineRecords } from '#sanxuat/processing/processing-state'
import { recordCodeOf, recordsOfBatch } from '#sanxuat/processing/record-uses'
import { parameterGrid, parameterItems, sideBySide } from '#sanxuat/processing/card-items'
import { db, doc, getDoc } from '#utils/db'
import { showDay, showDayTime, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { renderAuditLog, stageLabel } from './trace-log'
import { trucksOfTank, type TracedTruck } from './trace-trucks'

interface Source {
  tank: Tank
  trucks: TracedTruck[]
}
/** A batch, with the troughs that are asked for; nothing: all of them. */
interface TracedBatch {
  batch: ProductionBatch
  troughs?: readonly number[]
}
/**
 * Serves both kinds of trace. One of a batch fills `records`; one of a line record fills `record`
 * and `trolleys`. The views draw whatever is filled.
 */
interface Trace {
  title: string
  /** What the view is limited to, in words. */
  about: string
  /** Whose history is shown. */
  subject?: ProductionBatch | LineRecord
  sources: Source[]
  batches: TracedBatch[]
  record?: LineRecord
  /** Of the record. */
  trolleys: readonly DryingTrolley[]
  /** Line records that roll the batch. */
  records: readonly LineRecord[]
}
/**
 * A function, so that each opening gets arrays of its own; `readBatch` also takes from it the
 * fields that a batch leaves empty.
 */
const nothingYet = (): Trace => ({ title: '', about: '', sources: [], batches: [], trolleys: [], records: [] })

export interface TraceOptions {
  trolleyNos?: readonly (string | number)[]
  lotCode?: string
  /** Where a lot was made on several: the person chooses among them. */
  sheets?: readonly ({ id: string } & Pick<TraceOptions, 'trolleyNos' | 'lotCode'>)[]
}

type Tab = 'stages' | 'audit'
/**
 * The tab and the trace below belong to the module, not to a dialog: there is one trace at a time,
 * and `open` has to reset both.
 */
let tab: Tab = 'stages'
/**
 * What `body` draws from: first `loading`, then `problem`, and only then `shown`.
 */
const trace = { loading: false, problem: '', shown: nothingYet() }
const readInto = readerOf(trace)

export function switchTraceTab(chosen: Tab) {
  tab = chosen
  redraw()
}

// ---- reading

async function stored<Row extends { id: string }>(list: readonly Row[], name: string, id: string) {
  // Rows that the page already holds spare a read. Only a missing one is fetched, as a single
  // document.
  const held = list.find((one) => one.id === id)
  if (held) return held
  const found = await getDoc(doc(db, name, id))
  // The id comes after the data, so the document's own id wins over a field of that name. A
  // document that does not exist gives undefined, and the callers decide whether that is an error.
  return found.exists() ? ({ ...found.data(), id } as Row) : undefined
}
const batchById = (id: string) => stored(batches, PRODUCTION_BATCHES, id)
const recordById = (id: string) => stored(lineRecords, LINE_RECORDS, id)

/**
 * Drops repeats and empty names: "A", "A" and undefined become "A".
 */
const names = (all: readonly (string | undefined)[]) => [...new Set(all)].filter(Boolean).join(', ')
/**
 * A missing content and one of 0 both show as empty. The decimal point is turned into a comma only
 * when the table is drawn.
 */
const percent = (drc: number | undefined) => (drc ? drc.toFixed(1) : '')
/** What came into a compartment on a day: it weighs that, and not each truck. Older ones only know their trucks. */
const filledInto = ({ fills, vehicleRefs = [] }: Tank): TracedTruck[] =>
  fills?.length
    ? fills.map(({ date, freshKg, drc, plotCodes = [], vehicleRefs: trucks = [], transportVehicle }) => ({
        soXe: `${showShortDay(date)}: ${names(trucks.map(plateOfTruck)) || transportVehicle || '?'}`,
        kg: freshKg,
        drc: percent(drc),
        doi: names(trucks.map(({ doi, donVi }) => doi || donVi)),
        garden: plotCodes.join(', '),
      }))
    : vehicleRefs.map((ref) => ({
        soXe: plateOfTruck(ref) || '?',
        kg: ref.freshKg ?? 0,
        drc: percent(ref.drc),
        doi: ref.doi || ref.donVi || '',
        garden: '',
      }))

async function sourcesOf(ids: readonly (string | null | undefined)[]): Promise<Source[]> {
  // The `Set` keeps a tank that several batches share from being read and shown twice. The reads
  // run at once, yet the result keeps the order of the ids.
  const found = await Promise.all(
    [...new Set(ids)].map(async (id) => {
      // No list of tanks is held here, so the empty list sends each one to the database.
      const tank = id ? await stored<Tank>([], BLENDING, id) : undefined
      // An empty array disappears in `flat`, so an empty id or a deleted tank is left out without
      // failing the whole trace.
      if (!tank) return []
      return [{ tank, trucks: isCompartment(tank) ? filledInto(tank) : await trucksOfTank(tank) }]
    }),
  )
  return found.flat()
}

async function readBatch(id: string, trough?: number): Promise<Trace> {
  const batch = await batchById(id)
  // Without the batch there is nothing to trace, unlike a missing tank, which is merely left out.
  if (!batch) throw new Error('Lô này không còn.')
  // Undefined means all troughs, while an empty list would show none.
  const troughs = trough === undefined ? undefined : [trough]
  // The tank and the line records do not depend on each other and are read together. For a single
  // trough the line records are not looked up, and their card is not drawn.
  const [sources, records] = await Promise.all([sourcesOf([batch.sourceTankId]), troughs ? [] : recordsOfBatch(batch)])
  return {
    ...nothingYet(),
    title: batch.batchNo || id,
    about: troughs ? `Mương ${trough}` : '',
    subject: batch,
    sources,
    batches: [{ batch, troughs }],
    records,
  }
}

/**
 * `batch` has an effect only together with `trough`: it picks one of the batches that share the
 * trough's number.
 */
interface Wanted extends TraceOptions {
  trough?: number
  batch?: string
}

/** The batches behind the troughs of some records; without troughs, all that a record links. */
async function batchesBehind(record: LineRecord, wanted: ReadonlyMap<string, ReadonlySet<number>>) {
  const links: TroughLink[] = []
  // The keys are ids of line records, as `troughsByRecord` gives them: a trolley taken over from
  // another line leads to the record that rolled its troughs.
  for (const [id, troughs] of wanted) {
    // The record at hand is not read again. Another one that no longer exists adds no links.
    const from = id === record.id ? record : await recordById(id)
    for (const link of from?.linkedBatches ?? []) {
      // An empty set stands for all troughs. With 5 wanted, a link to 5 and 6 is cut down to 5,
      // and a link to 8 alone is dropped.
      const muongs = troughs.size ? link.muongs.filter((trough) => troughs.has(trough)) : link.muongs
      // A link that names no troughs still counts when none were asked for, so its batch is not
      // lost.
      if (muongs.length || !troughs.size) links.push({ ...link, muongs })
    }
  }
  const found = await Promise.all(
    links.map(async ({ batchId, muongs }) => ({ batch: await batchById(batchId), troughs: muongs })),
  )
  // A link can outlive its batch; those without one are left out here, so the views can rely on
  // `batch`.
  return found.filter((one): one is { batch: ProductionBatch; troughs: number[] } => !!one.batch)
}

async function readRecord(id: string, { trolleyNos, lotCode, trough, batch }: Wanted): Promise<Trace> {
  const record = await recordById(id)
  if (!record) throw new Error('Phiếu này không còn.')
  // Without `trolleyNos` this gives all trolleys of the record.
  const trolleys = trolleysByNumber(record, trolleyNos)
  // The narrowest wish decides: one trough first, then the troughs of the chosen trolleys,
  // otherwise the empty set that `batchesBehind` takes as all.
  const troughs =
    trough !== undefined
      ? new Map([[record.id, new Set([trough])]])
      : trolleyNos
        ? troughsByRecord(record, trolleys)
        : new Map([[record.id, new Set<number>()]])
  const behind = await batchesBehind(record, troughs)
  // Two batches may both have a trough of this number; the batch that the caller names settles
  // which is meant.
  const of = batch && trough !== undefined ? behind.filter((one) => one.batch.id === batch) : behind
  // Parts that do not apply are undefined or false here and fall out before joining, so lot and
  // trolleys give for example "Lô X · Thùng 1, 2".
  const about = [
    lotCode && `Lô ${lotCode}`,
    trolleyNos && `Thùng ${trolleyNos.join(', ')}`,
    trough !== undefined && `Mương ${trough}`,
  ]
  // The sources are the record's own storage compartment and the tanks of its batches. For a
  // trough, only the trolleys that carry it stay; `Number` lets a trough stored as text match too.
  return {
    title: recordCodeOf(record),
    about: about.filter(Boolean).join(' · '),
    subject: record,
    sources: await sourcesOf([record.storageCompartment, ...of.map((one) => one.batch.sourceTankId)]),
    batches: of,
    record,
    trolleys:
      trough === undefined
        ? trolleys
        : trolleys.filter(({ muongNos }) => muongNos?.some((one) => Number(one) === trough)),
    records: [],
  }
}

/**
 * Takes the reading as a function of the sheet's place, so that the first load, a change of sheet
 * and a retry all go the same way.
 */
function open(read: (sheet: number) => Promise<Trace>, sheets: TraceOptions['sheets'] = []) {
  let sheet = 0
  // Values count from 0, as `sheets` does, and labels from 1: with two sheets, value "0" reads
  // "Phiếu 1 trong 2".
  const numbered = sheets.map((_, at) => ({
    value: `${at}`,
    label: `Phiếu ${at + 1} trong ${sheets.length} phiếu của lô`,
  }))
  // Called without an argument it loads the same sheet again, which is what the retry button
  // needs.
  const load = async (chosen = sheet) => {
    sheet = chosen
    await readInto(async () => ({ shown: await read(sheet) }))
  }
  // Must come before the dialog opens, or the trace of the previous batch or record could still be
  // shown.
  trace.shown = nothingYet()
  tab = 'stages'
  openDialog({
    id: 'traceModal',
    size: 'xl',
    guard: false,
    title: '🔍 Truy xuất nguồn gốc',
    // A function, so each redraw sees the present sheet and state. The chooser appears only when
    // there are at least two sheets.
    body: () =>
      html`${sheets.length > 1 ? filterSelect('traceSheet', 'Phiếu sản xuất', choices(numbered, `${sheet}`), (at) => load(Number(at)), 'mb-3') : nothing}
      ${body(() => void load())}`,
  })
  // Gives the promise of the first load, so a caller can wait for the trace and not just for the
  // dialog.
  return load()
}

/** The trace of a batch. */
export const openTraceabilityTimeline = (batch: string) => open(() => readBatch(batch))

/**
 * The trace of a line record, or of one trolley or trough of it; `options`: the trolleys of a lot. A trough that nobody has
 * rolled yet has only its batch.
 */
export function openLineRecordTrace(
  record: string | null | undefined,
  trolley?: number | string | null,
  trough?: number | string | null,
  batch?: string | null,
  options: TraceOptions = {},
) {
  // Null, an empty text and 0 all mean that no trough is asked for.
  const one = trough ? Number(trough) : undefined
  // The trolleys of a lot win over the single trolley.
  const trolleyNos = options.trolleyNos ?? (trolley ? [trolley] : undefined)
  // Without a record the batch is traced, limited to the trough if there is one; with neither, no
  // dialog opens.
  if (!record) return batch ? open(() => readBatch(batch, one)) : undefined
  // With no sheets given, the record itself becomes the only one. Given sheets replace it, and
  // each brings its own id, trolleys and lot.
  const { sheets = [{ ...options, id: record, trolleyNos }] } = options
  // Trough and batch come after the sheet's own fields and hold for whichever sheet is chosen.
  return open((at) => readRecord(sheets[at]!.id, { ...sheets[at], trough: one, batch: batch ?? undefined }), sheets)
}

// ---- the views

const drawn = { completed: '✓', active: '●', pending: '○' }
/**
 * Both tables have the same keys as `TracedStage.state`; a new state needs an entry in each.
 */
const colours = { completed: 'text-success', active: 'fw-semibold', pending: 'text-secondary' }

const card = (title: unknown, content: unknown) =>
  html`<section class="card">
    <h3 class="card-header h6 m-0">${title}</h3>
    <div class="card-body vstack gap-2">${content}</div>
  </section>`

/** Some trucks bring latex of a hundred lots. */
function gardens(codes: string) {
  // An empty text counts as one part, so it is returned as it is.
  const count = codes.split(', ').length
  // Up to seven codes are written out; from eight on they are folded behind their count.
  if (count < 8) return codes
  return html`<details>
    <summary>${count} lô vườn</summary>
    ${codes}
  </details>`
}

function source({ tank, trucks }: Source) {
  // The defaults cover tanks stored without these fields.
  const { totalWeight = 0, inputDryKg = 0, plotCodes = [] } = tank
  // A count of 0 lots drops out in the filter, but the weights are texts and stay even as "0 kg".
  const facts = [
    showDay(tank.date),
    `${showNumber(totalWeight)} kg tươi`,
    `${showNumber(inputDryKg)} kg khô`,
    plotCodes.length && `${plotCodes.length} lô vườn`,
  ]
  return card(
    html`🛢 ${tankLabel(tank)} <span class="fw-normal text-secondary">${facts.filter(Boolean).join(' · ')}</span>`,
    table({
      columns: [
        { label: 'Xe', show: ({ soXe }) => soXe, long: true },
        { label: 'Đội', show: ({ doi }) => doi, long: true },
        { label: 'KL (kg)', show: ({ kg }) => (kg ? showNumber(kg) : ''), number: true },
        { label: 'DRC (%)', show: ({ drc }) => drc.replace('.', ','), number: true },
        { label: 'Vườn cây', show: ({ garden }) => gardens(garden), long: true },
      ],
      rows: trucks,
      none: html`<span class="text-secondary">Chưa có xe nào trong hồ.</span>`,
    }),
  )
}

/** When, by whom, and with which parameters. */
function entryView(
  stage: Stage,
  product: string,
  entry: StageEntry | undefined,
  params = entry?.params as StageParams,
) {
  // A stage may have no entry yet; then all of these are undefined and every fact drops out.
  const { stageTimeStart, stageTimeEnd, completedAt, completedByName, updatedAt, updatedByName } = entry ?? {}
  // Completion takes the place of the last update: a finished stage shows only who finished it.
  const facts = [
    [stageTimeStart, stageTimeEnd].filter(Boolean).join(' – '),
    completedAt && `Xong ${showDayTime(completedAt as StoredDate)} ${completedByName ?? ''}`,
    !completedAt && updatedAt && `Ghi ${showDayTime(updatedAt)} ${updatedByName ?? ''}`,
  ].filter(Boolean)
  // The limits come through `getForProduct`, so an old entry is set against the standard as it is
  // now, not as it was when entered.
  const items = parameterItems(
    SanxuatStages.getFieldsForStage(stage, product),
    params,
    TCCSSpecs.getForProduct(product)[stage],
  )
  return html`<div class="text-secondary">${facts.join(' · ') || 'Chưa nhập số liệu.'}</div>
    ${parameterGrid(items.filter(({ look }) => look !== 'empty'))}`
}

function batchView({ batch, troughs }: TracedBatch) {
  // The trough's number is converted before comparing, because `includes` would not find the text
  // "5" among numbers.
  const rows = troughsOf(batch).filter(({ muong }) => !troughs || troughs.includes(Number(muong)))
  // Each batch stage gets a card even without data. The parameters come from `batchParams`, not
  // straight from the stage's entry.
  return BATCH_STAGES.map((stage) =>
    card(
      html`${stageLabel(stage)}
        <span class="fw-normal text-secondary">${batch.batchNo} · ${showDay(batch.date)} · ${batch.product}</span>`,
      html`${entryView(stage, batch.product, batch.stageData?.[stage], batchParams(batch, stage))}
      ${
        stage === 'taodong'
          ? sideBySide(`Mương (${rows.length})`, ['Mương', 'pH', 'KL tươi', 'KL khô'], rows, (trough) => [
              `Mương ${trough.muong}`,
              showNumber(troughPh(trough)),
              showNumber(trough.klTuoi),
              showNumber(trough.klKho),
            ])
          : nothing
      }`,
    ),
  )
}

function recordStages(record: LineRecord) {
  // Fields and limits both depend on the product, so a record that has none yet is shown by its
  // predicted grade.
  const product = record.product || predictedGrade(record)
  // Takes the trolleys of the trace and not those of the record, so that the table keeps to the
  // trolleys or trough asked for.
  const trolleys = sideBySide(
    `Thùng sấy (${trace.shown.trolleys.length})`,
    ['Thùng sấy', 'Vào lò', 'Ra lò', 'Mương'],
    trace.shown.trolleys,
    ({ trolleyNo, timeIn, timeOut, muongNos }) => [
      `Thùng ${trolleyNo}`,
      timeIn || '—',
      timeOut || '—',
      muongNos?.join(', ') || '—',
    ],
  )
  // Shown on the canmu card only, since it describes the whole record and would otherwise be
  // repeated at each stage.
  const head = [record.productionLine, shiftName(record.shift ?? ''), record.crew, showDay(record.date)]
  return LINE_STAGES.map((stage) =>
    card(
      html`${stageLabel(stage)}
        <span class="fw-normal text-secondary">${stage === 'canmu' ? head.filter(Boolean).join(' · ') : ''}</span>`,
      html`${entryView(stage, product, record.stageData?.[stage] as StageEntry | undefined)}
      ${stage === 'say' ? trolleys : nothing}`,
    ),
  )
}

const line = ({ stage, state: reached, time, elsewhere }: TracedStage) =>
  html`<li class=${colours[reached]}>
    ${drawn[reached]} ${stageLabel(stage)} ${time} ${elsewhere && `(↗ ${elsewhere})`}
  </li>`

/** A line record that rolls the batch. */
function linkedRecord(record: LineRecord) {
  const { productionLine = '', shift = '', muongNumbers = [], currentStage = '' } = record
  // `tracedStages` finds trolleys that went elsewhere only in the records it is given, so those of
  // the batch are joined by the ones the page holds. A record in both lists does no harm, as only
  // the first handover is used.
  const others = [...trace.shown.records, ...lineRecords]
  return html`<div>
    <b>${record.recordCode}</b> · DC ${productionLine} ·
    ${shiftName(shift)}${muongNumbers.length ? ` · Mương: ${muongNumbers.join(', ')}` : ''} · Bước:
    ${stageLabel(currentStage)}
    <ul class="list-unstyled d-flex flex-wrap gap-3 m-0">
      ${tracedStages(record, others).map(line)}
    </ul>
  </div>`
}

/**
 * One layout for both traces: empty lists draw nothing, so a batch shows no record stages and a
 * line record no list of linked records.
 */
const stagesView = () =>
  html`${trace.shown.sources.map(source)} ${trace.shown.batches.map(batchView)}
  ${trace.shown.record ? recordStages(trace.shown.record) : nothing}
  ${trace.shown.records.length ? card('📄 Phiếu dây chuyền', trace.shown.records.map(linkedRecord)) : nothing}`

function body(again: () => void) {
  // The order matters: while a retry is loading, the skeleton takes precedence over a problem.
  if (trace.loading) return skeleton()
  if (trace.problem) return failure('Không đọc được dữ liệu truy xuất.', 'Kiểm tra mạng rồi thử lại.', again)
  const button = (name: Tab, label: string) =>
    html`<button
      type="button"
      class=${tab === name ? 'nav-link trace-tab active' : 'nav-link trace-tab'}
      data-tab=${name}
      @click=${() => switchTraceTab(name)}
    >
      ${label}
    </button>`
  // Both panes are always drawn and the tab only hides one, so switching needs a redraw but no new
  // reading.
  return html`<p class="h6">${[trace.shown.title, trace.shown.about].filter(Boolean).join(' · ')}</p>
    <nav class="k-tabs nav nav-pills mb-3" id="traceTabBar">
      ${button('stages', '🧭 Công đoạn')} ${button('audit', '🕘 Nhật ký')}
    </nav>
    <div class="vstack gap-3" id="traceModalBody" ?hidden=${tab !== 'stages'}>${stagesView()}</div>
    <div id="traceAuditBody" ?hidden=${tab !== 'audit'}>${renderAuditLog(trace.shown.subject)}</div>`
}

publish({ switchTraceTab, _traceResolveXeDoi: trucksOfTank, renderAuditLog })
