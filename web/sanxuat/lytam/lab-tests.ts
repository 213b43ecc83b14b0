// The tests of the factory's own laboratory: what is read at each, what follows from it, and where the averages go.
import type { EnteredAmount, Indicator, LabRun, StorageLot, WorkbookDay } from '#records/latex-workbook'
import { LAB_SAMPLE_FIELDS } from '#records/latex-workbook-fields'
import { faultsOf } from '#utils/documents/declared'
import { mean, round, showNumber } from '#utils/numbers'
import { toNumber } from './core/numbers'
import { PTN as normalities } from './specification'

export interface LabTest {
  ten: string
  /** The forms that it fills. */
  pl: string
  /** Readings: key and label. */
  nhap: readonly (readonly [key: string, label: string])[]
  kq: readonly Indicator[]
}

export const PTN = {
  drcxe: {
    ten: 'DRC xe vận chuyển',
    pl: '3a1',
    nhap: [
      ['tlNuoc', 'TL mủ nước (g)'],
      ['tlKho', 'TL mủ khô (g)'],
    ],
    kq: ['drc'],
  },
  tscdrc: {
    ten: 'TSC & DRC',
    pl: '3a7 · 3a8 · 3a9',
    nhap: [
      ['diaSo', 'Đĩa số'],
      ['tlDia', 'TL đĩa (g)'],
      ['tlLatex', 'TL latex – TSC (g)'],
      ['tlSau', '(TL đĩa + latex) sau sấy (g)'],
      ['tlLatexD', 'TL latex – DRC (g)'],
      ['tlKhoD', 'TL khô – DRC (g)'],
    ],
    kq: ['tsc', 'drc'],
  },
  drc: {
    ten: 'DRC (mẫu nước)',
    pl: '3a2',
    nhap: [
      ['tlTuoi', 'TL mủ tươi (g)'],
      ['tlKho', 'TL mủ khô (g)'],
      ['tsc', 'TSC (%)'],
    ],
    kq: ['drc', 'tsc'],
  },
  nh3ph: {
    ten: 'NH₃ & pH',
    pl: '3a3 · 3a10',
    nhap: [
      ['tlLatex', 'TL latex (g)'],
      ['vHCl', 'V HCl (ml)'],
      ['ph', 'pH'],
    ],
    kq: ['nh3', 'ph'],
  },
  vfa: {
    ten: 'VFA',
    pl: '3a4 · 3a11',
    nhap: [
      ['nBa', 'Nồng độ Ba(OH)₂ (N)'],
      ['vBa', 'V Ba(OH)₂ (ml)'],
      ['vfa', 'Chỉ số VFA'],
    ],
    kq: ['vfa'],
  },
  mst: {
    ten: 'MST',
    pl: '3a4 · 3a13',
    nhap: [
      ['vNH3', 'V dd NH₃ thêm (ml)'],
      ['nhietDo', 'Nhiệt độ latex (°C)'],
      ['mst', 'MST (giây)'],
    ],
    kq: ['mst'],
  },
  mg: {
    ten: 'Magiê',
    pl: '3a5',
    nhap: [
      ['vEDTA', 'V EDTA 0,02N (ml)'],
      ['mg', 'Mg (ppm)'],
    ],
    kq: ['mg'],
  },
  koh: {
    ten: 'KOH',
    pl: '3a6 · 3a12',
    nhap: [
      ['tsc', 'TSC (%)'],
      ['nh3', 'NH₃ (%)'],
      ['tlLatex', 'TL latex (g)'],
      ['vHCHO', 'HCHO 5% (ml)'],
      ['vNuoc', 'Nước cất (ml)'],
      ['vKOH', 'V KOH (ml)'],
      ['koh', 'Chỉ số KOH'],
    ],
    kq: ['koh'],
  },
  nhot: {
    ten: 'Độ nhớt',
    pl: '3a14',
    nhap: [
      ['vNuoc', 'V nước thêm (ml)'],
      ['nhot', 'Độ nhớt (cP)'],
    ],
    kq: ['nhot'],
  },
} as const satisfies Record<string, LabTest>
export type TestKey = keyof typeof PTN
export const testOf = (key: string): LabTest => PTN[(Object.hasOwn(PTN, key) ? key : 'drcxe') as TestKey]

/** The only reading that is a text. */
export const TEXT_READING = 'diaSo'

// ---- results

const decimals: Partial<Record<Indicator, number>> = { nh3: 4, vfa: 4, mst: 0, nhot: 0, mg: 0 }
export type Results = Partial<Record<Indicator, EnteredAmount>>
export const labSolutions = () => normalities

