// The open form of a land title: what is typed, which lots are chosen, which scans wait, what a reading has filled in.
import { redraw } from '#components/screens'
import type { LegalBoundary, TitleFile } from '#records/land-titles'
import type { Dialog } from '#components/dialog'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { SanluongDossier } from '#sanluong/dossier'
import type { Point, Position } from '#utils/map/geo'
import { readNumber, showNumber, sum } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { typedNumber } from '#components/fields/number-field'
import { TITLE_KINDS } from './core/title-rules'
import { VN2000 } from './core/vn2000'
import { lotsForTitles, SanluongSoDat, type StoredTitle } from './land-titles'

export interface TitleLot {
  code: string
  ten: string
  doiName: string
}

export type TextField =
  | 'soHieu'
  | 'loai'
  | 'ngayCap'
  | 'coQuanCap'
  | 'dienTich'
  | 'thoiHan'
  | 'ghiChu'
  | 'toado'
  | 'mui'
  | 'swap'
  | 'ktt'

/** What a reading filled in, with its place on the paper. */
export interface ReadEntry {
  /** The field that it went into. */
  field: TextField
  label: string
  src?: string
  /** How sure the reader is, 0 to 1. */
  tin?: number | null
}

export interface TitleDraft {
  /** As the form first showed it; nothing for a new one. */
  record?: StoredTitle
  texts: Record<TextField, string>
  /** The texts at the opening. */
  start: Record<TextField, string>
  /** Chosen lots in their order: by lot key, so that two writings of a code are one lot. */
  chosen: Map<string, string>
  lotSearch: string
  lots: readonly TitleLot[]
  pending: File[]
  uploaded: TitleFile[]
  /** Stands in the place of the boundary's preview until that changes. */
  suggestion?: unknown
  entries: ReadEntry[]
  marked: Set<TextField>
  hints: unknown[]
  busy: string
  dialog?: Dialog
}

/** The form that is open, or was last. */
export let titleDraft: TitleDraft | undefined

export const MERIDIAN = '105.75' // Bình Dương

const tableOf = (ranh: LegalBoundary | null | undefined) => (ranh?.pts ?? []).map(({ x, y }) => `${x} ${y}`).join('\n')

export function newDraft(record?: StoredTitle, lot?: string) {
  const { ranh } = record ?? {}
  const codes = record ? record.loCodes : lot ? [lot] : []
  const texts: Record<TextField, string> = {
    soHieu: record?.soHieu ?? '',
    loai: record ? record.loai : TITLE_KINDS[0]!.k,
    ngayCap: record?.ngayCap ?? '',
    coQuanCap: record?.coQuanCap ?? '',
    dienTich: typedNumber(record?.dienTich),
    thoiHan: record?.thoiHan ?? '',
    ghiChu: record?.ghiChu ?? '',
    toado: tableOf(ranh),
    ktt: String(ranh?.ktt ?? MERIDIAN),
    mui: String(ranh?.mui || 3),
    swap: '0',
  }
  titleDraft = {
    record,
    texts,
    start: { ...texts },
    chosen: new Map(codes.map((code) => [lotKeyNow(code), code])),
    lotSearch: '',
    lots: lotsForTitles(),
    pending: [],
    uploaded: [],
    entries: [],
    marked: new Set(),
    hints: [],
    busy: '',
  }
  return titleDraft
}

/** Typed by the person: a value that a machine has read counts as looked at from then on. */
export function typeField(field: TextField, value: string) {
  if (!titleDraft) return
  titleDraft.texts[field] = value
  if (/^(toado|ktt|mui|swap)$/.test(field)) titleDraft.suggestion = undefined
  if (titleDraft.marked.delete(field)) titleDraft.hints = []
  redraw()
}

/** The scans of the title: those it has, and those that were uploaded since the form was opened. */
export const scansOf = ({ record, uploaded }: TitleDraft) => [...(record?.files ?? []), ...uploaded]

