// What the workbook knows of the process: numbers of tanks and machines, names, limits and doses. All figures are the
import { settings } from '#utils/settings'
// company's to confirm; those of the process documents can be changed in the dialog "Thông số QTCN".
import type {
  Indicator,
  KindParameters,
  AmmoniaKind,
  LimitSet,
  LotResult,
  LotStatus,
  WorkbookSettings,
} from '#records/latex-workbook'

export const N_MAY = 10
export const N_BON = 18
export const N_HO = 12
export const N_TC = 4

/** Head of the printed forms: company, factory, procedure. */
export const DONG_CTY = settings.companyName.toUpperCase()
export const DONG_NM = 'NHÀ MÁY LY TÂM VELOA'
export const MA_TT = 'TT-NMVA-01'

export const LATEX_KINDS: readonly AmmoniaKind[] = ['HA', 'LA']
const kindNames: Record<string, string> = { HA: 'Zudor AD', LA: 'Latex LA' }
export const tenLoai = (kind: string | null | undefined) => kindNames[kind ?? ''] ?? kind ?? ''

/** Sentences put "đã" in front of the last three. */
export const TT_LO: Record<LotStatus, string> = {
  nap: 'Đang nạp',
  day: 'Đầy bồn',
  xuat: 'Xuất hàng',
  het: 'Kết thúc',
}
export const SAMPLE_KINDS: Record<NonNullable<LotResult['loaiMau']>, string> = {
  sinhnhat: 'Sinh nhật (định kỳ ~7 ngày)',
  xuat: 'Kiểm tra xuất hàng',
  khac: 'Khác / theo yêu cầu',
}
/** How latex leaves the factory; the form has a column for each. */
export const BAO_BI = { iso: 'ISO tank', flexi: 'flexi bag', phuy: 'Phuy', khac: 'Khác' }

/** Indicators, their units, and how many decimals people read. */
export const TEN_CT: Record<Indicator, string> = {
  tsc: 'TSC',
  drc: 'DRC',
  non: 'Non-rubber',
  nh3: 'NH₃',
  ph: 'pH',
  vfa: 'VFA',
  koh: 'KOH',
  mg: 'Mg',
  mst: 'MST',
  nhot: 'Độ nhớt',
}
export const DV_CT: Partial<Record<Indicator, string>> = {
  tsc: '%',
  drc: '%',
  non: '%',
  nh3: '%',
  mg: 'ppm',
  mst: 'giây',
  nhot: 'cP',
}
export const INDICATOR_DECIMALS: Record<Indicator, number> = {
  tsc: 2,
  drc: 2,
  non: 2,
  nh3: 3,
  ph: 2,
  vfa: 3,
  koh: 2,
  mg: 0,
  mst: 0,
  nhot: 0,
}

/** What the process parameters are called. */
export const TEN_CH = {
  nap: 'Mủ nạp liệu (QTCN 5.3.3.1)',
  tc: 'Mủ ly tâm trong ngày (QTCN 5.3.4.4)',
  xlVFA: 'Pha loãng khi VFA >',
  xlKOH: 'Pha loãng khi KOH >',
  dbVFA: 'Trường hợp đặc biệt khi VFA >',
  dbKOH: 'Trường hợp đặc biệt khi KOH >',
  vitSkimDRC: 'DRC mủ skim khi chỉnh vít (%)',
  nh3TC: 'NH₃ cần đạt ở bồn trung chuyển (%)',
  laurat: 'Amoni laurat (% hoạt chất / KL mủ)',
  tmtd: 'TMTD/ZnO (% hoạt chất / KL mủ)',
}

/** Kilograms by which a slip may miss the stock: slips are typed with decimals, lots count whole kilograms. */
export const TOLERANCE = 0.5

/** What a tank received is corrected by so much; beyond it, other latex has joined what was tested. */
export const MOST_CORRECTED = 1.05

/** Dry rubber of the products against that of the feed tanks, %: more cannot come out, beyond what DRC readings differ by. */
export const MOST_RECOVERED = 103

/** Active matter in the solutions, %. */
export const NONG_DO_LAURAT = 10
export const NONG_DO_TMTD = 25

// ---- process parameters: the defaults

