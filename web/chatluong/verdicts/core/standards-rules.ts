// The grade tables as they come with the system; what administrators have changed takes their place. The figures are the
// laboratory head's to confirm.
import type {
  AllowableRange,
  DecisionRow,
  GradeSpec,
  GradeTable,
  JudgedIndicator,
  LatexTable,
  Standard,
  Uncertainty,
} from '#records/laboratory-standards'

export const standardLabels: Record<Standard, string> = { TCCS112: 'TCCS 112:2022', TCVN3769: 'TCVN 3769:2016' }
export const shortLabels: Record<Standard, string> = { TCCS112: 'TCCS 112', TCVN3769: 'TCVN 3769' }
/** Only this key means the national standard. */
export const standardOf = (key: unknown): Standard => (key === 'TCVN3769' ? 'TCVN3769' : 'TCCS112')

/**
 * The fields in more are spread last, so they replace the defaults; a limit left null is not
 * judged.
 */
const grade = (dirtMax: number, ashMax: number, more: GradeSpec): GradeSpec => ({
  dirtMax,
  ashMax,
  nitrogenMax: 0.6,
  volatileMax: 0.8,
  poMin: null,
  priMin: null,
  lovibondMax: null,
  mooneyTarget: null,
  mooneyTolerance: null,
  ...more,
})

export const DEFAULT_TCVN_3769_SPECS: GradeTable = {
  'SVR CV50': grade(0.02, 0.4, { priMin: 60, mooneyTarget: 50, mooneyTolerance: 5 }),
  'SVR CV60': grade(0.02, 0.4, { priMin: 60, mooneyTarget: 60, mooneyTolerance: 5 }),
  'SVR L': grade(0.02, 0.4, { poMin: 35, priMin: 60, lovibondMax: 4 }),
  'SVR 3L': grade(0.03, 0.5, { poMin: 35, priMin: 60, lovibondMax: 6 }),
  'SVR 5': grade(0.05, 0.6, { poMin: 30, priMin: 60 }),
  'SVR 10': grade(0.08, 0.6, { poMin: 30, priMin: 50 }),
  'SVR 10CV': grade(0.08, 0.6, { priMin: 50, mooneyTarget: 60, mooneyTolUp: 7, mooneyTolDown: 5 }),
  'SVR 20': grade(0.16, 0.8, { poMin: 30, priMin: 40 }),
  'SVR 20CV': grade(0.16, 0.8, { priMin: 40, mooneyTarget: 65, mooneyTolUp: 7, mooneyTolDown: 5 }),
}
/** The group's own standard asks for drier rubber. */
export const DEFAULT_SVR_SPECS: GradeTable = Object.fromEntries(
  Object.entries(DEFAULT_TCVN_3769_SPECS).map(([name, spec]) => [name, { ...spec, volatileMax: 0.5 }]),
)

export const DEFAULT_LATEX_SPECS: LatexTable = {
  'Zudor AD': { tscMin: 61.5, drcMin: 60, alkalinityMin: 0.6, alkalinityMax: null, kohMax: 0.7, mstMin: 650 },
  'Latex LA': { tscMin: 61.5, drcMin: 60, alkalinityMin: null, alkalinityMax: 0.29, kohMax: 0.7, mstMin: 650 },
}

/** A width of zero counts as absent. */
export function mooneyBand({ mooneyTarget, mooneyTolerance, mooneyTolUp, mooneyTolDown }: GradeSpec) {
  // No target means no band, and checksOf then skips Mooney.
  if (!mooneyTarget) return undefined
  // The width of its own side comes first, then the common one, then 5. SVR 10CV with 60, up 7 and
  // down 5 gives 55 to 67; SVR CV50 with a tolerance of 5 gives 45 to 55.
  const up = mooneyTolUp || mooneyTolerance || 5
  const down = mooneyTolDown || mooneyTolerance || 5
  return { target: mooneyTarget, up, down, min: mooneyTarget - down, max: mooneyTarget + up }
}

// ---- how results are judged

export const ruleIds: Record<Standard, readonly string[]> = {
  TCCS112: ['8.1.1', '8.1.2', '8.1.3', '8.1.4'],
  TCVN3769: ['A.1.1', 'A.1.2', 'A.1.3'],
}
/**
 * These are words for people. The figures in the A.1.3 text are fixed here, while checksOf reads
 * bhFixedMax and priMeanMargin.
 */