/** Sends the next chosen file. It then belongs to the form, also when what follows fails. */
export async function uploadNext(form: TitleDraft) {
  const file = form.pending[0]!
  const scan = await SanluongSoDat.uploadFile(form.record?.id, file)
  form.pending = form.pending.filter((one) => one !== file)
  form.uploaded.push(scan)
  return scan
}

const pointAt = ([lng = NaN, lat = NaN]: Position): Point => ({ lat, lng })
const cornersOf = ({ texts }: TitleDraft) => VN2000.parseTable(texts.toado, texts.swap === '1')

/** The corners that the table holds, and the boundary that they make on the map; no ring below three. */
export function outlineOf(form: TitleDraft) {
  const { ktt, mui } = form.texts
  const { pts, bad } = cornersOf(form)
  return { pts, bad, ...VN2000.ringToWgs84(pts.length < 3 ? [] : pts, ktt, mui) }
}

const BOUNDARY = ['toado', 'ktt', 'mui', 'swap'] as const

const isBoundaryKept = ({ texts, start }: TitleDraft) => BOUNDARY.every((field) => texts[field] === start[field])

export function boundaryOf(form: TitleDraft): LegalBoundary | null {
  if (isBoundaryKept(form)) return form.record?.ranh ?? null
  const { pts, ring } = outlineOf(form)
  if (!ring.length) return null
  const { ktt, mui } = form.texts
  return { he: 'VN-2000', ktt: Number(ktt), mui: Number(mui) || 3, pts, ring: ring.map(pointAt) }
}

/** The first chosen lot, and how far the boundary lies from it; nothing where either is missing. */
export function placeCheck({ chosen }: TitleDraft, latlngs: readonly Point[]) {
  const [code] = chosen.values()
  const check = code && VN2000.check(latlngs, SanluongDossier.resolve(code).center)
  return check ? { code: code!, ...check } : undefined
}

/** Hectares of the chosen lots together; 0 where none is known. */
export function areaOfLots({ chosen }: TitleDraft) {
  const areas = [...chosen.values()].map((code) => {
    const lot = SanluongDossier.resolve(code)
    return lot.mapArea || Number(lot.lo.dienTich) || 0
  })
  return sum(areas)
}

/** A title may hold more than its lots, or a part of them; ten times as much is a comma that went astray. */
const SLIP_FACTOR = 5
/** Km between the middle of a title's land and its first lot; a large title reaches further than one lot. */
const FAR_KM = 5

/** What is asked about once before the title is saved. */
export function doubtsOf(form: TitleDraft) {
  const { texts, start, record, chosen } = form
  const doubts: string[] = []
  // Typed in by two people, one title would count with its hectares twice.
  const number = codeKey(texts.soHieu)
  const twin = SanluongSoDat.all().find(
    (one) => one.id !== record?.id && one.loai === texts.loai && !!number && codeKey(one.soHieu) === number,
  )
  if (twin && codeKey(record?.soHieu) !== number)
    doubts.push(`Sổ ${twin.soHieu} đã có trong danh sách (${twin.loCodes.length} lô).`)
  const [area, lots] = [readNumber(texts.dienTich), areaOfLots(form)]
  if (texts.dienTich !== start.dienTich && area && lots && (area > lots * SLIP_FACTOR || area < lots / SLIP_FACTOR))
    doubts.push(`Diện tích trên sổ ${showNumber(area, 2)} ha, ${chosen.size} lô đã chọn có ${showNumber(lots, 2)} ha.`)
  if (texts.toado.trim() && !boundaryOf(form))
    doubts.push(
      `Bảng toạ độ chưa đủ 3 điểm: sổ sẽ không có ranh pháp lý${record?.ranh ? ', ranh đang có bị xoá' : ''}.`,
    )
  // With its columns exchanged, or by another province's meridian, the land lies in the sea.
  const place = isBoundaryKept(form) ? undefined : placeCheck(form, outlineOf(form).latlngs)
  if (place && place.km > FAR_KM) doubts.push(`Ranh pháp lý: ${place.canhBao}`)
  return doubts
}
