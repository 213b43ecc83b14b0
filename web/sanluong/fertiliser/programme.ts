// The fertiliser programme of a year: its records as they were read, who may write what, and how every change is stored
// together with its line in the history. The screens of the module are files of `views/`; each adds its own operations
// to `SanluongBonPhan`.
import { showAlert } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { redraw, typed } from '#components/screens'
import {
  type ApprovalState,
  type DiaryRow,
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  FERTILISER_RECEIPTS,
  type FertiliserReceipt,
  type HistoryEntry,
  type LotPlan,
  type TeamApproval,
  type YearConfig,
} from '#records/fertiliser'
import type { Lot } from '#records/lots'
import { nameOfPerson } from '#records/personnel'
import { unitPrefix } from '#records/units'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { doiName } from '#sanluong/core/names'
import { DOIS, catalogVersion, LOS } from '#sanluong/page'
import { myTeams, myPoints } from '#sanluong/rights'
import { joinWaiting } from '#sanluong/visits/visit-entry'
import { collection, db, doc, type DocumentReference, getDocsFromServer, query, runTransaction, where } from '#utils/db'
import { thisMoment, thisYear } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { keepPresent } from '#utils/page/present'
import { missingParts } from '#utils/reason'
import { compareText } from '#utils/text'
import * as calculations from './calculations'
import { hasKeptReading, lastRead, readNextYear, HALF_DAY } from '#utils/lists/last-read'
import { allSent, readMany } from '#utils/lists/whole-collection'
import { rightNow } from '#utils/server/server-clock'
import { GARDEN_CLASSES } from './constants'
import { diaryEntry } from './diary-entry'
import { receiptEntry } from './receipt-entry'

export type ViewKey = 'kh' | 'nk' | 'td' | 'bd' | 'nhap' | 'mt' | 'gs' | 'dl'

/** The year that is shown. Lists change in memory right after their own writes; other devices' changes come with a reload. */
export const programme = {
  nam: thisYear(),
  cfg: null as YearConfig | null,
  plans: [] as LotPlan[],
  diary: [] as DiaryRow[],
  /** By team code; a team without one is still preparing. */
  states: {} as Record<string, TeamApproval>,
  receipts: [] as FertiliserReceipt[],
  /** What could not be read. While it says something, nothing is written: figures may be missing. */
  problem: '',
  /** ms; the lists are the device's last reading of that time, for the server did not answer. */
  asOf: undefined as number | undefined,
  loaded: 0,
  reads: 0,
  loading: false,
}
export const screenState = { view: 'kh' as ViewKey, doi: '', to: '', openings: 0 }

// ---- reading

let sequence = 0
let running: { nam: number; done: Promise<void> } | undefined

async function readYear(year: number) {
  const missing = missingParts()
  let refused = false
  // The quick way knows nothing of what still waits on this device: a record of the field would seem lost, and come twice.
  const isSent = await allSent().then(
    () => true,
    () => false,
  )
  // Nor is the device asked instead: it holds what was written on it, and would pass that for the whole year.
  const rows = async <Row extends { id: string }>(all: ReturnType<typeof collection>): Promise<Row[]> => {
    const found = isSent
      ? await readMany<Omit<Row, 'id'>>(all, [['nam', '==', year]])
      : (await getDocsFromServer(query(all, where('nam', '==', year)))).docs.map((one) => ({
          id: one.id,
          data: one.data() as Omit<Row, 'id'>,
        }))
    return found.map(({ id, data }) => ({ ...data, id }) as Row)
  }
  /** Undefined: not read. */
  const ofYear = async <Row extends { id: string }>(name: string, label: string): Promise<Row[] | undefined> => {
    try {
      return await rows<Row>(collection(db, name))
    } catch (error) {
      console.warn(`[bón phân] ${label} ${year}:`, error)
      missing.add(label, error)
      refused ||= (error as { code?: string }).code === 'permission-denied'
      return undefined
    }
  }
  const [configs, plans, diary, states, receipts] = await Promise.all([
    ofYear<YearConfig & { id: string }>(FERTILISER_CONFIG, 'định lượng'),
    ofYear<LotPlan>(FERTILISER_PLANS, 'kế hoạch'),
    ofYear<DiaryRow>(FERTILISER_DIARY, 'nhật ký'),
    ofYear<TeamApproval>(FERTILISER_APPROVALS, 'trạng thái duyệt'),
    ofYear<FertiliserReceipt>(FERTILISER_RECEIPTS, 'phiếu nhận phân'),
  ])
  return {
    configs,
    plans,
    diary,
    states,
    receipts,
    problem: missing.text(),
    refused,
  }
}