export const ruleTexts: Record<string, string> = {
  '8.1.1': 'Kết quả riêng lẻ không vượt Bảng 2',
  '8.1.2': 'X̄ + 3SD ≤ Bảng 2',
  '8.1.3': 'X̄ PRI ≥ giới hạn + margin',
  '8.1.4': 'R = Xmax - Xmin ≤ Bảng 3',
  'A.1.1': 'Kết quả riêng lẻ không vượt Bảng 2',
  'A.1.2': 'X̄ + 3SD ≤ Bảng 2',
  'A.1.3': 'BH riêng lẻ ≤ 0,5%; PRI X̄ ≥ giới hạn + 10',
}
const individual = { upper: 'Riêng lẻ ≤ Bảng 2', lower: 'Riêng lẻ ≥ Bảng 2', range: 'Riêng lẻ trong khoảng' }
const short: Record<string, string> = {
  '8.1.2': 'X̄+3SD ≤ Bảng 2',
  'A.1.2': 'X̄+3SD ≤ Bảng 2',
  '8.1.3': 'X̄ ≥ Giới hạn + margin',
  '8.1.4': 'R=Xmax-Xmin ≤ Bảng 3',
  'A.1.3': 'BH ≤ 0,5% / PRI X̄ ≥ spec+10',
}
/**
 * A row without dir reads as an upper limit, and an id without a short text shows as itself.
 */
export const describeRules = ({ rules, dir = 'upper' }: DecisionRow) =>
  rules.map((id) => (id === '8.1.1' || id === 'A.1.1' ? individual[dir] : (short[id] ?? id))).join(' + ')

/**
 * The order of these keys becomes the order of judgedIndicators, and so of the default rows and of
 * a verdict's checks. Rows without a key are found by the start of their label, so no label may
 * begin with another.
 */
export const judgedLabels: Record<JudgedIndicator, string> = {
  CB: 'Tạp chất',
  TRO: 'Tro',
  BH: 'Bay hơi',
  NITO: 'Nitơ',
  P0: 'P₀',
  PRI: 'PRI',
  MAU: 'Màu',
  ML: 'Mooney',
}
export const judgedIndicators = Object.keys(judgedLabels) as JudgedIndicator[]

/**
 * The dir field only chooses the wording in describeRules; checksOf takes the direction from the
 * limits themselves.
 */
const rows = (ticked: Record<JudgedIndicator, string[]>): DecisionRow[] =>
  judgedIndicators.map((key) => ({
    key,
    label: judgedLabels[key],
    rules: ticked[key],
    dir: key === 'ML' ? 'range' : key === 'P0' || key === 'PRI' ? 'lower' : 'upper',
  }))
/**
 * 8.1.4 needs a width to compare with. CB and TRO have none and are held to the mean plus three
 * deviations instead, and Mooney to its single results alone.
 */
export const DEFAULT_DECISION_RULES = rows({
  CB: ['8.1.1', '8.1.2'],
  TRO: ['8.1.1', '8.1.2'],
  BH: ['8.1.1', '8.1.4'],
  NITO: ['8.1.1', '8.1.4'],
  P0: ['8.1.1', '8.1.4'],
  PRI: ['8.1.1', '8.1.3', '8.1.4'],
  MAU: ['8.1.1', '8.1.4'],
  ML: ['8.1.1'],
})
/**
 * A.1.3 means two things by indicator: for BH a fixed maximum, for PRI a margin on the mean.
 */
export const DEFAULT_DECISION_RULES_TCVN = rows({
  CB: ['A.1.1', 'A.1.2'],
  TRO: ['A.1.1', 'A.1.2'],
  BH: ['A.1.1', 'A.1.3'],
  NITO: ['A.1.1'],
  P0: ['A.1.1'],
  PRI: ['A.1.1', 'A.1.3'],
  MAU: ['A.1.1'],
  ML: ['A.1.1'],
})

/** In the order of the columns. */
export const rangeGrades = Object.keys(DEFAULT_SVR_SPECS)
export const rangeFields = ['NITO', 'BH', 'P0', 'PRI', 'MAU', 'priMeanMargin'] as const
const widths = (P0: number | null, MAU: number | null): AllowableRange => ({
  NITO: 0.2,
  BH: 0.2,
  P0,
  PRI: 20,
  MAU,
  priMeanMargin: 5,
})
/**
 * A null width drops the check of the spread. The choice by name follows the default limits: the
 * CV grades have no poMin, and only SVR L and SVR 3L, the names ending in L, have a lovibondMax.
 */
export const DEFAULT_ALLOWABLE_RANGE: Record<string, AllowableRange> = Object.fromEntries(
  rangeGrades.map((name) => [name, widths(name.includes('CV') ? null : 12, name.endsWith('L') ? 2 : null)]),
)
/**
 * It has no widths, so 8.1.4 would add no check under it.
 */
export const DEFAULT_ALLOWABLE_RANGE_TCVN: AllowableRange = { bhFixedMax: 0.5, priMeanMargin: 10 }

/** Until the laboratory has entered its own. */
export const DEFAULT_UNCERTAINTY: Uncertainty = { CB: 0, TRO: 0, BH: 0, NITO: 0, P0: 0, PRI: 0, MAU: 0, ML: 0 }
