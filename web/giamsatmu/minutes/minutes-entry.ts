// How what one person entered in supervision minutes is stored: from the form, or later, also from the portal. All blocks go
// in one write, each by what the minutes say then of who may enter it.
import { MINUTES_NUMBERS, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import {
  arrayUnion,
  collection,
  db,
  doc,
  FieldPath,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { changed } from '#utils/news'
import { entryOf } from '#utils/offline/outbox'
import { documentId } from '#utils/text'
import { COMMENT_FIELD, PRODUCTION } from './core/blocks'
import { lastNumber, withNumber } from './core/code'
import { blankBlock, type Entered, isFilled, joinEntered, laidOver } from './core/entered'
import { bbCoQuyen, blockOf, whyNotSaved } from './core/rights'

declare module '#utils/news' {
  interface News {
    /** Minutes as they are stored since this page wrote them. */
    supervisionMinutes: { id: string; data: SupervisionMinutes }
  }
}

export interface MinutesEntry {
  id: string
  /** The person has seen these minutes on the server: they are not made anew once they are deleted. */
  known: boolean
  /** With what they begin where nobody has made them; also says whose entry it is. */
  first: Omit<SupervisionMinutes, 'maBienBan' | 'createdAt'>
  /** The beginning of their code. */
  start: string
  blocks: Record<string, Entered>
}

/** Why some of it was not stored, by block. */
export class Refused extends Error {
  constructor(readonly blocks: Record<string, string>) {
    const reasons = [...new Set(Object.values(blocks))]
    super(reasons.join(' · '))
  }
}

/** It stands there twice, in older minutes once. */
export const pointOf = ({ diemGiao, toId }: Pick<SupervisionMinutes, 'diemGiao' | 'toId'>) => diemGiao || toId

// ---- the code

async function minutesOf(day: string) {
  const found = await getDocsFromServer(query(collection(db, SUPERVISION_MINUTES), where('ngay', '==', day)))
  return found.docs.map((one) => ({ id: one.id, data: one.data() as SupervisionMinutes }))
}

/** Reads before it writes, as transactions ask; a number is given once, also when its minutes are deleted. */
async function takeNumber(transaction: Transaction, start: string, inUse: number) {
  const counter = doc(db, MINUTES_NUMBERS, documentId(start))
  const number = 1 + Math.max(inUse, Number((await transaction.get(counter)).get('so') ?? 0))
  return { code: withNumber(start, number), keep: () => transaction.set(counter, { so: number }) }
}
const largest = (start: string, all: Awaited<ReturnType<typeof minutesOf>>) =>
  lastNumber(
    start,
    all.map(({ data }) => data.maBienBan),
  )

/** A new code for minutes of the day. */
export async function newCode(start: string, day: string) {
  const inUse = largest(start, await minutesOf(day))
  return runTransaction(db, async (transaction) => {
    const { code, keep } = await takeNumber(transaction, start, inUse)
    keep()
    return code
  })
}

// ---- the blocks

async function store(entry: MinutesEntry) {
  const { first, start, known } = entry
  const { uid, nguoiLap: ten } = first
  const sameDay = known ? [] : await minutesOf(first.ngay)
  const there = sameDay.find(
    ({ data }) =>
      data.toGiamSatId === first.toGiamSatId && data.doiId === first.doiId && pointOf(data) === first.diemGiao,
  )
  const id = there?.id ?? entry.id
  const ref = doc(db, SUPERVISION_MINUTES, id)

  const result = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(ref)).data() as SupervisionMinutes | undefined
    const refused: Record<string, string> = {}
    if (!stored && known) {
      for (const block of Object.keys(entry.blocks)) refused[block] = 'Biên bản không còn'
      return { refused }
    }
    const next: Record<string, unknown> = {}
    const pairs: unknown[] = []
    const log: NonNullable<SupervisionMinutes['lichSu']> = []
    for (const [block, entered] of Object.entries(entry.blocks)) {
      const line = { khoi: block, boi: ten, uid, luc: entered.luc }
      if (stored?.lichSu?.some((one) => one.khoi === block && one.uid === uid && one.luc === line.luc)) continue // arrived
      const refusal = whyNotSaved(stored, uid, block)
      if (refusal) {
        refused[block] = refusal
        continue
      }
      const before = blockOf(stored, block)
      const fields = laidOver(block, before, entered, { uid, ten })
      if (bbCoQuyen(stored, uid, block)) {
        const whole = { ...blankBlock(block), ...before, ...fields }
        // Without a time of entry the block still waits for somebody.
        next[block] = { ...whole, _boi: uid, _ten: ten, _luc: isFilled(whole) ? line.luc : '' }
        pairs.push(new FieldPath(block), next[block])
      } else if (COMMENT_FIELD in fields) {
        next[block] = { ...before, [COMMENT_FIELD]: fields[COMMENT_FIELD] }
        pairs.push(new FieldPath(block, COMMENT_FIELD), fields[COMMENT_FIELD])
      } else continue // nothing of his own to add
      log.push(line)
    }
    const changes = { updatedAt: serverTimestamp(), updatedBy: uid }
    if (!stored) {
      const { code, keep } = await takeNumber(transaction, start, largest(start, sameDay))
      const made = { ...first, maBienBan: code, createdAt: serverTimestamp(), ...next, lichSu: log }
      keep()
      transaction.set(ref, { ...made, ...changes })
      return { data: made as unknown as SupervisionMinutes, refused }
    }
    if (log.length) {
      const [path, value, ...more] = pairs
      const rest = [...more, 'lichSu', arrayUnion(...log), ...Object.entries(changes).flat()]
      transaction.update(ref, path as FieldPath, value, ...rest)
    }
    return { data: { ...stored, ...next, lichSu: [...(stored.lichSu ?? []), ...log] } as SupervisionMinutes, refused }
  })

  const { refused } = result
  // What tappers brought stands there as it was weighed by now.
  const told = result.data && PRODUCTION in entry.blocks && (await getDocFromServer(ref).catch(() => undefined))
  const data = (told && (told.data() as SupervisionMinutes | undefined)) || result.data
  if (data) changed('supervisionMinutes', { id, data })
  if (!Object.keys(refused).length) return
  entry.blocks = Object.fromEntries(Object.entries(entry.blocks).filter(([block]) => block in refused))
  throw new Refused(refused)
}

export const MINUTES_KIND = 'bienban'
export const minutesEntry = entryOf<MinutesEntry>(MINUTES_KIND, store, (older, newer) => {
  const blocks = { ...older.blocks }
  for (const [block, entered] of Object.entries(newer.blocks)) blocks[block] = joinEntered(blocks[block], entered)
  return { ...newer, known: older.known || newer.known, blocks }
})
