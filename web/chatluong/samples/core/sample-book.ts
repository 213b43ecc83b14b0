// The sample book of block rubber: numbers, filters and counts. Nothing is read here.
import type { LatexSample, SampleStatus, SvrSample } from '#records/laboratory-samples'
import { addDays, addMonths, monthRange, weekStart } from '#utils/dates'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { groupsBy } from '#utils/groups'

/** Numbers begin again each production year; those of hidden samples stay taken. */
export const nextNumber = (samples: Iterable<SvrSample>, year: number | string) => {
  let highest = 0
  for (const { sampleDate, batchPKN } of samples)
    if (sampleDate?.startsWith(`${year}-`)) highest = Math.max(highest, productionNumber(batchPKN))
  return highest + 1
}

// ---- what the list shows

export interface BookFilter {
  prepDate: string
  sampleDate: string
  status: string
  search: string
}

/** As the paper book goes: the newest day first, in it by the laboratory's numbers. */
const bookOrder = (one: SvrSample, other: SvrSample) =>
  (other.prepDate ?? '').localeCompare(one.prepDate ?? '') ||
  productionNumber(one.batchPKN) - productionNumber(other.batchPKN)

/** With the texts in which a search looks. */
const searched = (samples: SvrSample[]) =>
  samples.sort(bookOrder).map((sample) => {
    const { batchNM, batchPKN, factory, preparer } = sample
    return { sample, text: [batchNM, batchPKN, factory, preparer].join('\n').toLowerCase() }
  })

/**
 * Finds what filters leave of a book, in its order. Each letter of a search asks, and ten years take long to put in order:
 * that is done once, until somebody changes a number, a day or a name, and not at all for a single day.
 */
export function searchedBook(samples: Iterable<SvrSample>) {
  let all: ReturnType<typeof searched> | undefined
  let ofDay: { day: string; lines: ReturnType<typeof searched> } | undefined
  function linesOf(day: string) {
    if (ofDay?.day === day) return ofDay.lines
    const those: SvrSample[] = []
    for (const sample of samples) if (sample.prepDate === day) those.push(sample)
    ofDay = { day, lines: searched(those) }
    return ofDay.lines
  }
  function linesOfAll() {
    const { groups: days, add } = groupsBy<SvrSample>(({ prepDate }) => `day ${prepDate ?? ''}`) // also without one
    for (const sample of samples) add(sample)
    return [...days.values()].sort(([one], [other]) => bookOrder(one!, other!)).flatMap(searched)
  }
  return ({ prepDate, sampleDate, status, search }: BookFilter) => {
    const lines = prepDate ? linesOf(prepDate) : (all ??= linesOfAll())
    const wanted = search.trim().toLowerCase()
    return lines
      .filter(
        ({ sample, text }) =>
          text.includes(wanted) &&
          (!sampleDate || sample.sampleDate === sampleDate) &&
          (!status || sample.status === status),
      )
      .map(({ sample }) => sample)
  }
}

export const statusTexts: Record<SampleStatus, string> = {
  pending: 'Chờ',
  testing: 'Đang KN',
  completed: 'Hoàn thành',
}

/** Verdicts by lot, where they have been reckoned: "pending", "A", "B", "RH". */
export type LotResults = ReadonlyMap<LotKey, string>

/** Where a sample stands: by the verdict on its lot, else as it is stored. */
export function stateOf(sample: SvrSample, results?: LotResults): SampleStatus {
  const verdict = results?.get(lotKey(sample))
  if (verdict) return ['A', 'B', 'RH'].includes(verdict) ? 'completed' : 'testing'
  if (results && sample.prepDate) return 'pending'
  return sample.status === 'completed' || sample.status === 'testing' ? sample.status : 'pending'
}

// ---- the figure cards

/** As the server keeps them for the next opening of the page. */
export interface BookFigures {
  totalSVRLots: number
  svrPending: number
  svrTesting: number
  svrCompleted: number
  totalLatexLots: number
  latexPending: number
  latexTesting: number
  latexCompleted: number
}

