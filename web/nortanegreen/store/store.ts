// The open period on this page: its tables as listeners keep them, and every change with its entry in the period's log.
import {
  BANG_NAP_KHI_MO,
  CARBON_ENTERPRISES,
  CARBON_PERIODS,
  CARBON_ROOTS,
  type CarbonEnterprise,
  type CarbonLogEntry,
  type CarbonPeriod,
  type TemplatePresence,
} from '#records/carbon'
import { engineInput, factorsOf, lineList, type PeriodData, productList } from '#nortanegreen/engine-input'
import { isLocked, LOCKED } from '#nortanegreen/rights'
import { rightNow } from '#utils/server/server-clock'
import { compareText } from '#utils/text'
import type { Bridge, AlsoWritten, StoredRecord } from './bridge'
import { logEntry, maMoi, numbered, same, timeText } from './entries'
import { savedRuns } from './saved-runs'

/** Somebody whose last sign of life is older has left the template. */
const HAN_CO_MAT_MS = 90_000
/** Without an answer for so long, the network is as good as none. */
const TIMEOUT_MS = 30_000

type Table = (typeof BANG_NAP_KHI_MO)[number]
type Row = Record<string, unknown> & { id: number }

interface OpenPeriod {
  id: string
  lists: Map<string, Row[]>
  stops: (() => void)[]
}

export interface Extras {
  nguoi?: string
  ghi_chu?: string
  doanh_nghiep_id?: number | null
  du_an_id?: number | null
  /** For what may exist once: an id made of what it is about. Where it is taken, the record there is changed. */
  id?: number
}
interface Options {
  /** Name of the person at this page. */
  nguoi?: () => string
  /** False: without listeners. */
  theoDoi?: boolean
}

interface Sua {
  da_doi: number
  truoc: StoredRecord
  sau: StoredRecord
}

