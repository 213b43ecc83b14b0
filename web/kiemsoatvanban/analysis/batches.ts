// Sends the batches of an analysis side by side; what the AI was too busy for is asked again after growing waits.
import { AI_CONCURRENCY, callAI, isOverload } from '#kiemsoatvanban/ai'
import type { Batch } from '#kiemsoatvanban/analysis-progress'
import { BATCH_PROMPT, buildBatchLegalContext, type LegalBatch } from './core/request'

/** After 4, 8 and 16 seconds. */
const AI_MAX_RETRY = 3
const FIRST_WAIT = 4000

/**
 * Failed batches are reported here and do not make `runBatches` reject.
 */
export interface BatchResults {
  /** In the order of the batches; null: failed. */
  answers: (string | null)[]
  failed: string[]
  firstError?: Error
}

/** `entries`: what the progress panel shows of each batch, changed in place. */
export async function runBatches(
  batches: readonly LegalBatch[],
  shared: string,
  entries: readonly Batch[],
  progress: (finished: number) => void,
  pause = (ms: number) => new Promise<unknown>((done) => setTimeout(done, ms)),
): Promise<BatchResults> {
  const results: BatchResults = { answers: batches.map(() => null), failed: [] }
  // Kept by position, so that `failed` follows the order of the batches and not the order in which
  // they gave up.
  const failures: string[] = batches.map(() => '')
  const several = batches.length > 1
  // Shared by all workers. No `await` stands between the check and `next++`, so no two of them
  // take the same batch.
  let next = 0
  let finished = 0

  const ask = ({ laws }: LegalBatch) => {
    const text = buildBatchLegalContext(laws)
    return several ? callAI(BATCH_PROMPT, text, [], { textShared: shared }) : callAI(BATCH_PROMPT, `${shared}\n${text}`)
  }

  async function run(at: number) {
    const { label } = batches[at]!
    for (let attempt = 0; ; attempt++)
      try {
        results.answers[at] = await ask(batches[at]!)
        entries[at]!.status = 'done'
        return
      } catch (error) {
        if (isOverload(error) && attempt < AI_MAX_RETRY) {
          // Attempts 0, 1 and 2 wait 4000, 8000 and 16000 ms, plus less than a second at random,
          // which keeps batches refused together from returning together.
          const wait = FIRST_WAIT * 2 ** attempt + Math.floor(Math.random() * 1000)
          const reason = (error as Error).message.slice(0, 120)
          console.warn(`[phan-tich] đợt ${at + 1} (${label}) thử lại sau ${Math.round(wait / 1000)} giây: ${reason}`)
          await pause(wait)
          continue
        }
        // The failure is recorded and not thrown: a rejection would end `Promise.all` and lose the
        // other answers.
        entries[at]!.status = 'error'
        failures[at] = label
        // The first in time, which need not belong to the first batch.
        results.firstError ??= error instanceof Error ? error : new Error(String(error))
        return
      }
  }

  async function _batchWorker() {
    while (next < batches.length) {
      const at = next++
      entries[at]!.status = 'running'
      progress(finished)
      await run(at)
      progress(++finished)
    }
  }
  // The limit is read once, at the start. A worker that pauses before a retry keeps its place, so
  // waiting batches count towards it.
  await Promise.all(Array.from({ length: Math.min(AI_CONCURRENCY, batches.length) }, _batchWorker))
  results.failed = failures.filter(Boolean)
  return results
}
