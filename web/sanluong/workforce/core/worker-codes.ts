// Worker codes: a prefix by the kind of worker, and a running number of at least five digits.
import type { Worker } from '#records/workers'
import { documentId } from '#utils/text'

interface Kind {
  prefix: string
  name: string
  /** Stands for a group, not for one person. */
  isGroup?: boolean
}

/** The kinds that selects offer, by the stored `loai_cn`. */
export const KINDS: Record<string, Kind> = {
  ns: { prefix: 'NS', name: 'Nhân sự công ty' },
  cn: { prefix: 'CN', name: 'Công nhân cạo mủ' },
  dongbao: { prefix: 'DB', name: 'Công nhân đồng bào' },
  tm: { prefix: 'TM', name: 'Thuê mướn có thời hạn' },
  daidien: { prefix: 'DD', name: 'Tài khoản đại diện', isGroup: true },
}

export const _CN_DAIDIEN = new Set(Object.keys(KINDS).filter((kind) => KINDS[kind]!.isGroup))
export const isKind = (kind: string | undefined): kind is string => !!kind && Object.hasOwn(KINDS, kind)

/** The kind whose prefix begins the code; undefined when none does. */
export const _guessLoaiFromMa = (code: string) =>
  Object.keys(KINDS).find((kind) => new RegExp(`^${KINDS[kind]!.prefix}\\d`, 'i').test(code.trim()))

/** New codes follow the highest one: none begins far beyond it. All codes of five digits may. */
export const MOST_SKIPPED = 100_000

/** Older records hold the kind in words of their own. */
export const kindName = ({ loai_cn = '' }: Pick<Worker, 'loai_cn'>) => {
  const kind = loai_cn.toLowerCase()
  return isKind(kind) ? KINDS[kind]!.name : loai_cn
}

/** Id of the worker's personnel file, its private part and its folder of photos; '' for an empty code. */
export const fileId = (code: string | number | null | undefined) =>
  String(code ?? '').trim() ? documentId(code, '_') : ''

// ---- new codes

/** The number of a code with this prefix, whatever its case and zeros; 0 for any other code. */
const numberOf = (code: string, prefix: string) =>
  Number(new RegExp(`^${prefix}0*(\\d+)$`, 'i').exec(code.trim())?.[1] ?? 0)
export const highestNumber = (codes: readonly string[], kind: string) => {
  const prefix = prefixOf(kind)
  return codes.reduce((most, code) => Math.max(most, numberOf(code, prefix)), 0)
}
export const prefixOf = (kind: string) => (isKind(kind) ? KINDS[kind]!.prefix : 'NS')
/** Where the code stands among those of its kind; undefined for codes of the company's own making. */
export function placeOf(code: string): [kind: string, number: number] | undefined {
  const kind = _guessLoaiFromMa(code)
  return kind ? [kind, numberOf(code, prefixOf(kind))] : undefined
}
export const codeOf = (kind: string, number: number) => prefixOf(kind) + String(number).padStart(5, '0')
/** So many codes in a row, above all that are there. */
export const codesAfter = (codes: readonly string[], kind: string, count: number) => {
  const highest = highestNumber(codes, kind)
  return Array.from({ length: count }, (_, row) => codeOf(kind, highest + row + 1))
}