async function read(year: number) {
  const mine = ++sequence
  const waiting = { diary: await diaryEntry.waiting(), receipts: await receiptEntry.waiting() }
  const isHere = () => mine === sequence // else another year was chosen meanwhile
  await lastRead(
    `bonphan/${year}`,
    () => readYear(year),
    (found, asOf) => isHere() && take(year, found, waiting, asOf),
  )
}

function take(
  inYear: number,
  { configs, plans, diary, states, receipts, problem }: Awaited<ReturnType<typeof readYear>>,
  waiting: { diary: readonly DiaryRow[]; receipts: readonly FertiliserReceipt[] },
  asOf?: number,
) {
  const { id: _id, ...cfg } = configs?.find(({ id }) => id === String(inYear)) ?? {}
  for (const row of [...(plans ?? []), ...(diary ?? [])]) row.loKey ||= lotKeyOf(row.loCode)
  const withWaiting = <Row extends { id: string; nam: number }>(rows: Row[] | undefined, unsent: readonly Row[]) =>
    rows &&
    joinWaiting(
      rows,
      unsent.filter(({ nam }) => nam === inYear),
    )
  // What was there before stays in sight when the same year cannot be read anew.
  const old = programme.loaded === inYear ? programme : undefined
  Object.assign(programme, {
    nam: inYear,
    cfg: configs ? ('nam' in cfg ? cfg : null) : (old?.cfg ?? null),
    plans: plans ?? old?.plans ?? [],
    diary: withWaiting(diary, waiting.diary) ?? old?.diary ?? [],
    receipts: withWaiting(receipts, waiting.receipts) ?? old?.receipts ?? [],
    states: states
      ? Object.fromEntries(states.flatMap((one) => (one.doi ? [[one.doi, one]] : [])))
      : (old?.states ?? {}),
    problem,
    asOf,
    loaded: inYear,
    reads: programme.reads + 1,
  })
  redraw()
}

/** One year at a time; the same year asked twice is read once. */
export async function loadYear(inYear?: number | string, force = false): Promise<void> {
  const wanted = Number(inYear) || programme.nam
  if (!force) {
    if (running) {
      if (running.nam === wanted) return running.done
    } else if (programme.loaded === wanted) return
  }
  programme.nam = wanted
  programme.loading = true
  redraw()
  const mine: NonNullable<typeof running> = { nam: wanted, done: read(wanted) }
  running = mine
  try {
    await mine.done
  } finally {
    if (running === mine) {
      running = undefined
      programme.loading = false
    }
    redraw()
  }
}

/** Before figures of the whole year leave the screen. False, and said, where some of it is missing: it would count as none. */
export async function loadWholeYear() {
  await loadYear(undefined, !!programme.problem)
  if (programme.problem) notify(`Không tải đủ dữ liệu bón phân (${programme.problem}). Thử lại sau.`, 'error')
  return !programme.problem
}

/** For who works in the garden: the year lies on the device before the network is gone. */
export async function prepare() {
  if (me.may('garden.edit') || !mayWriteSomeLot()) return
  if (!(await hasKeptReading(`bonphan/${thisYear()}`, HALF_DAY))) await loadYear(thisYear())
  await readNextYear('bonphan', readYear)
}

onChanged('outbox', ({ refused }) => refused && programme.loaded && loadYear(programme.nam, true))

