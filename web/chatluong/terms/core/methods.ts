// The test methods by name: one for each, on sheets, certificates, reports and in the records of assured results. The
// company confirms the list; until then sheets and certificates carry the names that stand here.

const names = {
  CB: 'TCVN 6089',
  TRO: 'TCVN 6087',
  NITO: 'TCVN 6091',
  BH: 'TCVN 6088',
  Po: 'TCVN 8493',
  PRI: 'TCVN 8494',
  MAU: 'TCVN 6093',
  ML: 'TCVN 6090-1',
  TSC: 'TCVN 6315',
  DRC: 'TCVN 4858',
  NH3: 'TCVN 4857',
  pH: 'TCVN 4860',
  VFA: 'TCVN 6321',
  KOH: 'TCVN 4856',
  MST: 'TCVN 6316',
  Viscosity: 'TCVN 4859',
} as const
export type TestMethod = keyof typeof names
export type MethodNames = Partial<Record<TestMethod, string>>
export const testMethods = Object.keys(names) as TestMethod[]

let confirmed: MethodNames = {}
export const takeMethods = (list: MethodNames) => void (confirmed = list)

/** Undefined while the company has not confirmed the list. */
export const confirmedMethod = (key: string) => confirmed[key as TestMethod]
export const methodOf = (key: TestMethod): string => confirmed[key] || names[key]
/** Each once: several tests may share one. */
export const methodsOf = (...keys: readonly TestMethod[]) => [...new Set(keys.map(methodOf))].join(', ')