/** The results of one run by its readings. */
export function tinhPTN(
  test: string,
  run: Readonly<Record<string, unknown>>,
  { nHCl = 0.1, cKOH = null }: { nHCl?: EnteredAmount; cKOH?: EnteredAmount } = {},
): Results {
  const read = (key: string) => toNumber(run[key])
  /** Part of a whole in %; null when either was not weighed. */
  const share = (part: EnteredAmount, whole: EnteredAmount) =>
    part === null || !whole || whole < 0 ? null : (part / whole) * 100
  const results: Results = {}
  for (const key of testOf(test).kq) results[key] = read(key)
  if (test === 'drcxe') results.drc = share(read('tlKho'), read('tlNuoc'))
  if (test === 'drc') results.drc = share(read('tlKho'), read('tlTuoi'))
  if (test === 'tscdrc') {
    const [dish, dried] = [read('tlDia'), read('tlSau')]
    results.tsc = share(dish === null || dried === null ? null : dried - dish, read('tlLatex'))
    results.drc = share(read('tlKhoD'), read('tlLatexD'))
  }
  if (test === 'nh3ph') {
    const [mass, acid] = [read('tlLatex'), read('vHCl')]
    results.nh3 = mass === null || mass <= 0 || acid === null ? null : (1.7 * (nHCl ?? 0.1) * acid) / mass
  }
  if (test === 'koh') {
    const [mass, tsc, base] = [read('tlLatex') ?? 0, read('tsc') ?? 0, read('vKOH')]
    if (cKOH && mass > 0 && tsc > 0 && base !== null) results.koh = (561 * cKOH * base) / (mass * tsc)
  }
  for (const [key, value] of Object.entries(results) as [Indicator, EnteredAmount][])
    if (value !== null) results[key] = round(value, decimals[key] ?? 2)
  return results
}

/** Why the results of a run cannot be right; '' when they can. */
export function problemOf(results: Results): string {
  const values = Object.values(results).filter((value) => value !== null)
  if (!values.length) return 'Chưa đủ số đo để tính kết quả'
  for (const key of ['drc', 'tsc'] as const) {
    const value = results[key]
    if (value != null && !(value > 0 && value < 100))
      return `${key.toUpperCase()} tính ra ${value.toFixed(2).replace('.', ',')}% — kiểm lại khối lượng`
  }
  const fault = faultsOf(LAB_SAMPLE_FIELDS, results).find(({ unlikely }) => !unlikely)
  if (fault) return `${fault.text} — kiểm lại số đo`
  return ''
}

/** Runs of one sample differ by tenths; in points of percent. */
const APART = 2

/** What hardly can be: by itself, or beside the other runs of the same sample. Their mean would hide it. */
export function doubtsOf(results: Results, others: readonly LabRun[]): string[] {
  const alone = faultsOf(LAB_SAMPLE_FIELDS, results).flatMap(({ unlikely, text }) => (unlikely ? text : []))
  const beside = (['drc', 'tsc'] as const).flatMap((key) => {
    const before = mean(others.flatMap(({ kq }) => kq?.[key] ?? []))
    const value = results[key]
    if (before === null || value == null || Math.abs(value - before) <= APART) return []
    return `${key.toUpperCase()} ${showNumber(value, 2)}%, các lần trước ${showNumber(before, 2)}%`
  })
  return [...alone, ...beside]
}

/** Samples that stand for nothing in the workbook are told apart by their typed names. */
export const OTHER_SAMPLE = 'khac:'
export const sampleOf = ({ mau, tenMau }: Pick<LabRun, 'mau' | 'tenMau'>) =>
  mau === OTHER_SAMPLE ? `${OTHER_SAMPLE}${tenMau ?? ''}` : mau

/** The averages of each sample over all its runs. */
export function sampleAverages(runs: Iterable<LabRun>): Record<string, Results> {
  const values = new Map<string, Map<Indicator, number[]>>()
  for (const run of runs)
    for (const [key, value] of Object.entries(run.kq ?? {}) as [Indicator, EnteredAmount][]) {
      if (typeof value !== 'number') continue
      const sample = sampleOf(run)
      const own = values.get(sample) ?? new Map<Indicator, number[]>()
      values.set(sample, own.set(key, [...(own.get(key) ?? []), value]))
    }
  return Object.fromEntries(
    [...values].map(([sample, own]) => [
      sample,
      Object.fromEntries([...own].map(([key, list]) => [key, average(key, list)])),
    ]),
  )
}
const average = (key: Indicator, list: readonly number[]) =>
  round(mean(list) ?? 0, key === 'nh3' || key === 'vfa' ? 4 : 2)

