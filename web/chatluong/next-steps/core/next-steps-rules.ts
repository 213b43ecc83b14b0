// The work that a procedure asks for after a record was made, as a list of steps: some are judged by the data, others
// confirmed by hand. Which steps a record has is decided anew at each drawing, from memory alone.
import type { FollowedRecord, StepTick } from '#records/next-steps'
import { showDay } from '#utils/dates'
import { lacking } from '#chatluong/frame/core/lacking'

/** Done; something is missing or wrong; to be confirmed by hand; waits for an earlier step or for data. */
export type StepStatus = 'xong' | 'thieu' | 'tay' | 'cho'

/** `ghi` and `goiY` are whatever a template shows: a text, or `html` with the record's values in it. */
export interface StepResult {
  tt: StepStatus
  ghi?: unknown
  /** The action that mends what is missing. */
  mo?: string
  goiY?: unknown
}

export const done = (ghi?: unknown): StepResult => ({ tt: 'xong', ghi })
/** Something is missing: `mo` names the action that mends it, where there is one. */
export const missing = (mo: string | undefined, ghi: unknown): StepResult => ({ tt: 'thieu', ghi, mo })

/** Done when all of it is there; else "Còn thiếu: ngày nhận, số lô." */
export function complete(
  mo: string,
  wanted: Parameters<typeof lacking>[0],
  ghi: unknown,
  start = 'Còn thiếu: ',
): StepResult {
  const names = lacking(wanted)
  return names.length ? missing(mo, `${start}${names.join(', ')}.`) : done(ghi)
}

export interface Step<Row, More extends unknown[] = []> {
  /** Unique in the list; the key of the tick. Letters, digits and underscores. */
  ma: string
  ten: unknown
  /** Who does it. */
  ai?: string
  /** The clause that asks for it; the procedure when left out. */
  canCu?: string
  kiem?: (row: Row, ...more: More) => StepResult | null | undefined
  /** Confirmed by hand; `kiem` is not asked then. */
  tay?: boolean
  /** Only on this branch. */
  nhanh?: string
  /** The step is in the list only when this holds. */
  chiKhi?: (row: Row, ...more: More) => unknown
  /** Helps with a step that is not done. */
  goiY?: (row: Row, ...more: More) => unknown
}

/** A step as it stands in the list of a record. */
export interface ListedStep {
  step: Pick<Step<never>, 'ma' | 'ten' | 'ai' | 'canCu' | 'tay' | 'nhanh'>
  result: StepResult
}

export interface Evaluation {
  steps: ListedStep[]
  done: number
  total: number
  isComplete: boolean
}

export interface Branches {
  /** The record's branch; '' while it is undecided. Without this the steps of all branches are shown. */
  nhanh?: () => string | null | undefined
  /** Stands in place of the branch steps until the branch is known. */
  cho: { ten: unknown; ai?: string; canCu?: string; ghi: unknown }
}

export const tickNote = ({ byName, at, ghiChu }: StepTick, confirmed = 'Đã xác nhận: ') =>
  `${confirmed}${byName} · ${showDay(at)}${ghiChu ? ` — ${ghiChu}` : ''}`

const reason = (error: unknown) => (error as Error)?.message ?? String(error)
const failed = (error: unknown): StepResult => ({ tt: 'thieu', ghi: `Không kiểm được: ${reason(error)}` })

/** The list of a record. A step that cannot be judged counts as missing and says why; the others go on. */
export function evaluateSteps<Row extends Pick<FollowedRecord, 'buocTiep'>, More extends unknown[] = []>(
  stepsOf: () => readonly Step<Row, More>[] | null | undefined,
  { nhanh, cho }: Branches,
  row: Row,
  ...more: More
): Evaluation {
  const steps: ListedStep[] = []

  function judge(step: Step<Row, More>): StepResult {
    const tick = row.buocTiep?.[step.ma]
    if (step.tay) return tick ? { tt: 'xong', ghi: tickNote(tick) } : { tt: 'tay' }
    try {
      return step.kiem?.(row, ...more) ?? { tt: 'thieu' }
    } catch (error) {
      return failed(error)
    }
  }
  function hint(step: Step<Row, More>) {
    try {
      return step.goiY?.(row, ...more)
    } catch {
      return undefined
    }
  }

  try {
    const branch = nhanh && (nhanh() ?? '')
    let waits = false
    for (const step of stepsOf() ?? []) {
      if (step.chiKhi && !step.chiKhi(row, ...more)) continue
      if (step.nhanh && branch === '') {
        if (!waits) steps.push({ step: { ma: '_cho', ...cho }, result: { tt: 'cho', ghi: cho.ghi } })
        waits = true
        continue
      }
      if (step.nhanh && branch !== undefined && step.nhanh !== branch) continue
      const answer = judge(step)
      const goiY = answer.tt === 'xong' ? undefined : hint(step)
      steps.push({ step, result: goiY ? { ...answer, goiY } : answer })
    }
  } catch (error) {
    steps.push({ step: { ma: '_loi', ten: 'Danh sách các bước' }, result: failed(error) })
  }
  const finished = steps.filter(({ result: { tt } }) => tt === 'xong').length
  return { steps, done: finished, total: steps.length, isComplete: finished === steps.length }
}