/** Whether a view holds typed settings of the year that is shown. */
export const typingChecks: (() => boolean)[] = []
const isTyped = () => typingChecks.some((isTyping) => isTyping())
askBeforeLeaving(isTyped)
keepPresent(programme, 'nam', thisYear, {
  unless: isTyped,
  read: () => (programme.loaded || programme.loading) && loadYear(),
})

// ---- teams and lots

/** Code of a team by its id: the beginning of its lot codes. '' : the team takes no part. */
export const teamCodeOf = (teamId: string | undefined) => unitPrefix(DOIS.find((one) => one.idphongban === teamId))
export const teamIdOf = (code: string) =>
  DOIS.find(({ idphongban }) => teamCodeOf(idphongban) === code)?.idphongban ??
  programme.plans.find(({ doi }) => doi === code)?.idphongban ??
  ''
export const teamName = (code: string) => doiName(teamIdOf(code)) || code

/** Codes of the catalog's teams, and those that only plans know. */
export const teamCodes = () =>
  [...new Set([...DOIS.map(({ idphongban }) => teamCodeOf(idphongban)), ...programme.plans.map(({ doi }) => doi)])]
    .filter(Boolean)
    .sort()

export const searchText = () => typed('bpSearch').trim().toUpperCase()

/** Plans of the chosen team and point that the search finds, in the order of all lists. */
export function filteredPlans(): LotPlan[] {
  const text = searchText()
  return programme.plans
    .filter(
      (plan) =>
        (!screenState.doi || plan.doi === screenState.doi) &&
        (!screenState.to || plan.idbophan === screenState.to) &&
        (!text || plan.loCode.toUpperCase().includes(text) || (plan.tenLo ?? '').toUpperCase().includes(text)),
    )
    .sort(
      (a, b) =>
        compareText(a.doi, b.doi) ||
        GARDEN_CLASSES.indexOf(a.vc) - GARDEN_CLASSES.indexOf(b.vc) ||
        compareText(a.loCode, b.loCode),
    )
}

let known: { of: number; lots: Map<string, Lot> } | undefined
/** The catalogue's lots by their keys, and by those that they had before. */
export function catalogLots() {
  if (known?.of !== catalogVersion) known = { of: catalogVersion, lots: lotsByKey(LOS) }
  return known.lots
}

// ---- rights

export type Place = { doi?: string; idphongban?: string; idbophan?: string; loKey?: string }

export const mayWriteTeam = (code: string) => me.may('garden.edit') || (me.writes && myTeams().includes(teamIdOf(code)))
/** It may have gone to another team or point since the record was made. */
export function mayWriteLot(record: Place) {
  const lot = catalogLots().get(record.loKey ?? '')
  const { doi = '', idphongban, idbophan }: Place = lot?.idphongban ? lot : record
  return (
    me.may('garden.edit') ||
    (me.writes && (myTeams().includes(idphongban || teamIdOf(doi)) || (!!idbophan && myPoints().includes(idbophan))))
  )
}
/** Some lot. */
export const mayWriteSomeLot = () =>
  me.may('garden.edit') || (me.writes && (myTeams().length > 0 || myPoints().length > 0))

export const approvalStateOf = (code: string): ApprovalState => programme.states[code]?.trangThai ?? 'lap'
/** Handed in or approved: only administrators change the team's plans. */
export const isTeamLocked = (code: string) => approvalStateOf(code) !== 'lap'
/** Approved once: every change of the team's plans needs a reason. */
export const wasApproved = (code: string) => !!programme.states[code]?.daDuyet

// ---- writing

/**
 * Reads or writes what belongs to the year that is shown, outside a dialog: meanwhile nobody turns to another year, or types
 * what the answer would take away.
 */
export const undisturbed = <T>(work: () => Promise<T>) => withProgress('Đang xử lý…', work)

