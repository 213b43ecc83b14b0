// What the rows of the centrifuge's books may hold: asked by their cells, and by the server for each row that is written.
import type { DeclaredChoice, DeclaredDay, Declaration, Held, DeclaredNumber } from './declaration'
import { STORAGE_LOTS, WORKBOOK_DAYS, WORKBOOK_SETTINGS } from './latex-workbook'
import { LATEX_DRC, LOAD_KG, TANK_KG, TRUCK_KG } from './rubber'
import type {
  Adjustment,
  BookRows,
  ByProduct,
  DailyResult,
  ExportSlip,
  FeedBatch,
  Indicator,
  Indicators,
  LotResult,
  SlipRow,
  StorageLot,
  TransferRow,
  TruckRow,
  WorkbookDay,
  WorkbookSettings,
} from './latex-workbook'

/**
 * Sets bounds for the numbers, days and choices in the centrifuge's books, storage lots, settings
 * and export slips. Small helpers build single fields, and the declarations assemble them,
 * spreading a shared entry where a field needs another label or limit. One set of latex indicators
 * serves trucks, laboratory samples, daily results and lot results, so a changed limit there
 * reaches all of them. Two maps then tie the declarations to the books of a day and to the maps
 * nested in their rows.
 */
type Range = readonly [least: number, most: number]
/**
 * The minimum is 0 unless a caller overrides it after the spread, as density and weight
 * adjustments do. `usual` is a narrower band within the hard limits: pH may run from 0 to 14, but
 * usually lies between 6 and 12.
 */
const number = (label: string, unit: string, max: number, usual?: Range): DeclaredNumber => ({
  is: 'number',
  label,
  unit,
  min: 0,
  max,
  usual,
})
const kg = (label: string, max: number, usual?: Range) => number(label, 'kg', max, usual)
/**
 * `ahead` and `usual` count days, not years; here `usual` is a single number, not a pair as for
 * numbers.
 */
const day = (label: string, ahead: number, usual?: number): DeclaredDay => ({
  is: 'day',
  label,
  from: '2015-01-01',
  ahead,
  usual,
})
/**
 * Whole numbers from 0 to 999: 12 fits, 12.5 does not.
 */
const order: DeclaredNumber = { ...number('Số thứ tự', '', 999), whole: true }
const kind: DeclaredChoice<'HA' | 'LA'> = { is: 'choice', label: 'Loại latex', of: ['HA', 'LA'] }

/** Latex at any place between truck and ship. */
const latex: Record<Exclude<Indicator, 'non'>, DeclaredNumber> = {
  drc: number('DRC', '%', 100, [10, 66]),
  tsc: number('TSC', '%', 100, [10, 68]),
  nh3: number('NH₃', '%', 10, [0, 1.5]),
  ph: number('pH', '', 14, [6, 12]),
  vfa: number('VFA', '', 10, [0, 0.2]),
  mg: number('Mg', 'ppm', 10_000, [0, 300]),
  koh: number('KOH', '', 10, [0, 1.5]),
  mst: number('MST', 'giây', 10_000, [50, 2500]),
  nhot: number('Độ nhớt', 'cP', 100_000, [10, 1000]),
}
/** Dry rubber is a part of the solids. */
const rising = [['drc', 'tsc']] as const
export const LAB_SAMPLE_FIELDS: Declaration<Indicators> = { name: '', holds: latex, rising }

/**
 * The order matters: `drc` must follow the spread of `latex` to replace the general entry with the
 * truck's own. The weighing limits are shared too, and `lit` borrows the load's limits but shows
 * litres.
 */
export const TRUCK_FIELDS: Declaration<TruckRow> = {
  name: '',
  holds: {
    ...latex,
    drc: { ...LATEX_DRC, min: 0 },
    stt: order,
    lit: { ...LOAD_KG, label: 'Đội giao', unit: 'lít' },
    kgGiao: { ...LOAD_KG, label: 'Đội giao' },
    can1: { ...TRUCK_KG, label: 'Cân lần 1' },
    can2: { ...LOAD_KG, label: 'Cân lần 2' },
    nhan: { ...LOAD_KG, label: 'Nhà máy nhận' },
  },
  rising,
}

/**
 * 1440 minutes are one full day; up to three hours is usual.
 */
const minutes = (label: string) => number(label, 'phút', 1440, [0, 180])
/**
 * Stirring and settling each have a field in minutes and another in hours, with separate limits.
 * Dry weight is part of the wet weight, hence the rising pair: 3,000 kg dry in 10,000 kg of latex
 * fits, the reverse does not.
 */
export const FEED_FIELDS: Declaration<FeedBatch> = {
  name: '',
  holds: {
    loai: kind,
    ngayLT: day('Ngày ly tâm', 31),
    kgMu: { ...TANK_KG, label: 'Mủ nước' },
    qkMu: { ...TANK_KG, label: 'Quy khô' },
    tgKhuayPh: minutes('TG khuấy'),
    tgLangPh: minutes('TG lắng'),
    tgKhuayGio: number('TG khuấy', 'giờ', 100, [0, 6]),
    tgLangGio: number('TG lắng', 'giờ', 500, [0, 72]),
  },
  rising: [['qkMu', 'kgMu']],
}
export const ADDED_FIELDS: Declaration<NonNullable<FeedBatch['hc']>> = {
  name: '',
  holds: {
    nuoc: number('Nước', 'lít', 200_000, [0, 30_000]),
    nh3: kg('NH₃', 3000, [0, 500]),
    dahp: kg('DAHP', 1000, [0, 100]),
    tmtd: kg('TMTD/ZnO', 1000, [0, 50]),
  },
}

