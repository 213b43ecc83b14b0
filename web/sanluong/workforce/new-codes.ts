// Codes for new workers, and whether a code is in use: by the register, a tapping panel, a weighing, a day at work.
import { ATTENDANCE_MONTHS } from '#records/attendance-months'
import { COL } from '#records/garden'
import { COL_HR } from '#records/personnel-files'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { FORMER_CODES, type FormerCode, type Worker } from '#records/workers'
import { WORKERS } from '#sanluong/page'
import {
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  limit,
  orderBy,
  query,
  runTransaction,
  where,
} from '#utils/db'
import { lostRows } from '#utils/lost-numbers'
import { isOffline } from '#utils/when-saved'
import { _guessLoaiFromMa, codeOf, codesAfter, fileId, highestNumber, prefixOf } from './core/worker-codes'

/** Codes that are tried one after the other before somebody has to say that none is free. */
const TRIES = 200

const lost = lostRows<Worker>(COL.workers)
const codes = () => [...WORKERS, ...lost].map(({ idnhanvien }) => idnhanvien)

export const _genMaCN = (kind: string) => _genMaBatch(kind, 1)[0]!
/** `used`: codes that only the server knows. */
export const _genMaBatch = (kind: string, count: number, used: readonly string[] = []) =>
  codesAfter([...codes(), ...used], kind, count)

const holds = async (name: string, code: string) =>
  !(await getDocsFromServer(query(collection(db, name), where('idnhanvien', '==', code), limit(1)))).empty

/** Has the worker any weighing? Rejects when nobody can tell: "none" would let a record be deleted. */
export const hasWeighings = (code: string) => holds(COL.weighings, code)

/**
 * Fails without an answer: the code of somebody who is gone would bring his weighings to the new worker. Who may not see
 * those is told "free": `createWorkers` never writes over somebody.
 */
export async function _maCNTakenLive(typed: string) {
  const code = typed.trim()
  if (!code) return true
  try {
    const found = await Promise.all([
      getDocFromServer(doc(db, COL.workers, code)).then((worker) => worker.exists()),
      holds(COL.workers, code),
      holds(COL.phancao, code),
      holds(COL.weighings, code),
      holds(TAPPING_PLANS, code),
      holds(ATTENDANCE_MONTHS, code),
      holds(FORMER_CODES, code),
    ])
    return found.includes(true)
  } catch (error) {
    if (isOffline(error)) throw error
    console.warn('[maCN live check]', error)
    return false
  }
}

/** Has somebody who is gone left his file under this code? Who may not see it is told by the server. */
const hasFile = (code: string) =>
  getDocFromServer(doc(db, COL_HR.nhansu, fileId(code))).then(
    (file) => file.exists(),
    () => false,
  )

/** The first free code of the kind; nothing when there is none among the next ones. */
export async function _genMaCNUnique(kind: string) {
  const highest = highestNumber(codes(), kind)
  const known = new Set(codes().map((code) => code.toUpperCase()))
  for (let number = highest + 1; number <= highest + TRIES; number++) {
    const code = codeOf(kind, number)
    if (!known.has(code) && !(await _maCNTakenLive(code)) && !(await hasFile(code))) return code
  }
  return undefined
}

/** The code of this kind that the worker had before somebody changed it: his papers and buckets may still bear it. */
export async function ownFormerCode(now: string, kind: string) {
  const found = await getDocsFromServer(query(collection(db, FORMER_CODES), where('maMoi', '==', now)))
  const former = found.docs.map((one) => (one.data() as FormerCode).idnhanvien)
  const taken = new Set(codes())
  return former.find((code) => _guessLoaiFromMa(code) === kind && !taken.has(code))
}

/** The highest codes of the kind that panels and weighings still name, also of workers who are gone. */
export async function highestUsed(kind: string) {
  const prefix = prefixOf(kind)
  const last = async (name: string) => {
    const after = where('idnhanvien', '<', `${prefix}:`) // the sign after 9
    const ask = query(
      collection(db, name),
      where('idnhanvien', '>=', prefix),
      after,
      orderBy('idnhanvien', 'desc'),
      limit(1),
    )
    return (await getDocsFromServer(ask)).docs.map((found) => String(found.get('idnhanvien')))
  }
  return (await Promise.all([COL.workers, COL.phancao, COL.weighings, TAPPING_PLANS, FORMER_CODES].map(last))).flat()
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
