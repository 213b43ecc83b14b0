// `SanluongSoDat`: the company's land titles, read whole once; every question is answered from memory after that.
import { LAND_TITLES, type LandTitle, TITLE_SCANS, type TitleFile, LAND_TITLE_FIELDS } from '#records/land-titles'
import { nameOfPerson } from '#records/personnel'
import { pathPart, removeFile, uploadFile } from '#utils/offline/attachments'
import { completeRecord } from '#utils/documents/complete'
import { collection, db, doc, runTransaction } from '#utils/db'
import { faultsOf } from '#utils/documents/declared'
import { thisMoment, today } from '#utils/dates'
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { publish } from '#utils/modules'
import { readNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { currentLotKey, keysOfLot, lotKeyNow } from '#sanluong/lots/lot-codes'
import { doiName } from '#sanluong/core/names'
import { getPlots, LOS, type WithId } from '#sanluong/page'
import {
  drawableRing,
  expiringTitles,
  titleFault,
  titleFields,
  titleKind,
  TITLE_KINDS,
  mergedTitle,
  type TitleInput,
} from './core/title-rules'

export type StoredTitle = WithId<LandTitle>

let titles: StoredTitle[] | undefined
let coming: Promise<StoredTitle[]> | undefined
let byLot = new Map<string, StoredTitle[]>()
let reading = 0

/** Older titles name their lots once, by code or by key, and may have corners without the boundary that they make. */
function whole(stored: LandTitle): LandTitle {
  const title = completeRecord(LAND_TITLE_FIELDS, stored)
  const { ranh, loCodes, loKeys } = title
  return {
    ...title,
    dienTich: readNumber(title.dienTich),
    loCodes: loCodes.length ? loCodes : loKeys,
    loKeys: loKeys.length ? loKeys : loCodes.map(lotKeyOf),
    ranh: ranh ? { ...ranh, pts: ranh.pts ?? [], ring: ranh.ring ?? [] } : null,
  }
}

async function read() {
  const mine = ++reading
  const stored = await readMany<LandTitle>(collection(db, LAND_TITLES))
  const found = stored.map(({ id, data }) => ({ ...whole(data), id })).sort(byText((one) => one.soHieu))
  if (mine !== reading) return found // a title was changed meanwhile, or a later reading began
  byLot = new Map()
  for (const title of found) for (const key of new Set(title.loKeys)) byLot.set(key, [...(byLot.get(key) ?? []), title])
  return (titles = found)
}

/** What was read before is old; lookups by lot answer from it until the next reading. */
function drop() {
  reading++
  titles = undefined
  coming = undefined
}

function stamps() {
  const user = me.record
  return { at: thisMoment().toISOString(), by: user?.id ?? '', byName: nameOfPerson(user) }
}

/** The lots that a title may cover: all of the catalog, and those that only the map has. */
export function lotsForTitles() {
  const lots = new Map<string, { code: string; ten: string; doiName: string }>()
  for (const { idvc_danhmuc_lo: code, ten_lo: ten = '', idphongban } of LOS)
    lots.set(lotKeyOf(code), { code, ten, doiName: doiName(idphongban) })
  for (const { geometry, loCode, code, name, team } of getPlots()) {
    const key = lotKeyOf(loCode || code)
    if (geometry && key && !lots.has(key)) lots.set(key, { code: loCode || code, ten: name ?? '', doiName: team ?? '' })
  }
  return [...lots.values()].sort(byText((lot) => lot.code))
}

export const SanluongSoDat = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongSoDat,
  /** In the order of their numbers. Fails where they cannot be read; the next call then tries again. */
  load(force = false): Promise<StoredTitle[]> {
    if (coming && !force) return coming
    const mine = read()
    coming = mine
    mine.catch(() => {
      if (coming === mine) coming = undefined
    })
    return mine
  },
  /** What `load` has read. */
  all: () => titles ?? [],
  isLoaded: () => !!titles,
  loaiList: () => TITLE_KINDS.map((one) => ({ ...one })),
  loaiOf: titleKind,
  forLot: (code: string) => [...new Set(keysOfLot(lotKeyNow(code)).flatMap((key) => byLot.get(key) ?? []))],
  hasSo: (code: string) => keysOfLot(lotKeyNow(code)).some((key) => byLot.has(key)),
  /** What the map draws of each title: its legal boundary, or else its lots together. */
  clusters: () =>
    SanluongSoDat.all()
      .filter(({ loKeys, ranh }) => loKeys.length || ranh?.ring.length)
      .map(({ id, soHieu, loai, loKeys, ranh }) => ({
        id,
        label: soHieu || '(chưa số)',
        loai,
        keys: [...new Set(loKeys.map(currentLotKey))],
        ring: drawableRing(ranh),
      })),
  /** How many lots these titles cover. */
  covered: (some: readonly StoredTitle[]) => new Set(some.flatMap(({ loKeys }) => loKeys.map(currentLotKey))).size,
  /** Titles whose term ends within so many days, and those that have expired (`_hetHan`). */
  expiring: (days = 90) => expiringTitles(SanluongSoDat.all(), days, today()),

  async uploadFile(id: string | null | undefined, file: File, progress?: (part: number) => void): Promise<TitleFile> {
    const name = file.name.replace(/[^A-Za-z0-9_\-. ]/g, '_')
    const path = `${TITLE_SCANS}/${pathPart(id || 'moi')}/${Date.now()}_${name}`
    return { ten: file.name, url: await uploadFile(path, file, progress), path, size: file.size }
  },

  /**
   * Answers the title's id. With `shown`, the title as the form first had it, only what differs from it is written, and
   * what somebody else did meanwhile stays.
   */
  async save(input: TitleInput, shown?: TitleInput): Promise<string> {
    const fields = titleFields(input, lotKeyOf)
    const typed = shown ? changedFields(fields, titleFields(shown, lotKeyOf)) : fields
    const impossible = faultsOf(LAND_TITLE_FIELDS, typed, undefined, fields).find(({ unlikely }) => !unlikely)
    const fault = titleFault(fields) || impossible?.text
    if (fault) throw new Error(fault)
    const { at, by, byName } = stamps()
    const update = { updatedAt: at, updatedBy: by, updatedByName: byName, source: 'app-sanluong' as const }
    const place = input.id ? doc(db, LAND_TITLES, input.id) : doc(collection(db, LAND_TITLES))
    // Without a network it fails, and the form stays open: a write that waits on the device would say nothing.
    await runTransaction(db, async (transaction) => {
      if (!input.id)
        return void transaction.set(place, {
          ...fields,
          ...update,
          createdAt: at,
          createdBy: by,
          createdByName: byName,
        })
      const stored = (await transaction.get(place)).data() as LandTitle | undefined
      if (!stored) throw new Error('Sổ này vừa bị người khác xoá.')
      const merged = shown
        ? mergedTitle(titleFields(shown, lotKeyOf), fields, titleFields(whole(stored), lotKeyOf), lotKeyOf)
        : fields
      const clash = titleFault(merged)
      if (clash) throw new Error(`Người khác vừa sửa sổ này. ${clash}`)
      transaction.update(place, { ...merged, ...update })
    })
    drop()
    return place.id
  },

  /** The title goes first: a scan without one harms nobody. */
  async remove(title?: Partial<StoredTitle> | null) {
    if (!title?.id) return
    const place = doc(db, LAND_TITLES, title.id)
    let files = title.files ?? []
    await runTransaction(db, async (transaction) => {
      files = ((await transaction.get(place)).data() as LandTitle | undefined)?.files ?? files
      transaction.delete(place)
    })
    drop()
    for (const { path } of files) await removeFile(path)
  },
  invalidate() {
    drop()
    byLot = new Map()
  },
}

publish({ _soDatLots: lotsForTitles, SanluongSoDat })