/**
 * Density starts at 0.5 instead of the helper's 0, so a zero cannot pass as a density. Both
 * ammonia readings and the quick TSC reuse the shared indicators, labels included.
 */
export const TRANSFER_FIELDS: Declaration<TransferRow> = {
  name: '',
  holds: {
    stt: order,
    loai: kind,
    lit: number('Sản lượng', 'lít', 60_000, [1, 20_000]),
    tyTrong: { ...number('Tỷ trọng', 'kg/lít', 1.2, [0.9, 1.02]), min: 0.5 },
    kgTay: kg('Khối lượng cân thực', 60_000, [1, 20_000]),
    kg: kg('Khối lượng', 60_000),
    tscNhanh: latex.tsc,
    nh3L1: latex.nh3,
    nh3L2: latex.nh3,
    nh3BoSung: kg('NH₃ bổ sung', 1000, [0, 200]),
    laurat: number('Amoni laurat', 'lít', 1000, [0, 150]),
    tmtd: kg('TMTD-ZnO', 1000, [0, 100]),
  },
}

export const RESULT_FIELDS: Declaration<DailyResult> = { name: '', holds: latex, rising }

/**
 * Stock has a higher ceiling than a day's intake or output because it accumulates over days.
 */
export const BY_PRODUCT_FIELDS: Declaration<ByProduct> = {
  name: '',
  holds: {
    nKg: kg('Nhập KL tươi', 200_000, [0, 20_000]),
    nDrc: number('Nhập DRC', '%', 100),
    xKg: kg('Xuất KL tươi', 500_000, [0, 60_000]),
    xDrc: number('Xuất DRC', '%', 100),
    tKg: kg('Tồn KL tươi', 2_000_000, [0, 300_000]),
    tQk: kg('Tồn quy khô', 2_000_000, [0, 300_000]),
  },
}

/** The books of a day, by their maps. */
export const BOOKS_FIELDS: { [Book in keyof BookRows]?: Declaration<BookRows[Book]> } = {
  xe: TRUCK_FIELDS,
  ho: FEED_FIELDS,
  tc: TRANSFER_FIELDS,
  clNgay: RESULT_FIELDS,
  phuPham: BY_PRODUCT_FIELDS,
}
/** The maps inside their rows. */
export const PARTS_FIELDS: Record<string, Declaration> = {
  tl: LAB_SAMPLE_FIELDS,
  nl: LAB_SAMPLE_FIELDS,
  hc: ADDED_FIELDS,
}

/**
 * Holds the day alone; the rows of its books are declared separately, by map, in `BOOKS_FIELDS`.
 */
export const WORKBOOK_DAY_FIELDS: Declaration<WorkbookDay> = { name: WORKBOOK_DAYS, holds: { ngay: day('Ngày', 31) } }

// ---- storage lots

export const STORAGE_LOT_FIELDS: Declaration<StorageLot> = {
  name: STORAGE_LOTS,
  holds: {
    code: { is: 'code', label: 'Mã lô' },
    loai: kind,
    status: { is: 'choice', label: 'Trạng thái', of: ['nap', 'day', 'xuat', 'het'] },
  },
  server: ['tested', 'lowered', 'packed', 'eudr'],
}

const millilitres = (label: string): Held<number> => number(label, 'ml', 20_000, [50, 3000])
/**
 * With `ahead` at 0 the test day may not lie after today, unlike a feed's centrifuging day, which
 * may be 31 days ahead.
 */
export const LOT_RESULT_FIELDS: Declaration<LotResult> = {
  name: '',
  holds: { ...latex, ngay: day('Ngày kiểm', 0) },
  rising,
}
export const TAKEN_FIELDS: Declaration<NonNullable<LotResult['mau']>> = {
  name: '',
  holds: { v1: millilitres('Sâu ¼'), v2: millilitres('Sâu ½'), v3: millilitres('Sâu ¾') },
}
/** A storage tank holds some 100 t. */
export const ADJUSTMENT_FIELDS: Declaration<Adjustment> = {
  name: '',
  holds: {
    ngay: day('Ngày', 0),
    kgThayDoi: { ...kg('Thay đổi khối lượng', 200_000, [-5000, 5000]), min: -200_000 },
  },
}

/**
 * The same density bounds as in a transfer row, 0.5 to 1.2, but without a usual band.
 */
export const SETTINGS_FIELDS: Declaration<WorkbookSettings> = {
  name: WORKBOOK_SETTINGS,
  holds: { TY_TRONG: { ...number('Tỷ trọng', 'kg/lít', 1.2), min: 0.5 } },
}

// ---- export slips

export const SLIP_ROW_FIELDS: Declaration<SlipRow> = {
  name: '',
  holds: { kg: kg('Khối lượng tươi', 60_000, [100, 40_000]) },
}
/**
 * Rows are matched by `id` and take their limits from `SLIP_ROW_FIELDS`, so a change there applies
 * here as well. The completion deadline may lie up to 366 days ahead, the export day only 60.
 */
export const SLIP_FIELDS: Declaration<ExportSlip> = {
  name: 'latexLyTamXuat',
  holds: {
    so: { is: 'code', label: 'Số phiếu', written: 'joined' },
    ngay: day('Ngày xuất', 60, 7),
    hanNgay: { ...day('Hoàn tất trước ngày', 366, 60), usualPast: 60 },
    rows: { is: 'rows', label: 'Dòng', by: ['id'], of: SLIP_ROW_FIELDS.holds },
  },
}
