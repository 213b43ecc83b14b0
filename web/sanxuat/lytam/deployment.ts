// The deployment sheet of a day: what three crews and three shifts are to do, who does which work, and the grade given.
import type {
  Assignment,
  DeploymentSheet,
  AmmoniaKind,
  StorageLot,
  EnteredText,
  WorkbookDay,
} from '#records/latex-workbook'
import { textCT } from './core/limits'
import { showRounded, fmtKg } from './core/numbers'
import { gioChuan } from './core/times'
import { SPEC, tenLoai } from './specification'

/** Lines of the assignment tables, of the crews and of a shift leader; each line has two assignments. */
const SO_DONG_PC = [12, 6, 6] as const
const SO_DONG_CA = 8

export interface Crew {
  ten: EnteredText
  noiDung: EnteredText
  toTruong: EnteredText
  pc: Assignment[]
}
export interface Shift {
  bd: EnteredText
  kt: EnteredText
  nd: EnteredText
}
export interface ShiftLeader {
  caTruong: EnteredText
  pc: Assignment[]
}
/** The whole sheet, as the form shows it. */
export interface Sheet extends DeploymentSheet {
  chiThi: EnteredText
  nguoiTK: EnteredText
  to: Crew[]
  ngayCa: string
  ca: Shift[]
  noiDungCa: EnteredText
  pcCa: ShiftLeader[]
}

const assignments = (lines: number) => Array.from({ length: lines * 2 }, () => ({ cv: '', ng: '', xl: '' }))

const emptySheet = (day: string): Sheet => ({
  chiThi: '',
  nguoiTK: '',
  to: SO_DONG_PC.map((lines) => ({ ten: '', noiDung: '', toTruong: '', pc: assignments(lines) })),
  ngayCa: day,
  ca: SO_DONG_PC.map(() => ({ bd: null, kt: null, nd: '' })),
  noiDungCa: '',
  pcCa: SO_DONG_PC.map(() => ({ caTruong: '', pc: assignments(SO_DONG_CA) })),
})

/** A copy of the stored sheet to work on, with every block that the form has. */
export function wholeSheet(stored: DeploymentSheet | null | undefined, day: string): Sheet {
  const blank = emptySheet(day)
  const sheet = { ...blank, ...(JSON.parse(JSON.stringify(stored ?? {})) as Partial<Sheet>) }
  const blocks = <Block extends object>(own: unknown, empty: Block[]): Block[] =>
    empty.map((block, at) => ({ ...block, ...(Array.isArray(own) ? (own[at] as Partial<Block> | undefined) : {}) }))
  return {
    ...sheet,
    ngayCa: sheet.ngayCa || day,
    to: blocks(sheet.to, blank.to),
    ca: blocks(sheet.ca, blank.ca),
    pcCa: blocks(sheet.pcCa, blank.pcCa),
  }
}

/**
 * Where a cell of the form belongs: `chiThi`, `to0|ten`, `ca2|bd`, `ca2|caTruong`, of an assignment `to0|5|cv`
 * (crews) or `ca2|5|cv` (shift leaders).
 */
function placeOf(sheet: Sheet, key: string): [place: Record<string, unknown>, field: string] | undefined {
  const [, list, nth = 0, row, field = key] = /^(to|ca)([0-2])\|(?:(\d+)\|)?(\w+)$/.exec(key) ?? []
  const of = (place: object | undefined): [Record<string, unknown>, string] | undefined =>
    place && [place as Record<string, unknown>, field]
  if (!list) return of(sheet)
  if (list === 'ca' && !row && field !== 'caTruong') return of(sheet.ca[+nth])
  const block = list === 'to' ? sheet.to[+nth] : sheet.pcCa[+nth]
  if (!row || !block) return of(block)
  return of((block.pc[+row] ??= { cv: '', ng: '', xl: '' }))
}

export function cellValue(sheet: Sheet, key: string): string {
  const [place, field] = placeOf(sheet, key) ?? []
  return String(place?.[field!] ?? '')
}

const isTime = (key: string) => /^ca\d\|(bd|kt)$/.test(key)

/** Lays what somebody typed over a sheet; what others wrote into other cells stays. */
export function withTyped(sheet: Sheet, typed: Iterable<readonly [key: string, text: string]>): Sheet {
  for (const [key, text] of typed) {
    const [place, field] = placeOf(sheet, key) ?? []
    if (!place) continue
    const value = text.trim()
    place[field!] = isTime(key) ? gioChuan(value) || null : key.split('|').length === 3 ? value : value || null
  }
  return sheet
}

/** What the other books know of the day, as content for all shifts. */
export function suggestedContent(
  day: string,
  { before, today, lots }: { before: WorkbookDay | null; today: WorkbookDay; lots: readonly StorageLot[] },
): string {
  const batches = [before, today].flatMap((one) => Object.values(one?.ho ?? {}).filter(({ ngayLT }) => ngayLT === day))
  const filling = lots.filter(({ status }) => status === 'nap')
  const machines = Object.entries(today.may ?? {}).flatMap(([number, { cyc }]) => (cyc?.length ? Number(number) : []))
  const kind = (stored: AmmoniaKind | undefined) => tenLoai(stored ?? 'HA')
  return [
    batches.length &&
      `Ly tâm hồ nạp liệu: ${batches
        .map(({ hoSo, loai, kgMu }) => `hồ ${hoSo} (${kind(loai)}${kgMu ? `, ${fmtKg(kgMu)} kg` : ''})`)
        .join('; ')}.`,
    filling.length &&
      `Bơm lên bồn tồn trữ đang nạp: ${filling.map(({ bon, code, loai }) => `bồn ${bon} – lô ${code} (${loai})`).join('; ')}.`,
    `Chu kỳ hoạt động máy ly tâm: … giờ/chu kỳ (máy …); vít skim: …. NH₃ bổ sung tại bồn trung chuyển: HA đủ ${showRounded(SPEC.HA.nh3TC, 2)}%, LA ${textCT(SPEC.LA.tc.nh3)}%.`,
    machines.length &&
      `Máy đã ghi chu kỳ hôm nay: ${machines
        .sort((a, b) => a - b)
        .map((number) => `M${number}`)
        .join(', ')}.`,
  ]
    .filter(Boolean)
    .join('\n')
}

export const RECEPTION_WORK =
  'Tiếp nhận mủ nước, lấy mẫu từng xe; lọc, bơm hồ tiếp liệu; xử lý hồ theo kết quả 2A (pha loãng / NH₃ / DAP), khuấy – lắng ≥ 8 giờ.'
