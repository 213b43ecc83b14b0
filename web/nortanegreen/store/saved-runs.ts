// Runs that somebody saved: writing them without their audit trail, and finding them in any period of the enterprise.
import type { CarbonPeriod, RunSummary, SavedRun } from '#records/carbon'
import type { RunResult } from '#nortanegreen/engine/run'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import type { Bridge, StoredRecord } from './bridge'
import { soSanhKetQua } from './comparison'
import { maId, timeText } from './entries'

/** Bytes of a document at most, and what the other fields of a run may take. */
const GIOI_HAN_TAI_LIEU = 1_048_576
const CHUA_LAI = 16_384

/** All but the result itself, which may have a megabyte. */
const HEAD = [
  'phien_ban_engine',
  'nguoi_tinh',
  'so_dong_nguon',
  'so_dong_phan_bo',
  'tong_phat_thai',
  'tong_san_luong',
  'cfp_binh_quan',
  'ket_luan_qa',
  'ghi_chu',
  'vet_kiem_toan_luu',
  'so_dong_vet_kiem_toan',
] as const
/**
 * A run as lists show it. Reading `ket_qua_json` from one is a type error, because the field is
 * not among those fetched.
 */
export type RunHead = Omit<SavedRun, 'ket_qua_json'>

type Result = Omit<RunResult, 'vet_kiem_toan'> & { vet_kiem_toan: RunResult['vet_kiem_toan'] }

/** A stored run with its result. `co_vet_kiem_toan` tells a trail that was not stored from an empty one. */
export function bungLanTinh(stored: (Partial<SavedRun> & { ket_qua?: object }) | null | undefined) {
  if (!stored) return null
  const { ket_qua_json: json } = stored
  // The result may be JSON text, an object already parsed, or an object under `ket_qua`; without
  // any of them it is empty. Text that is not JSON throws.
  const result = (typeof json === 'string' ? JSON.parse(json) : (json ?? stored.ket_qua ?? {})) as Partial<Result>
  // The trail becomes an empty list where it was not stored, so readers need no check for
  // undefined.
  const ket_qua = { ...result, vet_kiem_toan: result.vet_kiem_toan ?? [] } as Result
  const kept = stored.vet_kiem_toan_luu
  // The stored flag decides where there is one: 0 gives false, 1 gives true. Without a flag, a
  // trail with at least one line counts as stored.
  return { ...(stored as SavedRun), ket_qua, co_vet_kiem_toan: kept == null ? !!ket_qua.vet_kiem_toan.length : !!kept }
}

/**
 * What the runs need of the store that creates them. It is handed in, so this module does not
 * import the store, which itself imports this one.
 */
interface Store {
  bridge: Bridge
  duong: (table: string, period?: string) => string
  create: (table: string, record: object) => Promise<number>
  nguoi: () => string
  chanKhoaKy: (table: string) => void
  kho: {
    layDuAn: () => CarbonPeriod
    danhSachDuAn: (enterprise?: number | string | null) => Promise<CarbonPeriod[]>
    ghiNhatKy: (
      period: number | string,
      table: string,
      id: number,
      action: 'TINH',
      before: null,
      after: null,
      person?: string,
    ) => Promise<unknown>
  }
}

