// The sample book of block rubber: numbers, filters and counts. Nothing is read here.
import type { LatexSample, SampleStatus, SvrSample } from '#records/laboratory-samples'
import { addDays, addMonths, monthRange, weekStart } from '#utils/dates'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { groupsBy } from '#utils/lists/groups'
import { slicePause } from '#utils/page/slices'

/** Numbers begin again each production year; those of hidden samples stay taken. */
export const nextLotNumber = (samples: Iterable<SvrSample>, year: number | string) => {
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

/** A book in its order. The texts in which a search looks are one: a phone goes through it in no time. */
interface Lines {
  samples: SvrSample[]
  text: string
  /** Where the text of each sample ends. */
  ends: number[]
  /** Codes; people read their names. */
  factories: Set<string>
  grades: Set<string>
}

/** Samples that are entered between two pauses. */
const BATCH_SIZE = 200

/** As the paper book goes: the newest day first, in it by the laboratory's numbers. Whoever has time pauses at each step. */
function* entered(samples: readonly SvrSample[]): Generator<undefined, Lines> {
  const { groups: days, add } = groupsBy<SvrSample>(({ prepDate }) => prepDate || ' ')
  for (const [at, sample] of samples.entries()) {
    add(sample)
    if (at % BATCH_SIZE === 0) yield
  }
  const lines: Lines = { samples: [], text: '', ends: [], factories: new Set(), grades: new Set() }
  const texts: string[] = []
  let end = 0
  for (const day of [...days.keys()].sort().reverse()) {
    const ofDay = days.get(day)!.map((sample) => ({ sample, number: productionNumber(sample.batchPKN) }))
    for (const { sample } of ofDay.sort((one, other) => one.number - other.number)) {
      const { batchNM, batchPKN, factory, preparer, grade } = sample
      const text = `${batchNM ?? ''}\n${batchPKN ?? ''}\n${factory ?? ''}\n${preparer ?? ''}\n`.toLowerCase()
      texts.push(text)
      lines.samples.push(sample)
      if (factory) lines.factories.add(factory)
      if (grade) lines.grades.add(grade)
      lines.ends.push((end += text.length))
    }
    yield
  }
  lines.text = texts.join('')
  return lines
}
function atOnce(steps: Generator<undefined, Lines>) {
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
  }
}

type NameOf = (factory: string) => string
function holding({ samples, text, ends, factories, grades }: Lines, wanted: string, nameOf: NameOf) {
  if (!wanted) return samples
  // Without these two words: "hà" would find all samples of "Nhà máy …".
  const named = [...factories].filter((code) =>
    /^(?:nhà máy)?(.*)/.exec(nameOf(code).toLowerCase())![1]!.includes(wanted),
  )
  // A mere number is that of a lot: "10" would find all of SVR 10.
  const graded = /^\d*$/.test(wanted) ? [] : [...grades].filter((grade) => grade.toLowerCase().includes(wanted))
  const found: SvrSample[] = []
  let line = 0
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, ends[line])) {
    while (ends[line]! <= at) line++
    found.push(samples[line]!)
  }
  if (!named.length && !graded.length) return found
  const all = new Set(found)
  return samples.filter(
    (sample) => all.has(sample) || named.includes(sample.factory ?? '') || graded.includes(sample.grade ?? ''),
  )
}

/**
 * Finds what filters leave of a book, in its order. Each letter of a search asks, and ten years take long to enter: that is
 * done once, until somebody changes a number, a day or a name, and not at all for a single day.
 */
export function searchedBook(samples: readonly SvrSample[], nameOf: NameOf = () => '') {
  let all: Lines | undefined
  let ofDay: { day: string; lines: Lines } | undefined
  function linesOf(day: string) {
    if (ofDay?.day !== day) ofDay = { day, lines: atOnce(entered(samples.filter(({ prepDate }) => prepDate === day))) }
    return ofDay.lines
  }
  return {
    /** In slices, before anybody asks for all days. */
    async enter() {
      const steps = entered([...samples])
      const pause = slicePause()
      let step = steps.next()
      for (; !step.done; step = steps.next()) await pause()
      all ??= step.value
    },
    find({ prepDate, sampleDate, status, search }: BookFilter, results?: LotResults) {
      const lines = prepDate ? linesOf(prepDate) : (all ??= atOnce(entered(samples)))
      return holding(lines, search.trim().toLowerCase(), nameOf).filter(
        (sample) =>
          (!sampleDate || sample.sampleDate === sampleDate) && (!status || sampleStatus(sample, results) === status),
      )
    },
  }
}

export const sampleStatusTexts: Record<SampleStatus, string> = {
  pending: 'Chờ',
  testing: 'Đang KN',
  completed: 'Hoàn thành',
}

/** Verdicts by lot, where they have been reckoned: "pending", "A", "B", "RH". */
export type LotResults = ReadonlyMap<LotKey, string>

/** Where a sample stands: by the verdict on its lot, else as it is stored. */
export function sampleStatus(sample: SvrSample, results?: LotResults): SampleStatus {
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
  [...samples].filter(isCounted).map((sample) => sampleStatus(sample, results))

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