export interface Books {
  samples: Iterable<SvrSample>
  latexSamples: Iterable<LatexSample>
  /** Lots in the receive books. */
  received: { svr: number; latex: number }
  results?: LotResults
  /** Where the samples stand, when somebody has gone through them already. */
  states?: Iterable<SampleStatus>
}

export const isCounted = ({ deletedAt, archived }: SvrSample) => !deletedAt && !archived
const statesOf = (samples: Iterable<SvrSample>, results?: LotResults) =>
  [...samples].filter(isCounted).map((sample) => stateOf(sample, results))

export function countBooks({
  samples,
  latexSamples,
  received,
  results,
  states = statesOf(samples, results),
}: Books): BookFigures {
  const svr: Record<string, number> = { pending: 0, testing: 0, completed: 0 }
  const latex: Record<string, number> = { pending: 0, testing: 0, completed: 0 }
  for (const state of states) svr[state]!++
  for (const { deletedAt, status = '' } of latexSamples) if (!deletedAt && status in latex) latex[status]!++
  return {
    totalSVRLots: received.svr,
    svrPending: svr.pending!,
    svrTesting: svr.testing!,
    svrCompleted: svr.completed!,
    totalLatexLots: received.latex,
    latexPending: latex.pending!,
    latexTesting: latex.testing!,
    latexCompleted: latex.completed!,
  }
}

// ---- the printed book

export const rangePresets = {
  today: ['Hôm nay', (day) => ({ from: day, to: day })],
  week: ['Tuần này', (day) => ({ from: weekStart(day), to: day })],
  month: ['Tháng này', (day) => ({ from: monthRange(day).from, to: day })],
  last7: ['7 ngày', (day) => ({ from: addDays(day, -6), to: day })],
  last30: ['30 ngày', (day) => ({ from: addDays(day, -29), to: day })],
} satisfies Record<string, readonly [label: string, range: (today: string) => { from: string; to: string }]>
export type RangePreset = keyof typeof rangePresets

/** Kept samples may be thrown away after 6 months, those of CV grades after 9. */
export const liquidationDates = (productionDay: string) => ({
  liquidDate6: addMonths(productionDay, 6),
  liquidDate9: addMonths(productionDay, 9),
})
export const liquidationOf = ({ grade = '', liquidDate6, liquidDate9 }: SvrSample) =>
  (/cv/i.test(grade) ? liquidDate9 : liquidDate6) ?? ''

export interface BookLine {
  sample: SvrSample
  /** Production numbers with their suffix, and the laboratory's numbers: "101 - 106", "57 - 62". */
  nm: string
  pkn: string
  count: number
}

/** Lots that follow each other in both numbers and are otherwise alike share a line. */
export function bookLines(samples: readonly SvrSample[], alike: (sample: SvrSample) => string): BookLine[] {
  const lines: { all: SvrSample[]; like: string }[] = []
  const sorted = [...samples].sort(
    (one, other) =>
      (one.factory ?? '').localeCompare(other.factory ?? '') ||
      productionNumber(one.batchPKN) - productionNumber(other.batchPKN),
  )
  for (const sample of sorted) {
    const { factory, grade, materialSuffix, preparer } = sample
    const like = [factory, grade, materialSuffix, preparer, alike(sample)].join('|')
    const line = lines.at(-1)
    const last = line?.all.at(-1)
    const follows =
      productionNumber(last?.batchNM) + 1 === productionNumber(sample.batchNM) &&
      productionNumber(last?.batchPKN) + 1 === productionNumber(sample.batchPKN)
    if (line && line.like === like && follows) line.all.push(sample)
    else lines.push({ all: [sample], like })
  }
  return lines.map(({ all }) => {
    const [first, last] = [all[0]!, all.at(-1)!]
    const run = (from = '', to = '') => (from === to ? from : `${from} - ${to}`)
    const suffix = first.materialSuffix ?? ''
    return {
      sample: first,
      nm: run(`${first.batchNM ?? ''}${suffix}`, `${last.batchNM ?? ''}${suffix}`),
      pkn: run(first.batchPKN, last.batchPKN),
      count: all.length,
    }
  })
}
