// The lot catalog that the garden map implies, under standard codes, and the writes that turn the stored one into it.
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import type { WithId } from '#sanluong/page'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'
import { byText } from '#utils/text'
import { SLArea } from './lot-area'
import { lotKeyOf, lotId, withFormerCodes } from '#sanluong/core/lot-key'
import { unitIdByName } from '#sanluong/core/names'

export interface SyncLot {
  /** The standard code, which is the lot's key. */
  ma: string
  ten_lo: string
  idphongban: string
  namTrong: string
  giong: string
  chung_chi: string
  /** Hectares. */
  dienTich: number
  /** Pieces on the map. */
  manh: number
  /** No lot of the catalog has this key. */
  isNew: boolean
  oldCode: string
}

const keyOfLot = (lot: WithId<Lot>) => lotKeyOf(lot.idvc_danhmuc_lo || lot.id)
const keysOf = (lot: WithId<Lot>) => [...(lot.maCu ?? []).map(lotKeyOf), keyOfLot(lot)]
/** By their keys. The map may still have a lot under its former code: it is no new one. */
const byKey = (lots: readonly WithId<Lot>[], onMap: ReadonlySet<string>) =>
  new Map([
    ...lots.flatMap((lot) => (onMap.has(keyOfLot(lot)) ? [] : keysOf(lot).map((key) => [key, lot] as const))),
    ...lots.map((lot) => [keyOfLot(lot), lot] as const),
  ])

export function lotsFromMap(lots: readonly WithId<Lot>[], plots: readonly Plot[]): SyncLot[] {
  const known = byKey(lots, new Set(plots.flatMap(({ geometry, code }) => (geometry ? lotKeyOf(code) : []))))
  const found = new Map<string, { lot: SyncLot; areas: number[] }>()
  for (const plot of plots) {
    const code = lotKeyOf(plot.code)
    if (!plot.geometry || !code) continue
    const old = known.get(code)
    if (!found.has(code)) {
      const lot: SyncLot = {
        ma: code,
        ten_lo: plot.name || old?.ten_lo || '',
        idphongban: plot.idphongban || old?.idphongban || unitIdByName(plot.team),
        namTrong: '',
        giong: '',
        chung_chi: '',
        dienTich: 0,
        manh: 0,
        isNew: !old,
        oldCode: old ? old.idvc_danhmuc_lo || old.id : '',
      }
      found.set(code, { lot, areas: [] })
    }
    const { lot, areas } = found.get(code)!
    lot.namTrong ||= plot.year ? String(plot.year) : ''
    lot.giong ||= plot.giong ?? ''
    lot.chung_chi ||= plot.certificate ?? ''
    lot.manh++
    areas.push(plot.area)
  }
  return [...found.values()]
    .map(({ lot, areas }) => ({ ...lot, dienTich: SLArea.ofPieces(areas) }))
    .sort(byText((lot) => lot.ma))
}

/** Lots of the catalog that the map does not have. */
export function syncOrphans(lots: readonly WithId<Lot>[], entries: readonly SyncLot[]) {
  const onMap = new Set(entries.map(({ ma }) => ma))
  return lots.filter((lot) => !keysOf(lot).some((key) => onMap.has(key)))
}

export interface SyncWrite {
  id: string
  data?: object
  /** The document holds another lot's record, or the record comes from elsewhere: nothing of the old one stays. */
  whole?: boolean
  /** The document that the lot leaves. */
  remove?: string
}

/** `stored` is the catalog as the server has it now. No document is deleted that one of the lots gets. */
export function syncWrites(
  entries: readonly SyncLot[],
  orphans: readonly WithId<Lot>[],
  stored: readonly WithId<Lot>[],
  { updatedAt, updatedBy }: { updatedAt: string; updatedBy: string },
): SyncWrite[] {
  const known = byKey(stored, new Set(entries.map(({ ma }) => ma)))
  const documents = new Map(stored.map((lot) => [lot.id, lot]))
  const written = new Set(entries.map(({ ma }) => lotId(ma)))

  const writes = entries.map((entry): SyncWrite => {
    const id = lotId(entry.ma)
    const old = known.get(entry.ma)
    const certificate = old?.chung_chi || entry.chung_chi || (old ? undefined : settings.gardenCertificate)
    const data = {
      idvc_danhmuc_lo: entry.ma,
      ten_lo: entry.ten_lo,
      idphongban: old?.idphongban || entry.idphongban, // it may have gone to another team since the map was read
      namTrong: Number(entry.namTrong) || null,
      dienTich: round(entry.dienTich, 2) || null,
      giong: entry.giong,
      ...(certificate && { chung_chi: certificate }),
      updatedAt,
      updatedBy,
      source: 'sync-geojson',
    }
    if (old?.id === id) return { id, data }
    const held = documents.get(id)
    const same = held && keyOfLot(held) === entry.ma ? held : undefined
    if (!old) return { id, data: { ...data, idbophan: '', createdAt: updatedAt, createdBy: updatedBy }, whole: !!held }
    const { id: from, ...record } = { ...same, ...old }
    const remove = written.has(from) ? undefined : from
    return { id, data: { idbophan: '', ...record, ...data, ...withFormerCodes(old, entry.ma) }, whole: true, remove }
  })

  const gone = orphans.filter(({ id }) => documents.has(id) && !written.has(id))
  return [...writes, ...gone.map(({ id }) => ({ id }))]
}
