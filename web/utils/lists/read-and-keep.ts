// Reads for `kept-collection` what the server has, and keeps it on the device. The copy lies in pieces, so that no long list
// is read or written in one go.
import type { FollowedName } from '#records/followed-names'
import type { CatalogName } from '#records/catalogs'
import { changedBetween, MOST_CHANGES } from './change-log'
import { copyNames, dropCopy } from './catalog-store'
import { type CopyPiece, readParts } from './copy-parts'
import { newPieceKey, writeParts } from './copy-writing'
import { askStamps, isYoung } from './stamps'
import { collection, db, doc } from '#utils/db'
import { parseStored } from '#utils/documents/stored-json'
import { whenIdle } from '#utils/page/idle'
import { mapInSlices } from '#utils/page/slices'
import { type AnyOf, isRefused, readDocuments, readInPieces, readWhole } from './whole-collection'

interface Row {
  id: string
}
/** Where the copy lies on the device, and the account whose it is. */
interface Place {
  place: string
  owner: string
}
interface KeptList extends Place {
  name: FollowedName | CatalogName
  part?: AnyOf
}
export interface Copy {
  /** The server's stamp before the rows were read; empty for a collection that has never changed. */
  v: string
  /** Time of the last whole reading. */
  t: number
  /** JSON of the rows in the order of their ids, and the first id of each piece. */
  pieces: (CopyPiece & { from: string })[]
}
/** On the device: perhaps nothing whole yet, and what has arrived of a whole reading. */
export interface Held extends Partial<Pick<Copy, 'v' | 't'>> {
  pieces: Copy['pieces']
  next?: Copy
}
/** Without a row: it has been deleted. */
type Changed<One extends Row = Row> = ReadonlyMap<string, One | undefined>

/** Characters: a phone parses them in 10 ms. */
const PIECE_LENGTH = 60_000
const newPiece = (from: string, text: string) => ({ from, key: newPieceKey(), text })
const byId = (one: Row, other: Row) => (one.id < other.id ? -1 : 1)

async function piecesOf(rows: readonly Row[]) {
  const pieces: { from: string; rows: string[]; size: number }[] = []
  await mapInSlices([...rows].sort(byId), (row) => {
    const text = JSON.stringify(row)
    let last = pieces.at(-1)
    if (!last || last.size > PIECE_LENGTH) pieces.push((last = { from: row.id, rows: [], size: 0 }))
    last.rows.push(text)
    last.size += text.length
  })
  return pieces.map((piece) => newPiece(piece.from, `[${piece.rows.join()}]`))
}

// ---- the whole from the server

/** Documents in one answer of the server, which must arrive in time on a slow network. Short ones come by more. */
const answerAfter = (before?: { data: object }) => (before && JSON.stringify(before.data).length < 2000 ? 1000 : 250)
const lastKey = (copy?: Copy) => copy?.pieces.at(-1)?.key

/** A catalog, in one answer: several would take a slow network longer. */
export async function readCatalog<One extends Row>(list: KeptList, now: string) {
  const found = new Map<string, One>()
  const answer = await readWhole(collection(db, list.name))
  await mapInSlices(answer, ({ id, data }) => found.set(id, Object.assign(data, { id }) as unknown as One))
  const t = Date.now()
  async function keep() {
    const before = await readParts(list.place, () => [])
    await writeWhole(list, { v: now, t, pieces: await piecesOf([...found.values()]) })
    // An earlier build's stays until the next reading: as long as the new pages are on their way, that build opens without a network.
    if (before) await dropCopy(list.name)
  }
  return { v: now, t, found, now, keep }
}

/**
 * What arrives is kept at once: who leaves meanwhile goes on behind it. Then `v` is older than `now`, and what has changed
 * since is yet to be read. `stamp`: from before the question, of whatever time.
 */
export async function readLongList<One extends Row>(list: KeptList, stamp: string) {
  const { name, part, place, owner } = list
  const before = (await readParts<Held>(place, ({ next }) => next?.pieces ?? []))?.next
  const now = before ? ((await askStamps().stamps)[name] ?? '') : stamp
  const goesOn = before && isYoung(before) && (before.v === now || (await changedBetween(name, before.v, now)))
  const held = goesOn && (await mapInSlices(before.pieces, ({ text }) => parseStored<One[]>(db, text)).catch(() => {}))
  const copy: Copy = held ? before! : { v: now, t: Date.now(), pieces: [] }
  const rows = (held || []).flat()
  const last = rows.at(-1)

  let hasEnded = false
  let keptTo = lastKey(before)
  let keeping: Promise<void> | undefined
  async function keepArrived() {
    await whenIdle(1000)
    const next = { ...copy, pieces: [...copy.pieces] }
    const keptBefore = keptTo
    keptTo = lastKey(next)
    // Another tab that reads, too, keeps what it has.
    const isMine = (there?: Held) => !hasEnded && lastKey(there?.next) === keptBefore
    await writeParts<Held>(owner, place, (there) => (isMine(there) ? { pieces: [], ...there, next } : undefined))
  }
  await readInPieces<Omit<One, 'id'>>(
    collection(db, name),
    part ?? [],
    answerAfter,
    async (piece) => {
      const news = piece.map(({ id, data }) => ({ ...data, id }) as One)
      copy.pieces.push(...(await piecesOf(news))) // the page may change its rows
      rows.push(...news)
      keeping ??= keepArrived()
        .catch(() => {}) // it is read again
        .finally(() => (keeping = undefined))
    },
    last && { id: last.id, data: last },
  )
  hasEnded = true
  const found = new Map<string, One>()
  await mapInSlices(rows, (row) => found.set(row.id, row))
  const { v, t } = copy
  return { v, t, found, now, keep: () => writeWhole(list, copy) }
}