/** Every write asks it first, and stops at true. */
export function isWriteBlocked(): boolean {
  if (programme.loading) {
    void showAlert('Đang tải dữ liệu của năm. Chờ tải xong rồi làm lại.')
    return true
  }
  if (!programme.problem) return false
  void showAlert(`⛔ Không tải đủ dữ liệu (${programme.problem}) nên chưa ghi được. Bấm ↻ để tải lại.`)
  return true
}

export const stamp = () => {
  const user = me.record
  return { updatedAt: thisMoment().toISOString(), updatedBy: user?.id ?? null, updatedByName: nameOfPerson(user) }
}

/** What takes the writes: a batch, or a transaction. */
export interface Writer {
  set: (place: DocumentReference, data: object) => unknown
  delete: (place: DocumentReference) => unknown
}

type Change = Omit<HistoryEntry, 'id' | 'nam' | 'at' | 'byName'> & { nam?: number }
export function historyLine(entry: Change) {
  const { updatedBy: by, updatedByName: byName } = stamp()
  const at = new Date(rightNow()).toISOString()
  const known = Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== undefined))
  return { nam: programme.nam, at, by, byName, ...known }
}
/** The line of the history that goes into the same batch, or transaction, as the change. */
export const addHistory = (to: Writer, entry: Change) =>
  void to.set(doc(collection(db, FERTILISER_HISTORY)), historyLine(entry))

/** Documents of one transaction. */
const BATCH_SIZE = 100
/** Whole documents under their ids, but only those that nobody has made meanwhile. Answers them. */
export async function createMissing<Row extends { id: string }>(
  name: string,
  rows: readonly Row[],
  progress?: (done: number, total: number) => void,
): Promise<Row[]> {
  const written: Row[] = []
  for (let at = 0; at < rows.length; at += BATCH_SIZE) {
    const part = rows.slice(at, at + BATCH_SIZE)
    const open = await runTransaction(db, async (transaction) => {
      const stored = await Promise.all(part.map(({ id }) => transaction.get(doc(db, name, id))))
      const missing = part.filter((_, row) => !stored[row]!.exists())
      for (const { id, ...record } of missing) transaction.set(doc(db, name, id), record)
      return missing
    })
    written.push(...open)
    progress?.(at + part.length, rows.length)
  }
  return written
}

// ---- the module object

/** For the console, where other files add what they do, and their pure calculations to `_calc`; code imports these. */
export const SanluongBonPhan = {
  _calc: {
    ...calculations,
    _ppGon: calculations.mainMethod,
    khacDanhMuc: calculations.catalogExcess,
    _arr4: calculations.amountsByKind,
    merged4: calculations.mergedAmounts,
    plus: calculations.addAmounts,
    times: calculations.scaleAmounts,
    some: calculations.hasAmount,
    groupOf: calculations.gardenGroupOf,
    lanOf: calculations.applicationNumber,
    _donGia: calculations.fertiliserPrices,
    planId: calculations.fertiliserPlanId,
    cocauCongTy: calculations.companyStructure,
    _gt: calculations.historyText,
    _diff: calculations.historyChanges,
  },
  /** A name that others call; nothing is left to set up. */
  init: () => {},
  async open(force = false) {
    screenState.openings++
    await loadYear(programme.nam, force)
    chooseOwnTeam()
  },
  load: loadYear,
  render: redraw,
  setView(view: ViewKey) {
    screenState.view = view
    redraw()
  },
  async setNam(year: number | string) {
    await loadYear(year)
  },
  onDoi(code: string) {
    screenState.doi = code
    screenState.to = ''
    redraw()
  },
}

/** Who works for one team begins with it. */
function chooseOwnTeam() {
  if (screenState.doi || me.sees('garden.manage') || me.may('garden.edit')) return
  const own = [...new Set(myTeams().map(teamCodeOf))].filter((code) => teamCodes().includes(code))
  if (own.length === 1) SanluongBonPhan.onDoi(own[0]!)
}

publish({ SanluongBonPhan, _bpEnsureInit: SanluongBonPhan.init })
