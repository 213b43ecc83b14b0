// What a screen of the footprint is, and the context that the page gives to each of them.
import type { CarbonEnterprise, CarbonPeriod } from '#records/carbon'
import type { CarbonApi, ListedLine, SignInState, SystemInfo } from '#nortanegreen/api/contract'
import type { RunResult } from '#nortanegreen/engine/run'
import type { CarbonRight } from '#nortanegreen/rights'
import { modules, publish } from '#utils/modules'

export interface ScreenContext extends LoadedLists {
  /** The open period; null when there is none. */
  duAnId: number | null
  duAn: CarbonPeriod | null
  doanhNghiep: CarbonEnterprise | null
  kyKhoa: boolean
  /** The open period's last result; screens show their empty state without one. */
  ketQua: RunResult | null
  /** The lines as they were when it was computed. */
  lciDS: ListedLine[]
  phien: SignInState | null
  heThong: SystemInfo | null
  manHinhHienTai: number

  coQuyen: (right: CarbonRight) => boolean
  /** May the person write now: has the right, and the period is not locked? */
  duocSua: () => boolean
  /** Loads and draws the current screen again. For a change of the screen's own state `redraw()` is enough. */
  veLai: () => Promise<void>
  /** Computes again, saves the run when asked to, and draws. After every write that changes figures. */
  tinhLai: (save?: boolean) => Promise<void>
  /** After a period was deleted. */
  napLaiDuAn: (wasOpen: boolean) => Promise<void>
  /** After the open period's record was changed. */
  napLaiDuAnHienTai: () => Promise<void>
  napLaiPhien: () => Promise<void>
  /** Makes a period the open one. */
  chonDuAn: (period: number | string | null) => Promise<void>
  /** By the title in the menu; false when there is no such screen. */
  moManHinhTheoTen: (title: string) => boolean
  /** Loads another screen's file, for what it publishes; nothing happens when there is no such screen. */
  loadScreen: (title: string) => Promise<void>
  /** Holds the page while something runs, and tells of it when it takes a while. */
  whileBusy: <Answer>(work: () => Promise<Answer>) => Promise<Answer>
  /** Called instead of drawing when data of the open period change, here or elsewhere. Gone when another screen opens. */
  dangSua?: (() => void) | null
}

type Read<Ask extends (...args: never[]) => unknown> = Awaited<ReturnType<Ask>>
type Lists = CarbonApi['danhMuc']
type Sync = NonNullable<CarbonApi['dongBo']>

/** What screens have read, each when it is opened. */
interface LoadedLists {
  evidence?: Read<Lists['bangChung']>
  templates?: Read<CarbonApi['bieuMau']['danhSach']>
  qualityScores?: Read<Lists['chamChatLuong']>
  stages?: Read<Lists['congDoan']>
  fileCounts?: Read<CarbonApi['dinhKem']['dem']>
  sites?: Read<Lists['diaDiem']>
  syncDifferences?: Read<Sync['soLech']> | null
  syncProblem?: string | null
  syncState?: Read<Sync['trangThai']>
  enterprises?: Read<CarbonApi['doanhNghiep']['danhSach']>
  periods?: CarbonPeriod[]
  savedRuns?: Read<CarbonApi['tinh']['danhSach']>
  derivedFactors?: Read<Lists['heSoDanXuat']>
  factors?: Read<Lists['heSo']>
  runHistory?: Read<Lists['lanTinh']>
  boundaryModules?: Read<Lists['moDun']>
  users?: Read<CarbonApi['nguoiDung']['danhSach']>
  changeLog?: Read<Lists['nhatKy']>
  reviewRecords?: Read<Lists['raSoat']>
  products?: Read<Lists['sanPham']>
  fileCheck?: Read<CarbonApi['dinhKem']['kiemTra']>
}

/** What the file of a screen exports, under the screen's key. Title, icon and group stand in the page's list. */
export interface Screen {
  /** Reads what the screen shows onto the context. */
  nap?: (ctx: ScreenContext) => unknown
  /** A lit template, drawn again at every `redraw()`; what somebody types stays. Handlers belong into it (`@click`). */
  ve: (ctx: ScreenContext) => unknown
  /** After the screen was loaded and drawn: again after each `veLai`, on the same elements. */
  sauKhiVe?: (ctx: ScreenContext) => void
}

/** For page-wide modules whose screens come in several files, each when it is opened: adds what this one has. */
export const addToModule = (name: string, members: object) =>
  publish({ [name]: { ...(modules as Record<string, object | undefined>)[name], ...members } })