// ---- changes

/** What has changed between two stamps, and the documents `again`. Nothing when that cannot be told: the whole is to be read. */
export async function readChanges<One extends Row>(
  name: string,
  from: string,
  to: string,
  again: readonly string[],
): Promise<Changed<One> | undefined> {
  const news = from === to ? [] : await changedBetween(name, from, to)
  if (!news || again.length > MOST_CHANGES) return
  const ids = [...new Set([...news, ...again])]
  const all = collection(db, name)
  const found = await readDocuments<Omit<One, 'id'>>(ids.map((id) => doc(all, id))).catch((error) => {
    if (!isRefused(error)) throw error
    return undefined // one of them is closed to this person by now
  })
  return found && new Map(ids.map((id, at) => [id, found[at] && ({ ...found[at], id } as One)]))
}

/** The pieces in which these rows stand or belong, each with what it gets. */
function touched(pieces: Copy['pieces'], changed: Changed) {
  const places = new Map<Copy['pieces'][number], Row[]>()
  for (const [id, row] of pieces.length ? changed : []) {
    let at = pieces.length - 1
    while (at > 0 && pieces[at]!.from > id) at--
    const piece = pieces[at]!
    places.set(piece, [...(places.get(piece) ?? []), ...(row ? [row] : [])])
  }
  return places
}

/** The pieces in which nothing has changed stay as they are, also without their texts. */
function patched(pieces: Copy['pieces'], changed: Changed) {
  if (!pieces.length) return piecesOf([...changed.values()].filter((row) => !!row))
  const places = touched(pieces, changed)
  return mapInSlices(pieces, (piece) => {
    const news = places.get(piece)
    if (!news) return piece
    const rows = (JSON.parse(piece.text) as Row[]).filter(({ id }) => !changed.has(id))
    return newPiece(piece.from, JSON.stringify([...rows, ...news].sort(byId)))
  })
}

const writeWhole = ({ owner, place }: Place, { v, t, pieces }: Copy) =>
  writeParts<Held>(owner, place, () => ({ v, t, pieces }))

/**
 * What has changed between two stamps. Other tabs write the same copy, and even under the same stamp their pieces are
 * others: what lies there by now is read, and patched only if it still lies there afterwards, else once more.
 */
export async function writeChanges({ owner, place }: Place, before: string, v: string, changed: Changed) {
  for (let isWritten = false; !isWritten;) {
    const held = await readParts<Held>(place, ({ pieces }) => [...touched(pieces, changed).keys()])
    if (held?.t === undefined) return
    // One from in between takes all that has changed since `before`, too.
    if (held.v !== before && (held.v! < before || held.v! >= v)) return // another tab was faster
    const pieces = await patched(held.pieces, changed)
    const keys = held.pieces.map(({ key }) => key).join()
    await writeParts<Held>(owner, place, (there) => {
      isWritten = there?.v === held.v && there?.pieces.map(({ key }) => key).join() === keys
      return isWritten ? { v, t: held.t, pieces } : undefined
    })
  }
}

// ---- for the console

/** What lies on this device, as a table. */
export async function tellCopies() {
  const rows = await Promise.all(
    (await copyNames()).map(async (name) => {
      try {
        const { pieces, t, v } = (await readParts<Copy>(name))!
        const texts = pieces.map(({ text }) => text)
        return {
          'Bộ dữ liệu': name.replace('/rows', ''),
          'Số bản ghi': texts.flatMap((text) => JSON.parse(text) as Row[]).length,
          KB: Math.round(texts.join('').length / 1024),
          'Tuổi (phút)': Math.round((Date.now() - t) / 60_000),
          Mốc: v,
        }
      } catch {
        return { 'Bộ dữ liệu': name, 'Số bản ghi': '?', KB: '?', 'Tuổi (phút)': '?', Mốc: '?' }
      }
    }),
  )
  const count = (value: number | string) => Number(value) || 0
  rows.sort((a, b) => count(b['Số bản ghi']) - count(a['Số bản ghi']))
  const records = rows.reduce((sum, row) => sum + count(row['Số bản ghi']), 0).toLocaleString('vi-VN')
  const size = rows.reduce((sum, row) => sum + count(row.KB), 0)
  console.info(`Đang đệm ${rows.length} bộ · ${records} bản ghi · ${size} KB`)
  console.table(rows)
  return rows
}
