// Codes for new workers.
import { COL } from '#records/garden'
import { FORMER_CODES, type FormerCode, type Worker } from '#records/workers'
import { WORKERS } from '#sanluong/page'
import { collection, db, doc, getDocsFromServer, limit, query, runTransaction, where } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { lostRows } from '#utils/documents/lost-numbers'
import { workerKindOf, codesAfter } from './core/worker-codes'

const lost = lostRows<Worker>(COL.workers)
const codes = () => [...WORKERS, ...lost].map(({ idnhanvien }) => idnhanvien)

export const nextWorkerCode = (kind: string) => nextWorkerCodes(kind, 1)[0]!
export const nextWorkerCodes = (kind: string, count: number) => codesAfter(codes(), kind, count)

/** Has the worker any weighing? Rejects when nobody can tell: "none" would let a record be deleted. */
export const hasWeighings = async (code: string) =>
  !(await getDocsFromServer(query(collection(db, COL.weighings), where('idnhanvien', '==', code), limit(1)))).empty

/**
 * So many codes in a row that nobody has or had, and of which nothing is left; the wanted one itself, when it is such. The server
 * knows: the code of somebody who is gone would bring his weighings and his bank account to the new worker.
 */
export const freeWorkerCodes = (kind: string, count: number, wanted = '') =>
  callFunction<string[]>('freeWorkerCodes', { kind, count, wanted })

/** Nothing when there is none among the next ones. */
export const freeWorkerCode = async (kind: string, wanted?: string) => (await freeWorkerCodes(kind, 1, wanted))[0]

/** The code of this kind that the worker had before somebody changed it: his papers and buckets may still bear it. */
export async function ownFormerCode(now: string, kind: string) {
  const found = await getDocsFromServer(query(collection(db, FORMER_CODES), where('maMoi', '==', now)))
  const former = found.docs.map((one) => (one.data() as FormerCode).idnhanvien)
  const taken = new Set(codes())
  return former.find((code) => workerKindOf(code) === kind && !taken.has(code))
}

/** Somebody else got one of the codes meanwhile. */
export class CodeTaken extends Error {}

/** Writes new workers under their codes: all of them, or none when a code has been taken. */
export function createWorkers(workers: readonly Worker[]) {
  return runTransaction(db, async (transaction) => {
    const refs = workers.map(({ idnhanvien }) => doc(db, COL.workers, idnhanvien))
    const stored = await Promise.all(refs.map((ref) => transaction.get(ref)))
    const taken = stored.filter((one) => one.exists()).map(({ id }) => id)
    if (taken.length) throw new CodeTaken(`Mã ${taken[0]} vừa được dùng cho người khác — thử lại.`)
    refs.forEach((ref, row) => transaction.set(ref, workers[row]!))
  })
}
