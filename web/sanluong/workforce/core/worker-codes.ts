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
export const WORKER_KINDS: Record<string, Kind> = {
  ns: { prefix: 'NS', name: 'Nhân sự công ty' },
  cn: { prefix: 'CN', name: 'Công nhân cạo mủ' },
  dongbao: { prefix: 'DB', name: 'Công nhân đồng bào' },
  tm: { prefix: 'TM', name: 'Thuê mướn có thời hạn' },
  daidien: { prefix: 'DD', name: 'Tài khoản đại diện', isGroup: true },
}

export const GROUP_KINDS = new Set(Object.keys(WORKER_KINDS).filter((kind) => WORKER_KINDS[kind]!.isGroup))
export const isWorkerKind = (kind: string | undefined): kind is string => !!kind && Object.hasOwn(WORKER_KINDS, kind)

/** The kind whose prefix begins the code; undefined when none does. */
export const workerKindOf = (code: string) =>
  Object.keys(WORKER_KINDS).find((kind) => new RegExp(`^${WORKER_KINDS[kind]!.prefix}\\d`, 'i').test(code.trim()))

/** New codes follow the highest one: none begins far beyond it. All codes of five digits may. */
export const MOST_SKIPPED = 100_000

/** Older records hold the kind in words of their own. */
export const workerKindName = ({ loai_cn = '' }: Pick<Worker, 'loai_cn'>) => {
  const kind = loai_cn.toLowerCase()
  return isWorkerKind(kind) ? WORKER_KINDS[kind]!.name : loai_cn
}

/** Id of the worker's personnel file, its private part and its folder of photos; '' for an empty code. */
export const personnelFileId = (code: string | number | null | undefined) =>
  String(code ?? '').trim() ? documentId(code, '_') : ''

// ---- new codes

/** The number of a code with this prefix, whatever its case and zeros; 0 for any other code. */
const numberOf = (code: string, prefix: string) =>
  Number(new RegExp(`^${prefix}0*(\\d+)$`, 'i').exec(code.trim())?.[1] ?? 0)
export const highestNumber = (codes: readonly string[], kind: string) => {
  const prefix = workerCodePrefix(kind)
  return codes.reduce((most, code) => Math.max(most, numberOf(code, prefix)), 0)
}
export const workerCodePrefix = (kind: string) => (isWorkerKind(kind) ? WORKER_KINDS[kind]!.prefix : 'NS')
/** Where the code stands among those of its kind; undefined for codes of the company's own making. */
export function kindAndNumber(code: string): [kind: string, number: number] | undefined {
  const kind = workerKindOf(code)
  return kind ? [kind, numberOf(code, workerCodePrefix(kind))] : undefined
}
export const workerCodeFrom = (kind: string, number: number) => workerCodePrefix(kind) + String(number).padStart(5, '0')
/** So many codes in a row, above all that are there. */
export const codesAfter = (codes: readonly string[], kind: string, count: number) => {
  const highest = highestNumber(codes, kind)
  return Array.from({ length: count }, (_, row) => workerCodeFrom(kind, highest + row + 1))
}
