// The year of the fertiliser supervision: plans, the teams' diary and the minutes, as they were last read.
import { redraw } from '#components/screens'
import { missingParts } from '#utils/reason'
import { type DiaryRow, FERTILISER_DIARY, FERTILISER_PLANS, type LotPlan } from '#records/fertiliser'
import type { Declaration } from '#records/declaration'
import type { DiaryVerdict, FertiliserMinutes } from '#records/field-minutes'
import { COL } from '#records/garden'
import { LOT_VISIT_FIELDS, GARDEN_VISITS } from '#records/lot-visits'
import type { Lot } from '#records/lots'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { dtBon } from '#sanluong/fertiliser/calculations'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { thisYear } from '#utils/dates'
import { collection } from '#utils/db'
import { completeRecord } from '#utils/documents/complete'
import { hasKeptReading, lastRead, readNextYear, HALF_DAY } from '#utils/lists/last-read'
import { readMany, type Conditions } from '#utils/lists/whole-collection'
import { joinWaiting, visitEntry } from '#sanluong/visits/visit-entry'
import { doiChieu, type Reconciliation, type CountedBags } from './core/reconciliation'
import { hostPage } from './host'

export const fertiliserYear = {
  nam: thisYear(),
  /** Those that fertilise something. */
  plans: [] as LotPlan[],
  diary: [] as DiaryRow[],
  minutes: [] as FertiliserMinutes[],
  /** What could not be read. */
  problem: '',
  /** Without the diary nobody knows what the teams wrote. */
  noDiary: false,
  /** ms; the device's last reading of that time, for the server did not answer. */
  asOf: undefined as number | undefined,
  loading: false,
  loaded: false,
}
export const fertiliserFilter = { team: '', result: '' as DiaryVerdict | '', text: '' }

let byLot = new Map<string, DiaryRow[]>()
/** As the lot is called today: with a corrected code the year's plan and diary go on under it, and minutes do not. */
const named =
  (lots: ReadonlyMap<string, Lot>) =>
  <Row extends { loCode: string; loKey: string }>(row: Row): Row => {
    const loKey = row.loKey || lotKeyOf(row.loCode)
    const code = lots.get(loKey)?.idvc_danhmuc_lo
    return code && lotKeyOf(code) !== loKey ? { ...row, loCode: code, loKey: lotKeyOf(code) } : { ...row, loKey }
  }

/** `problem` says what could not be read. */
async function readYear(year: number) {
  const missing = missingParts()
  let refused = false
  const rows = async <Row extends { id: string }>(name: string, label: string, conditions: Conditions) => {
    try {
      const found = await readMany<Omit<Row, 'id'>>(collection(hostPage.db, name), conditions)
      return found.map(({ id, data }) => ({ ...data, id }) as Row)
    } catch (error) {
      console.warn(`[giám sát bón phân] ${label}:`, error)
      missing.add(label, error)
      refused ||= (error as { code?: string }).code === 'permission-denied'
      return undefined
    }
  }
  const [plans, diary, minutes] = await Promise.all([
    rows<LotPlan>(FERTILISER_PLANS, 'kế hoạch', [['nam', '==', year]]),
    rows<DiaryRow>(FERTILISER_DIARY, 'nhật ký đội', [['nam', '==', year]]),
    rows<FertiliserMinutes>(GARDEN_VISITS, 'biên bản', [['loai', '==', 'bonphan']]),
  ])
  return { plans, diary, minutes, problem: missing.text(), refused }
}

let asked = 0
export async function loadFertiliserYear(year = thisYear()) {
  const mine = ++asked
  if (year !== fertiliserYear.nam) fertiliserYear.loaded = false
  Object.assign(fertiliserYear, { nam: year, loading: true })
  redraw()
  // Of the device's own copy.
  const catalog = CatalogCache.list<Lot & { id: string }>(hostPage.db, COL.lo).catch((error: unknown) => {
    console.warn('[giám sát bón phân] danh mục lô:', error)
    return []
  })
  const waiting = (await visitEntry.waiting()).filter((one) => one.loai === 'bonphan') as FertiliserMinutes[]
  await lastRead(
    `giamsatbp/${year}`,
    () => readYear(year),
    async (found, asOf) => {
      const lots = lotsByKey(await catalog)
      if (mine === asked) take(year, found, waiting, lots, asOf) // else opened again meanwhile
    },
  )
}

/** For a day without a network, where nobody has opened the tab. */
export async function prepare() {
  if (!fertiliserYear.loaded && !(await hasKeptReading(`giamsatbp/${thisYear()}`, HALF_DAY))) await loadFertiliserYear()
  await readNextYear('giamsatbp', readYear)
}

function take(
  year: number,
  { plans, diary, minutes, problem }: Awaited<ReturnType<typeof readYear>>,
  waiting: readonly FertiliserMinutes[],
  lots: ReadonlyMap<string, Lot>,
  asOf?: number,
) {
  const withKey = named(lots)
  // What cannot be read again stays as it was: the party goes on from lot to lot without a network.
  const before = fertiliserYear.loaded ? fertiliserYear : undefined
  Object.assign(fertiliserYear, {
    plans: plans?.map(withKey).filter((plan) => dtBon(plan) > 0) ?? before?.plans ?? [],
    diary: diary?.map(withKey) ?? before?.diary ?? [],
    minutes:
      (minutes && joinWaiting(minutes, waiting))
        ?.filter((one) => Number(one.nam) === year || String(one.ngay).startsWith(String(year)))
        .map((one) => withKey(completeRecord<FertiliserMinutes>(LOT_VISIT_FIELDS as Declaration, one))) ??
      before?.minutes ??
      [],
    problem,
    asOf,
    noDiary: !diary && (!before || before.noDiary),
    loading: false,
    loaded: true,
  })
  byLot = new Map()
  for (const row of fertiliserYear.diary) {
    const rowsOfLot = byLot.get(row.loKey)
    if (rowsOfLot) rowsOfLot.push(row)
    else byLot.set(row.loKey, [row])
  }
  redraw()
}

export const reconciliationOf = (minutes: CountedBags): Reconciliation =>
  doiChieu(minutes, byLot.get(minutes.loKey) ?? [])

export interface ListedMinutes {
  one: FertiliserMinutes
  /** None while the diary could not be read. */
  against?: Reconciliation
}

const ofTeam = ({ idphongban = '' }: { idphongban?: string }) =>
  !fertiliserFilter.team || idphongban === fertiliserFilter.team
export const teamMinutes = () => fertiliserYear.minutes.filter(ofTeam)
export const teamDiary = () => fertiliserYear.diary.filter(ofTeam)

/** The minutes that the filters leave, the newest first. */
export function listedMinutes(): ListedMinutes[] {
  const text = fertiliserFilter.text.trim().toUpperCase()
  const order = ({ one }: ListedMinutes) => `${one.ngay} ${one.createdAt}`
  return teamMinutes()
    .filter(
      ({ loCode, createdByName, thanhVien }) =>
        !text || `${loCode} ${createdByName} ${thanhVien}`.toUpperCase().includes(text),
    )
    .map((one) => ({ one, against: fertiliserYear.noDiary ? undefined : reconciliationOf(one) }))
    .filter(({ against }) => !fertiliserFilter.result || against?.kq === fertiliserFilter.result)
    .sort((a, b) => (order(a) < order(b) ? 1 : order(a) > order(b) ? -1 : 0))
}