export function taoKhoFirestore(bridge: Bridge, { nguoi = () => 'web', theoDoi = true }: Options = {}) {
  let open: OpenPeriod | null = null
  let opening: Promise<unknown> = Promise.resolve()
  const listeners = new Set<() => void>()
  /** Called after each delivery of any table. */
  const arrivals = new Set<() => void>()

  const opened = () => {
    if (!open) throw new Error('Chưa mở kỳ báo cáo nào')
    return open
  }
  const pathOf = (table: string, period?: string) =>
    CARBON_ROOTS[table] ?? `${CARBON_PERIODS}/${period ?? opened().id}/${table}`
  const rows = (table: string) => opened().lists.get(table) ?? []
  const find = (table: string, id: unknown) => rows(table).find((row) => String(row.id) === String(id))

  /** One table of a period, first as it stands and then after each change. */
  const follow = (period: OpenPeriod, table: string) =>
    new Promise<void>((done, failed) => {
      const take = (records: StoredRecord[]) => {
        const first = !period.lists.has(table)
        period.lists.set(table, numbered(records))
        done()
        if (open !== period) return
        for (const arrived of arrivals) arrived()
        if (!first) for (const changed of listeners) changed()
      }
      const path = pathOf(table, period.id)
      if (theoDoi) period.stops.push(bridge.theoDoi(path, take, failed))
      else bridge.docs(path).then(take, failed)
    })

  const close = ({ stops }: OpenPeriod) => stops.splice(0).forEach((stop) => stop())

  async function openPeriod(id: number | string) {
    if (!(await bridge.layDoc(CARBON_PERIODS, String(id)))) throw new Error(`Không tìm thấy kỳ báo cáo ${id}`)
    const period: OpenPeriod = { id: String(id), lists: new Map(), stops: [] }
    let timer: ReturnType<typeof setTimeout> | undefined
    const late = new Promise<never>((_, failed) => {
      timer = setTimeout(() => failed(new Error('Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.')), TIMEOUT_MS)
    })
    try {
      // Factors and the period's settings and lock decide results, too: they are followed like the tables.
      await Promise.race([
        late,
        Promise.all([...Object.keys(CARBON_ROOTS), ...BANG_NAP_KHI_MO].map((table) => follow(period, table))),
      ])
    } catch (error) {
      close(period)
      throw error
    } finally {
      clearTimeout(timer)
    }
    // The former period serves until the next one is whole.
    if (open) close(open)
    open = period
    return layDuAn()
  }

  const layDuAn = () => {
    const period = find('du_an', opened().id)
    if (!period) throw new Error(`Không tìm thấy kỳ báo cáo ${opened().id}`)
    return period as unknown as CarbonPeriod
  }

  function dataOf({ id, lists }: OpenPeriod): PeriodData {
    const row = (table: string, wanted: unknown) => lists.get(table)?.find((one) => String(one.id) === String(wanted))
    const period = row('du_an', id) as CarbonPeriod | undefined
    if (!period) throw new Error(`Không tìm thấy kỳ báo cáo ${id}`)
    const tables = Object.fromEntries(BANG_NAP_KHI_MO.map((table) => [table, lists.get(table) ?? []]))
    return {
      ...(tables as unknown as PeriodData),
      du_an: period,
      doanh_nghiep: (row('doanh_nghiep', period.doanh_nghiep_id) ?? null) as CarbonEnterprise | null,
      he_so_tat_ca: (lists.get('he_so_phat_thai') ?? []) as unknown as PeriodData['he_so_tat_ca'],
    }
  }
  const periodData = () => dataOf(opened())
  const list = <Name extends Table & keyof PeriodData>(table: Name) => rows(table) as unknown as PeriodData[Name]

  /** An enterprise and the period's own record stay open: somebody must be able to unlock it. */
  function chanKhoaKy(table: string) {
    if (open && table !== 'du_an' && table !== 'doanh_nghiep' && isLocked(layDuAn())) throw new Error(LOCKED)
  }

  /** Until the listener has brought what was written: screens compute right after a write. */
  const arrived = (table: string, id: number | string, changes: [string, unknown][] | 'gone' = []) =>
    new Promise<void>((done) => {
      const check = () => {
        const row = open && find(table, id) // the first enterprise is made before any period is open
        const there = changes === 'gone' ? !row : row && changes.every(([name, value]) => same(row[name], value))
        if (theoDoi && open?.lists.has(table) && !there) return
        arrivals.delete(check)
        clearTimeout(timer)
        done()
      }
      const timer = setTimeout(() => {
        arrivals.delete(check)
        done()
      }, 5000)
      arrivals.add(check)
      check()
    })

  const missing = (table: string, id: number | string) =>
    new Error(`Không tìm thấy bản ghi ${table} id=${id}: có thể vừa bị xóa ở nơi khác.`)

  /** A new record under an id that nobody has; it does not wait for the log. */
  async function create(table: string, record: object, cung: (id: number) => AlsoWritten = () => null) {
    let id = maMoi()
    while (!(await bridge.taoDoc(pathOf(table), String(id), record, cung(id)))) id = maMoi()
    return id
  }

  /** The entry of a change, to be written with it. Who reopened a verified period stands in its own log, whichever is open. */
  function entryOf(change: Parameters<typeof logEntry>[0], { nguoi: person }: Extras): AlsoWritten {
    const period = change.bang === 'du_an' && change.hanh_dong === 'SUA' ? String(change.id) : (open?.id ?? null)
    if (period === null) return null
    const [id, fields] = logEntry({ ...change, nguoi: person || nguoi() })
    return [pathOf('nhat_ky', period), id, fields]
  }

  const store = {
    /** Periods are opened one after the other: a hurried choice ends with the last one. */
    moKy(id: number | string): Promise<CarbonPeriod> {
      const next = opening.then(() => openPeriod(id))
      opening = next.catch(() => {})
      return next
    },
    dongKy() {
      if (open) close(open)
      open = null
    },
    get duAnId() {
      return open && open.id
    },
    layDuAn,
    layBanGhiDuAn: async (id: number | string) =>
      (await bridge.layDoc(CARBON_PERIODS, String(id))) as CarbonPeriod | null,
    nguoi,
    /** Everything of a period: the open one as it stands, any other from the server. */
    async duLieu(id: number | string): Promise<PeriodData> {
      if (String(id) === open?.id) return periodData()
      const tables = [...Object.keys(CARBON_ROOTS), ...BANG_NAP_KHI_MO]
      const lists = await Promise.all(tables.map((table) => bridge.docs(pathOf(table, String(id)))))
      return dataOf({
        id: String(id),
        stops: [],
        lists: new Map(lists.map((list, at) => [tables[at]!, numbered(list)])),
      })
    },
    lay: (table: string, id: number | string) => find(table, id),

    danhSachSanPham: () => productList(periodData()),
    danhSachDongLCI: () => lineList(periodData()),
    danhSachHeSo: () => factorsOf(periodData()),
    danhSachDiaDiem: () => list('dia_diem'),
    danhSachMoDun: () => list('mo_dun'),
    danhSachCongDoan: () => list('cong_doan'),
    danhSachBangChung: () => list('bang_chung'),
    danhSachChamChatLuong: () => list('cham_chat_luong'),
    danhSachRaSoat: () => list('ra_soat'),
    danhSachHeSoDanXuat: () => list('he_so_dan_xuat'),
    danhSachBieuMau: () => rows('bieu_mau'),
    duLieuChoEngine: () => engineInput(periodData()),

    /** The newest data period first. */
    async danhSachDuAn(enterprise?: number | string | null) {
      const all = numbered(await bridge.docs(CARBON_PERIODS)) as unknown as CarbonPeriod[]
      return all
        .filter((period) => enterprise == null || String(period.doanh_nghiep_id) === String(enterprise))
        .sort((one, other) => compareText(other.ky_du_lieu, one.ky_du_lieu) || compareText(one.ma, other.ma))
    },

    async danhSachDoanhNghiep() {
      const [all, periods] = await Promise.all([bridge.docs(CARBON_ENTERPRISES), store.danhSachDuAn()])
      return (numbered(all) as unknown as CarbonEnterprise[])
        .map((one) => ({
          ...one,
          so_du_an: periods.filter((period) => String(period.doanh_nghiep_id) === String(one.id)).length,
        }))
        .sort((one, other) => compareText(one.ma, other.ma))
    },

    demNhatKy: (period: number | string) => bridge.dem(pathOf('nhat_ky', String(period))),

    /** The newest entries, without the values before and after. */
    async danhSachNhatKy(period: number | string, most = 500) {
      const fields = ['bang', 'ban_ghi_id', 'hanh_dong', 'nguoi', 'ghi_chu']
      const entries = await bridge.moiNhat(pathOf('nhat_ky', String(period)), 'luc', most, fields)
      type Entry = Omit<CarbonLogEntry, 'truoc' | 'sau'> & { id: string }
      return (entries as unknown as Entry[]).sort(
        (one, other) => compareText(other.luc, one.luc) || compareText(other.id, one.id),
      )
    },

    async them(table: string, fields: object, extras: Extras = {}) {
      chanKhoaKy(table)
      const { id: _, ...record } = fields as Record<string, unknown>
      if (table === 'he_so_phat_thai') {
        record.doanh_nghiep_id = extras.doanh_nghiep_id ?? layDuAn().doanh_nghiep_id ?? null
        if (extras.du_an_id != null) record.du_an_id = extras.du_an_id
      }
      record.tao_luc ??= timeText()
      const { ghi_chu } = extras
      const log = (id: number) => entryOf({ bang: table, id, hanh_dong: 'THEM', sau: record, ghi_chu }, extras)
      const { id: wanted } = extras
      if (wanted !== undefined && !(await bridge.taoDoc(pathOf(table), String(wanted), record, log(wanted)))) {
        const { tao_luc: _made, ...changes } = record
        await store.sua(table, wanted, changes, extras)
        return wanted
      }
      const id = wanted ?? (await create(table, record, log))
      await arrived(table, id)
      return id
    },

    /** Changes the named fields; null is a value, undefined is none. */
    async sua(table: string, id: number | string, fields: object, extras: Extras = {}): Promise<Sua> {
      chanKhoaKy(table)
      const truoc = await bridge.layDoc(pathOf(table), String(id))
      if (!truoc) throw missing(table, id)
      const changes = Object.entries(fields).filter(
        ([name, value]) => value !== undefined && name !== 'id' && !same(truoc[name], value),
      )
      if (!changes.length) return { da_doi: 0, truoc, sau: truoc }
      const after = { ...Object.fromEntries(changes), sua_luc: timeText() }
      const before = Object.fromEntries(changes.map(([name]) => [name, truoc[name] ?? null]))
      const { ghi_chu } = extras
      const log = entryOf({ bang: table, id, hanh_dong: 'SUA', truoc: before, sau: after, ghi_chu }, extras)
      await bridge.capNhatDoc(pathOf(table), String(id), after, log).catch((error: unknown) => {
        throw (error as { code?: string }).code === 'not-found' ? missing(table, id) : error
      })
      await arrived(table, id, changes)
      return { da_doi: 1, truoc, sau: { ...truoc, ...after } }
    },

    /** Quantities of many lines at once. Answers the ids of those that others have changed since: they stay as they are. */
    async suaSoLuong(lines: readonly { id: number; so_luong: number | null; daThay: object }[], ghi_chu: string) {
      const bang = 'dong_lci'
      chanKhoaKy(bang)
      const conflicts = await bridge.capNhatNeu(
        pathOf(bang),
        lines.map(({ id, so_luong, daThay }) => {
          const sau = { so_luong, sua_luc: timeText() }
          const cung = ({ so_luong: before = null }: Record<string, unknown>) =>
            entryOf({ bang, id, hanh_dong: 'SUA', truoc: { so_luong: before }, sau, ghi_chu }, {})
          return { id: String(id), fields: sau, seen: { ...daThay }, cung }
        }),
      )
      const written = lines.filter(({ id }) => !(id in conflicts))
      await Promise.all(written.map(({ id, so_luong }) => arrived(bang, id, [['so_luong', so_luong]])))
      return Object.keys(conflicts).map(Number)
    },

    async xoa(table: string, id: number | string, extras: Extras = {}) {
      chanKhoaKy(table)
      const truoc = await bridge.layDoc(pathOf(table), String(id))
      if (!truoc) throw missing(table, id)
      const { ghi_chu } = extras
      const log = entryOf({ bang: table, id, hanh_dong: 'XOA', truoc, ghi_chu }, extras)
      await bridge.xoaDoc(pathOf(table), String(id), log)
      await arrived(table, id, 'gone')
      return 1
    },

    /** Without a period the open one's log is written; null where there is none. */
    async ghiNhatKy(
      period: number | string | null,
      bang: string,
      id: number | string | null,
      hanh_dong: 'THEM' | 'SUA' | 'XOA' | 'TINH',
      truoc: object | null,
      sau: object | null,
      person?: string,
      ghi_chu?: string | null,
    ) {
      const at = period ?? open?.id
      if (at == null) return null
      const [entry, fields] = logEntry({ bang, id, hanh_dong, truoc, sau, nguoi: person || nguoi(), ghi_chu })
      await bridge.ghiDoc(pathOf('nhat_ky', String(at)), entry, fields)
      return entry
    },

    /** Who else has this entry template open. */
    theoDoiCoMat: (template: number | string, uid: string, callback: (others: TemplatePresence[]) => void) =>
      bridge.theoDoi(pathOf('dang_nhap'), (records) =>
        callback(
          (records as unknown as TemplatePresence[]).filter(
            (one) =>
              String(one.bieu_mau_id) === String(template) &&
              String(one.uid) !== uid &&
              one.luc > rightNow() - HAN_CO_MAT_MS,
          ),
        ),
      ),

    /** Announces that somebody has the template open; without one, that he has left. */
    baoCoMat: (uid: string, template: number | string | null, ten = '') =>
      template === null
        ? bridge.xoaDoc(pathOf('dang_nhap'), uid)
        : bridge.ghiDoc(pathOf('dang_nhap'), uid, { bieu_mau_id: template, uid, ten, luc: rightNow() }),

    khiDoiDuLieu: (callback: () => void) => void listeners.add(callback),
  }

  const runs = savedRuns({ bridge, kho: store, duong: pathOf, create, nguoi, chanKhoaKy })
  return Object.assign(store, runs)
}
export type CarbonStore = ReturnType<typeof taoKhoFirestore>