// ---- where the averages go

const latex = ['drc', 'tsc', 'nh3', 'ph', 'vfa', 'mg', 'koh'] as const
/** The indicators that each kind of sample takes. */
const CT_DICH: Record<string, readonly Indicator[]> = {
  xe: latex,
  hoTL: latex,
  hoNL: latex,
  cl: [...latex, 'mst'],
  lo: [...latex, 'mst', 'nhot'],
}

/**
 * What a run that was deleted, or given to another sample, leaves behind where it was the only one: its own values, which
 * nothing else says. `place`: where they stand now.
 */
export const leftBy = (run: LabRun, averages: Results | undefined, place: object | null | undefined) =>
  (Object.entries(run.kq ?? {}) as [Indicator, EnteredAmount][]).flatMap(([key, value]) =>
    averages?.[key] == null && value !== null && (place as Results | undefined)?.[key] === value ? [key] : [],
  )

/** The fields of the day that follow from its runs, by their paths, for the given samples. `gone`: a run as it was. */
export function dayFields(
  day: WorkbookDay,
  samples: readonly string[],
  gone?: LabRun,
): [path: string[], value: number | null][] {
  const averages = sampleAverages(Object.values(day.ptn ?? {}))
  return samples.flatMap((sample) => {
    const [kind, id] = splitSample(sample)
    const place = {
      xe: day.xe?.[id] && ['xe', id],
      hoTL: day.ho?.[id] && ['ho', id, 'tl'],
      hoNL: day.ho?.[id] && ['ho', id, 'nl'],
      cl: ['clNgay', id],
    }[kind]
    if (!place) return []
    const there = place.reduce<unknown>((part, name) => (part as Record<string, unknown> | undefined)?.[name], day)
    const emptied = gone && sampleOf(gone) === sample ? leftBy(gone, averages[sample], there as object) : []
    return [
      ...averagesFor(kind, averages[sample]).map(([key, value]): [string[], number | null] => [[...place, key], value]),
      ...emptied.map((key): [string[], number | null] => [[...place, key], null]),
    ]
  })
}

/** The averages that a kind of sample takes over. */
export const averagesFor = (kind: string, averages: Results | undefined) =>
  (CT_DICH[kind] ?? []).flatMap((key) => (averages?.[key] == null ? [] : [[key, averages[key]] as const]))

export const splitSample = (sample: string): [kind: string, id: string] => {
  const at = sample.indexOf(':')
  return [sample.slice(0, at), sample.slice(at + 1)]
}

// ---- the samples of a day

type Sample = [key: string, label: string]

/** A truck comes twice, a tank is filled again: the second one says so, and the first keeps the name of its earlier runs. */
function toldApart(samples: readonly Sample[]): Sample[] {
  const count = new Map<string, number>()
  return samples.map(([key, label]) => {
    const nth = (count.get(label) ?? 0) + 1
    count.set(label, nth)
    return [key, nth > 1 ? `${label} · lần ${nth}` : label]
  })
}

export function samplesOfDay(test: string, day: WorkbookDay, lots: readonly StorageLot[]): Sample[] {
  const trucks = Object.entries(day.xe ?? {})
    .sort(([, a], [, b]) => (a.stt ?? 0) - (b.stt ?? 0))
    .map(([id, { xe, doi }]): [string, string] => [`xe:${id}`, `Xe ${xe ?? ''}${doi ? ` (${doi})` : ''}`])
  if (test === 'drcxe') return toldApart(trucks)
  return toldApart([
    ...trucks,
    ...Object.entries(day.ho ?? {}).flatMap(([id, { hoSo }]): [string, string][] => [
      [`hoTL:${id}`, `Hồ ${hoSo} – tiếp liệu (2A)`],
      [`hoNL:${id}`, `Hồ ${hoSo} – nạp liệu (2B)`],
    ]),
    ['cl:HA', 'Mẫu trung chuyển ngày – HA'],
    ['cl:LA', 'Mẫu trung chuyển ngày – LA'],
    ...lots
      .filter(({ status }) => status !== 'het')
      .map(({ id, bon, code, loai }): [string, string] => [`lo:${id}`, `Bồn ${bon} – lô ${code} (${loai})`]),
    [OTHER_SAMPLE, 'Khác (ghi tên mẫu)'],
  ])
}
