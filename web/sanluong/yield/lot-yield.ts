// The year's yield of every lot, as the server has computed it: for the map, the dossier and the land tabs.
import { showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import type { Plot } from '#records/plots'
import { LOT_YIELD, YIELD_STATE, type LotYieldRecord, type YieldState } from '#records/yield-tables'
import { instantOf, showDay } from '#utils/dates'
import { collection, db, doc, getDoc } from '#utils/db'
import { lastRead, type ScreenReading } from '#utils/lists/last-read'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { readMany } from '#utils/lists/whole-collection'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { keysOfLot } from '#sanluong/lots/lot-codes'
import type { MapYield } from '#sanluong/map/map-layers'
import { recentAnswer, FIVE_MINUTES } from '#sanluong/memo'
import { LOS } from '#sanluong/page'
import { recomputeYield } from './yield-server'

const stateOf = (lifetime: number) =>
  recentAnswer(
    'wpMeta',
    lifetime,
    async () => ((await getDoc(doc(db, YIELD_STATE))).data() ?? {}) as Partial<YieldState>,
  )

const runOf = ({ computedAt }: Partial<YieldState>) => instantOf(computedAt)?.getTime()

/** What the server's tables hold; empty before the first computation. */
export const yieldTableState = () => stateOf(FIVE_MINUTES)

/**
 * Rows of the server's tables, with the state that belongs to them: a day that the one knows and the other does not
 * would count twice, or never. The server changes both at once each night, also under a page that stayed open.
 */
export async function readOfOneRun<Rows>(
  read: () => Promise<Rows>,
): Promise<{ state: Partial<YieldState>; rows: Rows }> {
  let state = await yieldTableState()
  for (;;) {
    const rows = await read()
    const now = await stateOf(0)
    if (runOf(now) === runOf(state)) return { state, rows }
    state = now
  }
}

interface YieldTable {
  state: Partial<YieldState>
  /** Also those of earlier years. */
  rows: { id: string; data: Partial<LotYieldRecord> }[]
}

async function fromServer(): Promise<YieldTable & ScreenReading> {
  const read = () => readMany<Partial<LotYieldRecord>>(collection(db, LOT_YIELD))
  try {
    return { ...(await readOfOneRun(read).catch(async () => ({ state: {}, rows: await read() }))), problem: '' }
  } catch (error) {
    const refused = (error as { code?: string }).code === 'permission-denied'
    return { state: {}, rows: [], problem: reasonOf(error) || 'Lỗi tải', refused }
  }
}

/**
 * The lot table with its state, which may fail alone. Without a network the device's copy serves: a table of its own, for
 * the SDK would store each row, all in one go, which a phone feels.
 */
export const readYieldTable = () =>
  recentAnswer('lotYield', FIVE_MINUTES, async () => {
    let table: (YieldTable & ScreenReading) | undefined
    await lastRead('lotYield', fromServer, (found) => {
      if (!table) table = found
      else if (!found.problem) take(Object.assign(table, found)) // the server was late
    })
    if (!table || table.problem) throw new Error(table?.problem)
    return table
  })

// ---- what the map and the dossier show

export const lotYields = {
  /** By lot code. */
  table: {} as Record<string, Partial<LotYieldRecord>>,
  loaded: false,
  /** The last day that it holds: "09/10/2026". */
  asOf: '',
}
let byKey = new Map<string, Partial<LotYieldRecord>>()
let loading: Promise<void> | undefined

function offer() {
  const { table, loaded, asOf } = lotYields
  publish({ _loYield: table, _loYieldLoaded: loaded, _loYieldAsOf: asOf })
}

/** Reads the table once per page; a failure leaves it unread, for the next call. */
export function loadLoYield(): Promise<void> {
  if (lotYields.loaded) return Promise.resolve()
  loading ??= read().finally(() => (loading = undefined))
  return loading
}

/** In January most lots still have their record of the old year: that is no yield up to the table's last day. */
function ofItsYear(rows: readonly { id: string; data: Partial<LotYieldRecord> }[], { asOf }: Partial<YieldState>) {
  const year = Number(asOf?.slice(0, 4)) || Math.max(...rows.map(({ data }) => data.year ?? 0))
  return rows.filter(({ data }) => !data.year || data.year === year)
}

function take({ state, rows }: YieldTable) {
  const table = Object.fromEntries(ofItsYear(rows, state).map(({ id, data }) => [data.code || id, data]))
  byKey = new Map(Object.entries(table).map(([code, row]) => [lotKeyOf(code), row]))
  const asOf = showDay(state.asOf) || lotYields.asOf
  Object.assign(lotYields, { table, asOf, loaded: true })
  offer()
  changed('lotYield')
  redraw()
}

async function read() {
  try {
    take(await readYieldTable())
  } catch (error) {
    console.warn('[sanluong_lo_yield]', error)
  }
}
onChanged('yield', () => {
  lotYields.loaded = false
  offer()
})

/** The figures of a lot on the map. */
export function slYieldOf({ loCode, code }: Pick<Plot, 'loCode' | 'code'>): MapYield {
  const { table, loaded, asOf } = lotYields
  if (!loaded) return { loading: true, asOf }
  const key = lotKeyOf(loCode || code)
  // Until the table is computed again it has a lot under its former code.
  const row = table[loCode] ?? table[code] ?? byKey.get(keysOfLot(key).find((one) => byKey.has(one)) ?? '')
  const lot = LOS.find((one) => lotKeyOf(one.idvc_danhmuc_lo) === key)
  return {
    qk: row?.qk ?? 0,
    ns: row?.nangsuat ?? 0,
    dienTich: row?.dienTich || lot?.dienTich || 0,
    qhbc: lot?.qhbc ?? '',
    qhbcChiTiet: lot?.qhbcChiTiet ?? '',
    asOf,
  }
}

// ---- a new computation

/** For a `busyButton`, which reads `RECOMPUTING_LABEL` meanwhile. */
export const RECOMPUTE_LABEL = '♻️ Tính lại SL/lô'
export const RECOMPUTING_LABEL = '⏳ Đang tính…'

/** True when the tables are new; whoever shows them listens to `yield`. */
export async function recalcServerYield(): Promise<boolean> {
  if (!me.isAdmin) {
    await showAlert('Chỉ admin được tính lại SL/lô trên máy chủ.')
    return false
  }
  const question = `Tính lại sản lượng LŨY KẾ NĂM trên máy chủ?
(Cho bản đồ lô + lịch sử công nhân/phần cây; có thể mất 1–2 phút.)`
  if (!(await showConfirm(question))) return false
  let done
  try {
    done = await recomputeYield()
  } catch (error) {
    await showAlert(`❌ ${reasonOf(error) || 'Lỗi tính'}`)
    return false
  }
  const { lotCount, wpCount, dailyCount, weighings, harvest, cleaned } = done
  changed('yield')
  void loadLoYield()
  const lines = [
    `✅ Đã tính ${lotCount} lô + ${wpCount} cặp CN×phần cạo + ${dailyCount} dòng theo ngày (từ ${weighings} phiếu cân + ${harvest} nghiệm thu).`,
  ]
  if (cleaned > 0)
    lines.push(`🧹 Đã dọn ${cleaned} dòng mồ côi (phần cạo cũ sau khi phân công lại — trước đây bị cộng hai lần).`)
  if (!harvest) lines.push('', '⚠ Không có nghiệm thu WEX trong kỳ → chưa qui trả được (QK qui trả = 0).')
  await showAlert(lines.join('\n'))
  return true
}

offer()
publish({ loadLoYield, slYieldOf, recalcServerYield, _wpMeta: yieldTableState })
declare module '#utils/news' {
  interface News {
    /** The lots' yield has been read: `lotYield` holds it. */
    lotYield: void
  }
}