export const defaultSettings: {
  SPEC: Record<AmmoniaKind, KindParameters>
  TCVN6314: Record<AmmoniaKind, LimitSet>
  TY_TRONG: number
} = {
  SPEC: {
    HA: {
      qt: 'QT-NMVA-03',
      nap: {
        drc: { min: 22, max: 34 },
        nh3: { min: 0.4, max: 0.6 },
        vfa: { max: 0.05 },
        koh: { max: 0.5 },
        mg: { max: 50 },
      },
      tc: {
        tsc: { min: 61 },
        drc: { min: 60 },
        nh3: { min: 0.65, max: 0.75 },
        vfa: { max: 0.03 },
        koh: { max: 0.6 },
        mg: { max: 40 },
        mst: { min: 250 },
      },
      xlVFA: 0.05,
      xlKOH: 0.5,
      dbVFA: 0.1,
      dbKOH: 0.75,
      dbDRC: [18, 22],
      vitSkimDRC: 5,
      nh3TC: 0.7,
      laurat: { min: 0.02, max: 0.04 },
      tmtd: { min: 0.005, max: 0.013 },
    },
    LA: {
      qt: 'QT-NMVA-04',
      nap: {
        drc: { min: 22, max: 34 },
        nh3: { min: 0.4, max: 0.6 },
        vfa: { max: 0.04 },
        koh: { max: 0.5 },
        mg: { max: 50 },
      },
      tc: {
        tsc: { min: 61 },
        drc: { min: 60 },
        nh3: { min: 0.25, max: 0.29 },
        vfa: { max: 0.03 },
        koh: { max: 0.6 },
        mg: { max: 40 },
        mst: { min: 250 },
      },
      xlVFA: 0.04,
      xlKOH: 0.5,
      dbVFA: 0.08,
      dbKOH: 0.7,
      dbDRC: [18, 22],
      vitSkimDRC: 5,
      nh3TC: 0.27,
      laurat: { min: 0.025, max: 0.05 },
      tmtd: { min: 0.02, max: 0.03 },
    },
  },
  TCVN6314: {
    HA: {
      tsc: { min: 61 },
      drc: { min: 60 },
      non: { max: 1.7 },
      nh3: { min: 0.6 },
      vfa: { max: 0.06 },
      koh: { max: 0.7 },
      mst: { min: 650 },
    },
    LA: {
      tsc: { min: 61 },
      drc: { min: 60 },
      non: { max: 1.7 },
      nh3: { max: 0.29 },
      vfa: { max: 0.06 },
      koh: { max: 0.7 },
      mst: { min: 650 },
    },
  },
  TY_TRONG: 0.94,
}

// ---- what holds now: the defaults under what the factory has changed

export let { SPEC, TCVN6314, TY_TRONG } = defaultSettings
/** Normality of the hydrochloric acid; of the potassium hydroxide, when it is known. */
export let PTN: { nHCl: number; cKOH: number | null } = { nHCl: 0.1, cKOH: null }

/** The parameters of a kind; those of HA for rows that name none. */
export const specOf = (kind: string | null | undefined) => (kind === 'LA' ? SPEC.LA : SPEC.HA)
export const standardLimits = (kind: string | null | undefined) => (kind === 'LA' ? TCVN6314.LA : TCVN6314.HA)

const isMap = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value)

/** Lays changes over the defaults, map by map. Nothing (null) keeps the default, a list replaces the whole list. */
export function layOver<Value extends object>(goc: Value, de: object | null | undefined): Value {
  const result = JSON.parse(JSON.stringify(goc)) as Record<string, unknown>
  for (const [key, change] of Object.entries(de ?? {})) {
    const base = Object.hasOwn(result, key) ? result[key] : undefined
    if (isMap(change) && isMap(base)) result[key] = layOver(base, change)
    else if (change !== null && change !== undefined && key !== '__proto__') result[key] = change
  }
  return result as Value
}

/** What holds where these are stored. */
export const effectiveSettings = ({ SPEC, TCVN6314, TY_TRONG, PTN }: WorkbookSettings = {}) => ({
  ...layOver(defaultSettings, { SPEC, TCVN6314, TY_TRONG }),
  PTN: { nHCl: PTN?.nHCl ?? 0.1, cKOH: PTN?.cKOH ?? null },
})

export function applySettings(settings: WorkbookSettings | null | undefined) {
  ;({ SPEC, TCVN6314, TY_TRONG, PTN } = effectiveSettings(settings ?? {}))
}