export function savedRuns({ bridge, duong, create, nguoi, chanKhoaKy, kho }: Store) {
  /** Newest first, without their results. */
  const heads = async (period: number | string, most: number) =>
    (await bridge.moiNhat(duong('lan_tinh', String(period)), 'tinh_luc', most, [...HEAD])).map(
      (run) => ({ ...run, id: maId(run.id) }) as unknown as RunHead,
    )

  // Has a name so that the comparison below can call its sibling without relying on `this`, which
  // holds after the methods are copied onto the store.
  const runs = {
    bungLanTinh,

    async luuLanTinh(period: number | string, result: RunResult, person?: string) {
      // `create` writes under the open period, so a result of another one would be filed in the
      // wrong place. Compared as text, since ids come as numbers or strings.
      if (String(period) !== String(kho.layDuAn().id)) throw new Error('Kết quả thuộc kỳ báo cáo khác với kỳ đang mở')
      chanKhoaKy('lan_tinh')
      const { vet_kiem_toan: trail, ...rest } = result
      const ket_qua_json = JSON.stringify(rest)
      // Counted in UTF-8 bytes, not characters: many Vietnamese letters take two or three bytes,
      // so the length of the string would be too low.
      const size = new TextEncoder().encode(ket_qua_json).length
      // The JSON may take 1,048,576 - 16,384 = 1,032,192 bytes; the remainder is left for the
      // other fields. Checked before anything is written.
      if (size > GIOI_HAN_TAI_LIEU - CHUA_LAI)
        throw new Error(
          `Kết quả tính quá lớn để lưu lên NortaneGreen: ${showNumber(size / 1_048_576, 2)} MB sau khi đã bỏ vết kiểm toán, trong khi giới hạn của Firestore là 1,00 MB mỗi bản ghi. Hãy lưu kết quả ở bản desktop rồi Đẩy lên.`,
        )
      const { meta, tong_hop, qa } = result
      const record: Omit<SavedRun, 'id'> = {
        phien_ban_engine: meta.phien_ban_engine ?? '',
        tinh_luc: timeText(),
        nguoi_tinh: person || nguoi(),
        so_dong_nguon: meta.so_dong_nguon ?? null,
        so_dong_phan_bo: meta.so_dong_phan_bo ?? null,
        tong_phat_thai: tong_hop.tong_phat_thai ?? 0,
        tong_san_luong: tong_hop.tong_san_luong_kg ?? 0,
        cfp_binh_quan: tong_hop.cfp_binh_quan ?? 0,
        ket_luan_qa: qa.tom_tat.ket_luan ?? null,
        ghi_chu: null,
        vet_kiem_toan_luu: 0,
        so_dong_vet_kiem_toan: trail?.length ?? 0,
        ket_qua_json,
      }
      // The run comes first because the log entry needs its id.
      const id = await create('lan_tinh', record)
      await kho.ghiNhatKy(period, 'lan_tinh', id, 'TINH', null, null, person)
      return id
    },

    danhSachLanTinh: (period: number | string) => heads(period, 1000),

    /** The newest of all periods of an enterprise; the open period's without a name. */
    async danhSachLanTinhToanDoanhNghiep(enterprise?: number | string | null, gioiHan = 100): Promise<RunSummary[]> {
      // Up to `gioiHan` runs are read from each period, since the newest ones may all lie in a
      // single period; the cut to the final number comes after the merge.
      const all: RunSummary[] = []
      for (const period of await kho.danhSachDuAn(enterprise ?? kho.layDuAn().doanh_nghiep_id))
        for (const run of await heads(period.id, gioiHan))
          all.push({
            id: run.id,
            du_an_id: period.id,
            tinh_luc: run.tinh_luc,
            cfp_binh_quan: run.cfp_binh_quan,
            tong_phat_thai: run.tong_phat_thai,
            tong_san_luong: run.tong_san_luong,
            ket_luan_qa: run.ket_luan_qa,
            du_an_ma: period.ma,
            ky_du_lieu: period.ky_du_lieu,
          })
      // Times are compared as text, which works because "YYYY-MM-DD HH:MM:SS" sorts by time. Equal
      // times fall back to the id, also as text, so the order does not depend on that of the
      // periods.
      return all
        .sort(
          (one, other) => compareText(other.tinh_luc, one.tinh_luc) || compareText(String(other.id), String(one.id)),
        )
        .slice(0, gioiHan)
    },

    /** In the open period, else in any other of the same enterprise. */
    async layLanTinhBatKy(id: number | string) {
      const open = kho.layDuAn()
      const inPeriod = (period: CarbonPeriod) => bridge.layDoc(duong('lan_tinh', String(period.id)), String(id))
      // The id and period follow the spread, so that the numeric id replaces the document's text
      // id.
      const found = (stored: StoredRecord, du_an: CarbonPeriod) => ({
        ban_ghi: { ...bungLanTinh(stored as unknown as SavedRun)!, id: maId(stored.id), du_an_id: du_an.id },
        du_an,
      })
      // The open period is tried first, which spares the list of periods in the usual case.
      const here = await inPeriod(open)
      if (here) return found(here, open)
      for (const period of await kho.danhSachDuAn(open.doanh_nghiep_id)) {
        if (period.id === open.id) continue
        const stored = await inPeriod(period)
        if (stored) return found(stored, period)
      }
      // Null also for a run that exists under another enterprise, as only periods of the open
      // one's enterprise are searched.
      return null
    },

    async soSanhLanTinh(a: number | string, b: number | string) {
      // A run that is not found arrives as null and makes `soSanhKetQua` throw its message.
      const [one, other] = await Promise.all([runs.layLanTinhBatKy(a), runs.layLanTinhBatKy(b)])
      const periods = new Map([one, other].map((run) => [run?.du_an.id, run?.du_an]))
      return soSanhKetQua(one?.ban_ghi, other?.ban_ghi, (id) => periods.get(id))
    },
  }
  return runs
}
