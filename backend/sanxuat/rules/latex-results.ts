// What the laboratories found in the latex of a storage lot: it stays, and says whether the latex may leave.
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import {
  FAC,
  type LimitSet,
  type LotResult,
  type StorageLot,
  WORKBOOK_SETTINGS,
  type WorkbookSettings,
} from '#records/latex-workbook'
import { datCT, nonRubber } from '#sanxuat/lytam/core/limits'
import { exportCheck } from '#sanxuat/lytam/core/lot-tests'
import { exportFault } from '#sanxuat/lytam/lot-rules'
import { type Means, meansOf, takenOver } from '#sanxuat/lytam/quality-results'
import { _gop, defaults } from '#sanxuat/lytam/specification'
import type { Ask } from '#backend/rules/index'
import { lotAfter } from './latex-rows'
import { changed } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

export const RESULT = [
  'ngay',
  'soCC',
  'drc',
  'tsc',
  'nh3',
  'ph',
  'vfa',
  'mg',
  'koh',
  'mst',
  'nhot',
  'cuaLoKhac',
] as const

/** By these latex leaves, or stays. */
export function limitsOf(get: Ask['get'], { loai }: Pick<StorageLot, 'loai'>): LimitSet {
  const settings = get(`${WORKBOOK_SETTINGS}/${FAC}`) as WorkbookSettings | null
  return _gop(defaults.TCVN6314, settings?.TCVN6314)[loai === 'LA' ? 'LA' : 'HA']
}

/** What the quality laboratory has measured of a sample stands on the sheets of its day. */
const dayOf = ({ prepDate, sampleDate }: LatexSample) => prepDate || sampleDate
const sheetsOf = ({ find }: Ask, day: string | undefined) =>
  find(TESTS_LATEX, 'testDate', '==', day) as unknown as TestSheet[]
const samplesOf = ({ find }: Ask, number: string) =>
  find(LATEX_SAMPLES, 'batchPKN', '==', number) as unknown as LatexSample[]

/** Of each limit a reading of the sample that fails it, if there is one. */
export function failedIn(sheets: readonly TestSheet[], number: string, limits: LimitSet): Partial<Means> {
  const each = sheets.flatMap(({ rows = [], ...sheet }) =>
    rows.map((row) => ({ part: row.sampleNo, ...takenOver(meansOf([{ ...sheet, rows: [row] }], number)) })),
  )
  const failed = (Object.keys(limits) as (keyof Means)[]).flatMap((key) => {
    const found = each.find((row) => datCT(row[key], limits[key]) === false)
    return found ? [[key, found[key]]] : []
  })
  if (failed.length) return Object.fromEntries(failed) as Partial<Means>
  // Solids that are no rubber follow from two readings of the same part of the sample.
  for (const { part, tsc } of each)
    for (const { part: other, drc } of each)
      if (part === other && datCT(nonRubber({ tsc, drc }), limits.non) === false) return { tsc, drc }
  return {}
}

/** Lots hold the means of their samples: further rows do not make up for one that failed. Certificates go by the same. */
function asFailed(ask: Ask, result: LotResult, limits: LimitSet): LotResult {
  const number = String(result.pkn ?? '')
  // Its sample may be gone by now, or have another day.
  const days = number ? new Set([result.ngay, ...samplesOf(ask, number).map(dayOf)]) : []
  const sheets = [...days].flatMap((day) => sheetsOf(ask, day))
  return { ...result, ...failedIn(sheets, number, limits) }
}

/** Without the laboratory's result by which it may not leave, latex would leave by an older one, and nothing would tell of it. */
export function keepsFailures(ask: Ask) {
  const [was, is] = [ask.doc, ask.next] as unknown as [StorageLot, StorageLot]
  const touched = changed({ doc: was.kn ?? {}, next: is.kn ?? {} })
  const lost = touched.flatMap((id): LotResult | [] => {
    const [old, now] = [was.kn?.[id], is.kn?.[id]]
    return old?.pkn && [...RESULT, 'pkn' as const].some((name) => (old[name] ?? null) !== (now?.[name] ?? null))
      ? old
      : []
  })
  const limits = lost.length ? limitsOf(ask.get, was) : {}
  const failed = lost.find(
    (one) => exportCheck({ ...was, kn: { one: asFailed(ask, one, limits) } }, limits)?.verdict.dat === false,
  )
  return insist(
    !failed,
    `Kết quả ${failed?.pkn} của Phòng QLCL không đạt: giữ nguyên. Xử lý tại bồn rồi ghi kết quả kiểm lại thành mục mới.`,
  )
}

/** What its tests say of a lot, with every reading of the laboratory's sheets. */
export function testsOf(ask: Ask, lot: StorageLot) {
  const limits = limitsOf(ask.get, lot)
  const kn = Object.fromEntries(Object.entries(lot.kn ?? {}).map(([key, one]) => [key, asFailed(ask, one, limits)]))
  return exportCheck({ ...lot, kn }, limits)
}
/** Why latex of a lot that failed its tests may not leave on a day, in a container either; '' for all other. */
export function failedLatex(ask: Ask, id: string, day: string): string {
  const lot = lotAfter(ask, id)
  const check = lot && testsOf(ask, lot)
  return check?.verdict.dat === false && check.test.ngay <= day ? exportFault(lot!, check) : ''
}

const OF_LABORATORY = 'QLCL'
/** Under the laboratory's number stands what it measured of this lot, and when. */
export function bearsItsResults(ask: Ask) {
  const { id: lot, doc, next } = ask
  const [before, after] = [doc?.kn, next?.kn].map((kn) => (kn ?? {}) as Record<string, LotResult>)
  const forged = changed({ doc: before!, next: after! }).some((id) => {
    const { pkn = '', nguon, ...result } = after![id] ?? ({} as LotResult)
    if (!pkn && nguon !== OF_LABORATORY) return false // the factory's own laboratory names itself, too
    return !samplesOf(ask, String(pkn)).some((sample) => {
      const measured = Object.entries(takenOver(meansOf(sheetsOf(ask, dayOf(sample)), String(pkn))))
      return (
        sample.lyTamLoId === lot &&
        result.ngay === dayOf(sample) &&
        measured.every(([key, value]) => (result[key as keyof typeof result] ?? null) === value)
      )
    })
  })
  return noted(!forged, 'results that the laboratory did not measure')
}
